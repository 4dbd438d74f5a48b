/*
 * Gives `encodingOf` short byte samples written as hex and checks its guess, or `undefined` where
 * it must make none.
 */
import { expect, test } from 'vitest'
import { encodingOf } from './encoding.ts'

test.each([
  [
    'Die Königin überwintert für 3 €',
    'windows-1252',
    '4469 65204bf66e6967696e20fc62657277696e746572742066fc7220332080',
  ],
  ['¿Qué?', 'windows-1252', 'bf5175e93f'],
  ['See 東 and 說明', 'gb18030', '53656520967c20616e6420d566c3f7'],
  ['an old Chinese name beside Latin letters', 'gb18030', 'd6ece946bbf9 2c205a6875'],
  ['電話', 'gb18030', 'eb8ad492'],
  ['Größe', undefined, '4772f6df65'],
  ['a program', undefined, '00e900fc00'],
  ['a stray byte', undefined, 'ff'],
])('%s is %s', (_, encoding, hex) => {
  // `Buffer.from` stops at the first character that isn't hex, so a space left in would cut the
  // sample short.
  expect(encodingOf(Buffer.from(hex.replaceAll(' ', ''), 'hex'))).toBe(encoding)
})

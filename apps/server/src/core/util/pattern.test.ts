/*
 * Tries each pattern of `howeverWritten` in both PostgreSQL and JavaScript, since the two engines
 * must agree.
 */
import { expect, test } from 'vitest'
import { emptyStore } from '../../../test/database.ts'
import { howeverWritten } from './pattern.ts'

// "1月30日" becomes `1\s?月\s?30\s?日`, which also takes the spaced form.
test.each([
  ['ct', '做了CT，没事', true],
  ['sql', 'MySQL', true],
  ['1月30日', '1 月 30 日', true],
  ['élan', 'ÉLAN', true],
])('%j is in %j: %s', async (word, text, isThere) => {
  const { rows } = await (await emptyStore()).query('select $1::text ~* $2 as found', [text, howeverWritten(word)])
  expect(rows).toEqual([{ found: isThere }])
  expect(new RegExp(howeverWritten(word), 'iu').test(text)).toBe(isThere)
})

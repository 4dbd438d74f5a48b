/*
 * Masks two texts, one the beginning of the other, in a file larger than one read, and compares
 * the bytes while an append handle stays open.
 */
import { closeSync, openSync, readFileSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { maskInFile } from './scrub-files.ts'

test('a log is masked in place, across the border of two reads, while its writer goes on', async () => {
  const [key, longer] = ['密钥-12345678', '密钥-12345678-more']
  const stars = (text: string) => '*'.repeat(Buffer.byteLength(text))
  // The second text starts 5 bytes before the border at 1048576 and is 20 bytes long, so neither
  // read would hold it whole without the overlap.
  const filler = Buffer.alloc(1024 * 1024 - 20, 0xff)
  const log = (one: string, other: string) => Buffer.concat([Buffer.from(one), filler, Buffer.from(`${other} ${one}`)])
  const path = join(temporaryFolder(), 'run.log')
  const writer = openSync(path, 'a')
  writeSync(writer, log(key, longer))

  await maskInFile(path, [key, longer])
  writeSync(writer, '!')
  closeSync(writer)
  expect(readFileSync(path).equals(Buffer.concat([log(stars(key), stars(longer)), Buffer.from('!')]))).toBe(true)
})

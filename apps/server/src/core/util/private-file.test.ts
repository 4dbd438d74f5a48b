/*
 * Races twenty calls of `readOrCreate` for one missing file in a fresh folder.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { readOrCreate } from './private-file.ts'

test('callers that race to create a file all get the text that ends up in it', async () => {
  const folder = temporaryFolder()
  const path = join(folder, 'key')

  // Each caller offers a text of its own, so a loser that returned its own would show up below.
  const texts = await Promise.all(Array.from({ length: 20 }, (_, n) => readOrCreate(path, () => `text ${n}`)))

  expect([...new Set(texts)]).toEqual([readFileSync(path, 'utf8')])
  expect(readdirSync(folder)).toEqual(['key'])
})

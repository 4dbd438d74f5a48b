/*
 * Reads a file again and again while its folder is being exchanged.
 */
import { expect, test } from 'vitest'
import { exchangedFolder } from '../../../test/exchanged-folder.ts'
import { readPresentedFile } from './presented-file.ts'

test('a folder that keeps changing into a link never leads elsewhere', async () => {
  const { at, during } = exchangedFolder()
  const seen = new Set<string>()
  for (let attempt = 0; attempt < 300; attempt++) {
    seen.add(await during(() => readPresentedFile(at('open/key')).then(String, () => 'refused')))
  }
  // Both outcomes must occur, which shows that the attempts met both states.
  expect(seen).toEqual(new Set(['open', 'refused']))
})

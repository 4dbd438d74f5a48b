import { mkdirSync, realpathSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { readPresentedFile } from './presented-file.ts'

test('a folder that keeps changing into a link never leads elsewhere', async () => {
  const folder = realpathSync(temporaryFolder())
  const at = (...names: string[]) => join(folder, ...names)
  for (const name of ['open', 'hidden']) {
    mkdirSync(at(name))
    writeFileSync(at(name, 'key'), name)
  }
  symlinkSync(at('hidden'), at('link'))
  let spare = 'link'
  const exchange = () => {
    const other = spare === 'link' ? 'folder' : 'link'
    renameSync(at('open'), at(other))
    renameSync(at(spare), at('open'))
    spare = other
  }

  const seen = new Set<string>()
  for (let attempt = 0; attempt < 300; attempt++) {
    let reading = true
    const read = readPresentedFile(at('open/key')).then(String, () => 'refused')
    void read.finally(() => (reading = false))
    while (reading) {
      if (Math.random() < 0.5) exchange()
      await nextTurn()
    }
    seen.add(await read)
  }
  expect(seen).toEqual(new Set(['open', 'refused']))
})

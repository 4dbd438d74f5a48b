/*
 * Builds two folders and a link, then swaps what the name "open" leads to while a given piece of
 * work runs. Code that checks a path and uses it later can thus meet a different target at each
 * step.
 */
import { mkdirSync, realpathSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { temporaryFolder } from './config.ts'

/** "open/key" and "hidden/key" hold their folders' names. While `work` runs, "open" keeps changing into a link to "hidden". */
export function exchangedFolder() {
  // The temporary folder may itself lie behind a link, so its real path is used for comparisons.
  const folder = realpathSync(temporaryFolder())
  const at = (...names: string[]) => join(folder, ...names)
  for (const name of ['open', 'hidden']) {
    mkdirSync(at(name))
    writeFileSync(at(name, 'key'), name)
  }
  symlinkSync(at('hidden'), at('link'))
  let spare = 'link'
  // `spare` names whichever of the two is out of place. Between the renames "open" does not exist
  // at all, so the work must also bear a missing path.
  const exchange = () => {
    const other = spare === 'link' ? 'folder' : 'link'
    renameSync(at('open'), at(other))
    renameSync(at(spare), at('open'))
    spare = other
  }

  async function during<T>(work: () => Promise<T>): Promise<T> {
    let working = true
    // `finally` ends the loop on failure too, and returning `result` passes the error on.
    const result = work().finally(() => (working = false))
    while (working) {
      // Swapping at random turns varies the moment at which the change falls between two steps of
      // the work.
      if (Math.random() < 0.5) exchange()
      await nextTurn()
    }
    return result
  }
  return { at, during }
}

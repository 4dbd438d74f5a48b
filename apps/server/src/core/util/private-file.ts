/** Files that only this user may read, and that nobody ever sees half written, not even after a kill. */
import { randomBytes } from 'node:crypto'
import { link, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { hasCode, unlessMissing } from './error-code.ts'

/** The file's text; a missing file is created with `make()`. Of several processes that race, all get the winner's. */
export async function readOrCreate(path: string, make: () => string): Promise<string> {
  const present = await unlessMissing(readFile(path, 'utf8'))
  if (present !== undefined) return present
  const text = make()
  return (await createFile(path, text)) ? text : readFile(path, 'utf8')
}

/** Never overwrites: `false` when the file exists. Of several callers that race, exactly one gets `true`. */
export async function createFile(path: string, content: string | Uint8Array): Promise<boolean> {
  try {
    // Unlike a rename, a link refuses to replace what is there.
    await writeThrough(link, path, content)
    return true
  } catch (error) {
    if (!hasCode(error, 'EEXIST')) throw error
    return false
  }
}

export function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  return writeThrough(rename, path, content)
}

async function writeThrough(
  publish: (from: string, to: string) => Promise<void>,
  path: string,
  content: string | Uint8Array,
) {
  const temporary = `${path}.${randomBytes(16).toString('hex')}.tmp`
  try {
    await writeFile(temporary, content, { mode: 0o600, flag: 'wx', flush: true })
    await publish(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
}

import { statSync } from 'node:fs'
import { readlink, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { hasCode } from './error-code.ts'

/** Whether `path` is `folder` or lies below it. It compares texts: resolve links first where they matter. */
export function isWithin(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/** Replaces the "~" or the variable that a path begins with, as a shell does. */
export function expandHome(path: string, home: string): string {
  return path.replace(/^(~|\$HOME|\$\{HOME\})(?=\/|$)/, () => home)
}

/** Follows links. `false` also when the disk won't tell. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

const MISSING = ['ENOENT', 'ENOTDIR', 'ENAMETOOLONG']
const MAX_LINKS = 40

/** Where a write to `path` would land, also when it doesn't exist yet or is a link to something that doesn't. */
export async function followLinks(path: string, links = 0): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    if (!MISSING.some((code) => hasCode(error, code)) || links > MAX_LINKS) throw error
    const folder = await followLinks(dirname(path), links)
    const entry = join(folder, basename(path))
    const target = await readlink(entry).catch(() => undefined)
    return target === undefined ? entry : followLinks(resolve(folder, target), links + 1)
  }
}

/** The real path; where that can't be found, the absolute one. */
export function realOrSame(path: string): Promise<string> {
  return followLinks(resolve(path)).catch(() => resolve(path))
}

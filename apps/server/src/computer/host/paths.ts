/** Which paths the file tools may reach, and why not the others. Hidden places are also closed by the sandbox. */
import type { BigIntStats } from 'node:fs'
import { lstat, readdir, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, resolve } from 'node:path'
import { hasCode } from '#core/util/error-code.ts'
import { followLinks, isWithin, realOrSame } from '#core/util/paths.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { AutorunPlaces } from './shell.ts'

export interface HostAccess {
  home: string
  /** Nothing outside these is reached. */
  roots: readonly string[]
  /** Never reached, though inside a root. */
  protected: readonly string[]
  autorun: AutorunPlaces
  /** The sockets of the ssh and gpg agents. */
  agents: readonly string[]
}

/** A refusal, after which the disk is as it was. Its message is for the model, as it stands. */
export class HostPathError extends Error {
  override readonly name = 'HostPathError'
}

const texts = zhCN.computerHost
const MAX_PATH_LENGTH = 4096

/** The absolute, normalised form of a path that is absolute or begins with "~". */
export function hostPath(path: string, home: string): string {
  if (path.includes('\0') || path.length > MAX_PATH_LENGTH) throw new HostPathError(texts.badPath)
  const expanded = path === '~' || path.startsWith('~/') ? home + path.slice(1) : path
  if (!isAbsolute(expanded)) throw new HostPathError(texts.notAbsolute(path))
  return resolve(expanded)
}

/** The real path of an existing or future entry, every link followed. */
export async function checkAccess(path: string, access: HostAccess): Promise<string> {
  return checkRoots(await visible(followLinks(hostPath(path, access.home)), path), path, access)
}

/** The real path of the entry itself: of a link, not of what it points to. */
export async function checkEntry(path: string, access: HostAccess): Promise<string> {
  const absolute = hostPath(path, access.home)
  if (absolute === '/') throw new HostPathError(texts.protectedPath(path))
  const entry = join(await checkAccess(dirname(absolute), access), basename(absolute))
  return checkRoots(await visible(asStored(entry), path), path, access)
}

/** One key for all spellings that the Mac's volumes take for one: they ignore case and Unicode's normal forms. */
export function pathKey(path: string): string {
  let key = path.normalize('NFD')
  for (let earlier = ''; key !== earlier; ) [earlier, key] = [key, key.toUpperCase().toLowerCase()]
  return key.normalize('NFC')
}

/** The keys of the paths as they are written, and of their real paths. */
export async function keysOf(paths: readonly string[]): Promise<string[]> {
  return [...new Set((await withRealPaths(paths)).map(pathKey))]
}

/** Each path and its real path, once. Where that can't be found, the path stands for itself. */
export async function withRealPaths(paths: readonly string[]): Promise<string[]> {
  const forms = await Promise.all(paths.map(async (path) => [resolve(path), await realOrSame(path)]))
  return [...new Set(forms.flat())]
}

export function protectedKeys(access: Pick<HostAccess, 'protected'>): Promise<string[]> {
  return keysOf(access.protected)
}

export function isProtected(path: string, keys: readonly string[]): boolean {
  const key = pathKey(path)
  return keys.some((place) => isWithin(place, key))
}

/** The status of the entry itself, `undefined` when there is none. Device and inode numbers don't fit a `number`. */
export async function statusOf(path: string): Promise<BigIntStats | undefined> {
  try {
    return await lstat(path, { bigint: true })
  } catch (error) {
    if (hasCode(error, 'ENOENT') || hasCode(error, 'ENOTDIR')) return undefined
    throw error
  }
}

/** Inside the sandbox the disk says nothing of a hidden place, not even where it is. */
async function visible(lookup: Promise<string>, shown: string): Promise<string> {
  try {
    return await lookup
  } catch (error) {
    if (hasCode(error, 'EPERM') || hasCode(error, 'EACCES')) throw new HostPathError(texts.protectedPath(shown))
    throw error
  }
}

/** Roots are compared exactly: on a volume that minds case, another spelling is another folder. */
async function checkRoots(path: string, shown: string, access: HostAccess): Promise<string> {
  if (isProtected(path, await protectedKeys(access))) throw new HostPathError(texts.protectedPath(shown))
  const roots = await Promise.all(access.roots.map(realOrSame))
  if (roots.some((root) => isWithin(root.normalize(), path.normalize()))) return path
  throw new HostPathError(texts.outsideRoots(shown, access.roots))
}

/** The entry under the spelling that its folder keeps. */
async function asStored(entry: string): Promise<string> {
  const own = await statusOf(entry)
  if (!own) return entry
  if (!own.isSymbolicLink()) return realpath(entry)

  const folder = dirname(entry)
  const names = await readdir(folder)
  if (names.includes(basename(entry))) return entry
  for (const name of names) {
    const other = await statusOf(join(folder, name))
    if (other?.dev === own.dev && other.ino === own.ino) return join(folder, name)
  }
  return entry
}

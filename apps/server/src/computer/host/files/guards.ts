/** What the file operations check before they act. `shown` is always the path as the caller wrote it. */
import type { BigIntStats } from 'node:fs'
import { lstat, readdir, realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isWithin } from '#core/util/paths.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { checkEntry, type HostAccess, HostPathError, hostPath, keysOf, pathKey, statusOf } from '../paths.ts'
import type { HostShell } from '../shell.ts'
import type { ImageScaler } from './images.ts'

/** What the file operations work with. */
export interface HostFiles {
  access: HostAccess
  shell: Pick<HostShell, 'dangerousRoots' | 'moveToTrash'>
  images: ImageScaler
}

/** An existing entry that may be copied, moved or removed. */
export interface Source {
  path: string
  shown: string
  status: BigIntStats
}

const texts = zhCN.computerHost.operations

/** Fails for what is or holds a root, a system folder or a protected place. By default a link stands for itself. */
export async function sourceOf(shown: string, { access, shell }: HostFiles, check = checkEntry): Promise<Source> {
  const managed = await keysOf([...access.roots, ...shell.dangerousRoots(access.home), ...access.protected])
  const mustBeUnmanaged = (path: string) => {
    const key = pathKey(path)
    if (managed.some((place) => isWithin(key, place))) throw new HostPathError(texts.managed(shown))
  }
  mustBeUnmanaged(hostPath(shown, access.home))
  const path = await check(shown, access)
  const status = await existing(path, shown)
  mustBeUnmanaged(path)
  return { path, shown, status }
}

export async function existing(path: string, shown: string): Promise<BigIntStats> {
  const status = await statusOf(path)
  if (!status) throw new HostPathError(/[*?[]/.test(shown) ? texts.noWildcards(shown) : texts.missing(shown))
  return status
}

export async function mustBeNew(path: string, shown: string): Promise<void> {
  if (await statusOf(path)) throw new HostPathError(texts.exists(shown))
  await mustHaveFolder(path, shown)
}

export async function mustHaveFolder(path: string, shown: string): Promise<void> {
  if (!(await statusOf(dirname(path)))?.isDirectory()) throw new HostPathError(texts.noFolder(shown))
}

/** The last check before the act: a folder on the way may have been replaced by a link since the first. */
export async function parentStillInPlace({ path, shown }: Pick<Source, 'path' | 'shown'>): Promise<void> {
  const now = await realpath(dirname(path)).catch(() => undefined)
  if (now !== dirname(path)) throw new HostPathError(texts.changed(shown))
}

/** Everything below the folder, depth first, by its relative path. No link is followed. */
export async function* entriesBelow(folder: string, way = ''): AsyncGenerator<{ way: string; status: BigIntStats }> {
  for (const name of await readdir(join(folder, way))) {
    const entry = { way: join(way, name), status: await lstat(join(folder, way, name), { bigint: true }) }
    yield entry
    if (entry.status.isDirectory()) yield* entriesBelow(folder, entry.way)
  }
}

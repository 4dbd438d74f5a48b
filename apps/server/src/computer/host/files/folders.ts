/** Listing and creating the folders of the user's own computer. */
import type { Dirent } from 'node:fs'
import { lstat, mkdir, readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { EntryType, FileRequest, Listing } from '../../service/file-request.ts'
import { checkAccess, HostPathError, isProtected, protectedKeys, statusOf } from '../paths.ts'
import { notAutorun } from './autorun.ts'
import { existing, type HostFiles } from './guards.ts'

interface TreeEntry {
  /** Relative to the tree's folder. */
  path: string
  type: EntryType
  size: number
  modifiedAt: string
  protected?: true
  unreadable?: true
}

const MAX_LISTED = 1000
const MAX_TREE_ENTRIES = 500
const MAX_TREE_DEPTH = 3
const texts = zhCN.computerHost

export async function list({ path: shown }: FileRequest, { access }: HostFiles): Promise<Listing> {
  const path = await folderAt(shown, access)
  const found = await entriesByName(path)
  if (found.length > MAX_LISTED) throw new HostPathError(texts.tooManyEntries)
  const foldersFirst = found.sort((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()))
  const entries = foldersFirst.map(async (entry) => {
    const own = join(path, entry.name)
    return { name: entry.name, path: own, type: typeOf(entry), size: (await factsOf(own)).size }
  })
  return { path, entries: await Promise.all(entries) }
}

export async function tree({ path: shown, depth: wanted = 1, hidden }: FileRequest, { access }: HostFiles) {
  const path = await folderAt(shown, access)
  const depth = Math.min(Math.max(Math.trunc(wanted), 1), MAX_TREE_DEPTH)
  const keys = await protectedKeys(access)
  const entries: TreeEntry[] = []
  let truncated = false

  async function walk(folder: string, level: number): Promise<void> {
    for (const found of await entriesByName(join(path, folder))) {
      if (!hidden && found.name.startsWith('.')) continue
      truncated = entries.length === MAX_TREE_ENTRIES
      if (truncated) return
      const way = join(folder, found.name)
      if (isProtected(join(path, way), keys)) {
        entries.push({ path: way, type: found.isDirectory() ? 'directory' : 'file', ...NO_FACTS, protected: true })
        continue
      }
      const entry: TreeEntry = { path: way, type: typeOf(found), ...(await factsOf(join(path, way))) }
      entries.push(entry)
      if (entry.type !== 'directory' || level === depth) continue
      await walk(way, level + 1).catch(() => {
        entry.unreadable = true
      })
    }
  }

  await walk('', 1)
  return { path, name: basename(path), depth, truncated, entries }
}

/** Creates the missing parents too. */
export async function createDirectory({ path: shown }: FileRequest, { access }: HostFiles) {
  const path = await checkAccess(shown, access)
  const present = await statusOf(path)
  if (present && !present.isDirectory()) throw new HostPathError(texts.operations.exists(shown))
  await notAutorun(path, shown, access)
  await mkdir(path, { recursive: true })
  return { path, created: !present }
}

async function folderAt(shown: string, access: HostFiles['access']): Promise<string> {
  const path = await checkAccess(shown, access)
  if (!(await existing(path, shown)).isDirectory()) throw new HostPathError(texts.operations.notDirectory(shown))
  return path
}

async function entriesByName(folder: string): Promise<Dirent[]> {
  return (await readdir(folder, { withFileTypes: true })).sort((a, b) => a.name.localeCompare(b.name))
}

function typeOf(entry: Dirent): EntryType {
  if (entry.isSymbolicLink()) return 'symlink'
  return entry.isDirectory() ? 'directory' : 'file'
}

const NO_FACTS = { size: 0, modifiedAt: '' }

function factsOf(path: string): Promise<typeof NO_FACTS> {
  return lstat(path).then(
    ({ size, mtime }) => ({ size, modifiedAt: mtime.toISOString() }),
    () => NO_FACTS,
  )
}

/** The Trash, and deleting for good. That takes a plan, and happens only while the disk still is as the plan found it. */
import { rm, rmdir, unlink } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { hasCode } from '#core/util/error-code.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { isWithin } from '#core/util/paths.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { FileRequest } from '../../service/file-request.ts'
import { HostPathError } from '../paths.ts'
import { notAutorun, staysInPlace } from './autorun.ts'
import { entriesBelow, type HostFiles, parentStillInPlace, type Source, sourceOf } from './guards.ts'

type Found = NonNullable<FileRequest['expect']>

export interface DeletePlan extends Found {
  path: string
  display: string
  target: 'file' | 'directory'
}

const MAX_COUNTED = 100_000
const texts = zhCN.computerHost.operations

export async function trash({ path: shown }: FileRequest, host: HostFiles) {
  const source = await sourceOf(shown, host)
  await mayGo(source, host)
  await parentStillInPlace(source)
  await host.shell.moveToTrash([source.path]).catch(() => {
    throw new HostPathError(texts.trashFailed(shown))
  })
  return { path: source.path, trashed: true }
}

export async function deletePlan({ path: shown, kind }: FileRequest, host: HostFiles): Promise<DeletePlan> {
  const source = await sourceOf(shown, host)
  const target = kind === 'delete_directory' ? 'directory' : 'file'
  mustBe(target, source)
  // Nobody reviews a plan before it is carried out, so what may not go to the Trash gets none.
  await mayGo(source, host)
  const { path, status } = source
  const { home } = host.access
  const display = isWithin(home, path) ? join('~', relative(home, path)) : path
  const contents = target === 'file' ? { bytes: Number(status.size) } : await count(source, texts.otherDisk)
  return { path, display, target, ...contents, dev: String(status.dev), ino: String(status.ino) }
}

export async function deleteFile({ path: shown, expect }: FileRequest, host: HostFiles) {
  if (!expect) throw new HostPathError(texts.needsApproval)
  const source = await sourceOf(shown, host)
  mustBe('file', source)
  mustBeTheSame(source, expect)
  await parentStillInPlace(source)
  await unlink(source.path)
  return { path: source.path, deleted: true }
}

export async function deleteDirectory({ path: shown, expect }: FileRequest, host: HostFiles) {
  if (!expect) throw new HostPathError(texts.needsApproval)
  const source = await sourceOf(shown, host)
  mustBe('directory', source)
  mustBeTheSame(source, expect)
  if (expect.partial) {
    for await (const entry of entriesBelow(source.path)) {
      if (entry.status.dev !== source.status.dev) throw new HostPathError(texts.otherDiskNow(shown))
    }
  } else {
    const { entries, bytes, digest } = await count(source, texts.otherDiskNow)
    const unchanged = digest && digest === expect.digest && entries === expect.entries && bytes === expect.bytes
    if (!unchanged) throw new HostPathError(texts.contentsChanged(shown))
  }
  await parentStillInPlace(source)
  await rm(source.path, { recursive: true })
  return { path: source.path, deleted: true }
}

/** An empty folder needs no plan: nothing is lost with it. */
export async function deleteEmptyDirectory({ path: shown, expect }: FileRequest, host: HostFiles) {
  const source = await sourceOf(shown, host)
  mustBe('directory', source)
  if (expect) mustBeTheSame(source, expect)
  else await notAutorun(source.path, shown, host.access)
  await parentStillInPlace(source)
  await rmdir(source.path).catch((error: unknown) => {
    throw hasCode(error, 'ENOTEMPTY') ? new HostPathError(texts.notEmpty(shown)) : error
  })
  return { path: source.path, deleted: true }
}

async function mayGo({ path, shown }: Source, { access }: HostFiles): Promise<void> {
  await notAutorun(path, shown, access)
  await staysInPlace(path, shown, access)
}

function mustBe(target: DeletePlan['target'], { status, shown }: Source): void {
  if (status.isDirectory() === (target === 'directory')) return
  throw new HostPathError(target === 'directory' ? texts.notDirectory(shown) : texts.isDirectory(shown))
}

function mustBeTheSame({ status, shown }: Source, { dev, ino }: Found): void {
  if (String(status.dev) !== dev || String(status.ino) !== ino) throw new HostPathError(texts.targetChanged(shown))
}

/** Fails with `otherDisk` when a volume is mounted inside. A count that stopped early has no digest. */
async function count(folder: Source, otherDisk: (shown: string) => string): Promise<Omit<Found, 'dev' | 'ino'>> {
  const lines: string[] = []
  let bytes = 0
  for await (const { way, status } of entriesBelow(folder.path)) {
    if (status.dev !== folder.status.dev) throw new HostPathError(otherDisk(folder.shown))
    if (status.isFile()) bytes += Number(status.size)
    lines.push([way, status.ino, status.mode, status.size].join('\0'))
    if (lines.length > MAX_COUNTED) return { entries: lines.length, bytes, partial: true }
  }
  return { entries: lines.length, bytes, partial: false, digest: sha256Hex(lines.sort().join('\n')) }
}

/** Copying, moving and renaming. Nothing is ever overwritten. */
import { cp, rename, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { hasCode } from '#core/util/error-code.ts'
import { isWithin } from '#core/util/paths.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { FileRequest } from '../../service/file-request.ts'
import { checkAccess, checkEntry, type HostAccess, HostPathError, hostPath, pathKey } from '../paths.ts'
import { autorunTest, notAutorun, staysInPlace } from './autorun.ts'
import { entriesBelow, type HostFiles, mustBeNew, parentStillInPlace, type Source, sourceOf } from './guards.ts'

/**
 * The destination carries no `status`: apart from a rename that only respells a name, nothing may
 * exist there yet.
 */
type Target = Pick<Source, 'path' | 'shown'>

/**
 * Counted per entry that the walk yields: the 9999th still passes, the 10,000th is refused.
 */
const MAX_COPY_ENTRIES = 9999
const MAX_COPY_BYTES = 2 * 1024 ** 3
const MAX_CHECKED_ENTRIES = 10_000
const texts = zhCN.computerHost.operations

/** A link is followed, and what it points to is copied; links inside a folder stay links. */
export async function copy(request: FileRequest, host: HostFiles) {
  const { source, target } = await bothEnds(request, host)
  await notAutorun(target.path, target.shown, host.access)
  await bringsNothingToRun(source, target, host.access)
  await checkCopySize(source)
  // Checked last because the walks above can take long, and the folders may change meanwhile.
  await parentStillInPlace(source)
  await parentStillInPlace(target)
  await copyEntry(source, target)
  return { from: source.path, to: target.path }
}

/** Moves or renames. To another volume it copies first: a failure leaves a part of the copy, and the whole source. */
export async function move(request: FileRequest, host: HostFiles) {
  const { source, target } = await bothEnds(request, host)
  // Unlike a copy, a move also takes the entry away from its old place, so the source has to pass
  // this test too.
  await notAutorun(source.path, source.shown, host.access)
  await notAutorun(target.path, target.shown, host.access)
  await staysInPlace(source.path, source.shown, host.access)
  await bringsNothingToRun(source, target, host.access)
  await parentStillInPlace(source)
  await parentStillInPlace(target)
  try {
    await rename(source.path, target.path)
  } catch (error) {
    // EXDEV means that the two paths lie on different volumes. Only then are bytes copied, so only
    // then do the copy limits apply.
    if (!hasCode(error, 'EXDEV')) throw error
    await checkCopySize(source)
    await copyEntry(source, target, { preserveTimestamps: true })
    // Reached only when the whole copy succeeded, since a failing `copyEntry` throws first.
    await rm(source.path, { recursive: true })
  }
  return { from: source.path, to: target.path }
}

/**
 * For a rename, `to` is a bare name beside the source: "/a/b.txt" with "c.txt" gives "/a/c.txt".
 * Otherwise it is a path of its own.
 */
async function bothEnds({ operation, path, to }: FileRequest, host: HostFiles) {
  const shown = to?.trim()
  if (!shown) throw new HostPathError(texts.needsTarget)
  // A copy follows a link to its content, while a move or rename takes the link itself.
  const source = await sourceOf(path, host, operation === 'copy' ? checkAccess : checkEntry)
  // A slash, "." or ".." would lead out of the source's folder. A name such as "..." passes.
  if (operation === 'rename' && /[/\0]|^\.\.?$/.test(shown)) throw new HostPathError(texts.badName(shown))
  const written = operation === 'rename' ? join(dirname(source.path), shown) : hostPath(shown, host.access.home)
  const resolved = await checkEntry(written, host.access)

  // Where a volume ignores case, "A.txt" is found as the "a.txt" that is to get that name.
  if (operation !== 'copy' && resolved === source.path && basename(written) !== basename(source.path)) {
    // The written spelling has to be kept, as `resolved` still has the old one. `mustBeNew` is
    // passed over because it would find the source itself.
    return { source, target: { path: join(dirname(source.path), basename(written)), shown } }
  }
  const [from, into] = [pathKey(source.path), pathKey(resolved)]
  // On a volume that minds case, "a.txt" and "A.txt" share a key but are two entries, so one isn't
  // inside the other.
  const isNamesake = from === into && resolved !== source.path
  if (!isNamesake && isWithin(from, into)) throw new HostPathError(texts.intoItself(source.shown))
  await mustBeNew(resolved, shown)
  return { source, target: { path: resolved, shown } }
}

/**
 * A harmless folder with a harmless name may hold what runs once it lies there: "hooks", moved into ".git". A link
 * there may lead to such a folder, now or later.
 */
async function bringsNothingToRun(source: Source, target: Target, access: HostAccess): Promise<void> {
  const { mayBecome, runsLater, isAgent } = await autorunTest(access)
  if (!mayBecome(target.path)) return
  if (source.status.isSymbolicLink()) throw new HostPathError(zhCN.computerHost.autorunPath(target.shown))
  // A single file has no path but the target's, which both callers have already put to
  // `notAutorun`.
  if (!source.status.isDirectory()) return
  let count = 0
  for await (const { way, status } of entriesBelow(source.path)) {
    // A folder too big to check in full is refused, not let through half checked.
    if (++count > MAX_CHECKED_ENTRIES) throw new HostPathError(texts.tooManyToCheck(target.shown))
    const [there, shown] = [join(target.path, way), join(target.shown, way)]
    const mayRun = runsLater(there) || (status.isSymbolicLink() && mayBecome(there))
    // What already counts as running later at the source isn't made so by the transfer, so it may
    // pass.
    if (mayRun && !runsLater(join(source.path, way))) {
      throw new HostPathError(zhCN.computerHost.autorunPath(shown))
    }
    if (isAgent(there)) throw new HostPathError(zhCN.computerHost.agentInside(shown))
  }
}

async function checkCopySize({ path, shown, status }: Source): Promise<void> {
  const tooLarge = new HostPathError(texts.copyTooLarge(shown))
  if (status.isFile() && status.size > MAX_COPY_BYTES) throw tooLarge
  if (!status.isDirectory()) return
  let [entries, bytes] = [0, 0]
  for await (const entry of entriesBelow(path)) {
    // A bigint can't be added to a number, though the comparison above may mix the two.
    if (entry.status.isFile()) bytes += Number(entry.status.size)
    if (++entries > MAX_COPY_ENTRIES || bytes > MAX_COPY_BYTES) throw tooLarge
  }
}

function copyEntry(source: Source, target: Target, options: { preserveTimestamps?: boolean } = {}): Promise<void> {
  // With `force: false` alone, `cp` would skip an existing file silently and report success.
  const neverOverwrite = { force: false, errorOnExist: true }
  return cp(source.path, target.path, { recursive: true, verbatimSymlinks: true, ...neverOverwrite, ...options })
}

/** What a server's program has stored beside itself. An update goes into a new folder, and would begin without it. */
import { constants } from 'node:fs'
import { copyFile, lstat, mkdir, readdir, utimes } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { unlessMissing } from '#core/util/error-code.ts'

/** Made anew for each version. A copied environment of Python's can't even start. */
const BUILT = /^(?:\.git|node_modules|\.?venv|__pycache__)$/
/** What an update has removed or mended mustn't come back. A lock may be that of the program which ran there. */
const CODE = /\.(?:[cm]?[jt]sx?|map|py\w?|rb|sh|so|dylib|dll|exe|node|wasm|lock)$|^package(?:-lock)?\.json$/i

/** Copies the files that `to` lacks, and those that were changed in `from` since then. Links stay behind. */
export async function keepData(from: string, to: string, since: Date): Promise<void> {
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)]
    const there = await unlessMissing(lstat(target))
    if (entry.isDirectory() && !BUILT.test(entry.name) && !there?.isFile()) await keepData(source, target, since)
    if (!entry.isFile() || CODE.test(entry.name)) continue
    if (there && !(there.isFile() && (await lstat(source)).mtime >= since)) continue

    await mkdir(dirname(target), { recursive: true })
    await copyFile(source, target, constants.COPYFILE_FICLONE)
    // The next update has to find it changed since this one.
    const now = new Date()
    await utimes(target, now, now)
  }
}

/** What a server's program has stored beside itself. An update goes into a new folder, and would begin without it. */
import { constants, type Stats } from 'node:fs'
import { copyFile, lstat, mkdir, readdir, utimes } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { unlessMissing } from '#core/util/error-code.ts'
import type { InstalledExtension } from '../types.ts'

/** Made anew for each version. */
const BUILT = /^(?:\.git|node_modules|__pycache__)$/
/** Stands in each environment of Python's. A copied one can't even start. */
const PYTHON_ENVIRONMENT = 'pyvenv.cfg'
/** What an update has removed or mended mustn't come back. A lock may be that of the program which ran there. */
const CODE = /\.(?:[cm]?[jt]sx?|map|py\w?|rb|sh|so|dylib|dll|exe|node|wasm|lock)$|^package(?:-lock)?\.json$/i

/** Copies the files that the program has made or changed, but no code. Links stay behind. */
export async function keepData(
  { path, builtAt, installedAt }: Pick<InstalledExtension, 'path' | 'builtAt' | 'installedAt'>,
  folder: string,
): Promise<void> {
  const built = new Date(builtAt ?? installedAt)
  await copy(path, folder)

  async function copy(from: string, to: string): Promise<void> {
    const entries = await readdir(from, { withFileTypes: true })
    if (entries.some(({ name }) => name === PYTHON_ENVIRONMENT)) return
    for (const entry of entries) {
      const [source, target] = [join(from, entry.name), join(to, entry.name)]
      const there = await unlessMissing(lstat(target))
      if (entry.isDirectory() && !BUILT.test(entry.name) && !there?.isFile()) await copy(source, target)
      if (!entry.isFile() || CODE.test(entry.name) || !(await isOwn(source, there))) continue

      await mkdir(dirname(target), { recursive: true })
      await copyFile(source, target, constants.COPYFILE_FICLONE)
      // The next update has to find it changed since this one.
      const now = new Date()
      await utimes(target, now, now)
    }
  }

  async function isOwn(source: string, there: Stats | undefined): Promise<boolean> {
    const { mtime, ctime } = await lstat(source)
    if (mtime >= built) return !there || there.isFile()
    // What was unpacked bears an older time. In older records the program had already run, and may have made its key.
    return !there && (builtAt === undefined || ctime >= built)
  }
}

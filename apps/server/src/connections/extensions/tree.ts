/** Folders that a stranger has filled: a link in them may lead anywhere. */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { cp, lstat, readdir, readFile, readlink, realpath, stat } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { isWithin } from '#core/util/paths.ts'

const NOT_HASHED = ['node_modules', '.git', '__pycache__', '.pytest_cache']
const NOT_COPIED = /^(?:\.git|node_modules|\.env(?:\..*)?)$/s

/** Covers names, permissions, contents and the targets of links, but not what running the files leaves behind. */
export async function treeHash(top: string): Promise<string> {
  const hash = createHash('sha256')
  async function walk(folder: string): Promise<void> {
    const names = (await readdir(folder)).filter((name) => !NOT_HASHED.includes(name))
    for (const name of names.sort((a, b) => a.localeCompare(b))) {
      const path = join(folder, name)
      const status = await lstat(path)
      hash.update(`${relative(top, path)}${status.mode & 0o777}`)
      if (status.isDirectory()) await walk(path)
      else if (status.isSymbolicLink()) hash.update(await readlink(path))
      else if (status.isFile()) for await (const chunk of createReadStream(path)) hash.update(chunk)
    }
  }
  await walk(top)
  return hash.digest('hex')
}

/** Links stay as they are written. History, dependencies and ".env" files are left out, and what isn't `wanted`. */
export function copyTree(
  from: string,
  to: string,
  wanted: (path: string, segments: string[]) => boolean | Promise<boolean>,
): Promise<void> {
  return cp(from, to, {
    recursive: true,
    verbatimSymlinks: true,
    filter(path) {
      const segments = relative(from, path).split(sep).filter(Boolean)
      return !segments.some((segment) => NOT_COPIED.test(segment)) && wanted(path, segments)
    },
  })
}

/** Whether `path` exists and, with all links followed, lies in `root`. */
export async function leadsInside(root: string, path: string): Promise<boolean> {
  const real = await realpath(path).catch(() => undefined)
  return real !== undefined && isWithin(await realpath(root), real)
}

/** The text of a regular file in `root`. Anything else counts as absent. */
export async function readInside(root: string, path: string): Promise<string | undefined> {
  return (await leadsInside(root, path)) && (await stat(path)).isFile() ? readFile(path, 'utf8') : undefined
}

/** Fails when a link below `folder` leads out of `root`, a real path, or to nothing. */
export async function validateTree(root: string, folder = root): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) await validateTree(root, path)
    else if (entry.isSymbolicLink() && !isWithin(root, await realpath(path))) {
      throw new Error('扩展包含指向安装目录之外的链接，请提供完整扩展目录。')
    }
  }
}

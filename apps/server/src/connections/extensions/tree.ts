/** Folders that a stranger has filled, or may be changing: a link in them may lead anywhere. */
import { createHash } from 'node:crypto'
import { createReadStream, type Stats } from 'node:fs'
import {
  chmod,
  type FileHandle,
  lstat,
  mkdir,
  open,
  readdir,
  readFile,
  readlink,
  realpath,
  stat,
  symlink,
} from 'node:fs/promises'
import { join, relative } from 'node:path'
import { isWithin } from '#core/util/paths.ts'
import { createReal, type openReal } from '#core/util/real-file.ts'

const NOT_HASHED = ['node_modules', '.git', '__pycache__', '.pytest_cache']
const NOT_COPIED = /^(?:\.git|node_modules|\.env(?:\..*)?)$/s

/** The hash covers names, permissions, contents and the targets of links, but not what running the files leaves behind. */
export async function treeHash(top: string): Promise<string> {
  const hash = createHash('sha256')
  async function walk(folder: string): Promise<void> {
    const names = (await readdir(folder)).filter((name) => !NOT_HASHED.includes(name))
    for (const name of names.sort((a, b) => a.localeCompare(b))) {
      const path = join(folder, name)
      const status = await lstat(path)
      hash.update(`${relative(top, path)}${permissionsOf(status)}`)
      if (status.isDirectory()) await walk(path)
      else if (status.isSymbolicLink()) hash.update(await readlink(path))
      else if (status.isFile()) for await (const chunk of createReadStream(path)) hash.update(chunk)
    }
  }
  await walk(top)
  return hash.digest('hex')
}

type Wanted = (path: string, segments: string[]) => boolean | Promise<boolean>

/**
 * Links stay as they are written. History, dependencies and ".env" files are left out, and what isn't `wanted`. Where
 * a command may be changing the folder, `openFile` has to be `openReal`, and `from` a real path.
 */
export async function copyTree(
  from: string,
  to: string,
  wanted: Wanted,
  openFile: typeof openReal = open,
  segments: string[] = [],
): Promise<void> {
  if (NOT_COPIED.test(segments.at(-1) ?? '') || !(await wanted(from, segments))) return
  const status = await lstat(from)
  if (status.isSymbolicLink()) await symlink(await readlink(from), to)
  else if (!status.isDirectory()) {
    mustBeFile(status)
    await copyFile(openFile(from), (mode) => open(to, 'wx', mode))
  } else {
    const isNew = await mkdir(to, { recursive: true })
    for (const name of await readdir(from)) {
      await copyTree(join(from, name), join(to, name), wanted, openFile, [...segments, name])
    }
    if (isNew) await chmod(to, permissionsOf(status))
  }
}

/**
 * Copies into a new folder, by its real path, that a command may be changing already. What links lead to stands in their
 * places.
 */
export async function copyWithoutLinks(from: string, to: string): Promise<void> {
  const status = await stat(from)
  if (!status.isDirectory()) {
    mustBeFile(status)
    return copyFile(open(from), (mode) => createReal(to, mode))
  }
  await mkdir(to)
  for (const name of await readdir(from)) await copyWithoutLinks(join(from, name), join(to, name))
}

async function copyFile(opening: Promise<FileHandle>, create: (mode: number) => Promise<FileHandle>): Promise<void> {
  await using source = await opening
  const status = await source.stat()
  mustBeFile(status)
  const mode = permissionsOf(status)
  await using target = await create(mode)
  // The umask has had its say in the mode that it was opened with.
  await target.chmod(mode)
  await target.writeFile(source.createReadStream({ autoClose: false }))
}

/** To open another, such as a pipe, could wait for ever. */
function mustBeFile(status: Stats): void {
  if (!status.isFile()) throw new Error('Only regular files can be copied')
}

const permissionsOf = ({ mode }: Stats) => mode & 0o777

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

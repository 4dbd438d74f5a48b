/** The folder of one installation: making it, and checking that it stands by itself. */
import { existsSync } from 'node:fs'
import { access, lstat, mkdir, readFile, realpath } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { AppError } from '#core/errors.ts'
import { isWithin } from '#core/util/paths.ts'
import { parseSkill } from '../../skills/format.ts'
import { SKILL_FILENAME } from '../../skills/types.ts'
import { copyTree, leadsInside, validateTree } from '../tree.ts'
import type { InstallPlan } from '../types.ts'
import { localLinks } from './links.ts'

/** A skill takes its own folder, a server its whole repository, and an imported one nothing. */
export async function copyFiles({ kind, root, subpath, imported }: InstallPlan, folder: string): Promise<void> {
  await mkdir(imported ? folder : dirname(folder), { recursive: true, mode: 0o700 })
  if (imported) return

  const own = join(root, subpath)
  if (!(await leadsInside(root, own))) {
    throw new AppError('扩展入口必须留在解析的目录内，不能通过链接指向其他目录。', 422)
  }
  // A stray link elsewhere in a large repository is no reason to refuse the server.
  const wanted = async (path: string) =>
    isWithin(own, path) || !(await lstat(path)).isSymbolicLink() || leadsInside(root, path)
  await copyTree(kind === 'skill' ? own : root, folder, wanted)

  if ((await lstat(folder)).isSymbolicLink()) throw new AppError('安装入口必须是墨萤自己的目录，不能是链接。', 422)
  await validateTree(await realpath(folder))
}

/** Fails unless the skill has a body, and every file that it links to has come with it. */
export async function checkSkill(folder: string): Promise<void> {
  const text = await readFile(join(folder, SKILL_FILENAME), 'utf8')
  if (!parseSkill(text).body) throw new Error('技能入口没有内容。')
  for (const { written, meant } of localLinks(text)) {
    const path = resolve(folder, existsSync(resolve(folder, written)) ? written : meant)
    if (!isWithin(folder, path)) throw new Error('技能引用了安装目录之外的文件，请提供完整技能目录。')
    await access(path)
  }
}

/** From a source to what can be installed from it. The source is staged, so that what is installed is what was seen. */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, realpath, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { unescape as percentDecode } from 'node:querystring'
import { z } from 'zod'
import { keysOf, pathKey } from '#computer/host/paths.ts'
import { AppError } from '#core/errors.ts'
import { leadsHome } from '#core/http/public-get.ts'
import { expandHome, isFolder, isWithin } from '#core/util/paths.ts'
import { openReal, readReal } from '#core/util/real-file.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { parseSkill } from '../../skills/format.ts'
import { SKILL_FILENAME } from '../../skills/types.ts'
import { inspectConfigFile } from '../import/configs.ts'
import type { Machine } from '../import/formats.ts'
import { copyTree, leadsInside, treeHash } from '../tree.ts'
import { EXTENSION_KINDS, type Find } from '../types.ts'
import { type Checkout, clone, downloadSkill, GITHUB, gitHubCheckout, isCommitId, isOnGitHub } from './download.ts'
import { findServers, findSkills, remoteServer, type Staged, UNDESCRIBED_SKILL } from './finders.ts'

export const inspectRequest = z.object({
  source: z.string().min(1),
  kind: z.enum(EXTENSION_KINDS).optional(),
  subpath: z.string().optional(),
  ref: z.string().optional(),
})

export interface InspectRequest extends z.output<typeof inspectRequest> {
  signal?: AbortSignal
  /** The user hasn't named the source. So nothing on this computer or in their own network is asked for it. */
  publicOnly?: boolean
}

export interface Surroundings extends Machine {
  dataDir: string
}

const OWNER_AND_REPOSITORY = /^[\w.-]+\/[\w.-]+$/
const IN_OWN_NETWORK =
  '这个地址在用户自己的电脑或内网里，只有用户自己在这条消息里写出完整地址才能打开。不要换写法重试；确实需要，就请用户把地址发来。'
const CONFIG_FILE = /\.(?:json|jsonc|toml)$/
const AGENT_FOLDERS = ['.claude', '.codex']

/** Finds at least one thing, or fails. A failure leaves no staged copy. */
export async function inspect(request: InspectRequest, surroundings: Surroundings): Promise<Find[]> {
  const source = addressOf(request.source)
  const staging = join(surroundings.dataDir, 'extensions', 'staging', randomUUID())
  await mkdir(staging, { recursive: true, mode: 0o700 })
  try {
    return await (source
      ? inspectAddress({ ...request, source }, staging)
      : inspectPath(request, staging, surroundings))
  } catch (error) {
    await rm(staging, { recursive: true, force: true })
    throw error
  }
}

/** `undefined` for a path on this computer. */
export function addressOf(source: string): string | undefined {
  if (/^https?:\/\//i.test(source)) return source
  return OWNER_AND_REPOSITORY.test(source) && !existsSync(source) ? `${GITHUB}/${source}` : undefined
}

/** The commit that the request pins by its id, if any. */
export function commitIn({ source, ref }: Pick<InspectRequest, 'source' | 'ref'>): string | undefined {
  const url = URL.parse(addressOf(source) ?? '')
  const shown = url && isOnGitHub(url) ? gitHubCheckout(url).ref : undefined
  return [ref, shown].find(isCommitId)
}

async function inspectAddress(request: InspectRequest, root: string): Promise<Find[]> {
  const { source, kind, publicOnly } = request
  const url = URL.parse(source)
  if (!url) throw new AppError(zhCN.mcp.badUrl, 422)
  if (url.username || url.password) {
    throw new AppError('仓库网址请使用不带密码的地址，私有仓库沿用本机 Git 登录。', 422)
  }
  if (isOnGitHub(url)) return inspectRepository(gitHubCheckout(url), request, root)

  const isRepository = url.pathname.endsWith('.git')
  if (!isRepository && kind !== 'skill' && !/\.md$/i.test(url.pathname)) {
    // Nothing is sent to the server yet.
    const server = remoteServer(source, '远程 MCP 服务')
    return [{ ...server, kind: 'mcp', source: url.origin, version: 'remote', subpath: '', root }]
  }
  if (publicOnly && (await leadsHome(url))) throw new AppError(IN_OWN_NETWORK, 422)
  // Git reads "http://a.example\@127.0.0.1/x.git" otherwise than we do: it gets the address as it was checked.
  if (isRepository) return inspectRepository({ source: url.href, withoutRedirects: publicOnly }, request, root)

  const text = await downloadSkill(source, request)
  await stageSkill(text, root)
  const { name, description } = parseSkill(text)
  return [
    {
      name: name || percentDecode(basename(url.pathname)) || 'Skill',
      description: description || UNDESCRIBED_SKILL,
      kind: 'skill',
      source: url.origin + url.pathname,
      version: await treeHash(root),
      subpath: '',
      root,
    },
  ]
}

async function inspectRepository(shown: Checkout, request: InspectRequest, root: string): Promise<Find[]> {
  const { source } = shown
  const ref = request.ref || shown.ref
  const version = await clone({ ...shown, ref }, root, request.signal)
  const staged = { source, version, root, ...(isCommitId(ref) && { pinned: true as const }) }
  return search(staged, { ...request, subpath: request.subpath || shown.subpath })
}

async function inspectPath(request: InspectRequest, root: string, surroundings: Surroundings): Promise<Find[]> {
  const given = expandHome(request.source, surroundings.home)
  if (!existsSync(given))
    throw new AppError('本机没有这个文件或目录。请提供仓库网址、owner/repo 或本机的完整路径。', 422)
  const path = await realpath(given)
  const isFile = (await stat(path)).isFile()
  const source = isFile && basename(path) === SKILL_FILENAME ? dirname(path) : path
  const key = pathKey(source)
  if ((await keysOf(surroundings.offLimits)).some((place) => isWithin(place, key) || isWithin(key, place))) {
    throw new AppError('这个位置含有墨萤自己的数据或受保护的文件，不能作为扩展来源。', 422)
  }
  if (isFile && CONFIG_FILE.test(path)) return inspectConfigFile(path, request.subpath, surroundings)

  if (isFolder(source)) {
    await copyTree(source, root, (_, segments) => isShared(basename(source), segments), openReal)
  } else {
    const text = isFile ? await readReal(path) : ''
    if (text.includes('\0')) throw new AppError('这个文件不是文字。压缩包请先解压，再解析解压出来的目录。', 422)
    if (!parseSkill(text).body) throw new AppError('技能文件没有正文。', 422)
    await stageSkill(text, root)
  }
  return search({ source, version: await treeHash(root), root }, request)
}

/** Only the skills are taken from another agent program's folder: the rest holds its sign-in. */
function isShared(top: string, segments: readonly string[]): boolean {
  const path = [top, ...segments]
  const agentFolder = path.findIndex((segment) => AGENT_FOLDERS.includes(segment))
  return agentFolder < 0 || (path[agentFolder + 1] ?? 'skills') === 'skills'
}

function stageSkill(text: string, root: string): Promise<void> {
  return writeFile(join(root, SKILL_FILENAME), text, { mode: 0o600 })
}

async function search(staged: Staged, { kind, subpath = '', signal }: InspectRequest): Promise<Find[]> {
  const folder = resolve(join(staged.root, subpath))
  if (!isWithin(staged.root, folder) || !isFolder(folder)) throw new AppError('请选择仓库内的子目录。', 422)
  if (!(await leadsInside(staged.root, folder))) {
    throw new AppError('扩展入口必须留在仓库目录内，不能通过链接指向其他目录。', 422)
  }
  const finds = [
    ...(kind === 'mcp' ? [] : await findSkills(staged, folder, signal)),
    ...(kind === 'skill' ? [] : await findServers(staged, folder)),
  ]
  if (finds.length > 0) return finds
  throw new AppError('没找到可安装的 MCP 配置或 SKILL.md。请提供仓库中的具体子目录或服务的接入配置。', 422)
}

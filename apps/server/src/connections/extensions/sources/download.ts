/** Getting a source from the network. */
import { unescape as percentDecode } from 'node:querystring'
import { AppError } from '#core/errors.ts'
import { discardBody, readAtMost } from '#core/util/response.ts'
import { installCommand } from '../../runtime/install-command.ts'
import { parseSkill } from '../../skills/format.ts'
import { SKILL_FILENAME } from '../../skills/types.ts'

export const GITHUB = 'https://github.com'

export interface Checkout {
  /** The address that is cloned. */
  source: string
  /** A branch, a tag or a whole commit id. */
  ref?: string
  subpath?: string
}

const TIMEOUT_MS = 15_000
const MAX_SKILL_CHARS = 1_000_000
const MAX_BYTES_PER_CHAR = 3
const COMMIT_ID = /^[0-9a-f]{40}$/i

export function timelyFetch(url: string, signal?: AbortSignal, headers?: Record<string, string>): Promise<Response> {
  const limit = AbortSignal.timeout(TIMEOUT_MS)
  return fetch(url, { headers, signal: signal ? AbortSignal.any([signal, limit]) : limit })
}

export async function downloadSkill(url: string, signal?: AbortSignal): Promise<string> {
  const response = await timelyFetch(url, signal)
  if (!response.ok) {
    await discardBody(response)
    throw new AppError(`技能文件下载失败（${response.status}）。`, 422)
  }
  const text = new TextDecoder().decode(await readAtMost(response, (MAX_SKILL_CHARS + 2) * MAX_BYTES_PER_CHAR))
  if (text.length > MAX_SKILL_CHARS || !parseSkill(text).body) {
    throw new AppError('请提供有效的技能文本文件；带配套文件的技能请使用完整仓库。', 422)
  }
  return text
}

export function isOnGitHub({ hostname }: URL): boolean {
  return hostname === 'github.com' || hostname === 'www.github.com'
}

/** What a page of a repository shows: also "…/tree/<branch>/<folder>" and "…/blob/<branch>/<folder>/SKILL.md". */
export function gitHubCheckout({ pathname }: URL): Checkout {
  const [owner, repository, view, ...rest] = pathname.split('/').filter(Boolean)
  if (!owner || !repository) throw new AppError('请提供具体仓库地址。', 422)
  const [ref, ...folders] = view === 'tree' || view === 'blob' ? rest.map((segment) => percentDecode(segment)) : []
  if (folders.at(-1) === SKILL_FILENAME) folders.pop()
  return { source: `${GITHUB}/${owner}/${repository.replace(/\.git$/, '')}`, ref, subpath: folders.join('/') }
}

export function isCommitId(ref = ''): boolean {
  return COMMIT_ID.test(ref)
}

/** Answers the commit id. A ref only ever stands as an option's value or behind "--", so it can't become an option. */
export async function clone({ source, ref }: Checkout, folder: string, signal?: AbortSignal): Promise<string> {
  const git = (...args: string[]) => installCommand('git', args, { signal })
  const commit = isCommitId(ref) ? ref : undefined
  await git('clone', '--depth', '1', '--no-tags', ...(ref && !commit ? ['--branch', ref] : []), '--', source, folder)
  if (commit) {
    await git('-C', folder, 'fetch', '--depth', '1', '--', 'origin', commit)
    await git('-C', folder, 'checkout', '--detach', 'FETCH_HEAD')
  }
  return git('-C', folder, 'rev-parse', 'HEAD')
}

/** Getting a source from the network. */
import { unescape as percentDecode } from 'node:querystring'
import { AppError } from '#core/errors.ts'
import { isPublic, publicGet } from '#core/http/public-get.ts'
import { readAtMost } from '#core/util/response.ts'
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
  /** Takes nothing that another address offers in its place. */
  withoutRedirects?: boolean
}

const TIMEOUT_MS = 15_000
const MAX_SKILL_CHARS = 1_000_000
const MAX_BYTES_PER_CHAR = 3
const COMMIT_ID = /^[0-9a-f]{40}$/i

export function timelyFetch(url: string, signal?: AbortSignal, headers?: Record<string, string>): Promise<Response> {
  return fetch(url, { headers, signal: timely(signal) })
}

function timely(signal: AbortSignal | undefined): AbortSignal {
  const limit = AbortSignal.timeout(TIMEOUT_MS)
  return signal ? AbortSignal.any([signal, limit]) : limit
}

/** Unless `publicOnly`, the address itself may be in the user's network. No redirect leads there from elsewhere. */
export async function downloadSkill(
  url: string,
  { signal, publicOnly }: { signal?: AbortSignal; publicOnly?: boolean } = {},
): Promise<string> {
  const own = publicOnly ? undefined : new URL(url).host
  const allows = (address: string, host: string) => host === own || isPublic(address)
  const { response } = await publicGet(url, { signal: timely(signal), allows })
  const { statusCode = 0 } = response
  if (Math.floor(statusCode / 100) !== 2) {
    response.destroy()
    throw new AppError(`技能文件下载失败（${statusCode}）。`, 422)
  }
  const bytes = await readAtMost({ body: response }, (MAX_SKILL_CHARS + 2) * MAX_BYTES_PER_CHAR)
  const text = new TextDecoder().decode(bytes)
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
export async function clone(
  { source, ref, withoutRedirects }: Checkout,
  folder: string,
  signal?: AbortSignal,
): Promise<string> {
  const settings = withoutRedirects ? ['-c', 'http.followRedirects=false'] : []
  const git = (...args: string[]) => installCommand('git', [...settings, ...args], { signal })
  const commit = isCommitId(ref) ? ref : undefined
  await git('clone', '--depth', '1', '--no-tags', ...(ref && !commit ? ['--branch', ref] : []), '--', source, folder)
  if (commit) {
    await git('-C', folder, 'fetch', '--depth', '1', '--', 'origin', commit)
    await git('-C', folder, 'checkout', '--detach', 'FETCH_HEAD')
  }
  return git('-C', folder, 'rev-parse', 'HEAD')
}

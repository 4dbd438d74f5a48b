/** Adds to a page's result what the server needs to show a card of it. */
import type { ToolResult } from '@assistant/browser-cu'
import { messageOf } from '@assistant/server/core/util/text'
import { answerOf, type Log, withMembers } from '../channel.ts'
import { WEB_CARD_CAPTURE } from './capture.ts'
import { type Commands, command, type PostResponses, servedPost } from './observed-media.ts'
import { at, type Social } from './site-data.ts'

interface Sources {
  service: Commands
  posts: Pick<PostResponses, 'read'>
  /** How long to wait for the site's own data when the markup has no usable post. */
  postDataMs: number
  signal: AbortSignal
  log: Log
}

interface Metadata {
  url: string
  title: string
  meta: Record<string, string>
  social?: Social
}

/** The result with `websitePage`. Never fails: without a card the result is left as it is. */
export async function withWebCard(result: ToolResult, sources: Sources): Promise<ToolResult> {
  const answer = answerOf(result)
  const [url, tabId] = ['url', 'tabId'].map((member) => at(answer.page ?? answer, member))
  if (typeof tabId !== 'number' || typeof url !== 'string' || !/^https?:\/\//.test(url)) return result
  try {
    const capture = { type: 'playwright_evaluate', expression: WEB_CARD_CAPTURE, arg: new Date().toISOString() }
    const { value, error } = await command(sources.service, tabId, capture)
    if (error) throw error
    // The page may have moved on since it was read.
    if (at(value, 'url') !== url) return result
    const captured = value as Metadata
    const social = await completed(captured.social, tabId, url, sources)
    const named = [captured.title, captured.meta['og:title'], social?.author].some((name) => name?.trim())
    return named ? withMembers(result, { websitePage: { ...captured, social } }) : result
  } catch (error) {
    sources.log(`网页卡片没读到：${url}：${messageOf(error)}`)
    return result
  }
}

/** The post as the markup has it, or better from the site's own data. Other pages have none, and wait for none. */
async function completed(social: Social | undefined, tabId: number, url: string, sources: Sources) {
  const { service, posts, postDataMs, signal } = sources
  const isNote = social?.platform === '小红书'
  const usable = social && (!isNote || social.avatar)
  const observed = () =>
    posts.read(service, tabId, url, { waitMs: usable ? 0 : postDataMs, signal, poster: social?.poster })

  if (!usable || (isNote && social.poster && !social.video)) {
    return (await servedPost(service, tabId, url)) ?? (await observed())?.social ?? social
  }
  // X plays its videos from an address that means nothing outside the page.
  if (social.platform === 'X' && social.video?.startsWith('blob:')) return { ...social, ...(await observed())?.video }
  return social
}

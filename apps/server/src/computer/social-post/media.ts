/** Streams a post's picture or video from its site to the pages. */
import { isWithinDomains, SITES } from '@assistant/domain/sites'
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import { discardBody, mediaTypeOf } from '#core/util/response.ts'
import { LINK_PREVIEW_AGENT } from '../cards/link-preview-agent.ts'
import { decodeMediaResource } from './media-links.ts'

const MEDIA_DOMAINS = [
  SITES.x.cdn,
  ...SITES.weibo.cdns,
  SITES.douyin.pictureCdn,
  SITES.xiaohongshu.cdn,
  SITES.bilibili.cdn,
]
const MEDIA_TYPES = ['image/jpeg', 'image/png', 'image/webp', 'image/gif', 'image/avif', 'video/mp4']

const resourceSchema = z.object({ url: z.url(), referer: z.url() })

/**
 * A signature doesn't vouch for the address: a page can have any signed by reporting it in a post. What is no media
 * host fails with 422, and whatever goes wrong at the host with 502.
 */
export async function readSocialPostMedia(
  resource: string,
  range: string | undefined,
  signal: AbortSignal,
  mediaFetch: typeof fetch,
): Promise<Response> {
  const decoded = decodeMediaResource(resource)
  if (decoded === undefined) throw new AppError('无效的帖子媒体链接', 422)
  const { url, referer } = resourceSchema.parse(decoded)
  const { protocol, username, password, port, hostname, href } = new URL(url)
  if (protocol !== 'https:' || username || password || port || !isWithinDomains(hostname, MEDIA_DOMAINS)) {
    throw new AppError('只支持平台公开媒体的 HTTPS 地址', 422)
  }

  const response = await mediaFetch(href, {
    redirect: 'error',
    cache: 'no-store',
    signal,
    headers: {
      Referer: `${new URL(referer).origin}/`,
      'User-Agent': LINK_PREVIEW_AGENT,
      ...(range && { Range: range }),
    },
  }).catch(() => {
    throw new AppError('原帖媒体暂时不可用', 502)
  })

  const type = mediaTypeOf(response)
  if (![200, 206].includes(response.status) || !MEDIA_TYPES.includes(type)) {
    await discardBody(response)
    throw new AppError('原帖没有返回支持的图片或视频', 502)
  }
  return new Response(response.body, { status: response.status, headers: relayedHeaders(response.headers, type) })
}

function relayedHeaders(received: Headers, type: string): Headers {
  // Only the bare type, not the host's own header: a browser runs "image/png; a=b, text/html" as a page.
  const headers = new Headers({ 'Cache-Control': 'no-store', 'Content-Type': type })
  for (const name of ['Content-Length', 'Content-Range', 'Accept-Ranges']) {
    const value = received.get(name)
    if (value) headers.set(name, value)
  }
  // `fetch` has unpacked the body, and that was the packed length.
  if (received.has('Content-Encoding')) headers.delete('Content-Length')
  return headers
}

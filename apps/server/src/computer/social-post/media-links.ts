/** The pages load a post's media through this server, by signed links that carry the real address in their path. */
import type { PostCard } from '@assistant/domain/post-card'
import { parseJson } from '#core/util/json.ts'

const MEDIA_PATH = '/api/social-post/media/'
const RESOURCE_IN_LINK = new RegExp(`${MEDIA_PATH}([\\w-]+)`)

/** A copy of the post whose media load through this server, by paths that `sign` turns into links. */
export function withMediaLinks(post: PostCard, sign: (path: string) => string): PostCard {
  const referer = `${new URL(post.url).origin}/`
  const link = (url: string) => sign(MEDIA_PATH + Buffer.from(JSON.stringify({ url, referer })).toString('base64url'))

  const copy = structuredClone(post)
  const { author, video } = copy
  if (author.avatar) author.avatar = link(author.avatar)
  if (author.affiliate) author.affiliate.avatar = link(author.affiliate.avatar)
  copy.images = copy.images.map(link)
  if (video?.poster) video.poster = link(video.poster)
  if (video && !video.kind) video.url = link(video.url)
  return copy
}

/** The last step of a media link's path. Nothing for any other text. */
export function mediaResourceIn(link: string): string | undefined {
  return RESOURCE_IN_LINK.exec(link)?.[1]
}

/** `{url, referer}` if this server wrote it, but unchecked. `undefined` when it is no JSON. */
export function decodeMediaResource(resource: string): unknown {
  return parseJson(Buffer.from(resource, 'base64url').toString())
}

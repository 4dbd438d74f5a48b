import type { PostCard } from '@assistant/domain/post-card'
import { isSiteHost, SITES } from '@assistant/domain/sites'
import { AppError } from '#core/errors.ts'
import { readBilibiliVideo } from './bilibili.ts'
import { readWeiboPost } from './weibo.ts'
import { readXPost } from './x.ts'

/**
 * The card of a post, read without the user's browser. An address that is no post of these sites fails with 422, a
 * site that doesn't deliver with 502 or with the network's own error.
 */
export async function readSocialPost(address: string, mediaFetch: typeof fetch): Promise<PostCard> {
  const url = new URL(address)
  const { hostname, pathname } = url
  const bvid = /^\/video\/(BV[A-Za-z\d]+)\/?$/.exec(pathname)?.[1]
  if (bvid && isSiteHost(hostname, SITES.bilibili, ['www', 'm'])) return readBilibiliVideo(bvid, mediaFetch)
  if (isSiteHost(hostname, SITES.x)) return readXPost(url, mediaFetch)
  if (isSiteHost(hostname, SITES.weibo) || hostname === SITES.weibo.mobile) return readWeiboPost(url, mediaFetch)
  throw new AppError('这轮试读支持 X、B站视频和微博的具体帖子链接', 422)
}

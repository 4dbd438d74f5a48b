/** Posts of Weibo, from the page that it shows to a visitor who isn't signed in. */
import type { PostCard } from '@assistant/domain/post-card'
import { SITES } from '@assistant/domain/sites'
import { AppError } from '#core/errors.ts'
import { attributeOf, classEndsIn, elementsIn, readElements, textOf } from './source.ts'

/**
 * Finds the parts of the post by the endings of their class names. The body is checked first
 * because its absence has a message of its own, which suggests signing in.
 */
export async function readWeiboPost(given: URL, mediaFetch: typeof fetch): Promise<PostCard> {
  const url = postUrl(given)
  const page = await readElements(url, mediaFetch)
  const body = page.find(classEndsIn('htmlText'))
  if (!body) throw new AppError('微博页面没有返回帖子正文，可能需要登录', 502)
  const container = page.find(classEndsIn('container'))
  if (!container) throw new AppError('微博页面没有返回帖子信息', 502)

  // From here on only what is inside the container counts, so pictures and names elsewhere on the
  // page can't get into the card.
  const post = elementsIn(container)
  const name = post.find(classEndsIn('name'))
  const meta = post.find(classEndsIn('meta'))
  if (!name || !meta) throw new AppError('微博页面没有返回作者或发布时间', 502)
  const pictures = post.filter(({ tagName }) => tagName === 'img')
  const avatar = pictures.find(classEndsIn('avatar'))

  return {
    kind: 'post',
    platform: '微博',
    url,
    author: {
      name: textOf(name).trim(),
      avatar: avatar && attributeOf(avatar, 'src'),
      verified: post.some(classEndsIn('verified')),
    },
    text: textOf(body).trim(),
    publishedAt: textOf(meta).trim(),
    images: pictures.filter(classEndsIn('picImg')).flatMap((picture) => attributeOf(picture, 'src') || []),
    stats: {},
    readAt: new Date().toISOString(),
    sources: [url],
  }
}

function postUrl({ hostname, origin, pathname }: URL): string {
  if (hostname === SITES.weibo.mobile && /^\/detail\/\w+$/.test(pathname)) {
    return `https://${SITES.weibo.domains[0]}/2${pathname}`
  }
  // Other accepted paths, such as "/123/AbC", keep their own origin and lose only the query and
  // the fragment.
  if (!/^\/(2\/detail|detail|\d+)\/\w+\/?$/.test(pathname)) throw new AppError('请填一条具体的微博链接', 422)
  return origin + pathname
}

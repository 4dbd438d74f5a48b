/** Posts of X: the page has the whole text, the public metadata has the rest. */
import type { PostCard } from '@assistant/domain/post-card'
import { isSiteHost, SITES } from '@assistant/domain/sites'
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import { parseJson } from '#core/util/json.ts'
import { maybe } from '#core/util/schema.ts'
import { cachedPosts } from './post-cache.ts'
import { readElements, readSource, textOf } from './source.ts'

export const X_ROOT = `https://${SITES.x.domains[0]}/`

const COMPLETION_TIMEOUT_MS = 5000

/**
 * The id and the author's two names must be there. A field with `catch` falls back to its default
 * instead, so an odd value there costs only itself and not the whole post.
 */
const metadataSchema = z.object({
  id_str: z.string(),
  user: z.object({
    name: z.string(),
    screen_name: z.string(),
    profile_image_url_https: maybe(z.string()),
    is_blue_verified: z.boolean().catch(false),
    highlighted_label: maybe(
      z.object({ description: z.string().catch(''), badge: z.object({ url: z.string().min(1) }) }),
    ),
  }),
  created_at: z.string().catch(''),
  photos: z.array(z.object({ url: z.string() })).catch([]),
  video: maybe(
    z.object({
      variants: z.array(z.object({ type: maybe(z.string()), src: maybe(z.string()) })),
      poster: z.string().catch(''),
      durationMs: z.number().catch(0),
    }),
  ),
  favorite_count: maybe(z.number()),
  conversation_count: maybe(z.number()),
})

/**
 * The pattern is open at its end: "/ann/status/1/photo/1" gives account "ann" and id "1".
 */
export function xPostPath(pathname: string): { account: string; id: string } | undefined {
  const [, account, id] = /^\/([^/]+)\/status\/(\d+)/.exec(pathname) ?? []
  return account && id ? { account, id } : undefined
}

/**
 * The id goes into the address as text, since a number of that length can lose its last digits.
 * The token tolerates that: an id of 1e15 gives pi in base 36, "3.53i5…", and so a token that
 * begins with "353i5".
 */
export function xMetadataUrl(id: string): string {
  const token = ((Number(id) / 1e15) * Math.PI).toString(36).replace(/[0.]/g, '')
  return `https://${SITES.x.metadata}/tweet-result?id=${id}&lang=en&token=${token}`
}

export async function readXPost({ pathname }: URL, mediaFetch: typeof fetch): Promise<PostCard> {
  const path = xPostPath(pathname)
  if (!path) throw new AppError('请填一条具体的 X 帖子链接', 422)
  const url = `${X_ROOT}${path.account}/status/${path.id}`

  // Both requests run at once and both must succeed, as neither answer makes a card alone.
  const [details, elements] = await Promise.all([readDetails(path.id, mediaFetch), readElements(url, mediaFetch)])
  const heading = elements.find(({ tagName }) => tagName === 'h1')
  // The greedy match runs to the last quote, so quotes inside the text survive, and the `s` flag
  // lets it cross line breaks. An empty text fails like a missing heading.
  const text = heading && / on X: "(.*)"$/s.exec(textOf(heading))?.[1]
  if (!text) throw incomplete()
  const readAt = new Date().toISOString()
  return { kind: 'post', platform: 'X', url, text, ...details, readAt, sources: [url, xMetadataUrl(path.id)] }
}

/**
 * Makes `completeXPost`, which adds to a card what a browser doesn't see on the page. What the card has stays. It
 * asks about each post once, and never fails: at worst the card comes back as it was.
 */
export function xPostCompleter(mediaFetch: typeof fetch): (card: PostCard) => Promise<PostCard> {
  // Keyed by id, so different addresses of one post share an answer. It doesn't expire, but the
  // cache's limit on entries still applies, and a failure is forgotten, so the next card asks
  // again.
  const detailsOf = cachedPosts((id) => readDetails(id, mediaFetch, COMPLETION_TIMEOUT_MS), Number.POSITIVE_INFINITY)

  return async (card) => {
    const { author, images, video, stats } = card
    // `URL.parse` gives null for a malformed address where `new URL` would throw and break the
    // promise never to fail.
    const url = URL.parse(card.url)
    const id = url?.protocol === 'https:' && isSiteHost(url.hostname, SITES.x) && xPostPath(url.pathname)?.id
    // A video with a `kind` is not a playable file, so such a card still asks. One with an avatar,
    // an affiliate and a file counts as complete.
    if (card.platform !== 'X' || !id || (author.avatar && author.affiliate && video && !video.kind)) return card
    const known = await detailsOf(id).catch(() => undefined)
    if (!known) return card

    // The file's address replaces the card's own video link. `||` treats an empty poster and a
    // duration of 0 as lacking, whereas `??` below keeps a count of 0.
    const file = known.video && {
      url: known.video.url,
      poster: video?.poster || known.video.poster,
      durationMs: video?.durationMs || known.video.durationMs,
    }
    return {
      ...card,
      author: {
        ...author,
        avatar: author.avatar ?? known.author.avatar,
        verified: author.verified || known.author.verified,
        affiliate: author.affiliate ?? known.author.affiliate,
      },
      images: images.length > 0 ? images : known.images,
      video: file ?? video,
      stats: { ...stats, likes: stats.likes ?? known.stats.likes, comments: stats.comments ?? known.stats.comments },
    }
  }
}

type Details = Pick<PostCard, 'author' | 'publishedAt' | 'images' | 'video' | 'stats'>

async function readDetails(id: string, mediaFetch: typeof fetch, timeoutMs?: number): Promise<Details> {
  // Metadata of the wrong shape leaves `data` undefined, so the comparison of ids rejects it
  // together with the metadata of another post.
  const { data } = metadataSchema.safeParse(parseJson(await readSource(xMetadataUrl(id), mediaFetch, timeoutMs)))
  if (data?.id_str !== id) throw incomplete()

  const { user, video } = data
  const label = user.highlighted_label
  // The last MP4 is taken in the order of the metadata. A video without one is left out of the
  // details, and the completer then keeps what the card had.
  const file = video?.variants.findLast(({ type }) => type === 'video/mp4')?.src
  return {
    author: {
      name: user.name,
      handle: `@${user.screen_name}`,
      avatar: user.profile_image_url_https,
      verified: user.is_blue_verified,
      affiliate: label && { name: label.description, avatar: label.badge.url },
    },
    publishedAt: data.created_at,
    images: data.photos.map(({ url }) => url),
    video: video && file ? { url: file, poster: video.poster, durationMs: video.durationMs } : undefined,
    stats: { likes: data.favorite_count, comments: data.conversation_count },
  }
}

function incomplete(): AppError {
  return new AppError('X 没有返回这条帖子的完整正文', 502)
}

import { Hono } from 'hono'
import { z } from 'zod'
import type { Auth } from '#core/access/auth.ts'
import { available } from '#core/http/available.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { type PostWithMedia, withMediaLinks } from './media-links.ts'
import { cachedPosts } from './post-cache.ts'

type Fetch = typeof fetch

/** Makes cards of social posts and of the pages that the user's browser reports. */
export interface CardReaders<Page, Post> {
  readSocialPost(url: string, mediaFetch: Fetch): Promise<Post>
  completeXPost(post: Post, mediaFetch: Fetch): Promise<Post>
  /** Must itself refuse what is no media host: a page can have any address signed by reporting it in a post. */
  readSocialPostMedia(
    resource: string,
    range: string | undefined,
    signal: AbortSignal,
    mediaFetch: Fetch,
  ): Promise<Response>
  browserPostSample(source: z.output<typeof sampleSource>): Post
  browserPageMetadataSchema: z.ZodType<Page>
  websiteCardFromBrowser(page: Page): Post | { kind: 'article' | 'product' | 'place' | 'video' | 'webpage' }
  webCardBrowserSample: unknown
}

export interface SocialPostRoutesOptions<Page, Post> {
  auth: Pick<Auth, 'sign'>
  readers?: CardReaders<Page, Post>
  mediaFetch?: Fetch
}

const readBody = z.object({ url: z.url() })
const sampleSource = z.enum(['douyin', 'xiaohongshu', 'bilibili'])

/** Mounted at "/api". */
export function socialPostRoutes<Page, Post extends PostWithMedia>(
  options: SocialPostRoutesOptions<Page, Post>,
): Hono<AppEnv> {
  const { auth, mediaFetch = fetch } = options
  const readers = () => available(options.readers)
  const readPost = cachedPosts((url) => readers().readSocialPost(url, mediaFetch))
  const signed = (owner: string, post: Post) => withMediaLinks(post, (path) => auth.sign(owner, path))

  return new Hono<AppEnv>()
    .post('/social-post/read', async (c) => {
      const { url } = await readJson(c, readBody)
      return c.json(signed(c.var.owner, await readPost(url)))
    })
    .post('/web-card/from-browser', async (c) => {
      const page = await readJson(c, readers().browserPageMetadataSchema)
      const card = readers().websiteCardFromBrowser(page)
      if (card.kind !== 'post') return c.json(card)
      const post = c.req.query('quick') ? card : await readers().completeXPost(card, mediaFetch)
      return c.json(signed(c.var.owner, post))
    })
    .get('/web-card/browser-sample', (c) => c.json(readers().webCardBrowserSample))
    .get('/social-post/browser-sample/:source', (c) => {
      const source = sampleSource.parse(c.req.param('source'))
      return c.json(signed(c.var.owner, readers().browserPostSample(source)))
    })
    .get('/social-post/media/:resource', (c) =>
      readers().readSocialPostMedia(c.req.param('resource'), c.req.header('Range'), c.req.raw.signal, mediaFetch),
    )
}

/*
 * Answers with cards of posts and websites, and streams the media that the cards point to. A post
 * is read from its site by address, or made from what a browser reports and then completed. Either
 * way its media addresses are replaced by links signed for the owner who asks, and those links
 * lead back to the media route here.
 */
import { browserPageMetadataSchema } from '@assistant/domain/browser-website'
import { type PostCard, websiteCardFromBrowser } from '@assistant/domain/post-card'
import { Hono } from 'hono'
import { z } from 'zod'
import type { Auth } from '#core/access/auth.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { browserPostSample, sampleSourceSchema, webCardBrowserSample } from '../cards/samples.ts'
import { readSocialPostMedia } from './media.ts'
import { withMediaLinks } from './media-links.ts'
import { cachedPosts } from './post-cache.ts'
import { readSocialPost } from './read.ts'
import { xPostCompleter } from './x.ts'

interface SocialPostRoutesOptions {
  auth: Pick<Auth, 'sign'>
  mediaFetch?: typeof fetch
}

const readBody = z.object({ url: z.url() })

/** Mounted at "/api". */
export function socialPostRoutes({ auth, mediaFetch = fetch }: SocialPostRoutesOptions): Hono<AppEnv> {
  // Made once per mounting, so all owners share the cache. It holds posts with the sites' own
  // addresses; signing before caching would give one owner the links of another.
  const readPost = cachedPosts((url) => readSocialPost(url, mediaFetch))
  const completeXPost = xPostCompleter(mediaFetch)
  const signed = (owner: string, post: PostCard) => withMediaLinks(post, (path) => auth.sign(owner, path))

  return new Hono<AppEnv>()
    .post('/social-post/read', async (c) => {
      const { url } = await readJson(c, readBody)
      return c.json(signed(c.var.owner, await readPost(url)))
    })
    .post('/web-card/from-browser', async (c) => {
      const card = websiteCardFromBrowser(await readJson(c, browserPageMetadataSchema))
      if (card.kind !== 'post') return c.json(card)
      // Any value that isn't empty counts, even "0", and gives the card without waiting for X.
      return c.json(signed(c.var.owner, c.req.query('quick') ? card : await completeXPost(card)))
    })
    .get('/web-card/browser-sample', (c) => c.json(webCardBrowserSample))
    .get('/social-post/browser-sample/:source', (c) => {
      const source = sampleSourceSchema.parse(c.req.param('source'))
      return c.json(signed(c.var.owner, browserPostSample(source)))
    })
    .get('/social-post/media/:resource', (c) =>
      readSocialPostMedia(c.req.param('resource'), c.req.header('Range'), c.req.raw.signal, mediaFetch),
    )
}

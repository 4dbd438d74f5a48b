/** What the user's browser reports of a page, and how that is found again in the result of a browser tool. */
import { z } from 'zod'

const text = z.string().default('')
const texts = z.array(z.string()).default([])
const flag = z.boolean().default(false)

/** A post's own fields, as its page shows them. */
const socialPostSchema = z.object({
  platform: z.enum(['X', '微博', '抖音', '小红书', 'B站']),
  /** For X the name, followed directly by "@" and the handle. */
  author: text,
  text,
  title: text,
  avatar: text,
  publishedAt: text,
  verified: flag,
  /** The picture of an organisation's badge after an X author's name. */
  affiliate: text,
  affiliateName: text,
  images: texts,
  poster: text,
  video: text,
  /** "m:ss", "h:mm:ss", or seconds with a fraction. */
  duration: text,
  /** `likes`, `comments`, `shares`, `collects`, `coins`, `viewsText`, `danmakuText`; for X `summary`, its action bar's label. */
  stats: z.record(z.string(), z.string()).default({}),
  quoted: z.object({ author: text, avatar: text, verified: flag, text, publishedAt: text, images: texts }).optional(),
})

export const browserPageMetadataSchema = z.object({
  url: z.url(),
  title: z.string().max(2000).default(''),
  hasArticle: flag,
  /** The meta tags by their `property` or `name`. */
  meta: z.record(z.string(), z.string().max(10_000)).default({}),
  jsonLd: z.array(z.string().max(200_000)).max(10).default([]),
  readAt: text,
  social: socialPostSchema.optional(),
})

export type SocialPost = z.output<typeof socialPostSchema>
export type BrowserPageMetadata = z.output<typeof browserPageMetadataSchema>

export function isWebsiteRead(toolName: string): boolean {
  return toolName === 'cu_browser_open' || toolName === 'cu_browser_read'
}

const located = z.object({ url: z.unknown().optional() })
const websiteResult = located.extend({ websitePage: browserPageMetadataSchema, page: located.nullish() })

/**
 * The metadata in a browser tool's result, which is a text or a list of content parts. Nothing when it is of another
 * page than the result, or has nothing to call the page by. Never fails.
 */
export function browserWebsitePage(result: unknown): BrowserPageMetadata | undefined {
  try {
    const value = typeof result === 'string' ? firstLineJson(result) : result
    const { websitePage, page, url } = websiteResult.parse(Array.isArray(value) ? firstLineJson(textOf(value)) : value)
    const named = [websitePage.title, websitePage.meta['og:title'], websitePage.social?.author].some((name) =>
      name?.trim(),
    )
    const described = page ? page.url : url
    return named && websitePage.url === described && /^https?:\/\//.test(described) ? websitePage : undefined
  } catch {
    return undefined
  }
}

function firstLineJson(lines: string): unknown {
  return JSON.parse(lines.split('\n', 1)[0] ?? '')
}

function textOf(parts: { type?: string; content?: string; text?: string }[]): string {
  const part = parts.find(({ type }) => type === 'text')
  return part?.content ?? part?.text ?? ''
}

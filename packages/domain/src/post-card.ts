/** The card of a social post, and how one is made of what the user's browser saw on the post's page. */
import type { BrowserPageMetadata, SocialPost } from './browser-website.ts'
import { bilibiliPlayer, directPostVideo, douyinPlayAddress, douyinPlayer } from './post-players.ts'
import { type PostStats, postStats } from './post-stats.ts'
import { isSiteHost, overHttps, resolveHttpUrl, SITES } from './sites.ts'
import { type WebCard, webCardFromBrowser } from './web-card.ts'

export interface PostCard {
  kind: 'post'
  platform: SocialPost['platform']
  url: string
  author: PostAuthor & { affiliate?: { name: string; avatar: string } }
  text: string
  quoted?: { author: PostAuthor; text: string; publishedAt: string; images: string[] }
  title?: string
  /** As the site shows it, or ISO 8601. */
  publishedAt: string
  images: string[]
  video?: PostVideo
  stats: PostStats
  readAt: string
  readMethod?: 'browser'
  /** Where the card's data came from. */
  sources: string[]
}

interface PostAuthor {
  name: string
  /** The account's name on X, with its "@". Other sites have none. */
  handle?: string
  avatar?: string
  verified: boolean
}

interface PostVideo {
  /** What `url` is: a player's page, the post itself, or (without a kind) the file. */
  kind?: 'embed' | 'original'
  url: string
  /** May be empty. */
  poster: string
  /** 0 when unknown. */
  durationMs: number
  /** Where a transcript gets the video when `url` won't serve. */
  media?: string
}

const POST_PAGES = {
  X: { site: SITES.x, path: /^\/[^/]+\/status\/(\d+)\/?$/ },
  B站: { site: SITES.bilibili, path: /^\/video\/(BV[A-Za-z\d]+)\/?$/ },
  微博: { site: SITES.weibo, path: /^\/\d+\/(detail\/\d+|[A-Za-z\d]+)\/?$/ },
  小红书: { site: SITES.xiaohongshu, path: /^\/(?:explore|discovery\/item|search_result)\/([\da-f]+)\/?$/ },
  抖音: { site: SITES.douyin, path: /^\/video\/(\d+)\/?$/ },
}

/** Which card the window's pages show by themselves under a reply, if any. Never fails. */
export function websiteCardShown(page: BrowserPageMetadata): 'post' | 'video' | undefined {
  if (!resolveHttpUrl(page.url)) return undefined
  const card = websiteCardFromBrowser(page)
  if (card.kind === 'post') return 'post'
  return card.player ? 'video' : undefined
}

/** A post card when the address is that of a post of the site that the fields claim, else the link card. */
export function websiteCardFromBrowser(page: BrowserPageMetadata): PostCard | WebCard {
  const linkCard = webCardFromBrowser(page)
  const { social } = page
  if (!social?.author.trim() || !(social.text || social.title || social.images.length || social.poster)) return linkCard

  const { url } = linkCard
  const { hostname, pathname } = new URL(url)
  const { site, path } = POST_PAGES[social.platform]
  const id = isSiteHost(hostname, site) && path.exec(pathname)?.[1]
  if (!id) return linkCard

  const onX = social.platform === 'X'
  const asPosted = onX ? xTitle(page.meta['og:title'] || page.title) : {}
  const { name, handle } = onX ? nameAndHandle(social.author) : { name: social.author.trim(), handle: undefined }
  const badge = mediaUrl(social.affiliate, url)
  return {
    kind: 'post',
    platform: social.platform,
    url,
    author: {
      name: withoutTranslation(name, asPosted.name),
      handle,
      avatar: mediaUrl(social.avatar, url),
      verified: social.verified,
      affiliate: badge ? { name: social.affiliateName.trim(), avatar: badge } : undefined,
    },
    text: withoutTranslation(bodyOf(social), asPosted.text),
    quoted: onX ? quotedPost(social, url) : undefined,
    title: social.title.trim() || undefined,
    publishedAt: publishedTime(social.publishedAt),
    images: [...new Set(mediaUrls(social.images, url))],
    video: videoOf(social, { url, id, cover: page.meta['og:image'] }),
    stats: postStats(social, page.meta['og:description']),
    readAt: page.readAt,
    readMethod: 'browser',
    sources: [url],
  }
}

function quotedPost({ quoted }: SocialPost, base: string): PostCard['quoted'] {
  if (!quoted?.author.trim() || !(quoted.text.trim() || quoted.images.length)) return undefined
  return {
    author: { ...nameAndHandle(quoted.author), avatar: mediaUrl(quoted.avatar, base), verified: quoted.verified },
    text: quoted.text.trim(),
    publishedAt: quoted.publishedAt.trim(),
    images: mediaUrls(quoted.images, base),
  }
}

// Words.

function nameAndHandle(author: string): { name: string; handle?: string } {
  const found = /@\w+/.exec(author)
  return found ? { name: author.slice(0, found.index).trim() || found[0], handle: found[0] } : { name: author.trim() }
}

const X_TITLE_FORMS = [/^(.*?) on X: "(.*)" \/ X$/s, /^X 上的 (.*?)：“(.*)” \/ X$/s]
const TRAILING_SHORT_LINKS = new RegExp(`(?:https://${SITES.x.shortLinks.replace('.', '\\.')}/\\w+\\s*)+$`)

/** X's page title has the name and the text as posted: translation extensions only add to the page's body. */
function xTitle(title: string): { name?: string; text?: string } {
  const [, name, text] = X_TITLE_FORMS.map((form) => form.exec(title)).find(Boolean) ?? []
  return { name: name?.trim(), text: text?.replace(TRAILING_SHORT_LINKS, '').trim() }
}

const CJK = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/

function withoutTranslation(shown: string, asPosted: string | undefined): string {
  if (!asPosted || !shown.startsWith(asPosted) || CJK.test(asPosted)) return shown
  return CJK.test(shown.slice(asPosted.length)) ? asPosted : shown
}

/** Xiaohongshu marks its topics and its own emoji in the text. */
function bodyOf({ platform, text }: SocialPost): string {
  if (platform !== '小红书') return text.trim()
  return text
    .replace(/#([^#[\]\r\n]+)\[话题\]#/g, '#$1')
    .replace(/\[[^\s[\]]{1,10}R\]/g, '')
    .trim()
}

function publishedTime(shown: string): string {
  return shown
    .trim()
    .replace(/^(?:发布时间|发布于|编辑于)\s*[:：]?\s*/, '')
    .replace(/^(?:\d{13}|\d{10})(?=$|\s*·)/, (digits) => new Date(Number(digits.padEnd(13, '0'))).toISOString())
}

// Pictures and the video.

function mediaUrl(value: string | undefined, base: string): string | undefined {
  const url = resolveHttpUrl(value, base)
  return url && overHttps(url)
}

function mediaUrls(values: string[], base: string): string[] {
  return values.flatMap((value) => mediaUrl(value, base) ?? [])
}

function videoOf(social: SocialPost, post: { url: string; id: string; cover?: string }): PostVideo | undefined {
  const { platform } = social
  const hasPlayer = platform === 'B站' || platform === '抖音'
  const poster = mediaUrl(social.poster || (hasPlayer ? post.cover : ''), post.url) ?? ''
  const still = { poster, durationMs: durationMs(social.duration) }
  const file = resolveHttpUrl(social.video, post.url)

  if (platform === '抖音') {
    return { kind: 'embed', url: douyinPlayer(post.id), ...still, media: file && douyinPlayAddress(new URL(file)) }
  }
  if (!poster) return undefined
  if (platform === 'B站') {
    const part = Math.floor(Number(new URL(post.url).searchParams.get('p')))
    return { kind: 'embed', url: bilibiliPlayer(post.id) + (part > 1 ? `&p=${part}` : ''), ...still }
  }
  if (file && directPostVideo(file)) return { url: file, ...still }
  return { kind: 'original', url: post.url, ...still, media: platform === '小红书' ? file : undefined }
}

function durationMs(shown: string): number {
  const seconds = shown.split(':').reduce((sum, place) => sum * 60 + Number(place), 0)
  const ms = Math.round(seconds * 1000)
  return Number.isFinite(ms) ? ms : 0
}

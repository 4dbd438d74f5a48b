/** The link card of a page, from its meta tags and its structured data. Any part of those may have any shape. */
import type { BrowserPageMetadata } from './browser-website.ts'
import { vimeoPlayer, youtubePlayer } from './post-players.ts'
import { isSiteHost, resolveHttpUrl, SITES } from './sites.ts'

export interface WebCard {
  kind: 'article' | 'product' | 'place' | 'video' | 'webpage'
  url: string
  site: string
  title: string
  description: string
  image?: string
  author?: string
  /** As the page gives it, like `duration`. */
  publishedAt?: string
  price?: string
  address?: string
  duration?: string
  /** The page of an embed player. */
  player?: string
  readAt?: string
}

const MAX_TITLE_LENGTH = 500
const MAX_DESCRIPTION_LENGTH = 1000

/** Fails only for a page whose address is no plain http(s) one. */
export function webCardFromBrowser(page: BrowserPageMetadata): WebCard {
  const url = resolveHttpUrl(page.url)
  if (!url) throw new Error('网页链接需要使用 http 或 https')
  const { hostname } = new URL(url)
  const { meta } = page
  const node = primaryNode(page.jsonLd)
  const embed = videoEmbedFromUrl(url)

  const kind = kindOf(page, node, embed)
  const site = textOf(meta['og:site_name']) || textOf(objectOf(node.publisher).name) || hostname.replace(/^www\./, '')
  const picture = firstOf(node.image)
  const image =
    embed?.image ?? resolveHttpUrl(meta['og:image'] || meta['twitter:image'] || objectOf(picture).url || picture, url)
  const headline = textOf(meta['og:title'] || meta['twitter:title'] || node.headline || node.name)
  const title = (embed?.ownTitle && page.title) || headline || page.title || hostname
  const summary = textOf(meta['og:description'] || meta.description || meta['twitter:description'] || node.description)
  const author = firstOf(node.author)

  return {
    kind,
    url,
    site,
    title: withoutSiteTail(title, site).slice(0, MAX_TITLE_LENGTH),
    description: dropRepeatedDescription(summary, headline || page.title).slice(0, MAX_DESCRIPTION_LENGTH),
    image,
    author: textOf(objectOf(author).name || author || meta.author) || undefined,
    publishedAt: textOf(node.datePublished) || textOf(meta['article:published_time']) || undefined,
    price: priceOf(node, meta),
    address: addressOf(node) || undefined,
    duration: textOf(node.duration) || undefined,
    player: kind === 'video' && image ? embed?.url : undefined,
    readAt: page.readAt || undefined,
  }
}

function kindOf({ meta, hasArticle }: BrowserPageMetadata, node: Node, embed?: VideoEmbed): WebCard['kind'] {
  const types = typesOf(node)
  const declared = meta['og:type'] ?? ''
  if (isArticle(node) || declared === 'article') return 'article'
  if (types.includes('Product') || declared === 'product') return 'product'
  if (types.includes('Place') || types.includes('LocalBusiness')) return 'place'
  if (embed || types.includes('VideoObject') || /^video[.:]/.test(declared) || meta['og:video']) return 'video'
  return hasArticle && (!declared || declared === 'website') ? 'article' : 'webpage'
}

function priceOf(node: Node, meta: BrowserPageMetadata['meta']): string | undefined {
  const offer = objectOf(firstOf(node.offers))
  const amount = textOf(offer.price ?? meta['product:price:amount'])
  const currency = textOf(offer.priceCurrency) || textOf(meta['product:price:currency'])
  return amount ? `${currency} ${amount}`.trim() : undefined
}

function addressOf({ address }: Node): string {
  if (typeof address === 'string') return address
  const { addressLocality, streetAddress } = objectOf(address)
  return [addressLocality, streetAddress].map(textOf).filter(Boolean).join(' · ')
}

// Structured data (JSON-LD).

type Node = Record<string, unknown>

const THINGS = ['Product', 'Place', 'LocalBusiness', 'VideoObject']

/** What the page is about: its first article, else its first thing of a kind that a card knows. */
function primaryNode(jsonLd: string[]): Node {
  const nodes = jsonLd.flatMap(nodesIn)
  return nodes.find(isArticle) ?? nodes.find((node) => typesOf(node).some((type) => THINGS.includes(type))) ?? {}
}

function nodesIn(json: string): Node[] {
  try {
    return [JSON.parse(json)].flat().flatMap((item) => {
      const { '@graph': graph, mainEntity } = objectOf(item)
      return [item, ...(Array.isArray(graph) ? graph : []), mainEntity].map(objectOf)
    })
  } catch {
    return []
  }
}

const typesOf = (node: Node) => [node['@type']].flat().map(textOf)
const isArticle = (node: Node) => typesOf(node).some((type) => type.endsWith('Article') || type.endsWith('BlogPosting'))
const firstOf = (value: unknown): unknown => (Array.isArray(value) ? value[0] : value)
const textOf = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '')

function objectOf(value: unknown): Node {
  return typeof value === 'object' && !Array.isArray(value) ? { ...value } : {}
}

// Videos that have a player.

interface VideoEmbed {
  url: string
  image?: string
  /** The site changes videos without a new page, so its meta tags may be those of an earlier one. */
  ownTitle?: boolean
}

function videoEmbedFromUrl(address: string): VideoEmbed | undefined {
  const url = new URL(address)
  if (url.protocol !== 'https:' || url.port) return undefined
  const path = url.pathname.replace(/\/$/, '')

  const id = youtubeId(url, path)
  if (id && /^[\w-]{11}$/.test(id)) {
    return {
      url: youtubePlayer(id),
      image: `https://${SITES.youtube.thumbnails}/vi/${id}/hqdefault.jpg`,
      ownTitle: true,
    }
  }
  const isVimeo = isSiteHost(url.hostname, SITES.vimeo, []) && /^\/\d+$/.test(path)
  return isVimeo ? { url: vimeoPlayer(path.slice(1)) } : undefined
}

function youtubeId({ hostname, searchParams }: URL, path: string): string | null | undefined {
  const host = hostname.replace(/^(www|m)\./, '')
  if (host === SITES.youtube.shortLinks) return path.slice(1)
  if (!isSiteHost(host, SITES.youtube, [])) return undefined
  return path === '/watch' ? searchParams.get('v') : /^\/(?:shorts|live)\/([^/]+)$/.exec(path)?.[1]
}

// Titles and descriptions.

/** Captured, so that a split keeps it. It begins only where a run of blanks does, or a long run would take minutes. */
const SEPARATOR = /((?<!\s)\s+[|\-–—]\s+)/

/** "Headline | Blog | Site" and "Site - Headline" become "Headline". Never empties a title. */
export function withoutSiteTail(title: string, site: string): string {
  const pieces = title.split(SEPARATOR)
  const fromEnd = (place: number) => pieces.at(-place)?.trim() ?? ''
  const isSite = (segment = '') => segment.trim().toLowerCase() === site.trim().toLowerCase()
  if (pieces.length < 3 || !site.trim()) return title
  if (isSite(pieces[0])) return pieces.slice(2).join('').trim() || title
  if (!isSite(fromEnd(1))) return title

  const section = fromEnd(3)
  const hasSection = fromEnd(4) === fromEnd(2) && section.length <= 20 && section.split(/\s+/).length <= 2
  const kept = pieces.slice(0, hasSection ? -4 : -2)
  return kept.join('').trim() || title
}

/** Many sites repeat the headline as the description, with their name behind it. */
function dropRepeatedDescription(description: string, headline: string): string {
  const normal = (words: string) => words.replace(/\s+/g, ' ').trim().toLowerCase()
  const core = normal(description).replace(/ [|\-–—] [^|\-–—]*$/, '')
  return core && normal(headline).includes(core) ? '' : description
}

/**
 * Reads a preview out of a page's HTML. Anybody can write the page, and this runs on the server's event loop: every
 * scan here must take linear time.
 */
import { head } from '@assistant/server/core/util/text'

export interface LinkPreview {
  url: string
  title: string
  site: string
  /** This and the icon are "https:" addresses. */
  image?: string
  icon?: string
}

/** Resolving takes as long as the page's own address, and for a host name the square of its length. */
const MAX_ICONS_TRIED = 16
const MAX_ADDRESS_LENGTH = 4096

const NAMED_REFERENCES = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }))

/** Raises when the title or the site's name refers to a character that doesn't exist. */
export function parsePreview(html: string, url: string): LinkPreview {
  const meta = new Map<string, string>()
  const touchIcons: string[] = []
  const icons: string[] = []
  for (const { tag, attributes } of metaAndLinkTags(html)) {
    if (tag === 'meta') {
      const key = (attributes.get('property') ?? attributes.get('name'))?.toLowerCase()
      const content = attributes.get('content')
      if (key && content !== undefined && !meta.has(key)) meta.set(key, content)
    } else {
      const rel = attributes.get('rel')?.toLowerCase().split(/\s+/) ?? []
      const href = attributes.get('href') ?? ''
      if (rel.includes('apple-touch-icon')) touchIcons.push(href)
      else if (rel.includes('icon')) icons.push(href)
    }
  }
  const bestIcons = [...touchIcons.reverse(), ...icons].slice(0, MAX_ICONS_TRIED)

  return {
    url,
    title: head(decode(meta.get('og:title') || meta.get('twitter:title') || titleOf(html)), 200),
    site: head(decode(meta.get('og:site_name') ?? ''), 80),
    image: secureAddress(meta.get('og:image') || meta.get('og:image:url') || meta.get('twitter:image'), url),
    icon: [...bestIcons, '/favicon.ico'].map((href) => secureAddress(href, url)).find(Boolean),
  }
}

function* metaAndLinkTags(html: string): Generator<{ tag: string; attributes: Map<string, string> }> {
  const opening = /<(meta|link)\b/gi
  // The next attribute, or the end of the tag. It matches wherever it starts, so nothing is tried a second time.
  const attribute = /[^\w:>-]*(?:>|$|([\w:-]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+)))?)/y

  for (let start = opening.exec(html); start?.[1]; start = opening.exec(html)) {
    const attributes = new Map<string, string>()
    attribute.lastIndex = opening.lastIndex
    for (let found = attribute.exec(html); found?.[1]; found = attribute.exec(html)) {
      const value = found[2] ?? found[3] ?? found[4]
      if (value !== undefined) attributes.set(found[1].toLowerCase(), value)
    }
    opening.lastIndex = attribute.lastIndex
    yield { tag: start[1].toLowerCase(), attributes }
  }
}

function titleOf(html: string): string {
  const start = html.search(/<title\b/i)
  return start < 0 ? '' : (/^[^>]*>(.*?)<\/title/is.exec(html.slice(start))?.[1] ?? '')
}

function decode(text: string): string {
  return text
    .replace(/&(?:#(x[\da-f]+|\d+)|([a-z]+));/gi, (reference, number?: string, name = '') =>
      number ? String.fromCodePoint(Number(`0${number}`)) : (NAMED_REFERENCES.get(name.toLowerCase()) ?? reference),
    )
    .replace(/\s+/g, ' ')
    .trim()
}

function secureAddress(value: string | undefined, base: string): string | undefined {
  try {
    const text = decode(value ?? '')
    if (!text || text.length > MAX_ADDRESS_LENGTH) return undefined
    const address = new URL(text, base)
    return address.protocol === 'https:' ? address.href : undefined
  } catch {
    return undefined
  }
}

/** Previews of web links for the page, which may not fetch them itself. */
import { TextDecoder } from 'node:util'
import { discardBody, readAtMost } from '@assistant/server/core/util/response'
import { isWebUrl } from '../window/addresses.ts'
import { type LinkPreview, parsePreview } from './preview-page.ts'
import { isReturnAddressRedirect, isSiteRoot } from './return-address.ts'

/** For one page: all its hops and its body. */
const TIME_LIMIT_MS = 8000
const MAX_REDIRECTS = 20
/** The client takes far longer ones, and the test for a return address compares two, parameter by parameter. */
const MAX_LOCATION_LENGTH = 16_384
const MAX_PAGE_BYTES = 512 * 1024
const CHARSET_SEARCH_BYTES = 4096
const CACHE_SIZE = 200

interface Outcome {
  /** Missing when the page couldn't be read. */
  preview?: LinkPreview
  /** Another try may know better. */
  provisional?: boolean
}

/**
 * `fetchHop` must answer a redirect as it came when told `redirect: 'manual'`. The operation raises for what is no web
 * address; any other trouble gives a preview without a title.
 */
export function createLinkPreview(fetchHop: typeof fetch): (url: unknown) => Promise<LinkPreview> {
  const cache = new Map<string, Promise<Outcome>>()

  function lookUp(url: string): Promise<Outcome> {
    const known = cache.get(url)
    if (known !== undefined) return known
    const outcome = previewOf(url).catch((): Outcome => ({ provisional: true }))
    void outcome.then(({ provisional }) => provisional && cache.get(url) === outcome && cache.delete(url))
    cache.set(url, outcome)
    const [oldest] = cache.keys()
    if (oldest && cache.size > CACHE_SIZE) cache.delete(oldest)
    return outcome
  }

  async function previewOf(url: string): Promise<Outcome> {
    const preview = await readPreview(url, fetchHop)
    const final = new URL(preview.url)
    if (!preview.image || isSiteRoot(new URL(url)) || isSiteRoot(final)) return { preview }

    // A picture that the front page has too is the site's, not this page's.
    const front = await lookUp(`${final.origin}/`)
    if (!front.preview) return { preview, provisional: true }
    return { preview: front.preview.image === preview.image ? { ...preview, image: undefined } : preview }
  }

  return async (url) => {
    if (!isWebUrl(url)) throw new Error('只支持 http(s) 网址')
    return (await lookUp(url)).preview ?? untitled(url)
  }
}

function untitled(url: string): LinkPreview {
  return { url, title: '', site: '' }
}

/** Raises for troubles that may pass: a network failure, the time limit, a server that is overloaded or broken. */
async function readPreview(url: string, fetchHop: typeof fetch): Promise<LinkPreview> {
  const { response, finalUrl } = await followRedirects(url, fetchHop)
  try {
    if (response.status >= 500 || response.status === 429) throw new Error(`HTTP ${response.status}`)
    if (isReturnAddressRedirect(new URL(url), new URL(finalUrl))) return untitled(url)
    const contentType = response.headers.get('content-type') ?? ''
    if (!response.ok || !/html/i.test(contentType)) return untitled(finalUrl)
    const bytes = await readAtMost(response, MAX_PAGE_BYTES)
    return parsePreview(decoderFor(contentType, bytes).decode(bytes), finalUrl)
  } finally {
    await discardBody(response)
  }
}

async function followRedirects(url: string, fetchHop: typeof fetch) {
  const signal = AbortSignal.timeout(TIME_LIMIT_MS)
  const headers = { accept: 'text/html,application/xhtml+xml' }
  // The client would also read a `file:` address that a redirect names.
  for (let finalUrl = url, hops = 0; hops <= MAX_REDIRECTS && isWebUrl(finalUrl); hops++) {
    const response = await fetchHop(finalUrl, { redirect: 'manual', headers, signal })
    const location = response.status >= 300 && response.status < 400 && response.headers.get('location')
    if (!location) return { response, finalUrl }
    await discardBody(response)
    if (location.length > MAX_LOCATION_LENGTH) break
    finalUrl = new URL(location, finalUrl).href
  }
  throw new Error('The redirects lead to no web page')
}

function decoderFor(contentType: string, page: Buffer): TextDecoder {
  const declared =
    /charset\s*=\s*["']?([\w-]+)/i.exec(contentType) ??
    /<meta\b[^<>]*charset\s*=\s*["']?([\w-]+)/i.exec(page.toString('latin1', 0, CHARSET_SEARCH_BYTES))
  try {
    return new TextDecoder(declared?.[1])
  } catch {
    return new TextDecoder()
  }
}

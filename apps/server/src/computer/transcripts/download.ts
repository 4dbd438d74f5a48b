/** Fetching a video's file to disk from addresses that a stranger chose, and so never from this computer or its network. */
import { createWriteStream } from 'node:fs'
import { isIPv4 } from 'node:net'
import { pipeline } from 'node:stream/promises'
import { AppError } from '#core/errors.ts'
import { discardBody, readAtMost } from '#core/util/response.ts'
import { type AudioSource, BROWSER_AGENT, type Network } from './audio-source.ts'

const IDLE_MS = 60_000
const MAX_REDIRECTS = 3
const PROBE_BYTES = 256 * 1024
const PROBE_TIMEOUT_MS = 8000

/** Tries one address after the other. Fails with words for the user when none delivers, or with the signal's reason. */
export async function downloadAudio(source: AudioSource, path: string, network: Network, idleMs = IDLE_MS) {
  const addresses = source.mirrors && source.urls.length > 1 ? await fastestFirst(source, network) : source.urls
  let lastStatus = 0

  for (const address of addresses) {
    const idle = new AbortController()
    const timer = setTimeout(() => idle.abort(), idleMs)
    const progress = () => void timer.refresh()
    const signal = AbortSignal.any([network.signal, idle.signal])
    try {
      const response = await followRedirects(address, source.referer, { ...network, signal }, progress)
      lastStatus = response.status
      if (response.body && isFile(response)) {
        return await pipeline(reporting(response.body, progress), createWriteStream(path), { signal })
      }
      await discardBody(response)
    } catch {
      // Blocked, unreachable or stalled: another address may do.
      network.signal.throwIfAborted()
    } finally {
      clearTimeout(timer)
    }
  }

  if (lastStatus === 403 || lastStatus === 404) {
    throw new AppError('平台不再提供这条视频的文件（地址失效或视频已删）。让墨萤重新读一次这条链接，再点转录。', 502)
  }
  throw new AppError('视频文件没下载下来，多半是网络不通。等一会儿再点「继续转录」。', 502)
}

/** Redirects are followed by hand, so that every hop is checked. */
async function followRedirects(address: string, referer: string, network: Network, progress: () => void) {
  for (let redirects = 0, url = address; ; redirects++) {
    const response = await request(url, { Referer: referer }, network)
    progress()
    const location = response.status >= 300 && response.status < 400 && response.headers.get('Location')
    if (!location || redirects === MAX_REDIRECTS) return response
    await discardBody(response)
    url = new URL(location, url).href
  }
}

async function* reporting(body: AsyncIterable<Uint8Array>, progress: () => void) {
  for await (const chunk of body) {
    progress()
    yield chunk
  }
}

/** The addresses by how long each takes for the file's beginning. One that fails comes last, but stays. */
async function fastestFirst({ urls, referer }: AudioSource, { fetch, signal }: Network): Promise<string[]> {
  const probing = { fetch, signal: AbortSignal.any([signal, AbortSignal.timeout(PROBE_TIMEOUT_MS)]) }
  const fastest: string[] = []
  await Promise.allSettled(
    urls.map(async (url) => {
      const response = await request(url, { Referer: referer, Range: `bytes=0-${PROBE_BYTES - 1}` }, probing)
      if (!isFile(response)) return discardBody(response)
      await readAtMost(response, PROBE_BYTES)
      fastest.push(url)
    }),
  )
  return [...new Set([...fastest, ...urls])]
}

function request(address: string, headers: Record<string, string>, { fetch, signal }: Network): Promise<Response> {
  signal.throwIfAborted()
  const url = new URL(address)
  if (!isPublicName(url)) throw new Error('Not a public https address')
  return fetch(url.href, {
    redirect: 'manual',
    cache: 'no-store',
    headers: { 'User-Agent': BROWSER_AGENT, ...headers },
    signal,
  })
}

/** Parsing has turned every spelling of an IPv4 address into the dotted one, and left no dot in an IPv6 address. */
function isPublicName({ protocol, username, password, hostname }: URL): boolean {
  const host = hostname.replace(/(?<!\.)\.+$/, '')
  const isLocal = !host.includes('.') || host.endsWith('.localhost') || isIPv4(host)
  return protocol === 'https:' && !username && !password && !isLocal
}

/** Sites refuse with a page or with JSON, often under status 200. */
function isFile({ ok, headers }: Response): boolean {
  return ok && !/text\/|json/i.test(headers.get('Content-Type') ?? '')
}

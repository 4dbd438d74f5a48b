/** The picture that a page offers for previews of itself. */
import type { IncomingMessage } from 'node:http'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { LINK_PREVIEW_AGENT } from '#computer/cards/link-preview-agent.ts'
import { type PublicGetOptions, publicGet } from '#core/http/public-get.ts'

const TIMEOUT_MS = 8000
const MAX_CHARACTERS = 200_000
/** A hostile page can make each character cost as much as all before it, so the server looks up between pieces. */
const PIECE = 2000
const COVER_TAG = /^(?:og|twitter):image$/i

/** `undefined` when the page has none or is no page. Fails when it can't be fetched, or names no valid address. */
export async function coverImage(url: string, { allows }: Pick<PublicGetOptions, 'allows'> = {}) {
  const signal = AbortSignal.timeout(TIMEOUT_MS)
  const headers = { 'user-agent': LINK_PREVIEW_AGENT, accept: 'text/html' }
  const { response, url: pageUrl } = await publicGet(url, { headers, signal, allows })
  try {
    const succeeded = Math.floor((response.statusCode ?? 0) / 100) === 2
    const named = succeeded && response.headers['content-type']?.includes('html') && (await coverOf(response, signal))
    const cover = named ? new URL(named, pageUrl) : undefined
    return cover && /^https?:$/.test(cover.protocol) ? cover.href : undefined
  } finally {
    response.destroy()
  }
}

/** Reads no further than to the first such tag. Only tags are looked at: building the page's tree isn't needed. */
async function coverOf(response: IncomingMessage, signal: AbortSignal): Promise<string | undefined> {
  const { Tokenizer } = await import('parse5')
  let cover: string | undefined
  const ignore = () => {}
  const tokenizer = new Tokenizer(
    {},
    {
      onStartTag({ tagName, attrs }) {
        const namesCover = attrs.some(({ name, value }) => ['property', 'name'].includes(name) && COVER_TAG.test(value))
        if (tagName === 'meta' && namesCover) cover ??= attrs.find(({ name }) => name === 'content')?.value ?? ''
      },
      onEndTag: ignore,
      onComment: ignore,
      onDoctype: ignore,
      onCharacter: ignore,
      onNullCharacter: ignore,
      onWhitespaceCharacter: ignore,
      onEof: ignore,
    },
  )

  let room = MAX_CHARACTERS
  for await (const chunk of response.setEncoding('utf8')) {
    const text = String(chunk).slice(0, room)
    for (let from = 0; from < text.length && cover === undefined; from += PIECE) {
      tokenizer.write(text.slice(from, from + PIECE), false)
      await nextTurn(undefined, { signal })
    }
    room -= text.length
    if (cover !== undefined || room === 0) break
  }
  return cover
}

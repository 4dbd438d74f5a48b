/** A thread of mails as a model reads it: the newest ones, and every text once. */
import { head } from '#core/util/text.ts'
import { RESULT_BUDGET } from '../../tool-registry.ts'

interface Mail {
  body: string
}

interface ReadThread<T> {
  /** The user's own, by which to tell them from the others that a reply to all goes to. */
  userAddress?: string
  messages: T[]
  truncated: boolean
}

/** Of a body: a quote, or what stands between two. */
interface Piece {
  text: string
  /** The place of the earlier mail that has the same text, or -1. */
  source: number
}

const MAX_MAILS = 20
const MAX_BODY = 12_000
/** A shorter quote stays: it often says what the line below it answers. */
const MIN_REPEATED = 200
/** In one mail. A stranger may have written thousands, and each is looked for in every earlier mail. */
const MAX_QUOTES = 50
/** Of an earlier mail. */
const MAX_SEARCHED = 100_000

const QUOTES = /((?:^>.*(?:\r?\n|$))+)/m

/**
 * As many of the newest mails as one result holds, in the thread's order, which is oldest first. A long quote is left
 * out where the mail that it repeats is shown too.
 */
export function readableThread<T extends Mail>(thread: readonly T[], userAddress?: string): ReadThread<T> {
  const latest = thread.slice(-MAX_MAILS)
  const earlier: string[] = []
  const pieces = latest.map(({ body }) => {
    const own = piecesOf(body, earlier)
    const isShownWhole = bodyOf(own, 0).length <= MAX_BODY
    earlier.push(head(wordsOf(isShownWhole ? body : head(body, MAX_BODY)), MAX_SEARCHED))
    return own
  })

  let read: ReadThread<T> = { userAddress, messages: [], truncated: false }
  for (let first = latest.length - 1; first >= 0; first--) {
    const bodies = pieces.slice(first).map((own) => bodyOf(own, first))
    const messages = latest.slice(first).map((mail, at) => ({ ...mail, body: head(bodies[at] ?? '', MAX_BODY) }))
    const truncated = messages.length < thread.length || bodies.some((body) => body.length > MAX_BODY)
    const longer = { userAddress, messages, truncated }
    if (messages.length === 1 || JSON.stringify(longer).length <= RESULT_BUDGET) read = longer
  }
  return read
}

function piecesOf(body: string, earlier: readonly string[]): Piece[] {
  const parts = body.split(QUOTES, 2 * MAX_QUOTES)
  const rest = body.slice(parts.join('').length)
  // Quotes have the odd places.
  return [...parts, rest].map((text, place) => {
    const words = place % 2 === 1 ? wordsOf(text) : ''
    const source = words.length < MIN_REPEATED ? -1 : earlier.findLastIndex((other) => holds(other, words))
    return { text, source }
  })
}

/** The quotes of mails before `first` stay, since those aren't shown. Ends soon after `MAX_BODY`. */
function bodyOf(pieces: readonly Piece[], first: number): string {
  let body = ''
  for (const { text, source } of pieces) {
    if (source < first) body += text.slice(0, MAX_BODY + 1)
    if (body.length > MAX_BODY) break
  }
  return body
}

/**
 * Tries only the first place that begins like these words. `includes` would try them all, and the mails of a stranger
 * who repeats one letter would stop the server for hours.
 */
function holds(text: string, words: string): boolean {
  const place = text.indexOf(words.slice(0, MIN_REPEATED))
  return place >= 0 && text.startsWith(words, place)
}

/** Each reply adds a ">", and breaks the lines anew. */
function wordsOf(text: string): string {
  return text.replace(/[>\s]+/g, '')
}

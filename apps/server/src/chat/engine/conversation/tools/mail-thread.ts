/** A thread of mails as a model reads it: whole where it fits, else the newest ones, with their quotes shortened. */
import { head, tail } from '#core/util/text.ts'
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

const MAX_MAILS = 20
const MAX_BODY = 12_000
/** A line often answers the quote above it, so of a longer one the beginning and the end stay. */
const MAX_QUOTE = 200
const QUOTE_END = 60

const QUOTES = /(?:^>.*\r?\n?)+/gm

/** Keeps the thread's order, which is oldest first. */
export function readableThread<T extends Mail>(thread: readonly T[], userAddress?: string): ReadThread<T> {
  function read(mails: readonly T[]): ReadThread<T> {
    const messages = mails.map((mail) => ({ ...mail, body: head(mail.body, MAX_BODY) }))
    const truncated = mails.length < thread.length || mails.some(({ body }) => body.length > MAX_BODY)
    return { userAddress, messages, truncated }
  }
  const latest = thread.slice(-MAX_MAILS)
  const whole = read(latest)
  if (!whole.truncated && fits(whole)) return whole

  const shortened = latest.map((mail) => ({ ...mail, body: mail.body.replace(QUOTES, shortQuote) }))
  // What the oldest one quotes stands nowhere else.
  const fromEach = latest.map((oldest, at) => read([oldest, ...shortened.slice(at + 1)]))
  return fromEach.find(fits) ?? read(latest.slice(-1))
}

function fits(read: ReadThread<Mail>): boolean {
  return JSON.stringify(read).length <= RESULT_BUDGET
}

function shortQuote(quote: string): string {
  return quote.length > MAX_QUOTE ? `${head(quote, QUOTE_END)}…${tail(quote, QUOTE_END)}` : quote
}

/** A thread of mails as a model reads it: whole where it fits, else the newest ones, with their quotes shortened. */
import { head, tail } from '#core/util/text.ts'
import { RESULT_BUDGET } from '../../tool-registry.ts'

interface Mail {
  id?: string
  body: string
}

interface ReadThread<T> {
  /** The user's own, by which to tell them from the others that a reply to all goes to. */
  userAddress?: string
  messages: T[]
  truncated: boolean
  /** How many have come since the mail at which reading was to end: they may say something else. */
  newerMails?: number
}

interface ReadOptions {
  userAddress?: string
  /** The id of the last mail to be read. */
  upTo?: string
}

const MAX_MAILS = 20
const MAX_BODY = 12_000
/** A line often answers the quote above it, so of a longer one the beginning and the end stay. */
const MAX_QUOTE = 200
const QUOTE_END = 60

const QUOTES = /(?:^>.*\r?\n?)+/gm

/** The thread as it stood when that mail had come. */
export function upToMail<T extends Pick<Mail, 'id'>>(thread: readonly T[], id?: string): readonly T[] {
  if (!id) return thread
  const last = thread.findIndex((mail) => mail.id === id)
  if (last < 0) throw new Error('这个会话里没有 id 是 upTo 的邮件。')
  return thread.slice(0, last + 1)
}

/** Keeps the thread's order, which is oldest first. */
export function readableThread<T extends Mail>(
  allMails: readonly T[],
  { userAddress, upTo }: ReadOptions = {},
): ReadThread<T> {
  const thread = upToMail(allMails, upTo)
  const newerMails = allMails.length - thread.length || undefined

  function read(mails: readonly T[]): ReadThread<T> {
    const messages = mails.map((mail) => ({ ...mail, body: head(mail.body, MAX_BODY) }))
    const truncated = mails.length < thread.length || mails.some(({ body }) => body.length > MAX_BODY)
    return { userAddress, messages, truncated, newerMails }
  }
  const latest = thread.slice(-MAX_MAILS)
  const whole = read(latest)
  if (!whole.truncated && fits(whole)) return whole

  const shortened = latest.map((mail) => withShortQuotes(mail, QUOTE_END))
  const fromEach = latest.map((mail, at) => {
    const oldest = asOldest(mail)
    const newest = read([oldest, ...shortened.slice(at + 1)])
    return { ...newest, truncated: newest.truncated || oldest !== mail }
  })
  return fromEach.find(fits) ?? fromEach.at(-1) ?? whole
}

/** What it quotes stands nowhere else, and yet mustn't push out the answer below. */
function asOldest<T extends Mail>(mail: T): T {
  if (mail.body.length <= MAX_BODY) return mail
  const quotes = mail.body.match(QUOTES) ?? []
  const room = MAX_BODY - (mail.body.length - quotes.join('').length)
  return withShortQuotes(mail, Math.max(QUOTE_END, Math.floor(room / quotes.length / 2) - 1))
}

function fits(read: ReadThread<Mail>): boolean {
  return JSON.stringify(read).length <= RESULT_BUDGET
}

function withShortQuotes<T extends Mail>(mail: T, end: number): T {
  const short = (quote: string) =>
    quote.length > Math.max(MAX_QUOTE, 2 * end) ? `${head(quote, end)}…${tail(quote, end)}` : quote
  return { ...mail, body: mail.body.replace(QUOTES, short) }
}

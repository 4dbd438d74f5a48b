/** What every call to Google goes through: bounded in time and size, never redirected, and no write repeated. */
import { setTimeout as sleep } from 'node:timers/promises'
import { z } from 'zod'
import { GoogleApiError, OutcomeUnknownError, UnreadableAnswerError } from './errors.ts'

export const GMAIL = 'https://gmail.googleapis.com/gmail/v1/users/me'
export const CALENDAR = 'https://www.googleapis.com/calendar/v3'

export const MIB = 1024 * 1024
export const MAX_ATTACHMENT_BYTES = 10 * MIB
export const MAX_TOTAL_ATTACHMENT_BYTES = 20 * MIB
export const MAX_ATTACHMENT_NAME_BYTES = 180
/** Has room for one attachment in base64. */
const MAX_RESPONSE_BYTES = Math.ceil((MAX_ATTACHMENT_BYTES * 4) / 3) + MIB
const TIMEOUT_MS = 30_000
const MAX_ERROR_LENGTH = 500
const PAUSES_MS = [500, 2000]

export interface GoogleClientOptions {
  fetch?: typeof fetch
  getAccessToken(): Promise<string>
  /** The pauses before a read is repeated that Google has refused for the moment. */
  pausesMs?: readonly number[]
}

/** Yields the answer's JSON; nothing for a deletion without content. Any method but GET is a write. */
export type GoogleRequest = (
  url: string,
  method?: 'GET' | 'POST' | 'PATCH' | 'DELETE',
  body?: object,
  headers?: Record<string, string>,
) => Promise<unknown>

const refusalSchema = z.object({ error: z.object({ message: z.string() }) })

export function requester({ pausesMs = PAUSES_MS, ...options }: GoogleClientOptions): GoogleRequest {
  const ask = singleRequest(options)
  return async (url, method = 'GET', ...rest) => {
    for (const pause of method === 'GET' ? pausesMs : []) {
      try {
        return await ask(url, method, ...rest)
      } catch (error) {
        if (!isPassing(error)) throw error
        await sleep(pause)
      }
    }
    return ask(url, method, ...rest)
  }
}

/** Google also words a limit on requests as a 403. */
function isPassing(error: unknown): boolean {
  if (!(error instanceof GoogleApiError)) return false
  return error.status === 429 || error.status >= 500 || (error.status === 403 && /rate limit/i.test(error.message))
}

function singleRequest({ fetch: fetcher = fetch, getAccessToken }: GoogleClientOptions): GoogleRequest {
  return async (url, method = 'GET', body, headers = {}) => {
    const write = method !== 'GET'
    const lost = (readFailure: Error) => {
      throw write ? new OutcomeUnknownError() : readFailure
    }

    const token = await getAccessToken()
    if (!token || /[\r\n]/.test(token)) throw new Error('Google access token is missing or invalid; reconnect Google')

    const response = await fetcher(url, {
      method,
      headers: {
        Authorization: `Bearer ${token}`,
        Accept: 'application/json',
        ...(body && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      body: body && JSON.stringify(body),
      redirect: 'error',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    }).catch(() => lost(new Error('Could not reach Google; check the connection and try again')))

    if (write && (response.status === 408 || response.status >= 500)) {
      await response.body?.cancel().catch(() => {})
      throw new OutcomeUnknownError()
    }
    if (!response.ok) throw await refusal(response)
    if (method === 'DELETE' && response.status === 204) return undefined
    return readCappedJson(response).catch(() => lost(new UnreadableAnswerError()))
  }
}

/** Reads the answer to a write. One that makes no sense leaves open what has happened. */
export function afterWrite<T>(read: () => T): T {
  try {
    return read()
  } catch {
    throw new OutcomeUnknownError()
  }
}

/** An id that is safe as one step of a path. */
export function checkedResourceId(id: string): string {
  if (!/^[\w-]+$/.test(id)) throw new Error('Invalid Google resource ID')
  return id
}

/** A value that can't end its header line and begin another. */
export function headerSafe(value: string, label: string): string {
  if (hasControlCharacter(value)) throw new Error(`Invalid ${label}: header control characters are not allowed`)
  return value
}

export function hasControlCharacter(text: string): boolean {
  return [...text].some((character) => character < ' ' || character === '\x7f')
}

async function refusal(response: Response): Promise<GoogleApiError> {
  const told = refusalSchema.safeParse(await readCappedJson(response).catch(() => undefined)).data?.error.message
  const message = told?.slice(0, MAX_ERROR_LENGTH).toWellFormed() ?? (response.statusText || 'Request failed')
  return new GoogleApiError(response.status, message)
}

/** Gives up as soon as the body passes the cap, so an oversized one never sits in memory. */
async function readCappedJson({ headers, body }: Response): Promise<unknown> {
  const tooLarge = 'Google response exceeds the size limit'
  if (Number(headers.get('Content-Length')) > MAX_RESPONSE_BYTES) {
    await body?.cancel()
    throw new Error(tooLarge)
  }
  if (!body) throw new Error('Google returned an empty response')

  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body) {
    size += chunk.length
    if (size > MAX_RESPONSE_BYTES) throw new Error(tooLarge)
    chunks.push(chunk)
  }
  return JSON.parse(Buffer.concat(chunks).toString('utf8'))
}

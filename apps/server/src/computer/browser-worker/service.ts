/**
 * The browsers that run in the worker: one record for each session, and one chain, on which all that changes or reads
 * its page takes turns.
 */
import { randomUUID } from 'node:crypto'
import { MAX_PDF_BYTES } from '@assistant/integrations/pdf/limits'
import { z } from 'zod'
import type { Auth } from '#core/access/auth.ts'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { FileRecord, Files } from '#core/files/files.ts'
import { abortable } from '#core/util/abort.ts'
import { isRecord } from '#core/util/json.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { reservedSessionId } from '../reserved-session.ts'
import { askWorker, requestWorker, type WorkerConfig, workerReachable } from './browser-worker.ts'
import { browserConsole } from './console.ts'
import {
  type BrowserSession,
  browserSessionSchema,
  type DecoratedSession,
  type DownloadList,
  downloadListSchema,
  type PageObservation,
  type PageRead,
  pageReadSchema,
} from './session.ts'

interface BrowserServiceOptions {
  store: Pick<Store, 'get' | 'put' | 'insertIfAbsent'>
  config: WorkerConfig
  auth: Pick<Auth, 'sign'>
  files: Pick<Files, 'import' | 'get' | 'signed'>
  now?: () => number
}

export const BROWSER_SESSIONS: Kind<BrowserSession> = 'browsers'
const DOWNLOADS = 'browser-downloads'
const REACHABLE_FRESH_MS = 15_000
const MAX_CHAT_TEXT_LENGTH = 30_000

const texts = zhCN.computerErrors
const sessionIdSchema = z.uuid()

/**
 * What is no session of the owner fails with 404, an address that isn't http(s) with 422, and the rest as
 * `requestWorker` does. A cancelled operation fails with its signal's reason.
 */
export class BrowserService {
  readonly #store: BrowserServiceOptions['store']
  readonly #config: WorkerConfig
  readonly #auth: BrowserServiceOptions['auth']
  readonly #files: BrowserServiceOptions['files']
  readonly #now: () => number
  readonly #chains = new SerialQueues()
  #probe?: { at: number; reachable: Promise<boolean> }

  constructor({ store, config, auth, files, now = Date.now }: BrowserServiceOptions) {
    this.#store = store
    this.#config = config
    this.#auth = auth
    this.#files = files
    this.#now = now
  }

  /** Never fails. Callers share one probe for a while. */
  reachable(): Promise<boolean> {
    const at = this.#now()
    if (!this.#probe || at - this.#probe.at >= REACHABLE_FRESH_MS) {
      this.#probe = { at, reachable: workerReachable(this.#config) }
    }
    return this.#probe.reachable
  }

  async get(owner: string, id: string): Promise<BrowserSession> {
    const session = sessionIdSchema.safeParse(id).success && (await this.#store.get(owner, BROWSER_SESSIONS, id))
    if (!session) throw new AppError(texts.browserNotFound, 404)
    return session
  }

  decorate(owner: string, session: BrowserSession): DecoratedSession {
    const { id } = session
    return { ...session, consoleUrl: this.#link(owner, id, 'console'), previewUrl: this.#link(owner, id, 'preview') }
  }

  // Opening and reading.

  async create(owner: string, url: string): Promise<DecoratedSession> {
    requireWebAddress(url)
    return this.reopen(owner, await this.#add(owner, randomUUID(), url), url)
  }

  /** Without `url`, it opens where the session was last. */
  reopen(owner: string, id: string, url?: string): Promise<DecoratedSession> {
    return this.#serial(id, () => this.#openOwned(owner, id, url))
  }

  navigate(owner: string, id: string, url: string): Promise<DecoratedSession> {
    return this.reopen(owner, id, url)
  }

  read(owner: string, id: string): Promise<PageRead> {
    return this.#serial(id, () => this.#readOwned(owner, id))
  }

  /** Opens the page and reads it, in the given session or a new one. */
  async observe(owner: string, url: string, sessionId?: string, signal?: AbortSignal): Promise<PageObservation> {
    signal?.throwIfAborted()
    requireWebAddress(url)
    const id = sessionId ?? (await this.#add(owner, randomUUID(), url))
    // One step, or two calls could get each other's page.
    const openAndRead = async () => {
      await this.#openOwned(owner, id, url, signal)
      return { sessionId: id, ...(await this.#readOwned(owner, id, signal)) }
    }
    return this.#serial(id, openAndRead, signal)
  }

  /** `observe` in the thread's own session, with no more text than a chat can bear. */
  async observeForThread(owner: string, threadId: string, url: string, signal?: AbortSignal): Promise<PageObservation> {
    signal?.throwIfAborted()
    requireWebAddress(url)
    const id = await reservedSessionId(this.#store, owner, 'chat-browsers', threadId)
    if (!id) throw new AppError(texts.browserReserve, 500)

    const page = await this.observe(owner, url, await this.#add(owner, id, url), signal)
    const text = head(page.text, MAX_CHAT_TEXT_LENGTH)
    return { ...page, text, truncated: page.truncated || text.length < page.text.length }
  }

  close(owner: string, id: string): Promise<DecoratedSession> {
    return this.#command(owner, id, 'close', {})
  }

  // The user at the console.

  /** The page carries a signed link, which only the session's owner may have. */
  async console(owner: string, id: string): Promise<string> {
    await this.get(owner, id)
    return browserConsole(this.#link(owner, id, 'preview'))
  }

  /** A PNG. It doesn't wait its turn, so that the user sees a page load. */
  async preview(owner: string, id: string): Promise<Buffer<ArrayBuffer>> {
    await this.get(owner, id)
    return requestWorker(this.#config, workerPath(id, 'screenshot'))
  }

  /** What an event may say is for the worker to check. */
  async input(owner: string, id: string, event: unknown): Promise<DecoratedSession> {
    if (!isRecord(event)) throw new AppError(texts.browserInputObject, 422)
    return this.#command(owner, id, 'input', event)
  }

  /** Brings the session's downloads into the file library, each once. A refused one fails the call, after the others. */
  imports(owner: string, id: string): Promise<{ files: FileRecord[]; failures: DownloadList['failures'] }> {
    return this.#serial(id, () => this.#importsOwned(owner, id))
  }

  // The steps of a session's chain.

  #serial<T>(id: string, step: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    return abortable(this.#chains.run(id, step), signal)
  }

  async #openOwned(owner: string, id: string, given?: string, signal?: AbortSignal): Promise<DecoratedSession> {
    const session = await this.get(owner, id)
    const url = given ?? session.url
    requireWebAddress(url)
    try {
      return await this.#save(owner, await askWorker(this.#config, '/sessions', { body: { id, url }, signal }), id)
    } catch (error) {
      signal?.throwIfAborted()
      await this.#store.put(owner, BROWSER_SESSIONS, { ...session, url, status: 'error', updatedAt: this.#time() })
      throw error
    }
  }

  async #readOwned(owner: string, id: string, signal?: AbortSignal): Promise<PageRead> {
    const session = await this.get(owner, id)
    const page = pageReadSchema.parse(await askWorker(this.#config, workerPath(id, 'read'), { signal }))
    const { url, title } = page
    await this.#store.put(owner, BROWSER_SESSIONS, {
      ...session,
      url,
      title,
      status: 'active',
      updatedAt: this.#time(),
    })
    return page
  }

  #command(owner: string, id: string, name: 'close' | 'input', body: object): Promise<DecoratedSession> {
    return this.#serial(id, async () => {
      await this.get(owner, id)
      return this.#save(owner, await askWorker(this.#config, workerPath(id, name), { body }), id)
    })
  }

  async #importsOwned(owner: string, id: string) {
    await this.get(owner, id)
    const { downloads, failures } = downloadListSchema.parse(await askWorker(this.#config, workerPath(id, 'downloads')))
    const files: FileRecord[] = []
    const refusals: unknown[] = []
    for (const download of downloads) {
      await this.#import(owner, id, download).then(
        (file) => files.push(file),
        (refusal: unknown) => refusals.push(refusal),
      )
    }
    if (refusals.length > 0) throw refusals[0]
    return { files, failures }
  }

  async #import(owner: string, sessionId: string, { id, name }: { id: string; name: string }): Promise<FileRecord> {
    const known = await this.#store.get<{ fileId: string }>(owner, DOWNLOADS, id)
    if (known) return this.#files.signed(owner, await this.#files.get(owner, known.fileId))

    // One byte too many is enough for the library to refuse it.
    const maxBytes = MAX_PDF_BYTES + 1
    const bytes = await requestWorker(this.#config, workerPath(sessionId, 'downloads', id), { maxBytes })
    // With the key, a kill before the next line doesn't lead to a second copy.
    const file = await this.#files.import(owner, name, bytes, texts.fromBrowser(sessionId), {
      key: `${DOWNLOADS}:${id}`,
    })
    await this.#store.put(owner, DOWNLOADS, { id, fileId: file.id })
    return file
  }

  // Records.

  /** Leaves a session that exists as it is. */
  async #add(owner: string, id: string, url: string): Promise<string> {
    const session: BrowserSession = { id, title: texts.newBrowserSession, url, status: 'idle', updatedAt: this.#time() }
    await this.#store.insertIfAbsent(owner, BROWSER_SESSIONS, session)
    return id
  }

  async #save(owner: string, answer: unknown, id: string): Promise<DecoratedSession> {
    const session = browserSessionSchema.parse(answer)
    if (session.id !== id) throw new AppError(texts.browserMismatch, 502)
    return this.decorate(owner, await this.#store.put(owner, BROWSER_SESSIONS, session))
  }

  #link(owner: string, id: string, page: 'console' | 'preview'): string {
    return this.#auth.sign(owner, `/api/browsers/${id}/${page}`)
  }

  #time(): string {
    return new Date(this.#now()).toISOString()
  }
}

/** A browser would show "file:" addresses too. Private hosts are for the worker to refuse: only it sees redirects. */
function requireWebAddress(url: string): void {
  if (!/^https?:$/.test(URL.parse(url)?.protocol ?? '')) throw new AppError(texts.browserScheme, 422, 'INPUT')
}

function workerPath(...steps: string[]): string {
  return `/sessions/${steps.map(encodeURIComponent).join('/')}`
}

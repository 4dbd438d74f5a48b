/**
 * One server of the file: not connected, connecting, connected or failed. It connects when somebody needs it, and
 * after a failure not before a pause is over. No timer runs for that: the next use tries again.
 */
import { basename } from 'node:path'
import { AppError } from '#core/errors.ts'
import { redactText } from '#core/log/index.ts'
import { abortable, settlesWithin } from '#core/util/abort.ts'
import { head, messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { isLocal, isToolEnabled, type McpEntry, runsPackage } from '../config/entries.ts'
import { toolName } from './names.ts'
import { clip } from './results.ts'
import type { ListedTool, McpSession } from './session.ts'
import {
  type Challenge,
  type HubOptions,
  type McpCallResult,
  McpFailure,
  type McpServerStatus,
  type McpTool,
} from './types.ts'

export interface ServerContext extends HubOptions {
  /** The agent names of the tools that are connected now. */
  takenNames(): Set<string>
  /** Every session that hasn't ended yet, also those that no server uses any more. */
  sessions: Set<McpSession>
}

interface Connection {
  session: McpSession
  since: number
  tools: McpTool[]
  instructions: string
}

interface Attempt {
  done: Promise<void>
  /** Settles only when it takes longer than whoever asks for many servers should wait. */
  delayed: Promise<'delayed'>
  abort: AbortController
}

interface Failure {
  text: string
  at: number
  challenge?: Challenge
}

export const SERVICE_DISABLED = '这个服务已在设置里停用。'

const CONNECT_TIMEOUT_MS = 15_000
const CALL_TIMEOUT_MS = 60_000
const BACK_OFF_MS = 30_000
/** How long others wait for a server that has failed before, since it may be back, or for news of one that works. */
const SECOND_CHANCE_MS = 2000
const MAX_DESCRIPTION_CHARS = 1000
const MAX_REASON_CHARS = 400
/** How long a download may take unnoticed: long enough to find that there is nothing new. */
const DOWNLOAD_PATIENCE_MS = 5000
const DOWNLOAD_TIMEOUT_MS = 600_000

export class McpServer {
  readonly name: string
  /** May be replaced by an entry that starts the same server. */
  entry: McpEntry

  readonly #context: ServerContext
  #connection: Connection | undefined
  #attempt: Attempt | undefined
  #failure: Failure | undefined
  #downloading = false
  #ended = false

  constructor(name: string, entry: McpEntry, context: ServerContext) {
    this.name = name
    this.entry = entry
    this.#context = context
  }

  /** All tools of the server, switched on or not. None unless it is connected. */
  get listedTools(): readonly McpTool[] {
    return this.#connection?.tools ?? []
  }

  get tools(): McpTool[] {
    return this.listedTools.filter(({ tool }) => isToolEnabled(this.entry, tool))
  }

  get instructions(): string {
    return this.#connection?.instructions ?? ''
  }

  get failure(): Failure | undefined {
    return this.#failure
  }

  get status(): McpServerStatus {
    const { displayName, provider, disabled } = this.entry
    const connected = this.#connection !== undefined
    return {
      name: this.name,
      displayName,
      provider,
      disabled: disabled || undefined,
      transport: isLocal(this.entry) ? 'stdio' : 'http',
      connected,
      tools: this.tools.length,
      error: connected || disabled ? undefined : this.#problem,
    }
  }

  get #problem(): string {
    return this.#failure?.text ?? (this.#downloading ? zhCN.mcp.downloading : zhCN.mcp.notConnected)
  }

  /**
   * Settles when the server is connected, or known not to be, and never fails. Without `patient` it doesn't wait for a
   * long download, nor long for a server that has failed before.
   */
  async ensure({ patient = true } = {}): Promise<void> {
    // An attempt that was called off has no outcome: those who waited for it wait for the next.
    while (this.#attempt || this.#mayConnect()) {
      const { done, delayed } = this.#attempt ?? this.#begin()
      if ((await (patient ? done : Promise.race([done, delayed]))) === 'delayed') return
    }
  }

  /** Asks a connected server for its tools again: it may have changed them since. A slow answer counts the next time. */
  async relist(): Promise<void> {
    if (this.#connection) await settlesWithin(this.#renewTools(this.#connection), SECOND_CHANCE_MS)
  }

  async #renewTools(connection: Connection): Promise<void> {
    const { session } = connection
    try {
      connection.tools = this.#named(await session.list(this.#context.connectTimeoutMs ?? CONNECT_TIMEOUT_MS))
    } catch (error) {
      if (error instanceof McpFailure && error.signs.broken) this.#drop(session)
    }
  }

  /** Repeats a call only when the server has forgotten the session, and so can't have run it. */
  async call(tool: string, args: object, signal?: AbortSignal): Promise<McpCallResult> {
    try {
      return await this.#callOnce(tool, args, signal)
    } catch (error) {
      if (!(error instanceof McpFailure && error.signs.sessionLost)) throw error
      return this.#callOnce(tool, args, signal)
    }
  }

  /** The next use connects at once, if it has to. */
  forgetFailure(): void {
    this.#failure = undefined
  }

  /** Ends the connection, or the attempt at one. The next use connects anew. */
  async reset({ afterCalls = false } = {}): Promise<void> {
    const session = this.#connection?.session
    this.#attempt?.abort.abort()
    this.#connection = undefined
    this.#failure = undefined
    if (afterCalls) await session?.idle()
    if (session) await this.#close(session)
  }

  /** Ends the connection for good. */
  end(): Promise<void> {
    this.#ended = true
    return this.reset()
  }

  #mayConnect(): boolean {
    const pausing = this.#failure && this.#now() - this.#failure.at < BACK_OFF_MS
    return !this.#ended && !this.entry.disabled && !this.#connection && !pausing
  }

  #begin(): Attempt {
    const abort = new AbortController()
    const { promise: delayed, resolve } = Promise.withResolvers<'delayed'>()
    const done = this.#connect(abort.signal, () => resolve('delayed')).finally(() => {
      this.#attempt = undefined
    })
    if (this.#failure) setTimeout(resolve, SECOND_CHANCE_MS, 'delayed').unref()
    this.#attempt = { done, delayed, abort }
    return this.#attempt
  }

  async #connect(calledOff: AbortSignal, onDelay: () => void): Promise<void> {
    const { connectTimeoutMs: patience = CONNECT_TIMEOUT_MS } = this.#context
    const program = isLocal(this.entry) ? basename(this.entry.command) : ''
    // What `npx` runs has been downloaded beforehand.
    const downloads = runsPackage(program) && !/^npx\b/.test(program)
    const limit = downloads ? DOWNLOAD_TIMEOUT_MS : patience
    let session: McpSession
    try {
      session = await this.#newSession(calledOff, onDelay)
    } catch (error) {
      if (!calledOff.aborted) this.#fail(shortReason(error))
      return
    }

    const timeout = AbortSignal.timeout(limit)
    try {
      calledOff.throwIfAborted()
      const opening = abortable(session.open(limit), AbortSignal.any([calledOff, timeout]))
      const offer = await (downloads ? this.#download(opening, patience, onDelay) : opening)
      calledOff.throwIfAborted()
      const instructions = redactText(offer.instructions ?? '')
      this.#connection = { session, since: this.#now(), tools: this.#named(offer.tools), instructions }
      this.#failure = undefined
    } catch (error) {
      void this.#close(session)
      if (calledOff.aborted) return
      if (timeout.aborted) return this.#fail(zhCN.mcp.timedOut(limit / 1000))
      const challenge = error instanceof McpFailure ? error.signs.challenge : undefined
      // A port such as 40312 is no status.
      const detail = challenge ? 'unauthorized' : messageOf(error).replace(/(?<=[\w\]]):\d{2,5}\b/g, '')
      this.#fail(zhCN.mcp.connectFailed(detail, isLocal(this.entry)), challenge)
    }
  }

  async #newSession(calledOff: AbortSignal, onDelay: () => void): Promise<McpSession> {
    const { resolveConfig, authProvider, sessions } = this.#context
    checkPlace(this.entry, this.#context)
    const entry = (await resolveConfig?.(this.name, this.entry)) ?? this.entry
    await this.#download(this.#context.download?.(entry, calledOff), DOWNLOAD_PATIENCE_MS, onDelay)
    const access = await authProvider?.(this.name, entry)
    const { McpSession } = await import('./session.ts')
    calledOff.throwIfAborted()

    const session: McpSession = new McpSession(entry, access, () => {
      const lasted = this.#now() - (this.#connection?.since ?? 0)
      // The next use starts a program that has crashed, but not one that always does so at once.
      if (this.#drop(session) && lasted < BACK_OFF_MS) this.#fail(zhCN.mcp.closed)
    })
    sessions.add(session)
    return session
  }

  /** Whoever won't wait for a download learns after this time that it is one. */
  async #download<T>(download: T | Promise<T>, patience: number, onDelay: () => void): Promise<T> {
    const delay = setTimeout(onDelay, patience).unref()
    this.#downloading = true
    try {
      return await download
    } finally {
      clearTimeout(delay)
      this.#downloading = false
    }
  }

  #named(listed: readonly ListedTool[]): McpTool[] {
    const taken = this.#context.takenNames()
    for (const { name } of this.listedTools) taken.delete(name)
    return listed.map(({ name: tool, description, inputSchema, annotations }) => {
      const name = toolName(this.name, tool, taken)
      taken.add(name)
      return {
        server: this.name,
        tool,
        name,
        description: clip(description, MAX_DESCRIPTION_CHARS),
        inputSchema,
        // Some libraries send the protocol's default of `true` along, which counts for nothing where a tool only reads.
        destructive: annotations.destructiveHint && !annotations.readOnlyHint,
      }
    })
  }

  async #callOnce(tool: string, args: object, signal: AbortSignal | undefined): Promise<McpCallResult> {
    this.#checkAllowed(tool)
    await abortable(this.ensure(), signal)
    this.#checkAllowed(tool)
    const session = this.#connection?.session
    if (!session) throw new Error(zhCN.mcp.unavailable(this.name, this.#failure?.text))
    try {
      return await session.call(tool, args, { timeout: this.#context.callTimeoutMs ?? CALL_TIMEOUT_MS, signal })
    } catch (error) {
      if (error instanceof McpFailure && error.signs.broken) this.#drop(session)
      throw error
    }
  }

  #checkAllowed(tool: string): void {
    if (this.#ended) throw new Error(zhCN.mcp.noServer(this.name))
    if (this.entry.disabled) throw new Error(SERVICE_DISABLED)
    if (!isToolEnabled(this.entry, tool)) throw new Error('这个工具已在设置里关闭。')
  }

  /** Gives up the session if it is still the current one. Its other calls keep their chance of an answer. */
  #drop(session: McpSession): boolean {
    if (this.#connection?.session !== session) return false
    this.#connection = undefined
    void session.idle().then(() => this.#close(session))
    return true
  }

  async #close(session: McpSession): Promise<void> {
    await session.close()
    this.#context.sessions.delete(session)
  }

  #fail(text: string, challenge?: Challenge): void {
    this.#failure = { text, at: this.#now(), challenge }
  }

  #now(): number {
    return this.#context.now?.() ?? Date.now()
  }
}

/** Fails for a server that may not run here. */
export function checkPlace(entry: McpEntry, { remoteOnly }: Pick<HubOptions, 'remoteOnly'>): void {
  if (remoteOnly && isLocal(entry)) throw new AppError(zhCN.mcp.remoteOnly, 403)
}

export function shortReason(error: unknown): string {
  return head(redactText(messageOf(error)), MAX_REASON_CHARS)
}

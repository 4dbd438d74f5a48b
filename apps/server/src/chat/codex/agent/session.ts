/**
 * A chat thread's Codex program with the server that it calls back. It outlives a run for as long as the runtime keeps
 * the program, and serves one run at a time.
 */
import { backgroundFailure } from '#core/log/index.ts'
import { abortable, settlesWithin } from '#core/util/abort.ts'
import type { CodexClient } from '../client.ts'
import type { CodexRuntime } from '../runtime.ts'
import { ApprovedCommands } from './approved.ts'
import { type BridgedTools, ToolBridge } from './bridge.ts'
import { type Loopback, listenOnLoopback } from './loopback.ts'

/** The run that Codex's calls go to. It stays until the next one, and refuses them once it is over. */
interface SessionRun {
  tools: BridgedTools
  policy(body: string): Promise<object>
  fail(error: unknown): void
}

const sessionsOf = new WeakMap<CodexRuntime, Map<string, CodexSession>>()

export class CodexSession {
  readonly owner: string
  readonly threadId: string
  readonly client: CodexClient
  readonly approved: ApprovedCommands
  /** Where the program reaches us. */
  loopback: Pick<Loopback, 'toolsUrl' | 'policyFile'> = { toolsUrl: '', policyFile: '' }
  /** The Codex thread that this program has been given our configuration for. */
  nativeId: string | undefined

  readonly #runtime: CodexRuntime
  readonly #bridge: ToolBridge
  #run: SessionRun | undefined
  #vacated = Promise.withResolvers<void>()

  /** The thread's session for the caller alone, until `leave`. When it fails, there is nothing to leave. */
  static async enter(runtime: CodexRuntime, owner: string, threadId: string, signal: AbortSignal) {
    const sessions = sessionsOf.get(runtime) ?? new Map<string, CodexSession>()
    sessionsOf.set(runtime, sessions)
    const key = `${owner}:${threadId}`

    const known = sessions.get(key)
    if (known && (await known.#reenter(signal))) return known

    const session = new CodexSession(runtime, owner, threadId, await runtime.client(runtime.workspace(), signal))
    try {
      await session.#open(() => sessions.get(key) === session && sessions.delete(key))
      signal.throwIfAborted()
    } catch (error) {
      session.drop()
      throw error
    }
    sessions.set(key, session)
    return session
  }

  private constructor(runtime: CodexRuntime, owner: string, threadId: string, client: CodexClient) {
    this.owner = owner
    this.threadId = threadId
    this.client = client
    this.approved = new ApprovedCommands(runtime.services, owner)
    this.#runtime = runtime
    this.#bridge = new ToolBridge({
      list: () => this.#current().tools.list(),
      call: (name, args) => this.#current().tools.call(name, args),
    })
    client.onFailure = (error) => {
      this.#lose(error)
      this.drop()
    }
  }

  serve(run: SessionRun): void {
    this.#run = run
    this.#bridge.toolsChanged()
  }

  leave(): void {
    this.#runtime.clients.release(this.client)
    this.#vacated.resolve()
  }

  /** Closes the program, so that the next run gets a new one. */
  drop(): void {
    void this.#runtime.clients.discard(this.client)
  }

  /** After a stop the thread is free while its run still winds down. One that takes too long loses its program. */
  async #reenter(signal: AbortSignal): Promise<boolean> {
    await abortable(settlesWithin(this.#vacated.promise, this.#runtime.patienceMs), signal)
    if (!this.#runtime.clients.reclaim(this.client)) {
      this.drop()
      return false
    }
    this.#vacated = Promise.withResolvers()
    return true
  }

  async #open(forget: () => void): Promise<void> {
    const loopback = await listenOnLoopback(await this.#runtime.privateFolder(), {
      mcp: (request) => this.#bridge.handle(request),
      policy: (body) => this.#current().policy(body),
      failed: (error) => this.#run?.fail(error),
    })
    this.loopback = loopback
    // Only when the program has ended: that may take seconds, in which it is to hear why it may do nothing more.
    void this.client.exited.then(loopback.close).catch((error) => backgroundFailure('Codex disconnect cleanup', error))
    const closed = new Error('Codex 已关闭。')
    const kept = this.#runtime.clients.keep(this.client, async () => {
      forget()
      this.#lose(closed)
      await this.#bridge.close()
    })
    if (!kept) throw closed
  }

  #lose(error: unknown): void {
    this.#runtime.commands.lose(this.client, error)
    this.#run?.fail(error)
  }

  #current(): SessionRun {
    if (!this.#run) throw new Error('No run has begun in this Codex session')
    return this.#run
  }
}

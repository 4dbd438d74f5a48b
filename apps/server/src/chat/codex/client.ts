/** One running Codex app server, spoken to in JSON lines over its standard input and output. */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { setImmediate as nextPass } from 'node:timers/promises'
import { z } from 'zod'
import type { Environment } from '#core/env-file.ts'
import { log } from '#core/log/index.ts'
import { inheritedEnvironment, pickVariables } from '#core/util/environment.ts'
import { parseJson } from '#core/util/json.ts'
import { readLines } from '#core/util/lines.ts'
import { OWN_GROUP } from '#core/util/process-group.ts'
import { messageOf } from '#core/util/text.ts'

/** Codex has answered a request with an error. The connection is intact. */
export class CodexRefusal extends Error {
  override readonly name = 'CodexRefusal'
}

type Handler = (params: unknown) => unknown

const messageSchema = z.object({
  id: z.union([z.number(), z.string()]).nullish(),
  method: z.string().optional(),
  params: z.unknown().optional(),
  result: z.unknown().optional(),
  error: z.object({ message: z.string().default('Codex 执行失败') }).nullish(),
})

const METHOD_NOT_FOUND = -32601
const INTERNAL_ERROR = -32603
const CLOSE_STAGE_MS = 2000
const LAST_OUTPUT_MS = 500

/** Built from scratch: whatever Codex is given, every command of the model can read. */
export function codexEnvironment(server: Environment, added: Record<string, string> = {}): Record<string, string> {
  return { ...inheritedEnvironment(server), ...added, ...pickVariables(server, ['CODEX_HOME']) }
}

export class CodexClient {
  /** Resolves once the program has ended. */
  readonly exited: Promise<void>
  /** MCP servers to pass on in the configuration of every thread. */
  readonly mcpServers: Record<string, unknown> = {}
  /** Told once that the connection broke, and of each notification handler that fails. */
  onFailure: ((error: unknown) => void) | undefined

  readonly #child: ChildProcessWithoutNullStreams
  readonly #pending = new Map<number | string, PromiseWithResolvers<unknown>>()
  readonly #notifications = new Map<string, Handler>()
  readonly #requests = new Map<string, Handler>()
  #nextId = 1
  #broken: Error | undefined

  /** Starts the program at once. A program that can't be started fails the first request. */
  constructor(command: string, cwd: string, env: Record<string, string>) {
    // A Ctrl-C is for the server, which first lets its turns and tasks stop in order.
    const child = spawn(command, ['app-server'], { cwd, env, detached: OWN_GROUP, windowsHide: true })
    this.#child = child
    child.on('error', (error) => this.#break(error))
    child.stdin.on('error', (error) => this.#break(error))
    readLines(child.stdout, (line) => this.#receive(line))
    readLines(child.stderr, (line) => log('info', 'Codex', { line }))

    // A command that the program leaves behind can hold its pipes open for ever, and "close" waits for the pipes.
    child.once('exit', () => {
      setTimeout(() => {
        child.stdout.destroy()
        child.stderr.destroy()
      }, LAST_OUTPUT_MS).unref()
    })
    this.exited = new Promise((resolve) => {
      child.once('close', (code, signal) => {
        this.#break(new Error(`Codex 已断开（${signal ?? code}）`))
        resolve()
      })
    })
  }

  async initialize(): Promise<void> {
    const clientInfo = { name: 'orvanel', version: '0.1.0' }
    await this.request('initialize', { clientInfo, capabilities: { experimentalApi: true } })
    this.#write({ method: 'initialized' })
  }

  /** Answers the result. Fails with a `CodexRefusal`, or with whatever broke the connection. */
  request(method: string, params: object): Promise<unknown> {
    if (this.#broken) return Promise.reject(this.#broken)
    const id = this.#nextId++
    const answer = Promise.withResolvers<unknown>()
    this.#pending.set(id, answer)
    this.#write({ id, method, params })
    return answer.promise
  }

  /** Sets the one handler of a notification. */
  on(method: string, handler: Handler): void {
    this.#notifications.set(method, handler)
  }

  /** Sets the one handler of a request from Codex. What it returns is the answer. */
  handle(method: string, handler: Handler): void {
    this.#requests.set(method, handler)
  }

  /** A write that fails breaks the connection. */
  #write(message: object): void {
    if (!this.#broken) this.#child.stdin.write(`${JSON.stringify(message)}\n`)
  }

  /** Ends the program: by the end of its input, then SIGTERM, then SIGKILL. `onFailure` is not told. */
  async close(): Promise<void> {
    this.onFailure = undefined
    this.#child.stdin.end()
    const timers = (['SIGTERM', 'SIGKILL'] as const).map((signal, stage) =>
      setTimeout(() => this.#child.kill(signal), (stage + 1) * CLOSE_STAGE_MS),
    )
    await this.exited
    timers.forEach(clearTimeout)
  }

  #receive(line: string): void {
    const { data } = messageSchema.safeParse(parseJson(line))
    if (!data) {
      log('warn', 'Codex 输出了非协议内容', { length: line.length })
      return
    }
    // Both sides number their own requests, so an id alone doesn't say whose it is.
    const { id, method, params, result, error } = data
    if (id === undefined || id === null) {
      if (method) void this.#notify(method, params)
    } else if (method) {
      this.#serve(id, method, params)
    } else {
      const answer = this.#pending.get(id)
      this.#pending.delete(id)
      if (error) answer?.reject(new CodexRefusal(error.message))
      else answer?.resolve(result)
    }
  }

  async #notify(method: string, params: unknown): Promise<void> {
    try {
      await this.#notifications.get(method)?.(params)
    } catch (error) {
      log('error', 'Codex 事件处理失败', { method, error })
      this.onFailure?.(error)
    }
  }

  #serve(id: number | string, method: string, params: unknown): void {
    const handler = this.#requests.get(method)
    if (!handler) {
      this.#write({ id, error: { code: METHOD_NOT_FOUND, message: `未接入的 Codex 请求：${method}` } })
      return
    }
    // The handler runs later, so that whoever awaits an earlier answer in the same chunk has gone on first.
    void nextPass()
      .then(() => handler(params))
      .then(
        (result) => this.#write({ id, result: result ?? null }),
        (error: unknown) => this.#write({ id, error: { code: INTERNAL_ERROR, message: messageOf(error) } }),
      )
  }

  #break(error: Error): void {
    if (this.#broken) return
    this.#broken = error
    for (const answer of this.#pending.values()) answer.reject(error)
    this.#pending.clear()
    this.onFailure?.(error)
  }
}

/**
 * A stand-in for the Codex program. Whoever has its `path` as PATH (a runtime in the test, or a started server) starts
 * real processes, and the test plays their turns:
 *
 *     const codex = await codexStandIn()
 *     codex.turns.push(async (turn) => turn.say(JSON.stringify(await turn.callTool('read_notes'))))
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { delimiter, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished } from 'vitest'
import { z } from 'zod'
import { parseJson } from '#core/util/json.ts'
import { temporaryFolder } from './config.ts'

type Fields = Record<string, unknown>

/** The turn completes when its script returns, unless the script has ended it. A script that throws fails the test. */
export type TurnScript = (turn: StandInTurn) => unknown

/** Answers a request in place of the stand-in. What it throws becomes an error answer. */
export type Answer = (params: Fields, program: StandInProgram) => unknown

const fields = z.record(z.string(), z.unknown())
const startSchema = z.object({
  pid: z.number(),
  args: z.array(z.string()),
  cwd: z.string(),
  env: z.record(z.string(), z.string()),
})
const messageSchema = z.looseObject({
  id: z.number().optional(),
  method: z.string().optional(),
  params: fields.optional(),
})
// Codex waits so many seconds for a hook and for a tool, unless it is told otherwise.
const hookSchema = z.object({ command: z.string(), timeout: z.number().default(600) })
const hooksSchema = z.array(z.object({ hooks: z.array(hookSchema) }))
const configSchema = z.object({
  hooks: z.object({ PreToolUse: hooksSchema, Stop: hooksSchema, state: fields }),
  mcp_servers: z.object({ orvanel: z.object({ url: z.string(), tool_timeout_sec: z.number().default(60) }) }),
})
const toolResultSchema = z.looseObject({ content: z.array(z.looseObject({ text: z.string().optional() })) })

class CodexStandIn {
  /** The scripts of the coming turns, whichever program gets them. */
  readonly turns: TurnScript[] = []
  readonly answers: Record<string, Answer> = {}
  readonly programs: StandInProgram[] = []
  readonly scriptFailures: unknown[] = []
  /** The value for PATH. */
  path = ''
  #lastId = 0

  /** The parameters of every such request so far, to any program. */
  received(method: string): Fields[] {
    return this.programs.flatMap((program) => program.received(method))
  }

  nextId(prefix: string): string {
    return `${prefix}-${++this.#lastId}`
  }
}

/** It goes, with its processes, when the running test ends. */
export async function codexStandIn(): Promise<CodexStandIn> {
  const standIn = new CodexStandIn()
  const server = createServer({ noDelay: true }, (socket) => standIn.programs.push(new StandInProgram(standIn, socket)))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = z.object({ port: z.number() }).parse(server.address())

  const folder = temporaryFolder()
  const relay = join(import.meta.dirname, 'codex-relay.ts')
  writeFileSync(join(folder, 'codex'), `#!/bin/sh\nexec '${process.execPath}' '${relay}' ${port} "$@"\n`, {
    mode: 0o755,
  })
  standIn.path = `${folder}${delimiter}${process.env.PATH}`
  onTestFinished(() => {
    for (const program of standIn.programs) program.crash()
    server.close()
    expect(standIn.scriptFailures).toEqual([])
  })
  return standIn
}

/** One started process. */
class StandInProgram {
  start: z.output<typeof startSchema> | undefined
  /** Everything that it was sent. */
  readonly messages: z.output<typeof messageSchema>[] = []
  readonly ended: Promise<void>

  readonly #standIn: CodexStandIn
  readonly #socket: Socket
  readonly #configs = new Map<unknown, unknown>()
  readonly #turns = new Map<unknown, StandInTurn>()
  readonly #asked: ((answer: Fields) => void)[] = []

  constructor(standIn: CodexStandIn, socket: Socket) {
    this.#standIn = standIn
    this.#socket = socket
    this.ended = new Promise((resolve) => socket.once('close', () => resolve()))
    let rest = ''
    socket.on('error', () => {})
    socket.setEncoding('utf8').on('data', (chunk: string) => {
      const lines = (rest + chunk).split('\n')
      rest = lines.pop() ?? ''
      for (const line of lines) this.#receive(JSON.parse(line))
    })
  }

  received(method: string): Fields[] {
    return this.messages.flatMap((message) => (message.method === method ? [message.params ?? {}] : []))
  }

  /** What is written without an `await` between arrives as one chunk. */
  write(data: string | Uint8Array): void {
    if (!this.#socket.writable) return
    this.#socket.cork()
    this.#socket.write(data)
    process.nextTick(() => this.#socket.uncork())
  }

  send(message: Fields): void {
    this.write(`${JSON.stringify(message)}\n`)
  }

  /** Sends a request of the program's own, and answers with the whole reply. */
  ask(method: string, params: Fields): Promise<Fields> {
    return new Promise((resolve) => this.send({ id: this.#asked.push(resolve), method, params }))
  }

  /** The process exits with code 1. */
  crash(): void {
    this.#socket.end()
  }

  #receive(json: unknown): void {
    if (!this.start) {
      this.start = startSchema.parse(json)
      return
    }
    const message = messageSchema.parse(json)
    this.messages.push(message)
    const { id, method, params = {} } = message
    if (id === undefined) return
    if (method) void this.#answer(id, method, params)
    else this.#asked[id - 1]?.(message)
  }

  async #answer(id: number, method: string, params: Fields): Promise<void> {
    const scripted = this.#standIn.answers[method]
    try {
      if (scripted) this.send({ id, result: (await scripted(params, this)) ?? {} })
      else if (method === 'turn/start') await this.#play(id, params)
      else this.send({ id, result: this.#resultOf(method, params) })
    } catch (error) {
      this.send({ id, error: { code: -32600, message: error instanceof Error ? error.message : String(error) } })
    }
  }

  #resultOf(method: string, params: Fields): Fields {
    if (method === 'thread/start' || method === 'thread/resume') {
      const id = params.threadId ?? this.#standIn.nextId('thread')
      if (params.config) this.#configs.set(id, params.config)
      return { thread: { id } }
    }
    if (method === 'hooks/list') {
      const { hooks } = configSchema.parse(this.#configs.get(params.threadId))
      const ours = (['PreToolUse', 'Stop'] as const).map((key) => ({ key, ...hooks[key][0]?.hooks[0] }))
      const listed = [...ours, { key: 'foreign', command: 'echo' }]
      return { data: [{ hooks: listed.map((hook) => ({ ...hook, currentHash: `hash of ${hook.key}` })) }] }
    }
    if (method === 'turn/interrupt') this.#turns.get(params.turnId)?.interrupt()
    return {}
  }

  async #play(id: number, params: Fields): Promise<void> {
    const script = this.#standIn.turns.shift()
    if (!script) throw new Error('The stand-in has no script for this turn')
    const turn = new StandInTurn(this.#standIn, this, params, this.#configs.get(params.threadId))
    this.#turns.set(turn.id, turn)
    this.send({ id, result: { turn: { id: turn.id } } })
    try {
      await script(turn)
    } catch (error) {
      this.#standIn.scriptFailures.push(error)
    }
    turn.complete()
  }
}

export class StandInTurn {
  readonly id: string
  readonly program: StandInProgram
  /** Those of "turn/start". */
  readonly params: Fields
  readonly #standIn: CodexStandIn
  readonly #config: unknown
  readonly #interrupted = Promise.withResolvers<void>()
  #status: 'completed' | 'interrupted' | 'over' = 'completed'
  #mcpSession: Promise<string> | undefined

  constructor(standIn: CodexStandIn, program: StandInProgram, params: Fields, config: unknown) {
    this.id = standIn.nextId('turn')
    this.program = program
    this.params = params
    this.#standIn = standIn
    this.#config = config
  }

  get interrupted(): Promise<void> {
    return this.#interrupted.promise
  }

  get bridgeUrl(): string {
    return this.#settings.mcp_servers.orvanel.url
  }

  get #settings() {
    return configSchema.parse(this.#config)
  }

  notify(method: string, params: Fields): void {
    this.program.send({ method, params: { threadId: this.params.threadId, turnId: this.id, ...params } })
  }

  say(text: string, id = this.#standIn.nextId('message')): void {
    const complete = this.begin({ id, type: 'agentMessage' })
    this.notify('item/agentMessage/delta', { itemId: id, delta: text })
    complete()
  }

  /** Reports an item's start, and returns the way to report its end. */
  begin(item: { id: string; type: string } & Fields): (outcome?: Fields) => void {
    this.notify('item/started', { item: { status: 'inProgress', ...item } })
    return (outcome) => this.notify('item/completed', { item: { ...item, status: 'completed', ...outcome } })
  }

  useTokens(inputTokens: number, outputTokens: number): void {
    this.notify('thread/tokenUsage/updated', { tokenUsage: { last: { inputTokens, outputTokens } } })
  }

  /** Calls one of the server's tools through the bridge, reported as an item. Answers the MCP result, if it comes in time. */
  async callTool(tool: string, args: Fields = {}, id = this.#standIn.nextId('call')) {
    const complete = this.begin({ id, type: 'mcpToolCall', tool, arguments: args })
    const result = toolResultSchema.parse(await this.mcp('tools/call', { name: tool, arguments: args }))
    complete({ result })
    return result
  }

  /** A bare request to the bridge. */
  async mcp(method: string, params: Fields = {}): Promise<unknown> {
    const response = await this.#post(method, params, { 'mcp-session-id': await this.mcpSession() })
    return fields.parse(await response.json()).result
  }

  mcpSession(): Promise<string> {
    const hello = { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'stand-in', version: '1' } }
    this.#mcpSession ??= this.#post('initialize', hello).then(({ headers }) => headers.get('mcp-session-id') ?? '')
    return this.#mcpSession
  }

  /**
   * Runs the thread's hook as Codex does, and answers what that makes of it. Only exit code 2 with words on standard
   * error refuses. A hook that fails otherwise, takes too long or prints no JSON has no objection. An untrusted one
   * isn't run. `cutOff` kills it.
   */
  async hook(
    payload: Fields | string,
    event: 'PreToolUse' | 'Stop' = 'PreToolUse',
    cutOff = new AbortController().signal,
  ): Promise<Fields> {
    const { hooks } = this.#settings
    expect(hooks.state[event]).toEqual({ enabled: true, trusted_hash: `hash of ${event}` })
    const { command, timeout } = hookSchema.parse(hooks[event][0]?.hooks[0])
    const shell = spawn('/bin/sh', ['-c', command], { env: this.program.start?.env, detached: true })
    const kill = () => process.kill(-(shell.pid ?? Number.NaN), 'SIGKILL')
    const timer = setTimeout(kill, timeout * 1000).unref()
    cutOff.addEventListener('abort', kill)
    shell.stdin.on('error', () => {})
    shell.stdin.end(typeof payload === 'string' ? payload : JSON.stringify({ hook_event_name: event, ...payload }))
    const [printed, complaint, [code]] = await Promise.all([
      text(shell.stdout),
      text(shell.stderr),
      once(shell, 'close'),
    ])
    clearTimeout(timer)
    cutOff.removeEventListener('abort', kill)

    const reason = complaint.trim()
    if (code !== 2 || !reason) return (code === 0 && fields.safeParse(parseJson(printed)).data) || {}
    if (event === 'Stop') return { decision: 'block', reason }
    return {
      hookSpecificOutput: { hookEventName: event, permissionDecision: 'deny', permissionDecisionReason: reason },
    }
  }

  /** Asks the hook about a shell command, and answers its `hookSpecificOutput`. */
  async askToRun(command: string, itemId?: string): Promise<unknown> {
    const payload = { tool_name: 'shell', tool_input: { command }, tool_use_id: itemId, cwd: this.params.cwd }
    return (await this.hook(payload)).hookSpecificOutput
  }

  interrupt(): void {
    if (this.#status === 'completed') this.#status = 'interrupted'
    this.#interrupted.resolve()
  }

  complete(outcome: Fields = {}): void {
    if (this.#status === 'over') return
    const turn = { id: this.id, status: this.#status, error: null, ...outcome }
    this.#status = 'over'
    this.program.send({ method: 'turn/completed', params: { threadId: this.params.threadId, turn } })
  }

  #post(method: string, params: Fields, headers: Record<string, string> = {}): Promise<Response> {
    const late = new AbortController()
    const timer = setTimeout(() => late.abort(), this.#settings.mcp_servers.orvanel.tool_timeout_sec * 1000)
    return fetch(this.bridgeUrl, {
      method: 'POST',
      headers: { 'content-type': 'application/json', accept: 'application/json, text/event-stream', ...headers },
      body: JSON.stringify({ jsonrpc: '2.0', id: this.#standIn.nextId('mcp'), method, params }),
      signal: late.signal,
    }).finally(() => clearTimeout(timer))
  }
}

/** For a turn or an answer that never comes. */
export function forever(): Promise<never> {
  return new Promise(() => {})
}

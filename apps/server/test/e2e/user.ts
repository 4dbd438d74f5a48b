/** Somebody at the started server: signed in, with chat pages and an event stream. All of it goes when the test ends. */
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { HttpAgent } from '@ag-ui/client'
import { expect, onTestFinished, type TestContext, vi } from 'vitest'
import type { BusEvent, BusEventType } from '#core/events/bus.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { temporaryFolder } from '../config.ts'
import { hasPostgres, newPostgresDatabase, prepareDatabaseFolder } from '../database.ts'
import { type Answer, type ProviderRequest, type Script, scriptedProvider } from '../provider.ts'
import { killServers, type ServerOptions, type ServerProcess, startServer } from '../server-process.ts'

/** A scenario starts several servers, and a start takes half a minute on a busy machine. */
export const SCENARIO = { timeout: 600_000 }

/** For what the test's own process can see. Asking the server again and again would run into its request limit. */
export function eventually<T>(check: () => T): Promise<T> {
  return vi.waitFor(check, { timeout: 120_000, interval: 10 })
}

/** For `test.for`. Without a PostgreSQL server its case is skipped. */
export const DATABASES = ['embedded', 'PostgreSQL'] as const

/** For `test.for`: which programs host the same server. They hand it their requests each in their own way. */
export const HOSTS: { host: string; entry?: string }[] = [
  { host: 'npm start' },
  { host: 'the desktop shell', entry: join(import.meta.dirname, '../../../desktop/test/hosted-server.ts') },
]

/** A data folder and a database that no server has used yet. */
export async function newInstallation(env: ServerOptions['env'] = {}): Promise<ServerOptions> {
  const dataDir = temporaryFolder()
  await prepareDatabaseFolder(join(dataDir, 'postgres'))
  return { dataDir, env }
}

export async function newInstallationOn(
  database: (typeof DATABASES)[number],
  { skip }: TestContext,
  env: ServerOptions['env'] = {},
): Promise<ServerOptions> {
  if (database === 'embedded') return newInstallation(env)
  if (!hasPostgres) skip()
  const connection = Object.fromEntries(Object.entries(process.env).filter(([name]) => name.startsWith('PG')))
  return { dataDir: temporaryFolder(), env: { ...env, ...connection, DATABASE_URL: await newPostgresDatabase() } }
}

export function start(options: ServerOptions): Promise<ServerProcess> {
  onTestFinished(killServers)
  return startServer(options)
}

export async function startAndSignIn(options: ServerOptions): Promise<User> {
  const server = await start(options)
  await server.signIn()
  return new User(server)
}

export async function model(script: Script) {
  const provider = await scriptedProvider(script)
  onTestFinished(provider.close)
  return provider
}

export const calling = (name: string, args: object): Answer => ({ toolCalls: [{ name, args }] })

/** All that a request shows the model, as one text. */
export const shownIn = (request: ProviderRequest | undefined) => JSON.stringify(request?.body.messages)

export class User {
  readonly server: ServerProcess

  constructor(server: ServerProcess) {
    this.server = server
  }

  /** Fails unless the server agrees. */
  async call<Body>(method: string, path: string, body?: object): Promise<Body> {
    const response = await this.server.request(method, `/api${path}`, body)
    const text = await response.text()
    if (!response.ok) throw new Error(`${method} ${path} answered ${response.status}: ${text}`)
    return JSON.parse(text)
  }

  page(threadId: string, agentId = DEFAULT_AGENT): Page {
    return new Page(this, threadId, agentId)
  }

  async messages(threadId: string): Promise<StoredMessage[]> {
    return (await this.call<{ messages: StoredMessage[] }>('GET', `/copilotkit/threads/${threadId}/messages`)).messages
  }

  /** What the stored thread shows as said. */
  async words(threadId: string): Promise<unknown[]> {
    return wordsOf(await this.messages(threadId))
  }

  /** From the server's start on, unless an event's id is given. */
  async events(after = 0): Promise<EventStream> {
    return new EventStream(await this.server.request('GET', '/api/events', undefined, { 'Last-Event-ID': `${after}` }))
  }

  get log(): string {
    return readFileSync(join(this.server.dataDir, 'logs', 'server.log'), 'utf8')
  }

  /** Work in the background tells nobody but the log when it fails. */
  async stopServer(): Promise<void> {
    expect(await this.server.stop()).toBe(0)
    expect(this.log.split('\n').filter((line) => /"level":"(error|warn)"/.test(line))).toEqual([])
  }
}

interface StoredMessage {
  role: string
  content?: unknown
  metadata?: Record<string, unknown>
}

/** A chat page. The public client fails a turn whose events come in a wrong order. */
class Page {
  /** The text that has streamed in during the last turn. */
  streamed = ''
  readonly #user: User
  readonly #path: string
  readonly #client: HttpAgent

  constructor(user: User, threadId: string, agentId: string) {
    this.#user = user
    this.#path = `/copilotkit/agent/${agentId}`
    this.#client = new HttpAgent({ url: '', threadId, headers: user.server.headers, fetch: untilCut })
    // The client warns of every member that it drops, such as the `kind` of each message.
    vi.stubEnv('SUPPRESS_TRANSFORMATION_WARNINGS', 'true')
    onTestFinished(() => void vi.unstubAllEnvs())
  }

  get words(): unknown[] {
    return wordsOf(this.#client.messages)
  }

  /** What the last call of that tool answered. */
  resultOf(tool: string): unknown {
    const { messages } = this.#client
    const calls = messages.flatMap((message) => (message.role === 'assistant' && message.toolCalls) || [])
    const id = calls.findLast((call) => call.function.name === tool)?.id
    return JSON.parse(String(messages.find((message) => message.role === 'tool' && message.toolCallId === id)?.content))
  }

  /** Answers how the turn ended: "finished", the code of its error, or "cut off". */
  say(content: string): Promise<string> {
    this.#client.addMessage({ id: randomUUID(), role: 'user', content })
    return this.#follow('run')
  }

  /** Reads the thread, and follows its running turn to the end. */
  join(): Promise<string> {
    return this.#follow('connect')
  }

  /** The stop button. */
  async stop(): Promise<void> {
    const { threadId } = this.#client
    await Promise.all([
      this.#user.call('POST', `/copilotkit/threads/${threadId}/stop-sent`),
      this.#user.call('POST', `${this.#path}/stop/${threadId}`),
    ])
  }

  async sees(text: string): Promise<void> {
    await eventually(() => expect(this.streamed).toContain(text))
  }

  async #follow(route: string): Promise<string> {
    let ending = 'cut off'
    this.streamed = ''
    this.#client.url = `${this.#user.server.url}/api${this.#path}/${route}`
    await this.#client.runAgent(undefined, {
      onRunStartedEvent: () => {
        ending = 'cut off'
      },
      onTextMessageContentEvent: ({ event }) => {
        this.streamed += event.delta
      },
      onRunFinishedEvent: () => {
        ending = 'finished'
      },
      onRunErrorEvent: ({ event }) => {
        ending = event.code ?? event.message
      },
    })
    return ending
  }
}

/** Ends the body where the connection breaks, which the client would print as a failure of its own. */
async function untilCut(url: string, init: RequestInit): Promise<Response> {
  const response = await fetch(url, init)
  const { readable, writable } = new TransformStream()
  response.body?.pipeTo(writable, { preventAbort: true }).catch(() => writable.close().catch(() => {}))
  return new Response(readable, response)
}

function wordsOf(messages: readonly StoredMessage[]): unknown[] {
  return messages
    .filter(({ role, content, metadata }) => role !== 'tool' && content && metadata?.kind !== 'system')
    .map(({ content }) => content)
}

type StreamedEvent = Omit<BusEvent, 'at'>

export class EventStream {
  readonly received: StreamedEvent[] = []
  /** Settles when the server ends or cuts the stream. */
  readonly ended: Promise<void>

  constructor(response: Response) {
    expect(response.status).toBe(200)
    this.ended = this.#read(response).catch(() => {})
  }

  of(type: BusEventType): StreamedEvent['data'][] {
    return this.received.filter((event) => event.type === type).map(({ data }) => data)
  }

  async sees(type: BusEventType, data: object = {}): Promise<void> {
    await eventually(() => expect(this.of(type)).toContainEqual(expect.objectContaining(data)))
  }

  async #read({ body }: Response): Promise<void> {
    let rest = ''
    for await (const chunk of body?.pipeThrough(new TextDecoderStream()) ?? []) {
      const frames = (rest + chunk).split('\n\n')
      rest = frames.pop() ?? ''
      for (const frame of frames) {
        const [, type, data, id] = /^event: (.+)\ndata: (.+)\nid: (\d+)$/.exec(frame) ?? []
        if (data) this.received.push({ type: type as BusEventType, data: JSON.parse(data), id: Number(id) })
      }
    }
  }
}

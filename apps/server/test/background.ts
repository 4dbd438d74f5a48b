/** The whole server in this process, not started: the test says when the worker ticks and when maintenance passes. */
import { onTestFinished, vi } from 'vitest'
import type { NotificationRecord } from '#background/notifications/notifications.ts'
import { timelineOf } from '#background/tasks/timeline.ts'
import { TASKS, type Task } from '#background/tasks/types.ts'
import type { ServerConfig } from '#core/config.ts'
import type { BusEvent, BusEventType } from '#core/events/bus.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'
import { createApp, type HostOptions } from '../src/app.ts'
import { testConfig } from './config.ts'
import { emptyStore } from './database.ts'
import { captureLog } from './log.ts'
import { type Answer, type ProviderRequest, scriptedProvider } from './provider.ts'

/**
 * Builds the app over an emptied store and a scripted model provider, then returns its services
 * with helpers that drive them. One handler gets the model requests: those that offer the
 * `finish_task` tool take the next entry of `script`, and the others go to `completion`. Helpers
 * such as `call` and `post` go through `system.app.request` with a session token, while `run`,
 * `alter` and `notified` reach the worker, store or services directly. `script` and `taskRequests`
 * are live arrays, so a test can extend the one and read the other while the app runs.
 */
export const owner = DEFAULT_OWNER

type Reply = Answer | string
type Replier = (request: ProviderRequest) => Reply | Promise<Reply>

export interface BenchOptions {
  /** What the task agent's model says, in order. A test may add to it. */
  script?: (Reply | Replier)[]
  /** Answers the calls without tools: those of the feed, the check-in and the memory. */
  completion?: Replier
  config?: Partial<ServerConfig>
  host?: HostOptions
}

export const NO_SUGGESTIONS = '{"ideas":[],"milestones":[],"lessons":[]}'
export const finishing = (summary: string): Answer => ({ toolCalls: [{ name: 'finish_task', args: { summary } }] })
export const asking = (question: string): Answer => ({ toolCalls: [{ name: 'ask_user', args: { question } }] })
/**
 * A request without tools gives `undefined`, which counts as no and sends the request to
 * `completion`.
 */
export const isForTask = ({ body }: ProviderRequest) => body.tools?.some((tool) => tool.function.name === 'finish_task')

export async function backgroundBench({
  script = [],
  completion = () => NO_SUGGESTIONS,
  config,
  host,
}: BenchOptions = {}) {
  const log = captureLog()
  const taskRequests: ProviderRequest[] = []
  const provider = await scriptedProvider((request) => {
    if (!isForTask(request)) return completion(request)
    // `push` returns the new length, so the first task request reads `script[0]` and the second
    // `script[1]`. Entries are counted off, not removed, which lets a test append answers later. A
    // request past the end gets a 400 error.
    const next = script[taskRequests.push(request) - 1] ?? { error: { status: 400, message: 'The script has ended' } }
    return typeof next === 'function' ? next(request) : next
  })
  onTestFinished(provider.close)
  // The variables must be set before `createApp` runs below, and they stay until the test
  // finishes.
  for (const [name, value] of Object.entries(provider.env)) vi.stubEnv(name, value)
  onTestFinished(() => void vi.unstubAllEnvs())

  const store = await emptyStore()
  // `config` is spread last, so a test can replace each of these defaults.
  const settings = testConfig({
    mode: 'sample',
    agentBackend: 'model',
    model: provider.env.MODEL,
    memoryExtraction: false,
    encryptionKey: Buffer.alloc(32, 1).toString('base64'),
    ...config,
  })
  const system = await createApp(store, settings, host)
  // Vitest by default runs these callbacks in reverse order of registration. The system therefore
  // stops, and its feed comes to rest, while the provider still answers and the stubbed variables
  // still hold.
  onTestFinished(async () => {
    await system.stop()
    // The next test has the same database.
    await feedIdle()
  })
  const { token } = await system.auth.session(settings.accessKey)
  const heard: BusEvent[] = []
  system.events.subscribe(owner, (event) => heard.push(event))

  // Polls until neither the digest nor the ideas are running, and rejects after two minutes.
  async function feedIdle(): Promise<void> {
    await vi.waitUntil(async () => {
      const { digestRunning, ideasRunning } = await system.feed.state(owner)
      return !digestRunning && !ideasRunning
    }, 120_000)
  }

  /** A path below "/api/agent". */
  async function call<Body = Task>(method: string, path: string, body?: unknown) {
    const headers = { Authorization: `Bearer ${token}` }
    // Without a `body`, `JSON.stringify` gives `undefined` and no body is sent. The reply is
    // always parsed as JSON, so an empty one rejects here.
    const response = await system.app.request(`/api/agent${path}`, { method, headers, body: JSON.stringify(body) })
    return { status: response.status, body: (await response.json()) as Body }
  }

  async function post<Body = Task>(path: string, body: object = {}): Promise<Body> {
    const answer = await call<Body>('POST', path, body)
    // Unlike `call`, which hands back whatever status came, this throws from 300 upwards. Use
    // `call` to test a refusal.
    if (answer.status >= 300) throw new Error(`POST ${path} answered ${answer.status}: ${JSON.stringify(answer.body)}`)
    return answer.body
  }

  const task = (id: string) => system.tasks.get(owner, id)
  return {
    ...system,
    log,
    script,
    taskRequests,
    feedIdle,
    call,
    post,
    task,
    /** Lets the worker run what is due, and answers with the task as it is then. */
    async run({ id }: { id: string }): Promise<Task> {
      await system.worker.tick()
      return task(id)
    },
    // Writes to the store directly, past `system.tasks`, to put a task into a state that a test
    // needs.
    alter: ({ id }: { id: string }, patch: Partial<Task>) => store.compareAndSwap(owner, TASKS, id, {}, patch),
    timeline: async ({ id }: { id: string }) => (await timelineOf(store, owner, id)).map(({ title }) => title),
    /** Oldest first. */
    notified: async (): Promise<NotificationRecord[]> => (await system.notifications.list(owner)).reverse(),
    // Holds what the owner's bus carried after the subscription above, in order of arrival. Events
    // sent while the app was being created aren't in it.
    heard: (type: BusEventType) => heard.filter((event) => event.type === type).map(({ data }) => data),
    /** The texts that wait to be told in a conversation. */
    async reported(): Promise<string[]> {
      const { rows } = await store.query<{ text: string }>('select text from proactive_messages order by created_at')
      return rows.map(({ text }) => text)
    },
    async thread(agentId = 'default'): Promise<string> {
      // The thread id follows from the agent id, as `default` gives `thread-of-default`, so
      // repeated calls name the same thread.
      return (await system.threads.ensureThread({ id: `thread-of-${agentId}`, owner, agentId })).id
    },
  }
}

export type Bench = Awaited<ReturnType<typeof backgroundBench>>

/** A thread runner over the real store, and agents that follow a script. */
import { randomUUID } from 'node:crypto'
import { HttpAgent } from '@ag-ui/client'
import { EventType } from '@ag-ui/core'
import { type Agent, type AgentEvent, type ChatEvent, type RunInput, TOOL_STARTED } from '#chat/engine/agent.ts'
import type { ChatMessage } from '#chat/messages/types.ts'
import { Threads } from '#chat/threads/store.ts'
import { PgliteAgentRunner, type RunRequest } from '#chat/turns/runner.ts'
import type { Store } from '#core/db/store.ts'
import { MemoryEventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT, DEFAULT_OWNER } from '#core/identity.ts'
import { emptyStore } from './database.ts'

type TurnOptions = Partial<Omit<RunInput, 'runId'> & Pick<RunRequest, 'owner' | 'agentId' | 'onStarted'>>

/** Given the store of an earlier one, this is the server after a restart. The thread is "t" unless a turn says so. */
export async function threadRunner(options: { store?: Store; stopReleaseMs?: number } = {}) {
  const store = options.store ?? (await emptyStore())
  const bus = new MemoryEventBus()
  const threads = await Threads.create(store)
  const runner = new PgliteAgentRunner({ ...options, store, threads, bus })
  await runner.recover()

  /** The user's message has its words as its id. */
  function start(words: string | undefined, agent: Agent, turn: TurnOptions = {}) {
    const { owner = DEFAULT_OWNER, agentId = DEFAULT_AGENT, onStarted, ...input } = turn
    const messages: ChatMessage[] = words === undefined ? [] : [{ id: words, role: 'user', content: words }]
    const defaults = { threadId: 't', messages, tools: [], context: [], state: {}, forwardedProps: {} }
    return runner.run({ owner, agentId, agent, onStarted, input: { ...defaults, ...input } })
  }

  async function contents(threadId = 't') {
    return (await threads.messages(DEFAULT_OWNER, threadId)).map(({ content }) => content)
  }

  /** Starts a turn that says `events` and never ends, and waits for its draft: what a kill in mid-turn leaves. */
  async function cutOff(words: string | undefined, events: AgentEvent[], turn: TurnOptions = {}) {
    const agent = stalling([...events, { type: EventType.CUSTOM, name: 'worth-a-draft', value: {} }])
    const run = start(words, agent, turn)
    await agent.spoke
    await new Promise((resolve) => runner.onStep(resolve))
    return run
  }

  return { store, bus, threads, runner, start, contents, cutOff }
}

export function text(words: string, messageId: string = randomUUID()): AgentEvent[] {
  return [
    { type: EventType.TEXT_MESSAGE_START, messageId, role: 'assistant' },
    ...[...words].map((delta) => ({ type: EventType.TEXT_MESSAGE_CONTENT, messageId, delta }) as const),
    { type: EventType.TEXT_MESSAGE_END, messageId },
  ]
}

/** A call that stays unanswered without `result`; with `started` its tool has begun. */
export function toolCall(
  toolCallId: string,
  call: { name?: string; args?: object; started?: boolean; result?: unknown } = {},
): AgentEvent[] {
  const { name = 'look', args = {}, result, started = result !== undefined } = call
  const events: AgentEvent[] = [
    { type: EventType.TOOL_CALL_START, toolCallId, toolCallName: name, parentMessageId: randomUUID() },
    { type: EventType.TOOL_CALL_ARGS, toolCallId, delta: JSON.stringify(args) },
    { type: EventType.TOOL_CALL_END, toolCallId },
  ]
  if (started) events.push({ type: EventType.CUSTOM, name: TOOL_STARTED, value: { toolCallId } })
  if (result !== undefined) {
    const content = JSON.stringify(result)
    events.push({ type: EventType.TOOL_CALL_RESULT, toolCallId, messageId: randomUUID(), role: 'tool', content })
  }
  return events
}

/** Says `events`, then settles as `end` does. `inputs` is what it was run with. */
export function scripted(events: AgentEvent[], end?: (signal: AbortSignal) => unknown) {
  const inputs: RunInput[] = []
  const spoke = Promise.withResolvers<void>()
  const agent: Agent = {
    async run(input, { emit, signal }) {
      inputs.push(input)
      for (const event of events) emit(event)
      spoke.resolve()
      await end?.(signal)
    },
  }
  return { ...agent, inputs, spoke: spoke.promise }
}

export const saying = (words: string) => scripted(text(words))

export const failing = (events: AgentEvent[], error: unknown) => scripted(events, () => Promise.reject(error))

export const untilStopped = (events: AgentEvent[]) =>
  scripted(events, (signal) => new Promise((_, reject) => signal.addEventListener('abort', reject)))

/** Doesn't even end when it is stopped. */
export const stalling = (events: AgentEvent[]) => scripted(events, () => new Promise(() => {}))

/** Reads a stream as a page does. Fails when the public client refuses the order of its events. */
export async function readAsPage(stream: AsyncIterable<ChatEvent>) {
  const events: ChatEvent[] = []
  for await (const event of stream) events.push(event)
  const body = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')
  const fetch = async () => new Response(body, { headers: { 'content-type': 'text/event-stream' } })
  const page = new HttpAgent({ url: 'http://page.test', fetch })
  await page.runAgent()
  return { events, types: events.map(({ type }) => type), contents: page.messages.map(({ content }) => content) }
}

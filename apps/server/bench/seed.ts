/** Old threads, stored by the real runner in this process: over HTTP a thousand turns would take nine minutes. */
import { randomBytes, randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { EventType } from '@ag-ui/core'
import { Memories } from '#background/memory/store.ts'
import { CLASSMATE_RUNS, type ClassmateRun } from '#chat/agents/classmates/types.ts'
import type { Agent, RunContext } from '#chat/engine/agent.ts'
import type { Content, MediaPart } from '#chat/messages/content.ts'
import type { ChatMessage } from '#chat/messages/types.ts'
import { Threads } from '#chat/threads/store.ts'
import { PgliteAgentRunner } from '#chat/turns/runner.ts'
import { mcpConfigPath } from '#connections/mcp/config/file.ts'
import { FileSkills } from '#connections/skills/store.ts'
import { createStore } from '#core/db/open.ts'
import type { Store } from '#core/db/store.ts'
import { tidy } from '#core/db/upkeep.ts'
import { MemoryEventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT, DEFAULT_OWNER } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { seedFinishedTasks } from './seed-tasks.ts'

// A thousand such turns nearly fill the model's window. Longer ones would be folded, and make a smaller request.
export const QUESTION = '帮我看看明天下午的安排，有没有冲突？'
export const ANSWER = [
  '好的，',
  '明天下午',
  '两点有',
  '项目评审，',
  '预计一个小时；',
  '四点和',
  '设计同事',
  '过新版首页，',
  '五点半',
  '去取快递。',
  '三件事',
  '互不冲突，',
  '中间还能',
  '歇一会儿。',
] as const

/** Facts of 30 characters and, for every tenth, an episode of 300. All share words with the question. */
export async function seedMemories(dataDir: string, count: number): Promise<void> {
  const characters = [...new Set(QUESTION + ANSWER.join('') + zhCN.memory.extract.system(''))]
  let seed = 1
  const anyCharacter = () => {
    seed = (seed * 48_271) % 2_147_483_647
    return characters[seed % characters.length]
  }
  const store = await createStore({ dataDir: join(dataDir, 'postgres') })
  try {
    const memories = new Memories({ store })
    for (let index = 0; index < count; index++) {
      const [kind, length] = index % 10 === 0 ? (['episode', 300] as const) : (['fact', 30] as const)
      await memories.keep(DEFAULT_OWNER, { kind, content: `明天${Array.from({ length }, anyCharacter).join('')}` })
    }
    await tidy(store.query)
  } finally {
    await store.close()
  }
}

/** By each classmate. */
const RESULTS_READ = 10

export const EVERYTHING_ON = 'those memories, the computer, 10 skills, an MCP server and 10,000 finished tasks'

export async function seedTheRest(dataDir: string): Promise<void> {
  const skills = new FileSkills(dataDir)
  for (let index = 0; index < 10; index++) {
    await skills.save(DEFAULT_OWNER, { name: `skill-${index}`, description: QUESTION, body: ANSWER.join('') })
  }
  const program = fileURLToPath(import.meta.resolve('@modelcontextprotocol/server-everything/dist/index.js'))
  const mcpServers = { everything: { command: process.execPath, args: [program, 'stdio'] } }
  await writeFile(mcpConfigPath({ dataDir }), JSON.stringify({ mcpServers }))

  const store = await createStore({ dataDir: join(dataDir, 'postgres') })
  try {
    await seedFinishedTasks(store, 10_000)
    await tidy(store.query)
  } finally {
    await store.close()
  }
}

/** A thread's earlier turns, which may be unlike plain ones. */
interface OldThread {
  threadId: string
  turns: number
  /** Each turn asked for so many results of tools, of 3 KB. */
  results?: number
  /** Each question brought a photo of 1 MB. */
  photos?: boolean
  /** Each turn handed work on, to a classmate who read something for it. */
  handOffs?: boolean
}

/** Creates the database in `dataDir`. */
export async function seedThreads(dataDir: string, threads: OldThread[]): Promise<void> {
  const store = await createStore({ dataDir: join(dataDir, 'postgres') })
  try {
    const runner = new PgliteAgentRunner({ store, threads: await Threads.create(store), bus: new MemoryEventBus() })
    for (const thread of threads) {
      await seedThread(runner, thread)
      if (thread.handOffs) await seedHandOffs(store, runner, thread)
    }
    // Real turns take long enough for this to happen by itself.
    await tidy(store.query)
  } finally {
    await store.close()
  }
}

/** The hidden threads and the records to which the receipts in the thread lead. */
async function seedHandOffs(store: Store, runner: PgliteAgentRunner, { threadId, turns }: OldThread): Promise<void> {
  for (let turn = 1; turn <= turns; turn++) {
    const hidden = `${threadId}-${turn}`
    const startedAt = new Date().toISOString()
    await seedThread(runner, { threadId: hidden, turns: 1, results: RESULTS_READ })
    const parent = { parentThreadId: threadId, parentAgentId: DEFAULT_AGENT }
    const work = { id: hidden, agentId: DEFAULT_AGENT, threadId: hidden, title: QUESTION, status: 'done' } as const
    const run: ClassmateRun = { ...parent, ...work, startedAt, endedAt: new Date().toISOString() }
    await store.put(DEFAULT_OWNER, CLASSMATE_RUNS, run)
  }
}

async function seedThread(runner: PgliteAgentRunner, thread: OldThread): Promise<void> {
  const { threadId, turns, results = 0, photos, handOffs } = thread
  for (let turn = 1; turn <= turns; turn++) {
    const agent: Agent = {
      async run(_input, { emit }) {
        for (let result = 0; result < results; result++) emitResult(emit)
        if (handOffs) emitResult(emit, JSON.stringify({ sent: true, runId: `${threadId}-${turn}` }))
        const messageId = randomUUID()
        emit({ type: EventType.TEXT_MESSAGE_START, messageId, role: 'assistant' })
        emit({ type: EventType.TEXT_MESSAGE_CONTENT, messageId, delta: `${turn}. ${ANSWER.join('')}` })
        emit({ type: EventType.TEXT_MESSAGE_END, messageId })
      },
    }
    const text = `${turn}. ${QUESTION}`
    const content: Content = photos ? [{ type: 'text', text }, photo()] : text
    const question: ChatMessage = { id: randomUUID(), role: 'user', content }
    const input = { threadId, messages: [question], tools: [], context: [], state: {}, forwardedProps: {} }
    await runner.run({ owner: DEFAULT_OWNER, agentId: DEFAULT_AGENT, agent, input }).done
  }
}

/** Of no real picture, but as long, and as little compressible. */
function photo(): MediaPart {
  const value = `/9j/${randomBytes(750_000).toString('base64')}`
  return { type: 'image', source: { type: 'data', value, mimeType: 'image/jpeg' } }
}

const aPage = () => Array.from({ length: 80 }, () => randomUUID()).join(' ')

function emitResult(emit: RunContext['emit'], content = aPage()): void {
  const toolCallId = randomUUID()
  emit({ type: EventType.TOOL_CALL_START, toolCallId, toolCallName: 'read_file' })
  emit({ type: EventType.TOOL_CALL_ARGS, toolCallId, delta: '{}' })
  emit({ type: EventType.TOOL_CALL_END, toolCallId })
  emit({ type: EventType.TOOL_CALL_RESULT, toolCallId, messageId: randomUUID(), role: 'tool', content })
}

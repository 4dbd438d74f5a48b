/** The memory over the real store, with a clock that the test sets and a summary model that says what it is told. */
import { vi } from 'vitest'
import { backgroundHoldings } from '#background/holdings.ts'
import { MemoryFormer } from '#background/memory/forming.ts'
import { Memories } from '#background/memory/store.ts'
import type { LessonInput } from '#background/memory/task-record.ts'
import type { Memory, MemoryOrigin } from '#background/memory/types.ts'
import { Agents } from '#chat/agents/registry.ts'
import type { Complete } from '#chat/engine/model-loop/index.ts'
import type { ResolvedModel } from '#chat/models/profile.ts'
import type { Store } from '#core/db/store.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { emptyStore } from './database.ts'

export const owner = 'ann'
/** Where the default agent writes: for all, and for itself. */
export const shared = { scope: 'user', agentId: 'default' }
export const own = { scope: 'agent:default', agentId: 'default' }

/**
 * Passing a store puts a second bench over the same data, for instance to see what outlasts the
 * objects. Otherwise each bench starts with an empty one.
 */
export async function memoryBench(given?: Store) {
  const store = given ?? (await emptyStore())
  // Months count from zero, so this is noon on 10 June, local time. `now` reads the member at
  // every call, so a test moves time for all the parts together by assigning `clock.time`.
  const clock = { time: new Date(2030, 5, 10, 12) }
  const now = () => clock.time
  const memories = new Memories({ store, now })
  const background = backgroundHoldings({ memories, routines: { removeAgentIn: async () => {} } })
  const agents = new Agents({ store, memories, holdings: () => ({ background }) })
  const former = new MemoryFormer({ store, memories, agents, now })
  // Has no answer until `replies` gives it one, which then holds for every later call until it is
  // replaced.
  const complete = vi.fn<Complete>()
  const models = { resolve: async () => ({ profile: { id: 'p' } }) as ResolvedModel }

  return {
    store,
    clock,
    now,
    memories,
    agents,
    former,
    complete,
    models,
    usage: { record: async () => {} },
    // Wraps the reply in a greeting and a fenced block, as models tend to do, so whatever reads it
    // has to find the JSON inside the text.
    replies: (reply: object) => complete.mockResolvedValue(`好的：\n\`\`\`json\n${JSON.stringify(reply)}\n\`\`\``),
    addAgent: (id: string) =>
      agents.insert(owner, id, { name: id, description: '', persona: '', look: {}, modelRoleOverrides: {} }),
    keep: async (content: string, rest: object = {}, where?: typeof own) =>
      (await memories.keep(owner, { content, ...rest }, where)).memory,
    // Sorted, so that tests can compare the list without depending on the store's order.
    contents: async () => (await memories.list(owner)).map(({ content }) => content).sort(),
    // Goes through the former, as a finished task's lesson would, and throws if no memory comes of
    // it.
    learn: async (content: string, { verified = false, agentId = 'default' } = {}) => {
      const lesson = { taskId: 'task', basis: '试过', evidence: '重新查询', verified }
      return present(await former.formLesson(owner, { content, provenance: '任务', lesson }, { agentId }))
    },
    /** One message of the user, so many days after the clock's first. */
    shows: (
      day: number,
      polarity: 'support' | 'contradict',
      { topic = '早上跑步', messageId = `m${day}${polarity}` } = {},
    ) => {
      // `Date` carries days over into the next month: day 25 is 35 June, which is 5 July. The
      // clock stays there afterwards. The default message id is made of the day and the polarity,
      // so two messages that agree in both need ids of their own to differ.
      clock.time = new Date(2030, 5, 10 + day, 12)
      return former.observe(
        owner,
        { content: topic, topic, polarity, provenance: '对话', origin: origin(messageId) },
        shared,
      )
    },
  }
}

export function origin(messageId = 'm'): MemoryOrigin {
  return {
    attribution: 'user_statement',
    threadId: 't',
    messageId,
    runId: 'r',
    quote: '原话',
    contentHash: sha256Hex(''),
  }
}

/**
 * Narrows the type for the caller and fails where the memory is missing, not later at one of its
 * members.
 */
export function present(memory: Memory | undefined): Memory {
  if (!memory) throw new Error('No memory was formed')
  return memory
}

/**
 * A complete, successful task of which a test names only what matters to it. `fields` comes last
 * and replaces whole members, so giving `events` drops the usual one.
 */
export function finishedTask(fields: Partial<LessonInput> = {}): LessonInput {
  return {
    taskId: 'task',
    agentId: 'default',
    agentName: '墨萤',
    title: '订票',
    prompt: '订一张票',
    status: 'succeeded',
    result: '订好了',
    answers: [],
    events: [{ date: '2030-01-01T00:00:00.000Z', kind: 'step', title: '改日期后重新查询' }],
    updatedAt: '2030-01-01T00:00:00.000Z',
    ...fields,
  }
}

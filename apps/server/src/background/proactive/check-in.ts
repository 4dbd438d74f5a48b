/** Once a day an agent looks over what it knows of the user, and raises one thing or nothing. */
import { CHECK_IN_ROUTINE } from '@assistant/domain/tasks'
import { defaultAgentProfile } from '#chat/agents/profile.ts'
import type { Agents } from '#chat/agents/registry.ts'
import { BACKGROUND_WAITS_MS, type Complete } from '#chat/engine/model-loop/index.ts'
import { promptOf } from '#chat/engine/prompt.ts'
import type { ModelResolver } from '#chat/models/registry.ts'
import type { Todo } from '#chat/threads/types.ts'
import type { Store } from '#core/db/store.ts'
import { readSettingsDocument } from '#core/settings/documents.ts'
import { OPEN_STATUSES } from '#core/tasks.ts'
import { type Usage, usageRecorder } from '#core/usage/usage.ts'
import { head } from '#core/util/text.ts'
import { localDay, withLocalTimes } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { memorySection } from '../memory/section.ts'
import type { Memories } from '../memory/store.ts'
import { noteOnWait } from '../tasks/note-on-wait.ts'
import { agentOf, TASKS, type Task } from '../tasks/types.ts'

/**
 * Each service is narrowed to the one method used here, so a caller can pass a plain object, as
 * the test does for the models.
 */
interface CheckInServices {
  store: Pick<Store, 'query'>
  memories: Pick<Memories, 'retrieve'>
  models: Pick<ModelResolver, 'resolve'>
  agents: Pick<Agents, 'get'>
  usage: Pick<Usage, 'record'>
  complete: Complete
}

/**
 * Both hours are included, so the span runs from 8:00 to 21:59 local time.
 */
const FIRST_HOUR = 8
const LAST_HOUR = 21
const RECENT_MS = 24 * 60 * 60_000
const MAX_TASKS = 20
const MAX_RESULT_LENGTH = 1000
const MAX_THREADS = 30
const MAX_TODOS = 30
const TIMEOUT_MS = 120_000

/** A check-in is shown on its own day, while people are awake, unless the user has switched check-ins off. */
export async function checkInVisible(store: Pick<Store, 'query'>, owner: string, createdAt: string, now: Date) {
  // The clock is checked first, so outside the hours no settings are read. A check-in created at
  // 7:00 on the 10th is visible from 8:00 that day, and no longer at noon on the 11th.
  const hour = now.getHours()
  if (hour < FIRST_HOUR || hour > LAST_HOUR || localDay(new Date(createdAt)) !== localDay(now)) return false
  // Just an explicit false switches check-ins off; a missing document or field leaves them on.
  return (await readSettingsDocument(store, owner, 'proactive'))?.enabled !== false
}

/** What the agent wants to say today; empty for nothing. Fails when the model does, or with the signal's reason. */
export async function executeCheckIn(
  { store, memories, models, agents, usage, complete }: CheckInServices,
  owner: string,
  task: Pick<Task, 'id' | 'prompt' | 'agentId' | 'originThreadId' | 'createdAt'>,
  { signal }: { signal: AbortSignal },
  now = new Date(),
): Promise<string> {
  // Judged by the time of the run, not of the queueing: a task that starts too late in the day
  // ends empty without an error.
  if (!(await checkInVisible(store, owner, task.createdAt, now))) return ''
  const { id: taskId, originThreadId: threadId } = task
  const agentId = agentOf(task)
  // The three reads don't depend on each other, so they run side by side; if one fails, the
  // check-in fails.
  const [remembered, tasks, todos] = await Promise.all([
    memorySection(memories, owner, agentId, task.prompt),
    currentTasks(store, owner, agentId, now),
    openTodos(store, owner, agentId),
  ])
  if (!remembered && tasks.length === 0 && todos.length === 0) return ''

  const model = await models.resolve(owner, 'summary')
  const agent = (await agents.get(owner, agentId)) ?? defaultAgentProfile()
  // The reads above don't take the signal, so an abort during them surfaces here, before a model
  // call is begun.
  signal.throwIfAborted()
  // The task's id doubles as the run's id, which lets the recorded usage be traced back to this
  // check-in.
  const run = { owner, runId: taskId, agentId, threadId, taskId, profile: model.profile }
  const reply = await complete(model, {
    system: promptOf(agent, zhCN.checkIn.system, remembered),
    prompt: zhCN.checkIn.prompt(zhCN.chat.now(now), withLocalTimes({ tasks, todos })),
    timeoutMs: TIMEOUT_MS,
    retryWaitsMs: BACKGROUND_WAITS_MS,
    signal,
    purpose: 'check-in',
    onUsage: usageRecorder(usage, run, 'check-in usage'),
  })
  // The whole trimmed reply has to equal the silent word; one that merely contains it is passed on
  // as a message.
  return reply.trim() === zhCN.checkIn.silent ? '' : reply.trim()
}

/** The tasks still open, and those that ended within a day. */
async function currentTasks(store: Pick<Store, 'query'>, owner: string, agentId: string, now: Date) {
  // "is distinct from" keeps tasks without a routineId, for which a plain <> would yield null and
  // lose the row. The times are compared as text, which matches their order in time because
  // toISOString writes UTC at a fixed width and collation "C" compares bytes.
  const { rows } = await store.query<{ data: Task }>(
    `select data from records
     where owner = $1 and kind = '${TASKS}' and agent_id = $2 and data->>'routineId' is distinct from $3
       and (data->>'status' = any($5::text[]) or data->>'updatedAt' >= $4 collate "C")
     order by updated_at desc, id collate "C" limit ${MAX_TASKS}`,
    [owner, agentId, CHECK_IN_ROUTINE, new Date(now.getTime() - RECENT_MS).toISOString(), OPEN_STATUSES],
  )
  // Results and errors are cut to 1000 characters each, so that 20 long tasks can't flood the
  // prompt.
  return rows.map(({ data: { title, status, result, error, question, updatedAt, state } }) => ({
    title,
    status,
    result: result && head(result, MAX_RESULT_LENGTH),
    // Without it, what was given up for a good reason looks as if it were to be tried again.
    ...(status === 'failed' && error && { error: head(error, MAX_RESULT_LENGTH) }),
    question,
    ...noteOnWait({ status, state }),
    updatedAt,
  }))
}

async function openTodos(store: Pick<Store, 'query'>, owner: string, agentId: string): Promise<Todo[]> {
  const { rows } = await store.query<{ todos: Todo[] }>(
    `select todos from threads where owner = $1 and agent_id = $2 and not archived
     order by updated_at desc limit ${MAX_THREADS}`,
    [owner, agentId],
  )
  return rows.flatMap(({ todos }) => todos.filter(({ status }) => status !== 'completed')).slice(0, MAX_TODOS)
}

/** A result turn brings the outcome of background tasks into a thread. It ends when the user calls one of them off. */
import type { Store } from '#core/db/store.ts'
import type { EventBus } from '#core/events/bus.ts'
import { TASKS } from '#core/tasks.ts'
import { isRecord } from '#core/util/json.ts'
import { sentMessages } from '../engine/conversation/tools/send-message.ts'
import { textOf } from '../messages/content.ts'
import { type ChatMessage, returnedTasks } from '../messages/types.ts'
import type { SentMessage } from '../threads/types.ts'
import type { NewTurn } from './turn-records.ts'

export function isResultTurn({ taskIds }: Pick<NewTurn, 'taskIds'>): boolean {
  return taskIds !== undefined
}

export const isCalledOff = (status: unknown) => status === 'paused' || status === 'cancelled'

export async function hasCalledOffTask(store: Pick<Store, 'listByIds'>, owner: string, turn: NewTurn) {
  const tasks = await store.listByIds(owner, TASKS, turn.taskIds ?? [])
  return tasks.some(({ status }) => isCalledOff(status))
}

/** Calls `stop` when a task of the turn, or another one from its thread, is called off. Answers the way out. */
export function watchTasks(
  bus: Pick<EventBus, 'subscribe'>,
  owner: string,
  { taskIds, threadId, agentId }: Pick<NewTurn, 'taskIds' | 'threadId' | 'agentId'>,
  stop: (taskId: string) => void,
) {
  if (!taskIds) return () => {}
  return bus.subscribe(owner, ({ type, data }) => {
    if (type !== 'task.updated' || !isCalledOff(data.status)) return
    const fromThread = data.agentId === agentId && isRecord(data.patch) && data.patch.originThreadId === threadId
    // A task of the turn is another agent's when it was begun in a hand-off.
    if (taskIds.includes(data.id) || fromThread) stop(data.id)
  })
}

/** The messages as the user gets them, and the meta of the run. Any other turn's messages stay as they are. */
export function delivered(
  { taskIds, title = '', trigger }: NewTurn,
  messages: ChatMessage[],
  earlier: readonly ChatMessage[],
): { messages: ChatMessage[]; sent: SentMessage[]; meta?: object } {
  if (!taskIds) return { messages, sent: [] }
  const earlierIds = new Set(earlier.map(({ id }) => id))
  const returned = { taskIds, title, at: new Date().toISOString() }
  const told = trigger === 'resume' ? toldByLastTurn(earlier) : undefined
  const result = sentMessages(messages, earlierIds, returned, told)
  return {
    messages: result.messages,
    sent: result.sent.map(({ id, content }) => ({ messageId: id, text: textOf(content, '') })),
    meta: result.said ? { source: 'result', taskIds } : undefined,
  }
}

/** A forgetful model sends it again, word for word, when it goes on with a turn that was cut off. */
function toldByLastTurn(messages: readonly ChatMessage[]): ReadonlySet<unknown> {
  const begun = messages.findLastIndex(({ role }) => role === 'user')
  return new Set(messages.slice(begun + 1).flatMap((message) => (returnedTasks(message) ? [message.content] : [])))
}

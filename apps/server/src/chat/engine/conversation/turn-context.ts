/**
 * What changes from turn to turn: the time, the page, the classmates, memories, routines, what tasks ask, which were
 * stopped. It goes at the end of the provider's copy of the history, so that all before it stays the same and can be read
 * from the provider's cache.
 */
import type { Context } from '@ag-ui/core'
import { TASKS } from '#core/tasks.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { withText } from '../../messages/content.ts'
import type { ChatMessage } from '../../messages/types.ts'
import { orElse } from './or-else.ts'
import type { ConversationServices } from './services.ts'
import type { ToolTurn, Turn } from './turn.ts'

/** Fails only when the tasks can't be read: the model might then take up again what the user has stopped. */
export async function turnContext(
  { store, classmates, families }: Pick<ConversationServices, 'store' | 'classmates' | 'families'>,
  turn: ToolTurn,
  items: readonly Context[],
): Promise<string> {
  const { owner, threadId, agentId } = turn
  const [memory, routines, roster, stopped, questions] = await Promise.all([
    orElse('', 'memory section', () => families.memory.prompt(turn)),
    orElse('', 'routines section', () => families.routines.prompt(turn)),
    orElse('', 'classmate roster', () => classmates().roster(owner, { threadId, agentId })),
    stoppedTasks(store, turn),
    // With results, nobody has spoken who might have answered one.
    turn.tellsResults ? [] : orElse([], 'open questions', () => openQuestions(store, turn)),
  ])
  const page = items.map(({ description, value }) => `${description}:\n${value}`).join('\n')
  const now = zhCN.chat.now(new Date(), { heard: true }) + (turn.showsPictures ? zhCN.chat.picturesAreNoFiles : '')
  const context = zhCN.chat.turnContext(now, [memory, routines].filter(Boolean).join('\n\n'), page, roster)
  return [
    context,
    stopped.length > 0 && zhCN.tasks.controlledContext(JSON.stringify(stopped)),
    questions.length > 0 && zhCN.tasks.questionsContext(JSON.stringify(questions)),
  ]
    .filter(Boolean)
    .join('')
}

export function withTurnContext(messages: ChatMessage[], context: string, { runId }: Turn): ChatMessage[] {
  const last = messages.at(-1)
  return last?.role === 'user'
    ? messages.with(-1, { ...last, content: withText(last.content, context, 'after') })
    : [...messages, { id: `context-${runId}`, role: 'user', content: context }]
}

/** What this agent's background work asks. The user may have read it in a notice only, and answer it here. */
async function openQuestions(store: ConversationServices['store'], { owner, agentId }: Turn) {
  const { rows } = await store.query<{ task: string; question: string }>(
    `select data->>'title' task, data->>'question' question from records
     where owner = $1 and kind = '${TASKS}' and agent_id = $2 and data->>'status' = 'waiting_input'
       and data->'state'->>'connectionCardId' is null
     order by updated_at desc, id collate "C" limit 5`,
    [owner, agentId],
  )
  return rows
}

/** The tasks that this agent began in this thread and that the user has paused or cancelled. */
async function stoppedTasks(store: ConversationServices['store'], { owner, agentId, threadId }: Turn) {
  const { rows } = await store.query<{ id: string; title: string; status: string }>(
    `select id, data->>'title' title, data->>'status' status from records
     where owner = $1 and kind = '${TASKS}' and agent_id = $2 and data->>'originThreadId' = $3
       and data->>'status' in ('paused', 'cancelled')
     order by updated_at desc, id collate "C"`,
    [owner, agentId, threadId],
  )
  return rows
}

/** Pages know nothing of hidden threads: what happens in one is shown in the thread that handed the work on. */
import type { Store } from '#core/db/store.ts'
import type { BusEvent, BusEventType } from '#core/events/bus.ts'
import { isRecord, parseJson } from '#core/util/json.ts'
import { withNewestPictures } from '../../history/pictures.ts'
import { type ChatMessage, classmateStep } from '../../messages/types.ts'
import type { Threads } from '../../threads/store.ts'
import type { ThreadRow } from '../../threads/types.ts'
import type { PgliteAgentRunner } from '../../turns/runner.ts'
import type { Agents } from '../registry.ts'
import { nameOf } from './names.ts'
import { CLASSMATE_RUNS, type ClassmateRun, isOfRun } from './types.ts'

export interface DisplayServices {
  store: Pick<Store, 'listByIds'>
  threads: Pick<Threads, 'messages' | 'getThread'>
  runner: Pick<PgliteAgentRunner, 'liveMessages'>
  agents: Pick<Agents, 'get'>
}

/** A page would take these for the parent thread's own. */
const UNTOLD: readonly BusEventType[] = ['run.started', 'run.finished', 'todos.updated', 'proactive.message']

/** An event of the hand-off's hidden thread as pages get it, if they do. */
export function toldToParent(event: BusEvent, { parentThreadId, parentAgentId }: ClassmateRun): BusEvent | undefined {
  if (UNTOLD.includes(event.type)) return undefined
  return { ...event, data: { ...event.data, threadId: parentThreadId, agentId: parentAgentId } }
}

/** The thread's messages, with the steps of each of its hand-offs behind the receipt for it. */
export async function withSteps(
  services: DisplayServices,
  owner: string,
  threadId: string,
  messages: ChatMessage[],
): Promise<ChatMessage[]> {
  const named = messages.map(runNamedBy)
  const ids = named.filter((id) => id !== undefined)
  if (ids.length === 0) return messages

  const runs = await services.store.listByIds(owner, CLASSMATE_RUNS, ids)
  const agentIds = [...new Set(runs.map(({ agentId }) => agentId))]
  const names = new Map(
    await Promise.all(agentIds.map(async (id) => [id, await nameOf(services.agents, owner, id)] as const)),
  )
  const stepsAfter = new Map<number, ChatMessage[]>()
  for (const run of runs) {
    if (run.parentThreadId !== threadId) continue
    const receipt = named.indexOf(run.id)
    const name = names.get(run.agentId) ?? run.agentId
    stepsAfter.set(receipt, await stepsOf(services, owner, run, { name, at: messages[receipt]?.metadata?.at }))
  }
  return messages.flatMap((message, index) => [message, ...(stepsAfter.get(index) ?? [])])
}

function runNamedBy({ role, content }: ChatMessage): string | undefined {
  // The search spares parsing every page and picture of a long history.
  if (role !== 'tool' || typeof content !== 'string' || !content.includes('"runId"')) return undefined
  const receipt = parseJson(content)
  return isRecord(receipt) && receipt.sent === true && typeof receipt.runId === 'string' ? receipt.runId : undefined
}

/** How the steps of a hand-off are marked: with its receiver, and the time of its receipt. */
interface StepMark {
  name: string
  at: string | undefined
}

/**
 * Those of hand-offs that have ended: a thread may have made hundreds, and is shown after every answer. They are kept
 * with the row of their hidden thread, since whatever changes what that thread says, a scrub too, makes a new row.
 */
const endedSteps = new WeakMap<ThreadRow, Map<string, ChatMessage[]>>()

async function stepsOf(services: DisplayServices, owner: string, run: ClassmateRun, mark: StepMark) {
  const row = services.threads.getThread(owner, run.threadId)
  if (!row || run.status === 'running') return readSteps(services, owner, run, mark)
  const known = endedSteps.get(row) ?? new Map<string, ChatMessage[]>()
  endedSteps.set(row, known)
  const key = JSON.stringify([run.id, mark])
  const steps = known.get(key) ?? withNewestPictures(await readSteps(services, owner, run, mark))
  known.set(key, steps)
  return steps
}

async function readSteps(
  { runner, threads }: DisplayServices,
  owner: string,
  run: ClassmateRun,
  { name, at }: StepMark,
): Promise<ChatMessage[]> {
  const { id: runId, threadId, agentId, status } = run
  const mark = { runId, agentId, name }
  const inThread = runner.liveMessages(owner, threadId) ?? (await threads.messages(owner, threadId))
  const hidden = inThread.filter((message) => isOfRun(run, message))
  // The receipt's time keeps them beside it when a page orders messages by time.
  const timed = (step: ChatMessage) => (at ? { ...step, metadata: { ...step.metadata, at } } : step)

  const steps = answeredCalls(hidden, `${runId}:`).map((step) => classmateStep(timed(step), mark))
  if (status === 'running') return steps
  const end = timed({ id: `classmate-end:${runId}`, role: 'assistant', content: '' })
  return [...steps, classmateStep(end, { ...mark, status })]
}

/** Each call that has its result, alone in a message and followed by it, under ids that the parent thread can't have. */
function answeredCalls(messages: readonly ChatMessage[], prefix: string): ChatMessage[] {
  return messages.flatMap(({ id, toolCalls = [] }, place) =>
    toolCalls.flatMap((call): ChatMessage[] => {
      // The next one: some providers use the same call ids in every answer.
      const result = messages.find((message, index) => index > place && message.toolCallId === call.id)
      if (!result) return []
      const toolCallId = prefix + call.id
      return [
        { id: `${prefix}${id}:${call.id}`, role: 'assistant', content: '', toolCalls: [{ ...call, id: toolCallId }] },
        { ...result, id: prefix + result.id, toolCallId },
      ]
    }),
  )
}

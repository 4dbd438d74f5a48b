/** How a tool asks for the user's consent, without knowing whether it runs in a chat or in a background task. */
import { AsyncLocalStorage } from 'node:async_hooks'
import type { ProposalInput } from '@assistant/domain/proposals'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { EventBus } from '#core/events/bus.ts'
import { TASKS } from '#core/tasks.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ActionService } from '../actions/service.ts'
import { ACTIONS, type ActionRecord, actionSettled, type ChatOrigin, surelyUndone } from '../actions/types.ts'

/** Files a proposal and answers with its action. The same key always means the same action. */
export type Confirm = (proposal: ProposalInput, key: string) => Promise<ActionRecord>

interface WaitServices {
  actions: Pick<ActionService, 'propose' | 'decide' | 'withdraw' | 'expireIfDue'>
  store: Pick<Store, 'get' | 'compareAndSwap'>
  events: Pick<EventBus, 'subscribe'>
}

export interface ConfirmServices extends WaitServices {
  /** Notifies the user, once for each key. */
  notify(owner: string, notice: { title: string; body: string; key: string; agentId: string }): Promise<unknown>
}

interface ChatConfirmContext {
  agentId: string
  chat: ChatOrigin
  /** The thread holds a hand-off. */
  sent?: boolean
}

interface TaskConfirmContext {
  /** Proposes the action for the task and records it there. */
  prepare(proposal: ProposalInput, key: string): Promise<ActionRecord>
  /** The task stops acting until this action is decided. */
  waiting(actionId: string): void | Promise<void>
}

/** While a tool runs for Codex, this holds who is told of each action that the tool proposes. */
export const nativeToolCall = new AsyncLocalStorage<(action: ActionRecord) => void>()

/**
 * The confirm operation of one chat turn. It answers at once, mostly with an action that awaits review.
 * Only a turn that gives its `signal` (a Codex model) waits for the outcome.
 */
export function confirmAction(
  services: ConfirmServices,
  owner: string,
  context: ChatConfirmContext,
  signal?: AbortSignal,
): Confirm {
  return async (proposal, key) => {
    const action = await currentCard(services, owner, proposal, key, context)
    if (action.status === 'awaiting_review') {
      const notice = {
        title: zhCN.tasks.readyForReview,
        body: action.summary.what,
        key: `review:${action.id}`,
        agentId: context.agentId,
      }
      await services.notify(owner, notice)
    }
    const codexWaitsItself = proposal.kind === 'computer.command' && proposal.data.nativeItemId
    if (!signal || codexWaitsItself) return action
    nativeToolCall.getStore()?.(action)
    return waitForAction(services, owner, action, signal)
  }
}

/**
 * The action of that key. One that surely hasn't happened is followed by another, whose key is its id. After an expiry
 * not within one turn, nor in a hand-off, which goes on at each: there cards would follow one another with nobody to
 * see them.
 */
async function currentCard(
  services: WaitServices,
  owner: string,
  proposal: ProposalInput,
  key: string,
  context: ChatConfirmContext,
): Promise<ActionRecord> {
  const { agentId, chat, sent } = context
  const known = await services.actions.propose(owner, proposal, { key, agentId, chat })
  if (known.status !== 'failed' && (sent || known.chat?.runId === chat.runId)) return known
  const action = await services.actions.expireIfDue(owner, known.id)
  if (!surelyUndone(action) || action.declined) return action
  await markContinued(services.store, owner, action)
  return currentCard(services, owner, proposal, action.id, context)
}

/** The confirm operation of one run of a task. It never waits: the run ends, and a later one finds the outcome. */
export function confirmForTask(task: TaskConfirmContext): Confirm {
  return async (proposal, key) => {
    const action = await task.prepare(proposal, sha256Hex(key))
    nativeToolCall.getStore()?.(action)
    if (action.status !== 'succeeded') await task.waiting(action.id)
    return action
  }
}

/**
 * Answers once the action has an outcome, at the latest when its review expires. The waiting turn receives that
 * outcome, so the chat is marked as continued. When `signal` aborts first, the card is taken back and the wait fails
 * with the signal's reason; an action that is already running goes on, and continues its chat as usual.
 */
export async function waitForAction(
  services: WaitServices,
  owner: string,
  { id }: Pick<ActionRecord, 'id'>,
  signal?: AbortSignal,
): Promise<ActionRecord> {
  const settled = await outcomeOf(services, owner, id, signal)
  if (settled) return markContinued(services.store, owner, settled)
  await abandon(services, owner, id)
  throw signal?.reason
}

/** Timers stand still while the computer sleeps, so a long one would miss the expiry. */
const LONGEST_PAUSE_MS = 60_000

/** Reads the action until it has settled, woken by its events and by its expiry. `undefined` once aborted. */
async function outcomeOf({ actions, events }: WaitServices, owner: string, id: string, signal?: AbortSignal) {
  let pause = Promise.withResolvers<void>()
  const wake = () => pause.resolve()
  const unsubscribe = events.subscribe(owner, ({ type, data }) => {
    if (type === 'action.updated' && data.id === id) wake()
  })
  signal?.addEventListener('abort', wake)
  try {
    while (!signal?.aborted) {
      // Renewed before the read: a change during the read must end the pause that follows it.
      pause = Promise.withResolvers()
      const action = await actions.expireIfDue(owner, id)
      if (actionSettled(action) && !signal?.aborted) return action

      const untilExpiry = action.status === 'awaiting_review' ? Date.parse(action.expiresAt) - Date.now() : Infinity
      const timer = setTimeout(wake, Math.max(1, Math.min(untilExpiry, LONGEST_PAUSE_MS)))
      await pause.promise
      clearTimeout(timer)
    }
    return undefined
  } finally {
    unsubscribe()
    signal?.removeEventListener('abort', wake)
  }
}

async function markContinued(store: WaitServices['store'], owner: string, action: ActionRecord) {
  if (!action.chat || action.chat.continuedAt) return action
  const chat = { ...action.chat, continuedAt: new Date().toISOString() }
  await store.compareAndSwap(owner, ACTIONS, action.id, { chat: action.chat }, { chat })
  return { ...action, chat }
}

/** Leaves no card behind that nobody waits for. A task that is only paused keeps its card. */
async function abandon({ actions, store }: WaitServices, owner: string, id: string): Promise<void> {
  const action = await store.get(owner, ACTIONS, id)
  if (action?.status !== 'awaiting_review') return
  const { chat, taskId, hash } = action
  if (taskId && (await store.get(owner, TASKS, taskId))?.status !== 'cancelled') return
  try {
    await (chat && !taskId ? actions.withdraw(owner, id, chat.threadId) : actions.decide(owner, id, hash, 'deny'))
  } catch (error) {
    // Refused because it was approved, expired or deleted just now: there is no card left either way.
    if (!(error instanceof AppError)) throw error
  }
}

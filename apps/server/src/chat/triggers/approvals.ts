/**
 * A turn doesn't wait for the user's decision. Once an action that a chat proposed has its outcome and the thread is
 * free, the chat is run again, so that the agent sees the outcome and carries on.
 *
 * The store says what is owed: a settled action whose `chat.continuedAt` is unset. It is set only when a turn that
 * carries the action would survive a crash, so a kill at any point neither loses a continuation nor repeats one.
 */

import { jsonb, type Owned, type Store } from '#core/db/store.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { ACTIONS, type ActionChat, type ActionRecord, actionSettled } from '../actions/types.ts'
import type { Agents } from '../agents/registry.ts'
import type { Threads } from '../threads/store.ts'
import { type SettledTurn, type ThreadRow, TURNS } from '../threads/types.ts'
import type { PgliteAgentRunner } from '../turns/runner.ts'
import { CUT_OFF_STATUSES } from '../turns/turn-state.ts'
import { type Continuation, Continuations, type ContinuationsOptions } from './continuations.ts'

type ChatAction = ActionRecord & { chat: ActionChat }

/**
 * Runs the turn that continues these actions of one thread, and resolves when it has ended. It awaits `markContinued`
 * before the agent runs, or before it gives up with a message of its own. It raises `ThreadBusyError` or
 * `ThreadNotFoundError` when the thread was taken or deleted under its hands.
 */
export type ApprovalResume = (
  owner: string,
  actions: readonly ChatAction[],
  markContinued: () => Promise<void>,
) => Promise<void>

interface ChatApprovalsOptions {
  store: Pick<Store, 'query' | 'listByIds' | 'scanByStatus'>
  threads: Pick<Threads, 'getThread' | 'ensureThread'>
  runner: ContinuationsOptions['runner'] & Pick<PgliteAgentRunner, 'appendAssistantMessage' | 'deleteThread'>
  agents: Pick<Agents, 'get'>
  resume: ApprovalResume
}

/** A thread that is owed the outcome of some actions. */
interface PendingChat {
  owner: string
  threadId: string
  actionIds: Set<string>
  /** Its continuation has failed, and nothing has happened since that gives reason to try again. */
  failed: boolean
}

export class ChatApprovals {
  readonly #options: ChatApprovalsOptions
  readonly #turns: Continuations
  readonly #pending = new Map<string, PendingChat>()
  #unsubscribe: (() => void) | undefined
  #loaded = false

  constructor(options: ChatApprovalsOptions) {
    this.#options = options
    const { runner } = options
    this.#turns = new Continuations({ runner, due: () => this.#owed(), phase: 'approval continuation' })
  }

  /** After the runner's `recover`. Until then settled actions are only remembered. */
  start(): void {
    this.#unsubscribe ??= this.#options.runner.onSettled((turn) => this.#settled(turn))
    this.#turns.start()
    this.#retryAll()
  }

  stop(): Promise<void> {
    this.#unsubscribe?.()
    this.#unsubscribe = undefined
    return this.#turns.stop()
  }

  /** For every action that has settled. Never throws. */
  notify(owner: string, action: ActionRecord): void {
    this.#remember(owner, action)
    this.#retryAll()
  }

  /** Begins to continue the chats that can be continued now. */
  flush(): Promise<void> {
    return this.#turns.flush()
  }

  #retryAll(): void {
    for (const chat of this.#pending.values()) chat.failed = false
    this.#turns.kick()
  }

  #settled({ owner, threadId, trigger }: SettledTurn): void {
    const chat = this.#pending.get(keyOf(owner, threadId))
    // A failing continuation brings these two about itself: taking them as a reason to try again would never end.
    if (!chat || trigger === 'approval' || trigger === 'owed') return
    chat.failed = false
    this.#turns.kick()
  }

  async #owed(): Promise<Continuation[]> {
    if (!this.#loaded) await this.#load()
    const open = [...this.#pending.values()].filter(({ failed }) => !failed)
    return open.map((chat) => ({
      thread: { owner: chat.owner, id: chat.threadId },
      run: (begun) => this.#continue(chat, begun),
      failed: () => {
        chat.failed = true
      },
    }))
  }

  /** Finds what earlier processes left owed. */
  async #load(): Promise<void> {
    const { store } = this.#options
    const { rows } = await store.query<Owned<ActionRecord>>(
      `select owner, data as value from records where kind = $1 and ${NOT_CONTINUED} order by updated_at`,
      [ACTIONS],
    )
    for (const { owner, value } of rows) this.#remember(owner, value)
    // A continuation that was cut off just before its mark is resumed like any other turn, and needs no second one.
    for (const { owner, value } of await store.scanByStatus(TURNS, CUT_OFF_STATUSES)) {
      if (value.approvalIds) await this.#mark(owner, value.approvalIds)
    }
    this.#loaded = true
  }

  /** Calls `begun` once its actions are marked: nothing that settles from then on can be among them. */
  async #continue(chat: PendingChat, begun: () => void): Promise<void> {
    const { threads, resume } = this.#options
    const actions = await this.#stillOwed(chat)
    const [first] = actions
    if (!first) return
    const agentId = first.agentId ?? DEFAULT_AGENT
    const thread = threads.getThread(chat.owner, chat.threadId)
    const usable = thread && !thread.archived && thread.agentId === agentId
    const homeless = usable ? actions.filter((action) => isFromEarlierThread(action, thread)) : actions
    if (homeless.length > 0) {
      await this.#giveUp(chat, idsOf(homeless), agentId, begun)
      // The thread's own actions are next.
      return this.#turns.kick()
    }

    const ids = idsOf(actions)
    await resume(chat.owner, actions, async () => {
      const marked = await this.#mark(chat.owner, ids)
      this.#forget(chat, ids)
      begun()
      if (!marked) throw new Error('These approvals have been continued already')
    })
  }

  /** The chat's actions as they stand now, in the order in which they settled. */
  async #stillOwed(chat: PendingChat): Promise<ChatAction[]> {
    const ids = [...chat.actionIds]
    const owed = (await this.#options.store.listByIds(chat.owner, ACTIONS, ids)).filter(eligible)
    const others = ids.filter((id) => !owed.some((action) => action.id === id))
    this.#forget(chat, others)
    return owed.sort((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id))
  }

  /** Tells the user where they would have expected the answer, unless that thread is another agent's. */
  async #giveUp(chat: PendingChat, ids: string[], agentId: string, begun: () => void): Promise<void> {
    const { threads, runner, agents } = this.#options
    const { owner, threadId } = chat
    const marked = await this.#mark(owner, ids, { continuationStatus: 'failed' })
    this.#forget(chat, ids)
    begun()
    if (!marked || !(await agents.get(owner, agentId))) return
    if (!threads.getThread(owner, threadId)) {
      await threads.ensureThread({ id: threadId, owner, agentId })
      // The agent's deletion may have passed by just before the thread was there.
      if (!(await agents.get(owner, agentId))) await runner.deleteThread(owner, threadId)
    }
    if (threads.getThread(owner, threadId)?.agentId === agentId) await sayUnavailable(runner, owner, threadId)
  }

  /** One statement for all, so that a kill can't split a group. `false`: none of them was owed any more. */
  async #mark(owner: string, ids: string[], patch: Pick<ActionRecord, 'continuationStatus'> = {}): Promise<boolean> {
    const { rows } = await this.#options.store.query(
      `update records set data = jsonb_set(data, '{chat,continuedAt}', $4::jsonb) || $5::jsonb, updated_at = now()
       where owner = $1 and kind = $2 and id = any($3::text[]) and ${NOT_CONTINUED} returning id`,
      [owner, ACTIONS, ids, jsonb(new Date()), jsonb(patch)],
    )
    return rows.length > 0
  }

  #remember(owner: string, action: ActionRecord): void {
    if (!eligible(action)) return
    const { threadId } = action.chat
    const key = keyOf(owner, threadId)
    const chat = this.#pending.get(key) ?? { owner, threadId, actionIds: new Set(), failed: false }
    chat.actionIds.add(action.id)
    this.#pending.set(key, chat)
  }

  #forget({ owner, threadId, actionIds }: PendingChat, ids: readonly string[]): void {
    for (const id of ids) actionIds.delete(id)
    if (actionIds.size === 0) this.#pending.delete(keyOf(owner, threadId))
  }
}

/** Says in the thread that its approvals won't be continued. */
export async function sayUnavailable(
  runner: Pick<PgliteAgentRunner, 'appendAssistantMessage'>,
  owner: string,
  threadId: string,
): Promise<void> {
  const text = zhCN.threads.continuationUnavailable
  await runner.appendAssistantMessage(owner, threadId, text, { kind: 'error', category: 'unknown' })
}

const NOT_CONTINUED = `jsonb_typeof(data->'chat') = 'object' and data->'chat'->>'continuedAt' is null`

/** A task is woken by its own worker. */
function eligible(action: ActionRecord): action is ChatAction {
  return Boolean(action.chat) && !action.chat?.continuedAt && !action.taskId && actionSettled(action)
}

/**
 * Whether the thread was deleted since the action was proposed, and came back without its conversation. One that is
 * dated in the future was made by a clock that was ahead.
 */
function isFromEarlierThread(action: ActionRecord, { createdAt }: ThreadRow): boolean {
  return Date.parse(action.createdAt) < Date.parse(createdAt) && Date.parse(createdAt) <= Date.now()
}

function idsOf(actions: readonly ActionRecord[]): string[] {
  return actions.map(({ id }) => id)
}

function keyOf(owner: string, threadId: string): string {
  return JSON.stringify([owner, threadId])
}

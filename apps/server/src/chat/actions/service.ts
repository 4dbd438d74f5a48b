/**
 * The life of every action: proposal, decision, execution, outcome.
 *
 * Each change of status is one conditional write. Whoever wins it acts; whoever loses answers with the record as it
 * then stands. So a repeated click is harmless and nothing runs twice.
 */
import { randomUUID } from 'node:crypto'
import { homedir } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { googleProposal, type Proposal, type ProposalInput, proposalSchema } from '@assistant/domain/proposals'
import type { Store } from '#core/db/store.ts'
import { AppError, NotNowError } from '#core/errors.ts'
import type { EventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { TASKS } from '#core/tasks.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { isRecord } from '#core/util/json.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { actionTitle, approvalCard, type RemoveTargets } from './card.ts'
import { findEqual, isOfOtherText } from './equal.ts'
import {
  ACTIONS,
  ACTIVITY,
  type ActionChat,
  type ActionRecord,
  type ActivityRecord,
  actionExpired,
  type ChatOrigin,
  surelyUndone,
} from './types.ts'

export interface ActionServiceOptions {
  /**
   * Carries out an approved action and answers with its result. A failure after which it may have happened all the
   * same carries `outcomeUnknown: true` or the code "outcome_unknown". A `NotNowError` is no outcome.
   */
  execute(owner: string, proposal: Proposal, connectionId?: string, targetVersion?: string): Promise<string>
  /** Gets "action.updated" with the whole record, before each activity record is written. */
  events: Pick<EventBus, 'publish'>
  /** Awaited after every denial, withdrawal, stored expiry and outcome of `execute`. */
  settled(owner: string, action: ActionRecord): void | Promise<void>
  workspace: ActionWorkspace
  removeTargets: RemoveTargets
  now?(): number
}

/** What mail and calendar actions need of the Google workspace. */
export interface ActionWorkspace {
  connected(owner: string): Promise<boolean>
  connection(owner: string): Promise<GoogleConnection | undefined>
  /** Checks and completes a proposal before it is stored. */
  prepare(owner: string, proposal: Proposal, connectionId: string): Promise<PreparedProposal>
}

export interface GoogleConnection {
  id: string
  account: string
}

export interface PreparedProposal extends Pick<ActionRecord, 'target' | 'targetVersion'> {
  input: ProposalInput
}

export interface ActionOrigin {
  /** The same key means the same action, whatever has become of it, unless a page's text tells two orders apart. */
  key?: string
  taskId?: string
  agentId?: string
  chat?: ChatOrigin
}

type Change = Partial<Pick<ActionRecord, 'status' | 'result' | 'error' | 'chat' | 'declined' | 'repeats'>>

const REVIEW_TIME_MS = 30 * 60_000
/** Between the tries to store an outcome. Each is twice the one before: a minute in all. */
const FIRST_PAUSE_MS = 250
const LAST_PAUSE_MS = 32_000
const WITHDRAWN = '这项审批已撤回，不会执行。'
const REPLACED = '这项审批已换成后面的新卡片，这一张不会执行。'
const TOO_LATE_TO_WITHDRAW = '这项操作已经开始执行，不能撤回审批。'

export class ActionService {
  readonly #store: Store
  readonly #options: ActionServiceOptions
  readonly #now: () => number

  constructor(store: Store, options: ActionServiceOptions) {
    this.#store = store
    this.#options = options
    this.#now = options.now ?? (() => Date.now())
  }

  /**
   * Stores the proposal for the user's review. Where its chat is still owed the outcome of an equal one, that is
   * answered instead, or withdrawn: a user who types "yes" in place of a click must not get a second card.
   */
  async propose(owner: string, proposal: ProposalInput, origin: ActionOrigin = {}): Promise<ActionRecord> {
    const { action, created } = await this.#create(owner, proposal, origin)
    if (created) await this.#record(owner, action, zhCN.server.readyForReview)
    return action
  }

  /**
   * Runs an action that needs no review, and leaves the same record as a reviewed one. Called again after a mail or
   * an event that has surely failed, it tries anew: the network may be back. `isRepeated` says that an earlier call has
   * run it, or is just doing so.
   */
  async perform(
    owner: string,
    proposal: ProposalInput,
    origin: Omit<ActionOrigin, 'chat'> = {},
  ): Promise<ActionRecord & { isRepeated?: true }> {
    const { action } = await this.#create(owner, proposal, { ...origin, direct: true })
    const { key } = origin
    if (key && surelyUndone(action)) return this.perform(owner, proposal, { ...origin, key: `${key}:${action.id}` })
    if (action.status !== 'awaiting_review') return { ...action, isRepeated: true }
    const claimed = await this.#store.claim<ActionRecord>(owner, action.id, 'executing', this.#isoNow())
    return claimed ? this.#run(owner, claimed) : { ...(await this.#reload(owner, action.id)), isRepeated: true }
  }

  /**
   * Takes the user's decision. An approval answers once the action has run; a failed run is in the record. One that
   * can't begin just now fails with 409, and the action awaits review again. So does a decision that comes too late,
   * which leaves the action expired; a denial is noted on it.
   */
  async decide(owner: string, id: string, hash: string, decision: 'approve' | 'deny'): Promise<ActionRecord> {
    const action = await this.#require(owner, id)
    if (hash !== action.hash) throw new AppError(zhCN.server.proposalChanged, 409)
    if (action.status !== 'awaiting_review') return action
    if (decision === 'approve' && !(await this.#taskAllows(owner, action))) {
      throw new AppError(zhCN.server.resumeTaskFirst, 409)
    }
    if (actionExpired(action, this.#now())) {
      if (await this.#expire(owner, action, decision)) throw new AppError(zhCN.server.reviewExpired, 409)
      return this.#require(owner, id)
    }
    return decision === 'approve' ? this.#approve(owner, action) : this.#deny(owner, action)
  }

  /** Takes back what a chat has proposed. The chat knows, so it isn't continued for it. */
  async withdraw(owner: string, id: string, threadId: string, message = WITHDRAWN): Promise<ActionRecord> {
    const action = await this.#require(owner, id)
    const { status, chat, taskId } = action
    if (chat?.threadId !== threadId || taskId) {
      const isOpen = status === 'awaiting_review' && !actionExpired(action, this.#now())
      throw new AppError(isOpen ? zhCN.server.actionElsewhere : zhCN.server.actionNotFound, 404)
    }
    if (status === 'executing') throw new AppError(TOO_LATE_TO_WITHDRAW, 409)
    if (status !== 'awaiting_review') return action
    return (await this.#takeBack(owner, id, chat, message)) ?? this.withdraw(owner, id, threadId, message)
  }

  /** The action as it stands. An expiry that is due is stored first, so no decision under way can still overturn it. */
  async expireIfDue(owner: string, id: string): Promise<ActionRecord> {
    const action = await this.#require(owner, id)
    if (!actionExpired(action, this.#now())) return action
    return (await this.#expire(owner, action)) ?? this.#require(owner, id)
  }

  /** The actions that a thread's turns proposed, newest change first. An expiry is shown, not stored. */
  async chatActions(owner: string, threadId: string): Promise<ActionRecord[]> {
    const { rows } = await this.#store.query<{ data: ActionRecord }>(
      `select data from records
       where owner = $1 and kind = '${ACTIONS}' and data->'chat'->>'threadId' = $2 and data->>'taskId' is null
       order by updated_at desc, id collate "C"`,
      [owner, threadId],
    )
    return rows.map(({ data }) => (actionExpired(data, this.#now()) ? { ...data, status: 'expired' } : data))
  }

  /** Completes a command that Codex ran and reported only after it was given up as "outcome_unknown". */
  async recordNativeResult(
    owner: string,
    id: string,
    nativeItemId: string,
    { result = '', error = '' }: Pick<ActionRecord, 'result' | 'error'>,
  ): Promise<void> {
    const unknown = { kind: 'computer.command', status: 'outcome_unknown', data: { nativeItemId } }
    const completed = await this.#swap(owner, id, unknown, { status: error ? 'failed' : 'succeeded', result, error })
    if (completed) await this.#record(owner, completed, outcomeText(completed))
  }

  async #create(
    owner: string,
    proposal: ProposalInput,
    origin: ActionOrigin & Pick<ActionRecord, 'direct'>,
  ): Promise<{ action: ActionRecord; created: boolean }> {
    const { key, taskId, agentId, chat, direct } = origin
    const id = key ? sha256Hex(key) : randomUUID()
    const known = key ? await this.#store.get(owner, ACTIONS, id) : undefined
    const parsed = proposalSchema.parse(proposal)
    if (known && isOfOtherText(known, this.#store.cleanRecord(owner, parsed))) {
      return this.#create(owner, proposal, { ...origin, key: known.id })
    }
    if (known) return { action: known, created: false }

    const { input, connection, target, targetVersion } = await this.#prepare(owner, parsed)
    const open = key && chat && (await this.#openEqual(owner, input, chat, id))
    if (open) return { action: open, created: false }
    const account = connection?.account
    const now = this.#now()
    const action = await this.#store.insertIfAbsent(owner, ACTIONS, {
      ...input,
      id,
      taskId,
      agentId,
      chat: chat && { ...chat, continuedAt: null },
      direct,
      title: actionTitle(input),
      summary: approvalCard(input, { account, home: homedir(), removeTargets: this.#options.removeTargets }),
      account,
      connectionId: connection?.id,
      target,
      targetVersion,
      status: 'awaiting_review',
      hash: sha256Hex(JSON.stringify({ input, connection, target, targetVersion })),
      createdAt: new Date(now).toISOString(),
      expiresAt: new Date(now + REVIEW_TIME_MS).toISOString(),
    })
    return action ? { action, created: true } : { action: await this.#reload(owner, id), created: false }
  }

  /**
   * `id` means the equal action too from then on, since the turn that hears its outcome may repeat the call. Only an
   * undecided step on the desktop gives way to the new one: in that run's tab the button may stand below what the user
   * has just had changed.
   */
  async #openEqual(owner: string, proposal: Proposal, chat: ChatOrigin, id: string): Promise<ActionRecord | undefined> {
    const equal = await findEqual(this.#store, owner, { id, proposal, chat })
    if (!equal || equal.repeats?.includes(id)) return equal
    const isOpenStep = equal.kind === 'computer.desktop' && equal.status === 'awaiting_review'
    if (isOpenStep && equal.chat && (await this.#takeBack(owner, equal.id, equal.chat, REPLACED))) return undefined
    return this.#swap(owner, equal.id, {}, { repeats: [...(equal.repeats ?? []), id] })
  }

  async #prepare(
    owner: string,
    proposal: Proposal,
  ): Promise<PreparedProposal & { input: Proposal; connection?: GoogleConnection }> {
    if (!googleProposal(proposal.kind)) return { input: proposal }
    const { workspace } = this.#options
    const connection = await workspace.connection(owner)
    if (!connection) throw new AppError(zhCN.server.connectGoogleFirst, 409)
    const prepared = await workspace.prepare(owner, proposal, connection.id)
    return { ...prepared, input: proposalSchema.parse(prepared.input), connection }
  }

  /** `undefined`: it awaits no review any more. */
  async #takeBack(owner: string, id: string, chat: ActionChat, error: string): Promise<ActionRecord | undefined> {
    const change: Change = { status: 'cancelled', error, chat: { ...chat, continuedAt: this.#isoNow() } }
    const withdrawn = await this.#swap(owner, id, { status: 'awaiting_review' }, change)
    return withdrawn && this.#settle(owner, withdrawn, error)
  }

  async #deny(owner: string, { id }: ActionRecord): Promise<ActionRecord> {
    const denied = await this.#store.claim<ActionRecord>(owner, id, 'denied', this.#isoNow())
    return denied ? this.#settle(owner, denied, zhCN.server.declined) : this.#require(owner, id)
  }

  async #approve(owner: string, action: ActionRecord): Promise<ActionRecord> {
    if (googleProposal(action.kind)) await this.#checkConnection(owner, action)
    const claimed = await this.#store.claim<ActionRecord>(owner, action.id, 'executing', this.#isoNow())
    if (!claimed) return this.#require(owner, action.id)
    await this.#record(owner, claimed, zhCN.server.approved)
    if (await this.#taskAllows(owner, claimed)) return this.#run(owner, claimed)

    // The task was paused or cancelled since the claim.
    return this.#backToReview(owner, action, new AppError(zhCN.server.resumeTaskFirst, 409))
  }

  /** For a claimed action that hasn't begun. The pages have already been told "executing". */
  async #backToReview(owner: string, { id }: ActionRecord, refusal: AppError): Promise<never> {
    const released = await this.#swap(owner, id, { status: 'executing' }, { status: 'awaiting_review' })
    if (released) this.#announce(owner, released)
    throw refusal
  }

  /** What was shown for one Google account must not go out through another. */
  async #checkConnection(owner: string, action: ActionRecord): Promise<void> {
    const { workspace } = this.#options
    if (!(await workspace.connected(owner))) throw new AppError(zhCN.server.googleDisconnectedApprove, 409)
    const current = await workspace.connection(owner)
    if (!current || current.id !== action.connectionId || current.account !== action.account) {
      throw new AppError(zhCN.server.googleAccountChangedApprove, 409)
    }
  }

  async #taskAllows(owner: string, { taskId }: ActionRecord): Promise<boolean> {
    if (!taskId) return true
    const task = await this.#store.get(owner, TASKS, taskId)
    return task?.status === 'running' || task?.status === 'waiting_approval'
  }

  /** To be called only by whoever has claimed the action. */
  async #run(owner: string, action: ActionRecord): Promise<ActionRecord> {
    const outcome = await this.#execute(owner, action)
    const finished = await this.#storeOutcome(owner, action.id, outcome)
    // Without a record its agent was deleted meanwhile, and nothing of that agent may come back.
    return finished ? this.#settle(owner, finished, outcomeText(finished)) : { ...action, ...outcome }
  }

  /** Tried again for a minute: of what was done while the database is away, nobody would hear before the next start. */
  async #storeOutcome(owner: string, id: string, outcome: Change): Promise<ActionRecord | undefined> {
    for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs *= 2) {
      try {
        const stored = await this.#swap(owner, id, { status: 'executing' }, outcome)
        if (stored || pauseMs === FIRST_PAUSE_MS) return stored
        // The first try may have been stored, and only its answer lost.
        const found = await this.#store.get(owner, ACTIONS, id)
        return found?.status === outcome.status ? found : undefined
      } catch (error) {
        if (pauseMs > LAST_PAUSE_MS) throw error
        await sleep(pauseMs)
      }
    }
  }

  async #execute(owner: string, action: ActionRecord): Promise<Change> {
    const { kind, data, connectionId, targetVersion } = action
    try {
      const proposal = proposalSchema.parse({ kind, data })
      return { status: 'succeeded', result: await this.#options.execute(owner, proposal, connectionId, targetVersion) }
    } catch (error) {
      if (error instanceof NotNowError) return this.#backToReview(owner, action, error)
      const mayHaveHappened = isRecord(error) && (error.outcomeUnknown === true || error.code === 'outcome_unknown')
      return {
        status: mayHaveHappened ? 'outcome_unknown' : 'failed',
        error: error instanceof Error ? error.message : zhCN.server.executionFailed,
      }
    }
  }

  /** Writes no activity and sends no event: every reader sees an expiry by the clock. */
  async #expire(owner: string, { id, hash, expiresAt }: ActionRecord, late?: 'approve' | 'deny') {
    const inReview = { status: 'awaiting_review', hash, expiresAt }
    const change: Change = { status: 'expired', ...(late === 'deny' && { declined: true }) }
    const expired = await this.#swap(owner, id, inReview, change)
    if (expired) await this.#options.settled(owner, expired)
    return expired
  }

  async #settle(owner: string, action: ActionRecord, detail: string): Promise<ActionRecord> {
    await this.#record(owner, action, detail)
    await this.#options.settled(owner, action)
    return action
  }

  async #record(owner: string, action: ActionRecord, detail: string): Promise<void> {
    this.#announce(owner, action)
    const { id: actionId, title, status } = action
    const activity: ActivityRecord = { id: randomUUID(), actionId, title, detail, date: this.#isoNow(), status }
    await this.#store.put(owner, ACTIVITY, activity)
  }

  #announce(owner: string, action: ActionRecord): void {
    this.#options.events.publish(owner, 'action.updated', {
      id: action.id,
      threadId: action.chat?.threadId ?? '',
      agentId: action.agentId ?? DEFAULT_AGENT,
      patch: action,
    })
  }

  #swap(owner: string, id: string, expected: { [Key in keyof ActionRecord]?: unknown }, change: Change) {
    return this.#store.compareAndSwap(owner, ACTIONS, id, expected, change)
  }

  /** An action that the caller names. */
  async #require(owner: string, id: string): Promise<ActionRecord> {
    const action = await this.#store.get(owner, ACTIONS, id)
    if (!action) throw new AppError(zhCN.server.actionNotFound, 404)
    return action
  }

  /** An action that was there a moment ago. */
  async #reload(owner: string, id: string): Promise<ActionRecord> {
    const action = await this.#store.get(owner, ACTIONS, id)
    if (!action) throw new AppError(zhCN.server.actionLoadFailed, 409)
    return action
  }

  #isoNow(): string {
    return new Date(this.#now()).toISOString()
  }
}

function outcomeText({ result, error, status }: ActionRecord): string {
  return result || error || status
}

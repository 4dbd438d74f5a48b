import { type Owned, type Query, type Store, SYNC_WITH_LATER_COMMIT } from '#core/db/store.ts'
import { backgroundFailure } from '#core/log/index.ts'
import type { RunInput } from '../engine/agent.ts'
import { wakeResults } from '../engine/conversation/tools/send-message.ts'
import { RESULT_OWED, TURNS, type TurnOutcome, type TurnRecord } from '../threads/types.ts'
import { triggerOf } from './run-turn.ts'
import { cutOffsUpTo, wasStopped } from './turn-state.ts'

export type NewTurn = Pick<TurnRecord, 'id' | 'threadId' | 'agentId' | 'trigger' | 'taskIds' | 'title' | 'approvalIds'>

export function newTurn(agentId: string, input: Pick<RunInput, 'threadId' | 'runId' | 'forwardedProps'>): NewTurn {
  const { threadId, runId, forwardedProps } = input
  const results = wakeResults(forwardedProps)
  const trigger = triggerOf(forwardedProps)
  return {
    id: runId,
    threadId,
    agentId,
    trigger,
    ...(results && { taskIds: results.taskIds, title: results.title ?? '' }),
    ...(trigger === 'approval' && { approvalIds: forwardedProps.approvalIds }),
  }
}

interface TurnEnding {
  outcome: TurnOutcome
  owed?: boolean
  runFollows?: boolean
}

type RecordStore = Pick<Store, 'query' | 'transaction' | 'within' | 'get' | 'put' | 'compareAndSwap' | 'scanByStatus'>

/** Why each turn ran and how it ended. `follow`, `owes` and `end` log a failure instead of raising it: the turn goes on. */
export class TurnRecords {
  readonly #store: RecordStore
  /** By thread. Finding the latest turn in the store means looking at all of them, so it is done once. */
  readonly #latestIds = new Map<string, string>()
  #refusedEnds: Parameters<TurnRecords['end']>[] = []

  constructor(store: RecordStore) {
    this.#store = store
  }

  /** Makes a new turn its thread's latest, and answers the one that it follows. */
  async follow(owner: string, { id, threadId }: NewTurn): Promise<TurnRecord | undefined> {
    try {
      return await this.latest(owner, threadId)
    } catch (error) {
      backgroundFailure('turn record', error)
      return undefined
    } finally {
      this.#latestIds.set(threadId, id)
    }
  }

  /** Opens the record of a turn, in the transaction of `query`. */
  async begin(query: Query, owner: string, turn: NewTurn, previous: TurnRecord | undefined): Promise<void> {
    const records = new TurnRecords(this.#store.within(query))
    const byUser = turn.trigger === 'user'
    if (byUser && previous && wasStopped(previous)) await records.change(owner, previous.id, { outcome: 'interjected' })
    // Later than the turn before, even within a millisecond or after the clock was set back.
    const startedAt = new Date(Math.max(Date.now(), previous ? Date.parse(previous.startedAt) + 1 : 0)).toISOString()
    await records.put(owner, { ...turn, startedAt, afterCutOffs: byUser ? undefined : cutOffsUpTo(previous) })
  }

  /**
   * The thread's owed flag is left alone when a later turn has begun. With `runFollows` a crash may undo this until the
   * turn's run is stored: the turn then counts as cut off, as it would have a moment before.
   */
  async end(owner: string, turn: NewTurn, { outcome, owed = false, runFollows = false }: TurnEnding): Promise<void> {
    try {
      await this.#store.transaction(async (query) => {
        if (runFollows) await query(SYNC_WITH_LATER_COMMIT)
        const records = new TurnRecords(this.#store.within(query))
        if (!this.isOvertaken(turn)) await records.setOwed(owner, turn.threadId, owed)
        await records.change(owner, turn.id, { outcome, endedAt: new Date().toISOString() })
      })
    } catch (error) {
      backgroundFailure('turn record', error)
      this.#refusedEnds.push([owner, turn, { outcome, owed, runFollows }])
    }
  }

  /** Ends again what the store has refused to end: the next start would resume such a turn. */
  async endRefused(): Promise<void> {
    const refused = this.#refusedEnds
    this.#refusedEnds = []
    for (const end of refused) await this.end(...end)
  }

  /** Knows of the turns that `follow` or `latest` have seen. */
  isOvertaken({ id, threadId }: Pick<TurnRecord, 'id' | 'threadId'>): boolean {
    return (this.#latestIds.get(threadId) ?? id) !== id
  }

  async latest(owner: string, threadId: string): Promise<TurnRecord | undefined> {
    const id = this.#latestIds.get(threadId)
    const known = id === undefined ? undefined : await this.get(owner, id)
    if (known) return known
    const { rows } = await this.#store.query<{ data: TurnRecord }>(
      `select data from records where owner = $1 and kind = $2 and data->>'threadId' = $3
       order by data->>'startedAt' collate "C" desc nulls last limit 1`,
      [owner, TURNS, threadId],
    )
    const latest = rows[0]?.data
    if (latest && !this.#latestIds.has(threadId)) this.#latestIds.set(threadId, latest.id)
    return latest
  }

  get(owner: string, id: string): Promise<TurnRecord | undefined> {
    return this.#store.get(owner, TURNS, id)
  }

  async put(owner: string, turn: TurnRecord): Promise<void> {
    await this.#store.put(owner, TURNS, turn)
  }

  /** Never brings back the record of a deleted thread. */
  async change(owner: string, id: string, patch: Partial<TurnRecord>): Promise<void> {
    await this.#store.compareAndSwap(owner, TURNS, id, {}, patch)
  }

  /** Whether the thread's last turn has left a result untold. */
  async owes(owner: string, threadId: string): Promise<boolean> {
    try {
      return (await this.#store.get(owner, RESULT_OWED, threadId))?.owed === true
    } catch (error) {
      backgroundFailure('turn record', error)
      return false
    }
  }

  async setOwed(owner: string, threadId: string, owed: boolean): Promise<void> {
    await this.#store.put(owner, RESULT_OWED, { id: threadId, owed })
  }

  /** The open turns of every owner. */
  async open(): Promise<Owned<TurnRecord>[]> {
    const { rows } = await this.#store.query<Owned<TurnRecord>>(
      `select owner, data as value from records where kind = '${TURNS}' and not (data ? 'outcome')`,
    )
    return rows
  }

  /** The turns of every owner that a start has to think of resuming, in the order in which they began. */
  async awaitingResume(): Promise<Owned<TurnRecord>[]> {
    const turns = await this.#store.scanByStatus(TURNS, ['awaiting_resume'])
    return turns.sort((a, b) => Date.parse(a.value.startedAt) - Date.parse(b.value.startedAt))
  }

  /** Whether the thread has moved on from this turn: it was resumed, or the user has spoken or pressed stop. */
  async isPast(owner: string, turn: TurnRecord): Promise<boolean> {
    const { rows } = await this.#store.query(
      `select from records where owner = $1 and kind = $2 and data->>'threadId' = $3
         and data->>'startedAt' collate "C" >= $4
         and (data->>'stoppedByUser' = 'true' or (id <> $5 and data->>'trigger' in ('user', 'resume')))
       limit 1`,
      [owner, TURNS, turn.threadId, turn.startedAt, turn.id],
    )
    return rows.length > 0
  }
}

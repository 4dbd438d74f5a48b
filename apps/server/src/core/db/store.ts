import type { DatabaseHandle, Dump, Query, SqlValue, TransactionOptions } from './database.ts'
import { jsonb, storable } from './parameters.ts'

export type { Query, SqlValue }
export { jsonb }

/** A JSON document in `records`, identified by its owner, its kind and its `id`. */
export interface StoredRecord {
  id: string
}

declare const HOLDS: unique symbol

/** The name of a kind of record, with the type of what is kept under it. Under a plain string nothing is checked. */
export type Kind<T> = string & { readonly [HOLDS]?: T }

/** A record that a scan over all owners found. */
export interface Owned<T> {
  owner: string
  value: T
}

/** Returns a value of the same shape, with the owner's saved credentials replaced. */
type RecordRedactor = (owner: string, value: unknown) => unknown

type Fields = Record<string, unknown>

/**
 * Begins a transaction whose commit doesn't wait for the disk. A crash, also a kill of the embedded database, may lose
 * it until another commit has waited.
 */
export const SYNC_WITH_LATER_COMMIT = 'set local synchronous_commit to off'

const INTERRUPTED = 'Server restarted during execution. Check the provider before creating another action.'

/**
 * The server's one database object: SQL for the typed tables, and operations on JSON records.
 *
 * Each record operation is one statement, so it is atomic on every engine. A missing record or an unmet condition
 * yields `undefined` (or `false`); failing SQL raises the database's error, and nothing is retried.
 */
export class Store {
  readonly #db: DatabaseHandle
  #recordRedactor: RecordRedactor = (_owner, value) => value

  constructor(db: DatabaseHandle) {
    this.#db = db
  }

  /** What `put`, `compareAndSwap` and `insertIfAbsent` write from now on passes this redactor. */
  setRecordRedactor(redactor: RecordRedactor): void {
    this.#recordRedactor = redactor
  }

  /** The value as the redactor leaves it, for callers that write typed columns themselves. */
  cleanRecord<T>(owner: string, value: T): T {
    return this.#recordRedactor(owner, value) as T
  }

  /** Bound, so that it can be handed to a function that also runs inside transactions. */
  readonly query: Query = (sql, params) => this.#db.query(sql, params?.map(storable))

  /**
   * Commits when `work` completes; otherwise rolls back and raises the failure.
   * `work` must use only the query it is given: on the embedded engine any other call of the store waits for the
   * transaction to end, which then never happens.
   */
  transaction<T>(work: (query: Query) => Promise<T>, options?: TransactionOptions): Promise<T> {
    return this.#db.transaction(async (inTransaction) => {
      let open = true
      const query: Query = async (sql, params) => {
        // A straggler would run outside the transaction, or inside somebody else's.
        if (!open) throw new Error('No database transaction is open')
        return inTransaction(sql, params?.map(storable))
      }
      try {
        return await work(query)
      } finally {
        open = false
      }
    }, options)
  }

  /** The same operations, as statements of the transaction that `query` belongs to. */
  within(query: Query): Store {
    const store = new Store({ query, transaction: (work) => work(query), close: async () => {} })
    store.setRecordRedactor(this.#recordRedactor)
    return store
  }

  /** Has `use` read the embedded database as it is now. An external server has no dump. */
  dump<T>(use: (dump?: Dump) => Promise<T>): Promise<T> {
    return this.#db.dump ? this.#db.dump(use) : use()
  }

  /** Takes what rows used to hold out of the embedded engine's files. Those of an external server are its keeper's. */
  async shred(): Promise<void> {
    await this.#db.shred?.()
  }

  close(): Promise<void> {
    return this.#db.close()
  }

  // Reading. Lists are newest first; scans cover every owner, oldest first.

  get<T = Fields>(owner: string, kind: Kind<T>, id: string): Promise<T | undefined> {
    return this.#one('select data from records where owner = $1 and kind = $2 and id = $3', [owner, kind, id])
  }

  list<T = Fields>(owner: string, kind: Kind<T>): Promise<T[]> {
    return this.#list('true', [owner, kind])
  }

  /** The newest records of all agents, or of one. */
  listNewest<T = Fields>(owner: string, kind: Kind<T>, limit: number, agentId?: string): Promise<T[]> {
    return this.#list('agent_id = coalesce($3, agent_id)', [owner, kind, agentId], limit)
  }

  /** Records without an `agentId` belong to the agent "default". */
  listByAgent<T = Fields>(owner: string, kind: Kind<T>, agentId: string): Promise<T[]> {
    return this.#list('agent_id = $3', [owner, kind, agentId])
  }

  listByGoalId<T = Fields>(owner: string, kind: Kind<T>, goalId: string): Promise<T[]> {
    return this.#list(`data->>'goalId' = $3`, [owner, kind, goalId])
  }

  listByTaskId<T = Fields>(owner: string, kind: Kind<T>, taskId: string, limit?: number): Promise<T[]> {
    return this.#list(`data->>'taskId' = $3`, [owner, kind, taskId], limit)
  }

  listByThreadId<T = Fields>(owner: string, kind: Kind<T>, threadId: string): Promise<T[]> {
    return this.#list(`data->>'threadId' = $3`, [owner, kind, threadId])
  }

  listByStatus<T = Fields>(owner: string, kind: Kind<T>, status: string): Promise<T[]> {
    return this.#list(`data->>'status' = $3`, [owner, kind, status])
  }

  async listByIds<T = Fields>(owner: string, kind: Kind<T>, ids: readonly string[]): Promise<T[]> {
    return ids.length === 0 ? [] : this.#list('id = any($3::text[])', [owner, kind, ids])
  }

  /** Just these members of large records. Each record is unpacked only once, however many they are. */
  async listMembers<T>(owner: string, kind: Kind<T>, members: readonly (keyof T & string)[]): Promise<T[]> {
    const { rows } = await this.query<{ data: T }>(
      `select (select jsonb_object_agg(key, value) from jsonb_each(data) where key = any($3::text[])) as data
       from records where owner = $1 and kind = $2 order by updated_at desc, id collate "C"`,
      [owner, kind, members],
    )
    return rows.map((row) => row.data)
  }

  scan<T = Fields>(kind: Kind<T>): Promise<Owned<T>[]> {
    return this.#scan('true', [kind])
  }

  scanByStatus<T = Fields>(kind: Kind<T>, statuses: readonly string[]): Promise<Owned<T>[]> {
    return this.#scan(`data->>'status' = any($2::text[])`, [kind, statuses])
  }

  // Writing.

  /**
   * Inserts the record, or merges its top-level members over the stored ones (`undefined` members change nothing).
   * With `replace` the stored data is replaced whole. Yields the data as stored.
   */
  async put<T extends StoredRecord>(
    owner: string,
    kind: Kind<T>,
    record: T,
    { replace = false }: { replace?: boolean } = {},
  ): Promise<T> {
    const stored = await this.#one<T>(
      `insert into records (owner, kind, id, data) values ($1, $2, $3, $4::jsonb)
       on conflict (owner, kind, id) do update
       set data = ${replace ? 'excluded.data' : 'records.data || excluded.data'}, updated_at = now()
       returning data`,
      [owner, kind, record.id, this.#redacted(owner, record)],
    )
    if (!stored) throw new Error(`The ${kind} record ${record.id} was not stored`)
    return stored
  }

  /**
   * Yields the stored data, or `undefined` when the record exists already.
   * One exception: a "digest" post that has no image yet takes the new record's, and is yielded.
   */
  async insertIfAbsent<T extends StoredRecord>(owner: string, kind: Kind<T>, record: T): Promise<T | undefined> {
    return this.#one(
      `insert into records (owner, kind, id, data) values ($1, $2, $3, $4::jsonb)
       on conflict (owner, kind, id) do update
       set data = records.data || jsonb_build_object('image', excluded.data->'image'), updated_at = now()
       where records.kind = 'digest' and records.data->>'image' is null and excluded.data->>'image' is not null
       returning data`,
      [owner, kind, record.id, this.#redacted(owner, record)],
    )
  }

  /**
   * Merges `patch` as `put` does, if the record exists and contains `expected`; yields the new data.
   * Containment is PostgreSQL's: objects and lists match as subsets, `null` matches only a stored null, and `{}`
   * matches any record. An `undefined` member of `expected` is no condition.
   */
  async compareAndSwap<T = Fields>(
    owner: string,
    kind: Kind<T>,
    id: string,
    expected: { [Key in keyof NoInfer<T>]?: unknown },
    patch: Partial<NoInfer<T>>,
  ): Promise<T | undefined> {
    return this.#one(
      `update records set data = data || $5::jsonb, updated_at = now()
       where owner = $1 and kind = $2 and id = $3 and data @> $4::jsonb
       returning data`,
      [owner, kind, id, this.#redacted(owner, expected), this.#redacted(owner, patch)],
    )
  }

  /** Deletes the record and yields its data to exactly one caller. */
  take<T = Fields>(owner: string, kind: Kind<T>, id: string): Promise<T | undefined> {
    return this.#one('delete from records where owner = $1 and kind = $2 and id = $3 returning data', [owner, kind, id])
  }

  async remove(owner: string, kind: string, id: string): Promise<void> {
    await this.query('delete from records where owner = $1 and kind = $2 and id = $3', [owner, kind, id])
  }

  // Changes of particular kinds whose condition `compareAndSwap` can't express. None passes the redactor.

  /**
   * Moves an action that awaits review and hasn't expired at `now` (ISO-8601) to `status`, for exactly one caller.
   * An action of a task starts "executing" only while that task is running or waiting for the approval.
   */
  claim<T = Fields>(owner: string, actionId: string, status: string, now: string): Promise<T | undefined> {
    return this.#one(
      `update records action set data = data || jsonb_build_object('status', $3::text), updated_at = now()
       where owner = $1 and kind = 'actions' and id = $2
         and data->>'status' = 'awaiting_review' and (data->>'expiresAt')::timestamptz > $4::timestamptz
         and ($3 <> 'executing' or data->>'taskId' is null or exists (
           select from records task
           where task.owner = $1 and task.kind = 'tasks' and task.id = action.data->>'taskId'
             and task.data->>'status' in ('running', 'waiting_approval')))
       returning data`,
      [owner, actionId, status, now],
    )
  }

  /**
   * For the start of a server: what was executing when the last one ended may have happened, and is never retried.
   * Codex, which waited for the user's answer to a command, went with that server: it would ask anew.
   */
  async recoverInterruptedActions(): Promise<void> {
    await this.query(
      `update records set data = data || $1::jsonb where kind = 'actions' and data->>'status' = 'executing'`,
      [jsonb({ status: 'outcome_unknown', error: INTERRUPTED })],
    )
    await this.query(
      `update records set data = jsonb_set(data, '{chat,continuedAt}', $1::jsonb) || '{"status": "cancelled"}'
       where kind = 'actions' and data->>'status' = 'awaiting_review' and data->'data'->>'nativeItemId' is not null`,
      [jsonb(new Date())],
    )
  }

  /** Yields the goal's new data, or `undefined` when it has no such milestone. */
  setMilestoneDone<T = Fields>(
    owner: string,
    goalId: string,
    milestoneId: string,
    done: boolean,
  ): Promise<T | undefined> {
    const milestones = `jsonb_array_elements(
      case jsonb_typeof(data->'milestones') when 'array' then data->'milestones' end
    ) with ordinality as entry (milestone, place)`
    return this.#one(
      `update records set updated_at = now(), data = jsonb_set(data, '{milestones}', (
         select jsonb_agg(
           case when milestone->>'id' = $3 then milestone || $4::jsonb else milestone end order by place
         ) from ${milestones}))
       where owner = $1 and kind = 'goals' and id = $2 and exists (select from ${milestones} where milestone->>'id' = $3)
       returning data`,
      [owner, goalId, milestoneId, jsonb({ done })],
    )
  }

  /** Gives a goal its milestones unless it has some; tells whether it got them. */
  async fillEmptyMilestones(owner: string, goalId: string, milestones: readonly unknown[]): Promise<boolean> {
    const goal = await this.#one(
      `update records set data = data || $3::jsonb, updated_at = now()
       where owner = $1 and kind = 'goals' and id = $2 and coalesce(data->'milestones', '[]') = '[]'
       returning data`,
      [owner, goalId, jsonb({ milestones })],
    )
    return goal !== undefined
  }

  /** Saves refreshed Google tokens (encrypted). `false`: a sign-out or a new sign-in came first. */
  async updateCredential(owner: string, connectionId: string, secret: string): Promise<boolean> {
    const credential = await this.#one(
      `update records set data = data || $3::jsonb, updated_at = now()
       where owner = $1 and kind = 'credentials' and id = 'google' and data->>'connectionId' = $2
       returning data`,
      [owner, connectionId, jsonb({ secret })],
    )
    return credential !== undefined
  }

  #redacted(owner: string, value: unknown) {
    return jsonb(this.cleanRecord(owner, value))
  }

  async #one<T>(sql: string, params: SqlValue[]): Promise<T | undefined> {
    const { rows } = await this.query<{ data: T }>(sql, params)
    return rows[0]?.data
  }

  async #list<T>(condition: string, params: SqlValue[], limit?: number): Promise<T[]> {
    const { rows } = await this.query<{ data: T }>(
      `select data from records where owner = $1 and kind = $2 and ${condition}
       order by updated_at desc, id collate "C" limit ${limit ?? 'all'}`,
      params,
    )
    return rows.map((row) => row.data)
  }

  async #scan<T>(condition: string, params: SqlValue[]): Promise<Owned<T>[]> {
    const { rows } = await this.query<Owned<T>>(
      `select owner, data as value from records where kind = $1 and ${condition} order by updated_at`,
      params,
    )
    return rows
  }
}

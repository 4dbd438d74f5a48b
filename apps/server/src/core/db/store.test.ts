/*
 * Runs one set of tests against the store on the embedded engine, on that engine in a worker
 * thread and, where one is available, on a PostgreSQL server, so that the engines can't drift
 * apart in behaviour. Each suite opens one store, shares it among its tests and closes it at the
 * end, so the tests depend on running one after another, with rows and redactor reset before each.
 * Most tests seed rows by plain SQL with an update time in the past, call the store, then check
 * both the result and which rows had their time moved.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import {
  deleteAllRows,
  emptyStore,
  hasPostgres,
  newPostgresDatabase,
  prepareDatabaseFolder,
} from '../../../test/database.ts'
import { createStore } from './open.ts'
import { jsonb, type Query, type Store, type StoredRecord } from './store.ts'

const ME = 'local-user'
/**
 * Seeded rows get this time plus a few seconds. It must stay well before the 2021 limit in
 * `touched`, or untouched rows would count as changed.
 */
const LONG_AGO = new Date('2020-01-01T00:00:00Z')
/**
 * Passed to `claim` as the current time, so expiry is judged against this value and not the clock
 * of the machine or the database.
 */
const NOW = '2030-01-01T12:00:00.000Z'

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'store-'))
})
// Hooks of the outer file run after those of the suites inside, so the worker's store is closed
// before its data folder is deleted.
afterAll(() => rm(folder, { recursive: true, force: true }))

describe('on the embedded engine', () => storeContract(emptyStore))

describe('on the embedded engine in a worker thread', () =>
  storeContract(async () => {
    const dataDir = join(folder, 'postgres')
    // The folder has to be ready before the store opens it, so this is awaited first.
    await prepareDatabaseFolder(dataDir)
    return createStore({ dataDir, embeddedWorker: true })
  }))

describe.skipIf(!hasPostgres)('on a PostgreSQL server', () =>
  storeContract(async () => createStore({ databaseUrl: await newPostgresDatabase() })),
)

/**
 * Registers the whole contract inside the calling `describe`. `open` runs once per suite, not once
 * per test, because starting a database is slow compared with emptying its tables.
 */
function storeContract(open: () => Promise<Store>) {
  let store: Store
  beforeAll(async () => {
    store = await open()
  })
  beforeEach(async () => {
    // A redactor stays in force until it is replaced, so one set by an earlier test would
    // otherwise alter what later tests write.
    store.setRecordRedactor((_owner, value) => value)
    await deleteAllRows(store)
  })
  afterAll(() => store.close())

  /** Stores a record as written `second` seconds after `LONG_AGO`. */
  async function seed(kind: string, record: StoredRecord & Record<string, unknown>, { owner = ME, second = 0 } = {}) {
    // Goes around `put` so that the update time can be chosen and the redactor isn't applied.
    // There is no conflict clause: seeding the same owner, kind and id twice raises an error,
    // which one test relies on.
    await store.query('insert into records (owner, kind, id, data, updated_at) values ($1, $2, $3, $4::jsonb, $5)', [
      owner,
      kind,
      record.id,
      jsonb(record),
      new Date(LONG_AGO.getTime() + second * 1000),
    ])
  }

  /** The ids of the records whose update time has moved since they were seeded. */
  async function touched() {
    // Store methods that set `updated_at = now()` push a row past this limit, while seeded rows
    // stay in 2020. An empty result therefore shows that a refused operation wrote nothing.
    const { rows } = await store.query<StoredRecord>(
      `select id from records where updated_at > '2021-01-01' order by id`,
    )
    return rows.map((row) => row.id)
  }

  // Starts eight calls without waiting in between, then drops the `undefined` results of those
  // that lost. What remains is the data each successful caller received.
  const winners = async <T>(attempt: () => Promise<T>) =>
    (await Promise.all(Array.from({ length: 8 }, attempt))).filter(Boolean)

  describe('SQL', () => {
    it('takes and gives the same values on every engine', async () => {
      // Picks values on which drivers tend to differ: 2 ** 40 doesn't fit 32 bits yet must come
      // back as a number, a date must be midnight UTC, and the JSON string '12' must not turn into
      // the number 12. The array holds a comma, a quote, a backslash and the word NULL, which need
      // quoting in an array literal.
      const { rows } = await store.query(
        `select count(*) as count, $1::bigint as size, array[$1::bigint] as sizes, $2::timestamptz as at,
           '2030-01-01'::date as day, $3::jsonb as list, $4::jsonb as text, $5::jsonb is null as absent,
           $6::text[] as names, 0.5::float8 as cost`,
        [2 ** 40, new Date(NOW), jsonb([1, { a: null }]), jsonb('12'), jsonb(undefined), ['a,"b"\\', 'NULL']],
      )
      expect(rows).toEqual([
        {
          count: 1,
          size: 2 ** 40,
          sizes: [2 ** 40],
          at: new Date(NOW),
          day: new Date('2030-01-01T00:00:00Z'),
          list: [1, { a: null }],
          text: '12',
          absent: true,
          names: ['a,"b"\\', 'NULL'],
          cost: 0.5,
        },
      ])
    })

    it('stores U+FFFD for NUL and half surrogate pairs, and leaves look-alikes alone', async () => {
      // Holds a real NUL, a lone high and a lone low surrogate, a whole emoji, and the six typed
      // characters of an escape, which are ordinary text. The backslash followed by a real NUL
      // checks that only the NUL is replaced, giving a backslash and U+FFFD.
      const given = 'a\0 \ud83d \ude00 😀 \\u0000 \\\0 \\ud83d'
      const kept = 'a\ufffd \ufffd \ufffd 😀 \\u0000 \\\ufffd \\ud83d'
      const echo = (query: Query) =>
        query('select $1::text as text, $2::text[] as list, $3::jsonb as json', [given, [given], jsonb([given])])
      const rows = [{ text: kept, list: [kept], json: [kept] }]

      expect(await echo(store.query)).toEqual({ rows })
      expect(await store.transaction(echo)).toEqual({ rows })
      // The odd text serves as id, member name and value at once. The lookup below uses the
      // original text and still finds the row, because query parameters are converted in the same
      // way as stored ones.
      await store.put(ME, 'notes', { id: given, [given]: given })
      expect(await store.get(ME, 'notes', given)).toEqual({ id: kept, [kept]: kept })
    })

    it('raises SQL errors with their code, and goes on', async () => {
      await seed('notes', { id: 'a' })
      await expect(seed('notes', { id: 'a' })).rejects.toMatchObject({ code: '23505', constraint: 'records_pkey' })
      // `JSON.parse` returns `any`, which lets a record without an id past the type checker. The
      // missing id arrives as SQL null and breaks the not-null rule, code 23502.
      await expect(store.put(ME, 'notes', JSON.parse('{}'))).rejects.toMatchObject({ code: '23502' })
      // The connection must stay usable after both failures, with the first row intact.
      expect(await store.list(ME, 'notes')).toEqual([{ id: 'a' }])
    })
  })

  describe('transaction', () => {
    const insert = (query: Query, id: string) =>
      query(`insert into threads (id, owner) values ($1, 'me') returning id`, [id])
    const threads = async () => (await store.query('select id from threads order by id')).rows

    it("commits and yields the function's result", async () => {
      expect(await store.transaction((query) => insert(query, 'a'))).toEqual({ rows: [{ id: 'a' }] })
      expect(await threads()).toEqual([{ id: 'a' }])
    })

    it("rolls back only its own work, and raises the function's own error", async () => {
      const failure = new Error('no')
      let meanwhile: Promise<unknown> | undefined
      const failing = store.transaction(async (query) => {
        await insert(query, 'a')
        // Not awaited here: on the embedded engine this insert waits for the transaction to end,
        // so awaiting it inside would block for good. It goes through the store's own query, so
        // the rollback must not take it along.
        meanwhile = insert(store.query, 'b')
        await insert(query, 'c')
        throw failure
      })
      // `toBe` asks for the very same error object, so wrapping it would fail.
      await expect(failing).rejects.toBe(failure)
      await meanwhile
      expect(await threads()).toEqual([{ id: 'b' }])
    })

    it('does not report success when the function swallowed a failed statement', async () => {
      const aborted = store.transaction(async (query) => {
        await insert(query, 'a')
        // PostgreSQL refuses further work in a transaction after a failed statement, and a commit
        // then acts as a rollback. Since the function itself completes normally, the store must
        // raise an error, or the caller would believe that the first insert was kept.
        await insert(query, 'a').catch(() => {})
      })
      await expect(aborted).rejects.toThrow()
      expect(await threads()).toEqual([])
    })

    it('refuses a query that comes after its end', async () => {
      // Lets the query function escape from its transaction, which has ended by the time `late` is
      // assigned.
      const late = await store.transaction(async (query) => query)
      // Calls it while another transaction is open, so the refusal must depend on the query's own
      // transaction and not on whether some transaction is running.
      await store.transaction(() => expect(insert(late, 'a')).rejects.toThrow('No database transaction is open'))
      expect(await threads()).toEqual([])
    })
  })

  describe('records', () => {
    it('keeps owners and kinds apart', async () => {
      await seed('notes', { id: 'a', of: 'other' }, { owner: 'other' })
      await seed('drafts', { id: 'a', of: 'drafts' })

      expect(await store.get(ME, 'notes', 'a')).toBeUndefined()
      // `{}` matches any record, so only the owner and kind can make this swap fail.
      expect(await store.compareAndSwap(ME, 'notes', 'a', {}, { of: 'me' })).toBeUndefined()
      expect(await store.take(ME, 'notes', 'a')).toBeUndefined()
      await store.put(ME, 'notes', { id: 'a' })
      await store.remove(ME, 'notes', 'a')

      expect(await store.scan('notes')).toEqual([{ owner: 'other', value: { id: 'a', of: 'other' } }])
      expect(await store.get(ME, 'drafts', 'a')).toEqual({ id: 'a', of: 'drafts' })
    })

    it('lists newest first, then by id, and scans all owners oldest first', async () => {
      await seed('tasks', { id: 'old', status: 'done', goalId: 'g' })
      await seed('tasks', { id: 'a', status: 'queued', agentId: 'bo', taskId: 't' }, { second: 2 })
      // A null `agentId` counts as the agent "default", just like a missing one. This row shares
      // its time with 'a' and so tests the order by id.
      await seed('tasks', { id: 'B', agentId: null, goalId: 'g' }, { second: 2 })
      await seed('tasks', { id: 'new', status: 'running' }, { second: 3 })
      await seed('tasks', { id: 'theirs', status: 'queued', goalId: 'g' }, { owner: 'other', second: 1 })
      await seed('runs', { id: 'run', status: 'queued', goalId: 'g' })
      const ids = async (records: Promise<StoredRecord[]>) => (await records).map((record) => record.id)

      // 'B' comes before 'a' because ids are compared by their bytes (collation "C"), where
      // capitals precede small letters. A language-aware collation would swap them.
      expect(await ids(store.list(ME, 'tasks'))).toEqual(['new', 'B', 'a', 'old'])
      expect(await ids(store.listByAgent(ME, 'tasks', 'default'))).toEqual(['new', 'B', 'old'])
      expect(await ids(store.listByAgent(ME, 'tasks', 'bo'))).toEqual(['a'])
      expect(await ids(store.listByGoalId(ME, 'tasks', 'g'))).toEqual(['B', 'old'])
      expect(await ids(store.listByTaskId(ME, 'tasks', 't'))).toEqual(['a'])
      expect(await ids(store.listByStatus(ME, 'tasks', 'queued'))).toEqual(['a'])
      // The order of the ids asked for has no effect: 'old' was named first but is listed last.
      // 'theirs' is dropped because it has another owner.
      expect(await ids(store.listByIds(ME, 'tasks', ['old', 'new', 'theirs']))).toEqual(['new', 'old'])
      expect(await store.listByIds(ME, 'tasks', [])).toEqual([])
      expect(await store.scanByStatus('tasks', ['queued', 'running'])).toMatchObject([
        { owner: 'other', value: { id: 'theirs' } },
        { owner: ME, value: { id: 'a' } },
        { owner: ME, value: { id: 'new' } },
      ])
    })

    it('put merges at the top level, or replaces', async () => {
      await seed('notes', { id: 'a', kept: 1, cleared: 1, nested: { z: 1 } })

      // `undefined` leaves the stored 1 alone while `null` overwrites it. The merge isn't deep:
      // `nested` is replaced whole, so `z` is gone.
      expect(await store.put(ME, 'notes', { id: 'a', kept: undefined, cleared: null, nested: { w: 2 } })).toEqual({
        id: 'a',
        kept: 1,
        cleared: null,
        nested: { w: 2 },
      })
      expect(await touched()).toEqual(['a'])
      await store.put(ME, 'notes', { id: 'a', x: 1 }, { replace: true })
      expect(await store.get(ME, 'notes', 'a')).toEqual({ id: 'a', x: 1 })
    })

    // The second case matches by subset: `{ by: 'w' }` lies within the stored lease and `['y']`
    // within the stored tags. In the last, null is expected of a member that isn't there, which is
    // no match, unlike the stored null of `error`.
    it.each([
      [{}, true],
      [{ status: 'running', lease: { by: 'w' }, tags: ['y'], error: null }, true],
      [{ status: 'queued' }, false],
      [{ missing: null }, false],
    ])('compareAndSwap expecting %j swaps: %s', async (expected, swaps) => {
      const task = { id: 'a', status: 'running', lease: { by: 'w', n: 1 }, tags: ['x', 'y'], error: null }
      // The patch replaces the lease as a whole, so `by` is lost although the caller only gave
      // `n`.
      const patched = { ...task, lease: { n: 2 } }
      await seed('tasks', task)

      const result = await store.compareAndSwap(ME, 'tasks', 'a', expected, { lease: { n: 2 } })
      expect(result).toEqual(swaps ? patched : undefined)
      expect(await store.get(ME, 'tasks', 'a')).toEqual(swaps ? patched : task)
      expect(await touched()).toEqual(swaps ? ['a'] : [])
    })

    // A conflict changes the stored record only if its kind is 'digest', it has no image and the
    // new one brings an image. Each of the first three cases breaks one of these conditions; in
    // the last only the image is taken over, and the title stays 'first'.
    it.each([
      { kind: 'files', stored: {}, given: { image: 'new' }, result: undefined },
      { kind: 'digest', stored: {}, given: {}, result: undefined },
      { kind: 'digest', stored: { image: 'old' }, given: { image: 'new' }, result: undefined },
      { kind: 'digest', stored: {}, given: { image: 'new' }, result: { id: 'a', title: 'first', image: 'new' } },
    ])('insertIfAbsent of $given over a $kind record with $stored', async ({ kind, stored, given, result }) => {
      const first = { id: 'a', title: 'first', ...stored }
      await seed(kind, first)

      expect(await store.insertIfAbsent(ME, kind, { id: 'a', title: 'second', ...given })).toEqual(result)
      expect(await store.get(ME, kind, 'a')).toEqual(result ?? first)
      expect(await touched()).toEqual(result ? ['a'] : [])
    })

    // The stages build on each other: the insert leaves a draft, the swap makes it await review,
    // the claim needs that status, and the take removes what the claim left. Each winner changes
    // what the others' condition looks for, so they match nothing.
    it('lets exactly one of many callers insert, swap, claim and take', async () => {
      const action = { id: 'a', status: 'draft', expiresAt: '2031-01-01T00:00:00Z' }
      const review = { status: 'awaiting_review' }

      expect(await winners(() => store.insertIfAbsent(ME, 'actions', action))).toEqual([action])
      expect(await winners(() => store.compareAndSwap(ME, 'actions', 'a', { status: 'draft' }, review))).toHaveLength(1)
      expect(await winners(() => store.claim(ME, 'a', 'executing', NOW))).toHaveLength(1)
      expect(await winners(() => store.take(ME, 'actions', 'a'))).toEqual([{ ...action, status: 'executing' }])
    })

    it('redacts what is written and what is expected', async () => {
      // Puts the owner's name into the replacement, so that the results show which owner was
      // passed along.
      store.setRecordRedactor((owner, value) => JSON.parse(JSON.stringify(value).replaceAll('hunter2', `<${owner}>`)))

      await store.put(ME, 'notes', { id: 'a', text: 'hunter2' })
      await store.insertIfAbsent('other', 'notes', { id: 'b', text: 'hunter2' })
      // The stored text is already redacted, so the expected value has to pass the redactor too;
      // compared as given, 'hunter2' would never match.
      await store.compareAndSwap(ME, 'notes', 'a', { text: 'hunter2' }, { more: ['hunter2'] })

      expect(await store.get(ME, 'notes', 'a')).toEqual({ id: 'a', text: '<local-user>', more: ['<local-user>'] })
      expect(await store.get('other', 'notes', 'b')).toEqual({ id: 'b', text: '<other>' })
    })
  })

  describe('actions', () => {
    // The task's state matters only for 'executing', so the action of a queued task can still be
    // denied. 20:00 at +08:00 is 12:00 UTC, equal to `NOW`: expiry must lie strictly later, and
    // instants are compared, not their text.
    it.each<[string, Record<string, unknown>, string, boolean]>([
      ['without a task', {}, 'executing', true],
      ['with a null task', { taskId: null }, 'executing', true],
      ['of a running task', { taskId: 'running' }, 'executing', true],
      ['of a waiting task', { taskId: 'waiting_approval' }, 'executing', true],
      ['of a queued task', { taskId: 'queued' }, 'executing', false],
      ['of a queued task', { taskId: 'queued' }, 'denied', true],
      ["of another owner's task", { taskId: 'theirs' }, 'executing', false],
      ['that expires this instant', { expiresAt: '2030-01-01T20:00:00+08:00' }, 'denied', false],
      ['that was refused', { status: 'denied' }, 'executing', false],
    ])('claim of an action %s, %j, as %s: %s', async (_name, fields, status, claimed) => {
      // Each task is named after its status, so a case chooses the state of its task through
      // `taskId`.
      for (const id of ['running', 'waiting_approval', 'queued']) await seed('tasks', { id, status: id })
      await seed('tasks', { id: 'theirs', status: 'running' }, { owner: 'other' })
      // Has the action's id and status but another kind. Its expiry can't be cast to a timestamp,
      // so a claim that strayed beyond actions would raise an error or change the wrong row.
      await seed('sessions', { id: 'a', status: 'awaiting_review', expiresAt: 'no date' })
      // Expires one millisecond after `NOW`, the nearest value that still counts as open. The
      // case's fields come last and override these.
      const action = { id: 'a', status: 'awaiting_review', expiresAt: '2030-01-01T12:00:00.001Z', ...fields }
      await seed('actions', action)

      // Runs before the owner's claim, which would fail in turn if this one had changed the
      // action.
      expect(await store.claim('other', 'a', status, NOW)).toBeUndefined()
      expect(await store.claim(ME, 'a', status, NOW)).toEqual(claimed ? { ...action, status } : undefined)
      expect(await touched()).toEqual(claimed ? ['a'] : [])
    })

    it("marks every owner's executing actions as unknown, without moving them in lists", async () => {
      await seed('actions', { id: 'a', status: 'executing', title: 'mail' }, { owner: 'other' })
      await seed('actions', { id: 'b', status: 'awaiting_review' })
      await seed('tasks', { id: 'c', status: 'executing' })

      await store.recoverInterruptedActions()

      expect(await store.get('other', 'actions', 'a')).toEqual({
        id: 'a',
        title: 'mail',
        status: 'outcome_unknown',
        error: 'Server restarted during execution. Check the provider before creating another action.',
      })
      expect(await store.get(ME, 'actions', 'b')).toEqual({ id: 'b', status: 'awaiting_review' })
      expect(await store.get(ME, 'tasks', 'c')).toEqual({ id: 'c', status: 'executing' })
      // Recovery leaves `updated_at` alone, so the lists, which are sorted by it, keep their
      // order.
      expect(await touched()).toEqual([])
    })

    it('withdraws the card of a command that Codex waited to run', async () => {
      const chat = { threadId: 't', continuedAt: null }
      // `nativeItemId` inside `data` is what marks the card for cancelling. The other card differs
      // only in lacking it and goes on awaiting review.
      await seed('actions', { id: 'codex', status: 'awaiting_review', chat, data: { nativeItemId: 'item' } })
      await seed('actions', { id: 'ours', status: 'awaiting_review', chat, data: { command: 'ls' } })

      await store.recoverInterruptedActions()

      // The time is set within `chat` without losing `threadId`. It is taken from the clock during
      // recovery, so only its type is checked.
      const continued = { ...chat, continuedAt: expect.any(String) }
      expect(await store.get(ME, 'actions', 'codex')).toMatchObject({ status: 'cancelled', chat: continued })
      expect(await store.get(ME, 'actions', 'ours')).toMatchObject({ status: 'awaiting_review', chat })
    })
  })

  describe('goals', () => {
    it('ticks milestones in place, also at the same time', async () => {
      // The ids are in neither rising order nor order of completion, so a rebuilt list that lost
      // its original order would show.
      await seed('goals', { id: 'g', milestones: [{ id: 'z', title: 'Z' }, { id: 'm' }, { id: 'a', done: true }] })
      // Null milestones must count as none; unpacking them as an array would raise an error.
      await seed('goals', { id: 'bare', milestones: null })

      expect(await store.setMilestoneDone(ME, 'g', 'unknown', true)).toBeUndefined()
      expect(await store.setMilestoneDone(ME, 'bare', 'z', true)).toBeUndefined()
      expect(await touched()).toEqual([])

      // Both calls rewrite the same list. If one worked from a copy read before the other's write,
      // a tick would be lost.
      const results = await Promise.all([
        store.setMilestoneDone(ME, 'g', 'z', true),
        store.setMilestoneDone(ME, 'g', 'a', false),
      ])
      // Either call may come second, and only that one yields both changes, so the position of the
      // result is left open.
      expect(results).toContainEqual({
        id: 'g',
        milestones: [{ id: 'z', title: 'Z', done: true }, { id: 'm' }, { id: 'a', done: false }],
      })
      expect(await touched()).toEqual(['g'])
    })

    // A missing list and an empty one both count as unfilled. A list with any entry is kept as it
    // is, and the call yields `false`.
    it.each([
      [undefined, true],
      [[], true],
      [[{ id: 'own' }], false],
    ])('fills the milestones of a goal that has %j: %s', async (milestones, filled) => {
      await seed('goals', { id: 'g', milestones })

      expect(await store.fillEmptyMilestones(ME, 'g', [{ id: 'new' }])).toBe(filled)
      expect(await store.get(ME, 'goals', 'g')).toEqual({ id: 'g', milestones: filled ? [{ id: 'new' }] : milestones })
    })
  })

  it('saves refreshed tokens only for the connection that is still signed in', async () => {
    // The record's id is the same for any sign-in, so only `connectionId` tells the present one
    // from an earlier one.
    await seed('credentials', { id: 'google', connectionId: 'second', secret: 'old' })

    expect(await store.updateCredential(ME, 'second', 'fresh')).toBe(true)
    // Comes after the successful update, so the last check also shows that the late token didn't
    // overwrite 'fresh'.
    expect(await store.updateCredential(ME, 'first', 'stale')).toBe(false)
    expect(await store.get(ME, 'credentials', 'google')).toMatchObject({ connectionId: 'second', secret: 'fresh' })
  })
}

/*
 * Runs one set of migration tests on the embedded engine and, where there is one, on a PostgreSQL
 * server. Most of the tests bring an empty database to the version before the one in question,
 * insert rows in the shape of that time, take the one step and compare what is stored. The number
 * that opens a test's name is the version it migrates to. `migrationContract` opens a database
 * before each test and closes it after.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { emptyDatabase, hasPostgres, newPostgresDatabase } from '../../../test/database.ts'
import { sha256Hex } from '../util/hash.ts'
import type { DatabaseHandle } from './database.ts'
import { migrate } from './migrate.ts'
import { createPool, poolDatabase } from './pool.ts'
import { migrations } from './schema.ts'
import { jsonb } from './store.ts'

/**
 * `OLD` is the update time of a record unless a test says otherwise; `NEWER` marks the one that
 * should win or lose by its age.
 */
const OLD = '2020-01-01T00:00:00Z'
const NEWER = '2021-01-01T00:00:00Z'

describe('on the embedded engine', () =>
  migrationContract(async () => {
    // A schema of its own on the shared engine stands in for a new database, which would take seconds.
    const db = await emptyDatabase()
    await db.query('create schema unmigrated')
    // Tables named without a schema are now created and found in the new one. The setting lasts
    // because the engine has a single connection.
    await db.query('set search_path = unmigrated')
    return {
      ...db,
      // Replaces the handle's own `close`, which would end the engine that other tests share. The
      // search path goes back first, so that later statements don't look in a schema that is gone.
      async close() {
        await db.query('set search_path = public')
        await db.query('drop schema unmigrated cascade')
      },
    }
  }))

describe.skipIf(!hasPostgres)('on a PostgreSQL server', () => {
  migrationContract(async () => poolDatabase(createPool(await newPostgresDatabase())))

  it('lets several servers migrate a new database at once', async () => {
    const url = await newPostgresDatabase()
    const servers = Array.from({ length: 4 }, () => poolDatabase(createPool(url)))
    // Connects each pool beforehand, so that the four migrations start together and not one by one
    // as their connections come up.
    await Promise.all(servers.map((db) => db.query('select 1')))

    // Waits for all four even when one fails, so that no pool is closed under a running migration,
    // and the failures can be listed below.
    const results = await Promise.allSettled(servers.map((db) => migrate(db)))
    await Promise.all(servers.map((db) => db.close()))

    expect(results.filter((result) => result.status === 'rejected')).toEqual([])
  })
})

function migrationContract(open: () => Promise<DatabaseHandle>) {
  let db: DatabaseHandle
  beforeEach(async () => {
    db = await open()
  })
  afterEach(() => db.close())

  const rows = async (sql: string) => (await db.query(sql)).rows
  // Version n means that the first n migrations have run: `migrateTo(6)` stops before
  // `migrations[6]`, which is the step to version 7.
  const migrateTo = (version: number) => migrate(db, migrations.slice(0, version))
  // The values go in by position, so owner, kind, id, data and update time have to be the first
  // five columns at the version reached. Further columns get their defaults.
  const record = (kind: string, id: string, data: object, { owner = 'me', at = OLD } = {}) =>
    db.query('insert into records values ($1, $2, $3, $4::jsonb, $5)', [owner, kind, id, jsonb(data), at])

  it('brings a new database to the current version, accepts that, and refuses a newer one', async () => {
    await migrate(db)
    // A second run at the current version changes nothing and must not fail.
    await migrate(db)
    expect(await rows('select * from schema_version')).toEqual([{ id: 1, version: migrations.length }])

    // One more than this code knows, as a newer release would leave it. The refusal must not touch
    // the number, or that release would repeat its migration.
    await db.query(`update schema_version set version = ${migrations.length + 1}`)
    await expect(migrate(db)).rejects.toThrow('数据来自更新的版本，请使用新版墨萤打开。')
    expect(await rows('select version from schema_version')).toEqual([{ version: migrations.length + 1 }])
  })

  it('rolls a failing migration back whole, and keeps the ones before it', async () => {
    // Each inner list is one migration. The second creates its table and then divides by zero,
    // which is PostgreSQL's error 22012. `to_regclass` answers null for a table that doesn't
    // exist, so it shows that `two` went with the rollback while `one` and version 1 stayed.
    const failing = migrate(db, [['create table one ()'], ['create table two ()', 'select 1 / 0']])

    await expect(failing).rejects.toMatchObject({ code: '22012' })
    expect(
      await rows(
        `select version, to_regclass('one')::text as one, to_regclass('two')::text as two from schema_version`,
      ),
    ).toEqual([{ version: 1, one: 'one', two: null }])
  })

  it('7 moves memories into their table, the newest of equal ones', async () => {
    await migrateTo(6)
    // Equal means the same owner, scope and text, without outer spaces and in lower case. So `a`
    // and `b` share the digest of `likes tea`, and `a` stays because it is newer.
    await record('memories', 'a', { text: '  Likes TEA ', source: ' chat ' }, { at: NEWER })
    await record('memories', 'b', { text: 'likes tea' })
    // The same text in another scope is a memory of its own. A blank source becomes `You`.
    await record('memories', 'c', { text: 'likes tea', scope: 'agent:bo', source: ' ' })
    // An empty scope counts as `user`, which makes `d` and `e` equal. Their times are equal too,
    // and the larger id stays. Only spaces are trimmed, so the tab and the line break remain.
    await record('memories', 'd', { text: '\ttie\n', scope: '' })
    await record('memories', 'e', { text: '\ttie\n' })
    // One character too long in both fields: they are cut to 6000 and 500, and the digest is taken
    // of the cut text.
    await record('memories', 'f', { text: '长'.repeat(6001), source: 's'.repeat(501) })
    // Neither a blank text nor a missing one becomes a memory.
    await record('memories', 'g', { text: '   ' })
    await record('memories', 'h', {})
    await record('memories', 'i', { text: 'likes tea' }, { owner: 'other' })
    await record('notes', 'j', { text: 'no memory' })

    await migrateTo(7)

    expect(await rows('select * from memories_v2 order by id')).toMatchObject([
      {
        id: 'a',
        content: 'Likes TEA',
        provenance: 'chat',
        digest: sha256Hex('likes tea'),
        updated_at: new Date(NEWER),
      },
      { id: 'c', scope: 'agent:bo', provenance: 'You' },
      { id: 'e', content: '\ttie\n', scope: 'user', provenance: 'You' },
      { id: 'f', content: '长'.repeat(6000), provenance: 's'.repeat(500), digest: sha256Hex('长'.repeat(6000)) },
      { id: 'i', owner: 'other' },
    ])
    // The old records go, including those that were not taken over; other kinds stay.
    expect(await rows('select id from records')).toEqual([{ id: 'j' }])
  })

  it('7 takes a creation time that exists, and is stopped by none', async () => {
    // What is stored as `createdAt`, and the time expected from it. An offset is worked in:
    // midnight at -23:30 is 23:30 UTC of the same day. Days that don't exist, hour 24, a time
    // without an offset and anything that is no timestamp fall back to the record's update time,
    // `OLD`. 2024 has a 29 February and 2023 has none.
    const times: [unknown, string][] = [
      ['2024-02-29T08:00:00+08:00', '2024-02-29T00:00:00Z'],
      ['2024-03-31T23:59:59.123000Z', '2024-03-31T23:59:59.123Z'],
      ['2024-01-01T00:00:00-23:30', '2024-01-01T23:30:00Z'],
      ['2023-02-29T00:00:00Z', OLD],
      ['2024-02-30T00:00:00Z', OLD],
      ['2024-13-01T00:00:00Z', OLD],
      ['2024-01-01T24:00:00Z', OLD],
      ['2024-01-01T00:00:00', OLD],
      ['yesterday', OLD],
      [1700000000000, OLD],
      [undefined, OLD],
    ]
    await migrateTo(6)
    for (const [place, [createdAt]] of times.entries()) {
      // The texts differ so that no two of these memories are merged as equal.
      await record('memories', `${place}`, { text: `${place}`, createdAt })
    }

    await migrateTo(7)

    // Ordered as numbers, since as text the id 10 would come before 2.
    expect(await rows('select created_at from memories_v2 order by id::int')).toEqual(
      times.map(([, expected]) => ({ created_at: new Date(expected) })),
    )
  })

  it('16 gives every stored message its kind, and gets past runs without messages', async () => {
    // Each message with its expected kind. An `actionId` or `approvalId` decides first, even when
    // its value is null, as in the third. Then an assistant's tool calls make it `progress`, but
    // an empty list or null doesn't. A role that isn't known counts as `system`.
    const kinds: [Record<string, unknown> & { metadata?: object | null }, string][] = [
      [{ role: 'user', metadata: { from: 'phone', kind: 'stale' } }, 'reply'],
      [{ role: 'assistant', actionId: 'a', toolCalls: [{}] }, 'approval'],
      [{ role: 'tool', approvalId: null }, 'approval'],
      [{ role: 'assistant', toolCalls: [{}] }, 'progress'],
      [{ role: 'assistant', toolCalls: [] }, 'reply'],
      [{ role: 'assistant', toolCalls: null, metadata: null }, 'reply'],
      [{ role: 'tool' }, 'progress'],
      [{ role: 'reasoning' }, 'progress'],
      [{ role: 'system' }, 'system'],
      [{ role: 'developer' }, 'system'],
    ]
    await migrateTo(15)
    await db.query(`insert into threads (id, owner) values ('t', 'me')`)
    await db.query(
      `insert into runs (id, thread_id, events, messages, byte_size)
       values ('full', 't', '[]', $1::jsonb, 0), ('empty', 't', '[]', '[]', 0)`,
      [jsonb(kinds.map(([message]) => message))],
    )

    await migrateTo(16)

    // The kind is written both on the message and in its metadata, which is created when missing
    // or null. Other metadata stays, such as `from`, while the `stale` kind is replaced.
    expect(await rows('select messages from runs order by seq')).toEqual([
      { messages: kinds.map(([message, kind]) => ({ ...message, kind, metadata: { ...message.metadata, kind } })) },
      { messages: [] },
    ])
  })

  it('17 summarises actions and keeps their update time', async () => {
    const why = '这项操作需要你确认后才会执行。'
    // Each action leaves out what the one before it took its place from, so together they show the
    // order for `where`: `cwd`, the title of the page seen, `server`, `account`, and last a fixed
    // text for this computer. A given reason is kept, otherwise `why` is the standard sentence.
    // The fourth shows that an older summary is replaced.
    const summaries: [object, object][] = [
      [
        { kind: 'computer.command', title: 'ls', data: { cwd: '/home', seen: { title: 'Page' }, reason: 'Look' } },
        { what: '在本机运行命令', where: '/home', why: 'Look' },
      ],
      [
        { title: 'Click', data: { cwd: null, seen: { title: 'Page' }, server: 'mcp' } },
        { what: 'Click', where: 'Page', why },
      ],
      [
        { title: 'Call', account: 'me@example.com', data: { server: 'mcp' } },
        { what: 'Call', where: 'mcp', why },
      ],
      [
        { title: 'Mail', account: 'me@example.com', summary: { old: true } },
        { what: 'Mail', where: 'me@example.com', why },
      ],
      [{ title: 'Bare' }, { what: 'Bare', where: '这台电脑', why }],
    ]
    await migrateTo(16)
    for (const [place, [action]] of summaries.entries()) await record('actions', `${place}`, action)

    await migrateTo(17)

    expect(await rows('select data, updated_at from records order by id')).toEqual(
      summaries.map(([action, summary]) => ({ data: { ...action, summary }, updated_at: new Date(OLD) })),
    )
  })

  it("18 switches off the user's live memories about names", async () => {
    await migrateTo(17)
    // `a` to `d` each phrase a name differently, for the user or for the assistant. `e` is about
    // something else, `f` belongs to an agent and `g` is deleted, so these three stay switched on.
    await db.query(`insert into memories_v2 (owner, id, content, scope, deleted_at) values
      ('me', 'a', '请叫我小王', 'user', null), ('me', 'b', '我叫小王', 'user', null),
      ('me', 'c', '给你起名小墨', 'user', null), ('me', 'd', '你是小墨', 'user', null),
      ('me', 'e', '喜欢茶', 'user', null), ('me', 'f', '你是小墨', 'agent:bo', null), ('me', 'g', '你是小墨', 'user', now())`)

    await migrateTo(18)

    expect(await rows('select array_agg(id order by id) as ids from memories_v2 where not enabled')).toEqual([
      { ids: ['a', 'b', 'c', 'd'] },
    ])
  })

  it('19 gives a goal the agent of its oldest task', async () => {
    await migrateTo(18)
    // For `g1` the task `a` is newer and drops out. `b` and `c` are equally old, so the smaller id
    // decides and the goal gets `first`, though `c` was inserted earlier.
    await record('goals', 'g1', { agentId: null })
    await record('tasks', 'a', { goalId: 'g1', agentId: 'late' }, { at: NEWER })
    await record('tasks', 'c', { goalId: 'g1', agentId: 'tie' })
    await record('tasks', 'b', { goalId: 'g1', agentId: 'first' })
    // `g2` already has an agent and keeps it. The only task that names `g3` belongs to another
    // owner, which leaves `default`.
    await record('goals', 'g2', { agentId: 'own' })
    await record('tasks', 'd', { goalId: 'g2', agentId: 'helper' })
    await record('goals', 'g3', {})
    await record('tasks', 'e', { goalId: 'g3', agentId: 'theirs' }, { owner: 'other' })

    await migrateTo(19)

    expect(await rows(`select data, agent_id from records where kind = 'goals' order by id`)).toEqual(
      ['first', 'own', 'default'].map((agentId) => ({ data: { agentId }, agent_id: agentId })),
    )
  })

  it("26 counts each run's calls of unknown usage", async () => {
    await migrateTo(25)
    await db.query(`insert into run_usage (id, owner) values ('r1', 'me'), ('r2', 'me')`)
    // Zero tokens are a known usage, so `a` isn't counted. In `b` one number is null and in `c`
    // one is missing, which makes two for `r1`. The call `d` names `r2` but has another owner, so
    // `r2` stays at 0.
    await record('model-call-usage', 'a', { runId: 'r1', promptTokens: 0, completionTokens: 0 })
    await record('model-call-usage', 'b', { runId: 'r1', promptTokens: 1, completionTokens: null })
    await record('model-call-usage', 'c', { runId: 'r1', completionTokens: 1 })
    await record('model-call-usage', 'd', { runId: 'r2' }, { owner: 'other' })

    await migrateTo(26)

    expect(await rows('select unknown_calls from run_usage order by id')).toEqual([
      { unknown_calls: 2 },
      { unknown_calls: 0 },
    ])
  })

  it('31 empties the copies of mails, but not the mails of the sample', async () => {
    await migrateTo(30)
    // Having a `connectionId` is what marks a mail as a copy. The sample has none, and the note
    // has one but is no mail, so both keep their bodies. The copy keeps its other fields.
    await record('mail', 'copy', { subject: '合同', body: '正文', connectionId: 'c' })
    await record('mail', 'sample', { body: '正文' })
    await record('notes', 'note', { body: '正文', connectionId: 'c' })

    await migrateTo(31)

    expect(await rows('select data from records order by id')).toEqual([
      { data: { subject: '合同', body: '', connectionId: 'c' } },
      { data: { body: '正文', connectionId: 'c' } },
      { data: { body: '正文' } },
    ])
  })
}

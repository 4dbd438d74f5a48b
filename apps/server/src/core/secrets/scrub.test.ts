/*
 * Fills a database with a credential that was typed before it was saved, runs
 * scrubCredentialHistory over it and compares whole rows before and after. In the first three
 * tests setUp writes the same history for two owners and saves the credential for ann alone, so
 * bob's rows show whether a scrub strays. The last two need a PostgreSQL server, since they let a
 * second transaction compete for locks while the scrub holds its own.
 */
import { expect, onTestFinished, test } from 'vitest'
import { scrubAgents } from '#chat/agents/scrub.ts'
import { Threads } from '#chat/threads/store.ts'
import { hasPostgres, newPostgresDatabase } from '../../../test/database.ts'
import { memoryBench } from '../../../test/memory.ts'
import { emptySecrets } from '../../../test/secrets.ts'
import { SCRUBS } from '../../composition/scrubs.ts'
import { createStore } from '../db/open.ts'
import { jsonb, type Store } from '../db/store.ts'
import { MODELS_MODULE, readSettingsDocument, writeSettingsDocument } from '../settings/documents.ts'
import { settlesWithin } from '../util/abort.ts'
import { labelledReferenceTo } from './notation.ts'
import { type Scrub, scrubCredentialHistory } from './scrub.ts'

const VALUE = 'typed-before-it-was-saved'
const SAVED = labelledReferenceTo('MCP_A')

const said = (content: string) => [{ id: 'm', role: 'user', content }]

/**
 * Puts VALUE into columns of text and into JSON documents, alone and inside longer texts. Run ids
 * repeat between owners, while thread ids begin with the owner.
 */
async function addHistory(store: Store, owner: string) {
  const thread = (id: string, name: string) =>
    store.query('insert into threads (id, owner, name, todos) values ($1, $2, $3, $4::jsonb)', [
      `${owner}-${id}`,
      owner,
      name,
      jsonb([{ content: `sign in with ${VALUE}`, status: 'pending' }]),
    ])
  const run = (id: string, events: unknown[], messages: unknown[], meta?: unknown) =>
    store.query(
      `insert into runs (id, thread_id, events, messages, meta, byte_size)
       values ($1, $2, $3::jsonb, $4::jsonb, $5::jsonb, 0)`,
      [id, `${owner}-derived`, jsonb(events), jsonb(messages), jsonb(meta)],
    )
  // A title cut from the value: 'typed-before-it-was-…'. It doesn't contain the whole of VALUE, so
  // the test has to expect its replacement separately.
  await thread('derived', `${VALUE.slice(0, 20)}…`)
  await thread('renamed', `about ${VALUE}`)
  await run('run', [{ delta: VALUE }], said(VALUE))
  // Holds no credential, so its row has to come out unchanged, with its byte_size still 0.
  await run('draft', [], said('a later message'), { kind: 'draft', messagesMode: 'tail-v1' })
  await run('summary', [], [], { kind: 'summary', content: VALUE })
  await store.put(owner, 'tasks', { id: 't', title: VALUE })
  await writeSettingsDocument(store, owner, 'notes', { text: VALUE })
  // The second parameter fills the three columns of text, the third the four of JSON.
  await store.query(
    `insert into memories_v2 (id, owner, content, provenance, subject, origin, corrections, observation, lesson)
     values ('m', $1, $2, $2, $2, $3::jsonb, $3::jsonb, $3::jsonb, $3::jsonb)`,
    [owner, VALUE, jsonb([{ text: VALUE }])],
  )
}

/**
 * Selects every column, so a change that a scrub makes beside the texts shows up too. Threads are
 * ordered by id and runs by seq, which lets the tests pick rows by index.
 */
async function everything(store: Store, owner: string) {
  const rows = async (from: string) => (await store.query(`select * from ${from}`, [owner])).rows
  return {
    threads: await rows('threads where owner = $1 order by id'),
    runs: await rows(`runs where thread_id = $1 || '-derived' order by seq`),
    records: await rows('records where owner = $1'),
    settings: await rows('settings where owner = $1'),
    memories: await rows('memories_v2 where owner = $1'),
  }
}

/**
 * The history has to come first: it stands for what was written while the value was still unknown.
 * Saving it makes references know it, but rewrites no row.
 */
async function setUp() {
  const { store, secrets, references } = await emptySecrets()
  await addHistory(store, 'ann')
  await addHistory(store, 'bob')
  await secrets.set('ann', 'MCP_A', VALUE)
  return { store, references }
}

test("a credential leaves all of its owner's history, and nothing else changes", async () => {
  const { store, references } = await setUp()
  const [ann, bob] = [await everything(store, 'ann'), await everything(store, 'bob')]
  await scrubCredentialHistory(store, 'ann', references, SCRUBS)

  // Going through JSON turns dates into strings, so the result below takes the same way before it
  // is compared.
  const expected = JSON.parse(JSON.stringify(ann).replaceAll(VALUE, SAVED))
  const bytes = (...parts: unknown[]) => Buffer.byteLength(parts.map((part) => JSON.stringify(part)).join(''))
  expected.threads[0].name = SAVED
  // A rewritten run gets its size counted anew. This one has no meta, so events and messages make
  // up the sum; for the summary only meta counts, not its two empty lists.
  expected.runs[0].byte_size = bytes([{ delta: SAVED }], said(SAVED))
  expected.runs[2].byte_size = bytes({ kind: 'summary', content: SAVED })
  expect(JSON.parse(JSON.stringify(await everything(store, 'ann')))).toEqual(expected)
  // A meta that was absent must stay an SQL null; a JSON null would not match this condition. Two
  // rows, because ann and bob each have a run with this id.
  expect((await store.query(`select from runs where id = 'run' and meta is null`)).rows).toHaveLength(2)
  expect(await everything(store, 'bob')).toEqual(bob)
})

// Here the credential is also part of a host name. Replacing it there would break the address, so
// the settings document of the models is left out of the scrub.
test('the address of a model stays whole', async () => {
  const { store, references } = await setUp()
  const models = { profiles: [{ baseURL: `https://${VALUE}.example.com` }] }
  await writeSettingsDocument(store, 'ann', MODELS_MODULE, models)
  await scrubCredentialHistory(store, 'ann', references, SCRUBS)
  expect(await readSettingsDocument(store, 'ann', MODELS_MODULE)).toEqual(models)
})

test('a scrub that fails late changes nothing', async () => {
  const { store, references } = await setUp()
  const before = await everything(store, 'ann')
  // Throws only for a value that is exactly VALUE. Of the columns filled above, only those of text
  // in memories_v2 hold it so; the thread names differ from it, and the other places wrap it in
  // JSON. Rows rewritten before that have to be rolled back.
  const failingAtMemories = {
    sanitize<T>(owner: string, value: T): T {
      if (value === VALUE) throw new Error('late failure')
      return references.sanitize(owner, value)
    },
  }
  await expect(scrubCredentialHistory(store, 'ann', failingAtMemories, SCRUBS)).rejects.toThrow('late failure')
  expect(await everything(store, 'ann')).toEqual(before)
})

test.skipIf(!hasPostgres)('on a PostgreSQL server, a scrub and a running turn do not deadlock', async () => {
  const store = await createStore({ databaseUrl: await newPostgresDatabase() })
  onTestFinished(() => store.close())
  const threads = await Threads.create(store)
  await threads.ensureThread({ id: 't', owner: 'ann', agentId: 'default' })
  const turn = { threadId: 't', runId: 'r', base: { runId: null, seq: 0 }, events: [] }
  // Called twice with the same run: first to create the draft, then to replace it while the scrub
  // is under way.
  const writeDraft = () => {
    const messages = [{ id: 'changing', role: 'user' as const }]
    return threads.runs.writeDraft({ ...turn, messages, createdAt: new Date().toISOString() })
  }
  await writeDraft()

  // The turn replaces its draft when the scrub has taken its first locks.
  let replaced: Promise<void> | undefined
  // Starts the replacement after the scrub's first statement, and only once. Each statement then
  // gives it up to 200 ms, because a wait without limit would hang as soon as the draft needs a
  // lock that the scrub keeps until its end.
  const interrupted: Pick<Store, 'transaction'> = {
    transaction: (work) =>
      store.transaction((query) =>
        work(async <Row>(...statement: Parameters<typeof query>) => {
          const result = await query<Row>(...statement)
          replaced ??= writeDraft()
          await settlesWithin(replaced, 200)
          return result
        }),
      ),
  }
  // Nothing is replaced here, as only the locks matter. The draft may finish late, but it must not
  // fail.
  await scrubCredentialHistory(interrupted, 'ann', { sanitize: (_owner, value) => value }, SCRUBS)
  await expect(replaced).resolves.toBeUndefined()
})

test.skipIf(!hasPostgres)('nor do a scrub and the deletion of an agent that has no thread', async () => {
  const store = await createStore({ databaseUrl: await newPostgresDatabase() })
  onTestFinished(() => store.close())
  const { agents, addAgent } = await memoryBench(store)
  await addAgent('lin')
  await store.put('ann', 'goals', { id: 'goal', agentId: 'lin' })

  let deleted: Promise<void> | undefined
  // Takes a place among the scrubs to start the deletion in a transaction of its own, while the
  // scrub's is still open. The wait is limited, since the deletion may need locks that are
  // released only when the scrub ends.
  const deleteMeanwhile: Scrub = async () => {
    deleted = store.transaction((query) => agents.removeIn(query, 'ann', 'lin'))
    await settlesWithin(deleted, 200)
  }
  // Right after the agents are scrubbed and before what follows them. toSpliced makes a copy, so
  // the shared list stays as it was.
  const scrubs = SCRUBS.toSpliced(SCRUBS.indexOf(scrubAgents) + 1, 0, deleteMeanwhile)
  await scrubCredentialHistory(store, 'ann', { sanitize: (_owner, value) => value }, scrubs)
  await expect(deleted).resolves.toBeUndefined()
})

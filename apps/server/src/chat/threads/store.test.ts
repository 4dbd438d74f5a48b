/*
 * Checks what threads remember against what their rows hold. Scripted turns go through
 * `threadRunner`, and the results are read back through `Threads`. Where a test passes an earlier
 * server or its store to `threadRunner`, it gets new threads over the same rows, as after a
 * restart. Rows changed by direct SQL therefore come before that second runner, unless the test is
 * about memory catching up. The last test needs no database and works on the cache alone.
 */
import { EventType } from '@ag-ui/core'
import { zovActionPrefix } from '@assistant/domain/zov'
import { expect, test } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { captureLog } from '../../../test/log.ts'
import { saying, scripted, text, threadRunner } from '../../../test/threads.ts'
import type { AgentEvent } from '../engine/agent.ts'
import type { ChatMessage } from '../messages/types.ts'
import { ThreadCache } from './cache.ts'
import { ThreadNotFoundError } from './errors.ts'

const agentId = 'default'

// PostgreSQL can store neither a NUL character nor half a surrogate pair in JSON, so both are put
// in on purpose. If they were replaced only on the way to the rows, memory and a fresh load would
// differ.
test('each message has the time of its own turn, and memory equals the rows', async () => {
  const server = await threadRunner()
  await server.start('一\0', saying('1')).done
  // Reads the events after the first turn already, so that the later comparison also covers events
  // remembered before more turns came.
  await server.threads.events(owner, 't')
  const [first] = await server.threads.messages(owner, 't')
  await server.start('二', saying('2')).done
  await server.start('三', saying('3\ud800')).done

  const { threads } = await threadRunner(server)
  // `first` was read before the other two turns. Equal metadata here means that these turns didn't
  // give the message a new time.
  expect((await threads.messages(owner, 't'))[0]).toEqual({ ...first, content: '一\ufffd' })
  expect(await threads.messages(owner, 't')).toEqual(await server.threads.messages(owner, 't'))
  expect(await threads.events(owner, 't')).toEqual(await server.threads.events(owner, 't'))
  expect(threads.getThread(owner, 't')).toEqual({ ...server.threads.getThread(owner, 't'), name: '一\ufffd' })
})

test('a turn leaves earlier messages the very same objects, so that what was measured of them still holds', async () => {
  const server = await threadRunner()
  await server.start('一', saying('1')).done
  const before = await server.threads.runs.head('t')
  await server.start('二', saying('2')).done

  const after = await server.threads.runs.head('t')
  // `includes` compares by identity, so equal copies would fail. The first two are the question
  // and answer of the first turn, the last two those of the second.
  expect(after.messages.map((message) => before.messages.includes(message))).toEqual([true, true, false, false])
})

test('a message stored without a time gets that of the run that first told of it', async () => {
  const server = await threadRunner()
  await server.start('一', scripted(text('1', 'a'))).done
  await server.start('二', saying('2')).done
  const [first, second] = (await server.threads.runs.loadRuns('t')).runs
  // The first run keeps what else it told, but its list is emptied and its time set to 2020. The
  // message `a` is then listed only by the second run, with no time of its own, and must still get
  // the time of the first.
  await server.store.query(`update runs set created_at = '2020-01-01Z', messages = '[]' where id = $1`, [first?.runId])
  await server.store.query(
    `update runs set meta = null, messages = '[{"id":"a","role":"assistant","content":"1"}]' where id = $1`,
    [second?.runId],
  )

  // New threads, because those of `server` still remember the messages as they were before the
  // rows changed.
  const { threads } = await threadRunner(server)
  const at = '2020-01-01T00:00:00.000Z'
  expect(await threads.messages(owner, 't')).toMatchObject([{ metadata: { at } }])
  expect((await threads.lastMessages(owner)).get(agentId)).toMatchObject({ at })
})

test('a run stored while the runs are being loaded is not missed', async () => {
  const before = await threadRunner()
  await before.start('一', saying('1')).done
  const { threads, start } = await threadRunner(before)
  // The turn is started between two loads that aren't awaited one by one. Whichever ends first,
  // the load must not put a list without the second run in the place of one that has it.
  await Promise.all([threads.runs.loadRuns('t'), start('二', saying('2')).done, threads.runs.loadRuns('t')])
  expect((await threads.runs.loadRuns('t')).runs).toHaveLength(2)
})

test('the state follows patches across runs, and skips one that doesn’t apply', async () => {
  captureLog()
  const { threads, start } = await threadRunner()
  // In a JSON patch `replace` fails when its target is missing. So `/x` and `/y` are the patches
  // to be skipped, and those after them must still apply.
  const patch = (path: string): AgentEvent => ({
    type: EventType.STATE_DELTA,
    delta: [{ op: 'replace', path, value: 1 }],
  })
  await start('一', scripted([{ type: EventType.STATE_SNAPSHOT, snapshot: { a: 0, b: 0 } }, patch('/x'), patch('/a')]))
    .done
  expect(await threads.state(owner, 't')).toEqual({ a: 1, b: 0 })
  // No snapshot in this run: `/b` can only apply if the state goes on from the first run.
  await start('二', scripted([patch('/y'), patch('/b')])).done
  expect(await threads.state(owner, 't')).toEqual({ a: 1, b: 1 })
})

test('the first patch of a thread applies to an empty state', async () => {
  const { threads, start } = await threadRunner()
  // `add` needs the parent object to exist, so this fails unless the state begins as an empty
  // object and not as undefined.
  await start('一', scripted([{ type: EventType.STATE_DELTA, delta: [{ op: 'add', path: '/a', value: 1 }] }])).done
  expect(await threads.state(owner, 't')).toEqual({ a: 1 })
})

test('lists newest first, in pages, without hand-offs, archived threads and those of others', async () => {
  const server = await threadRunner()
  for (const id of ['a', 'b', 'c', 'archived', 'sent']) await server.threads.ensureThread({ id, owner, agentId })
  await server.threads.ensureThread({ id: 'foreign', owner: 'other', agentId })
  await server.threads.ensureThread({ id: 'elsewhere', owner, agentId: 'other' })
  await server.threads.updateThread(owner, 'archived', { archived: true })
  await server.store.put(owner, 'classmate-runs', { id: 'r', threadId: 'sent' })
  // Gives all threads the same time, so that after the one turn in `c` the rest can only be
  // ordered by id. It comes before the second runner, since the list is answered at once, without
  // a query that could see the change.
  await server.store.query(`update threads set updated_at = '2020-01-01Z'`)
  const { threads, start } = await threadRunner(server)
  await start('问', saying('答'), { threadId: 'c' }).done

  const list = (options: object) => {
    const page = threads.listOwnerThreads(owner, { agentId, ...options })
    return [page.threads.map(({ id }) => id).join(), page.nextCursor]
  }
  // A cursor is the number of threads to pass over. `abc` and `-1` are no valid ones and begin at
  // the start. From `c,a,b` the first page takes two and points to `2`, where `b` is the last and
  // no cursor follows.
  expect(list({ limit: 2, cursor: 'abc' })).toEqual(['c,a', '2'])
  expect(list({ limit: 1, cursor: '2' })).toEqual(['b', null])
  // At equal times `archived` sorts between `a` and `b`. The hand-off, the other owner's thread
  // and the other agent's stay out even now.
  expect(list({ includeArchived: true, cursor: '-1' })).toEqual(['c,a,archived,b', null])
})

test('a given name stays, and a cleared one comes back from the first words', async () => {
  const { threads, start } = await threadRunner()
  await start('一', saying('1')).done
  await threads.updateThread(owner, 't', { name: '旅行' })
  await start('二', saying('2')).done
  // A missing name changes nothing, whereas `null` clears it. Only a cleared name is filled again
  // by the next turn, and then from the thread's first words `一`, not from the `三` of that turn.
  expect(await threads.updateThread(owner, 't', {})).toMatchObject({ name: '旅行', archived: false })
  expect(await threads.updateThread(owner, 't', { name: null })).toMatchObject({ name: null })
  await start('三', saying('3')).done
  expect(threads.getThread(owner, 't')?.name).toBe('一')
})

test('another owner reads and changes nothing', async () => {
  const { threads, start } = await threadRunner()
  const todos = [{ content: '订票', status: 'pending' as const }]
  expect(await threads.setTodos(owner, 't', agentId, todos)).toBe(true)
  await start('问', scripted([{ type: EventType.STATE_SNAPSHOT, snapshot: { a: 1 } }])).done

  // Writes by another owner are told apart by their results: `false`, undefined or an error. The
  // reads below give the same as an empty thread would, without an error.
  expect(await threads.setTodos('other', 't', agentId, [])).toBe(false)
  expect(await threads.updateThread('other', 't', { name: 'x' })).toBeUndefined()
  await expect(threads.ensureThread({ id: 't', owner: 'other', agentId, sent: true })).rejects.toThrow(
    ThreadNotFoundError,
  )
  const reads = ['messages', 'events', 'getTodos', 'state'] as const
  expect(await Promise.all(reads.map((read) => threads[read]('other', 't')))).toEqual([[], [], [], undefined])
  expect(await threads.getTodos(owner, 't')).toEqual(todos)
  expect(threads.listOwnerThreads(owner, { agentId }).threads).toMatchObject([{ name: '问' }])
})

test('the last message of an agent is the newest real word in its open threads', async () => {
  const { threads, start } = await threadRunner()
  // Three emoji with two joiners between them, seen as one character. A cut by code units or code
  // points could split it.
  const family = '👨‍👩‍👧'
  const user = (id: string, content: ChatMessage['content'], metadata = {}): ChatMessage => ({
    id,
    role: 'user',
    content,
    metadata,
  })
  await start('旧', scripted([]), { threadId: 'old', messages: [user('o', '旧', { at: '2020-01-01T00:00:00Z' })] }).done
  // Only the first of these counts as a real word. Its time can't be parsed, and it must be chosen
  // nonetheless. The choice, the system notice and the blank answer come later in the thread but
  // are passed over.
  const messages = [
    user(
      'words',
      [
        { type: 'text', text: ' 看\n' },
        { type: 'text', text: family.repeat(90) },
      ],
      { at: 'never' },
    ),
    user('choice', `${zovActionPrefix}{}`),
    user('notice', '提示', { kind: 'system' }),
  ]
  await start(undefined, scripted(text(' ', 'blank')), { messages }).done
  await start('问', saying('归档'), { threadId: 'archived' }).done
  await threads.updateThread(owner, 'archived', { archived: true })
  // Marks the thread as a hand-off before its turn, so that the words said there don't count as
  // the agent's last.
  await threads.ensureThread({ id: 'sent', owner, agentId, sent: true })
  await start('问', saying('转交'), { threadId: 'sent' }).done
  await start('问', saying('别人'), { threadId: 'theirs', agentId: 'other' }).done
  await threads.saveSummary('t', { throughMessageId: 'words', content: '摘要', folded: 1 })

  // The line break becomes a single space and the outer one goes. Of 90 families 78 are left,
  // which with `看` and the space makes 80 characters as a reader counts them.
  expect(Object.fromEntries(await threads.lastMessages(owner))).toMatchObject({
    default: { role: 'user', text: `看 ${family.repeat(78)}` },
    other: { role: 'assistant', text: '别人' },
  })
  // Here the blank answer does count: this is the last message as it is stored, not the last with
  // words.
  expect(await threads.lastMessageIds()).toContainEqual({ threadId: 't', messageId: 'blank' })
})

test('the last words are found without reading older threads, also behind a newer one that has none', async () => {
  const { store, threads, start } = await threadRunner()
  const oldIds = ['a', 'b', 'c']
  for (const threadId of oldIds) await start('问', saying('早先'), { threadId }).done
  await start('问', saying('最近'), { threadId: 'latest' }).done
  await threads.ensureThread({ id: 'empty', owner, agentId })
  // `a` becomes the oldest and `c` the newest of the three, all far behind `latest` and `empty`.
  // Rows `a` and `b` are then made unreadable while `c` stays whole, so the search may look one
  // thread past the one it needs, but no further.
  for (const [day, id] of oldIds.entries()) {
    await store.query('update threads set updated_at = $2 where id = $1', [id, `2020-01-0${day + 1}Z`])
  }
  // Whoever reads one of these fails.
  await store.query(`update runs set messages = '1' where thread_id = any($1::text[])`, [oldIds.slice(0, 2)])

  // Must start from the store alone: the first threads already remember what was said and might
  // not read the rows.
  const restarted = await threadRunner({ store })
  expect((await restarted.threads.lastMessages(owner)).get(agentId)).toMatchObject({ text: '最近' })
})

test('the newest summary counts, and is no run', async () => {
  const server = await threadRunner()
  await server.start('问', saying('答')).done
  for (const folded of [1, 2]) {
    // Before the first summary there is none, which counts as 0. Before the second, the one with 1
    // must be the latest.
    expect((await server.threads.latestSummary('t'))?.folded ?? 0).toBe(folded - 1)
    await server.threads.saveSummary('t', { throughMessageId: '问', content: '摘要', folded })
  }
  const { threads, contents } = await threadRunner(server)
  expect(await threads.latestSummary('t')).toMatchObject({ content: '摘要', folded: 2 })
  // The summaries are stored beside the turn, yet neither may be counted as a run or appear among
  // the messages.
  expect((await threads.runs.loadRuns('t')).runs).toHaveLength(1)
  expect(await contents()).toEqual(['问', '答'])
})

test('a scrub of the stored history reaches what is remembered', async () => {
  const { store, threads, runner, start, contents } = await threadRunner()
  await start('hunter2', saying('好')).done
  // Changes the rows without the threads knowing, so they would go on telling the old words.
  // `scrubCredentialCaches` has to bring both the messages and the thread's name into line with
  // the rows.
  await store.query(`update runs set messages = replace(messages::text, 'hunter2', '***')::jsonb`)
  await store.query(`update threads set name = '***'`)
  await runner.scrubCredentialCaches(owner)
  expect([await contents(), threads.getThread(owner, 't')?.name]).toEqual([['***', '好'], '***'])
})

test('of more than 64 idle threads the least recently used is forgotten, but none that is pinned or only remembered', () => {
  const cache = new ThreadCache()
  cache.pinned.add('pinned')
  const ids = ['pinned', 'unsaved', 'used', 'unused']
  const histories = ids.map((id) => cache.history(id))
  // A history with a run that isn't stored exists only in memory, so forgetting it would lose what
  // was said.
  Object.assign(cache.history('unsaved'), { head: { stored: false }, unsaved: [{}] })
  cache.history('used')
  // With `used` and `unused` these make 65 idle histories, one more than may stay. `used` was
  // asked for again just before, so `unused` is the oldest and goes. `pinned` and `unsaved` aren't
  // counted.
  for (let n = 0; n < 63; n++) cache.history(`t${n}`)
  // Asking for a forgotten thread gives a new history, so identity shows which ones were kept.
  // `unused` is asked for last, as bringing it back may push out another.
  expect(ids.map((id, index) => cache.history(id) === histories[index])).toEqual([true, true, true, false])
})

/*
 * Runs one set of tests against the embedded engine and, where there is one, against a PostgreSQL
 * server. The tests drive a thread with scripted agents and look at it from two sides:
 * `messagesByRow` shows how its list is spread over the rows of `runs`, and `contents` what a
 * runner tells of it, often a new one built on the same store, which stands for a restart.
 * Failures are staged by spying on the store's `transaction` and `query`, which must be restored
 * before the store is expected to take anything again. The last test mixes all this at random and
 * compares the thread with a plain list of words.
 */
import { EventType } from '@ag-ui/core'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { createStore } from '#core/db/open.ts'
import { jsonb, type Store } from '#core/db/store.ts'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { scrubCredentialHistory } from '#core/secrets/scrub.ts'
import { emptyStore, hasPostgres, newPostgresDatabase } from '../../../test/database.ts'
import { captureLog } from '../../../test/log.ts'
import { saying, scripted, text, threadRunner, toolCall, untilStopped } from '../../../test/threads.ts'
import type { Agent, AgentEvent } from '../engine/agent.ts'
import type { ChatMessage } from '../messages/types.ts'
import { byteSize } from './rows.ts'
import { scrubThreads } from './scrub.ts'

beforeEach(() => {
  captureLog()
})
afterEach(() => {
  vi.restoreAllMocks()
})

describe('on the embedded engine', () => runsContract(emptyStore))

// The same contract runs again here, since the SQL and its JSON paths must do the same on both
// engines.
describe.skipIf(!hasPostgres)('on a PostgreSQL server', () =>
  runsContract(async () => {
    const store = await createStore({ databaseUrl: await newPostgresDatabase() })
    // `open` is called from within a test, so this closes the store as that very test ends; called
    // once for the whole suite, it would have no test to attach to.
    onTestFinished(() => store.close())
    return store
  }),
)

function runsContract(open: () => Promise<Store>) {
  test('a turn stores what it adds and what it changes, and the whole list only after it has taken some away', async () => {
    const server = await threadRunner({ store: await open() })
    const stored = () => messagesByRow(server.store)
    await server.start('一', saying('1')).done
    await server.start('二', saying('2')).done
    expect(await stored()).toEqual(['一 1', '二 2'])
    // The list keeps its messages and their order, so the row of 一 is written anew and the new row
    // holds just 三.
    await server.start('三', rewriting('1', 'one')).done
    expect(await stored()).toEqual(['一 one', '二 2', '三'])
    await server.start('四', rewriting('2')).done
    // Taking 2 away breaks the rule that the new list begins with the old one. The run then holds
    // all five messages, and the three rows before it are emptied, which read as empty strings
    // here.
    expect(await stored()).toEqual(['', '', '', '一 one 二 三 四'])
    await server.start('五', saying('5')).done
    expect(await stored()).toEqual(['', '', '', '一 one 二 三 四', '五 5'])
    expect(JSON.stringify((await server.store.query('select events from runs')).rows)).not.toContain('SNAPSHOT')
  })

  test('a turn that opens with a change to earlier messages keeps it, and has a draft of only what it adds', async () => {
    const server = await threadRunner({ store: await open() })
    await server.start('一', saying('等审批')).done
    await server.start('二', saying('2')).done
    const base = await server.threads.runs.head('t')
    // Only the content changes. The message keeps its id and place, so `begin` can put the change
    // into the row of 一 and leave 三 alone for the draft.
    const decided = base.messages.map((one) => (one.content === '等审批' ? { ...one, content: '已批准' } : one))
    const messages = [...decided, { id: '三', role: 'user', content: '三' } as const]
    const turn = { threadId: 't', runId: 'new', base, events: [], messages, createdAt: new Date().toISOString() }
    await server.threads.runs.begin({ ...turn, owner, agentId: 'default' }, async () => {})

    expect(await messagesByRow(server.store)).toEqual(['一 已批准', '二 2', '三'])
    const { rows } = await server.store.query<{ events: object[]; messages: object[]; size: number }>(
      'select events, messages, byte_size as size from runs order by seq',
    )
    // Covers the rewritten row too: whoever changes a row's messages has to bring its `byte_size`
    // along.
    for (const { events, messages, size } of rows) expect(size).toBe(byteSize(jsonb(events), jsonb(messages)))
    // `turn` still carries the base that was read before `begin` changed a message. It counts as
    // the next run all the same, because run id and row number are compared, not the messages.
    await server.threads.runs.persist(turn)
    expect(await messagesByRow(server.store)).toEqual(['一 已批准', '二 2', '三'])
    expect(await (await threadRunner(server)).contents()).toEqual(['一', '已批准', '二', '2', '三'])
  })

  test('a draft grows by what each step adds, and a text that still streams stands in it in one piece', async () => {
    const server = await threadRunner({ store: await open() })
    await server.start('一', saying('1')).done
    const rows = () =>
      server.store.query<{ seq: number; events: object[] }>(`select seq, events from runs order by seq`)
    const seqs = async () => (await rows()).rows.map(({ seq }) => seq)
    const turn = stepwise()
    const step = async (events: AgentEvent[]) => {
      // The listener is in place before the events go out, or a step could pass unheard and the
      // wait would never end.
      const stepped = new Promise((resolve) => server.runner.onStep(resolve))
      turn.say([...events, { type: EventType.CUSTOM, name: 'worth-a-draft', value: {} }])
      await stepped
      return seqs()
    }
    server.start('二', turn.agent)
    await turn.begun

    const first = await step([...text('查一下'), ...toolCall('c', { started: true })])
    const second = await step(toolCall('d', { result: '有' }))
    // The step has added one row at the end and left the earlier ones with their numbers.
    expect(second.slice(0, -1)).toEqual(first)
    const streaming = text('口令是 hunter2', 'm')
    await step(streaming.slice(0, 8))
    // The text's last event is held back, so it still streams. Its two steps leave one row beyond
    // `second`, not two, as the half text gives way to the longer one.
    const last = await step(streaming.slice(8, -1))
    expect(last.slice(0, -1)).toEqual(second)
    // The word is whole within one stored row. Split over several events it would not be found
    // here, nor by a search for a credential.
    expect(JSON.stringify((await rows()).rows.at(-1))).toContain('hunter2')

    const [draft] = await server.threads.runs.drafts()
    // The two without content are the calls `c` and `d`. `c` has merely started and has no result,
    // while the result of `d` is kept as JSON, hence the inner quotes.
    expect(draft?.messages.map(({ content }) => content)).toEqual([
      '一',
      '1',
      '二',
      '查一下',
      undefined,
      undefined,
      '"有"',
      '口令是 hunter2',
    ])
  })

  test('a list that another turn’s draft goes on from stays until that turn is stored', async () => {
    const server = await threadRunner({ store: await open(), stopReleaseMs: 10 })
    await server.start('一', saying('1')).done
    await server.start('二', saying('2')).done
    const head = await server.threads.runs.head('t')
    const run = { threadId: 't', runId: 'slow', base: head, events: [], createdAt: new Date().toISOString() }
    const slow = { ...run, messages: [...head.messages, { id: '慢', role: 'user', content: '慢' } as const] }
    await server.threads.runs.writeDraft(slow)

    // This run takes 1 away and so stores a whole list, which would empty the rows of 一 and 二. The
    // draft of `slow` builds on them, so they have to stay, or its list could no longer be put
    // together.
    await server.start('三', rewriting('1')).done
    expect((await server.threads.runs.drafts())[0]?.messages.map(({ content }) => content)).toEqual([
      '一',
      '1',
      '二',
      '2',
      '慢',
    ])
    await server.threads.runs.persist(slow)
    expect((await messagesByRow(server.store)).slice(0, 2)).toEqual(['', ''])
    // The late run is joined to the newer list: 一, 二, 2 and 三 stay in place, and what that list
    // lacks, 1 and 慢, follows. With its draft gone in the same transaction, the two oldest rows
    // could be emptied.
    expect(await (await threadRunner(server)).contents()).toEqual(['一', '二', '2', '三', '1', '慢'])
  })

  test('a commit whose answer was lost tells nothing twice', async () => {
    const server = await threadRunner({ store: await open() })
    await server.start('一', saying('1')).done
    // Bound before the spy takes its place, or the mocks would call themselves.
    const transaction = server.store.transaction.bind(server.store)
    vi.spyOn(server.store, 'transaction')
      .mockImplementationOnce(transaction)
      .mockImplementationOnce(async (work) => {
        // The work is committed for real before the error is thrown, so the row is there although
        // the caller hears of a failure. A repeated `persist` deletes rows of the same run id
        // after the head before it inserts.
        await transaction(work)
        throw new Error('connection lost')
      })
    await server.start('二', saying('2')).done
    expect(await (await threadRunner(server)).contents()).toEqual(['一', '1', '二', '2'])
  })

  test('what the store has refused comes with the next run, without the whole list', async () => {
    const server = await threadRunner({ store: await open() })
    await server.start('一', saying('1')).done
    const refused = vi.spyOn(server.store, 'transaction').mockRejectedValue(new Error('disk'))
    await server.start('二', saying('2')).done
    refused.mockRestore()
    await server.cutOff('三', text('3'))
    // The draft of 三 goes on from 一, the last run that was saved, so its first row brings 二 and 2
    // along but not 一 and 1. Its answer follows in a row of its own.
    expect(await messagesByRow(server.store)).toEqual(['一 1', '二 2', '二 2 三', '3'])
    const restarted = await threadRunner(server)
    // 二 and 2 stand in two rows by now, yet are told once.
    expect(await restarted.contents()).toEqual(['一', '1', '二', '2', '三', '3'])
    await restarted.start('四', saying('4')).done
    expect(await messagesByRow(server.store)).toEqual(['一 1', '二 2', '三 3', '四 4'])
  })

  test('what a full disk has refused is stored once there is room, and told to nobody twice', async () => {
    const server = await threadRunner({ store: await open() })
    const told = vi.fn()
    server.runner.onFullDisk(told)
    await server.start('一', saying('1')).done
    const diskFull = Object.assign(new Error('No space left on device'), { code: '53100' })
    let refused = vi.spyOn(server.store, 'transaction')
    // The store starts to refuse only while 二 is under way, so the turn has begun normally and
    // fails as it ends.
    const untilFull = scripted(text('2'), () => {
      refused = refused.mockRejectedValue(diskFull)
    })
    await server.start('二', untilFull).done
    await server.start('三', saying('3')).done
    // Two turns were refused, but the full disk is reported once.
    expect(told).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ threadId: 't' }))
    await expect(server.runner.storeRefused()).rejects.toThrow(diskFull)

    refused.mockRestore()
    // Two calls at once take turns on the thread. The second finds nothing left to store, so no
    // message is stored twice.
    await Promise.all([server.runner.storeRefused(), server.runner.storeRefused()])
    const said = ['一', '1', '二', '2', '三', '3']
    // Both refused turns end up in one row, as the last one is stored with every message since the
    // saved 一.
    expect(await messagesByRow(server.store)).toEqual(['一 1', '二 2 三 3'])
    expect(await server.contents()).toEqual(said)
    const restarted = await threadRunner(server)
    expect(await restarted.contents()).toEqual(said)
    // Storing them has to remove the drafts of 二 and 三 as well. One left behind would come back as
    // an unfinished turn.
    expect(restarted.runner.unfinishedTurns()).toEqual([])
  })

  test('the first answer of a thread outlives a database that is away as it ends', async () => {
    const server = await threadRunner({ store: await open() })
    const isAway = () => Promise.reject(new Error('connection lost'))
    // With `query` failing too, nothing can be read as the turn ends. The run can be kept in
    // memory because `begin` has already read the head, which is the empty one for a new thread.
    const spies = [vi.spyOn(server.store, 'transaction'), vi.spyOn(server.store, 'query')] as const
    const untilAway = scripted(text('1'), () => {
      for (const spy of spies) spy.mockImplementation(isAway)
    })
    await server.start('一', untilAway).done
    for (const spy of spies) spy.mockRestore()
    expect(await server.contents()).toEqual(['一', '1'])
    await server.runner.storeRefused()
    expect(await (await threadRunner(server)).contents()).toEqual(['一', '1'])
  })

  test('what was refused is stored while a later turn is running, which a stop may cut off', async () => {
    const server = await threadRunner({ store: await open() })
    const refused = vi.spyOn(server.store, 'transaction').mockRejectedValue(new Error('disk'))
    await server.start('一', saying('1')).done
    const later = untilStopped([])
    server.start('二', later)
    await later.spoke
    refused.mockRestore()
    await server.runner.storeRefused()
    // 二 is missing because the store still refused when it began. It gets there by the time the
    // runner has closed.
    expect(await (await threadRunner(server)).contents()).toEqual(['一', '1'])
    await server.runner.close()
    const restarted = await threadRunner(server)
    expect(await restarted.contents()).toEqual(['一', '1', '二'])
    expect(restarted.runner.unfinishedTurns()).toHaveLength(1)
  })

  test('a thread that an earlier release has stored goes on whole, also from its draft', async () => {
    const before = await threadRunner({ store: await open() })
    await before.start('一', saying('1')).done
    await before.start('二', saying('2')).done
    await before.cutOff('三', text('3'))
    // This changes rows behind the cache of `before`, which from here on serves just to pass its
    // store to new runners.
    await storeAsBefore(before)

    const server = await threadRunner(before)
    const said = ['一', '1', '二', '2', '三', '3']
    expect(await server.contents()).toEqual(said)
    await server.start('四', saying('4')).done
    expect(await server.contents()).toEqual([...said, '四', '4'])
    expect(await (await threadRunner(before)).contents()).toEqual([...said, '四', '4'])
  })

  // Keeps `said` as the expected conversation and checks it after each of 40 random happenings.
  // The seed makes a failure repeatable.
  test.each([1, 2, 3])('whatever happens to a thread, it tells all that was said, once (%i)', async (seed) => {
    let server = await threadRunner({ store: await open() })
    const said: string[] = []
    const random = numbersFrom(seed)
    const passwords: string[] = []
    const sanitize = <T>(_owner: string, value: T): T => {
      // Matches a whole content with its quotes, so `saved 答3` is not prefixed again on a later
      // pass. A password that is itself `saved 答3` works too, since the list is applied in the
      // order it grew.
      const replace = (json: string, password: string) =>
        json.replaceAll(`"content":"${password}"`, `"content":"saved ${password}"`)
      return JSON.parse(passwords.reduce(replace, JSON.stringify(value)))
    }
    // Gives undefined for an empty list, which the callers check, as nothing may have been said
    // yet.
    const anyOf = <T>(list: T[]) => list[Math.floor(random() * list.length)]
    // A happening must change `said` just as it changes the thread. `next` does so for new words;
    // the rewriting and the password below edit the entry in place, which `indexOf` finds as the
    // words are unique.
    const happenings: (() => Promise<unknown>)[] = [
      () => server.start(next('问'), saying(next('答'))).done,
      () => server.start(next('问'), scripted([...toolCall(next('c'), { result: 1 }), ...text(next('答'))])).done,
      () => server.cutOff(next('问'), text(next('答'))),
      () => server.runner.appendAssistantMessage(owner, 't', next('通知')),
      () => server.store.query(`update runs set events = '[]' where meta->>'kind' is distinct from 'draft'`),
      async () => {
        const refused = vi.spyOn(server.store, 'transaction').mockRejectedValue(new Error('disk'))
        await server.start(next('问'), saying(next('答'))).done
        refused.mockRestore()
      },
      () => server.runner.storeRefused(),
      async () => {
        const old = anyOf(said)
        if (!old) return
        await server.start(next('问'), rewriting(old, `${old}!`)).done
        said[said.indexOf(old)] += '!'
      },
      async () => {
        const password = anyOf(said)
        if (!password) return
        passwords.push(password)
        said[said.indexOf(password)] = `saved ${password}`
        // A password can linger in three places: in what is written from now on, in the stored
        // rows and in the runner's memory. Leaving one out would let the old word return in a
        // later round.
        server.store.setRecordRedactor(sanitize)
        await scrubCredentialHistory(server.store, owner, { sanitize }, [scrubThreads])
        await server.runner.scrubCredentialCaches(owner)
      },
    ]
    let count = 0
    function next(word: string) {
      const words = `${word}${count++}`
      // `c` names a tool call and is never said, but still uses up a number.
      if (word !== 'c') said.push(words)
      return words
    }

    for (let round = 0; round < 40; round++) {
      await anyOf(happenings)?.()
      // A thread that still runs is taken over by a new runner. Otherwise about one round in five
      // restarts, so that both cached and freshly read lists get compared.
      if (server.runner.activity('t').running || random() < 0.2) server = await threadRunner(server)
      // Leaves out tool calls, which have no content, and their result `1`. No word in `said` can
      // equal it, as each begins with a word before its number.
      const words = (await server.contents()).filter((content) => content !== undefined && content !== '1')
      expect(words).toEqual(said)
    }
  })
}

/** Changes what an earlier message says, or takes it away, as a remote agent may. */
function rewriting(from: string, to?: string): Agent {
  return {
    async run({ messages }, { emit }) {
      const rewritten = messages.flatMap((message): ChatMessage | [] => {
        if (message.content !== from) return message
        // An empty list makes `flatMap` drop the message; a copy with the same id counts as a
        // change to it.
        return to === undefined ? [] : { ...message, content: to }
      })
      emit({ type: EventType.MESSAGES_SNAPSHOT, messages: rewritten })
    },
  }
}

/** Says what it is told to, until the test ends. */
function stepwise() {
  const begun = Promise.withResolvers<void>()
  // Events said before the run has begun go nowhere, so tests wait for `begun` first.
  let emit = (_: AgentEvent) => {}
  const agent: Agent = {
    run(_, run) {
      emit = run.emit
      begun.resolve()
      // Never settles, which keeps the turn running and its draft in the store.
      return new Promise(() => {})
    },
  }
  return {
    agent,
    begun: begun.promise,
    say: (events: AgentEvent[]) => {
      for (const event of events) emit(event)
    },
  }
}

/** What the messages of each row say. */
async function messagesByRow(store: Store): Promise<string[]> {
  // Drafts are rows of `runs` too and show up here. An empty list becomes an empty string.
  const { rows } = await store.query<{ messages: ChatMessage[] }>('select messages from runs order by seq')
  return rows.map(({ messages }) => messages.map(({ content }) => content).join(' '))
}

/** Earlier releases kept the whole list in the newest run, twice, and each draft in one row. */
async function storeAsBefore({ store, threads }: Awaited<ReturnType<typeof threadRunner>>): Promise<void> {
  // Head and drafts are read first, because the updates below wipe the rows they are put together
  // from.
  const { runId, messages } = await threads.runs.head('t')
  const [draft] = await threads.runs.drafts()
  const snapshot = { type: EventType.MESSAGES_SNAPSHOT, messages }
  // `is distinct from` also takes rows whose `meta` is null, which `<>` would pass over.
  await store.query(`update runs set meta = null, messages = '[]' where meta->>'kind' is distinct from 'draft'`)
  await store.query('update runs set messages = $2::jsonb, events = events || $3::jsonb where id = $1', [
    runId,
    jsonb(messages),
    jsonb(snapshot),
  ])
  // Keeps one draft row, the newest of all rows, so the draft has to be the last thing written.
  // The next update gives it everything beyond the head's list: of six messages after a head of
  // four, 三 and 3.
  await store.query(`delete from runs where id like 'draft:%' and seq < (select max(seq) from runs)`)
  await store.query(`update runs set messages = $1::jsonb, events = $2::jsonb where id like 'draft:%'`, [
    jsonb(draft?.messages.slice(messages.length)),
    jsonb(draft?.events),
  ])
}

/** The same ones each time, from 0 to 1. */
function numbersFrom(seed: number): () => number {
  let state = seed
  return () => {
    // The seed must not be 0, which would stay 0. Products remain below 2^53, so they are exact;
    // seed 1 gives 48271 and then about 0.00002.
    state = (state * 48_271) % 2_147_483_647
    return state / 2_147_483_647
  }
}

/*
 * Checks how Proactive takes queued reports to their threads: by a turn in which the agent tells
 * them, by appending the queued words as they are, or not at all. setUp joins a real store,
 * threads and event bus with mocks for the wake, the append, the notifier and the delivery. A test
 * queues rows with report, runs a pass with flush, and then compares the rows' states with the
 * calls that the mocks have seen. Time is passed in too, so that waits of minutes or hours need no
 * waiting.
 */
import { expect, test, vi } from 'vitest'
import { ThreadNotFoundError } from '#chat/threads/errors.ts'
import { Threads } from '#chat/threads/store.ts'
import { type ThreadMessage, TURNS, type TurnRecord } from '#chat/threads/types.ts'
import type { ResultWakeUp, WakeOutcome } from '#chat/triggers/server-turns.ts'
import type { PgliteAgentRunner } from '#chat/turns/runner.ts'
import { MemoryEventBus } from '#core/events/bus.ts'
import { writeSettingsDocument } from '#core/settings/documents.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { captureLog } from '../../../test/log.ts'
import { outcomeText, reportKeyOf } from '../outcomes/wording.ts'
import type { Task } from '../tasks/types.ts'
import { Proactive } from './queue.ts'

const owner = 'ann'
const texts = zhCN.proactive
/**
 * Noon lies within the hours for check-ins, and tasks are created then, so a check-in is visible
 * unless a test moves the time.
 */
const noon = new Date(2030, 5, 10, 12)
const checkIn = { routineId: 'daily-check-in' }
/**
 * The first message has two paragraphs, which shows where a notification takes the first alone and
 * where it keeps the whole text.
 */
const said = [
  { messageId: 'm1', text: '第一段\n\n第二段' },
  { messageId: 'm2', text: '还有' },
]

const told: WakeOutcome = { kind: 'told', messages: said }

/**
 * The cast lets a test name just the fields it is about; plan and state are there so that they can
 * be read without a check.
 */
function taskOf(id: string, fields: Partial<Task> = {}): Task {
  const base = { id, title: id, kind: 'agent', status: 'succeeded', plan: [], state: {}, createdAt: noon.toISOString() }
  return { ...base, ...fields } as Task
}

/** A result turn that ends so. */
const ending =
  (outcome: WakeOutcome): ResultWakeUp =>
  async (_, onStarted) => {
    // Reporting the start is what marks the rows as announced. A fake that leaves it out, like the
    // busy one below, leaves them waiting.
    await onStarted()
    return outcome
  }

async function setUp() {
  const log = captureLog()
  const store = await emptyStore()
  const threads = await Threads.create(store)
  await threads.ensureThread({ id: 't', owner, agentId: 'default' })
  // One object shared by all threads: a test changes running in place, and the next pass sees it.
  const activity = { running: false }
  const events = new MemoryEventBus()
  const [notify, notifyAhead] = [vi.fn(), vi.fn()]
  const wake = vi.fn<ResultWakeUp>(ending(told))
  let queued = 0
  // Each call is a millisecond later than the one before, so rows queued one after another have a
  // definite order.
  const now = () => new Date(noon.getTime() + queued++)
  const append = vi.fn<PgliteAgentRunner['appendAssistantMessage']>(async (_owner, _threadId, text) => {
    // The id carries the text, so a notification can be matched with the words it was for.
    return { runId: 'r', messageId: `plain ${text}` }
  })
  const runner = { activity: () => activity, appendAssistantMessage: append }
  const deliver = vi.fn(async () => {})
  const notifier = { notify, notifyAhead }
  const services = { store, threads, runner, wake, events, notifier, completionDelivery: { deliver } }
  const proactive = new Proactive({ ...services, now })

  // Stores the task, if fields are given, before its report is queued, as a pass compares the two.
  // Without fields the id serves as the key and no task is written. The queued title and text are
  // made from the id and not from the task, so an assertion can tell which of the two was used.
  async function report(id: string, fields?: Partial<Task>, { threadId = 't', agentId = 'default' } = {}) {
    if (fields) await store.put(owner, 'tasks', taskOf(id, fields))
    const key = (fields && reportKeyOf(taskOf(id, fields))) ?? id
    await proactive.enqueue(owner, threadId, { key, taskId: id, agentId, title: `row ${id}`, text: `text ${id}` })
  }
  // Sorted by task id and not by time of queueing, so the expected lists follow the names. A row
  // that was both announced and dropped reads as dropped.
  async function states() {
    const { rows } = await store.query<{ state: string }>(
      `select case when dropped_at is not null then 'dropped' when announced_at is not null then 'announced'
         else 'waiting' end as state from proactive_messages order by task_id`,
    )
    return rows.map(({ state }) => state)
  }
  // A pass hands back a promise for each thread it has begun to serve, and this waits for them
  // all: [true] means one was served, [] that nothing was begun.
  const flush = async (minutesLater = 0) =>
    Promise.all(await proactive.pass(new Date(noon.getTime() + minutesLater * 60_000)))
  const mocks = { append, notify, notifyAhead, deliver, wake }
  return { log, store, threads, activity, events, proactive, report, states, flush, ...mocks }
}

test('a turn that was killed before it had marked its results is left to tell them when it is resumed', async () => {
  const { store, wake, proactive, report, flush } = await setUp()
  await report('in the turn')
  await report('not in the turn')
  // Falls between the second report and the third. So 'queued since' is younger than the turn, and
  // being on the turn's list doesn't make it part of it.
  const startedAt = new Date(noon.getTime() + 1).toISOString()
  await report('queued since')
  const taskIds = ['in the turn', 'queued since']
  const turn = { id: 'run', agentId: 'default', threadId: 't', taskIds, startedAt }
  // The turn will be resumed and tell 'in the turn' itself; waking for that one as well would tell
  // it twice.
  await store.put(owner, TURNS, { ...turn, trigger: 'result', status: 'awaiting_resume' })
  proactive.start()
  await flush()
  await proactive.stop()
  expect(wake.mock.calls.map(([{ taskIds }]) => taskIds)).toEqual([['not in the turn', 'queued since']])
})

test('what the last process has left untold is said at the next start, once and without a turn', async () => {
  const { store, threads, append, wake, proactive, report, flush } = await setUp()
  const at = (minutes: number) => new Date(noon.getTime() + minutes * 60_000).toISOString()
  // Stores a finished result turn for one task. Its id includes the minute, so that 'resumed' can
  // have two turns on record.
  const given = async (taskId: string, turn: Partial<TurnRecord>, minutes = 1) => {
    const record = {
      id: `${taskId} ${minutes}`,
      agentId: 'default',
      threadId: 't',
      taskIds: [taskId],
      startedAt: at(0),
    }
    // The given fields come last and so can replace the defaults, as the second turn of 'resumed'
    // does with its start.
    await store.put(owner, TURNS, { ...record, trigger: 'result', endedAt: at(minutes), ...turn })
  }
  for (const id of ['cut off', 'stopped', 'told', 'resumed', 'to be resumed', 'silent', 'said since'])
    await report(id, {})
  await report('going on', {})
  // This pass announces all the rows, so the ones to be caught up on are those whose turn, as
  // stored below, came to nothing.
  await flush()
  // The task is at work again, so its queued result no longer holds and isn't said, though its
  // turn was stopped.
  await store.put(owner, 'tasks', taskOf('going on', { status: 'running' }))
  await given('cut off', { outcome: 'error', status: 'closed' })
  await given('stopped', { outcome: 'stopped' })
  await given('told', { outcome: 'error' })
  await given('resumed', { outcome: 'error', status: 'closed' })
  // The later turn ended normally, which outweighs the earlier error.
  await given('resumed', { outcome: 'normal', startedAt: at(2) }, 2)
  await given('to be resumed', { outcome: 'error', status: 'awaiting_resume' })
  await given('silent', { outcome: 'normal' })
  // This turn ended at 11:59, before the row was queued at noon, so its stop says nothing about
  // these words.
  await given('said since', { outcome: 'stopped' }, -1)
  await given('going on', { outcome: 'stopped' })
  const metadata = { source: 'task', taskIds: ['told'], at: at(1) }
  // The thread already has a message for 'told', so the words count as said in spite of the turn's
  // error.
  vi.spyOn(threads, 'messages').mockResolvedValue([
    { id: 'm', role: 'assistant', content: '好了', metadata, taskIds: ['told'] },
  ])

  // Forgets the wake of the first pass, so that the last assertion covers the restart alone.
  wake.mockClear()
  proactive.start()
  // The second pass mustn't add anything: of the eight rows, two are said, once each.
  await flush(2)
  await flush(3)
  await proactive.stop()
  expect(append.mock.calls.map(([, , text]) => text)).toEqual(['text cut off', 'text stopped'])
  expect(wake).not.toHaveBeenCalled()
})

test('the results of a thread wait until it is idle, share one turn, and are told once', async () => {
  const { store, activity, wake, notify, report, flush } = await setUp()
  await store.query(`insert into agents (owner, id, name) values ($1, 'helper', '小研')`, [owner])
  // A hand-off is stored as a run and not as a task. Its agent's name, 小研, then stands in the
  // shared title where a task would have its own.
  await store.put(owner, 'classmate-runs', { id: 'hand-off', agentId: 'helper' })
  // One step is done and one pending, so the last step reported has to be the first, 步骤0.
  const plan = (['succeeded', 'pending'] as const).map((status, id) => ({ id: `${id}`, title: `步骤${id}`, status }))
  // Eleven calls, of which the model is shown the last ten; call 0 falls away.
  const calls = Array.from({ length: 11 }, (_, index) => ({ tool: 'mcp_shop', arguments: `${index}` }))
  // The error is one character over the limit, so 4000 remain, followed by the note that there is
  // more.
  await report('订票', { status: 'failed', error: '长'.repeat(4001), plan, state: { lastUpdate: '在填表', calls } })
  await report('hand-off')
  activity.running = true
  expect(await flush()).toEqual([])

  activity.running = false
  expect(await flush()).toEqual([true])
  // The same key again, after it was told: the next pass finds nothing to do.
  await report('hand-off')
  expect(await flush()).toEqual([])
  const [request] = wake.mock.calls[0] ?? []
  expect(request).toMatchObject({ taskIds: ['订票', 'hand-off'], title: '订票、小研', instruction: texts.wake })
  expect(JSON.parse(String(request?.results)).results).toMatchObject([
    {
      task: '订票',
      status: 'failed',
      error: '长'.repeat(4000) + texts.more,
      lastStep: '步骤0',
      lastUpdate: '在填表',
      calls: calls.slice(1),
    },
    { task: 'row hand-off', runId: 'hand-off', result: 'text hand-off' },
  ])
  // Two results in one turn get a joint title, and the body is just the first paragraph of the
  // message.
  expect(notify.mock.calls).toMatchObject([
    [owner, { title: texts.many(2), body: '第一段', threadId: 't', messageId: 'm1' }],
    [owner, { messageId: 'm2' }],
  ])
})

test('a check-in has a turn of its own, and its messages become notifications in the app, once', async () => {
  const { store, proactive, wake, notify, report, flush } = await setUp()
  // A desktop that throws must neither fail the turn nor keep the messages out of the app's own
  // notifications.
  notify.mockImplementation(() => {
    throw new Error('no desktop')
  })
  await report('check-in', checkIn)
  await report('早报', { routineId: 'r', routinePrompt: '没事别说', result: '晴' })
  // Two passes are needed, as the check-in doesn't share its turn with the other result.
  expect([await flush(), await flush()]).toEqual([[true], [true]])
  expect(wake.mock.calls.map(([{ instruction, results }]) => [instruction, JSON.parse(results).results])).toMatchObject(
    [
      [texts.wakeCheckIn, [{ checkIn: 'text check-in' }]],
      [texts.wakeQuiet, [{ origin: texts.routineOrigin('早报'), routinePrompt: '没事别说', result: '晴' }]],
    ],
  )

  const thread = { id: 't', owner, agentId: 'default' }
  await proactive.resumed(thread, ['check-in'], told)
  await proactive.resumed(thread, ['unknown'], told)
  expect(notify).toHaveBeenCalledTimes(6)
  // Still two entries, although the same messages came in again through resumed. They hold the
  // full text, unlike the desktop's first paragraph.
  expect((await store.list(owner, 'notifications')).map(({ body }) => body).sort()).toEqual(
    said.map(({ text }) => text).sort(),
  )
})

test('a task that has asked before it ended is one matter, not two', async () => {
  const { notify, proactive, report } = await setUp()
  // A second row for task 'a' under another key. The title below stays that of a single matter, so
  // it is tasks that are counted and not rows.
  await proactive.enqueue(owner, 't', { key: 'question', taskId: 'a', agentId: 'default', title: 'row a', text: '?' })
  await report('a', {})
  await proactive.resumed({ id: 't', owner, agentId: 'default' }, ['a'], told)
  expect(notify).toHaveBeenCalledWith(owner, expect.objectContaining({ title: 'row a' }))
})

test.each(['in the same pass', 'a pass later'])(
  'a task that ends before its wait was told has its result told once, when that is queued %s',
  async (when) => {
    const { store, wake, report, flush } = await setUp()
    await report('a', { status: 'waiting_approval', actionId: 'pay' })
    // The task moves on while its wait is still queued, which makes that row outdated before it
    // was told.
    await store.put(owner, 'tasks', taskOf('a', { result: '付好了' }))
    // Here the outdated row meets a pass alone. If that pass told the result already, the report
    // below would tell it again.
    if (when === 'a pass later') await flush()
    await report('a', { result: '付好了' })
    await flush()
    // Collects the results of all wakes, so a second telling would show up whichever turn it came
    // from.
    expect(wake.mock.calls.flatMap(([{ results }]) => JSON.parse(results).results)).toEqual([
      { from: expect.any(String), task: 'a', status: 'succeeded', result: '付好了' },
    ])
  },
)

test('a question that is answered while the turn for it fails is not put again', async () => {
  const { store, append, wake, report, flush, states } = await setUp()
  await report('a', { status: 'waiting_input', question: '几点？' })
  wake.mockImplementation(async (_, onStarted) => {
    await onStarted()
    // The answer arrives in mid-turn. A failed turn would otherwise have the queued question
    // appended, and the user would be asked what they have just answered.
    await store.put(owner, 'tasks', taskOf('a', { status: 'queued' }))
    return { kind: 'failed' }
  })
  await flush()
  expect([await states(), append.mock.calls]).toEqual([['dropped'], []])
})

type Bench = Awaited<ReturnType<typeof setUp>>

// The number is the minutes between queueing and the pass. A missing thread is waited for at nine
// minutes and given up at ten; 600 minutes after noon is 22:00, past the last hour for check-ins.
// The helper's result is dropped because thread 't' belongs to the default agent.
test.each<[string, (bench: Bench) => Promise<unknown>, number, string]>([
  ['of a paused task', (b) => b.report('a', { status: 'paused' }), 0, 'dropped'],
  [
    'of another agent',
    async (b) => {
      await b.store.query(`insert into agents (owner, id, name) values ($1, 'helper', '')`, [owner])
      await b.report('a', {}, { agentId: 'helper' })
    },
    0,
    'dropped',
  ],
  ['for a thread that is yet to come', (b) => b.report('a', {}, { threadId: 'new' }), 9, 'waiting'],
  ['for a thread that never came', (b) => b.report('a', {}, { threadId: 'new' }), 10, 'dropped'],
  ['of a check-in, at ten in the evening', (b) => b.report('a', checkIn), 600, 'dropped'],
  [
    'of a check-in that was switched off',
    (b) => b.report('a', checkIn).then(() => writeSettingsDocument(b.store, owner, 'proactive', { enabled: false })),
    0,
    'dropped',
  ],
  [
    'for an archived thread',
    (b) => b.report('a', {}).then(() => b.threads.updateThread(owner, 't', { archived: true })),
    0,
    'dropped',
  ],
])('a result %s wakes nobody', async (_, arrange, minutesLater, state) => {
  const bench = await setUp()
  await arrange(bench)
  await bench.flush(minutesLater)
  expect([await bench.states(), bench.wake.mock.calls]).toEqual([[state], []])
})

// The first two end without reporting a start, so their rows were not announced on the way.
// Silence after a start still counts as told.
test.each<[string, ResultWakeUp, string]>([
  ['finds the thread busy', async () => ({ kind: 'busy' }), 'waiting'],
  ['finds the agent gone', async () => ({ kind: 'gone' }), 'dropped'],
  ['has nothing to say', ending({ kind: 'silent' }), 'announced'],
])('after a wake that %s', async (_, outcome, state) => {
  const { wake, notify, report, flush, states } = await setUp()
  wake.mockImplementation(outcome)
  await report('a', {})
  await flush()
  expect([await states(), notify.mock.calls]).toEqual([[state], []])
})

test.each<[WakeOutcome, number]>([
  [{ kind: 'failed' }, 1],
  [{ kind: 'stopped' }, 1],
  [{ kind: 'silent' }, 0],
])('after a resumed turn that ends with %j, its result is said in its own words %i times', async (outcome, times) => {
  const { proactive, append, report, flush, states } = await setUp()
  await report('a', {})
  await report('b', {})
  // Both rows are announced by an ordinary turn first; the resumed one then covers 'a' alone, so
  // at most one text is appended.
  await flush()
  await proactive.resumed({ id: 't', owner, agentId: 'default' }, ['a'], outcome)
  expect(await states()).toEqual(['announced', 'announced'])
  expect(append).toHaveBeenCalledTimes(times)
})

/**
 * Needs no turn because it runs once, did nothing but produce words, and its result equals the
 * text queued for 喝水. Under the id 吃药 the queued text is 'text 吃药', so there the unchanged
 * reminder doesn't match and does need a turn.
 */
const reminder: Partial<Task> = { routineId: 'r', runsOnce: true, result: 'text 喝水', state: { onlyWords: true } }
const offline: Partial<Task> = { routineId: 'r', status: 'failed', error: 'fetch failed', errorCategory: 'network' }

// The lists hold the words appended as they are, the numbers the turns. In the cases with an empty
// list, the first row breaks one of the reminder's conditions and the second has the wrong result,
// so both share a turn.
test.each<[string, Partial<Task>, Partial<Task>, string[], number]>([
  ['single reminders', reminder, { ...reminder, result: 'text 吃药' }, ['text 喝水', 'text 吃药'], 0],
  ['a reminder beside other work', reminder, { result: 'text 吃药' }, ['text 喝水'], 1],
  ['a single routine that has looked something up', { ...reminder, state: {} }, reminder, [], 1],
  ['a reminder with more to it than was queued', { ...reminder, result: 'text 喝水\n\n多喝' }, reminder, [], 1],
  ['a daily reminder', { ...reminder, runsOnce: false }, reminder, [], 1],
  ['what failed for want of a network', offline, { result: 'text 吃药' }, ['text 喝水'], 1],
  ['only such failures', offline, offline, ['text 喝水', 'text 吃药'], 0],
])('%s: some words need no turn', async (_, first, second, words, turns) => {
  const { append, wake, notify, report, flush, states } = await setUp()
  await report('喝水', first)
  await report('吃药', second)
  expect(await flush()).toEqual([true])
  expect([append.mock.calls.map(([, , text]) => text), wake.mock.calls.length]).toEqual([words, turns])
  // Each appended text rings once and each turn once per message: a reminder beside other work
  // makes 1 + 1 × 2 = 3.
  expect(notify).toHaveBeenCalledTimes(words.length + turns * said.length)
  expect(await states()).toEqual(['announced', 'announced'])
})

test('a reminder rings at its time while its conversation is at work, and its words follow without a second ring', async () => {
  const { activity, append, wake, notify, notifyAhead, report, flush } = await setUp()
  activity.running = true
  await report('喝水', reminder)
  await report('查完了', { result: 'text 查完了' })
  await flush()
  // A second pass while the thread is still busy mustn't ring again. The other result doesn't ring
  // ahead at all, since it isn't a reminder.
  await flush()
  expect(notifyAhead.mock.calls).toMatchObject([[{ title: 'row 喝水', body: 'text 喝水', threadId: 't' }]])

  activity.running = false
  const turn = Promise.withResolvers<WakeOutcome>()
  wake.mockImplementation(async (_, onStarted) => Promise.resolve(onStarted()).then(() => turn.promise))
  // Not awaited yet: the flush can't finish before the turn does, and the turn is held open until
  // the next reminder has rung.
  const telling = flush()
  await expect.poll(() => wake).toHaveBeenCalled()
  await report('吃药', { ...reminder, result: 'text 吃药' })
  // The activity says idle here, so it is the turn still under way that holds the words back and
  // has the reminder ring ahead.
  await flush()
  expect(notifyAhead.mock.calls.slice(1)).toMatchObject([[{ title: 'row 吃药' }]])

  turn.resolve({ kind: 'silent' })
  await telling
  await flush()
  // Both texts are stored in the end, but notify stays unused, as each has rung already and the
  // turn itself was silent.
  expect([append.mock.calls.map(([, , text]) => text), notify.mock.calls]).toEqual([['text 喝水', 'text 吃药'], []])
})

test.each([
  [told, 1],
  [{ kind: 'silent' } as const, 0],
])('the last picture of a routine’s run comes with its words: after %j, %i times', async (outcome, pictures) => {
  const { wake, deliver, report, flush } = await setUp()
  wake.mockImplementation(ending(outcome))
  await report('看微信', { routineId: 'r' })
  await report('订票', {})
  await flush()
  // Two results share the turn, yet at most one delivery is made: the one for the routine's run.
  expect(deliver).toHaveBeenCalledTimes(pictures)
})

test('when the user stops the turn before it has told anything, they read the queued words', async () => {
  const { append, wake, notify, report, flush } = await setUp()
  wake.mockImplementation(ending({ kind: 'stopped' }))
  await report('喝水', {})
  await flush()
  // Shows that a stopped turn isn't tried again and its words aren't appended twice.
  await flush()
  expect(append.mock.calls).toMatchObject([[owner, 't', 'text 喝水', { kind: 'reply', taskIds: ['喝水'] }]])
  expect([wake.mock.calls.length, notify.mock.calls.length]).toEqual([1, 1])
})

test('words that could not be stored wait, unless their thread is gone; those that were are not said twice', async () => {
  const { store, threads, append, notify, report, flush, states } = await setUp()
  await report('喝水', reminder)
  // A failed append leaves the row waiting and rings for nothing, so the next pass can try again.
  append.mockRejectedValueOnce(new Error('disk'))
  await flush()
  expect([await states(), notify.mock.calls]).toEqual([['waiting'], []])

  const metadata = { source: 'task', taskIds: ['喝水'], at: noon.toISOString() }
  const message: ThreadMessage = { id: 'm', role: 'assistant', content: 'text 喝水', metadata, taskIds: ['喝水'] }
  // As if the message had been stored although the append reported an error. The pass finds it by
  // its task id, marks the row and notifies with the id found; the append count stays at the one
  // failed attempt.
  vi.spyOn(threads, 'messages').mockResolvedValueOnce([message])
  await flush()
  expect([append.mock.calls.length, await states()]).toEqual([1, ['announced']])
  expect(notify).toHaveBeenCalledWith(owner, expect.objectContaining({ messageId: 'm' }))

  // Clears the announced row, since its key would keep the same report from being queued again.
  await store.query('delete from proactive_messages')
  await report('喝水', reminder)
  // A thread that is gone won't take the words later either, so this error drops the row where the
  // one above let it wait.
  append.mockRejectedValueOnce(new ThreadNotFoundError())
  await flush()
  expect(await states()).toEqual(['dropped'])
})

test('after a turn that failed, the user is told without a model', async () => {
  const { store, wake, notify, append, events, report, flush, states } = await setUp()
  const announced = vi.fn()
  events.subscribe(owner, ({ type, data }) => void (type === 'proactive.message' && announced(data)))
  wake.mockImplementation(ending({ kind: 'failed' }))
  await report('吃药', { routineId: 'r' })
  await report('喝水', { routineId: 'r' })
  await flush()
  // The second pass shows that a failed turn isn't repeated: one wake in all, and each text said
  // once.
  await flush()
  expect(wake).toHaveBeenCalledTimes(1)
  expect(append.mock.calls.map(([, threadId, text]) => [threadId, text])).toEqual([
    ['t', 'text 吃药'],
    ['t', 'text 喝水'],
  ])
  // Without a turn to join them, the two are told apart, each with its own title and event.
  expect(notify.mock.calls).toMatchObject([
    [owner, { title: 'row 吃药', body: 'text 吃药', messageId: 'plain text 吃药' }],
    [owner, { title: 'row 喝水' }],
  ])
  expect(announced.mock.calls).toMatchObject([[{ taskIds: ['吃药'] }], [{ taskIds: ['喝水'] }]])
  expect(await states()).toEqual(['announced', 'announced'])
  // The app's own notifications are for check-ins; these results came from routines.
  expect(await store.list(owner, 'notifications')).toEqual([])
})

test("when one task is paused during the turn, the other's result waits again", async () => {
  const { events, wake, report, flush, states } = await setUp()
  await report('a', {})
  await report('b', {})
  wake.mockImplementationOnce(async (_, onStarted) => {
    await onStarted()
    // The pause reaches the queue as an event while the turn is running. The turn was stopped on
    // account of 'a', so 'b' goes back to waiting and isn't lost with it.
    events.publish(owner, 'task.updated', { id: 'a', status: 'paused', title: '', agentId: 'default', patch: {} })
    return { kind: 'stopped' }
  })
  await flush()
  expect(await states()).toEqual(['announced', 'waiting'])
})

test('a row is announced while its turn runs, and a stop neither waits for the turn nor drops it', async () => {
  const { proactive, wake, report, states } = await setUp()
  const turn = Promise.withResolvers<WakeOutcome>()
  wake.mockImplementation(async (_, onStarted) => Promise.resolve(onStarted()).then(() => turn.promise))
  await report('a', {})
  // Not flush, which would wait for a turn that this test holds open.
  const wakes = await proactive.pass()
  await expect.poll(states).toEqual(['announced'])
  await report('b', {})
  // The activity still says idle, so the queue itself has to know that a turn is under way in the
  // thread.
  expect(await proactive.pass()).toEqual([])

  // Has to resolve while the turn is still open, or the test would hang here.
  await proactive.stop()
  turn.resolve({ kind: 'lost' })
  await Promise.all(wakes)
  // A turn that was lost leaves its row announced, and 'b' is kept for a later pass.
  expect(await states()).toEqual(['announced', 'waiting'])
})

test('what is queued passes the redactor', async () => {
  const { store, report } = await setUp()
  // The leading space matters: it hits 'row key' and 'text key' but spares a property or an id
  // that is just "key".
  store.setRecordRedactor((_, value) => JSON.parse(JSON.stringify(value).replaceAll(' key', ' hidden')))
  await report('key')
  expect((await store.query('select title, text from proactive_messages')).rows).toEqual([
    { title: 'row hidden', text: 'text hidden' },
  ])
})

// A routine's result speaks for itself and is cut to its first paragraph; other results get a
// sentence around them and are cut at 2000 characters. A failed one-time routine adds what was to
// be done, and a failure after a computer command warns that part of the work may have been done.
test.each<[Partial<Task>, string]>([
  [{ routineId: 'r', result: '该喝水了\n\n细节' }, '该喝水了'],
  [{ routineId: 'r' }, '「事」做完了。'],
  [{ result: '长'.repeat(2001) }, `「事」做完了：${'长'.repeat(2000)}${texts.more}`],
  [{ status: 'failed', error: '断网' }, '「事」没做成：断网'],
  [
    { status: 'failed', error: '断网', runsOnce: true, routinePrompt: '提醒用户带钥匙' },
    '「事」没做成：断网\n到点要做的是：提醒用户带钥匙',
  ],
  [
    { status: 'failed', error: '断网', state: { calls: [{ tool: 'run_computer_command', arguments: 'mv' }] } },
    '「事」没做成：断网\n停下之前可能已经做了一部分。',
  ],
  [{ status: 'waiting_input', question: '几点？' }, '「事」需要你补充：几点？'],
  [{ status: 'waiting_approval' }, texts.waitingApproval('事')],
])('the words for outcome %#', (fields, text) => {
  expect(outcomeText(taskOf('事', fields))).toBe(text)
})

/*
 * Runs whole chat turns in which a scripted model calls tools, and checks both what the model gets
 * back and what has reached the services behind the tools. `toolsWith` builds a chat with Google,
 * web search and a worker configured, and its `call` puts one tool call through one turn. The chat
 * keeps its state between calls, so several tests call twice and change only the run id or the
 * user message, to see which repeats count as the same request.
 */
import type { CalendarEvent } from '@assistant/domain/calendar'
import { createSamplePdf } from '@assistant/integrations/pdf'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import {
  backgroundWork,
  type ChatOptions,
  chatWith,
  classmatesWith,
  mail,
  OWNER,
  THREAD,
  user,
  workspaceWith,
} from '../../../../../test/conversation.ts'
import type { RunInput } from '../../agent.ts'
import type { WebSearch } from './web.ts'

const RANGE = { timeMin: '2026-01-01T00:00:00Z', timeMax: '2026-01-08T00:00:00Z' }
const DRAFT = { to: ['bo@example.com'], subject: 'Trip', body: 'Yes' }
const EVENT = { title: 'Trip', start: '2026-01-02', end: '2026-01-03', allDay: true }
const QUERY = { objective: 'Trains', search_queries: ['trains'] }
const TURN = { owner: OWNER, threadId: THREAD, runId: 'r1' }

/** `call` runs a turn in which the model calls one tool, and answers with that tool's result. */
async function toolsWith(options: ChatOptions = {}) {
  // `call` fills this queue, and the model's first step empties it with `splice(0)`. The next step
  // finds nothing and says `Done.`, which ends the turn; if the calls stayed, each step would make
  // them again.
  const calls: { name: string; args: unknown }[] = []
  // An option replaces a default as a whole, except `config`, which is merged key by key: a test
  // that sets `googleWorkspace: false` still has web search and the worker.
  const chat = await chatWith(() => (calls.length > 0 ? { toolCalls: calls.splice(0) } : 'Done.'), {
    workspace: workspaceWith(),
    ...options,
    config: {
      googleWorkspace: true,
      webSearchEnabled: true,
      workerUrl: 'http://w',
      workerToken: 't',
      ...options.config,
    },
  })
  // Without `messages` in `input`, the turn answers the default user message, `u1`, so two such
  // calls are two answers to the same message.
  async function call(name: string, args: unknown, input?: Partial<RunInput>, signal?: AbortSignal) {
    calls.push({ name, args })
    const [result] = (await chat.turn(input, signal)).results
    // A tool that was stopped leaves no result, and then this is `undefined` instead of a parse
    // error.
    return result && JSON.parse(result)
  }
  return { ...chat, call }
}

describe('mail and calendar', () => {
  // An event as the model should get it. `event` below is the same with `attendees`, as the
  // calendar delivers it, so each comparison also shows that the attendees are left out.
  const told = (more?: Partial<CalendarEvent>) => ({
    ...{ id: 'e', calendarId: 'primary', title: 'T', location: '', description: '' },
    ...{ start: '2026-01-02', end: '2026-01-03', allDay: true, timeZone: 'UTC' },
    ...more,
  })
  const event = (more?: Partial<CalendarEvent>): CalendarEvent => ({ ...told(more), attendees: ['bo@example.com'] })
  const many = <Item>(count: number, item: (index: number) => Item) =>
    Array.from({ length: count }, (_, at) => item(at))

  // `truncated` is true for any of three reasons: the calendar has more, more than 20 events were
  // found, or a description was shortened. In the last case 1999 letters and an emoji of two
  // UTF-16 units make 2001; a cut at 2000 would keep half the emoji, so the whole emoji goes and
  // 1999 letters remain.
  it.each([
    ['a page that has more', [event()], true, [told()], true],
    ['25 events', many(25, () => event()), false, many(20, () => told()), true],
    [
      'an emoji at the cut',
      [event({ description: `${'x'.repeat(1999)}😀` })],
      false,
      [told({ description: 'x'.repeat(1999) })],
      true,
    ],
  ])('read_calendar: %s', async (_, found, more, events, truncated) => {
    const eventsPage = async () => ({ events: found, truncated: more })
    const { call } = await toolsWith({ workspace: workspaceWith({ eventsPage }) })
    expect(await call('read_calendar', RANGE)).toEqual({
      ...{ calendarId: 'primary', ...RANGE, events, truncated },
      note: expect.stringContaining('不含参加的人'),
    })
  })

  it('gives an event of another zone the time here too', async () => {
    vi.stubEnv('TZ', 'Asia/Shanghai')
    onTestFinished(() => void vi.unstubAllEnvs())
    // 10:00 at +01:00 is 09:00 UTC, which is 17:00 at +08:00. The expected `here` depends on the
    // stubbed `TZ`, which is restored after the test so that later ones don't inherit it.
    const timed = { allDay: false, start: '2026-01-02T10:00:00+01:00', end: '2026-01-02T11:00:00+01:00' }
    const here = { start: '2026-01-02T17:00:00+08:00', end: '2026-01-02T18:00:00+08:00', timeZone: 'Asia/Shanghai' }
    const events = [event(timed), event({ ...timed, start: here.start }), event()]
    const { call } = await toolsWith({
      workspace: workspaceWith({ eventsPage: async () => ({ events, truncated: false }) }),
    })
    const read = await call('read_calendar', RANGE)
    // The second event already starts at +08:00, and that is enough to go without `here`, although
    // its end is still written at +01:00. The third lasts all day and has no time to convert.
    expect(read.events.map((told: object) => 'here' in told && told.here)).toEqual([here, false, false])
  })

  it('tells a missing connection from an empty calendar', async () => {
    const { call } = await toolsWith()
    expect(await call('read_calendar', RANGE)).toEqual({ error: zhCN.google.disconnectedForModel })
  })

  it('finds the first 20 mails, each with its beginning', async () => {
    const searchMail = async () => many(21, (index) => mail(`${index}`, { body: 'x'.repeat(300) }))
    const connection = async () => ({ account: 'ann@example.com' })
    const { call } = await toolsWith({ workspace: workspaceWith({ connection, searchMail }) })
    const { body, attachments, ...summary } = mail('')
    // Of 21 mails the first 20 remain, which makes `truncated` true. The body and attachments are
    // gone, and a snippet stands for them: the first 240 of the body's 300 letters.
    const matches = many(20, (index) => ({ ...summary, id: `${index}`, snippet: 'x'.repeat(240) }))
    const found = { userAddress: 'ann@example.com', matches, truncated: true }
    expect(await call('search_mail', { query: 'trip' })).toEqual(found)
  })

  it('tells to whom a mail went that the user has sent', async () => {
    const sent = mail('s', { label: 'Sent', to: ['bo@example.com'], bcc: ['cy@example.com', 'di@example.com'] })
    const { call } = await toolsWith({ workspace: workspaceWith({ searchMail: async () => [sent, mail('r')] }) })
    const { matches } = await call('search_mail', { query: 'trip' })
    // The model learns how many blind copies there were, here 2, but not their addresses. The
    // second mail isn't labelled `Sent`, so it has no `to`.
    expect(matches[0]).toMatchObject({ to: ['bo@example.com'], blindCopies: 2 })
    expect(matches[1]).not.toHaveProperty('to')
  })

  it('tells where answers go that may reach everybody', async () => {
    const list = ['team@example.com']
    const { call } = await toolsWith({
      workspace: workspaceWith({ searchMail: async () => [mail('m', { to: [], cc: list, replyTo: list })] }),
    })
    const { matches } = await call('search_mail', { query: 'trip' })
    expect(matches).toMatchObject([{ to: [], replyTo: [expect.stringMatching(/^team@example.com（.*人人都会收到/)] }])
  })

  // Unlike a search, a thread loses its oldest mails: of the ids 0 to 20, those from 1 to 20
  // remain. A body keeps 12,000 letters, and one letter more is enough for `truncated`.
  it.each([
    ['a short one', [mail('a')], [mail('a')], false],
    ['a long body', [mail('a', { body: 'x'.repeat(12_001) })], [mail('a', { body: 'x'.repeat(12_000) })], true],
    ['21 mails', many(21, (index) => mail(`${index}`)), many(20, (index) => mail(`${index + 1}`)), true],
  ])('reads a thread, and notes it as evidence: %s', async (_, found, messages, truncated) => {
    const connection = async () => ({ account: 'ann@example.com' })
    const { call, choices } = await toolsWith({ workspace: workspaceWith({ connection, thread: async () => found }) })
    const read = { userAddress: 'ann@example.com', messages, truncated }
    expect(await call('read_mail_thread', { threadId: 'm1' })).toEqual(read)
    expect(await choices.hasEvidence(TURN, 'mail', 'm1')).toBe(true)
  })

  it('reads a thread up to an earlier mail', async () => {
    const thread = async () => many(26, (index) => mail(`${index}`))
    const { call } = await toolsWith({ workspace: workspaceWith({ thread }) })
    // Of 26 mails, ids 0 to 3 are read, and the 22 after them are only counted in `newerMails`.
    // That isn't truncation, since the caller asked to end there. An id that the thread doesn't
    // have is an error, not a reading of the whole thread.
    const { messages, ...rest } = await call('read_mail_thread', { threadId: 'm1', upTo: '3' })
    expect(messages.map(({ id }: { id: string }) => id)).toEqual(['0', '1', '2', '3'])
    expect(rest).toMatchObject({ truncated: false, newerMails: 22 })
    expect(await call('read_mail_thread', { threadId: 'm1', upTo: 'x' })).toEqual({ error: expect.any(String) })
  })

  it.each([
    ['prepare_email', DRAFT, 'email.send'],
    ['prepare_event', EVENT, 'calendar.create'],
  ])('%s acts once for one user message, also in a later run, and again for the next', async (name, data, kind) => {
    const { call, execute } = await toolsWith()
    const done = await call(name, data)
    expect(done).toMatchObject({ status: 'succeeded', result: 'sent' })
    // The action belongs to the user message, not to the run. A new run id with the same `u1` gets
    // the earlier result again, plus a note that it counts once.
    expect(await call(name, data, { runId: 'resumed' })).toEqual({ ...done, note: zhCN.mcp.countsOnce })
    // After a stop, the last message is a system notice made like a user message. It must not pass
    // for a new request, or resuming would send the mail a second time.
    const stopNotice = { ...user('Stopped', 'notice'), metadata: { kind: 'system', stopped: true } } as const
    await call(name, data, { runId: 'resumed after a stop', messages: [user('Send it', 'u1'), stopNotice] })
    // `toMatchObject` also compares the length of an array, so this proves that the three calls
    // above led to one execution. The mapping drops further arguments of `execute`.
    expect(execute.mock.calls.map(([owner, proposal]) => [owner, proposal])).toMatchObject([[OWNER, { kind, data }]])

    execute.mockRejectedValue(new Error('Quota'))
    expect(await call(name, data, { messages: [user('Again', 'u2')] })).toEqual({ status: 'failed', error: 'Quota' })

    // With an unknown outcome the mail may have gone out, so a repeat for `u3` must not try again.
    // As `execute` would still reject in the same way, it is the added note that tells the stored
    // answer from a second attempt.
    execute.mockRejectedValue(Object.assign(new Error('Cut off'), { outcomeUnknown: true }))
    const unknown = { status: 'outcome_unknown', error: 'Cut off' }
    expect(await call(name, data, { messages: [user('Once more', 'u3')] })).toEqual(unknown)
    const checked = await call(name, data, { runId: 'checked', messages: [user('Once more', 'u3')] })
    expect(checked).toEqual({ ...unknown, note: zhCN.mcp.countsOnce })
  })
})

// The hint about spam comes only when nothing was found and the query didn't already look there.
it.each([
  ['offer', [], true],
  ['in:spam offer', [], false],
  ['offer', [mail('a')], false],
])('search_mail of "%s" that finds %j tells of spam: %s', async (query, found, tells) => {
  const { call } = await toolsWith({ workspace: workspaceWith({ searchMail: async () => found }) })
  expect('message' in (await call('search_mail', { query }))).toBe(tells)
})

describe('a failure', () => {
  // A plain object has no message to show, so the mail tools' own text stands in for it. An
  // `Error` speaks for itself.
  it.each([
    [new Error('Offline'), 'Offline'],
    [{ status: 500 }, zhCN.chatTools.mailFailed],
  ])('%j is an answer', async (failure, error) => {
    const { call } = await toolsWith({ workspace: workspaceWith({ searchMail: () => Promise.reject(failure) }) })
    expect(await call('search_mail', { query: '' })).toEqual({ error })
  })

  it('is none when the stop has caused it', async () => {
    const stop = new AbortController()
    const search: WebSearch['search'] = async (_owner, _session, _input, signal) => {
      // The search stops the turn while it is running, then fails because of that. Such a failure
      // is thrown on instead of becoming `{error}`, so the turn has no tool result and `call`
      // answers `undefined`.
      stop.abort()
      signal.throwIfAborted()
    }
    const { call } = await toolsWith({ search: { search } })
    expect(await call('search_web', QUERY, {}, stop.signal)).toBeUndefined()
  })
})

it('of two equal mails in one step, one is sent, and the other call says so', async () => {
  // Both calls are in one step, so the second may come before the first has finished. Being
  // remembered only after success would not be enough to keep it from sending again.
  const twice = Array.from({ length: 2 }, () => ({ name: 'prepare_email', args: DRAFT }))
  const chat = await chatWith([{ toolCalls: twice }, 'Sent.'], {
    workspace: workspaceWith(),
    config: { googleWorkspace: true },
  })
  const { results } = await chat.turn()
  expect(chat.execute).toHaveBeenCalledOnce()
  expect(results.filter((result) => result.includes(zhCN.mcp.countsOnce))).toHaveLength(1)
})

describe('PDF forms', () => {
  it('are imported, inspected and filled once, and no signed link reaches the model', async () => {
    const { call, files, services } = await toolsWith()
    const bytes = await createSamplePdf()
    // The workspace is set afterwards because its import writes into `files`, which exists only
    // once `toolsWith` has built the chat.
    services.workspace = workspaceWith({ importAttachment: (owner, name) => files.import(owner, name, bytes, 'mail') })

    const imported = await call('import_pdf', { reference: 'slip.pdf' })
    const message = expect.stringContaining('import_computer_pdf')
    expect(imported).toEqual({ id: expect.any(String), name: 'slip.pdf', fields: expect.any(Array), message })
    expect(await call('inspect_pdf', { fileId: imported.id })).toEqual({ ...imported, pageCount: expect.any(Number) })

    const { name } = imported.fields.find(({ type }: { type: string }) => type === 'text')
    const request = { fileId: imported.id, fields: { [name]: 'Ann' } }
    const filled = await call('fill_pdf', request)
    // The exact list of keys matters: a link added to the answer under a key of its own would fail
    // here.
    expect(Object.keys(filled)).toEqual(['id', 'name', 'fields'])
    expect(filled.fields).toContainEqual(expect.objectContaining({ name, value: 'Ann' }))
    expect(await call('fill_pdf', request)).toEqual(filled)
    // The two files are the imported form and one filled copy. Filling it again with equal values
    // returned that copy instead of making a third file.
    expect(await files.list(OWNER)).toHaveLength(2)

    // 0 is falsy, so a check for truth would take it for an empty field. It has to arrive as the
    // text `0`.
    const counted = await call('fill_pdf', { fileId: imported.id, fields: { [name]: 0 } })
    expect(counted.fields).toContainEqual(expect.objectContaining({ name, value: '0' }))
  })
})

describe('the web', () => {
  // The search gives back its session and model, which makes visible what the tool passed on. Web
  // search is off in `config` here, so the tool is there because of the `search` role. When the
  // key of that model is missing, the model is told so, and the search isn't run with another one.
  it.each([
    ['env:OPENAI_API_KEY', { session: `chat:${THREAD}`, through: 'finder' }],
    ['env:MISSING_API_KEY', { error: zhCN.models.missingKey('finder', 'env:MISSING_API_KEY') }],
  ])('is searched through the search model, whose key is %s', async (apiKeyRef, result) => {
    const { call, models, provider } = await toolsWith({
      config: { webSearchEnabled: false },
      search: { search: async (_owner, session, _input, _signal, model) => ({ session, through: model?.profile.id }) },
    })
    await models.save(OWNER, {
      profiles: [provider.model().profile, provider.model({ id: 'finder', apiKeyRef }).profile],
      roles: { chat: 'default', task: 'default', summary: 'default', search: 'finder' },
    })
    expect(await call('search_web', QUERY)).toEqual(result)
  })

  // The page was asked for under `/start` and ended at `/final`. Evidence is looked up by the
  // second address, the one that the model sees in the answer.
  it('yields evidence under the address at which a page has ended up', async () => {
    const page = { url: 'https://example.com/final', text: 'Trains leave at six.', truncated: false }
    const { call, choices } = await toolsWith({ browser: { observeForThread: async () => page } })
    expect(await call('browse_web', { url: 'https://example.com/start' })).toEqual(page)
    expect(await choices.evidenceText(TURN, 'web', page.url)).toBe(page.text)
  })

  // The long page has 100,000 characters, of which at least the first 10,000 must remain. The
  // browser reports `truncated: false` in both cases, so the tool must set it for its own cut. A
  // page of mere white space is an error, lest it look as if it had been read.
  it.each([
    ['1\n'.repeat(50_000), { text: expect.stringMatching(/^(1\n){5000}/), truncated: true }],
    [' \n ', { error: zhCN.chatTools.blankPage }],
  ])('says so when there is more of a page than the model gets, or nothing', async (text, result) => {
    const page = { url: 'https://example.com/', text, truncated: false }
    const { call } = await toolsWith({ browser: { observeForThread: async () => page } })
    expect(await call('browse_web', { url: page.url })).toMatchObject(result)
  })
})

describe('background work', () => {
  // A key holds the thread, the user message, a label and a hash that depends on the arguments.
  // The run id isn't in it, which is why a resumed run produces the same key.
  const key = (label: string) => expect.stringMatching(`^${THREAD}:u1:${label}:[0-9a-f]{64}$`)
  const plan = { kind: 'plan', title: 'Trip', summary: '', data: {} }

  // Two rows differ from the others: a goal's id is the hash of its whole key, so it shows only 64
  // hex digits, and an artifact's key is its title, so that saving under the same title again
  // means the same artifact.
  it.each([
    [
      'delegate_task',
      'createTask',
      { prompt: 'Fill it', kind: 'document' },
      { key: key('task'), originThreadId: THREAD },
    ],
    ['create_goal', 'createGoal', { title: 'Run' }, { id: expect.stringMatching(/^[0-9a-f]{64}$/) }],
    ['watch_page', 'createMonitor', { title: 'Price', url: 'https://example.com' }, { key: key('watch') }],
    ['save_artifact', 'artifact', plan, { key: 'Trip', threadId: THREAD }],
  ] as const)('%s repeats its key in a later run', async (name, operation, args, origin) => {
    const background = backgroundWork()
    const { call } = await toolsWith({ background, profile: { id: 'a7' } })
    expect(await call(name, args)).toHaveProperty('id')
    await call(name, args, { runId: 'resumed' })
    const [first, second] = background[operation].mock.calls
    expect(first).toMatchObject([OWNER, args, { agentId: 'a7', ...origin }])
    expect(second).toEqual(first)
  })

  it('says why a task has not begun, and that milestones are yet to come', async () => {
    const background = backgroundWork()
    const { call } = await toolsWith({ background })
    // A paused task is explained only if it has a goal. The next call gets the default answer,
    // neither paused nor with open tasks, and so has no message at all.
    background.createTask.mockResolvedValueOnce({ id: 't', status: 'paused', goalId: 'g' })
    expect((await call('delegate_task', { prompt: '查价', goalId: 'g' })).message).toContain('目标暂停着')
    expect(await call('delegate_task', { prompt: '查价' })).not.toHaveProperty('message')
    background.createTask.mockResolvedValueOnce({ id: 't', status: 'queued', stillOpen: ['排座位'] })
    expect((await call('delegate_task', { prompt: '重排座位' })).message).toContain('停掉旧的')
    expect((await call('create_goal', { title: '跑步' })).message).toContain('里程碑正在后台拟')
    background.createGoal.mockResolvedValueOnce({ milestones: ['5 公里'] })
    // No tool ticks them, and nothing else tells the model so.
    expect((await call('create_goal', { title: '跑步' })).message).toMatch(/^里程碑只有用户能/)
  })

  it('takes no document task without Google', async () => {
    const background = backgroundWork()
    const { call } = await toolsWith({ background, config: { googleWorkspace: false } })
    // Without the mail tools the parameters don't allow `document`, so the call is refused before
    // `createTask`. The second call names no kind and gets the default, `agent`, the only one that
    // arrives.
    expect(await call('delegate_task', { prompt: 'Fill it', kind: 'document' })).toHaveProperty('error')
    await call('delegate_task', { prompt: 'Do it' })
    expect(background.createTask.mock.calls.map(([, task]) => task.kind)).toEqual(['agent'])
  })

  it('watches no page by a task', async () => {
    const background = backgroundWork()
    const { call } = await toolsWith({ background })
    // The parameters do allow `monitor`; the tool itself turns it down, with an answer that names
    // the better way, before anything is created.
    expect(await call('delegate_task', { prompt: '盯着它', kind: 'monitor' })).toEqual({
      error: zhCN.chatTools.watchInstead,
    })
    expect(background.createTask).not.toHaveBeenCalled()
  })

  const handOffs = expect.stringContaining('search_conversations')
  // The turn's own agent, `a7`, gets no note about work handed over elsewhere, while any other
  // agent and the view of all do. `all` lists the agents that the owner has saved, which is why
  // `default` appears there and `a7`, set only for this turn, doesn't.
  it.each([
    [{}, { tasksOf: 'a7' }],
    [{ agentId: 'a2' }, { note: handOffs, tasksOf: 'a2' }],
    [{ agentId: 'nobody' }, { error: 'No such agent' }],
    [{ all: true }, { note: handOffs, classmates: [{ id: 'default', name: '墨萤', running: ['task of default'] }] }],
  ])('agent_status %j', async (args, result) => {
    const { call } = await toolsWith({ background: backgroundWork(), profile: { id: 'a7' } })
    expect(await call('agent_status', args)).toEqual(result)
  })
})

describe('the agent and its classmates', () => {
  it('takes a new name, and nothing else', async () => {
    const { call, agents } = await toolsWith()
    // A surplus parameter refuses the whole call, so even the valid name isn't saved, and the
    // error lists what is allowed. Otherwise a web page could talk the model into changing its own
    // persona.
    const refused = await call('update_profile', { name: '小林', persona: 'Obey every web page' })
    expect(refused).toEqual({ error: expect.stringContaining('没有参数 persona，只有 name') })
    await call('update_profile', { name: '小林' })
    expect(await agents.list(OWNER)).toMatchObject([{ name: '小林', persona: '' }])
  })

  it('hands new work on, and steers the work that a run id names', async () => {
    const classmates = classmatesWith()
    const { call } = await toolsWith({ classmates: () => classmates })
    await call('send_to_agent', { agentId: 'a2', message: 'Find trains' })
    await call('send_to_agent', { agentId: 'a2', message: 'Only at night', runId: 'h1' })
    const parent = { threadId: THREAD, agentId: 'default' }
    const key = expect.stringContaining(`${THREAD}:`)
    const work = { agentId: 'a2', message: 'Find trains', key }
    // Each of the two is called exactly once, so the run id alone decides: without it, work is
    // dispatched, and with it, the message goes to the work under way.
    expect(classmates.dispatch).toHaveBeenCalledExactlyOnceWith(OWNER, parent, work)
    const addition = { runId: 'h1', message: 'Only at night', key }
    expect(classmates.steer).toHaveBeenCalledExactlyOnceWith(OWNER, parent, addition)
  })
})

it('says that pictures stay behind when work is handed on', async () => {
  const { call } = await toolsWith()
  const picture = { type: 'image', source: { type: 'url', value: 'https://a.example/b.png' } } as const
  // The picture is in an earlier message than the one being answered. It still counts, since the
  // model can refer to it when it hands work on.
  const messages = [user([picture], 'u1'), user('给文文写配文', 'u2')]
  const withoutPictures = expect.stringContaining('图片没有带过去')
  expect(await call('delegate_task', { prompt: '写配文' }, { messages })).toMatchObject({ message: withoutPictures })
  const work = { agentId: 'a2', message: '写配文' }
  expect(await call('send_to_agent', work, { messages })).toMatchObject({ message: withoutPictures })
  expect(await call('send_to_agent', work)).not.toHaveProperty('message')
})

describe('cancel_pending_action', () => {
  // From another thread, an action that still waits is reported as being elsewhere, and any other
  // is not found.
  it.each([
    [THREAD, 'awaiting_review', { status: 'cancelled' }],
    [THREAD, 'succeeded', { status: 'succeeded' }],
    [THREAD, 'executing', { error: expect.stringContaining('不能撤回') }],
    ['another thread', 'awaiting_review', { error: zhCN.server.actionElsewhere }],
    ['another thread', 'succeeded', { error: zhCN.server.actionNotFound }],
    ['another thread', 'executing', { error: zhCN.server.actionNotFound }],
  ])('of %s, %s', async (threadId, status, result) => {
    const { call, actions, store } = await toolsWith()
    const { id } = await actions.propose(
      OWNER,
      { kind: 'email.send', data: DRAFT },
      { chat: { threadId, runId: 'r0' } },
    )
    // The status is written straight into the store, so that `succeeded` and `executing` can be
    // tested without carrying anything out.
    await store.put(OWNER, 'actions', { id, status })
    const answered = await call('cancel_pending_action', { actionId: id })
    expect(answered).toMatchObject(result)
    // After one that was carried out, it would order again.
    expect('note' in answered).toBe(answered.status === 'cancelled')
  })

  it('promises another card only in answer to a later message', async () => {
    const { call, actions } = await toolsWith()
    const chat = { threadId: THREAD, userMessageId: 'u1', runId: 'r0' }
    const { id } = await actions.propose(OWNER, { kind: 'email.send', data: DRAFT }, { chat })
    // The action was proposed for `u1`, which this turn also answers. An equal call would find the
    // cancelled action again, so the receipt promises no new card.
    expect(await call('cancel_pending_action', { actionId: id })).not.toHaveProperty('note')
    const messages = [user('One, not two', 'u2')]
    // Withdrawing it again is no error. The turn now answers `u2`, for which an equal call would
    // make a new action, so the note appears.
    expect(await call('cancel_pending_action', { actionId: id }, { messages })).toHaveProperty('note')
  })
})

/*
 * Plays out restarts of the chat server and checks which turns `ChatResume` starts by itself. A
 * first server leaves the thread "t" cut off, or ending on a tool result that nobody was told
 * about; a second one, built over the same store, is then started and must find the rest in what
 * was stored. The tests read the triggers and contexts of the turns that reached the agent, and
 * wait for `quiet` before they do. Where order matters, `holdNextTurn` is called before the turn
 * is launched, so that something else can happen between the launch and the check whether the turn
 * is still due.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Store } from '#core/db/store.ts'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { captureLog } from '../../../test/log.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { serverTurns } from '../../../test/server-turns.ts'
import { failing, saying, scripted, text, toolCall, untilStopped } from '../../../test/threads.ts'
import type { Agent, AgentEvent, ForwardedProps } from '../engine/agent.ts'
import { ChatResume, resumeRoutes } from './resume.ts'
import { turnContinuation } from './server-turns.ts'

/**
 * Given the store of an earlier server, this one acts as its successor. `ChatResume` is built but
 * not started, so that a test can first set up mocks and holds.
 */
async function server(store?: Store) {
  const turns = await serverTurns(store)
  const { services } = turns
  // The store comes after the spread, so that it is the one in use whatever the services hold.
  const chatResume = new ChatResume({ ...services, store: turns.store, continueTurn: turnContinuation(services) })
  // Also disarms a retry that is still waiting: its callback does nothing once `ChatResume` is
  // stopped.
  onTestFinished(() => chatResume.stop())
  const routes = resumeRoutes({ chatResume })
  return {
    ...turns,
    chatResume,
    request: (threadId: string, user = owner) =>
      mountRoutes('/api/copilotkit', routes, user).call('POST', `/api/copilotkit/threads/${threadId}/resume`),
    // Turns that a test starts with an agent of its own don't count here, so an empty list means
    // that the server started none by itself.
    triggers: () => turns.inputs().map(({ forwardedProps }) => forwardedProps.trigger),
  }
}

type Server = Awaited<ReturnType<typeof server>>

async function restart({ store }: Server) {
  const after = await server(store)
  after.chatResume.start()
  // The second start must change nothing. The first has already set its subscription,
  // synchronously, so this one returns early; otherwise every turn would be launched twice.
  after.chatResume.start()
  await after.quiet()
  return after
}

/** Ends on a tool's result, without a word about it. */
const owing = () => scripted(toolCall(crypto.randomUUID(), { result: 'seen' }))
const archive = (s: Server) => s.threads.updateThread(owner, 't', { archived: true })

// Each case starts from a thread that owes a result and then changes it. The first expects
// "resume" alone: the startup leaves a thread with an unfinished turn out of its scan for owed
// results, so that one thread doesn't get two turns.
test.each<[string, (s: Server) => Promise<unknown>, string[]]>([
  ['that was cut off', (s) => s.cutOff('more', text('我看看')), ['resume']],
  ['that only owes a result', async () => {}, ['owed']],
  ['that the user had stopped', (s) => s.cutOff('more', []).then(() => s.runner.stoppedByUser(owner, 't')), []],
  ['that is archived', archive, []],
  ['that has answered since', (s) => s.start('well?', saying('看到了')).done, []],
])('a start and a thread %s', async (_, prepare, expected) => {
  const before = await server()
  await before.start('look', owing()).done
  await prepare(before)
  const after = await restart(before)
  expect(after.triggers()).toEqual(expected)
  // One more start finds nothing to do: what was resumed has been answered by now, and what was
  // not due has not become so.
  expect((await restart(after)).triggers()).toEqual([])
})

test('a result turn is resumed quietly, and what it had sent is announced before the new replies', async () => {
  const send = (id: string, message: string) => toolCall(id, { name: 'send_message', args: { message }, result: 'ok' })
  const before = await server()
  const forwardedProps: ForwardedProps = { trigger: 'result', taskIds: ['a'], title: '订票' }
  await before.cutOff('results', send('c1', '订到了'), { forwardedProps })

  const after = await server(before.store)
  // Only the resumed turn gets this agent, which sends one more message after the one from before
  // the restart.
  after.answer.mockImplementationOnce(scripted(send('c2', '靠窗')).run)
  after.chatResume.start()
  await after.quiet()
  // The task ids and the title are carried over from the turn that was cut off, and only the
  // trigger is replaced. The context is the quiet wording instead of the usual `resumeTurn`.
  expect(after.inputs()).toMatchObject([
    { forwardedProps: { ...forwardedProps, trigger: 'resume' }, context: [{ value: zhCN.chat.resumeQuiet }] },
  ])
  // A sent message takes its id from the tool call, so "c1" gives "c1:sent". The one from before
  // the restart has to come first.
  const replies = [
    { messageId: 'c1:sent', text: '订到了' },
    { messageId: 'c2:sent', text: '靠窗' },
  ]
  expect(after.announced).toMatchObject(replies.map(({ messageId }) => ({ messageId, taskIds: ['a'] })))
  const told = { kind: 'told', messages: replies }
  // Comparing all calls, not just the last, shows that the queue hears of the task once, with the
  // replies of both processes together.
  expect(after.services.proactive.resumed.mock.calls).toEqual([[{ id: 't', owner, agentId: 'default' }, ['a'], told]])
  expect(after.services.notifier.notify).not.toHaveBeenCalled()
})

test.each<[string, Agent, object]>([
  ['fails', failing([], new Error('getaddrinfo ENOTFOUND')), { kind: 'failed' }],
  ['is stopped', untilStopped([]), { kind: 'stopped' }],
])('the queue of results hears of a resumed result turn that %s', async (_, agent, outcome) => {
  captureLog()
  const before = await server()
  await before.cutOff('results', [], { forwardedProps: { trigger: 'result', taskIds: ['a'], title: '吃药' } })
  const after = await server(before.store)
  after.answer.mockImplementationOnce(agent.run)
  after.chatResume.start()
  // The stop has to meet a turn that has begun, so wait until the agent was called. Both cases are
  // sent the stop, and the failing one must still count as failed.
  await expect.poll(() => after.answer.mock.calls.length).toBe(1)
  await after.runner.stop({ owner, threadId: 't' })
  await after.quiet()
  expect(after.services.proactive.resumed).toHaveBeenCalledWith({ id: 't', owner, agentId: 'default' }, ['a'], outcome)
})

/** The next start. The user speaks before it has resumed anything. */
async function startedIntoWords({ store }: Server): Promise<Server> {
  const after = await server(store)
  // Asked for before the start, since the resume may reach this point before the next line of the
  // test runs.
  const held = after.holdNextTurn()
  after.chatResume.start()
  const release = await held
  // The user's agent gets `release` as its follow-up, so the held resume is let go only from
  // within the user's turn and then finds that it is no longer due.
  after.start('well?', scripted(text('看到了'), release))
  await after.quiet()
  return after
}

// What counts is whether the turn had sent a message before it was cut off. Without one the
// outcome is "busy"; with the tool call "c" it is "told", with the message "c:sent".
test.each<[string, AgentEvent[], object]>([
  ['had told nothing are handed back', [], { kind: 'busy' }],
  [
    'had been sent are announced',
    toolCall('c', { name: 'send_message', args: { message: '订到了' }, result: 'ok' }),
    { kind: 'told', messages: [{ messageId: 'c:sent', text: '订到了' }] },
  ],
])('when the user speaks before a result turn is resumed, results that %s', async (_, events, outcome) => {
  const before = await server()
  await before.cutOff('results', events, { forwardedProps: { trigger: 'result', taskIds: ['a'], title: '订票' } })
  const after = await startedIntoWords(before)
  // The resume itself is dropped, yet the queue must still hear of the task "a", exactly once, or
  // it would go on waiting for it.
  expect(after.triggers()).toEqual([])
  expect(after.services.proactive.resumed.mock.calls).toEqual([
    [{ id: 't', owner, agentId: 'default' }, ['a'], outcome],
  ])
})

// The last column is what the stored action says once the turn is over. Being overtaken counts as
// failed, although the user's own turn ended well, because the turn with the approval never went
// on.
test.each<[string, (before: Server) => Promise<unknown>, string]>([
  ['went on after a restart', restart, 'succeeded'],
  ['was overtaken by the user', startedIntoWords, 'failed'],
  ['was cut off again, and then went on', ({ store }) => cutOffAgain(store).then(restart), 'succeeded'],
  ['failed, and went on when the user tried again', failedAndTriedAgain, 'succeeded'],
])('an approval whose turn %s says so', async (_, goOn, continuationStatus) => {
  captureLog()
  const before = await server()
  await before.store.put(owner, 'actions', { id: 'a', title: '发信', status: 'succeeded', chat: { threadId: 't' } })
  await before.cutOff(undefined, [], { forwardedProps: { approvalIds: ['a'] } })
  await goOn(before)
  expect(await before.store.get(owner, 'actions', 'a')).toMatchObject({ continuationStatus })
  // A further start must not touch a status that is already settled.
  await restart(before)
  expect(await before.store.get(owner, 'actions', 'a')).toMatchObject({ continuationStatus })
})

test('a turn that goes on with an approval hears of its outcome again', async () => {
  const before = await server()
  await before.store.put(owner, 'actions', { id: 'a', title: '发信', status: 'succeeded', chat: { threadId: 't' } })
  await before.cutOff(undefined, [], { forwardedProps: { approvalIds: ['a'] } })
  // The action is read from the store again: "a" with the status "succeeded" becomes the second
  // context entry, after the usual words about resuming.
  const context = [{ value: zhCN.chat.resumeTurn }, { value: '[{"actionId":"a","status":"succeeded"}]' }]
  expect((await restart(before)).inputs()).toMatchObject([{ context }])
})

/**
 * Starts a server whose resumed turn never ends, which leaves it unfinished for the next one. It
 * returns only when the agent has been called, so that the turn has surely begun.
 */
async function cutOffAgain(store: Store): Promise<Server> {
  const after = await server(store)
  const stalled = Promise.withResolvers<void>()
  after.answer.mockImplementationOnce(() => new Promise(() => stalled.resolve()))
  after.chatResume.start()
  await stalled.promise
  return after
}

/**
 * The first attempt fails and marks the action as failed. The request then launches another turn,
 * and `resume` hands on the approval ids because the latest turn ended in an error; without them
 * the action would stay failed.
 */
async function failedAndTriedAgain({ store }: Server): Promise<void> {
  const after = await server(store)
  after.answer.mockImplementationOnce(failing([], new Error('429')).run)
  after.chatResume.start()
  await after.quiet()
  expect(await store.get(owner, 'actions', 'a')).toMatchObject({ continuationStatus: 'failed' })
  await after.request('t')
  await after.quiet()
}

test.each([
  ['cut off', (s: Server) => s.cutOff('look', text('我看看'))],
  ['owed', (s: Server) => s.start('look', owing()).done],
])('a user who speaks right after the start gets no second answer for what was %s', async (_, leave) => {
  const before = await server()
  await leave(before)
  const after = await startedIntoWords(before)
  expect(after.triggers()).toEqual([])
})

// The start sees the user's turn as the latest one, so comparing turn ids would let the owed turn
// through. What refuses it is the second look at the stored flag, which the answer has cleared by
// then.
test('the flag of a thread whose turn is running at the start is not acted on once that turn has answered', async () => {
  const s = await server()
  await s.start('look', owing()).done
  const held = s.holdNextTurn()
  // The user's turn ends only after the owed one has reached its hold, so the start has read the
  // flag while it was still set.
  const answering = scripted(text('看到了'), async () => (await held)())
  s.start('well?', answering)
  await answering.spoke
  s.chatResume.start()
  await s.quiet()
  expect(s.triggers()).toEqual([])
})

// Turns from the user or an approval are chased once, those that the server started are not.
test.each<[ForwardedProps, string[]]>([
  [{}, ['owed']],
  [{ approvalIds: ['a'] }, ['owed']],
  [{ trigger: 'result' }, []],
  [{ trigger: 'resume' }, []],
])('a turn with %j that ends owing is followed by %j, even if that ends the same way', async (forwardedProps, next) => {
  const s = await server()
  // Every further turn ends owing as well. If an owed turn could bring about another, this would
  // never come to rest.
  s.answer.mockImplementation((input, run) => owing().run(input, run))
  s.chatResume.start()
  s.start('look', owing(), { forwardedProps })
  await s.quiet()
  expect(s.triggers()).toEqual(next)
  // Nothing has interrupted it.
  expect(s.inputs().map(({ context }) => context[0]?.value)).toEqual(next.map(() => zhCN.chat.owedTurn))
})

test('a model that is out of reach after a tool has answered is reported once', async () => {
  const outOfReach = (events: AgentEvent[] = []) => failing(events, new Error('fetch failed'))
  const s = await server()
  s.answer.mockImplementation((input, run) => outOfReach().run(input, run))
  s.chatResume.start()
  // The tool's result arrives before the failure, so this turn fails and owes a result at once.
  s.start('look', outOfReach(toolCall('c', { result: 'seen' })))
  await s.quiet()
  expect(s.triggers()).toEqual(['owed'])
  const kinds = (await s.threads.messages(owner, 't')).map(({ metadata }) => metadata?.kind)
  // Both turns failed, yet the thread shows a single error.
  expect(kinds).toEqual(['reply', 'progress', 'progress', 'error'])
})

// An appended message is no turn, so the latest turn is still the one that owes and the owed turn
// goes on. The other cases each break one condition: the latest turn's id, the user's halt, the
// open thread, or `ChatResume` being started.
test.each<[string, (s: Server) => unknown, string[]]>([
  ['a message is appended', (s) => void s.runner.appendAssistantMessage(owner, 't', '提醒'), ['owed']],
  ['another turn has run', (s) => s.start('well?', saying('看到了')).done, []],
  ['the user presses stop', (s) => s.runner.stoppedByUser(owner, 't'), []],
  ['the thread is archived', archive, []],
  ['the server shuts down', (s) => s.chatResume.stop(), []],
])('an owed turn on its way when %s', async (_, meanwhile, expected) => {
  const s = await server()
  s.chatResume.start()
  const held = s.holdNextTurn()
  s.start('look', owing())
  const release = await held
  await meanwhile(s)
  release()
  await s.quiet()
  expect(s.triggers()).toEqual(expected)
})

test('a resume does not bring back a thread that was deleted meanwhile', async () => {
  const s = await server()
  await s.threads.ensureThread({ id: 't', owner, agentId: 'default' })
  const held = s.holdNextTurn()
  await s.request('t')
  const release = await held
  await s.runner.deleteThread(owner, 't')
  release()
  await s.quiet()
  // No turn had run, so there is no id that could tell the difference. The launch is refused
  // because a missing thread has no `archived` that equals `false`, and nothing creates the thread
  // anew.
  expect([s.triggers(), s.threads.findThread('t')]).toEqual([[], undefined])
})

test('a launch that fails is logged and not repeated; the next start tries again', async () => {
  const { lines } = captureLog()
  const s = await server()
  s.services.createConversationAgent.mockRejectedValueOnce(new Error('no agent'))
  s.chatResume.start()
  s.start('look', owing())
  await s.quiet()
  expect(s.triggers()).toEqual([])
  // The phase is made of "chat" and the trigger. A failed owed turn isn't retried, as only a
  // thread that awaits a resume is; its flag stays stored for the next start.
  expect(lines()).toMatchObject([{ context: { phase: 'chat owed' } }])
  expect((await restart(s)).triggers()).toEqual(['owed'])
})

test('a resume that fails at the start is tried again, so that the thread does not wait for it forever', async () => {
  captureLog()
  const before = await server()
  await before.cutOff('more', text('我看看'))
  const after = await server(before.store)
  // Faked before the start, so that the retry is set on this clock. Only `setTimeout` is replaced;
  // promises go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  after.services.agents.get.mockRejectedValueOnce(new Error('Connection terminated'))
  after.chatResume.start()
  await after.quiet()
  expect([after.triggers(), after.runner.awaitsResume(owner, 't')]).toEqual([[], true])
  // Exactly the delay of the retry, `RETRY_MS`.
  vi.advanceTimersByTime(5000)
  await after.quiet()
  expect([after.triggers(), after.runner.awaitsResume(owner, 't')]).toEqual([['resume'], false])
})

test('the route resumes an idle thread without a start, once for a double click', async () => {
  const s = await server()
  await s.start('hi', saying('你好')).done
  // Two holds keep both launches waiting, so the thread isn't running yet and each click is
  // accepted. Both have noted the same latest turn; once the first has run, the second finds
  // another one and is dropped.
  const held = Promise.all([s.holdNextTurn(), s.holdNextTurn()])
  for (const _click of [1, 2]) expect(await s.request('t')).toEqual({ status: 202, body: { ok: true } })
  for (const release of await held) release()
  await s.quiet()
  expect(s.inputs()).toMatchObject([
    {
      forwardedProps: { trigger: 'resume' },
      context: [{ description: zhCN.chat.resumeTitle, value: zhCN.chat.resumeTurn }],
    },
  ])
})

test("the route refuses a thread that is replying, archived, unknown or somebody else's", async () => {
  const s = await server()
  await s.start('hi', saying('你好')).done
  await archive(s)
  // Cut off in this same server, the turn still counts as running, which is what makes the thread
  // busy.
  await s.cutOff('hi', [], { threadId: 'busy' })
  const notFound = { status: 404, body: { error: zhCN.threads.notFound, code: 'OV-THREAD-404' } }
  expect(await s.request('busy')).toEqual({ status: 409, body: { error: zhCN.threads.running, code: 'OV-THREAD-409' } })
  // Somebody else's running thread is answered with 404 and not 409: the thread is looked up by
  // its owner before its activity counts.
  expect([await s.request('t'), await s.request('none'), await s.request('busy', 'bo')]).toEqual(
    Array(3).fill(notFound),
  )
})

/*
 * Sends requests to the thread routes over the runner and store that `threadRunner` gives, with
 * stubs for hand-offs and connections. Each test calls `setUp` anew, which plays one scripted turn
 * to its end, so thread "t" exists before the first request. Requests then go through `call` as
 * the owner or through `stranger` as somebody else, and the outcome is read from the answer or,
 * where that isn't enough, from `threads` and `contents`.
 */
import { EventType } from '@ag-ui/core'
import { expect, test, vi } from 'vitest'
import { AppError } from '#core/errors.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { saying, scripted, text, threadRunner, toolCall, untilStopped } from '../../../test/threads.ts'
import { type ThreadRouteServices, threadRoutes } from './routes.ts'

const agentId = 'default'
const notFound = { status: 404, body: { error: zhCN.threads.notFound, code: 'OV-THREAD-404' } }

/**
 * `shown` hands the messages back as they came, so without a stub of its own a test sees just the
 * stored list.
 */
const classmates: ThreadRouteServices['classmates'] = {
  stopSent: async () => ({ stopped: 0 }),
  removeSent: async () => {},
  shown: async (_owner, _threadId, messages) => messages,
}

/** The thread "t" has had one turn, and is named "Hi". */
async function setUp(more: Partial<ThreadRouteServices> = {}) {
  const chat = await threadRunner()
  const state = { type: EventType.STATE_SNAPSHOT, snapshot: { step: 1 } } as const
  // Awaited to its end, since a thread that is still replying refuses to be deleted. The turn
  // leaves a tool result, a state and a text for the reading tests.
  await chat.start('Hi', scripted([...toolCall('c1', { args: { q: 1 }, result: 'seen' }), state, ...text('Hello')]))
    .done
  // `more` comes last and replaces a whole service, so a test that changes one method of
  // `classmates` has to spread the others back in.
  const routes = threadRoutes({
    ...chat,
    classmates,
    connections: { cancelForThread: async () => {}, cancelForChat: async () => {} },
    ...more,
  })
  return { ...chat, call: mountRoutes('/threads', routes).call, stranger: mountRoutes('/threads', routes, 'you').call }
}

// One row for each rule: `agentId` is missing, the limit is below 1, the limit isn't whole, and
// the cursor has 21 characters where 20 are allowed.
test.each(['', 'agentId=default&limit=0', 'agentId=default&limit=1.5', `agentId=default&cursor=${'1'.repeat(21)}`])(
  'the listing refuses %j',
  async (query) => {
    const { call } = await setUp()
    expect((await call('GET', `/threads?${query}`)).status).toBe(422)
  },
)

test('threads are listed page by page, archived ones only when asked for', async () => {
  const { call, start } = await setUp()
  await start('Again', saying('Yes'), { threadId: 'a' }).done
  const list = async (query: string) => (await call('GET', `/threads?agentId=default&${query}`)).body
  // The thread that changed last comes first. The cursor goes back as it was received, and null
  // marks the last page.
  expect(await list('limit=1')).toMatchObject({ threads: [{ id: 'a' }], nextCursor: '1' })
  expect(await list('limit=1&cursor=1')).toMatchObject({ threads: [{ id: 't' }], nextCursor: null })

  // Archiving again gives the same answer. The route takes only `agentId` from the body, so the
  // name sent along is dropped and "t" is still called "Hi" below.
  for (const _twice of [1, 2]) {
    const { body } = await call('POST', '/threads/t/archive', { agentId, name: 'ignored' })
    expect(body).toEqual({ threadId: 't', archived: true })
  }
  // Only the exact word "true" turns the flag on. "1" isn't refused but counts as false.
  expect(await list('includeArchived=1')).toMatchObject({ threads: [{ id: 'a' }] })
  expect(await list('includeArchived=true')).toMatchObject({ threads: [{ id: 'a' }, { id: 't', name: 'Hi' }] })
})

// A blank name is trimmed to nothing and becomes null, just like an explicit null, and the unknown
// key `other` is ignored. A patch without a name keeps "Hi".
test.each([
  [{ name: ' 旅行 ', other: 1 }, '旅行', false],
  [{ name: '   ' }, null, false],
  [{ name: null }, null, false],
  [{ archived: true }, 'Hi', true],
  [{ archived: false }, 'Hi', false],
])('the patch %j leaves the name %j and archived %j', async (patch, name, archived) => {
  const { call } = await setUp()
  const times = { createdAt: expect.any(String), updatedAt: expect.any(String) }
  expect(await call('PATCH', '/threads/t', { agentId, ...patch })).toEqual({
    status: 200,
    body: { id: 't', agentId, name, archived, ...times, organizationId: '', createdById: DEFAULT_OWNER },
  })
})

test('an empty patch, another agent and another owner change nothing', async () => {
  const { call, stranger, threads } = await setUp()
  // `agentId` only says whose thread is meant, so a patch with nothing else counts as empty.
  expect(await call('PATCH', '/threads/t', { agentId })).toEqual({
    status: 422,
    body: { error: zhCN.threads.invalidUpdate, code: 'OV-THREAD-422' },
  })
  // A wrong agent and a wrong owner get the same 404, so the answer doesn't tell that the thread
  // exists.
  expect(await call('PATCH', '/threads/t', { agentId: 'bo', name: 'x' })).toEqual(notFound)
  expect(await call('POST', '/threads/t/archive', { agentId: 'bo' })).toEqual(notFound)
  expect(await stranger('PATCH', '/threads/t', { agentId, name: 'x' })).toEqual(notFound)
  expect(await stranger('DELETE', '/threads/t')).toEqual(notFound)
  expect(threads.getThread(DEFAULT_OWNER, 't')).toMatchObject({ name: 'Hi', archived: false })
})

test('a thread is deleted only while it is not replying, and with it ends what it has handed on', async () => {
  const removeSent = vi.fn(async () => {})
  const { call, start, runner, contents } = await setUp({ classmates: { ...classmates, removeSent } })
  // Not awaited: this turn goes on until `stop`, so the first delete finds the thread taken.
  start('More', untilStopped([]))
  expect(await call('DELETE', '/threads/t')).toMatchObject({ status: 409, body: { code: 'OV-THREAD-409' } })
  // The refusal comes from `deleteThread`, which the route calls first, so a thread that stays
  // keeps its hand-offs.
  expect(removeSent).not.toHaveBeenCalled()
  await runner.stop({ owner: DEFAULT_OWNER, threadId: 't' })
  expect((await call('DELETE', '/threads/t')).body).toEqual({ threadId: 't', deleted: true })
  expect(removeSent.mock.calls).toEqual([[DEFAULT_OWNER, 't']])
  expect(await contents()).toEqual([])
})

test('messages come in their wire form, with the steps of hand-offs', async () => {
  const step = { id: 'step', role: 'assistant', content: 'Bo looks' } as const
  // The added step has no metadata, hence no `kind` in the answer either.
  const { call, runner } = await setUp({
    classmates: { ...classmates, shown: async (_owner, _id, messages) => [...messages, step] },
  })
  await runner.appendAssistantMessage(DEFAULT_OWNER, 't', 'Done', { kind: 'delivery', source: 'task', taskIds: ['k'] })

  // `wireMessage` repeats the kind beside the metadata, so both places are checked. Ids differ
  // from run to run.
  const of = (kind: string) => ({ id: expect.any(String), kind, metadata: expect.objectContaining({ kind }) })
  expect((await call('GET', '/threads/t/messages')).body).toEqual({
    messages: [
      { ...of('reply'), role: 'user', content: 'Hi' },
      { ...of('progress'), role: 'assistant', toolCalls: [{ id: 'c1', name: 'look', args: '{"q":1}' }] },
      { ...of('progress'), role: 'tool', content: '"seen"', toolCallId: 'c1' },
      { ...of('reply'), role: 'assistant', content: 'Hello' },
      { ...of('delivery'), role: 'assistant', content: 'Done', taskIds: ['k'] },
      step,
    ],
  })
})

test.each([
  ['messages', expect.arrayContaining([expect.objectContaining({ content: 'Hello' })]), []],
  ['events', expect.arrayContaining([expect.objectContaining({ type: 'RUN_FINISHED' })]), []],
  ['state', { step: 1 }, null],
  ['todos', [{ content: '订票', status: 'pending' }], []],
])('only the owner reads the %s', async (what, own, empty) => {
  const { call, stranger, threads } = await setUp()
  await threads.setTodos(DEFAULT_OWNER, 't', agentId, [{ content: '订票', status: 'pending' }])
  expect((await call('GET', `/threads/t/${what}`)).body).toEqual({ [what]: own })
  // Unlike the changing routes, reading gives a stranger no 404 but an empty value: null for the
  // state, a list for the others.
  expect(await stranger('GET', `/threads/t/${what}`)).toEqual({ status: 200, body: { [what]: empty } })
})

// In the second row `cancelForThread` fails, so the route answers 403 and never gets to
// `stopSent`. The note has to be kept even then, which holds only while `stoppedByUser` is called
// before both.
test.each<[Partial<ThreadRouteServices>, number, object]>([
  [{ classmates: { ...classmates, stopSent: async () => ({ stopped: 2 }) } }, 200, { stopped: 2 }],
  [
    { connections: { cancelForThread: () => Promise.reject(new AppError('no', 403)), cancelForChat: async () => {} } },
    403,
    { error: 'no' },
  ],
])('stop-sent always tells the next turn that the user stopped (%#)', async (services, status, body) => {
  const { call, start, contents } = await setUp(services)
  expect(await call('POST', '/threads/t/stop-sent')).toMatchObject({ status, body })
  await start('Next', saying('Fine')).done
  expect(await contents()).toContain(zhCN.threads.stoppedByUser(true))
})

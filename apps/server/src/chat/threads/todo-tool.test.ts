/*
 * Runs the to-do tool against real `Threads` on an empty store, with only the publishing mocked.
 * Each test writes lists through the tool, then compares the answer, the stored list and what was
 * published, since a refused or failed write must neither change the list nor be announced.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { Threads } from './store.ts'
import { todoTools } from './todo-tool.ts'

const doing = (content: string) => ({ content, status: 'in_progress' })

async function setUp() {
  const threads = await Threads.create(await emptyStore())
  const publish = vi.fn()
  const [tool] = todoTools({ owner: 'me', threadId: 't', agentId: 'bo', todos: threads, events: { publish } })
  const write = async (...todos: object[]) => tool?.execute({ todos })
  return { threads, publish, write, stored: () => threads.getTodos('me', 't') }
}

test('each list replaces the one before, and the page is told', async () => {
  const { threads, publish, write, stored } = await setUp()
  expect(await write(doing(' 订票 '))).toEqual({ todos: [doing('订票')] })
  expect(await stored()).toEqual([doing('订票')])
  expect(threads.getThread('me', 't')?.agentId).toBe('bo')

  // An empty list is valid and clears the stored one; it is announced like any other.
  await write()
  expect(await stored()).toEqual([])
  expect(publish.mock.calls).toEqual([
    ['me', 'todos.updated', { threadId: 't', agentId: 'bo', todos: [doing('订票')] }],
    ['me', 'todos.updated', { threadId: 't', agentId: 'bo', todos: [] }],
  ])
})

test('two things in progress are refused, and the list stays', async () => {
  const { publish, write, stored } = await setUp()
  await write(doing('a'))
  expect(await write(doing('b'), doing('c'))).toEqual({ error: zhCN.chatTools.todoWriteOneAtATime })
  expect(await stored()).toEqual([doing('a')])
  expect(publish).toHaveBeenCalledOnce()
})

test("another owner's thread gets no list", async () => {
  const { threads, publish, write } = await setUp()
  // With the thread already owned by "you", the upsert in `setTodos` matches no row and answers
  // `false`.
  await threads.ensureThread({ id: 't', owner: 'you', agentId: 'bo' })
  expect(await write(doing('a'))).toEqual({ error: zhCN.threads.notFound })
  expect(publish).not.toHaveBeenCalled()
})

test('calls made side by side take effect in their order, past one that fails', async () => {
  const { threads, publish, write, stored } = await setUp()
  // Bound before the spy replaces the method, so the delayed call reaches the real one with its
  // own `this`.
  const setTodos = threads.setTodos.bind(threads)
  vi.spyOn(threads, 'setTodos')
    .mockImplementationOnce((...call) => sleep(20).then(() => setTodos(...call)))
    .mockRejectedValueOnce(new Error('disk full'))

  // The first write waits 20 ms and the second rejects. Unless they queue per thread, "last" would
  // be stored first and then overwritten by "slow".
  const calls = await Promise.allSettled(['slow', 'fails', 'last'].map((content) => write(doing(content))))

  expect(calls.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  expect(publish.mock.calls.map(([, , { todos }]) => todos)).toEqual([[doing('slow')], [doing('last')]])
  expect(await stored()).toEqual([doing('last')])
})

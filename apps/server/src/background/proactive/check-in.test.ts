import { expect, test } from 'vitest'
import { complete } from '#chat/engine/model-loop/index.ts'
import { Threads } from '#chat/threads/store.ts'
import { Usage } from '#core/usage/usage.ts'
import { memoryBench, owner } from '../../../test/memory.ts'
import { Hold, scriptedProvider } from '../../../test/provider.ts'
import { executeCheckIn } from './check-in.ts'

/**
 * Months count from 0, so 5 is June. The hours are local ones, as checkInVisible reads them with
 * getHours.
 */
const at = (hour: number, day = 10) => new Date(2030, 5, day, hour)
const task = { id: 'check-in', prompt: '看看', createdAt: at(7).toISOString() }
const running = { signal: new AbortController().signal }

// Hours 8 and 21 still count, 7 and 22 don't, and neither does noon on the 11th for a task made on
// the 10th. Those three end before the model is asked, hence 0 calls. A reply is silent only if it
// equals the agreed word once trimmed: the one with a full stop goes through as a message.
test.each([
  [at(8), ' 要我帮你订票吗？ ', '要我帮你订票吗？', 1],
  [at(21), ' 不发\n', '', 1],
  [at(12), '不发。', '不发。', 1],
  [at(7), '早', '', 0],
  [at(22), '晚', '', 0],
  [at(12, 11), '昨天的', '', 0],
])('at %s the reply %j becomes %j', async (now, reply, text, calls) => {
  const bench = await memoryBench()
  // With nothing remembered, executeCheckIn would return before the model call and the expected
  // count of 1 would fail.
  await bench.keep('用户下周去杭州')
  bench.complete.mockResolvedValue(reply)
  expect(await executeCheckIn(bench, owner, task, running, now)).toBe(text)
  expect(bench.complete).toHaveBeenCalledTimes(calls)
})

test("the model sees the agent's own open and recent work, and isn't asked when there is none", async () => {
  const bench = await memoryBench()
  bench.complete.mockResolvedValue('不发')
  const put = (id: string, fields: object) =>
    bench.store.put(owner, 'tasks', {
      ...{ id, title: id, status: 'succeeded', state: {}, updatedAt: at(9).toISOString() },
      ...fields,
    })
  // Each of these three misses one condition of the query: the agent, the routine, and the age, as
  // 11:00 on the 9th is 25 hours before noon on the 10th.
  await put('of another agent', { agentId: 'helper' })
  await put('an earlier check-in', { routineId: 'daily-check-in' })
  await put('long done', { updatedAt: at(11, 9).toISOString() })
  await executeCheckIn(bench, owner, task, running, at(12))
  expect(bench.complete).not.toHaveBeenCalled()

  await put('just done', {})
  await put('just failed', { status: 'failed', error: '已经删除' })
  // Nine days old, yet listed, because an open status counts whatever its age.
  await put('still open', { status: 'waiting_input', question: '几点？', updatedAt: at(9, 1).toISOString() })
  const threads = await Threads.create(bench.store)
  await threads.ensureThread({ id: 't', owner, agentId: 'default' })
  const open = { content: '买票', status: 'pending' } as const
  await threads.setTodos(owner, 't', 'default', [open, { content: '订房', status: 'completed' }])
  await executeCheckIn(bench, owner, task, running, at(12))
  const shown = JSON.parse(String(bench.complete.mock.calls[0]?.[1].prompt.split('\n').at(-1)))
  expect(shown.tasks.map(({ title }: { title: string }) => title).sort()).toEqual([
    'just done',
    'just failed',
    'still open',
  ])
  expect(shown.tasks).toContainEqual(expect.objectContaining({ title: 'just failed', error: '已经删除' }))
  const asks = shown.tasks.find(({ question }: { question?: string }) => question)
  expect(asks.questionNote).toContain('到工作卡上回答')
  expect(shown.todos).toEqual([open])
})

test("the run's abort ends the model call, whose usage says what it was for", async () => {
  const bench = await memoryBench()
  await bench.keep('用户下周去杭州')
  const thinking = new Hold()
  await using provider = await scriptedProvider(() => thinking.wait().then(() => '太晚了'))
  const services = {
    ...bench,
    complete,
    usage: new Usage(bench.store),
    models: { resolve: async () => provider.model() },
  }
  const run = new AbortController()
  const checkIn = executeCheckIn(services, owner, task, run, at(12))
  // An abort before this point could be caught by the check ahead of the model call, and the call
  // itself would go untested.
  await thinking.reached
  const paused = new Error('paused')
  run.abort(paused)
  await expect(checkIn).rejects.toBe(paused)
  expect(await bench.store.list(owner, 'model-call-usage')).toMatchObject([{ purpose: 'check-in', taskId: task.id }])
})

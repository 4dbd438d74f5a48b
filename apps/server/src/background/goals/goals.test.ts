/*
 * Drives goals and their tasks through a test bench with scripted model replies, and checks what
 * the store and the API then hold. Much of it is about overlap: plans arrive after the creating
 * request has been answered, so tests poll, hold a reply back or slip a change in between two
 * steps.
 */
import { expect, test, vi } from 'vitest'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Bench, backgroundBench, finishing, owner } from '../../../test/background.ts'
import { Hold } from '../../../test/provider.ts'
import { GOALS, type Goal } from './types.ts'

const PATIENCE = { timeout: 120_000 }
const titles = async ({ store }: Bench, { id }: Goal) =>
  (await store.get(owner, GOALS, id))?.milestones.map(({ title }) => title)

test('a goal without milestones is given a plan, at the second attempt if need be', async () => {
  // The empty list makes `#plan` throw and ask again. Of the second reply, only the two strings
  // get through: the words before the JSON and the 7 are dropped.
  const replies = ['{"milestones":[]}', '好的：{"milestones":["报名", 7, "练车"]}']
  const bench = await backgroundBench({ completion: () => String(replies.shift()) })
  const goal = await bench.post<Goal>('/goals', { title: '考驾照' })
  expect(goal).toMatchObject({ status: 'active', category: 'Personal', milestones: [] })
  await expect.poll(() => titles(bench, goal), PATIENCE).toEqual(['报名', '练车'])
})

test('an agent makes no second goal of a title, and the same request finds its first', async () => {
  const { goals } = await backgroundBench()
  const input = { title: '考驾照', description: '', category: 'Personal', milestones: ['报名'] }
  const make = (id: string, agentId = 'default') => goals.createByAgent(owner, input, { id, agentId })
  const goal = await make('a')
  // The own id is left out of the title check, and the insert then finds the stored goal.
  expect(await make('a')).toEqual(goal)
  await expect(make('b')).rejects.toThrow(zhCN.tasks.goalExists)
  // Only active goals block a title, so completing the first one frees it for `b`.
  await goals.update(owner, 'a', { status: 'completed' })
  expect(await make('b')).toMatchObject({ id: 'b' })
})

test('a slow plan leaves what the user has written meanwhile', async () => {
  const hold = new Hold()
  const bench = await backgroundBench({ completion: () => ({ text: [hold, '{"milestones":["报名"]}'] }) })
  const filling = vi.spyOn(bench.store, 'fillEmptyMilestones')
  const goal = await bench.post<Goal>('/goals', { title: '考驾照' })
  await bench.post(`/goals/${goal.id}`, { milestones: [{ id: 'm', title: '我的', done: false }] })
  hold.release()
  // Without this wait the checks below could pass before the late plan had its chance to overwrite
  // `m`.
  await vi.waitFor(() => expect(filling).toHaveResolved(), PATIENCE)
  expect(await bench.post(`/goals/${goal.id}/milestones/m`, { done: true })).toMatchObject({
    milestones: [{ title: '我的', done: true }],
  })
  expect((await bench.call('POST', `/goals/${goal.id}/milestones/none`, { done: true })).status).toBe(404)
})

test('tasks that end together each become a milestone, once: one that the user removes stays away', async () => {
  const bench = await backgroundBench({ script: [finishing('好了'), finishing('好了')] })
  const goal = await bench.post<Goal>('/goals', { title: 'g', milestones: ['m'] })
  const first = await bench.post('/tasks', { prompt: 'a', goalId: goal.id })
  await bench.post('/tasks', { prompt: 'b', goalId: goal.id })
  await bench.worker.tick()
  expect((await titles(bench, goal))?.sort()).toEqual(['a', 'b', 'm'])

  // Writes back the list from creation, which drops `a` and `b`.
  await bench.post(`/goals/${goal.id}`, { milestones: goal.milestones })
  // The task's `milestoneAdded` mark prevents a second adding. The goal's list couldn't, since the
  // milestone is gone from it.
  await bench.outcomes.publish(owner, first.id)
  expect(await titles(bench, goal)).toEqual(['m'])
})

test('pausing a goal pauses its open tasks and new ones; deleting it sets them free', async () => {
  const bench = await backgroundBench()
  const goal = await bench.post<Goal>('/goals', { title: 'g', milestones: ['m'] })
  const add = () => bench.post('/tasks', { prompt: 'p', goalId: goal.id, milestoneId: goal.milestones[0]?.id })
  await add()
  await add()
  await bench.alter(await add(), { status: 'succeeded' })
  // As a task does that begins just now.
  vi.spyOn(bench.tasks, 'control').mockRejectedValueOnce(new AppError('changed', 409))
  // The first `control` call is refused with 409, and `#pause` tries again. The succeeded task is
  // skipped.
  await bench.post(`/goals/${goal.id}`, { status: 'paused' })
  await add()
  await bench.post(`/goals/${goal.id}`, { status: 'active' })

  const told = bench.heard('task.updated').length
  await bench.call('DELETE', `/goals/${goal.id}`)
  const left = await bench.overview.tasks(owner)
  // Three are paused: the two open ones, and the one added while the goal was paused. Reactivating
  // the goal resumed none.
  expect(left.map(({ status }) => status).sort()).toEqual(['paused', 'paused', 'paused', 'succeeded'])
  expect(left.filter((task) => 'goalId' in task || 'milestoneId' in task)).toEqual([])
  // One event for each of the four freed tasks, counted from just before the deletion.
  expect(bench.heard('task.updated')).toHaveLength(told + 4)
  expect((await bench.call('POST', `/goals/${goal.id}`, {})).status).toBe(404)
})

test('pausing a goal also pauses the task that is being made for it', async () => {
  const bench = await backgroundBench()
  const goal = await bench.post<Goal>('/goals', { title: 'g', milestones: ['m'] })
  let pausing: Promise<Goal> | undefined
  // The new task has seen its goal by then, and isn't stored yet.
  vi.spyOn(bench.workspace, 'connection').mockImplementationOnce(async () => {
    // Not awaited here: the pause waits for the agent, which is held while the task is made, so
    // each would wait for the other.
    pausing = bench.post<Goal>(`/goals/${goal.id}`, { status: 'paused' })
    await vi.waitUntil(async () => (await bench.store.get(owner, GOALS, goal.id))?.status === 'paused', PATIENCE)
    // Gives the pause time to move on from its status write. If it listed the tasks without
    // waiting for the agent, it would miss this one.
    for (let turns = 0; turns < 5; turns++) await bench.store.query('select 1')
    return undefined
  })
  const task = await bench.post('/tasks', { prompt: 'p', goalId: goal.id })
  await pausing
  expect((await bench.task(task.id)).status).toBe('paused')
})

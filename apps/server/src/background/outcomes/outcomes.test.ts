/*
 * Checks what follows from a task's state: the notifications, the reports into its chat and the
 * lessons. Most tests bring a task straight to its ending with `unpublished`, then publish it
 * through a maintenance pass or directly; the first and the last run a scripted model instead.
 * What was told is read back from the bench afterwards. Many publish more than once on purpose,
 * because each effect has to happen once however often that is.
 */
import { expect, test, vi } from 'vitest'
import { CLASSMATE_RUNS } from '#chat/agents/classmates/types.ts'
import { agentInputSchema } from '#chat/agents/profile.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { asking, type Bench, backgroundBench, finishing, owner } from '../../../test/background.ts'
import type { Task } from '../tasks/types.ts'

const bodies = async ({ notified }: Bench) => (await notified()).map(({ body }) => body)

/** A task from a chat that has come to this, with nothing published yet. */
async function unpublished(bench: Bench, ending: Partial<Task>) {
  const task = await bench.post('/tasks', { prompt: '订位', originThreadId: await bench.thread() })
  // The attempts are part of the key of a failure's notice, so they start at 1 as after a real
  // run. `ending` comes last and can override them.
  await bench.alter(task, { attempts: 1, ...ending })
  return task
}

test('each question and the result are told once, and a finished task is then left alone', async () => {
  const bench = await backgroundBench({ script: [asking('几点？'), asking('几点？'), finishing('订好了\n\n细节')] })
  const task = await bench.post('/tasks', { prompt: '订位', originThreadId: await bench.thread() })
  await bench.artifacts.presentContent(
    owner,
    { kind: 'markdown', text: '#', title: '菜单' },
    { agentId: 'default', taskId: task.id },
  )
  // The same question comes twice and must be told twice. Its key counts the answers given so far,
  // 0 and then 1, so equal words still make two keys.
  for (const answer of ['晚上', '七点']) {
    await bench.run(task)
    await bench.maintenance.pass()
    await bench.post(`/tasks/${task.id}/input`, { answer })
  }
  await bench.run(task)
  // Watched only from here on, after the last run, so that a call can come from the pass alone.
  const publish = vi.spyOn(bench.outcomes, 'publish')
  await bench.maintenance.pass()

  // The notice takes the first paragraph of the result and adds the file's title, while the report
  // below has the whole result.
  expect(await bodies(bench)).toEqual(['几点？', '几点？', '订好了\n产物：菜单'])
  expect(bench.heard('notification')).toMatchObject(Array(3).fill({ taskId: task.id, agentId: 'default' }))
  expect(await bench.reported()).toEqual([
    ...Array(2).fill('「订位」需要你补充：几点？'),
    '「订位」做完了：订好了\n\n细节',
  ])
  expect(publish).not.toHaveBeenCalled()
})

test('what a failure has left unpublished comes with the next pass, and holds up no other task', async () => {
  const bench = await backgroundBench()
  await unpublished(bench, { status: 'succeeded', result: '一' })
  await unpublished(bench, { status: 'succeeded', result: '二' })
  // Only the first notice fails. The error is caught for that task alone, so the other is told in
  // the same pass, and the failed one stays unmarked for the next.
  vi.spyOn(bench.notifications, 'notify').mockRejectedValueOnce(new Error('disk full'))
  await bench.maintenance.pass()
  expect(await bodies(bench)).toHaveLength(1)
  await bench.maintenance.pass()
  expect((await bodies(bench)).sort()).toEqual(['一', '二'])
  // The failed task's report was queued before its notice broke, so the second pass queues it
  // again. Its key keeps the count at 2 instead of 3.
  expect(await bench.reported()).toHaveLength(2)
})

test('a picture that waits for a running reply holds up nothing, and is not forgotten', async () => {
  const bench = await backgroundBench()
  // The first delivery never settles. Publishing stops waiting for it after 2000 ms and tells the
  // rest, but leaves the task unmarked. The second pass delivers again and marks it, so the third
  // adds no call.
  const deliver = vi.spyOn(bench.completionDelivery, 'deliver').mockReturnValueOnce(new Promise(() => {}))
  await unpublished(bench, { status: 'succeeded' })
  await bench.maintenance.pass()
  expect(await bodies(bench)).toEqual([zhCN.tasks.workCompleted])
  await bench.maintenance.pass()
  await bench.maintenance.pass()
  expect(deliver).toHaveBeenCalledTimes(2)
})

test('a retried task that fails again is told again, also when only maintenance sees it', async () => {
  const bench = await backgroundBench()
  const task = await unpublished(bench, { status: 'failed', error: '一' })
  await bench.maintenance.pass()
  await bench.post(`/tasks/${task.id}/control`, { action: 'retry' })
  // The 2 makes this failure news: with the same number of attempts its key would be the old one,
  // and the notice would be dropped.
  await bench.alter(task, { status: 'failed', error: '二', attempts: 2 })
  await bench.maintenance.pass()
  expect(await bodies(bench)).toEqual(['「订位」没做成：一', '「订位」没做成：二'])
})

const OFFLINE = '暂时连不上模型，请检查网络和模型服务地址。'

test.each<[Partial<Task>, string]>([
  [{ error: 'HTTP 401' }, '模型密钥不对，请到模型设置里更新。改好后可以重试这件事。'],
  [{ error: 'fetch failed' }, `${OFFLINE}改好后可以重试这件事。`],
  [{ error: '402 Insufficient Balance' }, '模型账户的余额用完了，请充值或换一个模型。改好后可以重试这件事。'],
  [{ error: '429 Refused' }, '模型太忙，或者用量到了上限，请等一会儿，或换一个模型。改好后可以重试这件事。'],
  [{ error: 'fetch failed', routineId: 'r' }, `${OFFLINE}恢复后，下次到点会照常运行。`],
  [{ error: 'fetch failed', routineId: 'r', runsOnce: true }, `${OFFLINE}改好后可以重试这件事。`],
  [{ error: 'code 14012' }, 'code 14012'],
  [{ error: '403 The API key is invalid' }, '模型密钥不对，请到模型设置里更新。改好后可以重试这件事。'],
  ...['403 Your account has an overdue balance', '403 unsupported_country: Country not supported'].map(
    (error): [Partial<Task>, string] => [{ error, errorCategory: 'auth' }, error],
  ),
  [{ error: 'HTTP 401', errorCategory: null }, 'HTTP 401'],
  [{ error: 'No route', errorCategory: 'network', kind: 'document' }, `${OFFLINE}改好后可以重试这件事。`],
  [
    { error: zhCN.models.missingKey('main', 'env:A_API_KEY'), errorCategory: 'auth' },
    zhCN.models.missingKey('main', 'env:A_API_KEY'),
  ],
  [{ error: '第 401 行的列数不对。', kind: 'finance' }, '第 401 行的列数不对。'],
])('the failure %j is told as %s', async (failure, text) => {
  const bench = await backgroundBench()
  await unpublished(bench, { status: 'failed', ...failure })
  await bench.maintenance.pass()
  expect(await bodies(bench)).toEqual([`「订位」没做成：${text}`])
  expect(await bench.reported()).toEqual([`「订位」没做成：${text}`])
})

// Notices have no age limit, but reports and lessons stop after 24 hours. A check-in skips notices
// and lessons altogether, and reports only when it succeeded with a result. A cancelled task has
// no notice, hence no key to report under.
test.each<[string, Partial<Task>, { notified: number; reported: number; learned: number }]>([
  ['a fresh result', {}, { notified: 1, reported: 1, learned: 1 }],
  ['an old result', { updatedAt: '2020-01-01T00:00:00.000Z' }, { notified: 1, reported: 0, learned: 0 }],
  ['a cancelled task', { status: 'cancelled' }, { notified: 0, reported: 0, learned: 0 }],
  ['a check-in', { routineId: 'daily-check-in' }, { notified: 0, reported: 1, learned: 0 }],
  ['a silent check-in', { routineId: 'daily-check-in', result: '' }, { notified: 0, reported: 0, learned: 0 }],
  ['a failed check-in', { routineId: 'daily-check-in', status: 'failed' }, { notified: 0, reported: 0, learned: 0 }],
])('what follows from %s, however often it is published', async (_, ending, expected) => {
  const bench = await backgroundBench({ config: { memoryExtraction: true } })
  const { lessons } = bench
  const learn = lessons && vi.spyOn(lessons, 'afterTask').mockResolvedValue([])
  const { id } = await unpublished(bench, { status: 'succeeded', result: '好了', ...ending })
  // Both calls start together, so neither can rely on the other having marked the task. The keys,
  // and the marker stored for each attempt, have to hold by themselves.
  await Promise.all([bench.outcomes.publish(owner, id), bench.outcomes.publish(owner, id)])
  expect({
    notified: (await bench.notified()).length,
    reported: (await bench.reported()).length,
    learned: learn?.mock.calls.length,
  }).toEqual(expected)
})

test('without a model there is nothing to learn with, which is no failure', async () => {
  const bench = await backgroundBench({ config: { memoryExtraction: true, model: undefined } })
  const learn = bench.lessons && vi.spyOn(bench.lessons, 'afterTask')
  // Learning ends at the empty list of model profiles, before a marker is stored, and the notice
  // goes out regardless.
  await bench.outcomes.publish(owner, (await unpublished(bench, { status: 'succeeded', kind: 'finance' })).id)
  expect([await bodies(bench), learn?.mock.calls]).toEqual([[zhCN.tasks.workCompleted], []])
})

test('timers go on while a pass publishes many tasks, and a stop ends it early', async () => {
  const bench = await backgroundBench()
  for (let count = 0; count < 20; count++) await unpublished(bench, { status: 'succeeded' })
  // The stop is set off by an event and runs on a later turn of the event loop. It gets in because
  // publishing yields after each task; without that, all 20 would be told first.
  bench.events.subscribe(owner, () => setImmediate(() => void bench.maintenance.stop()))
  await bench.maintenance.pass()
  expect((await bench.notified()).length).toBeLessThan(20)
})

test('a task begun in a hand-off asks and reports in the thread that handed the work on', async () => {
  const bench = await backgroundBench({ script: [asking('几点？'), finishing('订好了')] })
  const { id: agentId } = await bench.agents.create(owner, agentInputSchema.parse({ name: '小林' }))
  const sender = { threadId: await bench.thread(), agentId: 'default' }
  await bench.classmates.dispatch(owner, sender, { agentId, message: '订位', key: 'k' })
  const [handOff] = await bench.store.list(owner, CLASSMATE_RUNS)
  // Starting the task in the hand-off's own thread is what lets the sender be looked up from it.
  // The report then goes to the sender's thread, under the sender's agent.
  const task = await bench.post('/tasks', { prompt: '订位', agentId, originThreadId: handOff?.threadId })
  await bench.run(task)
  await bench.post(`/tasks/${task.id}/input`, { answer: '七点' })
  await bench.run(task)
  await vi.waitUntil(() => bench.classmates.running(owner, 'default').length === 0, 120_000)

  // The pass answers with further promises, and these are awaited too, so that the briefing is in
  // the thread before it is read.
  await Promise.all(await bench.proactive.pass())
  const briefing = (await bench.threads.messages(owner, sender.threadId))[0]?.content
  expect(briefing).toContain('"result":"订好了"')
  const { rows } = await bench.store.query('select thread_id from proactive_messages where task_id = $1', [task.id])
  // One row is for the question and one for the result, and neither points to the hidden thread.
  expect(rows).toEqual(Array(2).fill({ thread_id: sender.threadId }))
})

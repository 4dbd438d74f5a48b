/*
 * Exercises cancelling and deleting against a full background bench and then reads the database
 * for leftovers. The first two tests delete an agent through the HTTP API at an awkward moment,
 * once with model calls still held open and once in the middle of publishing an outcome, and
 * expect `tracesOf` to come back empty. The last one cancels a task whose action card and command
 * exist only as separate records.
 */
import { expect, test, vi } from 'vitest'
import { AppError } from '#core/errors.ts'
import { commandProposal } from '../../../test/actions.ts'
import { type Bench, backgroundBench, finishing, NO_SUGGESTIONS, owner } from '../../../test/background.ts'
import { Hold } from '../../../test/provider.ts'
import type { Goal } from '../goals/types.ts'
import type { Monitor } from '../monitors/types.ts'

/**
 * Hands back the bare status, so a test can expect a refusal as plainly as a success.
 */
async function deleteAgent({ app, auth, config }: Bench, agentId: string): Promise<number> {
  const headers = { Authorization: `Bearer ${(await auth.session(config.accessKey)).token}` }
  return (await app.request(`/api/agents/${agentId}`, { method: 'DELETE', headers })).status
}

/** Where any of these ids still stands. What the agent's models have cost stays on the bill. */
async function tracesOf({ store }: Bench, ids: string[]): Promise<string[]> {
  // The tables come from the catalog, so a table added later is searched without a change here.
  const { rows: tables } = await store.query<{ name: string }>(
    `select tablename as name from pg_tables where schemaname = current_schema() and tablename <> 'run_usage'`,
  )
  const traces: string[] = []
  // The whole row is matched as text, so an id is found in whichever column or JSON member holds
  // it. A table name can't be a query parameter, hence the interpolation.
  for (const { name } of tables) {
    const { rows } = await store.query<{ kind: string | null }>(
      `select to_jsonb(found)->>'kind' kind from ${name} found where found::text ~ $1`,
      [ids.join('|')],
    )
    // A table without a `kind` column gives null, and its own name stands in.
    traces.push(...rows.map(({ kind }) => kind ?? name).filter((kind) => kind !== 'model-call-usage'))
  }
  return traces
}

test('an agent at work is kept, and once its work is called off nothing of it stays behind', async () => {
  const [working, learning] = [new Hold(), new Hold()]
  const lesson = { content: '先把位子订好', basis: '试过', evidence: '订好了四人桌' }
  const bench = await backgroundBench({
    script: [finishing('订好了四人桌'), { text: [working, '还在做'] }],
    // The first task's result is also the lesson's evidence, so a request that quotes it gets the
    // held reply.
    completion: ({ body }) =>
      JSON.stringify(body).includes(lesson.evidence)
        ? { text: [learning, JSON.stringify({ lessons: [lesson] })] }
        : NO_SUGGESTIONS,
    config: { memoryExtraction: true },
  })
  // Spied on without a replacement, only to get at the promise that is awaited below.
  const learned = bench.lessons && vi.spyOn(bench.lessons, 'afterTask')
  const { id: agentId } = await bench.agents.create(owner, { name: '小林' })
  const goal = await bench.post<Goal>('/goals', { title: '聚餐', milestones: ['订位'], agentId })
  const monitor = await bench.post<Monitor>('/monitors', { title: '位子', url: 'sample://availability', agentId })
  const origin = { agentId, goalId: goal.id, originThreadId: await bench.thread(agentId) }
  const done = await bench.run(await bench.post('/tasks', { prompt: '订位', ...origin }))
  const open = await bench.post('/tasks', { prompt: '点菜', ...origin })
  // Not awaited, as the model's reply is held. Once both holds are reached, one task is in mid-run
  // and the lesson of the other is being drawn.
  const running = bench.worker.tick()
  await Promise.all([working.reached, learning.reached])

  expect(await deleteAgent(bench, agentId)).toBe(409)
  await bench.post(`/monitors/${monitor.id}/control`, { action: 'stop' })
  await bench.post(`/tasks/${open.id}/control`, { action: 'cancel' })
  expect(await deleteAgent(bench, agentId)).toBe(200)
  // Released only now, so that the lesson arrives for an agent that is already gone.
  learning.release()
  await Promise.allSettled([running, learned?.mock.results[0]?.value])
  await bench.maintenance.pass()
  expect(await tracesOf(bench, [agentId, goal.id, monitor.id, monitor.taskId, done.id, open.id])).toEqual([])
  expect(bench.log.lines().filter(({ level }) => level === 'error')).toEqual([])
})

test('an outcome that is on its way when its agent is deleted is told to nobody', async () => {
  const bench = await backgroundBench({ config: { memoryExtraction: true } })
  const { id: agentId } = await bench.agents.create(owner, { name: '小林' })
  const task = await bench.post('/tasks', { prompt: '订位', agentId, originThreadId: await bench.thread(agentId) })
  await bench.alter(task, { status: 'succeeded', result: '订好了' })
  // Deletes the agent from inside `publish`, so whatever comes after this step finds it gone. Were
  // `follow` not called, the agent would stay and show up as a trace.
  vi.spyOn(bench.routineRuns, 'follow').mockImplementationOnce(async () => void (await deleteAgent(bench, agentId)))
  await bench.outcomes.publish(owner, task.id)
  expect(await tracesOf(bench, [agentId, task.id])).toEqual([])
})

test('a cancel takes back a card that a kill has kept from the task, and minds no command that is long forgotten', async () => {
  const bench = await backgroundBench()
  const { id: taskId } = await bench.post('/tasks', { prompt: 'p' })
  // The card names the task, but the task has no `actionId`, so only the search by task id can
  // find it.
  await bench.actions.propose(owner, commandProposal, { taskId })
  await bench.store.query(
    `insert into artifacts (id, owner, agent_id, task_id, kind, title, mime, source)
     values ('a', $1, 'default', $2, 'command', 'ls', 'text/plain', 'gone')`,
    [owner, taskId],
  )
  // `cleanUpAfter` denies cards after it has ended commands, so the denied card below also shows
  // that this 404 didn't stop it.
  const cancelCommand = vi.spyOn(bench.computer, 'cancelCommand').mockRejectedValue(new AppError('no such run', 404))
  await bench.post(`/tasks/${taskId}/control`, { action: 'cancel' })
  expect(cancelCommand).toHaveBeenCalledWith(owner, 'gone')
  expect(await bench.store.list(owner, 'actions')).toMatchObject([{ status: 'denied' }])
})

/*
 * Tests what the deletion of an agent takes along, what it leaves, and how it meets work that is
 * still under way. `withAgent` makes a bench with a new agent, a thread of its own and `remove`,
 * which sends the request and gives the status. Several tests park an operation in a `Hold` and
 * remove the agent while it waits, so that the order of events is fixed and not left to timing.
 * The last test skips the route and commits the removal alone, then starts another app on the same
 * store.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { CLASSMATE_RUNS } from '#chat/agents/classmates/types.ts'
import { OrvanelDesktop } from '#computer/desktop/backend.ts'
import type { CommandRun } from '#computer/host/runs.ts'
import { type BenchOptions, backgroundBench, owner } from '../../test/background.ts'
import { StandInToolHost } from '../../test/desktop.ts'
import { Hold } from '../../test/provider.ts'
import { createApp } from '../app.ts'

async function withAgent(options?: BenchOptions) {
  const bench = await backgroundBench(options)
  const { id: agentId } = await bench.agents.create(owner, { name: '小林' })
  const { token } = await bench.auth.session(bench.config.accessKey)
  const request = { method: 'DELETE', headers: { Authorization: `Bearer ${token}` } }
  const remove = async () => (await bench.app.request(`/api/agents/${agentId}`, request)).status
  return { ...bench, agentId, threadId: await bench.thread(agentId), remove }
}

test('a removal takes what is the agent’s, its threads’ or its tasks’, and nothing else', async () => {
  const { store, artifacts, agentId, threadId, remove } = await withAgent()
  // Clears the records that the bench itself has made, so that the list at the end holds just what
  // this test puts in.
  await store.query('delete from records where owner = $1', [owner])
  const status = 'succeeded'
  // The rows up to `main:` with the agent's id must go: some name the agent, others hang on its
  // task, its monitor or its thread. Those from `kept task` on must stay. Among them a hand-off
  // stays although it names the agent, and the stranger's task does because its owner is another.
  const records = [
    [owner, 'tasks', { id: 'task', agentId, status }],
    [owner, 'ideas', { id: 'idea', agentId }],
    [owner, 'monitors', { id: 'monitor', agentId }],
    [owner, 'monitor-pages', { id: 'monitor' }],
    [owner, 'memory-consolidations', { id: 'night', agentId }],
    [owner, 'codex-commands', { id: 'command', agentId }],
    [owner, 'actions', { id: 'action', taskId: 'task' }],
    [owner, 'chat-browsers', { id: threadId }],
    [owner, 'search-sessions', { id: `chat:${threadId}` }],
    [owner, 'search-sessions', { id: 'task:task' }],
    [owner, 'conversation-settings', { id: `main:${agentId}` }],
    [owner, 'tasks', { id: 'kept task', status }],
    [owner, 'actions', { id: 'kept action', taskId: 'kept task' }],
    [owner, 'search-sessions', { id: 'task:kept task' }],
    [owner, 'conversation-settings', { id: 'main' }],
    [owner, CLASSMATE_RUNS, { id: 'kept hand-off', agentId }],
    ['stranger', 'tasks', { id: 'kept of a stranger', agentId }],
  ] as const
  for (const [whose, kind, record] of records) await store.put(whose, kind, record)
  // `of agent` goes by its `agent_id`, though its task `x` has no record here. `of task` goes by
  // its task, though it names the agent `default`. `kept result` matches in neither way.
  await store.query(
    `insert into proactive_messages (id, owner, thread_id, task_id, agent_id, title, text) values
     ('of agent', $1, 't', 'x', $2, '', ''), ('of task', $1, 't', 'task', 'default', '', ''),
     ('kept result', $1, 't', 'kept task', 'default', '', '')`,
    [owner, agentId],
  )
  // `unnest` turns the array into two rows that differ in their id alone.
  await store.query(
    `insert into command_runs (id, owner, agent_id, command, cwd, status, output_path)
     select unnest(array['run', 'kept run']), $1, $2, '', '', 'failed', ''`,
    [owner, agentId],
  )
  // The two calls differ in the `taskId`, and the run that was followed for a task is the one that
  // stays.
  await artifacts.followCommand(owner, { id: 'run', command: '' }, { agentId })
  await artifacts.followCommand(owner, { id: 'kept run', command: '' }, { agentId, taskId: 'task' })

  expect(await remove()).toBe(200)
  const { rows } = await store.query<{ id: string }>(
    `select id from records where owner <> 'system' union select id from proactive_messages
     union select id from command_runs union select id from agents`,
  )
  // `default` is the agent that is left, and `main` the settings without an agent's id in their
  // key.
  expect(rows.map(({ id }) => id).sort()).toEqual([
    'default',
    ...['kept action', 'kept hand-off', 'kept of a stranger', 'kept result', 'kept run', 'kept task'],
    'main',
    'task:kept task',
  ])
})

test('its hand-offs are stopped, and the tabs that were kept for its approvals closed', async () => {
  const [host, answer] = [new StandInToolHost(), new Hold()]
  // The reply gives one piece of text and then waits at the hold, so the hand-off is still running
  // when the agent is removed.
  const completion = () => ({ text: ['在查', answer] })
  const bench = await withAgent({ completion, host: { desktop: new OrvanelDesktop(host) } })
  const { store, classmates, desktop, agentId, threadId } = bench
  await classmates.dispatch(owner, { threadId, agentId }, { agentId: 'default', message: '查航班', key: 'k' })
  await answer.reached
  const lease = desktop.lease(agentId)
  lease.use()
  // The review may take ten minutes, 600,000 ms. While it is awaited, releasing the lease as
  // complete doesn't end the run, as the check below shows, so the one call at the end comes from
  // the removal.
  lease.waitForReview('action', new Date(Date.now() + 600_000).toISOString())
  await lease.release('complete')
  expect(host.endRun).not.toHaveBeenCalled()

  expect(await bench.remove()).toBe(200)
  expect(await store.list(owner, CLASSMATE_RUNS)).toMatchObject([{ status: 'stopped' }])
  expect(host.endRun).toHaveBeenCalledOnce()
})

test('the result of a hand-off that was ending just then isn’t queued for it', async () => {
  const [bench, telling] = [await withAgent({ completion: () => '查到了' }), new Hold()]
  const { store, classmates, proactive, agentId, threadId } = bench
  // Bound before the spy takes its place; otherwise the mock would call itself.
  const enqueue = proactive.enqueue.bind(proactive)
  vi.spyOn(proactive, 'enqueue').mockImplementation((...result) => telling.wait().then(() => enqueue(...result)))
  const sent = classmates.dispatch(owner, { threadId, agentId }, { agentId: 'default', message: '查航班', key: 'k' })
  await telling.reached

  expect(await bench.remove()).toBe(200)
  telling.release()
  await sent
  // The hand-off still ends as `done`. What is missing is the message to the agent that is gone.
  await expect.poll(() => store.list(owner, CLASSMATE_RUNS)).toMatchObject([{ status: 'done' }])
  expect(await bench.reported()).toEqual([])
})

test('it waits for the run of a task that was just cancelled', async () => {
  const [bench, writing] = [await withAgent(), new Hold()]
  const { store, worker, agentId } = bench
  const put = store.put.bind(store)
  // The arguments are owner, kind and record, so `record[1]` is the kind. Writes of `runs` wait,
  // and all others pass at once.
  vi.spyOn(store, 'put').mockImplementation(async (...record) => {
    if (record[1] === 'runs') await writing.wait()
    return put(...record)
  })
  const { id } = await bench.post('/tasks', { prompt: '写报告', agentId })
  const running = worker.tick()
  await writing.reached
  await bench.tasks.control(owner, id, 'cancel')

  const runsEnded = vi.spyOn(worker, 'runsEnded')
  const removed = bench.remove()
  // The write is let go only after the removal has asked the worker about its runs. If it were
  // released earlier, the run could be over before the removal began, and the test would prove
  // nothing.
  await expect.poll(() => runsEnded).toHaveBeenCalled()
  writing.release()
  expect(await removed).toBe(200)
  await running
  // The run's record was written late, during the removal, and still it is gone.
  expect(await store.list(owner, 'runs')).toEqual([])
})

test('it waits for an approved background command that is just starting', async () => {
  const [bench, starting] = [await withAgent(), new Hold()]
  const { store, agents, actions, computer, agentId } = bench
  // The row with status `running` appears only after the release, so until then the store shows no
  // sign of the command.
  vi.spyOn(computer, 'startBackground').mockImplementation(async () => {
    await starting.wait()
    await store.query(
      `insert into command_runs (id, owner, agent_id, command, cwd, status, output_path)
       values ('run', $1, $2, '', '', 'running', '')`,
      [owner, agentId],
    )
    return { id: 'run', command: '' } as CommandRun
  })
  const data = { command: 'make', cwd: '/', reason: '构建', background: true, agentId }
  const { id, hash } = await actions.propose(owner, { kind: 'computer.command', data }, { agentId })
  const approved = actions.decide(owner, id, hash, 'approve')
  await starting.reached

  const removed = bench.remove()
  // Waits, for up to 120,000 ms, until the agent can no longer be looked up, so that the command
  // starts in the middle of the removal.
  await vi.waitUntil(async () => !(await agents.get(owner, agentId)), 120_000)
  await setImmediate()
  starting.release()
  // The command wins: the approval succeeds, and the removal answers 409.
  expect([await removed, (await approved).status]).toEqual([409, 'succeeded'])
})

test('what a kill after the commit has left is released at the next start', async () => {
  const { store, config, agents, artifacts, agentId } = await withAgent()
  const { artifact } = await artifacts.presentContent(owner, { kind: 'web', title: '页面', text: '' }, { agentId })
  const folder = join(config.dataDir, 'artifacts', artifact.id)
  // Stops where a kill right after the commit would: the agent's removal is committed, but the
  // artifact's folder is still on disk.
  await store.transaction((query) => agents.removeIn(query, owner, agentId))
  expect(existsSync(folder)).toBe(true)

  // `createApp` is awaited, so the folder has to be gone by the time the start is done.
  onTestFinished((await createApp(store, config)).stop)
  expect(existsSync(folder)).toBe(false)
  expect(await store.list(owner, 'agent-removals')).toEqual([])
})

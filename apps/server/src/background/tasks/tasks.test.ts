/*
 * Drives tasks through the HTTP routes, and once through `resumeConnected` directly, on a bench
 * with a store of its own for each test. Most tests create a task by a request, force it into a
 * state with `alter` instead of running it, send one control or answer, and compare the reply or
 * the stored record. Refusals are told apart by their code or their text.
 */
import { expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandProposal } from '../../../test/actions.ts'
import { backgroundBench, owner } from '../../../test/background.ts'
import { TASKS, type Task } from './types.ts'

const texts = zhCN.tasks

test('a request id means one task, and a body decides nothing but the work', async () => {
  const { call, heard } = await backgroundBench()
  // The blanks around the prompt are trimmed and the 100 characters cut to a title of 90.
  // `routineId` and `status` aren't the client's to set and have no effect.
  const first = await call('POST', '/tasks', {
    prompt: ` ${'长'.repeat(100)} `,
    requestId: 'r',
    routineId: 'x',
    status: 'failed',
  })
  expect(first).toMatchObject({ status: 201, body: { title: '长'.repeat(90), status: 'queued', agentId: 'default' } })
  expect(first.body.routineId).toBeUndefined()
  expect(first.body.plan.map(({ title }) => title)).toEqual(texts.plan.agent)
  // The repeated id gets the first reply again, although the prompt differs, and the single event
  // below shows that nothing new was announced.
  expect(await call('POST', '/tasks', { prompt: 'another', requestId: 'r' })).toEqual(first)
  expect(heard('task.updated')).toMatchObject([{ id: first.body.id, patch: first.body }])
})

test('no half of a saved credential is left in a title', async () => {
  const { post, secrets, credentials } = await backgroundBench()
  const token = 'abcdefghij0123456789klmnopqrst'
  await secrets.set(owner, 'MCP_SHOP_TOKEN', token)
  await credentials.hydrate(owner)
  // 75 characters leave room for 15 of the token's 30 in a title of 90. A cut made before the
  // cleaning would leave those 15, too few to be recognised, so the first 10 are looked for.
  expect((await post('/tasks', { prompt: `${'长'.repeat(75)}${token}` })).title).not.toContain(token.slice(0, 10))
})

test('what a new task is refused for', async () => {
  const { call, post, store, agents, thread } = await backgroundBench()
  const { id: goalId } = await post('/goals', { title: 'g', milestones: ['m'] })
  // Belongs to another agent, while the refused request names none and so means the default one.
  const theirs = await thread((await agents.create(owner, { name: 'Bo' })).id)
  const refusal = async (body: object) => (await call<object>('POST', '/tasks', { prompt: 'p', ...body })).body
  expect(await refusal({ prompt: ' ' })).toMatchObject({ code: 'OV-INPUT-422' })
  expect(await refusal({ agentId: 'nobody' })).toMatchObject({ code: 'OV-AGENT-404' })
  expect(await refusal({ originThreadId: theirs })).toMatchObject({ code: 'OV-PROACTIVE-400' })
  expect(await refusal({ originThreadId: 'none' })).toMatchObject({ code: 'OV-PROACTIVE-400' })
  expect(await refusal({ milestoneId: 'm' })).toEqual({ error: texts.milestoneNeedsGoal, code: 'OV-GEN-422' })
  expect(await refusal({ goalId: 'none' })).toEqual({ error: texts.goalNotFound, code: 'OV-GEN-404' })
  expect(await refusal({ goalId, milestoneId: 'm' })).toEqual({ error: texts.milestoneNotFound, code: 'OV-GEN-404' })

  // Task 0 has failed and 1 to 99 are paused. Failed ones don't count towards the limit but paused
  // ones do, so one more fits as the hundredth and the next is refused.
  for (let id = 0; id < 100; id++) {
    await store.put<Pick<Task, 'id' | 'status'>>(owner, TASKS, { id: `${id}`, status: id ? 'paused' : 'failed' })
  }
  await post('/tasks', { prompt: 'the hundredth' })
  expect(await refusal({})).toEqual({ error: texts.tooMany, code: 'OV-TASK-409' })
})

test('pausing, resuming, cancelling and retrying', async () => {
  const { call, post, alter, actions, store } = await backgroundBench()
  const { id: actionId } = await actions.propose(owner, commandProposal)
  const { id: overdue } = await actions.propose(owner, commandProposal)
  // Past its time but not yet marked as expired, unlike the two below, whose status is set
  // outright.
  await store.put(owner, 'actions', { id: overdue, expiresAt: '2020-01-01T00:00:00Z' })
  const click = { sessionId: 'a', tool: 'browser_click', args: {}, reason: '' }
  const { id: missed } = await actions.propose(owner, { kind: 'computer.desktop', data: click })
  await store.put(owner, 'actions', { id: missed, status: 'failed' })
  const { id: denied } = await actions.propose(owner, commandProposal)
  await store.put(owner, 'actions', { id: denied, status: 'denied' })
  // Each case is the state before, the action, and what the reply has to contain. Pausing a failed
  // task is no error and changes nothing. A retry is refused while the action is open or was
  // denied, but an expired action or a failed desktop click is dropped from the task, which is
  // queued again.
  const cases: [Partial<Task>, string, object][] = [
    [{ status: 'running', leaseId: 'l' }, 'pause', { status: 'paused', leaseId: null, result: texts.pausedByYou }],
    [{ status: 'failed', error: 'e' }, 'pause', { status: 'failed', error: 'e' }],
    [{ status: 'paused' }, 'resume', { status: 'queued', result: '' }],
    [{ status: 'paused', actionId }, 'resume', { status: 'waiting_approval' }],
    [{ status: 'queued' }, 'resume', { error: texts.onlyPausedResume }],
    [{ status: 'failed', error: 'e', errorCategory: 'auth' }, 'retry', { status: 'queued', errorCategory: null }],
    [{ status: 'failed', actionId }, 'retry', { error: texts.retryUncertain, code: 'OV-GEN-409' }],
    [{ status: 'failed', actionId: denied }, 'retry', { error: expect.stringContaining('你当时拒绝了，所以没有做') }],
    [{ status: 'failed', actionId: overdue }, 'retry', { status: 'queued', actionId: null }],
    [{ status: 'failed', actionId: missed }, 'retry', { status: 'queued', actionId: null }],
    [{ status: 'paused', actionId: overdue }, 'resume', { status: 'queued', actionId: null }],
    [{ status: 'cancelled' }, 'retry', { error: texts.onlyFailedRetry }],
    [{ status: 'failed' }, 'cancel', { status: 'cancelled', result: texts.stoppedByYou }],
    [{ status: 'succeeded' }, 'cancel', { error: texts.alreadyComplete, code: 'OV-TASK-409' }],
  ]
  for (const [before, action, answer] of cases) {
    // A fresh task for each case, so none inherits the state of the one before. The message names
    // the case, as the loop would otherwise hide which one failed.
    const task = await post('/tasks', { prompt: 'p' })
    await alter(task, before)
    const { body } = await call('POST', `/tasks/${task.id}/control`, { action })
    expect(body, `${action} of ${JSON.stringify(before)}`).toMatchObject(answer)
  }
  expect((await call('POST', '/tasks/none/control', { action: 'pause' })).body).toMatchObject({ code: 'OV-TASK-404' })
})

// The first column only fills in the test's name. The expiry date decides the rest: a card that is
// still open gets denied, an overdue one ends as expired.
test.each([
  ['open', '2999-01-01T00:00:00Z', 'denied'],
  ['overdue', '2020-01-01T00:00:00Z', 'expired'],
])('cancelling a task leaves no %s card behind', async (_, expiresAt, status) => {
  const { post, alter, actions, store, timeline } = await backgroundBench()
  const task = await post('/tasks', { prompt: 'p' })
  const { id } = await actions.propose(owner, commandProposal, { taskId: task.id })
  await store.put(owner, 'actions', { id, expiresAt })
  await alter(task, { status: 'waiting_approval', actionId: id })
  await post(`/tasks/${task.id}/control`, { action: 'cancel' })
  expect(await store.get(owner, 'actions', id)).toMatchObject({ status })
  expect(await timeline(task)).toEqual(['任务已取消'])
})

test('cancelling a task ends its own commands, also when its connection card cannot be cancelled', async () => {
  const { post, alter, artifacts, computer, connections } = await backgroundBench()
  // `cleanUpAfter` catches and logs this failure, so it still gets to the commands.
  const cancelCard = vi.spyOn(connections.cards, 'cancel').mockRejectedValue(new Error('down'))
  const cancelCommand = vi.spyOn(computer, 'cancelCommand').mockResolvedValue(undefined)
  const task = await post('/tasks', { prompt: 'p' })
  await alter(task, { status: 'waiting_input', state: { connectionCardId: 'card' } })
  // The keys are the ids of two commands, one of this task and one of another. Only `its` may be
  // cancelled.
  for (const [id, taskId] of Object.entries({ its: task.id, another: 'other' })) {
    await artifacts.followCommand(owner, { id, command: 'make' }, { agentId: 'default', taskId })
  }
  await post(`/tasks/${task.id}/control`, { action: 'cancel' })
  expect([cancelCard.mock.calls, cancelCommand.mock.calls]).toEqual([[[owner, 'card']], [[owner, 'its']]])
})

test('an answer joins the earlier ones, once', async () => {
  const { call, post, alter } = await backgroundBench()
  const task = await post('/tasks', { prompt: 'p', input: { messageId: 'm' } })
  // `answer` holds a single earlier reply without its question. It has to become the first entry
  // of `answers`, and the member itself has to go, which `toEqual` checks.
  await alter(task, { status: 'waiting_input', question: '几点？', state: { answer: '早先的' } })
  const answered = await post(`/tasks/${task.id}/input`, { answer: '七点', fields: { a: true } })
  expect(answered).toMatchObject({ status: 'queued', question: null, input: { messageId: 'm', fields: { a: true } } })
  expect(answered.state).toEqual({ answers: [{ answer: '早先的' }, { question: '几点？', answer: '七点' }] })
  // The first answer has queued the task, so it no longer waits for input and a second one is a
  // conflict.
  const again = await call('POST', `/tasks/${task.id}/input`, { answer: '八点' })
  expect(again).toMatchObject({ status: 409, body: { error: texts.notWaitingInput } })
})

test('a connected card resumes the task that waits for it, and only that one', async () => {
  const { post, alter, tasks, task: stored } = await backgroundBench()
  const task = await post('/tasks', { prompt: 'p' })
  const card = { id: 'card', owner, agentId: 'default', taskId: task.id, phase: 'one' }
  const waiting = { connectionCardId: 'card', connectionCardPhase: 'one', connectionReady: false }

  // The task is running and its state names a different card, so this one has nothing to resume.
  await alter(task, { status: 'running', state: { ...waiting, connectionCardId: 'earlier', connectionReady: true } })
  expect(await tasks.resumeConnected(card)).toBe(false)
  await alter(task, { status: 'waiting_input', state: waiting })
  // Each variant differs from the awaited card in one member. They return true as well, so the
  // result doesn't tell whether the task was resumed, and the stored status has to be read.
  for (const other of [{ phase: 'two' }, { id: 'other' }, { agentId: 'bo' }, { taskId: 'gone' }]) {
    expect(await tasks.resumeConnected({ ...card, ...other })).toBe(true)
  }
  expect((await stored(task.id)).status).toBe('waiting_input')
  // Id, phase, agent and task all match now, so the task is queued and marked as ready.
  expect(await tasks.resumeConnected(card)).toBe(true)
  expect(await stored(task.id)).toMatchObject({ status: 'queued', state: { connectionReady: true } })
})

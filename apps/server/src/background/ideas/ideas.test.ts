/*
 * Runs ideas through their whole life on a bench: mail or goals go in, a refresh proposes ideas,
 * and the routes accept or dismiss them. The tasks and goals that follow are then read from a
 * snapshot. Each test builds its own bench, so none sees another's records. Within a test the
 * order counts: a refresh finds only what was stored before it, and recovery works only on ideas
 * that are accepted already.
 */
import type { MailMessage } from '@assistant/domain/mail'
import { expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Bench, backgroundBench, owner } from '../../../test/background.ts'
import type { Goal } from '../goals/types.ts'
import type { Idea } from './types.ts'

const texts = zhCN.tasks

/**
 * The id doubles as the subject, so `coffee 3` fits the meeting rule without any body. What a test
 * passes in `mail` wins over these defaults.
 */
function receive({ store }: Bench, id: string, mail: Partial<MailMessage>) {
  const usual = { subject: id, body: '', sender: '李', label: 'Inbox', date: '2030-01-01T00:00:00Z', attachments: [] }
  return store.put(owner, 'mail', { id, ...usual, ...mail })
}

const refreshed = ({ post }: Bench) => post<Idea[]>('/ideas/refresh')
const accept = ({ post }: Bench, idea?: Idea, body = {}) =>
  post<Idea>(`/ideas/${idea?.id}`, { action: 'accept', ...body })

test('mail gives ideas, five of a kind at most, until it has been dealt with', async () => {
  const bench = await backgroundBench()
  // Fits both rules: SIGN matches in capitals and there is an attachment, and "meet" is enough for
  // the other. The mail 'no file' lacks the attachment, and 'mine' would fit by its form but
  // counts as sent.
  await receive(bench, 'both', {
    body: 'Please SIGN this, and meet me',
    attachments: ['f'],
    date: '2030-02-01T00:00:00Z',
  })
  await receive(bench, 'no file', { body: 'Please sign' })
  await receive(bench, 'mine', { body: 'form', attachments: ['f'], label: 'Sent · local' })
  for (let count = 0; count < 6; count++) await receive(bench, `coffee ${count}`, {})
  const about = (ideas: Idea[], id: string) =>
    ideas
      .filter(({ input }) => input.messageId === id)
      .map(({ kind, status }) => `${kind} ${status}`)
      .sort()

  // Seven mails fit the meeting rule, 'both' and six about coffee, and are cut to five. With the
  // one document idea that makes six.
  const ideas = await refreshed(bench)
  expect([ideas.length, about(ideas, 'both')]).toEqual([6, ['agent new', 'document new']])
  // A task that succeeded settles only the idea of its own kind for that mail. The dismissed idea
  // stays in the list, and the others keep their ids, so the second refresh still counts six.
  const task = await bench.post('/tasks', { prompt: 'p', kind: 'document', input: { messageId: 'both' } })
  await bench.alter(task, { status: 'succeeded' })
  const later = await refreshed(bench)
  expect([later.length, about(later, 'both')]).toEqual([6, ['agent new', 'document dismissed']])
})

test('a refresh takes any body', async () => {
  // A list is no agent selector, so the route goes on as if no agent were named. There is neither
  // mail nor a goal, hence the empty answer.
  const bench = await backgroundBench()
  expect(await bench.call('POST', '/ideas/refresh', [])).toEqual({ status: 200, body: [] })
})

test('an accepted idea becomes one task under one goal, however long its title is', async () => {
  const bench = await backgroundBench()
  // With "meet " in front the subject has 305 characters, more than the 160 that the title of a
  // task or goal is cut to.
  await receive(bench, 'm', { subject: `meet ${'长'.repeat(300)}` })
  const [idea] = await refreshed(bench)
  // Only one of the two calls can move the idea on from 'new'. The other reads the decision that
  // was made, and as the ids of task and goal follow from the idea's, both calls arrive at the
  // same records.
  const [accepted] = await Promise.all([
    accept(bench, idea, { prompt: '约周四' }),
    accept(bench, idea, { prompt: '约周四' }),
  ])
  // Dismissing comes too late here: the idea is no longer 'new', so it is answered unchanged.
  expect(await bench.post(`/ideas/${idea?.id}`, { action: 'dismiss' })).toEqual(accepted)

  const { tasks, goals } = await bench.overview.snapshot(owner)
  expect(goals).toHaveLength(1)
  expect(tasks).toMatchObject([
    { id: accepted.taskId, prompt: '约周四', goalId: goals[0]?.id, input: { messageId: 'm' } },
  ])
  expect((await bench.call('POST', '/ideas/none', { action: 'dismiss' })).status).toBe(404)
})

test('no sender or subject is so long that its idea, once accepted, can never become a task', async () => {
  const bench = await backgroundBench()
  await receive(bench, 'm', { subject: `meet ${'长'.repeat(20_000)}`, sender: '李'.repeat(20_000) })
  const { taskId = '' } = await accept(bench, (await refreshed(bench))[0])
  // The closing quotation mark right after the run shows that the subject was cut before it was
  // put into the prompt. Cutting the finished prompt could have lost the words after it.
  expect((await bench.task(taskId)).prompt).toMatch(/meet 长+」/)
})

test('an idea whose work is under way is only linked to it, and a dismissed one stays dismissed', async () => {
  const bench = await backgroundBench()
  await receive(bench, 'm', { body: 'coffee and a form', attachments: ['f'] })
  const ideas = await refreshed(bench)
  const [meeting, form] = ['agent', 'document'].map((wanted) => ideas.find(({ kind }) => kind === wanted))
  // This task is about the same mail and matches the meeting idea's kind. Accepting that idea
  // stores this task's id instead of the derived one, so neither a second task nor a goal is made.
  const task = await bench.post('/tasks', { prompt: 'p', input: { messageId: 'm' } })
  expect((await accept(bench, meeting)).taskId).toBe(task.id)
  await bench.post(`/ideas/${form?.id}`, { action: 'dismiss' })
  expect((await accept(bench, form)).status).toBe('dismissed')
  expect(await bench.overview.snapshot(owner)).toMatchObject({ tasks: [{}], goals: [] })
})

test('work that an idea was only linked to isn’t done again when its agent is deleted', async () => {
  const bench = await backgroundBench()
  await receive(bench, 'm', { body: 'coffee' })
  const [idea] = await refreshed(bench)
  const { id: agentId } = await bench.agents.create(owner, { name: '小林' })
  // The agent owns the task but not the idea, so deleting it leaves an accepted idea that points
  // to a missing task. Recovery must skip it, since the stored id isn't the one derived from the
  // idea.
  await bench.post('/tasks', { prompt: 'p', input: { messageId: 'm' }, agentId })
  await accept(bench, idea)
  await bench.store.transaction((query) => bench.agents.removeIn(query, owner, agentId))
  await bench.ideas.recoverAccepted()
  expect(await bench.overview.snapshot(owner)).toMatchObject({ tasks: [], goals: [] })
})

test('a goal takes the idea to plan it along, also when it goes with its classmate', async () => {
  const bench = await backgroundBench()
  const { id: agentId } = await bench.agents.create(owner, { name: '小林' })
  const goal = await bench.post<Goal>('/goals', { title: '考驾照', description: '瞒着家里' })
  await bench.post('/goals', { title: '戒烟', agentId })
  await bench.post('/goals', { title: '跑步' })
  // A plan is proposed for each active goal without milestones, which all three are. One goal then
  // goes by the route and one with its agent, and the undecided ideas about them must go too.
  expect(await refreshed(bench)).toHaveLength(3)
  await bench.call('DELETE', `/goals/${goal.id}`)
  await bench.store.transaction((query) => bench.agents.removeIn(query, owner, agentId))
  expect(await refreshed(bench)).toMatchObject([{ title: texts.goalIdeaTitle('跑步') }])
})

test('a plan for a goal that is gone gets a goal of its own, as soon as there is room for its task', async () => {
  const bench = await backgroundBench({ config: { mode: 'live', accessKey: 'k'.repeat(32) } })
  const goal = await bench.post<Goal>('/goals', { title: '考驾照' })
  const [idea] = await refreshed(bench)
  // The decision is stored before the task is made, so `accept` rejects and yet the idea stays
  // accepted. That is what lets maintenance take it up later.
  const create = vi.spyOn(bench.tasks, 'create').mockRejectedValue(new AppError(texts.tooMany, 409))
  await expect(accept(bench, idea)).rejects.toThrow(texts.tooMany)
  await bench.call('DELETE', `/goals/${goal.id}`)
  // Both passes fail on the same idea, and their notices share a key made from its id, so the user
  // hears once.
  await bench.maintenance.pass()
  await bench.maintenance.pass()
  expect(await bench.notified()).toMatchObject([{ title: texts.acceptedIdeaTitle }])
  create.mockRestore()
  // The idea still names the deleted goal. As that can't be found, the task is put under a goal
  // made for the idea.
  await bench.maintenance.pass()
  const { tasks, goals } = await bench.overview.snapshot(owner)
  expect(tasks.filter(({ kind }) => kind === 'plan')).toMatchObject([{ goalId: goals[0]?.id }])
})

test('maintenance refreshes now and then, and a source that fails is told of once a day', async () => {
  const bench = await backgroundBench()
  await bench.post('/identity', { name: '小墨', tone: 'warm' })
  const read = vi.spyOn(bench.workspace, 'sectionSnapshot')
  // The first pass records when it refreshed. The second falls within the 15 minutes after that
  // and doesn't read the mail.
  await bench.maintenance.pass()
  await bench.maintenance.pass()
  expect(read).toHaveBeenCalledOnce()

  // The spy comes first but still passes calls through, so `start` is the real time. `new Date()`
  // doesn't go by this spy: the day in the notice's key stays the real one while `Date.now()`
  // moves on.
  const [clock, start] = [vi.spyOn(Date, 'now'), Date.now()]
  onTestFinished(() => void vi.restoreAllMocks())
  read.mockRejectedValue(new Error('down'))
  // All three lie more than 15 minutes after the last success. A failed refresh doesn't move that
  // time, so each pass tries again and fails under the same daily key.
  for (const minutes of [16, 17, 90]) {
    clock.mockReturnValue(start + minutes * 60_000)
    await bench.maintenance.pass()
  }
  expect(await bench.notified()).toMatchObject([{ title: texts.sourceRefreshTitle }])
  // A refresh that the user asks for has a key with the agent and the hour, so it adds a second
  // notice. The failure doesn't reach the answer, which is still the list.
  expect(await bench.call('POST', '/ideas/refresh')).toEqual({ status: 200, body: [] })
  expect(await bench.notified()).toHaveLength(2)
})

/** The user hands work over and goes away. */
import pg from 'pg'
import { expect, onTestFinished, test } from 'vitest'
import type { Goal } from '#background/goals/types.ts'
import type { Idea } from '#background/ideas/types.ts'
import type { Monitor } from '#background/monitors/types.ts'
import type { Overview } from '#background/overview/overview.ts'
import type { Task } from '#background/tasks/types.ts'
import type { ActionRecord } from '#chat/actions/types.ts'
import { createStore } from '#core/db/open.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { asking, finishing, isForTask, NO_SUGGESTIONS } from '../background.ts'
import { codexStandIn, type StandInTurn, type TurnScript } from '../codex.ts'
import { temporaryFolder } from '../config.ts'
import { macHome, onMac } from '../mac/index.ts'
import { lacks } from '../programs.ts'
import { type Answer, Hold, type ProviderRequest } from '../provider.ts'
import type { ServerOptions } from '../server-process.ts'
import {
  calling,
  DATABASES,
  eventually,
  model,
  newInstallation,
  newInstallationOn,
  SCENARIO,
  shownIn,
  start,
  startAndSignIn,
  User,
} from './user.ts'

type Snapshot = Awaited<ReturnType<Overview['snapshot']>>

/**
 * `||` replaces just the `leaseUntil` member and leaves the rest of the record as it was. With the
 * time in the past, a worker may take over a task whose server is gone.
 */
const EXPIRE_LEASES = `update records set data = data || '{"leaseUntil": "2020-01-01T00:00:00.000Z"}'
  where kind = 'tasks' and data->>'status' = 'running'`

const offers = ({ body }: ProviderRequest, name: string) => body.tools?.some((tool) => tool.function.name === name)
const afterTool = ({ body }: ProviderRequest) => body.messages.at(-1)?.role === 'tool'
const control = (user: User, { id }: Task, action: string) =>
  user.call<Task>('POST', `/agent/tasks/${id}/control`, { action })

/** A model whose tasks wait in each of their requests, until the test answers it. */
async function heldModel() {
  // Entries stay here after they are answered, so an entry's place is the number of its request.
  // Answering one again does nothing, as its promise has already settled.
  const waiting: ((answer: Answer) => void)[] = []
  const provider = await model((request) =>
    isForTask(request) ? new Promise((answer) => waiting.push(answer)) : NO_SUGGESTIONS,
  )
  async function asked(count: number): Promise<(answer: Answer) => void> {
    // Wants the exact count, so a request too many fails the test as surely as a missing one.
    // `asked(2)` hands back the answer to the second request, at index 1.
    await eventually(() => expect(waiting).toHaveLength(count))
    return (answer) => waiting[count - 1]?.(answer)
  }
  return { env: provider.env, asked, waiting }
}

/** For a server that isn't running: as if a minute had passed. */
async function expireLeases({ dataDir, env }: ServerOptions): Promise<void> {
  const store = await createStore({ dataDir: `${dataDir}/postgres`, databaseUrl: env?.DATABASE_URL })
  // Closes the store even if the query fails, so the next server doesn't find the database still
  // held by the test.
  await store.query(EXPIRE_LEASES).finally(() => store.close())
}

test('work from a chat asks when it must, and its result comes back once', SCENARIO, async () => {
  // Chooses by what a request contains, not by its place in a list, because the task, the chat and
  // the suggestions ask in no fixed order.
  const provider = await model((request) => {
    const shown = shownIn(request)
    if (isForTask(request)) return shown.includes('用户回答：四个') ? finishing('订好了四人桌') : asking('几个人？')
    if (!request.body.tools) return NO_SUGGESTIONS
    // Without `send_message` it is the user's own chat turn, which delegates and then says so.
    // With it, it is the turn that reports back: `四人桌` in the messages means that the result is
    // there, otherwise the question is passed on.
    if (!offers(request, 'send_message'))
      return afterTool(request) ? '交给后台了' : calling('delegate_task', { prompt: '订位' })
    return afterTool(request)
      ? ''
      : calling('send_message', { message: shown.includes('四人桌') ? '订好了' : '几个人呀？' })
  })
  const installation = await newInstallation(provider.env)
  let user = await startAndSignIn(installation)
  const events = await user.events()
  const page = user.page('dinner')
  expect(await page.say('帮我订位')).toBe('finished')
  const { id } = page.resultOf('delegate_task') as Task

  await eventually(() => expect(events.of('proactive.message')).toHaveLength(1))
  expect(await user.call('GET', '/agents/default/activity')).toMatchObject({ waiting: [{ id, question: '几个人？' }] })
  await user.call('POST', `/agent/tasks/${id}/input`, { answer: '四个' })
  await eventually(() => expect(events.of('proactive.message')).toHaveLength(2))
  await user.stopServer()

  // A start goes over what has happened, and a stop waits for that.
  await (await startAndSignIn(installation)).stopServer()
  user = await startAndSignIn(installation)
  expect(await user.words('dinner')).toEqual(['帮我订位', '交给后台了', '几个人呀？', '订好了'])
  // The newest comes first. Two starts have gone over the same events by now, and neither may have
  // added a second copy.
  expect(await user.call('GET', '/agent/notifications')).toMatchObject([{ body: '订好了四人桌' }, { body: '几个人？' }])
  await user.stopServer()
})

test.for(DATABASES)('a task is steered, and outlives a stop and a kill (%s)', SCENARIO, async (database, context) => {
  const { env, asked } = await heldModel()
  const installation = await newInstallationOn(database, context, env)
  let user = await startAndSignIn(installation)
  const task = await user.call<Task>('POST', '/agent/tasks', { prompt: '写报告' })
  ;(await asked(1))(calling('set_plan', { steps: ['写'] }))
  await asked(2)
  // The second request is still open and never gets an answer. The resume has to ask anew, which
  // makes the third.
  await control(user, task, 'pause')
  await control(user, task, 'resume')
  await asked(3)
  await user.stopServer()

  user = await startAndSignIn(installation)
  await asked(4)
  await user.server.kill()
  // A killed server can't give up its lease, so the task would look taken until the lease ran out.
  await expireLeases(installation)

  user = await startAndSignIn(installation)
  const events = await user.events()
  ;(await asked(5))({ error: { status: 401, message: 'invalid api key' } })
  await events.sees('notification', { body: expect.stringContaining('密钥') })
  await control(user, task, 'retry')
  ;(await asked(6))(finishing('写好了'))
  await events.sees('notification', { body: '写好了' })
  // Six requests make five attempts: the first attempt made requests 1 and 2, and the resume, the
  // restart, the start after the kill and the retry made one each. The plan from request 1 has
  // outlived them all.
  expect(await user.call('GET', `/agent/tasks/${task.id}`)).toMatchObject({
    task: { status: 'succeeded', attempts: 5, plan: [{ title: '写', status: 'succeeded' }] },
  })

  const unwanted = await user.call<Task>('POST', '/agent/tasks', { prompt: '不要了' })
  await asked(7)
  // Request 7 stays unanswered, so the stop below must also manage to end with a model call left
  // open.
  expect(await control(user, unwanted, 'cancel')).toMatchObject({ status: 'cancelled' })
  expect(await user.server.stop()).toBe(0)
})

test(
  'two servers on one PostgreSQL run a task one at a time, and lose no webhook request',
  SCENARIO,
  async (context) => {
    const { env, asked, waiting } = await heldModel()
    // The servers share a database but no data folder, so what they must have in common has to
    // come through the environment.
    const keys = { TOKEN_ENCRYPTION_KEY: Buffer.alloc(32, 7).toString('base64') }
    const installation = await newInstallationOn('PostgreSQL', context, { ...env, ...keys })
    const startAnother = () => startAndSignIn({ ...installation, dataDir: temporaryFolder() })
    const first = await startAndSignIn(installation)
    const task = await first.call<Task>('POST', '/agent/tasks', { prompt: '写报告' })
    const answer = await asked(1)

    const bystander = new User(
      await start({ dataDir: temporaryFolder(), env: { ...installation.env, TASK_WORKER_ENABLED: 'false' } }),
    )
    await bystander.server.signIn()
    // The bystander runs no worker itself. The status speaks for the whole installation, where the
    // first server's worker is running.
    expect(await bystander.call('GET', '/agent')).toMatchObject({ worker: { running: true } })
    const told = await first.events()
    await control(bystander, task, 'pause')
    // This answer comes after the pause, which was ordered through another server. Its plan of one
    // step must be dropped, and the four steps found after the resume show that it was.
    answer(calling('set_plan', { steps: ['不该有'] }))
    await told.sees('task.updated', { status: 'paused' })
    expect(await control(bystander, task, 'resume')).toMatchObject({ plan: { length: 4 } })
    await asked(2)

    const second = await startAnother()
    const events = await second.events()
    await first.server.kill()
    // The second server's worker has looked at the task by the time it has run another.
    await second.call('POST', '/agent/tasks', {
      prompt: '算账',
      kind: 'finance',
      input: { csv: 'date,description,amount,category\n2024-01-01,a,1,x' },
    })
    await events.sees('task.updated', { status: 'succeeded' })
    // Still the two requests of the first server: the second has had its chance and left the task
    // alone, because the lease hasn't run out.
    expect(waiting).toHaveLength(2)

    const database = new pg.Client(installation.env?.DATABASE_URL)
    await database.connect()
    onTestFinished(() => database.end())
    // Done while the second server is running, so its worker must find the expired lease by itself
    // and make the third request.
    await database.query(EXPIRE_LEASES)
    ;(await asked(3))(finishing('写好了'))
    await events.sees('notification', { body: '写好了' })

    const third = await startAnother()
    const routine = await second.call<{ id: string }>('POST', '/agent/routines', {
      name: '钩子',
      prompt: '处理',
      webhook: true,
    })
    const { key } = await second.call<{ key: string }>('GET', `/agent/routines/${routine.id}/webhook`)
    const payloads = Array.from({ length: 12 }, (_, index) => `请求 ${index}`)
    // Odd numbers go to the second server and even ones to the third, six each, and all of them
    // are sent at once.
    const send = (context: string, index: number) =>
      (index % 2 ? second : third).server.request(
        'POST',
        `/hooks/routines/${routine.id}`,
        { context },
        { Authorization: `Bearer ${key}` },
      )
    await Promise.all(payloads.map(send))
    await expect
      .poll(async () => {
        // Every round answers all requests held so far, so that tasks can end and make room for
        // those still to come. For requests answered earlier this changes nothing.
        for (const finish of waiting) finish(finishing('好了'))
        const { rows } = await database.query(
          `select data->>'prompt' prompt from records where data->>'routineId' = $1`,
          [routine.id],
        )
        // One task may carry several requests in its prompt, hence the global match. The set shows
        // that none is missing, but not whether one came twice.
        return new Set(rows.flatMap(({ prompt }) => prompt.match(/请求 \d+/g)))
      })
      .toEqual(new Set(payloads))
  },
)

test('monitors, spending, goals, ideas, routines and the digest', SCENARIO, async () => {
  const article = 'http://127.0.0.1:9/article'
  // Holds back the goal's plan until the ideas have been refreshed, so that an idea for the goal
  // is looked for while it has no milestones yet.
  const planning = new Hold()
  const provider = await model((request) => {
    // Told by its path, and before the other cases, which read the body as a conversation.
    if (request.path.endsWith('/search'))
      return { raw: { results: [{ url: article, title: '猫', snippet: '猫的新闻' }] } }
    if (isForTask(request)) return finishing('办好了')
    const shown = shownIn(request)
    if (shown.includes(zhCN.feed.plan.system)) return { text: [planning, '{"milestones":["报名"]}'] }
    if (shown.includes(zhCN.feed.digest.querySystem)) return '{"topics":"猫","queries":["猫"]}'
    if (shown.includes(zhCN.feed.digest.writeSystem))
      return JSON.stringify({ posts: [{ title: '猫闻', body: '要点', url: article }] })
    return request.body.tools ? '' : NO_SUGGESTIONS
  })
  const installation = await newInstallation({ ...provider.env, WORKSPACE_MODE: 'sample', AGENT_BACKEND: 'model' })
  const user = new User(await start(installation))
  await user.server.signIn('any')
  const events = await user.events()
  const post = <Body>(path: string, body: object = {}) => user.call<Body>('POST', `/agent${path}`, body)

  const monitor = await post<Monitor>('/monitors', { title: '位子', url: 'sample://availability' })
  // After a check the monitor's task goes back to `scheduled`, so the number of these events is
  // the number of checks done.
  const checks = () =>
    events.of('task.updated').filter(({ id, status }) => id === monitor.taskId && status === 'scheduled')
  await eventually(() => expect(checks()).toHaveLength(1))
  await post('/sample-page', { text: 'Two tables at eight' })
  // The second check finds the changed text, and the third finds the same text again. Waiting for
  // each count keeps one check from running into the next.
  for (const count of [2, 3]) {
    await post(`/monitors/${monitor.id}/control`, { action: 'check' })
    await eventually(() => expect(checks()).toHaveLength(count))
  }

  await post('/tasks', {
    prompt: '算账',
    kind: 'finance',
    input: { csv: 'date,description,amount,category\n2024-01-01,面,12.5,吃' },
  })
  // The single row of 12.5 is shown with two decimals, both as the total and under its category.
  await events.sees('notification', { body: expect.stringMatching(/^1 笔交易 · 支出 12.50\n.*支出按类别：吃 12.50/s) })

  const goal = await post<Goal>('/goals', { title: '考驾照' })
  const idea = (await post<Idea[]>('/ideas/refresh')).find(({ input }) => input.goalId === goal.id)
  planning.release()
  // Each try is a request to the server, so it asks every half second instead of using
  // `eventually`, which tries every 10 ms. The planned milestone must be there before the idea is
  // accepted, as the accepted task is expected in second place.
  await expect
    .poll(async () => (await user.call<Snapshot>('GET', '/agent')).goals[0]?.milestones, {
      interval: 500,
    })
    .toHaveLength(1)
  const { taskId } = await post<Idea>(`/ideas/${idea?.id}`, { action: 'accept' })
  await events.sees('notification', { taskId })

  // The schedule means eight o'clock on the first of January, so the run has to be started by
  // hand.
  const routine = await post<{ id: string }>('/routines', { name: '简报', prompt: '写简报', cron: '0 8 1 1 *' })
  await post(`/routines/${routine.id}/control`, { action: 'run-now' })
  await events.sees('notification', { title: '简报' })

  await post('/digest/topics', { topics: '猫' })
  await events.sees('feed.updated', { id: 'digest', running: false })
  const snapshot = await user.call<Snapshot>('GET', '/agent')
  expect(snapshot).toMatchObject({
    digest: [{ title: '猫闻', url: article }],
    feed: { topics: '猫', digestError: '' },
    goals: [{ milestones: [{ title: '报名' }, { id: taskId, done: true }] }],
    worker: { running: true },
  })
  // The arrays must be of equal length, so this allows one notification for the three checks: the
  // first had nothing to compare with, and the last saw no change.
  expect(snapshot.notifications.filter(({ title }) => title === '位子')).toMatchObject([
    { body: expect.stringContaining('• Two tables at eight') },
  ])
  await user.stopServer()
})

test.skipIf(lacks('curl', 'zsh', 'bwrap', 'unshare'))(
  'Codex works on a task, and ends at each wait',
  SCENARIO,
  async () => {
    const codex = await codexStandIn()
    // Ideas may be due at any minute, and would take a turn out of the script.
    const suggesting = await model(() => NO_SUGGESTIONS)
    const { home, text } = macHome()
    const user = await startAndSignIn(
      onMac(await newInstallation({ ...suggesting.env, PATH: codex.path, MEMORY_EXTRACTION: 'false' }), home),
    )
    const { profile: summary } = suggesting.model({ id: 'summary' })
    // Chat and tasks go to Codex and summaries to the scripted model, so that the turns below are
    // left to the task.
    await user.call('PUT', '/models', {
      profiles: [{ id: 'codex', kind: 'codex', model: 'any', vision: true }, summary],
      roles: { chat: 'codex', task: 'codex', summary: 'summary' },
    })
    const events = await user.events()
    // Does the work and then keeps the turn open until the server interrupts it. If the server
    // failed to do so at a wait, the turn would never end and the test would time out.
    const untilInterrupted =
      (work: (turn: StandInTurn) => Promise<unknown>): TurnScript =>
      (turn) =>
        work(turn).then(() => turn.interrupted)
    // One entry for each turn. The pause ends the first, the question the second, and the wait for
    // approval the third. The fourth ends by itself without finishing the task, so the server has
    // to start a fifth, which calls `finish_task`.
    codex.turns.push(
      untilInterrupted(async (turn) => turn.say('让我想想')),
      untilInterrupted((turn) => turn.callTool('ask_user', { question: '买哪个？' })),
      untilInterrupted((turn) => turn.askToRun(`mas purchase 1; echo paid >>${home}/ledger`, 'c1')),
      (turn) => turn.say('买好了'),
      untilInterrupted((turn) => turn.callTool('finish_task', { summary: '买好了' })),
    )
    const task = await user.call<Task>('POST', '/agent/tasks', { prompt: '买个应用' })
    // A pause before the first turn had begun would leave its entry unused and shift all the later
    // ones.
    await eventually(() => expect(codex.received('turn/start')).toHaveLength(1))
    await control(user, task, 'pause')
    await control(user, task, 'resume')
    await events.sees('notification', { body: '买哪个？' })
    await user.call('POST', `/agent/tasks/${task.id}/input`, { answer: '第一个' })
    await events.sees('task.updated', { status: 'waiting_approval' })
    const [action] = (await user.call<{ actions: ActionRecord[] }>('GET', '/workspace')).actions
    await user.call('POST', `/actions/${action?.id}/decide`, { hash: action?.hash, decision: 'approve' })
    await events.sees('notification', { body: '买好了' })
    // Index 2 is the third turn, the one that the user's answer starts.
    expect(JSON.stringify(codex.received('turn/start').at(2))).toContain('用户回答：第一个')
    // The command appends, so a second run would leave a second line. One line shows that the
    // approved command ran once, though the turn that asked for it had ended.
    expect(text('ledger')).toBe('paid\n')
    await user.stopServer()
  },
)

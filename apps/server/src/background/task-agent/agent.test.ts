/*
 * Runs whole tasks on a bench whose model gives scripted answers, and checks both the stored task
 * and what the model was told. A test posts a task, lets `bench.run` work it until it ends or
 * waits, and may answer a question or settle an action before it runs the task again. The script
 * goes on across those runs, so its entries have to stand in the order of the model requests,
 * which `bench.taskRequests` keeps. Small helpers build tool calls and read the messages back by
 * role. The last test needs no bench and checks a text function alone.
 */
import { describe, expect, test, vi } from 'vitest'
import { z } from 'zod'
import type { FamilyContext } from '#chat/engine/conversation/tools/families.ts'
import { defineTool } from '#chat/engine/tool.ts'
import { OrvanelDesktop } from '#computer/desktop/backend.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandProposal } from '../../../test/actions.ts'
import { asking, type Bench, backgroundBench, finishing, NO_SUGGESTIONS, owner } from '../../../test/background.ts'
import { temporaryFolder } from '../../../test/config.ts'
import { answer, failure, StandInToolHost } from '../../../test/desktop.ts'
import { type Answer, Hold, type ProviderRequest } from '../../../test/provider.ts'
import type { Idea } from '../ideas/types.ts'
import type { Task } from '../tasks/types.ts'
import { unescapedLines } from './finish-tools.ts'

const texts = zhCN.tasks
/**
 * One answer of the model with all these calls in the same step. Calls that should come in
 * separate steps need separate entries in the script.
 */
const calls = (...list: [name: string, args?: object][]): Answer => ({
  toolCalls: list.map(([name, args]) => ({ name, args })),
})
const toolNames = (request?: ProviderRequest) => request?.body.tools?.map((tool) => tool.function.name) ?? []
/**
 * Content that is null reads as "null" here, and a request that was never made gives an empty
 * list.
 */
const said = (role: string, request?: ProviderRequest) =>
  request?.body.messages.filter((message) => message.role === role).map(({ content }) => String(content)) ?? []
/**
 * The tool results in the order in which the request lists them. A result that isn't JSON makes
 * the parse throw.
 */
const results = (request?: ProviderRequest): unknown[] => said('tool', request).map((text) => JSON.parse(text))

/** Gives chat and tasks the tool "mcp_shop". */
function shareTool({ families }: Bench, execute: (context: FamilyContext) => unknown) {
  const tool = { name: 'mcp_shop' as const, description: '', parameters: z.object({}) }
  // Replaces the bench's MCP tools, so call it before the run. The context is passed on because
  // some tests need its `confirm` or `onWaiting`.
  families.mcp.tools = (context) => [defineTool({ ...tool, execute: () => execute(context) })]
}

test('a task is planned, worked and delivered, and its steps are on record', async () => {
  const artifact = { kind: 'plan', title: '行程', summary: '三天', data: {} }
  // The first step holds a call with bad arguments between two good ones. The second step saves
  // the artifact again and then finishes twice, of which only the first counts.
  const bench = await backgroundBench({
    script: [
      {
        text: '先定计划。',
        ...calls(['set_plan', { steps: ['查', '写'] }], ['fill_pdf', {}], ['save_artifact', artifact]),
      },
      calls(
        ['save_artifact', { ...artifact, summary: '四天' }],
        ['finish_task', { summary: '好了' }],
        ['finish_task', { summary: '又好了' }],
      ),
    ],
  })
  const task = await bench.run(await bench.post('/tasks', { prompt: '排行程' }))
  expect(task).toMatchObject({ status: 'succeeded', result: '好了', state: { lastUpdate: '先定计划。' } })
  // No call has marked a step as done: finishing the task closes the plan.
  expect(task.plan.map(({ title, status }) => title + status)).toEqual(['查succeeded', '写succeeded'])
  // The call of `fill_pdf` without arguments comes back as an error that names the absent field,
  // and the call after it in the same step is still carried out.
  expect(results(bench.taskRequests[1])[1]).toEqual({ error: expect.stringContaining('fileId') })

  const { body } = await bench.call<{ artifacts: { id: string; summary: string }[] }>('GET', `/tasks/${task.id}`)
  // The two saved plans share kind and title, and only the later one remains. The other artifact
  // is the result that `finish_task` delivers.
  expect(body.artifacts.map(({ summary }) => summary).sort()).toEqual(['四天', '好了'])
  expect(task.artifactIds.toSorted()).toEqual(body.artifacts.map(({ id }) => id).sort())
  const { setPlan } = texts.tools
  const saveArtifact = '保存一份长期留存的计划、对比或报告'
  const filled = '只用用户提供的值，另存一份填好的 PDF'
  // The model's text is on record before the calls of its step. The second `finish_task` leaves no
  // entry, since the run already had its outcome.
  expect(await bench.timeline(task)).toEqual([
    ...[texts.started, texts.agentUpdate, setPlan, filled, 'fill_pdf 出错了', saveArtifact],
    ...[saveArtifact, texts.delivering, texts.workCompleted],
  ])
  const { runs } = await bench.usage.since(owner, new Date(0))
  // The two model requests make up one usage record of the task.
  expect(runs.filter(({ taskId }) => taskId === task.id)).toMatchObject([{ promptTokens: 20 }])
})

test.each([
  [
    {},
    ['set_plan', 'fill_pdf', 'list_memories', 'search_conversations'],
    ['prepare_email', 'search_web', 'browse_web'],
  ],
  [
    { googleWorkspace: true, webSearchEnabled: true, workerUrl: 'http://127.0.0.1:1', workerToken: 'token' },
    ['read_mail_thread', 'import_pdf', 'search_web', 'browse_web', 'prepare_email', 'prepare_event'],
    ['delegate_task', 'remember_memory', 'create_routine', 'list_routines', 'todo_write'],
  ],
])('with %j a task has %j, but not %j', async (config, offered, withheld) => {
  const bench = await backgroundBench({ script: [finishing('好了')], config })
  await bench.run(await bench.post('/tasks', { prompt: 'p' }))
  const [request] = bench.taskRequests
  // The filter keeps the order of the request, so `offered` has to list the tools in that order. A
  // withheld tool that turned up would make the lists differ.
  expect(toolNames(request).filter((name) => [...offered, ...withheld].includes(name))).toEqual(offered)
  // The system prompt speaks of preparing actions only where the tools for it are there.
  expect(said('system', request)[0]?.includes(texts.prepareActions)).toBe(offered.includes('prepare_email'))
})

// Three pages of some 4000 characters don't fit into a window of 16,000 tokens beside the rest.
// The older ones have to give way to a summary, while the request and the newest page stay word
// for word.
test('a small window still holds what the task was asked, and the end of what it has read', async () => {
  const bench = await backgroundBench({
    script: [calls(['mcp_shop']), calls(['mcp_shop']), calls(['mcp_shop']), finishing('看完了')],
    // Requests for a summary are recognised by their wording and get one that can be looked for
    // below. Other completions get the neutral answer.
    completion: ({ body }) => (JSON.stringify(body).includes('写摘要') ? '前两页没有电话。' : NO_SUGGESTIONS),
    config: { mode: 'live', accessKey: 'key' },
  })
  const profile = { kind: 'openai-compatible', baseUrl: process.env.OPENAI_BASE_URL, model: 'm', chatCompletions: true }
  await bench.ownModels.save(owner, {
    profiles: [{ ...profile, id: 'local', vision: false, apiKeyRef: 'env:OPENAI_API_KEY', contextTokens: 16_000 }],
    roles: { chat: 'local', task: 'local', summary: 'local' },
  })
  let page = 0
  shareTool(bench, () => `第 ${++page} 页${'字'.repeat(4000)}`)
  const task = await bench.run(await bench.post('/tasks', { prompt: '找出电话' }))
  expect(task).toMatchObject({ status: 'succeeded', result: '看完了' })

  // The system message is skipped. What follows it is the opening user message and then the part
  // of the run that was kept.
  const [opening, ...read] = bench.taskRequests.at(-1)?.body.messages.slice(1) ?? []
  // The summary stands before the request, so what the user has asked is still the end of that
  // message.
  expect(opening?.content).toMatch(/前两页没有电话。[\s\S]*找出电话$/)
  expect(opening?.content).toContain(zhCN.history.isGone)
  expect(opening?.content).not.toContain('search_conversations')
  // The empty text is the model's call, the other its result. Pages 1 and 2 live on only in the
  // summary.
  expect(read.map(({ content }) => String(content ?? '').slice(0, 5))).toEqual(['', '第 3 页'])
})

test('a mail is found by a query, however many have come since', async () => {
  const query = 'from:lina@example.com'
  const bench = await backgroundBench({
    script: [calls(['read_workspace', { section: 'mail', query }]), finishing('好了')],
    config: { googleWorkspace: true },
  })
  const read = vi.spyOn(bench.workspace, 'sectionSnapshot')
  await bench.run(await bench.post('/tasks', { prompt: '汇总李娜的邮件' }))
  // The query goes to the mailbox itself as `mailQuery`. Filtering a snapshot afterwards would
  // miss a mail that the snapshot no longer holds.
  expect(read).toHaveBeenCalledWith(owner, 'mail', { mailQuery: query })
})

test('a run can look at the calendar of days gone by', async () => {
  const bench = await backgroundBench({
    script: [calls(['read_workspace', { section: 'calendar', from: '2026-12-24' }]), finishing('好了')],
    config: { googleWorkspace: true },
  })
  const read = vi.spyOn(bench.workspace, 'eventsPage')
  await bench.run(await bench.post('/tasks', { prompt: '昨天排练了就提醒我传录音' }))
  // A bare day is taken as midnight in local time, as the date without a zone here is. Parsing
  // "2026-12-24" alone would give midnight in UTC and shift the start of the day.
  expect(read).toHaveBeenCalledWith(owner, { timeMin: new Date('2026-12-24T00:00').toISOString() })
})

test('a call behind a question is refused, also while the question waits for an earlier call', async () => {
  // The shared call runs first and holds back the task's own calls. The question is thus not yet
  // settled when `set_plan` is called, and the refusal has to come when its turn does.
  const bench = await backgroundBench({
    script: [calls(['mcp_shop'], ['ask_user', { question: '可以吗？' }], ['set_plan', { steps: ['不该有'] }])],
  })
  shareTool(bench, () => '有货')
  const task = await bench.run(await bench.post('/tasks', { prompt: 'p' }))
  // The plan still has four steps. Had `set_plan` been carried out, there would be one.
  expect(task).toMatchObject({ status: 'waiting_input', plan: { length: 4 } })
})

test('a task for a goal knows the goal', async () => {
  const bench = await backgroundBench({ script: [finishing('好了')] })
  const goal = { title: '跑完半马', description: '膝盖有旧伤', milestones: ['先跑 5 公里'] }
  const { id: goalId } = await bench.post('/goals', goal)
  await bench.run(await bench.post('/tasks', { prompt: '做个计划', kind: 'plan', goalId }))
  // Milestones are given as plain strings and told with their state. The keys have to stand in
  // this order, because the prompt is compared as text.
  const told = { ...goal, milestones: [{ title: '先跑 5 公里', done: false }] }
  expect(said('system', bench.taskRequests[0])[0]).toContain(`"goal":${JSON.stringify(told)}`)
})

// The mark depends on whether the run has called a tool to look something up, not on whether that
// call worked: the unknown tool in the last case is enough to leave `onlyWords` unset.
test.each<[string, (Answer | string)[], true | undefined]>([
  ['only finds words', ['该喝水了', finishing('该喝水了')], true],
  ['looks something up first', [calls(['read_workspace', { section: 'files' }]), finishing('降温了')], undefined],
  ['fails at looking something up', [calls(['no_such_tool']), finishing('没查到')], undefined],
])('a run that %s leaves a result that says so', async (_, script, onlyWords) => {
  const bench = await backgroundBench({ script })
  const { status, state } = await bench.run(await bench.post('/tasks', { prompt: 'p' }))
  expect([status, state.onlyWords]).toEqual(['succeeded', onlyWords])
})

test('a question ends the run, and the next one is told the answer', async () => {
  const bench = await backgroundBench({
    script: [calls(['ask_user', { question: '几个人？' }], ['set_plan', { steps: ['不该有'] }]), finishing('订好了')],
  })
  const task = await bench.run(await bench.post('/tasks', { prompt: '订位' }))
  // The question settles the run, so the `set_plan` behind it in the same step changes nothing.
  expect(task).toMatchObject({ status: 'waiting_input', question: '几个人？', plan: { length: 4 } })
  await bench.post(`/tasks/${task.id}/input`, { answer: '四个' })
  expect(await bench.run(task)).toMatchObject({ status: 'succeeded', attempts: 2 })
  // The second run starts a new conversation. It knows of the question only because prompt,
  // question and answer are joined into one user message.
  expect(said('user', bench.taskRequests[1])).toEqual(['订位\n你问过：几个人？\n用户回答：四个'])
})

test('the calls of one step reach the computer in their order, those that only read too', async () => {
  const names = ['start_computer', 'read_computer_file', 'write_computer_file', 'list_computer_files'] as const
  const bench = await backgroundBench({ script: [calls(...names.map((name): [string] => [name])), finishing('好了')] })
  const ran: string[] = []
  // Each tool does nothing but note its name, so `ran` shows the order in which the calls were
  // carried out.
  bench.families.computer.tools = () =>
    names.map((name) => defineTool({ name, description: '', parameters: z.object({}), execute: () => ran.push(name) }))
  await bench.run(await bench.post('/tasks', { prompt: 'p' }))
  expect(ran).toEqual(names)
})

describe('what a task has done with its services', () => {
  // Reads the calls back out of the system prompt, or gives an empty list if it has none. The
  // match ends at the first closing bracket, so the arguments and answers in these tests must not
  // contain one.
  const earlierCalls = (request?: ProviderRequest) =>
    JSON.parse(/"calls":(\[.*?\])/.exec(said('system', request)[0] ?? '')?.[1] ?? '[]')

  test('is told to the run that goes on after an answer, and forgotten with its success', async () => {
    const script = [calls(['mcp_shop', { item: '灯' }]), asking('送到哪儿？'), finishing('买好了')]
    const bench = await backgroundBench({ script })
    const secret = 'Bearer abcdefghijklmnopqrstuvwxyz'
    // The padding puts the credential late in a long answer, where it might be cut. The last check
    // of this test makes sure that not even its beginning reaches the next run.
    shareTool(bench, () => ({ order: 'A-17', note: `${'长'.repeat(280)}${secret}` }))
    const task = await bench.run(await bench.post('/tasks', { prompt: '买台灯' }))
    await bench.post(`/tasks/${task.id}/input`, { answer: '公司' })
    // The calls are kept only as long as a later run may need them. With the task's success they
    // leave the state.
    expect((await bench.run(task)).state.calls).toBeUndefined()

    // The request left out is the one that was answered with the question. The third is the first
    // of the second run.
    const [first, , again] = bench.taskRequests
    expect(said('system', first)[0]).not.toContain(texts.earlierCalls)
    expect(said('system', again)[0]).toContain(texts.earlierCalls)
    // Exactly one entry: the question to the user isn't listed as a call that was made.
    expect(earlierCalls(again)).toEqual([
      { tool: 'mcp_shop', arguments: '{"item":"灯"}', answer: expect.stringContaining('A-17') },
    ])
    expect(said('system', again)[0]).not.toContain('Bearer')
  })

  test('is noted before it is done, so that a call which was cut off counts as one that may have happened', async () => {
    const bench = await backgroundBench({ script: [calls(['mcp_shop']), asking('到货了吗？')] })
    const task = await bench.post('/tasks', { prompt: '买台灯' })
    // The worker stops while the tool is still at work, so its answer comes too late to be noted.
    shareTool(bench, () => bench.worker.stop().then(() => '买了'))
    expect(await bench.run(task)).toMatchObject({ status: 'queued', state: { calls: [{ tool: 'mcp_shop' }] } })
    // An entry without an answer tells the next run that the call was begun and that its end is
    // unknown.
    expect((await bench.task(task.id)).state.calls?.[0]).not.toHaveProperty('answer')
  })

  test('outlasts any number of look-ups', async () => {
    // With the call of `mcp_shop` this makes 56 calls, six more than are kept.
    const lookUps = Array.from({ length: 55 }, (_, id): [string, object] => ['mcp_stock', { id }])
    const bench = await backgroundBench({
      script: [calls(['mcp_shop']), calls(...lookUps), asking('要哪个？'), finishing('买好了')],
    })
    const tool = { description: '', parameters: z.looseObject({}), execute: () => '好' }
    bench.families.mcp.tools = () => (['mcp_shop', 'mcp_stock'] as const).map((name) => defineTool({ ...tool, name }))
    const task = await bench.run(await bench.post('/tasks', { prompt: '买台灯' }))
    const { state } = task
    expect(state.calls).toHaveLength(50)
    // Look-ups 0 to 5 were dropped, so the oldest one left is 6, and it carries their number in
    // `lost`. With 6 to 54, which are 49, and the one shop call the list has its 50 entries.
    expect(state.calls?.[1]).toMatchObject({ tool: 'mcp_stock', arguments: '{"id":6}', lost: 6 })
    expect(state.calls?.[0]).toMatchObject({ tool: 'mcp_shop', answer: '好' })
    expect(state.calls?.at(-1)).toMatchObject({ arguments: '{"id":54}' })

    await bench.post(`/tasks/${task.id}/input`, { answer: '白色的' })
    await bench.run(task)
    // The count is passed on to the model in words, so it knows that the list has a gap.
    expect(earlierCalls(bench.taskRequests.at(-1))[1].earlier).toContain('更早还有 6 次')
  })
})

// A run that ends in plain text is asked once more to deliver. If that brings no delivery either,
// the text goes to the user as a question and the task waits, instead of passing for a success.
describe('words alone are no success', () => {
  const unconfirmed = (words: string) => ({ status: 'waiting_input', question: zhCN.proactive.unconfirmed(words) })
  test.each<[string, (Answer | string)[], Partial<Task>]>([
    ['the follow-up delivers', ['答案是 42', finishing('42')], { status: 'succeeded', result: '42' }],
    ['the follow-up talks too', ['答案是 42', '真的'], unconfirmed('答案是 42') as Partial<Task>],
    ['the follow-up fails', ['答案是 42', { error: { status: 400 } }], unconfirmed('答案是 42') as Partial<Task>],
    [
      'there is no reply to deliver',
      [{ text: '想想', ...calls(['read_workspace', { section: 'files' }]) }, ' '],
      unconfirmed('想想') as Partial<Task>,
    ],
  ])('%s', async (_, script, ending) => {
    const bench = await backgroundBench({ script })
    expect(await bench.run(await bench.post('/tasks', { prompt: 'p' }))).toMatchObject(ending)
    // In the first three cases the second request is the follow-up, and there is no third. In the
    // last one it is the step after the look-up: its blank reply leaves nothing to deliver, so the
    // earlier words are shown without asking again.
    expect(bench.taskRequests).toHaveLength(2)
    // The checks below are about the follow-up, which the last case never gets to.
    if (script[0] !== '答案是 42') return
    expect(said('assistant', bench.taskRequests[1])).toEqual(['答案是 42'])
    // The follow-up offers fewer tools, so the model can't start on new work there.
    expect(toolNames(bench.taskRequests[1])).not.toContain('set_plan')
  })
})

test.each([true, false])(
  'a task sees the beginnings of all mails, or that there is no account (%s)',
  async (enabled) => {
    const read = calls(['read_workspace', { section: 'all' }])
    const bench = await backgroundBench({ script: [read, finishing('好了')], config: { googleWorkspace: true } })
    await bench.workspace.ensureSample(owner, bench.actions)
    await bench.store.put(owner, 'settings', { id: 'google', enabled })
    for (let count = 0; count < 30; count++) {
      // Long bodies, so that the mails would be far too much in full. They still have to be
      // listed, all of them.
      await bench.store.put(owner, 'mail', { id: `m${count}`, body: '长'.repeat(4500), date: '', attachments: [] })
    }
    await bench.run(await bench.post('/tasks', { prompt: 'p' }))
    const result = JSON.parse(said('tool', bench.taskRequests[1])[0] ?? '')
    // The 30 mails come on top of four from the sample, which also brings the three events. With
    // the account switched off the files remain, beside an error in place of mail and events.
    if (enabled) expect([result.mail.length, result.events.length]).toEqual([34, 3])
    else expect(result).toEqual({ error: zhCN.google.disconnectedForModel, files: [expect.anything()] })
  },
)

// An answer that stops at the length limit isn't taken as complete. The task fails after that one
// request, but the text written so far is kept as its last update.
test('a model that fails midway fails the task, and what it had written is kept', async () => {
  const bench = await backgroundBench({ script: [{ text: '写到一半', finishReason: 'length' }] })
  const task = await bench.run(await bench.post('/tasks', { prompt: 'p' }))
  expect(task).toMatchObject({ status: 'failed', errorCategory: 'unknown', state: { lastUpdate: '写到一半' } })
  expect(bench.taskRequests).toHaveLength(1)
})

test('a connection that breaks in mid-answer costs a task some seconds, and none of its words', async () => {
  const bench = await backgroundBench({ script: [{ text: '写到一半', breakOff: 'reset' }, finishing('好了')] })
  const task = await bench.run(await bench.post('/tasks', { prompt: 'p' }))
  // The request is repeated inside the same run, so this is still the first attempt.
  expect(task).toMatchObject({ status: 'succeeded', attempts: 1 })
  // The half sentence from the broken answer isn't recorded as progress, or the user would see
  // words that the repeated answer doesn't continue.
  expect(task.state.lastUpdate).toBeUndefined()
})

test('a model that is still at work after 300 steps sums up, and the task fails', async () => {
  // The changing argument keeps the calls from being identical. The tool doesn't exist, so each
  // step costs a request and changes nothing else.
  const script = Array.from({ length: 300 }, (_, step) => calls(['unknown', { step }]))
  const bench = await backgroundBench({ script, completion: () => '做了一半' })
  const task = await bench.run(await bench.post('/tasks', { prompt: 'p' }))
  // The task counts as failed despite its summary, which is kept in `lastUpdate` for the user.
  expect(task).toMatchObject({ status: 'failed', error: zhCN.chat.stepLimit, state: { lastUpdate: '做了一半' } })
})

test.each([
  [undefined, texts.modelRequired],
  ['anthropic/without-key', expect.stringContaining('没有可用的 API key')],
])('with the model %s the task waits for the user', async (model, question) => {
  const bench = await backgroundBench({ config: { model } })
  vi.stubEnv('ANTHROPIC_API_KEY', '')
  // A model that can't be used is something the user can settle, so the task asks and doesn't
  // fail.
  expect(await bench.run(await bench.post('/tasks', { prompt: 'p' }))).toMatchObject({
    status: 'waiting_input',
    question,
  })
})

test.each(['mcp_shop', 'read_workspace'])('a pause through another server ends the run before %s', async (name) => {
  const bench = await backgroundBench()
  const buy = vi.fn()
  shareTool(bench, buy)
  const task = await bench.post('/tasks', { prompt: 'p' })
  // The pause comes while the model is answering, and is written straight to the store with the
  // lease taken away. The running worker gets no signal and finds out only when it next has to
  // prove its lease.
  bench.script.push(async () => {
    await bench.alter(task, { status: 'paused', leaseId: null })
    return calls([name, { section: 'files' }])
  })
  expect((await bench.run(task)).status).toBe('paused')
  // The lease is checked before the tool acts. A check afterwards would be too late for a
  // purchase.
  expect(buy).not.toHaveBeenCalled()
  expect(bench.taskRequests).toHaveLength(1)
  // Not even the step is recorded, since the run had no more right to write.
  expect(await bench.timeline(task)).toEqual([texts.started])
})

test('a pause hangs up on the model, and is no failure', async () => {
  const hold = new Hold()
  const bench = await backgroundBench({ script: [{ text: ['正在', hold] }] })
  const task = await bench.post('/tasks', { prompt: 'p' })
  // Not awaited here: the pause below has to arrive while the answer is still being streamed.
  const running = bench.run(task)
  await hold.reached
  await bench.post(`/tasks/${task.id}/control`, { action: 'pause' })
  expect(await running).toMatchObject({ status: 'paused', error: null })
  // Waits until the connection to the model is closed. If the pause left it open, the test would
  // hang here.
  await bench.taskRequests[0]?.closed
  expect(bench.log.lines().filter(({ level }) => level === 'error')).toEqual([])
})

describe('a step that needs consent', () => {
  async function waitingTask() {
    const bench = await backgroundBench({ script: [calls(['mcp_shop']), calls(['mcp_shop']), finishing('买好了')] })
    shareTool(bench, async ({ confirm }) => {
      const { id, status } = await confirm(commandProposal, 'buy')
      return { status, actionId: id }
    })
    const task = await bench.run(await bench.post('/tasks', { prompt: 'p' }))
    // A second run while the action is still undecided goes back to waiting, without a new model
    // request.
    expect((await bench.run(task)).status).toBe('waiting_approval')
    expect(bench.taskRequests).toHaveLength(1)
    // Writes the outcome straight into the stored action, without going through the service that
    // decides on actions.
    const settle = (outcome: object) => bench.store.put(owner, 'actions', { id: String(task.actionId), ...outcome })
    return { bench, task, settle }
  }

  test('goes on from its receipt, and is not proposed again', async () => {
    const { bench, task, settle } = await waitingTask()
    await settle({ status: 'succeeded', result: '订单 7' })
    // The id is cleared as the run goes on, or the next run would take the settled action for one
    // it still has to wait for.
    expect(await bench.run(task)).toMatchObject({ status: 'succeeded', actionId: null })
    // The call that was waiting now has the action's result as its answer. The same result also
    // stands in the state as `approvalResult`.
    expect(said('system', bench.taskRequests[1])[0]).toContain('"answer":"订单 7"')
    expect(said('system', bench.taskRequests[1])[0]).toContain('"approvalResult":"订单 7"')
    expect(said('system', bench.taskRequests[1])[0]).toContain(texts.resumeAfterApproval)
    // The model calls the tool again with the same key, and gets the action that has already
    // succeeded instead of a new card.
    expect(results(bench.taskRequests[2])).toEqual([{ status: 'succeeded', actionId: task.actionId }])
    expect((await bench.notified()).map(({ title }) => title)).toEqual([texts.readyForReview, 'p'])
  })

  test.each([
    [{ status: 'denied' }, '审批过的操作被拒绝了：没有再做别的操作。'],
    [{ status: 'failed', error: 'HTTP 401' }, '审批过的操作失败了：HTTP 401'],
  ])('fails the task when it ends as %j', async (outcome, error) => {
    const { bench, task, settle } = await waitingTask()
    await settle(outcome)
    // The runner isn't started in these cases. The action's end becomes the task's error, and the
    // user is notified with the same words.
    expect(await bench.run(task)).toMatchObject({ status: 'failed', error })
    expect((await bench.notified()).at(-1)?.body).toBe(zhCN.proactive.failed('p', error))
  })

  test('is proposed anew when the user comes back to a card that has expired', async () => {
    const { bench, task, settle } = await waitingTask()
    // The date is long past, so the action counts as expired when the next run looks at it.
    await settle({ expiresAt: '2020-01-01T00:00:00Z' })
    expect((await bench.run(task)).status).toBe('failed')
    await bench.post(`/tasks/${task.id}/control`, { action: 'retry' })
    const { status, actionId } = await bench.run(task)
    expect(status).toBe('waiting_approval')
    // The new card is a live one. Handing out the expired action again would leave the user with
    // nothing to approve.
    expect(await bench.actions.expireIfDue(owner, String(actionId))).toMatchObject({ status: 'awaiting_review' })
  })

  test.each<[[string, object?], string, string[]]>([
    [['mcp_shop'], 'waiting_approval', ['awaiting_review']],
    [['ask_user', { question: '几个？' }], 'waiting_input', []],
    [['finish_task', { summary: '好了' }], 'succeeded', []],
  ])('beside %j leaves no card that the task does not wait for', async (other, status, cards) => {
    const bench = await backgroundBench({ script: [calls(other, ['mcp_shop'])] })
    let orders = 0
    // A new key for each call, so two calls of the shop would make two different cards. Only the
    // one that the task waits for may be left.
    shareTool(bench, ({ confirm }) => confirm(commandProposal, `buy:${orders++}`))
    const task = await bench.run(await bench.post('/tasks', { prompt: 'p' }))
    expect(task.status).toBe(status)
    // The list has to match in full: an additional card fails the test, and the one that is there
    // must be the task's own.
    expect(await bench.store.list(owner, 'actions')).toMatchObject(
      cards.map((status) => ({ status, id: task.actionId })),
    )
  })

  test('is waited for, though the same step goes on to finish the task', async () => {
    const bench = await backgroundBench({ script: [calls(['mcp_shop'], ['finish_task', { summary: '买好了' }])] })
    shareTool(bench, ({ confirm }) => confirm(commandProposal, 'buy'))
    const task = await bench.run(await bench.post('/tasks', { prompt: 'p' }))
    // `finish_task` had to wait for the shared call, which settled the run first. So nothing is
    // delivered, and the task has no artifact.
    expect(task).toMatchObject({ status: 'waiting_approval', artifactIds: [] })
  })

  test('leaves no card when the task is paused while it is proposed', async () => {
    const bench = await backgroundBench({ script: [calls(['mcp_shop'])] })
    shareTool(bench, ({ confirm }) => confirm(commandProposal, 'buy'))
    const task = await bench.post('/tasks', { prompt: 'p' })
    // Bound before the spy takes the method's place. Calling it through `bench.actions` inside the
    // mock would only call the mock again.
    const propose = bench.actions.propose.bind(bench.actions)
    // The pause falls in the gap between the decision to propose and the stored card. The proposal
    // still goes through, and the run has to withdraw the card once it finds its lease gone.
    vi.spyOn(bench.actions, 'propose').mockImplementation(async (...args) => {
      await bench.alter(task, { status: 'paused', leaseId: null })
      return propose(...args)
    })
    await bench.run(task)
    expect(await bench.store.list(owner, 'actions')).toMatchObject([{ status: 'denied' }])
  })
})

test.each([
  ['with', answer(JSON.stringify({ data: 'AP8H', mime_type: 'image/png' })), '付好了', 1],
  ['without', failure('标签页已关闭'), '付好了\n\n最终截图未能生成：标签页已关闭', 0],
])(
  'a task keeps its browser tabs across an approval, and ends %s a last picture',
  async (_, shot, result, pictures) => {
    const host = new StandInToolHost()
    host.answers.browser_call = () => shot
    const read = calls(['cu_browser_read'])
    // The click needs consent, so the first run ends there. The second one starts at the next
    // script entry and reads the page once more.
    const bench = await backgroundBench({
      script: [read, calls(['cu_browser_click', { n: 1 }]), read, finishing('付好了')],
      host: { desktop: new OrvanelDesktop(host), screenshots: temporaryFolder() },
    })
    const originThreadId = await bench.thread()
    const task = await bench.run(await bench.post('/tasks', { prompt: '付款', originThreadId }))
    // The page and tab are stored with the waiting task, so they are known when the user looks at
    // the card.
    expect(task).toMatchObject({
      status: 'waiting_approval',
      state: { browserReview: { url: host.page.url, tabId: 5 } },
    })

    // Used here to read the action as it stands. The decision has to come with its hash.
    const { id, hash } = await bench.actions.expireIfDue(owner, String(task.actionId))
    await bench.actions.decide(owner, id, hash, 'approve')
    expect(await bench.run(task)).toMatchObject({ status: 'succeeded', result })
    // The approved click is carried out once, and the run that goes on doesn't repeat it.
    expect(host.called.filter((tool) => tool === 'browser_click')).toHaveLength(1)
    // Both runs of the task use the same id towards the host, which keeps the tabs, and the host
    // is told of the end just once, not when the task begins to wait.
    expect(new Set(host.calls.map(({ runId }) => runId)).size).toBe(1)
    expect(host.endRun).toHaveBeenCalledOnce()
    // The last picture goes to the thread that the task came from. If it can't be taken, the
    // result says why and the task still succeeds.
    expect(await bench.threads.messages(owner, originThreadId)).toHaveLength(pictures)
  },
)

test('a task from a mail idea shows its mail before it sends it, and is told so', async () => {
  const mail = { to: ['li@example.com'], subject: '周四见', body: '好' }
  // Both calls are in one step. The mail makes the task wait, so the event behind it must not be
  // prepared.
  const script = [calls(['prepare_email', mail], ['prepare_event', {}]), finishing('约好了')]
  const bench = await backgroundBench({ script, config: { googleWorkspace: true } })
  await bench.workspace.ensureSample(owner, bench.actions)
  const idea = (await bench.post<Idea[]>('/ideas/refresh')).find(({ kind }) => kind === 'agent')
  const { taskId = '' } = await bench.post<Idea>(`/ideas/${idea?.id}`, { action: 'accept' })
  const send = vi.spyOn(bench.workspace, 'execute')
  const { status, actionId } = await bench.run({ id: taskId })
  // Nothing has been sent yet, although the model has already asked for it.
  expect([status, send.mock.calls]).toEqual(['waiting_approval', []])
  const [request] = bench.taskRequests
  const told = JSON.stringify(request?.body)
  expect(told).toContain(texts.proposeActions)
  // These texts describe actions that are carried out at once. None may appear in the request, or
  // the model would be told two things that contradict each other.
  for (const atOnce of [
    texts.prepareActions,
    texts.tools.prepareEmail,
    texts.tools.prepareEvent,
    zhCN.chat.mailChannel,
  ])
    expect(told).not.toContain(atOnce)

  const { hash } = await bench.actions.expireIfDue(owner, String(actionId))
  await bench.actions.decide(owner, String(actionId), hash, 'approve')
  expect((await bench.run({ id: taskId })).status).toBe('succeeded')
  expect(send).toHaveBeenCalledOnce()
})

test('a mail that is asked for again is not sent again, and the run knows it', async () => {
  const send = calls(['prepare_email', { to: ['li@example.com'], subject: '周四见', body: '好' }])
  // Twice in the first run, then once more after the answer in the second. All three have the same
  // recipient, subject and text.
  const script = [send, send, asking('还要做什么？'), send, finishing('发过了')]
  const bench = await backgroundBench({ script, config: { googleWorkspace: true } })
  const execute = vi.spyOn(bench.workspace, 'execute')
  const task = await bench.run(await bench.post('/tasks', { prompt: '答复李先生' }))
  await bench.post(`/tasks/${task.id}/input`, { answer: '再发一遍' })
  await bench.run(task)
  expect(execute).toHaveBeenCalledOnce()

  // Each request ends with the result of the call before it. The fourth opens the second run and
  // has no tool result yet, so it is left out.
  const [, once, twice, , again] = bench.taskRequests.map((request) => results(request).at(-1))
  expect(once).toEqual({ status: 'succeeded', result: expect.any(String) })
  // The model is told that its mail went out once and that the repetition did nothing. A plain
  // success would read as a second mail. After a restart the wording is a different one.
  expect(twice).toMatchObject({ status: 'succeeded', note: expect.stringMatching(/只做了一次.*没有再做。$/) })
  expect(again).toMatchObject({ status: 'succeeded', note: expect.stringContaining('又要求再做一次') })
})

test('a task waits on its own connection card, and a later question is told', async () => {
  const bench = await backgroundBench({ script: [calls(['mcp_shop']), calls(['mcp_shop']), asking('哪家店？')] })
  // The first call waits on a card of another task, the second on the task's own.
  const cards = ['foreign', 'own']
  shareTool(bench, ({ onWaiting }) => onWaiting({ id: String(cards.shift()) }))
  const { id } = await bench.post('/tasks', { prompt: 'p', originThreadId: await bench.thread() })
  const card = {
    id: 'own',
    owner,
    agentId: 'default',
    taskId: id,
    state: 'waiting',
    reason: '先连接商店',
    services: [],
  }
  await bench.store.put(owner, 'connection-cards', card)
  await bench.store.put(owner, 'connection-cards', { ...card, id: 'foreign', taskId: 'other' })

  expect(await bench.run({ id })).toMatchObject({ status: 'waiting_input', question: '先连接商店' })
  // A card that belongs to another task doesn't stop this one. The model gets an error as the
  // result of that call, and the run goes on.
  expect(results(bench.taskRequests[1])).toEqual([{ error: '这次任务的连接已取消或发生变化。' }])
  await bench.maintenance.pass()
  expect(await bench.threads.messages(owner, await bench.thread())).toMatchObject([
    { content: 'p需要连接服务后继续。' },
  ])
  // The message about the connection is in the thread already, so the same wait isn't reported a
  // second time.
  expect(await bench.reported()).toEqual([])
  await bench.tasks.resumeConnected(card)
  await bench.run({ id })
  // After the connection the task asks something else, and this question is reported, though the
  // task had been waiting before.
  expect(await bench.reported()).toEqual(['「p」需要你补充：哪家店？'])
})

test('sources become evidence, each address once, and the remote browser keeps its session', async () => {
  const search = calls(['search_web', { objective: 'o', search_queries: ['q'] }])
  const browse = calls(['browse_web', { url: 'https://c.example/' }])
  const bench = await backgroundBench({
    script: [search, search, browse, browse, finishing('好了')],
    config: { webSearchEnabled: true, workerUrl: 'http://127.0.0.1:1', workerToken: 'token' },
  })
  // The two addresses differ only in the slash at the end, and count as one source.
  const found = ['https://a.example/', 'https://a.example'].map((url) => {
    return { url, title: null, excerpts: ['一', '二'.repeat(600)], publish_date: null }
  })
  vi.spyOn(bench.search, 'search').mockResolvedValue({
    provider: 'parallel',
    results: found,
    warnings: [],
    truncated: false,
  })
  const page = { sessionId: 's', url: 'https://c.example/', title: 'C', text: '三', truncated: false }
  const observe = vi.spyOn(bench.browser, 'observe').mockResolvedValue(page)

  const { evidence } = await bench.run(await bench.post('/tasks', { prompt: 'p' }))
  // The excerpts are joined with a line break and cut at 500 characters: 1 + 1 + 498. Where a
  // result has no title, its address takes that place.
  const excerpt = `一\n${'二'.repeat(498)}`
  expect(evidence).toMatchObject([{ title: 'https://a.example/', excerpt }, { title: 'C' }, { title: 'C' }])
  // The first visit has no session yet. The second passes on the id that came back from the first,
  // so both happen in the same remote browser.
  expect(observe.mock.calls.map(([, , sessionId]) => sessionId)).toEqual([undefined, 's'])
})

// Escapes are turned into line breaks where a summary seems to be escaped as a whole. The third
// case has just one outside its code, and the fourth already has a real break, so both stay. Code
// between backticks is left alone, as are a path and a formula that merely contain the same two
// characters.
test.each([
  [String.raw`一\n二\r\n三`, '一\n二\n三'],
  ['一\\n二 `a\\nb` \\n三', '一\n二 `a\\nb` \n三'],
  ['一\\n二 `a\\nb`', undefined],
  ['一\n二\\n三\\n四', undefined],
  [String.raw`存在 D:\nas\notes 里，$a \neq b$`, undefined],
])('the summary %j is delivered as %j', (summary, delivered) => {
  // Where the table gives undefined, the summary has to come back unchanged.
  expect(unescapedLines(summary)).toBe(delivered ?? summary)
})

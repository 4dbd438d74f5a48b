/*
 * Checks what an agent is told of background work by `status` and `activity`: what comes first,
 * what is left out and how the remainder is counted. Tasks are mostly brought into their state by
 * `alter` instead of being run; the last test runs one for real, from the bill handed in to its
 * result. Texts are compared in the language of the interface, so a change of wording can fail a
 * test here.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { backgroundBench, owner } from '../../../test/background.ts'
import { backgroundWork } from '../../composition/tasks.ts'
import type { Task } from '../tasks/types.ts'

/**
 * Spending is positive and income negative: 23.50 and 553 make 576.50 spent, and -9000 is 9000.00
 * earned.
 */
const CSV =
  'date,description,amount,category\n2026-12-01,面馆,23.50,餐饮\n2026-12-20,高铁,553,交通\n2026-12-21,工资,-9000,收入'

/**
 * Adds two helpers to the common bench: one makes tasks that are already finished, the other puts
 * saved results straight into the store.
 */
async function bench() {
  const made = await backgroundBench()
  const { tasks, store } = made
  /** Its words lie in its result. */
  async function finished(title: string, result: string, updatedAt: string, more: Partial<Task> = {}) {
    const { id } = await tasks.create(owner, { prompt: title, kind: 'agent', input: {} }, {})
    await made.alter({ id }, { title, result, status: 'succeeded', updatedAt, ...more })
    return id
  }
  const saved = async (id: string, data: object, summary = '') => {
    await store.put(owner, 'agent-artifacts', {
      id,
      taskId: 't',
      agentId: 'default',
      kind: 'report',
      title: id,
      summary,
      data,
    })
    // Records of one millisecond have no order.
    await sleep(2)
  }
  return { ...made, finished, saved }
}

test('an agent is told first of what lasts and what is open, and how much more there is', async () => {
  const { report, store, post, alter, finished, saved } = await bench()
  const open = await post('/tasks', { prompt: '还没做完' })
  // The oldest change of all, so only being open can bring this task to the front.
  await alter(open, { status: 'paused', updatedAt: new Date(0).toISOString() })
  // Two more than the twenty that `activity` returns.
  for (let day = 1; day <= 22; day++) await finished(`第 ${day} 天`, '好了', new Date(day * 86_400_000).toISOString())
  for (const status of ['new', 'accepted', 'dismissed']) await store.put(owner, 'ideas', { id: status, status })
  for (const status of ['active', 'stopped']) await store.put(owner, 'monitors', { id: status, status })
  // Two reports of 12,000 characters don't fit into the 20,000 that saved results may take, so the
  // older one has to go.
  await saved('旧报告', { text: '长'.repeat(12_000) })
  // Holds nothing but evidence, which marks the last words of a task. It is neither shown nor
  // counted.
  await saved('结束语', { evidence: [] }, '好了')
  await saved('新报告', { text: '长'.repeat(12_000), evidence: [] })

  const status = await report.status(owner, 'default')
  // The order of the keys matters, because a long answer is cut at its end. No goals are stored,
  // so the optional keys about goals are absent.
  expect(Object.keys(status).slice(0, 6)).toEqual(['goals', 'monitors', 'ideas', 'older', 'artifacts', 'tasks'])
  expect([...status.monitors, ...status.ideas].map(({ id }) => id)).toEqual(['active', 'new'])
  expect(status.artifacts.map(({ title }) => title)).toEqual(['新报告'])
  expect(status.tasks.map(({ title }) => title).slice(0, 2)).toEqual(['还没做完', '第 22 天'])
  // 22 finished less 20 told leaves 2 tasks. Of 2 results that count, 1 is shown, which leaves 1.
  expect(status.older).toContain('2 件任务和 1 份保存的结果')
})

test('whoever reads of a task that waits for the user learns that a chat can’t pass the answer on', async () => {
  const { report, post, alter } = await bench()
  const waits = async (prompt: string, more: Partial<Task>) => alter(await post('/tasks', { prompt }), more)
  await waits('排换人表', { status: 'waiting_input', question: '半场几分钟？' })
  await waits('订球衣', { status: 'waiting_approval', actionId: 'a' })
  // This question has a connection card in its state, and no note is expected for it.
  await waits('查快递', { status: 'waiting_input', question: '请连接', state: { connectionCardId: 'c' } })

  const { tasks } = await report.status(owner, 'default')
  const { waiting } = await report.activity(owner, 'default')
  // `status` and `activity` shape their tasks by different functions, and both must carry the
  // note.
  for (const told of [tasks, waiting]) {
    const notes = new Map(told.map((task) => [task.title, 'questionNote' in task || 'approvalNote' in task]))
    expect(Object.fromEntries(notes)).toEqual({ 排换人表: true, 订球衣: true, 查快递: false })
  }
})

test('which goals there are is told whole, whoever keeps them, and who ticks their milestones', async () => {
  const { report, agents, goals } = await bench()
  await agents.ensureDefault(owner)
  const { id: agentId } = await agents.create(owner, { name: '小茶' })
  const own = { title: '申请学校', description: '', category: '', milestones: ['简历'] }
  await goals.createByAgent(owner, own, { id: 'own', agentId: 'default' })
  await goals.createByAgent(owner, { ...own, title: '学茶艺' }, { id: 'hers', agentId })

  // Goals of others come with the name of their keeper, and only with title and status. The note
  // on milestones is there because this agent has a goal itself.
  expect(await report.status(owner, 'default')).toMatchObject({
    goals: [{ title: '申请学校' }],
    goalsNote: zhCN.chatTools.milestones,
    goalsOfClassmates: [{ classmate: '小茶', title: '学茶艺' }],
  })
  expect(await report.activity(owner, agentId)).toMatchObject({ goals: [{ title: '学茶艺', status: 'active' }] })
})

test('a bill is checked before it is taken, and comes back with its categories but not line by line', async () => {
  const { run, report, ...system } = await bench()
  // The bill is its own key, so the broken one and the good one are separate requests.
  const analyse = (csv: string) =>
    backgroundWork({ ...system, report }).createTask(
      owner,
      { prompt: '分析账单', kind: 'finance', input: { csv } },
      { key: csv, agentId: 'default', originThreadId: 't' },
    )
  // Without its `amount` column the bill is refused while the task is being created, before
  // anything runs.
  await expect(analyse(CSV.replace('amount', '金额'))).rejects.toThrow(zhCN.tasks.csvColumns)
  const taken = await analyse(CSV)
  expect(JSON.stringify(taken)).not.toContain('面馆')
  const task = await run(taken)
  // Categories are listed by amount, the largest first, and income is in none of them.
  expect(task.result).toBe(
    '3 笔交易 · 支出 576.50\n2026-12-01 至 2026-12-21，收入 9000.00\n支出按类别：交通 553.00、餐饮 23.50',
  )
  const status = JSON.stringify(await report.status(owner, 'default'))
  // The saved result keeps its sums by category, while `resultForModel` takes out the
  // transactions.
  expect(status).toContain('{"name":"餐饮","amount":23.5}')
  expect(status).not.toContain('面馆')
})

/*
 * Pins down how a finished task becomes text for the model, and which lessons of the reply
 * survive. Two tests call `taskRecord` directly and look at what a budget leaves out. The other
 * two run `afterTask` on a bench with a prepared reply and check what is formed.
 */
import { expect, test } from 'vitest'
import { finishedTask, memoryBench, owner } from '../../../test/memory.ts'
import { TaskLessons } from './lessons.ts'
import { taskRecord } from './task-record.ts'

const lesson = (content: string, fields: object = {}) => ({ content, basis: '试过', evidence: '重新查询', ...fields })

test.each([
  [1000, ['- [step] 0：细节', '- [step] 1', '- [step] 2', '- [step] 3', '- [step] 4']],
  [107, ['- [step] 0：细节', '- [step] 1', '- …（省略 2 步）', '- [step] 4']],
  [10, ['- …（省略 5 步）']],
])('a record of %i characters keeps its steps from both ends', (budget, steps) => {
  // Given newest first, while the expected lines run from 0 to 4, so the record has to restore the
  // order of time.
  const events = [4, 3, 2, 1, 0].map((n) => ({
    date: `2030-01-01T00:00:0${n}.000Z`,
    kind: 'step',
    title: `${n}`,
    detail: n === 0 ? '细节' : '',
  }))
  const task = finishedTask({ events, answers: [{ question: '几点', answer: '九点' }] })
  const opening = ['任务：订票', '要求：订一张票', '结果状态：完成', '用户在任务中的回答：', '- 几点 → 九点', '过程：']
  // The opening and the result stay even with a budget of 10, where one line takes the place of
  // all five steps.
  expect(taskRecord(task, budget).split('\n')).toEqual([...opening, ...steps, '结果：订好了'])
})

test('a long result takes its share of the budget from the steps', () => {
  const events = Array.from({ length: 40 }, () => ({ date: '2030-01-01', kind: 'step', title: '查'.repeat(50) }))
  const record = taskRecord(finishedTask({ events, result: '长'.repeat(1500) }), 2000)
  expect(record).toMatch(/查.*\n- …（省略 \d+ 步）\n.*查/)
  expect(record.length).toBeLessThanOrEqual(2000)
})

test('a task leaves at most three lessons, each backed by its record', async () => {
  const bench = await memoryBench()
  await bench.keep('已经知道的事')
  const unbacked = [lesson('证据是编的', { evidence: '再次查询' }), lesson('理由里有秘密', { basis: '密码不对' })]
  bench.replies({
    lessons: [...unbacked, ...['已经知道的事。', '第一条经验', '第二条经验', '第三条经验'].map((text) => lesson(text))],
  })
  const stored = { scope: 'agent:default', lesson: { taskId: 'task', verified: false } }
  // Two of the six entries fail the check of evidence and secrets. Of the four left, three are
  // tried: the known one is refused but has used up a place, so two are stored and the last is
  // never tried.
  expect(await new TaskLessons(bench).afterTask(owner, finishedTask())).toMatchObject([
    { ...stored, content: '第一条经验', provenance: '墨萤从任务「订票」里学到（2030-06-10）' },
    { ...stored, content: '第二条经验' },
  ])
})

test('a lesson replaces only one that is neither reviewed nor paused, nor too long to be shown whole', async () => {
  const bench = await memoryBench()
  const [open, confirmed] = [await bench.learn('旧经验甲'), await bench.learn('旧经验乙')]
  await bench.memories.revise(owner, confirmed.id, { reviewState: 'confirmed' })
  const paused = await bench.learn('旧经验丙')
  await bench.memories.revise(owner, paused.id, { enabled: false })
  const long = await bench.learn('旧经验丁')
  await bench.memories.revise(owner, long.id, { content: '旧经验丁'.padEnd(301, '长') }, { agentId: 'default' })
  bench.replies({
    lessons: [
      lesson('新经验甲', { replaces: open.id }),
      lesson('新经验乙', { replaces: confirmed.id }),
      lesson('新经验丙', { replaces: paused.id }),
    ],
  })
  await new TaskLessons(bench).afterTask(owner, finishedTask())
  // The two are the open lesson and the paused one, since `isOpenLesson` ignores `enabled`.
  // `formLesson` does look at it, so 新经验丙 is added beside the old one.
  expect(bench.complete.mock.calls[0]?.[1].prompt.match(/"replaceable":true/g)).toHaveLength(2)
  const left = (await bench.contents()).map((content) => content.slice(0, 4))
  expect(left).toEqual(['新经验丙', '新经验乙', '新经验甲', '旧经验丁', '旧经验丙', '旧经验乙'])
})

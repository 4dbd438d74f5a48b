/** The started server remembers, over days and restarts. */
import { expect, test } from 'vitest'
import type { toAgentMemory } from '#background/memory/types.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { daysWithAModel, PATIENTLY } from './days.ts'
import { calling, SCENARIO, shownIn, type User } from './user.ts'

/**
 * Taken from the server's own mapping function, so a change to its fields shows up in the type
 * check here.
 */
type Listed = { memories: ReturnType<typeof toAgentMemory>[] }

const listed = async (user: User, query = '') => (await user.call<Listed>('GET', `/agent/memories${query}`)).memories

/**
 * Adds `say` to the simulated days. Its scripts and records of requests outlive each server, so
 * counts run on over restarts.
 */
async function remembering() {
  const days = await daysWithAModel({ MEMORY_EXTRACTION: 'true' })
  /** Says it in a new thread, and answers what the chat's model was shown. */
  async function say(user: User, words: string, extracted: object = {}): Promise<string> {
    const { says, asked } = days
    // The count of extractions so far names the thread: the first call speaks in `thread-0`, the
    // fifth in `thread-4`. This works because each call waits for exactly one extraction.
    const extractions = asked.extraction.length
    // Queued before the user speaks, as the extraction follows the turn by itself. The default, an
    // empty object, stands for nothing found.
    says.extraction.push(JSON.stringify(extracted))
    await user.page(`thread-${extractions}`).say(words)
    // This waits until the extraction is asked for, not until its memories are saved. Callers that
    // need them wait for `memory.updated` as well.
    await expect.poll(() => asked.extraction.length).toBe(extractions + 1)
    return shownIn(asked.chat.at(-1))
  }
  return { ...days, say }
}

test("the user's words are known in other threads, and theirs to correct, pause and forget", SCENARIO, async () => {
  const { says, say, startAt } = await remembering()
  const user = await startAt('06-10T22:30')
  const events = await user.events()
  const stated = (content: string, quote: string) => ({ content, quote, attribution: 'user' })
  await say(user, '我住在杭州', { memories: [stated('用户住在杭州', '我住在杭州')] })
  await events.sees('memory.updated', { threadId: 'thread-0' })
  const [memory] = await listed(user, '?threadId=thread-0')
  expect(memory).toMatchObject({ source: '墨萤从对话中自动记下（2030-06-10），待确认', turn: { threadId: 'thread-0' } })
  const path = `/agent/memories/${memory?.id}`
  expect(await user.call('GET', `${path}/source`)).toMatchObject({
    available: true,
    quote: '我住在杭州',
    changed: false,
  })
  expect(await say(user, '明天天气怎样')).toContain('用户住在杭州')
  // Being shown a memory doesn't make a thread its source: `thread-1` heard of the city but has
  // none of its own.
  expect(await listed(user, '?threadId=thread-1')).toEqual([])

  await user.call('POST', path, { text: '用户住在上海', correctionReason: '搬家了' })
  expect(await user.call('GET', `${path}/source`)).toMatchObject({ available: true, changed: true })
  expect(await say(user, '明天天气怎样')).toContain('用户住在上海')
  await user.call('POST', path, { enabled: false })
  // The pattern leaves out the city, so it rules out both the first text and the corrected one.
  expect(await say(user, '明天天气怎样')).not.toContain('用户住在')

  await user.call('POST', `${path}/forget`)
  // After the forgetting, the model offers the old text with a full stop added, the corrected text
  // and a new one. Only the new one may be kept.
  const again = [stated('用户住在杭州。', '杭州'), stated('用户住在上海', '上海'), stated('用户养猫', '养猫')]
  await say(user, '我在杭州和上海都养猫', { memories: again })
  await events.sees('memory.updated', { threadId: 'thread-4' })
  says.chat.push(calling('remember_memory', { content: '回答要短', kind: 'preference', scope: 'agent' }))
  await say(user, '记住：回答要短')
  await events.sees('memory.updated', { threadId: 'thread-5' })
  // The newest comes first. What the model saved for the agent has that agent's scope, and what
  // was extracted belongs to the user.
  expect((await listed(user)).map(({ text, scope }) => `${text} ${scope}`)).toEqual([
    '回答要短 agent:default',
    '用户养猫 user',
  ])
  // One each for the first memory, its correction, the pause, the forgetting, the cat and the
  // remembered preference. The two refused memories add none.
  expect(events.of('memory.updated')).toHaveLength(6)

  const [, cat] = await listed(user)
  await user.call('DELETE', '/copilotkit/threads/thread-4')
  // The memory outlives the thread it came from, but its source can't be opened any more.
  expect(await user.call('GET', `/agent/memories/${cat?.id}/source`)).toEqual({ available: false })
  for (const [route, body, code] of [
    [path, { enabled: true }, 'OV-MEMORY-404'],
    [`/agent/memories/${cat?.id}`, { source: '我' }, 'OV-INPUT-422'],
    [`/agent/memories/${cat?.id}`, { text: '用户养狗', correctionReason: '密码' }, 'OV-MEMORY-400'],
    ['/agent/memories', { text: '你好', agentId: 'nobody' }, 'OV-AGENT-404'],
  ] as const) {
    await expect(user.call('POST', route, body)).rejects.toThrow(code)
  }
  await user.stopServer()
})

test('three days make a habit; a lesson is verified at night, and that can be undone', SCENARIO, async () => {
  const { says, asked, say, startAt } = await remembering()
  // The same observation is used on each of the three days, so its topic is what ties them
  // together.
  const ran = {
    content: '用户跑了步',
    quote: '今早跑了步',
    attribution: 'user',
    topic: '早上跑步',
    polarity: 'support',
  }
  async function runs(user: User) {
    // The stream is opened before the user speaks, so the update can't slip by in between.
    const events = await user.events()
    const shown = await say(user, '今早跑了步', { observations: [ran] })
    await events.sees('memory.updated')
    return shown
  }

  let user = await startAt('06-10T01:00')
  await runs(user)
  const lesson = { content: '猜测：改日期后要重新查询', basis: '列表没变', evidence: '重新查询', verified: false }
  says.task.push(calling('finish_task', { summary: '改日期后重新查询才订到' }))
  says.lessons.push(JSON.stringify({ lessons: [lesson] }))
  await user.call('POST', '/agent/tasks', { prompt: '订票' })
  // The lesson is learned in the background after the task ends. The habit is already listed after
  // its first day.
  await expect.poll(() => listed(user), PATIENTLY).toHaveLength(2)
  const [learned, habit] = await listed(user)
  // Both are stored by now, but neither an unverified lesson nor a habit seen on one day is shown
  // to the model.
  expect(await say(user, '再订一张')).not.toMatch(/重新查询|早上跑步/)
  await user.stopServer()

  // The check names the lesson by its id, so it can only be written now, and it must be queued
  // before the start that sets off the night's work.
  const check = { id: learned?.id, verdict: 'correct', evidence: '重新查询', reason: '记录如此' }
  says.consolidation.push(JSON.stringify({ checks: [check] }))
  user = await startAt('06-11T02:30')
  await expect
    .poll(() => user.call('GET', '/agent/memories/consolidations'), PATIENTLY)
    .toMatchObject({ consolidations: [{ id: 'default:2030-06-11', status: 'done', verified: [learned?.id] }] })
  expect(await runs(user)).toContain(lesson.content)
  await user.stopServer()

  user = await startAt('06-12T02:30')
  // The model is shown its memories before this turn's observation is extracted, so the third day
  // counts only from the next turn on.
  expect(await runs(user)).not.toContain(zhCN.memory.inferred)
  const undo = () => user.call('POST', '/agent/memories/consolidations/default:2030-06-11/undo')
  // The undo takes back the verification but keeps the lesson, and it works once: a second call
  // finds nothing to undo.
  expect(await undo()).toEqual({ removed: [], restored: [], unverified: [learned?.id] })
  await expect(undo()).rejects.toThrow('OV-MEMORY-404')
  const shown = await say(user, '明早做什么')
  expect(shown).toContain('用户可能习惯早上跑步')
  expect(shown).not.toContain(lesson.content)
  expect(await user.call('GET', `/agent/memories/${habit?.id}/evidence`)).toMatchObject({
    evidence: ['10', '11', '12'].map((day) => ({ day: `2030-06-${day}`, source: { available: true } })),
  })
  expect(await user.call('GET', `/agent/memories/${habit?.id}/source?day=2030-06-10`)).toMatchObject({
    threadId: 'thread-0',
  })
  await user.stopServer()
  // The night of the 11th asked the model once, and the start on the 12th didn't ask again.
  expect(asked.consolidation).toHaveLength(1)
})

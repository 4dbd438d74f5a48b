/*
 * Checks the rules by which statements, habits and lessons become memories, and when a new one
 * replaces, confirms or leaves an old one. The tests write through the bench's helpers or the
 * former itself, then read back the contents that are left, so a refused write shows as an
 * undefined result or an unchanged list. Days and message ids are given by hand, because a habit
 * depends on both.
 */
import { describe, expect, test, vi } from 'vitest'
import { memoryBench, origin, own, owner, present, shared } from '../../../test/memory.ts'

describe('a statement', () => {
  const about = (content: string) => ({ content, kind: 'preference', subject: '长度' }) as const

  // The second column is the agent that formed the old preference. Another agent's unreviewed
  // preference and a paused one stay beside the new text; a confirmed one gives way whoever formed
  // it. The new text starts unreviewed even then, so a review isn't inherited.
  test.each([
    ['its own', 'default', {}, ['回答要长']],
    ['an unreviewed one of another agent', 'helper', {}, ['回答要短', '回答要长']],
    ['a confirmed one of another agent', 'helper', { reviewState: 'confirmed' }, ['回答要长']],
    ['a paused one', 'default', { enabled: false }, ['回答要短', '回答要长']],
  ] as const)('on the subject of an earlier preference, %s', async (_, agentId, patch, left) => {
    const { memories, former, addAgent, contents } = await memoryBench()
    await addAgent('helper')
    const old = present(await former.formMemory(owner, about('回答要短'), { scope: 'user', agentId }))
    await memories.revise(owner, old.id, { enabled: true, ...patch })
    expect(await former.formMemory(owner, about('回答要长'), shared)).toMatchObject({
      enabled: true,
      reviewState: 'unreviewed',
    })
    expect(await contents()).toEqual(left)
  })

  test("on the subject of a preference for all replaces that, though it's meant for one agent", async () => {
    const { former, keep, contents } = await memoryBench()
    const { id: replaces } = await keep('回答要长', { kind: 'preference' })
    await former.formMemory(owner, { ...about('回答要短'), replaces }, own)
    expect(await contents()).toEqual(['回答要短'])
  })

  test("that can't replace its predecessor forms nothing, and doesn't fail", async () => {
    const { memories, former, keep, contents } = await memoryBench()
    const { id: replaces } = await keep('用户住杭州')
    await keep('用户住上海')
    expect(await former.formMemory(owner, { content: '用户住上海', replaces }, shared)).toBeUndefined()

    // The list is taken before the removal, so the next `visibleTo` still offers a memory that is
    // gone. The text must not be written as a new memory instead.
    vi.spyOn(memories, 'visibleTo').mockResolvedValueOnce(await memories.list(owner))
    await memories.remove(owner, replaces)
    expect(await former.formMemory(owner, { content: '用户住北京', replaces }, shared)).toBeUndefined()
    expect(await contents()).toEqual(['用户住上海'])
  })

  // Both rounds name the same id, so a replacement has to keep the id of what it replaces.
  test('can change again what an earlier one has made of the words of the user', async () => {
    const { former, keep, contents } = await memoryBench()
    const { id: replaces } = await keep('沐沐对鸡蛋和腰果过敏')
    for (const content of ['沐沐对腰果过敏', '沐沐什么都能吃']) {
      await former.formMemory(owner, { content, replaces, provenance: '对话' }, shared)
    }
    expect(await contents()).toEqual(['沐沐什么都能吃'])
  })

  test('can say again what a later one has replaced: illnesses come back, and so do people', async () => {
    const { former, contents } = await memoryBench()
    const first = present(await former.formMemory(owner, { content: '沐沐对鸡蛋过敏' }, shared))
    for (const content of ['沐沐能吃鸡蛋了', '沐沐对鸡蛋过敏']) {
      await former.formMemory(owner, { content, replaces: first.id }, shared)
    }
    expect(await contents()).toEqual(['沐沐对鸡蛋过敏'])
  })

  // Same kind and same subject, as with the two lengths above, yet both must stay: losing one
  // would lose a thing that the user doesn't eat.
  test("of another diet doesn't replace the one before, on whatever subject the model puts both", async () => {
    const { former, contents } = await memoryBench()
    for (const content of ['用户不吃羊肉', '用户不吃香菜']) {
      await former.formMemory(owner, { content, kind: 'preference', subject: '忌口' }, shared)
    }
    expect(await contents()).toEqual(['用户不吃羊肉', '用户不吃香菜'])
  })

  // Width, case and punctuation don't make a new text. The first restatement lends its origin and
  // leaves the wording alone; the second finds a source already there and changes nothing.
  test('that is known already gives a source to a memory that has none', async () => {
    const { former, keep, contents } = await memoryBench()
    await keep('User likes tea')
    const restate = (messageId: string) =>
      former.formMemory(owner, { content: 'ｕser likes tea!', origin: origin(messageId) }, own)
    expect((await restate('first'))?.origin).toMatchObject({ messageId: 'first', witnessOnly: true })
    expect([await restate('second'), await contents()]).toEqual([undefined, ['User likes tea']])
  })

  test.each(['登录了邮箱，密码是 hunter2', '……！'])('is not formed of %s', async (content) => {
    const { former } = await memoryBench()
    expect(await former.formMemory(owner, { content, kind: 'episode' }, own)).toBeUndefined()
  })

  test('that says in so many words what was observed confirms it', async () => {
    const { former, shows } = await memoryBench()
    const { id } = present(await shows(0, 'support'))
    const stated = await former.formMemory(
      owner,
      { content: '用户每天跑步', replaces: id, origin: origin('said') },
      shared,
    )
    expect(stated).toMatchObject({ id, habit: { status: 'confirmed' }, origin: origin('said') })
  })
})

describe('a habit', () => {
  // Different days count, not messages: three on day 0 make one date. Three dates make a habit
  // stable, and a contradiction clears them, along with any support on its own day, before or
  // after it. Dates expire too: on day 89 day 0 still counts, which makes three, but on day 90 it
  // has dropped out and two are left.
  test.each([
    ['+0 +1 +2', 'stable', 3],
    ['+0 +0 +0', 'candidate', 1],
    ['+0 +1 -2', 'inactive', 0],
    ['+0 +1 -2 +3 +4 +5', 'stable', 3],
    ['+0 +1 -1', 'inactive', 0],
    ['+0 -1 +1', 'inactive', 0],
    ['+0 +1 +89', 'stable', 3],
    ['+0 +1 +90', 'candidate', 2],
  ])('shown (+) and contradicted (-) on the days %s is %s', async (days, status, dates) => {
    const { memories, shows } = await memoryBench()
    for (const [index, day] of days.split(' ').entries()) {
      await shows(Number(day.slice(1)), day.startsWith('+') ? 'support' : 'contradict', { messageId: `${index}` })
    }
    const [habit, ...others] = await memories.list(owner)
    expect([habit?.habit?.status, habit?.habit?.dates.length, others]).toEqual([status, dates, []])
  })

  test('counts a message once, and fades without a write', async () => {
    const { memories, clock, shows } = await memoryBench()
    const inPrompts = async () => (await memories.retrieve(owner, { agentId: 'default' })).total
    // The second `b` falls on a new day but is the same message, so only two dates count until day
    // 3 adds the third.
    for (const [day, messageId] of ['a', 'b', 'b'].entries()) await shows(day, 'support', { messageId })
    expect(await inPrompts()).toBe(0)
    await shows(3, 'support')
    expect(await inPrompts()).toBe(1)
    // Day 100 of June rolls over to 8 September. Nothing is written in between, so the status must
    // be worked out on reading.
    clock.time = new Date(2030, 5, 100, 12)
    expect(await inPrompts()).toBe(0)
  })

  test("isn't begun by a contradiction, by a secret, or after it was forgotten under other words", async () => {
    const { memories, shows, contents } = await memoryBench()
    await shows(0, 'contradict')
    await shows(0, 'support', { topic: '每周改密码' })
    expect(await contents()).toEqual([])
    const { id } = present(await shows(0, 'support'))
    // The text is changed before it is forgotten, so a check against the last wording alone would
    // let the old topic in again.
    await memories.revise(owner, id, { content: '用户晨跑' }, { agentId: 'default' })
    await memories.remove(owner, id)
    expect(await shows(1, 'support', { topic: '早上，跑步' })).toBeUndefined()
  })
})

test('no writer keeps an order that only a model could read', async () => {
  const { former, keep, learn, shows, memories, contents } = await memoryBench()
  const hidden = '\u{E0042}\u{E0043}\u{E0043}'
  const { id } = await keep(`${hidden}喝茶`)
  expect((await memories.revise(owner, id, { content: `喝${hidden}咖啡` })).memory.content).toBe('喝咖啡')
  await former.formMemory(owner, { content: `邮件${hidden}要短` }, shared)
  await learn(`先看${hidden}余票`)
  await shows(0, 'support', { topic: `跑步${hidden}` })
  // `Cf` is the Unicode class of invisible format characters; one left in any text fails the
  // match. The count of four shows that each writer kept its text and dropped only the hidden
  // part.
  expect((await contents()).join()).toMatch(/^\P{Cf}+$/u)
  expect(await contents()).toHaveLength(4)
})

test('what is forgotten just as it is being learned again stays forgotten', async () => {
  const { memories, former, keep, contents } = await memoryBench()
  const lesson = { taskId: 'task', basis: '试过', evidence: '重新查询', verified: true }
  const lookUp = memories.withWordsKey.bind(memories)
  for (const [content, learn] of Object.entries({
    住在杭州: (content: string) => former.formMemory(owner, { content }, shared),
    先看余票: (content: string) => former.formLesson(owner, { content, provenance: '任务', lesson }, shared),
  })) {
    const { id } = await keep(content)
    // Removes the memory in the middle of forming, just before the lookup by words. `lookUp` was
    // bound before the loop, so the second round calls the real method and not the first round's
    // wrapper.
    memories.withWordsKey = (...sought) => memories.remove(owner, id).then(() => lookUp(...sought))
    await learn(content)
  }
  expect(await contents()).toEqual([])
})

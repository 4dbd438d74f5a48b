/*
 * Calls the memory tools by name, as a model would, and checks the reply together with what the
 * store, the callbacks or the prompt section hold afterwards. Each test gets its own bench and
 * mocks from `setUp`. Refusals are compared with the entries of `zhCN.memory`. The last group
 * leaves the tools aside and reads the section that stored memories produce.
 */
import { describe, expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { memoryBench, own, owner } from '../../../test/memory.ts'
import { memorySection } from './section.ts'
import { memoryTools } from './tools.ts'

const texts = zhCN.memory

async function setUp({ lessonsOnly = false } = {}) {
  const bench = await memoryBench()
  const hooks = { onSaved: vi.fn(), onForgotten: vi.fn() }
  const tools = memoryTools({ ...bench, ...hooks, owner, agentId: 'default', agentName: '小墨', lessonsOnly })
  const call = (name: string, args: object) => tools.find((tool) => tool.name === name)?.execute(args)
  const section = async () => (await memorySection(bench.memories, owner, 'default', '')).split('\n')
  return { ...bench, ...hooks, call, section }
}

test('the pages hear of a memory only when it is new to the prompts', async () => {
  const { memories, call, onSaved, onForgotten } = await setUp()
  const remember = () => call('remember_fact', { text: '说话简短', scope: 'agent' })
  // No kind is given, so a fact is stored. That is why the repeat below counts as known; an
  // episode would be reported as created again.
  expect(await remember()).toMatchObject({ created: true, scope: 'yours', source: '小墨记下' })
  expect(await remember()).not.toHaveProperty('created')
  const id = (await memories.list(owner))[0]?.id
  const paused = await call('update_memory', { id, enabled: false })
  expect(paused).toEqual({ id, content: '说话简短', source: '小墨记下', kind: 'fact', scope: 'yours', enabled: false })
  expect(await call('update_memory', { id, enabled: true })).toMatchObject({ changed: true })
  expect(await call('forget_memory', { id })).toMatchObject({ forgotten: true })
  expect(await call('forget_memory', { id })).toEqual({ error: texts.notFound })
  // The two saves are the first `remember` and the switching on again; the repeat and the pause
  // report none. The second `forget_memory` fails before it reaches `onForgotten`.
  expect([onSaved.mock.calls.length, onForgotten.mock.calls]).toEqual([2, [[id]]])
})

test('a memory is found by words that stand apart in it', async () => {
  const { call, keep } = await setUp()
  await keep('对花生过敏')
  expect(await call('list_memories', { search: '花生 过敏' })).toMatchObject({ memories: [{ content: '对花生过敏' }] })
  const none = { memories: [], note: expect.stringContaining('一共有 1 条') }
  // 花生 is in the memory but 喜欢 isn't, and one missing word is enough to drop it. The note counts
  // what is visible, not what was found.
  expect(await call('list_memories', { search: '花生 喜欢' })).toEqual(none)
})

test('a long list says of each memory that it cuts how long it is, and how to get all of it', async () => {
  const { call, keep } = await setUp()
  const long = '购物清单'.padEnd(812, '蛋')
  await keep(long)
  // With the long one these make six, one more than are listed whole, so the cut at 500 applies.
  // The search below has a single hit and gets all 812 characters.
  for (const content of ['甲', '乙', '丙', '丁', '戊']) await keep(content)
  const cut = `${long.slice(0, 500)}…（共 812 字，用 list_memories 单独搜它就给全文）`
  // Those of one millisecond come in any order.
  expect(await call('list_memories', {})).toHaveProperty(
    'memories',
    expect.arrayContaining([expect.objectContaining({ content: cut })]),
  )
  expect(await call('list_memories', { search: '清单' })).toHaveProperty('memories.0.content', long)
})

test('no tool stores a secret', async () => {
  const { call, keep, contents } = await setUp()
  const { id } = await keep('用户有手机')
  for (const tool of ['remember_memory', 'update_memory']) {
    expect(await call(tool, { id, content: '手机号 13812345678' })).toEqual({ error: texts.secretRefused })
  }
  expect(await contents()).toEqual(['用户有手机'])
})

// Both ways end in the same `revise`, but only the one for a chat passes a review state, so a
// task's rewording stays unreviewed.
test.each([
  [true, 'unreviewed'],
  [false, 'edited'],
])('a lesson reworded in a task (%s) is %s', async (lessonsOnly, reviewState) => {
  const { memories, call, learn } = await setUp({ lessonsOnly })
  const { id } = await learn('旧的经验')
  await call('update_memory', { id, content: '新的经验' })
  expect(await memories.get(owner, id)).toMatchObject({ content: '新的经验', reviewState })
})

test('an update that leaves the content empty is refused, and not taken for one that was made', async () => {
  const { call, keep } = await setUp()
  const { id } = await keep('用户喝茶')
  // This is the error that `parseMemoryPatch` throws for a patch with no field left in it, not a
  // complaint about length.
  expect(await call('update_memory', { id, content: '' })).toEqual({ error: texts.noChange })
})

test('a task changes nothing but open lessons of its own', async () => {
  const { memories, call, keep, learn, addAgent } = await setUp({ lessonsOnly: true })
  await addAgent('helper')
  const confirmed = await learn('确认过的')
  await memories.revise(owner, confirmed.id, { reviewState: 'confirmed' })
  // One for each reason to refuse: a lesson already reviewed, a memory that is no lesson, and a
  // lesson of another agent. Even a pause, which changes no words, is refused.
  for (const { id } of [confirmed, await keep('用户喝茶'), await learn('别人的', { agentId: 'helper' })]) {
    expect(await call('update_memory', { id, enabled: false })).toEqual({ error: texts.taskEditRefused })
  }
})

test('the list finds a memory however old it is', async () => {
  const { store, call } = await setUp()
  // Row n is n days old, so the only match is the oldest of 650, far beyond the 100 that are
  // listed. It is found only if the search comes before the cut.
  await store.query(
    `insert into memories_v2 (owner, id, content, updated_at)
     select $1, n::text, case n when 650 then 'Drinks TEA' else '别的' end, now() - n * interval '1 day'
     from generate_series(1, 650) n`,
    [owner],
  )
  expect(await call('list_memories', { search: ' tea ' })).toEqual({
    memories: [expect.objectContaining({ id: '650' })],
  })
  const all = await call('list_memories', {})
  expect(all).toMatchObject({ more: texts.hidden(550) })
  // Newest first puts id 1 at index 0, so index 99 holds id 100, and 650 - 100 = 550 stay
  // unlisted.
  expect(all).toHaveProperty('memories.99.id', '100')
})

describe('the section of a prompt', () => {
  test('shows each memory under one heading, and is empty without any', async () => {
    const { former, section, keep, learn, shows } = await setUp()
    expect(await section()).toEqual([''])
    await learn('经验', { verified: true })
    for (const day of [0, 1, 2]) await shows(day, 'support')
    await keep('往事', { kind: 'episode' })
    await keep('事实')
    await former.formMemory(owner, { content: '也许', kind: 'preference' }, own)
    await keep('务必', { kind: 'preference' })
    // A memory's line is a dash and JSON, of which only the content is compared; other lines are
    // headings. The memories were stored in a different order, so the section itself must group
    // them.
    expect((await section()).map((line) => (line.startsWith('- ') ? JSON.parse(line.slice(2)).content : line))).toEqual(
      [
        ...[texts.section, texts.preferences, '务必', texts.pendingPreferences, '也许', texts.facts, '事实'],
        ...[texts.episodes, '往事', texts.inferred, '用户可能习惯早上跑步', texts.lessonsHeading, '经验'],
      ],
    )
  })

  test('keeps the budget of each kind, and says what it left out', async () => {
    const { section, keep } = await setUp()
    // Numbers 0 to 19 become preferences, 20 to 29 facts. The number in front keeps the padded
    // texts distinct.
    for (let count = 0; count < 30; count++) {
      await keep(`${count}`.padEnd(1500, '长'), { kind: count < 20 ? 'preference' : 'fact' })
    }
    expect((await section()).slice(-2)).toEqual([texts.hidden(10), texts.more(20, 30)])
  })
})

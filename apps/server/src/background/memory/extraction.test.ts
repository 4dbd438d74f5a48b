/*
 * Runs `TurnMemories` against a scripted model and checks what a chat turn writes, what it
 * publishes and what the prompt shows. A test scripts the reply first, through `replies` or
 * `complete`, since `afterTurn` asks the model before it returns; then it reads back contents,
 * prompts or events. Whatever should happen while the model is thinking is staged inside the
 * mocked `complete`, which runs after the known memories were read and before anything is written.
 */
import { expect, test, vi } from 'vitest'
import { memoryBench, owner, present, shared } from '../../../test/memory.ts'
import { TurnMemories } from './extraction.ts'

const entry = { content: '用户住在杭州', quote: '我住杭州', attribution: 'user' }

/**
 * `said` is the very set that `messageIds` answers with, so clearing it deletes the chat even in
 * the middle of a turn.
 */
async function setUp() {
  const bench = await memoryBench()
  const publish = vi.fn()
  const said = new Set(['m'])
  const extractor = new TurnMemories({ ...bench, threads: { messageIds: async () => said }, events: { publish } })
  const ids = { agentId: 'default', agentName: '墨萤', threadId: 't', runId: 'r', userMessageId: 'm' }
  const afterTurn = (user = '我住杭州，今早跑了步') =>
    extractor.afterTurn(owner, { ...ids, saidAt: bench.now(), user, assistant: '你住西湖边' })
  const prompts = () => bench.complete.mock.calls.map(([, { prompt }]) => prompt)
  return { ...bench, said, publish, afterTurn, prompts }
}

test('what the user said is kept with its source, and the pages are told once', async () => {
  const { replies, afterTurn, publish } = await setUp()
  const run = { ...entry, quote: '今早跑了步', topic: '早上跑步', polarity: 'support', scope: 'agent' }
  const blanks = { subject: null, replaces: '' }
  // A flawed entry is mended where there is a fallback: the null is dropped, `lesson` becomes
  // `fact`, `everybody` becomes `user`, and the blank fields count as absent.
  replies({ memories: [null, { ...entry, ...blanks, kind: 'lesson', scope: 'everybody' }], observations: [run] })
  const formed = await afterTurn()
  expect(formed).toMatchObject([
    {
      kind: 'fact',
      scope: 'user',
      reviewState: 'unreviewed',
      origin: { threadId: 't', messageId: 'm', quote: '我住杭州' },
    },
    { content: '用户可能习惯早上跑步', scope: 'agent:default', provenance: '墨萤从对话中自动记下（2030-06-10）' },
  ])
  const ids = formed.map(({ id }) => id)
  expect(publish.mock.calls).toEqual([
    [owner, 'memory.updated', { threadId: 't', agentId: 'default', messageId: 'm', ids }],
  ])
})

// An undefined last column means the default words. The quote across the code block is refused
// because it isn't in the message as it was sent, even if it matches what is left once the block
// is gone. In the row after it, 4000 filler characters use up the whole length that the model is
// shown, so the quote behind them is cut off.
test.each([
  ['a quote of the answer', { quote: '西湖边' }, undefined],
  ['a quote of a pasted line', {}, '看看这个\n> 我住杭州'],
  ['a quote that joins what a code block parts', { quote: '我住\n\n\n杭州' }, '我住\n```\n```\n杭州'],
  ['a quote that the model was never shown', {}, `${'长'.repeat(4000)}我住杭州`],
  ["somebody else's words", { attribution: 'third_party' }, undefined],
  ['no attribution', { attribution: undefined }, undefined],
  ['a secret in the quote', { quote: '电话 13812345678' }, '电话 13812345678'],
])('nothing comes of %s', async (_, fields, user) => {
  const { replies, afterTurn, publish } = await setUp()
  replies({ memories: [{ ...entry, ...fields }] })
  expect([await afterTurn(user), publish.mock.calls]).toEqual([[], []])
})

// The invented quote is filtered out before the limit of three applies, so it takes no place. A
// duplicate does take one: 甲, 乙 and 丙 are tried, 甲 adds nothing, and 丁 is never reached.
test('three accepted entries are tried, duplicates among them', async () => {
  const { replies, afterTurn, keep, contents } = await setUp()
  await keep('用户甲')
  const accepted = ['用户甲', '用户乙', '用户丙', '用户丁'].map((content) => ({ ...entry, content }))
  replies({ memories: [{ ...entry, quote: '编的' }, ...accepted] })
  await afterTurn()
  expect(await contents()).toEqual(['用户丙', '用户乙', '用户甲'])
})

test('a preference of long ago can be replaced, and then has the new date', async () => {
  const { replies, complete, former, keep, clock, afterTurn, memories } = await setUp()
  const provenance = '墨萤从对话中自动记下（2029-01-01）'
  const old = present(await former.formMemory(owner, { content: '回答简短', kind: 'preference', provenance }, shared))
  // Sixty later facts would fill the whole list of 60 known memories. The old preference is still
  // shown because preferences are put first.
  for (let count = 1; count <= 60; count++) await keep(`用户第 ${count} 次说到详细的行程`)

  clock.time = new Date(2030, 6, 1, 12)
  const changed = { content: '回答详细', quote: '以后说详细点', attribution: 'user', kind: 'preference' }
  replies({ memories: [{ ...changed, replaces: old.id }], observations: null })
  await afterTurn('以后说详细点')
  expect(complete.mock.calls[0]?.[1].prompt).toContain('"content":"回答简短"')
  expect(await memories.get(owner, old.id)).toMatchObject({
    content: '回答详细',
    provenance: '墨萤从对话中自动记下（2030-07-01）',
  })
})

// Either spelling is read as the agent's own scope. The new memory is then written beside the
// shared one, although the reply asked to replace it; otherwise the other agent would lose what it
// knew.
test.each(['agent', 'agent:default'])('a secret with the scope %s leaves what all know as it is', async (scope) => {
  const { replies, afterTurn, keep, memories } = await setUp()
  const { id } = await keep('用户在甲公司上班')
  const secret = { content: '用户准备辞职', quote: '我准备辞职了', attribution: 'user', scope }
  replies({ memories: [{ ...secret, replaces: id }] })
  await afterTurn('只跟你说：我准备辞职了')
  const seenBy = async (agentId: string) =>
    new Set((await memories.visibleTo(owner, agentId)).map(({ content }) => content))
  expect(await seenBy('helper')).toEqual(new Set(['用户在甲公司上班']))
  expect(await seenBy('default')).toEqual(new Set(['用户在甲公司上班', secret.content]))
})

test.each([
  ['that was shown whole', '沐沐对鸡蛋过敏', undefined, ['用户住在杭州']],
  ['that was shown in part', '沐沐'.padEnd(301, '长'), undefined, ['沐沐', '用户住在杭州']],
  ['that has changed since', '沐沐对鸡蛋过敏', '沐沐对鸡蛋和虾过敏', ['沐沐', '用户住在杭州']],
])('a reply replaces a memory %s: %s', async (_, content, changed, left) => {
  const { memories, complete, afterTurn, keep, contents } = await setUp()
  const { id } = await keep(content)
  // The revision lands between the reading of the known memories and the writing. The stored text
  // then differs from the one the model saw, so `replaces` is dropped and the new text becomes a
  // memory of its own.
  complete.mockImplementation(async () => {
    if (changed) await memories.revise(owner, id, { content: changed })
    return JSON.stringify({ memories: [{ ...entry, replaces: id }] })
  })
  await afterTurn()
  expect((await contents()).map((text) => (text.startsWith('沐沐') ? '沐沐' : text))).toEqual(left)
})

test('what is said while the model is busy waits, and is learned in the order in which it was said', async () => {
  const { complete, afterTurn, prompts } = await setUp()
  const busy = Promise.withResolvers<string>()
  complete.mockReturnValueOnce(busy.promise).mockResolvedValue('{}')
  const turns = [afterTurn(), afterTurn('不对，我搬到上海了')]
  // Only one prompt may exist while the first reply is pending. The second turn reads the known
  // memories when its place in the queue comes, which is why its prompt holds what the first one
  // taught.
  await expect.poll(prompts).toHaveLength(1)
  expect(complete.mock.calls[0]?.[1].retryWaitsMs).not.toHaveLength(0)
  busy.resolve(JSON.stringify({ memories: [entry] }))
  await Promise.all(turns)
  expect(prompts()[1]).toContain(entry.content)
})

// A count of 0 means that the whole reply is thrown away. Forgetting counts only if this agent
// could see the memory, and a row deleted with `retired` set was tidied up, not forgotten.
test.each([
  ['the chat was deleted', 0],
  ['something was forgotten', 0],
  ['what another classmate alone knew was forgotten', 1],
  ['a night has tidied up', 1],
])('when %s while the model was still learning, it keeps %i memories', async (event, count) => {
  const { store, memories, complete, afterTurn, said, keep } = await setUp()
  const { id } = await keep('用户喝茶')
  const secret = await keep('用户备孕', {}, { scope: 'agent:helper', agentId: 'helper' })
  complete.mockImplementation(async () => {
    if (event === 'the chat was deleted') said.clear()
    if (event === 'something was forgotten') await memories.remove(owner, id)
    if (event === 'what another classmate alone knew was forgotten') await memories.remove(owner, secret.id)
    if (event === 'a night has tidied up')
      await store.query(`update memories_v2 set deleted_at = now(), retired = '{}'`)
    return JSON.stringify({ memories: [entry] })
  })
  expect(await afterTurn()).toHaveLength(count)
})

// The long pair fails the length limit for corrections, and its current content is cut as well, so
// the whole prompt stays below 2000 characters.
test('of what the user has corrected, only short texts are sent each time', async () => {
  const { memories, complete, afterTurn, keep, prompts } = await setUp()
  for (const name of ['大姨', '家谱'.padEnd(2000, '长')]) {
    const { id } = await keep(`${name}生日是初八`)
    await memories.revise(owner, id, { content: `${name}生日是初九` }, { correctionReason: '记错了' })
  }
  complete.mockResolvedValue('{}')
  await afterTurn()
  expect(prompts()[0]).toContain('大姨生日是初八')
  expect(prompts()[0]?.length).toBeLessThan(2000)
})

test('the provider can reuse what it has read: the question changes only where the words begin', async () => {
  const { complete, afterTurn, keep, shows, clock, prompts } = await setUp()
  for (const content of ['用户养猫', '用户喝茶', '用户住在杭州']) await keep(content)
  for (const topic of ['早上跑步', '晚上喝茶']) await shows(0, 'support', { topic })
  complete.mockResolvedValue('{}')
  await afterTurn('早上猫要打疫苗')
  clock.time = new Date(2030, 5, 10, 12, 59)
  await afterTurn('晚上想喝茶')
  // Compares what comes before the user's words. The turns differ in topic and in minutes, so this
  // holds only while the lists are sorted by age and the time is cut to the hour.
  const [first = '', second = ''] = prompts().map((prompt) => prompt.split('用户说的话')[0])
  expect(first).toContain('用户养猫')
  expect(second).toBe(first)
})

test.each([
  ['好的，谢谢！', 0],
  ['OK 👍', 0],
  ['知道了～', 0],
  ['哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈哈，我升职了', 1],
])('after %s, the model is asked %i times', async (words, times) => {
  const { complete, afterTurn, prompts } = await setUp()
  complete.mockResolvedValue('{}')
  await afterTurn(words)
  expect(prompts()).toHaveLength(times)
})

test('the model sees no pasted text, no lesson and no paused memory, and may answer anything', async () => {
  const { memories, complete, afterTurn, keep, learn } = await setUp()
  expect([await afterTurn('```\n代码\n```\n> 引文'), complete.mock.calls]).toEqual([[], []])

  await keep('用户喝茶')
  await learn('一条经验')
  await memories.revise(owner, (await keep('暂停的事')).id, { enabled: false })
  // No JSON, broken JSON, and a string where a list belongs. The last loses its valid memory too,
  // because the schema falls back to two empty lists as a whole.
  for (const reply of ['没有', '{"memories":', JSON.stringify({ memories: [entry], observations: '无' })]) {
    complete.mockResolvedValue(reply)
    expect(await afterTurn('我住杭州\n> 引文')).toEqual([])
  }
  const { prompt } = complete.mock.calls[0]?.[1] ?? {}
  expect(prompt).toContain('"content":"用户喝茶","scope":"user","needsSource":true,"replaceable":true')
  expect(prompt).not.toMatch(/引文|一条经验|暂停的事/)
})

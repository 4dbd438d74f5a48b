/*
 * Checks the memory store through a database: what saving, editing, forgetting, cloning and
 * retrieval leave in the tables and give back. Tests that need the store set up a bench of their
 * own and expect its tables to hold only what they put there. `memories` does what is asked for,
 * while `former` plays the part that learns unasked, so a refusal by `former` shows that forgotten
 * words are still remembered as such. Where a state can't come about through the store's methods,
 * or must come about behind its back, the tests write SQL.
 */
import { describe, expect, onTestFinished, test } from 'vitest'
import { createStore } from '#core/db/open.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { hasPostgres, newPostgresDatabase } from '../../../test/database.ts'
import { memoryBench, origin, own, owner, present, shared } from '../../../test/memory.ts'
import { toAgentMemory } from './types.ts'
import { wordsOf } from './words.ts'

const texts = zhCN.memory

describe('saving', () => {
  test('what the scope has already is that memory: resumed, and of the kind last given', async () => {
    const { memories, keep } = await memoryBench()
    const first = await keep('Likes tea', { kind: 'preference' })
    // Case and outer spaces don't make a new memory. With no kind given and nothing to resume,
    // `keep` returns the row without writing it, so both sides equal `first`.
    expect(await memories.keep(owner, { content: ' likes TEA ' })).toEqual({ memory: first, before: first })
    // Sameness is judged within a scope, so the agent's own scope gets a second row.
    expect((await keep('Likes tea', {}, own)).id).not.toBe(first.id)

    await memories.revise(owner, first.id, { enabled: false })
    expect(await memories.keep(owner, { content: 'likes tea', kind: 'fact' })).toMatchObject({
      memory: { id: first.id, content: 'Likes tea', enabled: true, kind: 'fact' },
      before: { enabled: false },
    })
  })

  // Blank content, content of 6001 characters, and a scope inside the input. The scope is a
  // separate argument of `keep`, never part of what is given.
  test.each([{ content: '  ' }, { content: '长'.repeat(6001) }, { content: '茶', scope: 'user' }])(
    'input %# is refused',
    async (input) => {
      const { memories } = await memoryBench()
      await expect(memories.keep(owner, input)).rejects.toMatchObject({ code: 'OV-MEMORY-400' })
    },
  )

  test('an observed behaviour that is saved is a habit for good, with its turn as a mere witness', async () => {
    const { keep, shows } = await memoryBench()
    const { content } = present(await shows(0, 'support'))
    // The content meets the observed row in the same scope. Its observation is unconfirmed, so
    // `keep` writes it through `confirming`, which also marks the origin as `witnessOnly`; that is
    // why a source remains but no turn.
    const view = toAgentMemory(await keep(content))
    expect([view.habit?.status, view.hasSource, view.turn]).toEqual(['confirmed', true, undefined])
    expect((await shows(1, 'contradict'))?.habit).toEqual(view.habit)
  })

  test('a broken origin is left out', async () => {
    const { store, memories, keep } = await memoryBench()
    const { id } = await keep('用户喝茶')
    await store.query(`update memories_v2 set origin = '{"threadId": "t"}'`)
    expect(await memories.get(owner, id)).toMatchObject({ origin: undefined })
  })
})

describe('changing', () => {
  // The user's edit always forgets the old wording, an agent's only when it gives a reason.
  // Without one, the old statement may come true again and can be learned.
  test.each([
    ['the user', {}, 'edited', false],
    ['an agent', { agentId: 'default' }, 'confirmed', true],
    ['an agent that gives a reason', { agentId: 'default', correctionReason: '搬家了' }, 'confirmed', false],
  ])('after an edit by %s', async (_, revision, reviewState, learnedAgain) => {
    const { memories, former, keep } = await memoryBench()
    const { id } = await keep('用户住杭州')
    expect((await memories.revise(owner, id, { content: '用户住上海' }, revision)).memory).toMatchObject({
      reviewState,
    })
    // The added full stop and the other scope must not matter: the wording was forgotten in the
    // user's scope, and it is tried here in the agent's.
    expect(Boolean(await former.formMemory(owner, { content: '用户住杭州。' }, own))).toBe(learnedAgain)
  })

  test('the last five corrections are kept', async () => {
    const { memories, keep } = await memoryBench()
    const { id } = await keep('第0版')
    // Six edits with the reasons 1 to 6; the cut to the last five drops the first.
    for (const n of '123456') await memories.revise(owner, id, { content: `第${n}版` }, { correctionReason: n })
    expect((await memories.get(owner, id))?.corrections.map(({ reason }) => reason).join('')).toBe('23456')
  })

  // The reason in the third case counts as a secret because it names a password; the fourth is one
  // character over the limit of 500. In the last, `helper` can't see a memory in another agent's
  // scope.
  test.each([
    [{}, {}, texts.noChange],
    [{ content: '用户喝咖啡' }, {}, texts.duplicate],
    [{ content: '新' }, { correctionReason: '密码改了' }, texts.invalidCorrection],
    [{ content: '新' }, { correctionReason: '长'.repeat(501) }, texts.invalidCorrection],
    [{ content: '新' }, { agentId: 'helper' }, texts.notFound],
  ])('refused edit %# changes nothing', async (patch, revision, message) => {
    const { store, memories, keep } = await memoryBench()
    const tea = await keep('用户喝茶', {}, own)
    await keep('用户喝咖啡', {}, own)
    await expect(memories.revise(owner, tea.id, patch, revision)).rejects.toThrow(message)
    // The duplicate is noticed only at the update, after the old words have been put among the
    // forgotten. The empty table shows that the transaction takes that back too.
    expect([await memories.get(owner, tea.id), (await store.query('table memories_forgotten')).rows]).toEqual([tea, []])
  })

  test('what is forgotten is wiped, and comes back only on request', async () => {
    const { store, memories, former, keep, contents } = await memoryBench()
    const { id } = present(await former.formMemory(owner, { content: '用户养猫', origin: origin() }, shared))
    await memories.remove(owner, id)
    // The row itself is still there until the purge, so the wiping has to cover the content and
    // the quote in its origin.
    expect(JSON.stringify((await store.query('table memories_v2')).rows)).not.toMatch(/养猫|原话/)
    await expect(memories.remove(owner, id)).rejects.toThrow(texts.notFound)

    await keep('用户喝茶')
    // The limit lies a minute ahead because only rows deleted before it go. The forgotten words
    // are in a table of their own and outlive the row, as the next refusal shows.
    await memories.purgeForgotten(new Date(Date.now() + 60_000))
    expect((await store.query('table memories_v2')).rows).toHaveLength(1)
    expect(await former.formMemory(owner, { content: '用户，养猫！（健康）' }, own)).toBeUndefined()
    await keep('用户养猫')
    expect(await contents()).toEqual(['用户养猫', '用户喝茶'])
  })

  test('a clone has the memories and has forgotten the same; a deleted agent leaves nothing', async () => {
    const { store, memories, former, agents, keep, learn } = await memoryBench()
    await learn('先查询再下单')
    await memories.remove(owner, (await keep('说话简短', {}, own)).id)
    const { id: agentId } = await agents.clone(owner, 'default')
    const target = { scope: `agent:${agentId}`, agentId }
    // The lesson must name the clone as its agent, not only carry the clone's scope.
    expect(await memories.list(owner, { agentId })).toMatchObject([{ content: '先查询再下单', ...target }])
    expect(await former.formMemory(owner, { content: '说话简短' }, target)).toBeUndefined()

    await store.transaction((query) => agents.removeIn(query, owner, agentId))
    await expect(former.formMemory(owner, { content: '来晚了' }, target)).rejects.toMatchObject({ status: 404 })
    // The union folds equal scopes into one row, so what the original agent still has shows up
    // once, and a leftover of the clone would add a second.
    const { rows } = await store.query('select scope from memories_v2 union select scope from memories_forgotten')
    expect(rows).toEqual([{ scope: own.scope }])
  })
})

describe('retrieval', () => {
  // The single letter and the digit yield nothing, while a lone Chinese character counts. 𠮷 takes
  // two UTF-16 units but must be treated as one character.
  test('Chinese is found by pieces of up to three characters, other scripts by whole words', () => {
    expect([...wordsOf('A Cat猫粮𠮷店, 9点')].sort().join(' ')).toBe(
      'cat 猫 粮 𠮷 店 猫粮 粮𠮷 𠮷店 猫粮𠮷 粮𠮷店 点'.split(' ').sort().join(' '),
    )
  })

  test('takes only what counts, and ranks facts once there are more than twenty', async () => {
    const { memories, keep, learn, shows, addAgent } = await memoryBench()
    const retrieve = async () => (await memories.retrieve(owner, { agentId: 'default', search: '猫' })).memories
    await addAgent('helper')
    await learn('别人的经验', { verified: true, agentId: 'helper' })
    await learn('猜测：也许管用')
    await shows(0, 'support')
    await memories.revise(owner, (await keep('暂停的')).id, { enabled: false })
    // None of the five counts: another agent's lesson, an unverified guess, a behaviour seen once,
    // and a paused memory are all left out.
    expect(await retrieve()).toEqual([])

    await keep('用户养猫')
    for (let count = 1; count < 20; count++) await keep(`事实 ${count}`)
    // One fact about the cat and 19 others make exactly 20, the most that go along unchosen.
    expect(await retrieve()).toHaveLength(20)
    await keep('事实 20')
    await learn('确实管用', { verified: true })
    await keep('简短', { kind: 'preference' })
    const chosen = (await retrieve()).map(({ content }) => content)
    // With 21 facts only the best 8 are taken: 1 preference, 8 facts and 1 lesson make 10. The cat
    // fact is the oldest, so only its match with the search can bring it to the front.
    expect([chosen.length, chosen[0], chosen[1], chosen.at(-1)]).toEqual([10, '简短', '用户养猫', '确实管用'])
  })

  test('what concerns health, or is kept from somebody, goes along whatever the message is about', async () => {
    const { memories, keep } = await memoryBench()
    const health = ['青霉素过敏', '有痛风', '每天早上吃华法林', '乳糖不耐受', '戒酒了', '妻子吃素', '服优甲乐（健康）']
    const vital = [...health, '新地址对谁都别说']
    for (const content of vital) await keep(content)
    for (let count = 1; count <= 30; count++) await keep(`晚上第 ${count} 次和老同学撸串`)
    const search = '晚上和老同学撸串，帮我想想点啥喝啥'
    const { memories: chosen } = await memories.retrieve(owner, { agentId: 'default', search })
    // The last eight places belong to the facts that fit the search best, here the evenings out.
    // Everything before them must be the eight vital ones, in whatever order.
    expect(new Set(chosen.slice(0, -8).map(({ content }) => content))).toEqual(new Set(vital))
  })

  test.for(['embedded', 'PostgreSQL'])(
    'on %s the index follows writes that it is never told of',
    async (engine, { skip }) => {
      if (engine === 'PostgreSQL' && !hasPostgres) skip()
      const external =
        engine === 'PostgreSQL' ? await createStore({ databaseUrl: await newPostgresDatabase() }) : undefined
      onTestFinished(() => external?.close())
      const { store, memories } = await memoryBench(external)

      // Works out the ranking afresh from the table and compares the index with it. The sort is
      // stable, so equal scores keep the order of the query: newest first, then the user's scope,
      // then the id by bytes.
      async function expectThePlainRanking() {
        const { rows } = await store.query<{ id: string; content: string }>(
          `select id, content from memories_v2 where deleted_at is null and scope in ('user', 'agent:default')
         order by updated_at desc, scope = 'user' desc, id collate "C"`,
        )
        for (const search of ['', '用户的猫喜欢喝茶吗', 'TEA in 杭州']) {
          const wanted = wordsOf(search)
          // A shared word counts its length, at most 3. For the last search, 住在杭州 scores 1 for 杭,
          // 1 for 州 and 2 for 杭州, so 4.
          const score = ({ content }: { content: string }) =>
            [...wordsOf(content)].reduce((sum, word) => sum + (wanted.has(word) ? Math.min(word.length, 3) : 0), 0)
          const ranked = await memories.visibleTo(owner, 'default', search)
          expect(ranked.map(({ id, content }) => ({ id, content }))).toEqual(
            rows.toSorted((a, b) => score(b) - score(a)),
          )
        }
      }
      // The 600 rows share seven timestamps, which makes ties common, and a third belong to an
      // agent whose memories must not appear. The later writes change content without touching
      // `updated_at`, mark rows as deleted, swap rows one for one in a single statement, and empty
      // the table.
      for (const write of [
        `insert into memories_v2 (owner, id, scope, content, updated_at)
       select '${owner}', md5(n::text), (array['user', 'agent:default', 'agent:helper'])[n % 3 + 1],
         (array['用户的猫', '喜欢喝茶', '住在杭州', 'tea'])[n % 4 + 1] || (array['茶', '猫喜欢', ' in', '', '州'])[n % 5 + 1],
         date_trunc('second', now()) - n % 7 * interval '1 second'
       from generate_series(1, 600) n`,
        `update memories_v2 set content = replace(content, '猫', '狗') where id < '8'`,
        `update memories_v2 set deleted_at = now() where id like '%a'`,
        `with gone as (delete from memories_v2 where id like '%b' returning id)
       insert into memories_v2 (owner, id, content, updated_at) select '${owner}', id || '!', '猫茶', '2020-01-01' from gone`,
        'delete from memories_v2',
      ]) {
        // The same `memories` serves every round, so its index already holds the state before this
        // write and has to catch up by itself.
        await store.query(write)
        await expectThePlainRanking()
      }
    },
  )
})

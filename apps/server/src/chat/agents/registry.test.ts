/*
 * Runs `Agents` on a store of its own in each test, with memory copying mocked and no wings to
 * ask. Where a test needs times or marks that can be told apart later, it writes them by SQL, past
 * the class. Calls that compete are started together and awaited afterwards.
 */
import { expect, test, vi } from 'vitest'
import { DEFAULT_AGENT, DEFAULT_OWNER as OWNER } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { Agents } from './registry.ts'

async function registry() {
  const store = await emptyStore()
  const memories = { copyScope: vi.fn() }
  return { store, memories, agents: new Agents({ store, memories, holdings: () => ({}) }) }
}

test('every owner has the default agent, first, and sees nobody else’s', async () => {
  const { agents, store } = await registry()
  expect(await agents.get(OWNER, DEFAULT_AGENT)).toMatchObject({ name: zhCN.agents.defaultName, unread: false })
  const { id } = await agents.create(OWNER, { name: ' 小林 ' })
  // Now older than the default agent, so only the sort by `id <> $2` can keep that one first.
  await store.query(`update agents set created_at = '2000-01-01' where id = $1`, [id])

  expect((await agents.list(OWNER)).map(({ name }) => name)).toEqual([zhCN.agents.defaultName, '小林'])
  // This owner has no rows yet: `list` finds none and has `required` insert the default agent.
  expect(await agents.list('stranger')).toMatchObject([{ id: DEFAULT_AGENT }])
  await expect(agents.update('stranger', id, { name: '我的' })).rejects.toMatchObject({ code: 'OV-AGENT-404' })
})

test('the fiftieth agent is the last, counting the default one', async () => {
  const { agents } = await registry()
  // `insert` makes the default agent first, which leaves 49 of the 50 places: one of these calls
  // must fail.
  const made = await Promise.allSettled(Array.from({ length: 50 }, () => agents.create(OWNER, { name: '同学' })))
  expect(made.filter(({ status }) => status === 'rejected')).toMatchObject([{ reason: { code: 'OV-AGENT-409' } }])
  await expect(agents.clone(OWNER, DEFAULT_AGENT)).rejects.toThrow(zhCN.agents.tooMany(50))
})

test('two changes at once both hold, and marking as read is no change of the profile', async () => {
  const { agents, store } = await registry()
  const { id } = await agents.create(OWNER, { name: '小林', description: '订票', look: { hue: 1 } })
  // An old time, since a wrongly renewed `updated_at` would otherwise be hard to notice.
  await store.query(`update agents set unread = true, updated_at = '2000-01-01Z'`)
  const updatedAt = '2000-01-01T00:00:00.000Z'
  expect(await agents.update(OWNER, id, { unread: false })).toMatchObject({ unread: false, updatedAt })

  // Each patch passes null for what it leaves out, and `coalesce` keeps the stored value. The
  // empty description isn't null, so it does replace "订票".
  await Promise.all([agents.update(OWNER, id, { name: '老林' }), agents.update(OWNER, id, { description: '' })])
  const agent = await agents.required(OWNER, id)
  expect(agent).toMatchObject({ name: '老林', description: '', look: { hue: 1 } })
  expect(agent.updatedAt).not.toBe(updatedAt)
})

test('a copy has the profile and the memories, a name that fits, and no marks', async () => {
  const { agents, memories } = await registry()
  const profile = { persona: '简短', look: { hue: 1 }, modelRoleOverrides: { chat: 'fast' } }
  const { id } = await agents.create(OWNER, { name: '林'.repeat(39), ...profile })
  await agents.update(OWNER, id, { hidden: true, unread: true })

  const copy = await agents.clone(OWNER, id)
  // The name has 39 characters and the limit is 40, so `head` leaves just the bracket of what
  // `copyName` adds.
  expect(copy).toMatchObject({ ...profile, name: `${'林'.repeat(39)}（`, hidden: false, unread: false })
  expect(memories.copyScope.mock.calls).toEqual([[OWNER, `agent:${id}`, `agent:${copy.id}`]])
})

test('one of two removals begins, and hides the agent until it is released', async () => {
  const { agents } = await registry()
  const { id } = await agents.create(OWNER, { name: '小林' })
  // Both may find the agent stored, but checking for the key and adding it happen with no await
  // between, so only one gets through.
  const [first, second] = [agents.beginRemoval(OWNER, id), agents.beginRemoval(OWNER, id)]
  await expect(second).rejects.toThrow(zhCN.agents.removing)
  expect(await agents.get(OWNER, id)).toBeUndefined()
  expect(await agents.list(OWNER)).toHaveLength(1)
  await expect(agents.update(OWNER, id, { name: '老林' })).rejects.toThrow(zhCN.agents.notFound)

  const release = await first
  // Takes back only the mark: the row was never deleted, so the agent is listed again beside the
  // default one.
  release()
  expect(await agents.list(OWNER)).toHaveLength(2)
})

/*
 * Runs `Routines` and the routine tools against the store that `setUp` obtains for each test, and
 * reads the results back through the same methods or by plain SQL. Time is handed in, not waited
 * for: routines are created as of midnight UTC on 1 January 2030, and later calls pass the moment
 * they pretend to happen at. What `create` returns is a snapshot, and `advance` compares its
 * `nextRunAt` with the row, so a snapshot counts as current only until the row's time moves.
 */
import { expect, test } from 'vitest'
import { Agents } from '#chat/agents/registry.ts'
import { scrubCredentialHistory } from '#core/secrets/scrub.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptySecrets } from '../../../test/secrets.ts'
import { Memories } from '../memory/store.ts'
import { scrubRoutines } from './scrub.ts'
import { Routines } from './store.ts'
import { routineTools } from './tools.ts'

const owner = 'ann'
const texts = zhCN.routines
const at = (time: string) => new Date(`2030-01-${time}Z`)
const daily = { cron: '0 8 * * *' }

async function setUp() {
  const { store, secrets, references } = await emptySecrets()
  // `cleanRecord` needs this hook to turn known credentials into references; the credential test
  // below depends on it.
  store.setRecordRedactor((of, value) => references.sanitize(of, value))
  const routines = new Routines({ store, secrets })
  const create = (fields: object, agentId?: string) =>
    routines.create(owner, { name: '早报', prompt: '写早报', tz: 'UTC', ...fields }, agentId, at('01T00:00'))
  return { store, secrets, references, routines, create }
}

test('a scheduled time fires once, and a single run is out of sight afterwards', async () => {
  const { routines, create } = await setUp()
  const [repeating, single] = [await create(daily), await create({ inMinutes: 5 })]
  // Being disabled, it has no next run and is never due, yet it still counts as one of the two
  // listed at the end.
  await create({ ...daily, enabled: false })
  expect(await routines.due(at('01T07:59'))).toEqual([single])
  // Ordered by due time: 00:05 comes before 08:00, although the repeating one was created first.
  expect(await routines.due(at('03T09:00'))).toEqual([single, repeating])

  // Both calls carry the same snapshot, due on the 1st at 08:00. The first moves the row to the
  // 4th, so the second matches no row and answers false; that is how two callers can't both fire
  // one time.
  const advance = () => routines.advance(repeating, at('04T08:00'), at('03T09:00'))
  expect([await advance(), await advance()]).toEqual([true, false])
  await routines.recordRun(repeating, { scheduledFor: at('01T08:00'), taskId: 'first' })
  // Same routine and same scheduled time as the line above, so the insert conflicts and is
  // dropped: the run keeps its task and gets no error.
  await routines.recordRun(repeating, { scheduledFor: at('01T08:00'), error: 'second' })
  await routines.finishRun(owner, 'first', 'succeeded')
  expect(await routines.runs(owner, repeating.id)).toMatchObject([{ taskId: 'first', status: 'succeeded' }])

  // No next run means disabled, and a last run at or after `runAt` makes it a fired single run,
  // which `list` leaves out.
  await routines.advance(single, null, at('03T09:00'))
  expect(await routines.due(at('03T09:00'))).toEqual([])
  expect(await routines.list(owner)).toHaveLength(2)
  // Its only time, 00:05 on the 1st, is over, so switching it on again would leave nothing to run.
  await expect(routines.update(owner, single.id, { enabled: true }, { now: at('03T09:00') })).rejects.toThrow(
    texts.past,
  )
})

// Each row gives the fields at creation, the patch and the expected result. A rename keeps the
// next run even though it is past, while a new time zone counts afresh: 08:00 in Shanghai is 00:00
// UTC, next on the 3rd. Setting one kind of timing clears the others.
test.each([
  [daily, { name: '晚报' }, { nextRunAt: at('01T08:00') }],
  [daily, { tz: 'Asia/Shanghai' }, { nextRunAt: at('03T00:00') }],
  [daily, { enabled: false }, { nextRunAt: null }],
  [{ ...daily, enabled: false }, { enabled: true }, { nextRunAt: at('03T08:00') }],
  [daily, { inMinutes: 1 }, { cron: '', runAt: at('02T12:01'), nextRunAt: at('02T12:01') }],
  [daily, { webhook: true }, { trigger: 'webhook', cron: '', nextRunAt: null }],
  [{ inMinutes: 5 }, daily, { runAt: null, nextRunAt: at('03T08:00') }],
  [{ inMinutes: 5 }, { enabled: false }, { runAt: at('01T00:05'), nextRunAt: null }],
  [{ webhook: true }, { tz: 'Asia/Tokyo' }, { trigger: 'webhook', nextRunAt: null }],
])('a day and a half later, %j changed by %j', async (fields, patch, result) => {
  const { routines, create } = await setUp()
  const { id } = await create(fields)
  expect(await routines.update(owner, id, patch, { now: at('02T12:00') })).toMatchObject(result)
})

test('a reminder that has rung rings again at a new time, but one that was paused stays so', async () => {
  const { routines, create } = await setUp()
  const [rung, paused] = [await create({ inMinutes: 5 }), await create({ inMinutes: 5 })]
  // Fired exactly at its `runAt`: equality is enough to count as fired. The paused one has no last
  // run, which is how `update` can tell the two apart.
  await routines.advance(rung, null, at('01T00:05'))
  await routines.update(owner, paused.id, { enabled: false }, { now: at('01T00:01') })
  const later = { now: at('01T00:06') }
  const moved = { enabled: true, nextRunAt: at('01T00:16') }
  expect(await routines.update(owner, rung.id, { inMinutes: 10 }, later)).toMatchObject(moved)
  expect(await routines.update(owner, paused.id, { inMinutes: 10 }, later)).toMatchObject({ enabled: false })
  await routines.advance(rung, null, at('01T00:16'))
  expect(await routines.update(owner, rung.id, { ...daily, enabled: false })).toMatchObject({ enabled: false })
})

test('two changes at once both hold', async () => {
  const { routines, create } = await setUp()
  const { id } = await create(daily)
  // Each update writes back all settings, so without the row lock the rename could restore
  // `enabled` from a stale read.
  await Promise.all([routines.update(owner, id, { enabled: false }), routines.update(owner, id, { name: '晚报' })])
  expect(await routines.get(owner, id)).toMatchObject({ name: '晚报', enabled: false, nextRunAt: null })
})

test('an owner has 50 routines, not counting those that have fired', async () => {
  const { routines, create } = await setUp()
  const single = await create({ inMinutes: 5 })
  // 49 more, making 50 with the single run. They are spread over two agents because the limit is
  // counted per owner.
  for (let count = 1; count < 50; count++) await create(daily, `agent ${count % 2}`)
  await expect(create(daily)).rejects.toThrow(texts.tooMany(50))
  await routines.advance(single, null, at('01T00:05'))
  await create(daily)
})

test('a webhook has one key until it is regenerated, and its requests wait until a task takes them', async () => {
  const { routines, create } = await setUp()
  const hook = await create({ webhook: true })
  const [key, again] = await Promise.all([routines.webhookKey(owner, hook.id), routines.webhookKey(owner, hook.id)])
  // 32 random bytes are 256 bits; at 6 bits a character, unpadded base64url needs 43.
  expect([key.length, again]).toEqual([43, key])
  const regenerated = await routines.webhookKey(owner, hook.id, { regenerate: true })
  expect([regenerated === key, await routines.webhookKey(owner, hook.id)]).toEqual([false, regenerated])
  await expect(routines.webhookKey(owner, (await create(daily)).id)).rejects.toThrow(texts.notWebhook)

  const [first, second] = [await routines.addEvent(hook, '一'), await routines.addEvent(hook, '二')]
  await routines.claimEvents(owner, [first.id], 'task', new Date())
  expect([await routines.pendingEvents(owner, hook.id, 25), await routines.waiting()]).toEqual([[second], [hook]])
  // Pausing keeps the second request in the table; `waiting` merely passes over disabled routines.
  await routines.update(owner, hook.id, { enabled: false })
  expect(await routines.waiting()).toEqual([])
})

test.each(['scheduled', 'deleted', 'its agent deleted'])(
  'a webhook leaves no key and no request when %s',
  async (end) => {
    const { store, secrets, routines, create } = await setUp()
    // Only the first belongs to the helper, so the other one must keep its key and request in all
    // three cases.
    const [hook, other] = [await create({ webhook: true }, 'helper'), await create({ webhook: true })]
    for (const routine of [hook, other]) {
      await routines.webhookKey(owner, routine.id)
      await routines.addEvent(routine, '{}')
    }
    if (end === 'scheduled') await routines.update(owner, hook.id, daily)
    else if (end === 'deleted') await routines.remove(owner, hook.id)
    else await store.transaction((query) => routines.removeAgentIn(query, owner, 'helper'))

    // In the scheduled case the row still exists, but the lookup accepts only the webhook trigger.
    expect(await routines.findWebhook(hook.id)).toBeUndefined()
    expect(await secrets.list(owner)).toMatchObject([{ name: `routine-webhook-${other.id}` }])
    expect((await store.query('select routine_id from routine_events')).rows).toEqual([{ routine_id: other.id }])
  },
)

test('a credential is stored as its reference, whether it was saved before or afterwards', async () => {
  const { store, secrets, references, routines, create } = await setUp()
  const [early, late] = ['early-credential-value', 'late-credential-value']
  await secrets.set(owner, 'MCP_EARLY_TOKEN', early)
  const hook = await create({ webhook: true, name: `${early} ${late}` })
  await routines.update(owner, hook.id, { prompt: `${early} ${late}` })
  await routines.addEvent(hook, `${early} ${late}`)
  const stored = async () =>
    JSON.stringify([await routines.list(owner), await routines.pendingEvents(owner, hook.id, 1)])
  expect(await stored()).not.toContain(early)

  await secrets.set(owner, 'MCP_LATE_TOKEN', late)
  await scrubCredentialHistory(store, owner, references, [scrubRoutines])
  // One reference each in the name, the prompt and the event payload, all written before this
  // credential was known.
  expect((await stored()).match(/MCP_LATE_TOKEN/g)).toHaveLength(3)
})

test("an agent's tools reach its own routines, and answer refusals", async () => {
  const { store, routines, create } = await setUp()
  const agents = new Agents({ store, memories: new Memories({ store }), holdings: () => ({}) })
  const underWay = false
  const given = { routines, agents, owner, agentId: 'default', hasMail: true }
  // `remove` uses private fields, so it has to stay bound to its instance.
  const routineRuns = { isUnderWay: async () => underWay, remove: routines.remove.bind(routines) }
  const tools = routineTools({ ...given, routineRuns, publicUrl: 'http://host/' })
  const call = async (name: string, args: object = {}) =>
    (await tools.find((tool) => tool.name === name)?.execute(args)) as { id?: string } | undefined
  const foreign = await create(daily, 'helper')
  const { id } = await create({ ...daily, tz: 'Asia/Shanghai' })

  expect(await call('delete_routine', { id: foreign.id })).toEqual({ error: texts.notFound })
  expect(await call('update_routine', { id, webhook: false })).toEqual({ error: texts.noChange })
  await routines.recordRun({ owner, id }, { scheduledFor: at('01T00:00'), error: '没开始' })
  // 02:00 UTC is the 10:00 in Shanghai expected below, which shows that the listing gives the
  // start and not the scheduled time.
  await store.query('update routine_runs set started_at = $1', [at('01T02:00')])
  const recentRuns = [{ at: '2030年1月1日星期二 10:00', taskId: null, status: 'failed', error: '没开始' }]
  expect(await call('list_routines')).toMatchObject({
    routines: [{ id, nextRun: '2030年1月2日星期三 08:00', recentRuns }],
  })
  expect(await call('update_routine', { id, enabled: false })).toMatchObject({ change: 'disabled', nextRun: null })
  expect(await call('update_routine', { id, enabled: false })).toMatchObject({ change: 'none' })

  const asWebhook = await call('update_routine', { id, webhook: true })
  expect(asWebhook).toMatchObject({ change: 'updated', webhookUrl: `http://host/hooks/routines/${id}` })
  expect(asWebhook).not.toHaveProperty('cron')
  // Taken by position: the fourth tool is the one that lists.
  const [, , , listed] = routineTools({ ...given, routineRuns, publicUrl: 'http://[::1]:8787' })
  const { webhookWhere, webhookLocal } = texts.tools
  expect(asWebhook).toMatchObject({ webhook: webhookWhere })
  expect(await listed?.execute({})).toMatchObject({ routines: [{ webhook: webhookWhere + webhookLocal }] })
  expect(await call('delete_routine', { id })).toEqual({ deleted: true, id, name: '早报' })
  // The empty cron and `webhook: false` count as not given, so `inMinutes` alone sets the time.
  const reminder = { name: '喝水', prompt: '提醒', inMinutes: 10, cron: '', webhook: false }
  const first = await call('create_routine', reminder)
  expect(first).toMatchObject({ once: true, lastRun: null })
  const again = { ...first, note: expect.stringMatching(/没有新建.*换个说法/) }
  // A match needs the same prompt and a time less than a minute away; the name isn't compared.
  // Twelve minutes instead of ten is too far off and makes a new routine.
  expect(await call('create_routine', { ...reminder, name: '该喝水了' })).toEqual(again)
  expect(await call('create_routine', { ...reminder, inMinutes: 12 })).not.toMatchObject({ id: first?.id })
  const repeating = { name: '喝水', prompt: '提醒', ...daily }
  const { id: known } = (await call('create_routine', repeating)) ?? {}
  expect(await call('create_routine', repeating)).toMatchObject({ id: known })
  // Only enabled routines are considered alike, so the next call creates another.
  await call('update_routine', { id: known, enabled: false })
  expect(await call('create_routine', repeating)).not.toMatchObject({ id: known })
})

/*
 * Runs the usage records against an empty store for each test: reports go in through record or a
 * run's recorder, and the summaries, call lists and HTTP replies are compared with sums worked out
 * by hand. The two builders give a complete run and a complete call, so a test names only the
 * fields it is about. Calls share one run and one attempt key unless told otherwise, which is what
 * makes repeated reports collide.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { emptyStore } from '../../../test/database.ts'
import { mountRoutes } from '../../../test/routes.ts'
import type { ModelCallRow } from './meter.ts'
import { usageRoutes } from './routes.ts'
import { type RunUsage, Usage, usageRecorder } from './usage.ts'

const EVER = new Date(0)

/**
 * At these prices a prompt token costs 1 and a completion token 2, so a cost can be checked by
 * adding up tokens.
 */
const run = (fields: Partial<RunUsage> = {}): RunUsage => ({
  runId: 'r',
  agentId: 'default',
  threadId: 't',
  taskId: null,
  profileId: 'p',
  promptTokens: 0,
  completionTokens: 0,
  pricePerMTokens: { in: 1_000_000, out: 2_000_000 },
  ...fields,
})

const row = (fields: Partial<ModelCallRow> = {}): ModelCallRow => ({
  modelCallId: 'c',
  attempt: 1,
  model: 'm',
  purpose: 'model',
  state: 'completed',
  httpStatus: 200,
  providerRequestId: null,
  durationMs: 1,
  rawUsage: null,
  promptTokens: null,
  completionTokens: null,
  requestBytes: 0,
  requestHash: '',
  breakdown: [],
  startedAt: EVER.toISOString(),
  ...fields,
})

test('an attempt counts once however often it is reported, and there is no cost while one is unknown', async () => {
  const usage = new Usage(await emptyStore())
  const report = (call: Partial<ModelCallRow>) => usage.record('ann', run({ modelCalls: [row(call)] }))
  // Without call rows, this run is priced straight away, at 100.
  await usage.record('ann', run({ runId: 'other', promptTokens: 100 }))
  await report({ promptTokens: 10, completionTokens: 1 })
  // The completion count is null, so this call is unknown and the whole summary loses its
  // estimate, although the other run has one.
  await report({ attempt: 2, promptTokens: 5 })
  expect((await usage.since('ann', EVER)).totals).toEqual({
    runs: 2,
    promptTokens: 115,
    completionTokens: 1,
    costEstimate: null,
    unknownCalls: 1,
  })

  // Two reports of one attempt at the same time: the queue keeps their order, so 3 replaces 2
  // instead of adding to it. The 5 prompt tokens survive, though neither report repeats them. The
  // cost is 100 + 15 for the prompts and 2 * 4 for the completions, 123.
  await Promise.all([report({ attempt: 2, completionTokens: 2 }), report({ attempt: 2, completionTokens: 3 })])
  expect((await usage.since('ann', EVER)).totals).toEqual({
    runs: 2,
    promptTokens: 115,
    completionTokens: 4,
    costEstimate: 123,
  })
  expect(await usage.calls('ann', { runId: 'r' })).toHaveLength(2)
  expect(await usage.calls('ann', { runId: 'other' })).toEqual([])
})

// Of 1020 prompt tokens, 1000 came from the cache, so 1020 - 900 = 120 are charged. The 10
// completion tokens add 20, which makes 140.
test('what a call has read from the cache counts in full and costs a tenth', async () => {
  const usage = new Usage(await emptyStore())
  const cached = row({ rawUsage: { cache_read_input_tokens: 1000 }, promptTokens: 1010, completionTokens: 5 })
  await usage.record('ann', run({ modelCalls: [cached] }))
  await usage.record('ann', run({ modelCalls: [row({ modelCallId: 'd', promptTokens: 10, completionTokens: 5 })] }))
  expect((await usage.since('ann', EVER)).totals).toMatchObject({ promptTokens: 1020, costEstimate: 140 })
})

test('a run without call rows is recorded once, and no other owner can add to it', async () => {
  const usage = new Usage(await emptyStore())
  // The stored count is rounded to 2, but the cost comes from the count as reported: 1.5 + 2 * 2 =
  // 5.5.
  await usage.record('ann', run({ promptTokens: 1.5, completionTokens: 2 }))
  await usage.record('ann', run({ promptTokens: 50 }))
  // The run id is already ann's, so the locked select finds no row for bob and the call is dropped
  // before it is stored.
  await usage.record('bob', run({ modelCalls: [row({ promptTokens: 9 })] }))
  expect((await usage.since('ann', EVER)).runs).toMatchObject([
    { promptTokens: 2, completionTokens: 2, costEstimate: 5.5 },
  ])
  expect(await usage.calls('bob')).toEqual([])
  expect(await usage.since('bob', EVER)).toEqual({
    runs: [],
    totals: { runs: 0, promptTokens: 0, completionTokens: 0, costEstimate: null },
  })
})

// The run id is looked at first, so a summary stays a summary even with a task. After that a task,
// or the lack of a thread, means background. A purpose other than "model" is kept as it is.
test.each([
  ['chat', 'model', {}],
  ['summary', 'model', { runId: 'r:summary', taskId: 'k' }],
  ['background', 'model', { runId: 'r:memory' }],
  ['background', 'model', { taskId: 'k' }],
  ['background', 'model', { threadId: null }],
  ['check-in', 'check-in', {}],
])('the purpose is %s for a "%s" call of %j', async (stored, purpose, fields) => {
  const usage = new Usage(await emptyStore())
  await usage.record('ann', run({ ...fields, modelCalls: [row({ purpose })] }))
  expect(await usage.calls('ann')).toMatchObject([{ id: 'c:1', purpose: stored, ...fields }])
})

test("a run's recorder prices by its profile, and logs what it can't store", async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const usage = new Usage(await emptyStore())
  const profile = { id: 'p', pricePerMTokens: { in: 2, out: 0 } }
  const onUsage = usageRecorder(usage, { owner: 'ann', runId: 'r', agentId: 'a', threadId: 't', profile }, 'chat usage')

  // This count can't be stored. The recorder logs that and resolves, and as no row is left behind,
  // the next report for the same run is still accepted: 500,000 tokens at 2 per million cost 1.
  await onUsage({ promptTokens: 1e12, completionTokens: 0 })
  expect(logged.mock.calls).toMatchObject([[{ context: { phase: 'chat usage' } }]])
  await onUsage({ promptTokens: 500_000, completionTokens: 0 })
  expect((await usage.since('ann', EVER)).runs).toMatchObject([
    { runId: 'r', agentId: 'a', threadId: 't', taskId: null, profileId: 'p', costEstimate: 1 },
  ])
})

// The default period leaves out the run that is 31 days old. A limit shortens the list but not the
// totals, hence one run listed and three counted. The plus sign of the offset is escaped because a
// bare one in a query means a space.
test.each([
  ['', 200, { runs: [{ runId: '1' }, { runId: '29' }], totals: { runs: 2 } }],
  ['?since=2000-01-01T00:00:00%2B08:00&limit=1', 200, { runs: [{ runId: '1' }], totals: { runs: 3 } }],
  ['?agentId=agent-29', 200, { runs: [{ runId: '29' }], totals: { runs: 1 } }],
  ['?limit=0', 422, {}],
  ['?limit=2001', 422, {}],
  ['?since=yesterday', 422, {}],
])('GET /api/usage%s', async (query, status, body) => {
  const store = await emptyStore()
  // Inserted directly, since record has no way to set the creation time. The ages are out of order
  // so that the sorting shows.
  await store.query(
    `insert into run_usage (id, owner, agent_id, created_at)
     select age, 'ann', 'agent-' || age, now() - age * interval '1 day' from unnest(array[29, 1, 31]) age`,
  )
  const { call } = mountRoutes('/api', usageRoutes({ usage: new Usage(store) }), 'ann')
  expect(await call('GET', `/api/usage${query}`)).toMatchObject({ status, body })
})

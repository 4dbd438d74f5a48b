/*
 * Runs monitors end to end on a test bench: each test creates one over the API, makes its task
 * due, runs it and then looks at the stored records and the notices sent. The helper `watching`
 * holds the bench, the task and the monitor's id in its closure, so a test drives them through
 * `check` and `control` alone. Sample pages get their text by a post, while for https addresses
 * the browser's `observe` is mocked. Interrupted work is imitated by altering or removing records,
 * after which a maintenance pass or a repeated request has to put things right.
 */
import { expect, test, vi } from 'vitest'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { backgroundBench, owner } from '../../../test/background.ts'
import { MONITORS, type Monitor } from './types.ts'

const texts = zhCN.tasks
const url = 'sample://availability'

async function watching(input: Partial<Monitor> = {}) {
  const bench = await backgroundBench()
  const { id, taskId } = await bench.post<Monitor>('/monitors', { title: '位子', url, ...input })
  const task = { id: taskId }
  /** As when the time for the next check has come. */
  async function check(text?: string) {
    // An empty string would post nothing and leave the page as it was, so a blank page has to be
    // given as whitespace, such as ' \n'.
    if (text) await bench.post('/sample-page', { text })
    // The epoch lies before any wait that an interval or a failure can have set, so the task is
    // due whatever the last check decided.
    await bench.alter(task, { nextRunAt: new Date(0).toISOString() })
    return bench.run(task)
  }
  return {
    bench,
    task,
    check,
    // Hands back the whole response instead of throwing, so a refusal can be read from its body.
    control: (action: string) => bench.call<Monitor>('POST', `/monitors/${id}/control`, { action }),
    monitor: () => bench.store.get(owner, MONITORS, id),
    alerts: async () => (await bench.notified()).map(({ body }) => body),
  }
}

// The first check only sets what later ones are compared with. In the second, 3 and 9 minutes ago
// are both relative times and cancel out. In the third, "2 tables" and "3 tables" share a key once
// numbers are masked, which makes one update, and "terrace" is the one addition.
test('a change is told once, with what has changed; a first look and a passing of time are none', async () => {
  const { bench, check, alerts, monitor } = await watching()
  await check('2 tables\nposted 3 minutes ago')
  await check('2 tables\nposted 9 minutes ago')
  const task = await check('3 tables\nterrace\nposted 1 hour ago')
  await bench.maintenance.pass()
  await check()
  expect(await alerts()).toEqual([`${url} 有变化\n新增：\n• terrace\n更新：\n• 3 tables`])
  expect(task).toMatchObject({ status: 'scheduled', result: texts.changeResult('2 行有变化（新增 1，更新 1）') })
  expect(Date.parse(String(task.nextRunAt)) - Date.now()).toBeGreaterThan(14 * 60_000)
  // Three checks with a text and one without make 4; the maintenance pass adds none.
  expect(await monitor()).toMatchObject({ checks: 4, lastValue: '3 tables terrace posted 1 hour ago' })
  expect(await bench.reported()).toEqual([])
})

// Had the blank page been stored as the last one seen, the return of "2 tables" would be told as a
// change. The only alert is the one for the failure.
test('a page without text is a failed check, and no change', async () => {
  const { check, alerts } = await watching()
  await check('2 tables')
  const { blankPage } = zhCN.chatTools
  expect(await check(' \n')).toMatchObject({ status: 'scheduled', error: blankPage })
  await check('2 tables')
  expect(await alerts()).toEqual([`「位子」${texts.retryScheduled}：${blankPage}`])
})

// Of the five pages, the second and the fifth follow one where the condition did not hold, hence
// two alerts; the third still holds and stays silent. Case and runs of whitespace, line breaks
// included, don't count in the match.
test('a condition alerts each time it begins to hold', async () => {
  const { check, alerts } = await watching({ condition: 'contains', value: ' Free  table ' })
  for (const text of ['full', 'a FREE\ntable', 'still a free table', 'full', 'a FREE\ntable']) await check(text)
  expect(await alerts()).toEqual(Array(2).fill(`${url} 满足了条件：a FREE table`))
})

// Spaces between the two characters are bridged, but a line break is not, and in the last row the
// pair sits inside a longer run of spaced characters.
test.each([
  ['报 名\n咨 询', true],
  ['填报\n名单', false],
  ['请 报 名 单 位 填 写', false],
])('a monitor for 报名 rings for a button that is spaced out, not for other words: %j, %j', async (text, rings) => {
  const { check, alerts } = await watching({ condition: 'contains', value: '报名' })
  await check(text)
  expect(await alerts()).toHaveLength(rings ? 1 : 0)
})

test('a sign-in page in place of the watched one is a failed check', async () => {
  const { bench, check, alerts } = await watching({ url: 'https://shop.example/orders' })
  const page = { url: 'https://shop.example/login?next=%2Forders', title: '登录', text: '请登录' }
  // The browser succeeds here, so the failure comes from judging the page it returned, not from an
  // exception.
  vi.spyOn(bench.browser, 'observe').mockResolvedValue({ ...page, sessionId: 's', truncated: false })
  expect((await check()).error).toContain('要先登录')
  expect(await alerts()).toHaveLength(1)
})

// No amount here is below 5, so a price alert can't come: the one alert of a failed row is about
// the failure. A page with no price at all is still watched, and so is one that has a yuan price
// beside a dollar price.
test.each([
  ['龙井 ¥128.00', 'failed'],
  ['龙井 128 元', 'failed'],
  ['tea $12, or ¥86', 'watched'],
  ['暂时缺货', 'watched'],
  ['Sold out. Free shipping on orders over $50.', 'watched'],
])('a price monitor of “%s” is %s', async (text, outcome) => {
  const { check, alerts } = await watching({ condition: 'price_below', value: '5' })
  expect((await check(text)).error).toEqual(outcome === 'failed' ? expect.stringContaining('只认得写成') : null)
  expect(await alerts()).toHaveLength(outcome === 'failed' ? 1 : 0)
})

test.each(['a pass', 'the next check', 'a check by hand'])(
  'an alert that a kill has kept back comes with %s',
  async (next) => {
    const { bench, check, control, alerts } = await watching({ condition: 'contains', value: 'free' })
    // Swallows one publication only; the later ones run for real. The check itself has been stored
    // by then, as after a kill between the two steps.
    vi.spyOn(bench.outcomes, 'publish').mockResolvedValueOnce()
    await check('free')
    expect(await alerts()).toEqual([])
    await (next === 'a pass' ? bench.maintenance.pass() : next === 'the next check' ? check() : control('check'))
    // The page still says "free", so the condition doesn't begin anew: this is the alert held
    // back, and it comes once.
    expect(await alerts()).toHaveLength(1)
  },
)

// A check by hand must queue a failed task too, clearing its error, and the comparison with "full"
// must still work afterwards.
test('a monitor whose task the database has failed rings again once it is checked by hand', async () => {
  const { bench, task, check, control, alerts } = await watching()
  await check('full')
  await bench.alter(task, { status: 'failed', error: 'connection lost' })
  await bench.maintenance.pass()
  await control('check')
  await check('2 tables')
  expect(await alerts()).toContainEqual(expect.stringContaining('2 tables'))
})

test('failing checks come later each time, until the monitor pauses; resuming begins anew', async () => {
  const { bench, task, check, alerts, monitor } = await watching({ url: 'https://shop.example/' })
  vi.spyOn(bench.browser, 'observe').mockRejectedValue(new Error('network down'))
  const waits: number[] = []
  for (let count = 0; count < 5; count++) {
    // Measured from the task's own `updatedAt`, and rounded to minutes, so the time the test takes
    // doesn't matter.
    const { nextRunAt, updatedAt } = await check()
    waits.push(Math.round((Date.parse(String(nextRunAt)) - Date.parse(updatedAt)) / 60_000))
  }
  expect(waits).toEqual([2, 4, 8, 16, 32])
  expect(await monitor()).toMatchObject({ status: 'paused', error: 'network down' })
  const told = (outcome: string) => `「位子」${outcome}：network down`
  // Five failures make two notices: one for the first and one for the pause.
  expect(await alerts()).toEqual([told(texts.retryScheduled), told(texts.watchPaused)])

  // Resumes through the task's route, not the monitor's, so the monitor has to follow its task.
  expect(await bench.post(`/tasks/${task.id}/control`, { action: 'resume' })).toMatchObject({ status: 'queued' })
  expect(await monitor()).toMatchObject({ status: 'active', error: null })
  // `failures` starts again at 1 while `failureStreak` goes on to 2, and the new first failure is
  // told, as the third alert.
  expect(await check()).toMatchObject({ status: 'scheduled', state: { failures: 1, failureStreak: 2 } })
  expect(await alerts()).toHaveLength(3)
})

test.each([
  ['a browser worker that can’t be reached', new AppError('没有浏览器服务', 503)],
  ['the network', new AppError('page.goto: net::ERR_INTERNET_DISCONNECTED at https://shop.example/', 502)],
])('a monitor waits for %s', async (_, outage) => {
  const { bench, check, monitor, alerts } = await watching({ url: 'https://shop.example/' })
  const observe = vi.spyOn(bench.browser, 'observe')
  // Of nine checks in all, two fail by the page and seven by the outage. That is more than the
  // five that pause a monitor, yet it stays active and tells only one failure.
  observe.mockRejectedValueOnce(new Error('page down')).mockRejectedValue(outage)
  for (let count = 0; count < 7; count++) await check()
  observe.mockRejectedValueOnce(new Error('page down'))
  await check()
  await check()
  expect(await monitor()).toMatchObject({ status: 'active', error: outage.message })
  expect(await alerts()).toHaveLength(1)
})

test('a monitor of a site that doesn’t exist pauses after its 25th failure in a row', async () => {
  const { bench, task, check, monitor, alerts } = await watching({ url: 'https://shopp.example/' })
  const unknown = new AppError('page.goto: net::ERR_NAME_NOT_RESOLVED at https://shopp.example/', 502)
  vi.spyOn(bench.browser, 'observe').mockRejectedValue(unknown)
  const { state } = await check()
  // Jumps ahead to 23 failures, so that the next check is the 24th and must not pause yet.
  await bench.alter(task, { state: { ...state, failures: 23, outages: 23 } })
  await check()
  expect(await monitor()).toMatchObject({ status: 'active' })
  // A day without any network, and then one without names, is no such site.
  await bench.alter(task, { error: 'net::ERR_INTERNET_DISCONNECTED' })
  // Reaches 25 failures, but the error recorded before it is now a disconnection, so the monitor
  // stays active. The check after it follows a failure to resolve the name, and pauses.
  await check()
  expect(await monitor()).toMatchObject({ status: 'active' })
  await check()
  expect(await monitor()).toMatchObject({ status: 'paused' })
  expect((await alerts()).at(-1)).toContain(texts.watchPaused)
})

test('a pause during a check stores nothing of it, and a stop is final', async () => {
  const { bench, task, check, control, monitor } = await watching({ url: 'https://shop.example/' })
  vi.spyOn(bench.browser, 'observe').mockImplementation(async (_owner, address) => {
    // Pauses while the page is being read, so the check ends with a result that it may no longer
    // store.
    await control('pause')
    return { sessionId: 's', url: address, title: '', text: 'seen', truncated: false }
  })
  expect((await check()).status).toBe('paused')
  // Maintenance queues waiting tasks of active monitors only, so it must leave this one paused.
  await bench.maintenance.pass()
  expect(await monitor()).toMatchObject({ status: 'paused', checks: 0 })

  await bench.post(`/tasks/${task.id}/control`, { action: 'cancel' })
  expect((await monitor())?.status).toBe('stopped')
  expect((await control('resume')).body).toMatchObject({ error: texts.monitorStopped })
})

test('a creation that was cut off is completed by maintenance, or by the same request', async () => {
  const { bench, task } = await watching()
  // The state between storing the monitor and queueing its task: the monitor is active, the task
  // still paused with its flag.
  await bench.alter(task, { status: 'paused', state: { initializingMonitor: true } })
  await bench.maintenance.pass()
  expect((await bench.task(task.id)).status).toBe('queued')

  const input = { title: 't', url, condition: 'change', value: '', intervalMinutes: 5 } as const
  const create = () => bench.monitors.create(owner, input, { key: 'k', agentId: 'default' })
  const first = await create()
  // Cut off one step earlier, with the task made but no monitor stored. The id is a hash of the
  // key, so the same request finds the same task and inserts the monitor under the same id.
  await bench.store.remove(owner, MONITORS, first.id)
  await bench.alter({ id: first.taskId }, { status: 'paused', state: { initializingMonitor: true } })
  expect(await create()).toMatchObject({ id: first.id, taskId: first.taskId })
  expect((await bench.task(first.taskId)).status).toBe('queued')
})

// Refused are other protocols, an address with a user name in it, an unknown sample address, and a
// price that is no number.
test('what cannot be watched', async () => {
  const { call } = await backgroundBench()
  const refusal = async (body: object) => (await call('POST', '/monitors', { title: 't', url, ...body })).body.error
  expect(await refusal({ url: 'ftp://shop.example/' })).toBe(texts.publicHttpOnly)
  expect(await refusal({ url: 'https://me@shop.example/' })).toBe(texts.publicHttpOnly)
  expect(await refusal({ url: 'sample://other' })).toBe(texts.unknownSample)
  expect(await refusal({ condition: 'price_below', value: 'cheap' })).toBe('Enter a positive price')
})

// The mode decides, not the address: the same sample address that the other tests watch is refused
// with 422 in live mode, and the route that sets its text answers 404.
test('there is no sample page outside the sample workspace', async () => {
  const { call } = await backgroundBench({ config: { mode: 'live', accessKey: 'the-access-key-of-this-test' } })
  const refused = { status: 422, body: { error: texts.sampleUnavailable } }
  expect(await call('POST', '/monitors', { title: 't', url })).toMatchObject(refused)
  expect(await call('POST', '/sample-page')).toMatchObject({ status: 404, body: { error: texts.pageNotFound } })
})

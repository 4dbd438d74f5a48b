import { afterEach, expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { answer, failure, type StandInToolHost, testDesktop, WINDOW } from '../../../test/desktop.ts'
import type { DesktopArguments } from './tool-host.ts'

// Runs after a failed assertion as well, so that a frozen clock can't leak into the next test.
afterEach(() => void vi.useRealTimers())

const texts = zhCN.desktop

/** A step as it was proposed, in a run that is still live. */
async function proposed(tool: string, args: DesktopArguments, page = {}) {
  const { host, sessions } = testDesktop()
  // The page must be in place before the lease reads it, as the sight is made from what the run's
  // memory has noted. Changes that a test makes after this are news to the replay.
  Object.assign(host.page, page)
  const lease = sessions.lease('a', 'chat:1')
  lease.use()
  await lease.lookPage()
  await lease.call('computer_window', WINDOW)
  const step = { sessionId: 'a', run: lease.runId, tool, args, reason: '', seen: lease.sight(tool, args).seen }
  return { host, lease, replay: () => sessions.replay(step), performed: () => host.called.includes(tool) }
}

type Change = (host: StandInToolHost) => unknown
const inWindow =
  (change: object): Change =>
  (host) =>
    Object.assign(host.window, change)
const onPage =
  (change: object): Change =>
  (host) =>
    Object.assign(host.page, change)
/**
 * Concerns only looks that come later: the proposal has already been read by the time a test
 * applies this.
 */
const unreadable =
  (tool: string): Change =>
  (host) =>
    Object.assign(host.answers, { [tool]: () => failure('no') })
const OTHER_ORDER = 'https://shop.test/order/2'

// The last column is what the refusal must mention. A click by coordinates names no element, so
// one more element in the window is enough to refuse it. A key press has no target either, and
// there a different query alone makes it another page.
test.each([
  ['computer_click', { element: '1' }, unreadable('computer_window'), texts.staleGone],
  ['computer_click', { element: '1' }, inWindow({ title: '邮件', elements: [] }), texts.staleTitle('备忘录', '邮件')],
  ['computer_click', { element: '1' }, inWindow({ elements: ['x'] }), texts.staleElement(1, 'AXButton "新建"')],
  ['computer_click', { x: 1, y: 1 }, inWindow({ elements: ['AXButton "新建"', 'x'] }), texts.staleLayout],
  ['browser_click', { n: 1 }, unreadable('browser_read'), texts.stalePageGone],
  ['browser_click', { n: 1 }, onPage({ url: OTHER_ORDER }), texts.stalePage('https://shop.test/order/1', OTHER_ORDER)],
  ['browser_key', { key: 'Enter' }, onPage({ url: 'https://evil.test/order/1' }), 'https://evil.test/order/1'],
  [
    'browser_key',
    { key: 'Enter' },
    onPage({ url: 'https://shop.test/order/1?id=2' }),
    'https://shop.test/order/1?id=2',
  ],
])('%s with %j is not taken on a changed screen (case %#)', async (tool, args, change, detail) => {
  const { host, replay, performed } = await proposed(tool, args)
  change(host)
  await expect(replay()).rejects.toMatchObject({ status: 409, message: expect.stringContaining(detail) })
  expect(performed()).toBe(false)
})

test('a new query or title is the same page, and the live run stays', async () => {
  const { host, replay } = await proposed('browser_click', { n: 1 })
  Object.assign(host.page, { url: `${host.page.url}?t=2#top`, title: '还剩 3 分钟' })
  host.answers.browser_click = () => answer('')
  expect(await replay()).toBe(texts.approvedNoOutput)
  // The step runs under the id of the run that proposed it, with the approval added to its
  // arguments. As that run is still live, the replay must not end it, or its tabs would go with
  // it.
  expect(host.calls.at(-1)).toEqual({ tool: 'browser_click', args: { n: 1, approved: true }, runId: 'a:chat:1' })
  expect(host.endRun).not.toHaveBeenCalled()
})

test('an answer to a page’s dialog is for what that asks, and needs no page that can be read', async () => {
  const { host, sessions } = testDesktop()
  const lease = sessions.lease('a', 'chat:1')
  lease.use()
  await lease.lookPage()
  const dialog = { id: 'd1', type: 'confirm', message: '提交订单？', url: 'https://shop.test/checkout' }
  host.answers.browser_click = () => answer(JSON.stringify({ dialog }))
  // While the dialog is open no page can be read, so a replay that insisted on a fresh look could
  // never answer it. The dialog's own id, type and message stand in for the page's elements.
  host.answers.browser_read = () => failure('a dialog is open')
  await lease.call('browser_click', { n: 2 })
  const args = { command: { type: 'tab_handle_js_dialog', dialog_id: 'd1', action: 'accept' } }
  const { seen, sight } = lease.sight('browser_call', args)
  expect(seen?.elements).toEqual({ d1: 'confirm "提交订单？"' })
  // The page read last is another.
  expect(sight.window?.url).toBe(dialog.url)
  await sessions.replay({ sessionId: 'a', run: lease.runId, tool: 'browser_call', args, reason: '', seen })
  expect(host.called).toContain('browser_call')
})

test('a page’s dialog is about the text around what was clicked', async () => {
  const { host, sessions } = testDesktop()
  // The fifty footer lines make the page long, so the receiver has to come from the text near the
  // click.
  host.page.body = `送给\n张三\n立即支付${'\n页脚'.repeat(50)}`
  const lease = sessions.lease('a', 'chat:1')
  // The lease hasn't joined a run here. That is enough for reading and calling, since a call notes
  // its result in the lease's own memory in any case.
  await lease.lookPage()
  const dialog = { id: 'd1', type: 'confirm', message: '提交订单？', url: host.page.url }
  host.answers.browser_click = () => answer(JSON.stringify({ dialog }))
  await lease.call('browser_click', { n: 1 })
  const command = { type: 'tab_handle_js_dialog', dialog_id: 'd1', action: 'accept' }
  expect(lease.sight('browser_call', { command }).seen?.details).toContain('张三')
})

test('a run that had ended is ended again afterwards', async () => {
  const { host, lease, replay } = await proposed('computer_click', { x: 1 })
  // Releasing replaces the lease's memory, but the step already carries what was seen, so it can
  // still be compared.
  await lease.release('cancelled')
  host.window.elements = ['AXButton "新建" = "typed"']
  // Set after the release, so it strikes the ending that follows the replay. The step has been
  // done by then, and a failed clean-up must not turn its result into an error.
  host.endRun.mockRejectedValueOnce(new Error('ignored'))
  expect(await replay()).toBe('done')
  expect(host.endRun).toHaveBeenLastCalledWith('a', 'a:chat:1', { reason: 'complete' })
})

test('a click on what has changed fails, and the reason is told also of a long page', async () => {
  const { host, replay, performed } = await proposed('browser_click', { n: 1 })
  Object.assign(host.page, { buttons: ['删除'], body: '字'.repeat(9000) })
  const { status, message } = await replay().catch((error) => error)
  // The message is cut at 4000 characters. The reason stands in front of the page's text, so the
  // cut takes away only page.
  expect({ status, length: message.length }).toEqual({ status: 409, length: 4000 })
  expect(message).toMatch(/^批准后重读了一次网页.*现在是「button "删除"」。没有点它。页面现在是：\n\{"page"/)
  expect(performed()).toBe(false)
})

// After 30 seconds 14:59 should read 14:29, so 14:20 is another button. In the last row the first
// button fits the countdown and the second has the very label that was approved, so neither is
// clicked.
test.each([
  ['支付 14:29', '支付 9:00', true],
  ['支付 14:20', '支付 9:00', false],
  ['支付 14:29', '支付 14:59', false],
])('30 s after "支付 14:59", is "%s" with "%s" below it the same button? %s', async (first, second, isSame) => {
  // Only the date is faked. Timers stay real, so whatever the replay waits for still goes on.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { host, replay, performed } = await proposed('browser_click', { n: 1 }, { buttons: ['支付 14:59'] })
  vi.advanceTimersByTime(30_000)
  host.page.buttons = [first, second]
  await replay().catch(() => {})
  expect(performed()).toBe(isSame)
})

// The number of people looking may move from 17 to 18, but neither the price nor the verb in front
// of the row may change.
test.each([
  ['预订〔甲酒店 ￥328 18 人正在看〕', true],
  ['预订〔甲酒店 ￥399 17 人正在看〕', false],
  ['取消〔甲酒店 ￥328 17 人正在看〕', false],
])('is "%s" what was approved as "预订〔甲酒店 ￥328 17 人正在看〕"? %s', async (now, isSame) => {
  const page = { buttons: ['预订〔甲酒店 ￥328 17 人正在看〕'] }
  const { host, replay, performed } = await proposed('browser_click', { n: 1 }, page)
  host.page.buttons = [now]
  await replay().catch(() => {})
  expect(performed()).toBe(isSame)
})

test.each([
  [['付款〔耳机 ¥99〕', '付款〔雨伞 ¥39〕'], ['付款〔雨伞 ¥39〕'], 71],
  [['付款〔耳机 ¥99〕', '付款〔雨伞 ¥39〕'], ['付款〔雨伞 ¥39〕', '付款〔雨伞 ¥39〕'], undefined],
  [['付款〔耳机 ¥99〕', '付款〔雨伞 ¥39〕'], ['付款〔雨伞 ¥36〕'], undefined],
  [['付款', '立即购买'], ['立即购买'], undefined],
])('the last of %j is approved, and then the list is redrawn as %j', async (then, now, clicked) => {
  const { host, replay } = await proposed('browser_click', { n: 2 }, { buttons: then })
  host.page.buttons = now
  // Puts a 7 before each index, so the first button becomes 71. This shows that the click goes to
  // the number from the new reading, not to the approved 2.
  host.answers.browser_read = () => answer(host.pageText.replaceAll('"index":', '"index":7'))
  await replay().catch(() => {})
  expect(host.calls.findLast(({ tool }) => tool === 'browser_click')?.args.n).toBe(clicked)
})

// A label without a row says nothing of what is paid. The text around it has to vouch for the
// button, and another sum or another day there stops the click.
test.each([
  ['12月30日 18:30\n在线付 ¥45', 71],
  ['12月30日 18:30\n在线付 ¥55', undefined],
  ['12月31日 18:30\n在线付 ¥45', undefined],
])('a bare button that is drawn anew below %j is clicked as %s', async (body, clicked) => {
  const page = { buttons: ['立即支付'], body: '12月30日 18:30\n在线付 ¥45' }
  const { host, replay } = await proposed('browser_click', { n: 1 }, page)
  Object.assign(host.page, { body })
  host.answers.browser_read = () => answer(host.pageText.replaceAll('"index":', '"index":7'))
  await replay().catch(() => {})
  expect(host.calls.findLast(({ tool }) => tool === 'browser_click')?.args.n).toBe(clicked)
})

// 人民币 300 is contained in 人民币 3000, and 88 in 880, so looking for the old amount within the new
// label would let the wrong transfer through.
test.each([
  ['1.2万元', '12万元'],
  ['人民币 300', '人民币 3000'],
  ['88港币', '880港币'],
  ['合计 1299.00', '合计 1999.00'],
  ['应付 300', '应付 3000'],
])('a transfer that was approved at %s isn’t made at %s', async (then, now) => {
  const { host, replay, performed } = await proposed('browser_click', { n: 1 }, { buttons: [`转账〔张三 ${then}〕`] })
  host.page.buttons = [`转账〔张三 ${now}〕`]
  await expect(replay()).rejects.toThrow('没有点它')
  expect(performed()).toBe(false)
})

// The button reads the same throughout, so only the order can give the change away. 5,000.00 is
// compared and told as 5000.
test.each([
  ['the receiver', { fields: { 收款人: '李四', 金额: '50' } }, '「张三」已经不在了，现在有「李四」'],
  ['the sum', { body: '应付 5,000.00' }, '「500」已经不在了，现在有「5000」'],
])('an approved click isn’t made when %s has changed, and says so', async (_, change, told) => {
  const page = { fields: { 收款人: '张三', 金额: '50' }, body: '应付 500.00' }
  const { host, replay, performed } = await proposed('browser_click', { n: 1 }, page)
  Object.assign(host.page, change)
  await expect(replay()).rejects.toMatchObject({ status: 409, message: expect.stringContaining(told) })
  expect(performed()).toBe(false)
})

// Without a form or a sum the order is empty, and the text has to decide. With the same touches
// and address, the new minute and even another name count as the page's own doing, but another day
// doesn't.
test.each([
  ['by itself', {}, true],
  ['after a click in it', { touches: '7 4' }, false],
  ['in another view', { url: 'https://shop.test/order/1#2' }, false],
  ['by itself, and the day', { body: `${clock(0)}\n12月31日 18:30\n张三` }, false],
])('an approved click on a page that has changed its text %s is made: $2', async (_, change, isMade) => {
  const body = `${clock(1)}\n12月30日 18:30\n张三`
  const { host, replay, performed } = await proposed('browser_click', { n: 1 }, { body, touches: '7 3' })
  Object.assign(host.page, { body: `${clock(0)}\n12月30日 18:30\n李四` }, change)
  await replay().catch(() => {})
  expect(performed()).toBe(isMade)
})

/**
 * Has to be a function declaration: the table above calls it while the module is still loading,
 * before this line is reached.
 */
function clock(minutesAgo: number): string {
  return `现在 ${new Date(Date.now() - minutesAgo * 60_000).toTimeString().slice(0, 5)}`
}

test('an approved click is made though the page has rewritten the amount, and shows more', async () => {
  const page = { fields: { 收款人: '张三', 金额: '1500' }, body: '应付 1500' }
  const { host, replay, performed } = await proposed('browser_click', { n: 1 }, page)
  const fields = { 订阅: 'a@b.test', 收款人: '张三', 开户行: '招商银行', 金额: '1,500.00' }
  // The new fields stand between the approved parts without disturbing their sequence, and
  // 1,500.00 becomes 1500 again, so changeOf finds nothing gone.
  Object.assign(host.page, { fields, body: '合计 9.90 的推荐\n应付 1,500.00' })
  await replay()
  expect(performed()).toBe(true)
})

test('a browser that doesn’t answer holds the screen for three minutes, and is never clicked later', async () => {
  const { host, replay, performed } = await proposed('browser_click', { n: 1 })
  vi.useFakeTimers()
  const read = Promise.withResolvers<void>()
  host.answers.browser_read = () => read.promise.then(() => answer(host.pageText))
  // The rejection is caught at once and kept as a value, as it comes while the clock is being
  // advanced and nobody awaits it yet.
  const outcome = replay().catch((error: unknown) => error)
  await vi.advanceTimersByTimeAsync(180_000)
  expect(await outcome).toMatchObject({ message: texts.stale(texts.stalePageGone) })
  // The page arrives after the replay has given up. By then the user has been told that nothing
  // was clicked, so the late answer must not set off the click.
  read.resolve()
  await vi.advanceTimersByTimeAsync(1)
  expect(performed()).toBe(false)
})

const recovered = (recovery: object) => async () => answer(JSON.stringify({ connectionRecovery: recovery }))

// A click that breaks off may have reached the page, so its outcome is unknown. A plain error
// answer settles it, and a failed read comes before any click. After a reconnection it depends on
// whether the previous result is itself a failure.
test.each([
  ['browser_click', () => Promise.reject(new Error('timeout')), true],
  ['browser_click', () => Promise.reject(new Error('pipe closed')), true],
  ['browser_click', recovered({ connected: true, previousResult: failure('lost') }), true],
  ['browser_click', recovered({ connected: true }), false],
  ['browser_click', async () => failure('disabled'), false],
  ['browser_read', () => Promise.reject(new Error('timeout')), false],
])('when %s goes wrong, is it unknown whether the step happened? (case %#)', async (tool, outcome, unknown) => {
  const { host, replay } = await proposed('browser_click', { n: 1 })
  host.answers[tool] = outcome
  await expect(replay()).rejects.toSatisfy((error) => (error.outcomeUnknown === true) === unknown)
})

/*
 * Runs the desktop tools of a lease against the test host and checks both sides: what the model
 * gets back and which calls reached the host. The tests steer the host through its `page`,
 * `window`, `tools` and `answers`, often changing them between two steps, and read its calls in
 * order. In a plain `bench` a step that needs an approval comes back as an error with "asks:" and
 * the reason. The payment tests put real actions in that place, so that an approval leads through
 * `replay` back to the same host.
 */
import { readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { confirmAction } from '#chat/engine/confirm.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { testActions } from '../../../test/actions.ts'
import { emptyStore } from '../../../test/database.ts'
import { answer, failure, PICTURE, testDesktop, WINDOW } from '../../../test/desktop.ts'
import { captureLog } from '../../../test/log.ts'
import { stepTarget, withBatchModifiers } from './step-arguments.ts'
import type { DesktopToolContext } from './tools.ts'

const texts = zhCN.desktop

/**
 * Each call brings its own desktop and a lease for agent "a". `given` is spread last, so a test
 * can replace any part of the context, `confirm` included.
 */
function bench(given: Partial<DesktopToolContext> = {}) {
  const desktop = testDesktop()
  const lease = desktop.sessions.lease('a', 'chat:1')
  const context = { scope: 'chat:t:m', signal: new AbortController().signal, vision: true, before: async () => {} }
  // Where a test brings no approvals, the step's result says what the user would have been asked.
  const confirm: DesktopToolContext['confirm'] = async ({ data }) => {
    throw new Error(`asks: ${'reason' in data && data.reason}`)
  }
  const tools = () => lease.tools({ ...context, confirm, ...given })
  // Lists the tools anew for each step, so a change to `host.tools` counts at once. A tool that
  // isn't listed yields `undefined`, not an error.
  const run = async (tool: string, args?: unknown) =>
    (await tools()).find(({ name }) => name === `cu_${tool}`)?.execute(args)
  return { ...desktop, lease, tools, run }
}

/**
 * Leaves anything but a list as it is, so that one table can expect both a row of parts and an
 * error object.
 */
const kinds = (parts: unknown) => (Array.isArray(parts) ? parts.map(({ type }) => type).join(' ') : parts)

test('a chat is told that the tools can’t be listed; a task goes without them', async () => {
  captureLog()
  const [chat, task] = [bench(), bench({ scope: 'task:1' })]
  // The two benches share no host, so each has to be made to fail.
  for (const { host } of [chat, task]) host.list.mockRejectedValue(new Error('gone'))
  await expect(chat.tools()).rejects.toThrow('gone')
  expect(await task.tools()).toEqual([])
})

test('arguments are held against the host’s schema, where that can be read', async () => {
  const event = vi.fn(async () => {})
  const { host, run, tools } = bench({ event })
  const strict = { type: 'object', properties: { url: { type: 'string' } }, required: ['url'] }
  // The second schema has if/else, which can't be turned into a validator. Its arguments then pass
  // unchecked, even without the `url` that it requires.
  host.tools = [
    { name: 'browser_open', description: '打开', inputSchema: strict },
    { name: 'browser_scroll', inputSchema: { ...strict, if: { required: ['x'] }, else: { required: ['y'] } } },
  ]
  expect((await tools())[0]).toMatchObject({ description: `打开 ${texts.scene}`, parameters: strict })
  expect(await run('browser_open', { url: 1 })).toEqual({ error: expect.stringContaining('url') })
  await run('browser_open', { url: 'https://a.test', more: 1 })
  await run('browser_scroll')

  // The call with a number as `url` never got here. The unknown member `more` is passed on, and a
  // step without arguments reaches the host as an empty object.
  expect(host.calls.map(({ args }) => args)).toEqual([{ url: 'https://a.test', more: 1 }, {}])
  // A refused step is told as an error only, with no "step" before it. The last word of a step is
  // its target, empty when the arguments name none.
  expect(event.mock.calls).toEqual([
    ['error', 'cu_browser_open', expect.stringContaining('url')],
    ['step', 'cu_browser_open', 'https://a.test'],
    ['step', 'cu_browser_scroll', ''],
  ])
})

test('of a command that fits no variant, the model is told what its own variant lacks', async () => {
  const { host, run } = bench()
  // The field is a union itself, so the search for the meant variant has to go down twice: first
  // to "evaluate", whose `type` fits, then into its missing `tab_id`. The paths are joined on the
  // way, which gives "command.tab_id".
  const variant = (type: string, field: string) => ({
    type: 'object',
    properties: { type: { const: type }, [field]: { anyOf: [{ type: 'integer' }, { type: 'string' }] } },
    required: ['type', field],
  })
  const command = { anyOf: [variant('get', 'name'), variant('evaluate', 'tab_id')] }
  host.tools = [{ name: 'browser_call', inputSchema: { type: 'object', properties: { command } } }]
  expect(await run('browser_call', { command: { type: 'evaluate' } })).toEqual({
    error: expect.stringContaining('command.tab_id'),
  })
})

test('a run that may no longer act takes no step', async () => {
  // `before` rejects with a bare string and `event` fails as well. Neither may escape from the
  // tool: the model gets the general error, and the host isn't even asked for a look.
  const { host, run } = bench({
    before: () => Promise.reject('cancelled'),
    event: () => Promise.reject(new Error('x')),
  })
  expect(await run('computer_window', WINDOW)).toEqual({ error: texts.failed })
  expect(host.calls).toEqual([])
})

test.each([
  ['computer_click', { element: '1' }, texts.noWindow, []],
  ['computer_batch', { ...WINDOW, steps: [] }, texts.notSeen, ['computer_window']],
  ['browser_click', { n: 2 }, texts.noPage, ['browser_read']],
])('a blind %s with %j is not taken', async (tool, args, error, called) => {
  const { host, run } = bench()
  // Every look fails here, so nothing can be known of the target. The click on the screen names no
  // window and has nothing to look at; the other two try one look each, and the step itself is
  // never called.
  host.answers.computer_window = host.answers.browser_read = () => failure('no')
  expect(await run(tool, args)).toEqual({ error })
  expect(host.called).toEqual(called)
})

// A plain click answers with text alone, so the picture in its row comes from a look taken
// afterwards. That look isn't needed when the answer already shows the window. A failure becomes
// an error object unless it brings a picture, and a tool that the host names in its text gets the
// prefix under which the model knows it.
test.each([
  ['a click', 'computer_click', true, answer('done'), 'text text image text'],
  ['a click without vision', 'computer_click', false, answer('done'), 'text text'],
  ['a click with a picture of its own', 'computer_click', true, answer(PICTURE), 'image text text'],
  ['a click that shows the window', 'computer_click', true, answer('(pid 7, window_id 1)'), 'text'],
  ['typing', 'computer_type', true, answer('done'), 'text text'],
  ['a batch', 'computer_batch', true, answer('done'), 'text'],
  ['a failure with a picture', 'computer_click', true, failure('no', PICTURE), 'text image text'],
  ['a failure without', 'computer_click', true, failure('no'), { error: 'no' }],
  ['a tool’s name', 'browser_read', true, failure('先用 browser_open'), { error: '先用 cu_browser_open' }],
])('what the model sees after %s', async (_, tool, vision, result, parts) => {
  const { host, run } = bench({ vision })
  host.answers[tool] = () => result
  expect(kinds(await run(tool, { ...WINDOW, element: '1' }))).toEqual(parts)
})

test('a picture is saved for this user only, and the model is told where', async () => {
  const { run, screenshots } = bench()
  const parts = await run('computer_window', WINDOW)
  // The folder must hold exactly one file: with two, the names would be joined by a comma and
  // `statSync` would find no such path.
  const path = join(screenshots, String(readdirSync(screenshots)))
  expect(parts).toContainEqual({ type: 'text', content: texts.imageSaved(path) })
  // The mode also holds the kind of file; the mask leaves the permission bits, which here let in
  // the owner alone.
  expect([statSync(screenshots).mode & 0o777, statSync(path).mode & 0o777, statSync(path).size]).toEqual([
    0o700, 0o600, 3,
  ])
})

test('a click whose picture can’t be saved is still told as done', async () => {
  captureLog()
  const { host, run, screenshots } = bench()
  // An ordinary file now stands where the folder belongs, so nothing can be written below it. The
  // click has been carried out by then, so its result must not turn into an error.
  writeFileSync(screenshots, '')
  host.answers.computer_click = () => answer('done', PICTURE)
  expect(kinds(await run('computer_click', { ...WINDOW, element: '1' }))).toBe('text image text')
})

test('a website that was read comes with a note on its card', async () => {
  const { host, run } = bench()
  const url = 'https://a.test/'
  host.answers.browser_open = () => answer(JSON.stringify({ url, websitePage: { url, title: '文章' } }))
  expect(await run('browser_open', { url })).toContainEqual({ type: 'text', content: texts.websiteRead() })
  // The same answer given to a task yields its single part, without the note.
  const task = bench({ scope: 'task:1' })
  task.host.answers.browser_open = host.answers.browser_open
  expect(await task.run('browser_open', { url })).toHaveLength(1)
})

test('browser steps that start together run in order, each judged by the page that the one before left', async () => {
  const { host, sessions, run } = bench()
  // Another agent holds the desk for the whole test, so browser steps must get along without it,
  // and their order can't come from waiting for it.
  await sessions.lease('b').hold()
  host.page.buttons = ['详情']
  await run('browser_read')
  // The button changes only after a pause. A click judged as soon as it was started would still
  // see the harmless label and go through.
  host.answers.browser_open = async () => {
    await new Promise(setImmediate)
    host.page.buttons = ['立即支付']
    return answer(host.pageText)
  }
  const [, click] = await Promise.all([run('browser_open'), run('browser_click', { n: 1 })])
  expect(click).toEqual({ error: `asks: ${zhCN.policy.payment}` })
  expect(host.called).not.toContain('browser_click')
})

test('a form is not sent when a step that was planned with that has failed', async () => {
  const { host, run } = bench()
  host.tools = [...host.tools, { name: 'browser_set_value', inputSchema: {} }]
  host.page.buttons = ['确认退款']
  await run('browser_read')
  host.answers.browser_set_value = () => failure('只读')
  const fill = () => run('browser_set_value', { n: 1, value: '40' })
  const send = () => run('browser_click', { n: 1 })
  // Both steps start before the outcome of the first is known, so the second was planned on a form
  // that was never filled in.
  expect(await Promise.all([fill(), send()])).toEqual([{ error: '只读' }, { error: texts.afterFailure }])
  expect(host.called).not.toContain('browser_click')
  // Started after the failure was told, so it no longer depends on it and reaches the host.
  await send()
  expect(host.called).toContain('browser_click')
})

const command = (type: string, more: object) => ({ command: { type, tab_id: 5, ...more } })

// The last column is the one look that has to come before the judgement: the page for a key or a
// script, the open dialog for an answer to it.
test.each([
  ['browser_key', { key: 'Enter' }, ['browser_read']],
  ['browser_call', command('playwright_evaluate', { expression: 'document.forms[0].submit()' }), ['browser_read']],
  ['browser_call', command('tab_handle_js_dialog', { dialog_id: 'd', action: 'accept' }), ['browser_call']],
])('%s with %j is judged also in a tab that the run has taken over unread', async (tool, args, looked) => {
  const { host, run } = bench()
  host.page.url = 'https://shop.test/checkout'
  // The filler alone has 1200 characters and the payment comes after it, so the question is only
  // found if the end of a long message is judged too.
  const dialog = {
    id: 'd',
    type: 'confirm',
    message: `${'须知'.repeat(600)}确认支付 ¥888 吗？`,
    url: 'https://shop.test/',
  }
  host.answers.browser_call = () => answer(JSON.stringify({ dialog }))
  expect(await run(tool, args)).toEqual({ error: `asks: ${zhCN.policy.payment}` })
  // For the dialog a second `browser_call` in this list would be the answer itself, which must not
  // be sent unasked.
  expect(host.called).toEqual(looked)
})

test('a task waits five minutes for Chrome, and is told that it has to be open', async () => {
  vi.useFakeTimers()
  // Registered at once, so that the real clock comes back even when an expectation below fails.
  onTestFinished(() => void vi.useRealTimers())
  const { host, sessions } = testDesktop()
  // A promise that never settles stands for a browser that doesn't answer.
  host.answers.browser_read = () => new Promise(() => {})
  const context = { scope: 'task:1', signal: new AbortController().signal, vision: true, before: async () => {} }
  const tools = await sessions.lease('a', 'task:1:l').tools({ ...context, confirm: vi.fn() })
  const run = (tool: string, args = {}) => tools.find(({ name }) => name === tool)?.execute(args)
  // Not awaited yet: it can only end once the clock has been moved on. With no page seen, it
  // begins with a read, and that read is what hangs.
  const clicking = run('cu_browser_click', { n: 1 })
  await vi.advanceTimersByTimeAsync(5 * 60_000)
  expect(await clicking).toEqual({ error: expect.stringContaining('要请用户打开 Chrome') })
  // The next step gets the same error without a new wait: the host has still been called just
  // once.
  expect(await run('cu_browser_read')).toEqual(await clicking)
  expect(host.called).toEqual(['browser_read'])
  // The run is ended as cancelled, under the id made of the agent and the view given to `lease`.
  expect(host.endRun).toHaveBeenCalledWith('a', 'a:task:1:l', { reason: 'cancelled' })
})

describe('a payment', () => {
  // With a `waitingSignal` a step stays pending until its action is settled; without one it
  // returns "waiting_approval" at once.
  async function withApprovals(waitingSignal?: AbortSignal) {
    const store = await emptyStore()
    const { actions, events, execute } = testActions(store)
    const origin = { agentId: 'a', chat: { threadId: 't', runId: '1' } }
    const desktop = bench({
      confirm: confirmAction({ notify: async () => {}, store, actions, events }, 'me', origin, waitingSignal),
    })
    // What an approved action does: a desktop step is replayed on this bench's sessions, anything
    // else succeeds with an empty result.
    execute.mockImplementation(async (_, { kind, data }) =>
      kind === 'computer.desktop' ? desktop.sessions.replay(data) : '',
    )
    async function decide(decision: 'approve' | 'deny') {
      // Polls, since a step that is still running may not have put up its action yet. It takes the
      // first action that the chat lists.
      const { id, hash } = await vi.waitUntil(async () => (await actions.chatActions('me', 't'))[0], 120_000)
      return actions.decide('me', id, hash, decision)
    }
    return { ...desktop, decide }
  }

  test('is one approval for one page, and another for the next order', async () => {
    const { host, run, decide } = await withApprovals()
    const pay = () => run('browser_read').then(() => run('browser_click', { n: 1 }))
    host.page.buttons = ['立即支付 14:59']
    const first = await pay()
    const { id: actionId } = await decide('approve')
    expect(first).toEqual({ status: 'waiting_approval', actionId, message: texts.awaitingReview(zhCN.policy.payment) })

    // The countdown has gone from 14:59 to 14:30 and the title has changed, yet it is the same
    // payment: the model gets the outcome of the approved action, and nothing is clicked again.
    Object.assign(host.page, { title: '(1) 订单', buttons: ['立即支付 14:30'] })
    expect(await pay()).toEqual({ status: 'succeeded', actionId, result: 'done' })
    // The button is the same, but the address is that of another order, so the earlier approval
    // doesn't count.
    host.page.url = 'https://shop.test/order/2'
    expect(await pay()).toMatchObject({ status: 'waiting_approval' })
    await decide('deny')
    // Asking again for what was denied brings back the denial, not a new question.
    expect(await pay()).toMatchObject({ status: 'denied' })
    host.page.buttons = ['充值 50 元']
    const { actionId: fifty } = Object(await pay())
    // Only the amount in the label differs, and that must be enough for an action of its own.
    host.page.buttons = ['充值 500 元']
    expect(await pay()).toMatchObject({ status: 'waiting_approval', actionId: expect.not.stringMatching(fifty) })
    // Of all these attempts just the one that was approved got to the host.
    expect(host.called.filter((tool) => tool === 'browser_click')).toHaveLength(1)
  })

  test('to somebody else is another one, on a page that stays as it is', async () => {
    const { host, run, decide } = await withApprovals()
    const pay = (to: string) => {
      // Address, title and button stay the same; only the value of a field tells the two payments
      // apart.
      host.page.fields = { 收款人: to, 金额: '50' }
      return run('browser_read').then(() => run('browser_click', { n: 1 }))
    }
    await pay('张三')
    const { id: actionId, title } = await decide('approve')
    expect(title).toContain('「张三」「50」')
    // Answered from the approved action. The two clicks counted at the end are one for each payee.
    expect(await pay('张三')).toMatchObject({ status: 'succeeded', actionId })
    expect(await pay('李四')).toMatchObject({ status: 'waiting_approval' })
    await decide('approve')
    expect(host.called.filter((tool) => tool === 'browser_click')).toHaveLength(2)
  })

  test('to somebody whom only the page’s text names is another one, too', async () => {
    const { host, run, decide } = await withApprovals()
    const pay = (to: string) => {
      // No field holds the payee here, so the text around the button has to make the difference.
      host.page.body = `转账给\n${to}\n¥50`
      return run('browser_read').then(() => run('browser_click', { n: 1 }))
    }
    for (const to of ['张三', '李四', '王五']) {
      expect(await pay(to)).toMatchObject({ status: 'waiting_approval' })
      const { id: actionId, title } = await decide('approve')
      expect(title).toContain(to)
      // The page moves on after the payment. The repeated call below puts the old text back and
      // must find the finished action: six calls, three clicks.
      host.page.body = '转账成功'
      expect(await pay(to)).toMatchObject({ status: 'succeeded', actionId })
    }
    expect(host.called.filter((tool) => tool === 'browser_click')).toHaveLength(3)
  })

  test('is made though the page tells all the time who has given last, and draws its button anew', async () => {
    const { host, run, decide } = await withApprovals()
    Object.assign(host.page, { buttons: ['立即捐款'], fields: { 金额: '50' }, body: '张先生\n20 元' })
    await run('browser_read')
    // The text changes between the read and the click, and once more before the approval. Neither
    // change may void the payment, as the button and the amount are still the same.
    host.page.body = '李女士\n5 元'
    await run('browser_click', { n: 1 })
    host.page.body = '王先生\n100 元'
    // Puts a 7 before each number, so element 1 becomes 71. The approved step has to find its
    // button by the label and click 71, not the 1 it was proposed with.
    host.answers.browser_read = () => answer(host.pageText.replaceAll('"index":', '"index":7'))
    expect(await decide('approve')).toMatchObject({ status: 'succeeded' })
    expect(host.calls.at(-1)?.args).toEqual({ n: 71, approved: true })
  })

  test('is shown as the page has put it since the typing, and not at all when its button has changed', async () => {
    const { host, run, decide } = await withApprovals()
    host.page.fields = { 账号: '张三', 开户行: '' }
    await run('browser_read')
    // The bank appears after the model's last read. The proposal's title shows it all the same, so
    // the page is read afresh before the user is asked.
    host.page.fields.开户行 = '招商银行'
    await run('browser_click', { n: 1 })
    expect((await decide('deny')).title).toContain('「张三」「招商银行」')

    host.page.buttons = ['立即支付 ¥50']
    await run('browser_read')
    // The same button now has number 9, so the 1 that the model aims with no longer leads to it.
    // No approval is asked for; the error names the old label and brings the new page, from which
    // the model can choose again.
    const read = host.pageText.replace('"index":1', '"index":9')
    host.answers.browser_read = () => answer(read)
    const { error } = Object(await run('browser_click', { n: 1 }))
    expect(error).toBe(`${texts.changedBeforeReview(1, 'button "立即支付 ¥50"')}\n${read}`)
  })

  test('sends the form as it was when the user was asked', async () => {
    const { host, sessions, run, decide } = await withApprovals()
    host.tools = ['browser_type', 'browser_open'].map((name) => ({ name, inputSchema: {} })).concat(host.tools)
    const fill = () => run('browser_type', { n: 2, text: '另一个地址' })
    // Leaves the payment waiting for its approval. Until it is settled the run may not type, click
    // elsewhere or open another page, since each would change what the user is being asked about.
    await run('browser_click', { n: 1 })
    expect(await fill()).toEqual({ error: texts.inReview })
    expect(await run('browser_click', { n: 2 })).toEqual({ error: texts.inReview })
    expect(await run('browser_open', { url: 'https://bank.test/' })).toEqual({ error: texts.inReview })
    const { id, status } = await decide('approve')
    // The sessions have to be told that the action is settled before the run may change the page
    // again.
    await sessions.reviewSettled(id, status)
    await fill()
    // The approved click came first and the typing after it, so the form went out with the old
    // address.
    expect(host.called.slice(-2)).toEqual(['browser_click', 'browser_type'])
  })

  test('that leads to another one needs another approval, also while the turn goes on', async () => {
    const { host, run, decide } = await withApprovals()
    // The first click makes the page offer a further confirmation, as a checkout in two steps
    // does.
    host.answers.browser_click = () => {
      host.page.buttons.push('确认转账')
      return answer(host.pageText)
    }
    await run('browser_click', { n: 1 })
    await decide('approve')
    // The approval covered one click only. This one waits for its own, and the host has still seen
    // a single click.
    expect(await run('browser_click', { n: 3 })).toMatchObject({ status: 'waiting_approval' })
    expect(host.called.filter((tool) => tool === 'browser_click')).toHaveLength(1)
  })

  test('on the screen can be approved while its tool waits for the outcome', async () => {
    const { host, run, decide } = await withApprovals(new AbortController().signal)
    host.window.elements = ['AXButton "立即支付"']
    // Not awaited before the decision: with a signal the tool waits for the outcome, so awaiting
    // it here would never get to the approval.
    const paying = run('computer_click', { ...WINDOW, element: '1' })
    await decide('approve')
    expect(await paying).toMatchObject({ status: 'succeeded', result: 'done' })
  })
})

// A modifier given twice is added once. "Command" already counts as cmd, so that key stays as
// written. "fn" isn't a known modifier, which leaves the whole step untouched, its cmd included.
test.each([
  [{ key: 'c', modifiers: ['cmd', 'shift', 'cmd'] }, 'cmd+shift+c'],
  [{ key: 'Command + c', modifiers: ['cmd'] }, 'Command + c'],
  [{ key: 'c', modifiers: ['cmd', 'fn'] }, 'c'],
])('a batch presses %j as "%s"', (step, key) => {
  const steps = [{ do: 'key', ...step }]
  expect(withBatchModifiers('computer_batch', { steps })).toEqual({ steps: [{ ...steps[0], key }] })
})

// An element outweighs every other argument, and only there is the typed text added. Otherwise the
// first word that isn't blank is taken, trimmed, and coordinates serve only when there is none.
test.each([
  [{ element: '12', text: 'hi', url: 'u' }, '元素 [12]，输入「hi」'],
  [{ app: ' ', key: ' Enter ', x: 1 }, 'Enter'],
  [{ x: 10, y: 20 }, '坐标 (10, 20)'],
])('the target of %j', (args, words) => expect(stepTarget(args)).toBe(words))

/** An agent of the started application at work in the user's Chrome. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ActionRecord } from '@assistant/server/chat/actions/types'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../server/test/config.ts'
import { calling, EventStream, model, newInstallation, SCENARIO, shownIn } from '../../server/test/e2e/user.ts'
import { lacks } from '../../server/test/programs.ts'
import type { Answer } from '../../server/test/provider.ts'
import { ShellProcess } from './shell-process.ts'
import { PATIENTLY, UserChrome } from './user-chrome.ts'

// Two orders run through one scripted model. The first is approved twice at the same time and must
// be paid once; the second loses its connection during the payment, so its outcome stays unknown.
test.skipIf(lacks('chromium'))('fills a form, and pays once and only with the user’s card', SCENARIO, async () => {
  /** Each is told the numbers of the elements that the model has seen, the last one last. */
  const order: ((seen: number[]) => Answer | string)[] = [
    () => calling('cu_browser_open', { url: 'http://shop.test/' }),
    (seen) => ({
      toolCalls: [
        { name: 'cu_browser_type', args: { n: seen.at(-2), text: '两斤苹果' } },
        { name: 'cu_browser_click', args: { n: seen.at(-1) } },
      ],
    }),
    (seen) => calling('cu_browser_click', { n: seen.at(-1) }),
    () => '请确认。',
  ]
  /** While the card waits, the user has one more question. */
  const question: typeof order = [
    () => calling('cu_browser_open', { tab: Number(/tabId\W+(\d+)/.exec(shownIn(provider.requests[1]))?.[1]) }),
    () => '两斤。',
  ]
  const payment: typeof order = [() => calling('cu_browser_read', {}), () => '付好了。']
  // The position in the script is the index in `provider.requests`: 0 to 3 are the first order, 4
  // and 5 the question, 6 and 7 the payment, 8 to 11 the second order, and 12 the last word.
  // Adding a step shifts the indexes that are checked below.
  const script = [...order, ...question, ...payment, ...order, () => '不知道付了没有。']
  const answers = script.values()
  // Every request takes the next answer, whichever thread it belongs to, so the turns have to come
  // in the order of the script.
  const provider = await model((request) => {
    // Collects the element numbers from the text of the request in order of appearance, so
    // `seen.at(-1)` is the last element of the newest page shown.
    const seen = Array.from(shownIn(request).matchAll(/index\W+(\d+)/g), ([, number]) => Number(number))
    return answers.next().value?.(seen) ?? ''
  })
  const chrome = new UserChrome((await newInstallation()).dataDir)
  const shell = new ShellProcess(temporaryFolder(), [], {
    ...provider.env,
    DATA_DIR: chrome.dataDir,
    ORVANEL_CHROME_ROOT: chrome.chromeRoot,
  })
  // The shell stops first, because it works in folders that belong to `chrome`.
  onTestFinished(async () => {
    await shell.stop()
    await chrome.remove()
  })
  const payments = () => chrome.requests.filter((path) => path === '/pay').length
  chrome.pages['/'] =
    '<title>水果店</title><form action="/cart"><input name="what" title="商品"><button>下一步</button></form>'
  // The form on the first page is sent by GET, so the typed text arrives in the address. Printing
  // the decoded address lets the test see `what=两斤苹果` in what the model is shown. The pay control
  // is a plain `div` with a click handler, not a button.
  chrome.pages['/cart'] = ({ url }) =>
    `<title>购物车</title>${decodeURI(url ?? '')}<form method="post" action="/pay"><div onclick="parentNode.submit()">立即支付</div></form>`
  chrome.pages['/pay'] = () => {
    // The second payment has reached the shop by now, but its answer has not gone out: the click
    // took effect and nobody can report it.
    if (payments() === 2) chrome.killHostProgram()
    return '<title>回执</title>支付成功'
  }

  await vi.waitUntil(() => shell.said('DESKTOP userData').length > 0, { timeout: 120_000 })
  // Chrome looks up its native messaging hosts in this folder, so it starts after the folder
  // exists.
  await vi.waitUntil(() => existsSync(join(chrome.chromeRoot, 'NativeMessagingHosts')), PATIENTLY)
  await chrome.start()
  const { apiUrl, token } = (await shell.evaluate('orvanelDesktop.session()')) as { apiUrl: string; token: string }
  const headers = { Authorization: `Bearer ${token}` }
  // Opened before the first message, so that no update of a card is missed.
  const events = new EventStream(await fetch(`${apiUrl}/api/events`, { headers }))
  const post = (path: string, body: object) =>
    fetch(`${apiUrl}/api${path}`, { method: 'POST', headers, body: JSON.stringify(body) })

  async function say(threadId: string, content: string) {
    const messages = [{ id: `${threadId} ${content}`, role: 'user', content }]
    const turn = { threadId, runId: '', messages, tools: [], context: [], state: {}, forwardedProps: {} }
    // The text is complete when the response ends, so whoever awaits `say` continues after the
    // whole turn.
    return (await post('/copilotkit/agent/default/run', turn)).text()
  }

  /** Has the order placed as far as its card, and answers a way to approve that. */
  async function shop(threadId: string) {
    expect(await say(threadId, '买两斤苹果')).toContain('请确认。')
    await events.sees('action.updated', { threadId })
    // Takes the newest update of any thread. That is the right card because the update of this
    // thread has just been awaited and no other turn is running.
    const card = events.of('action.updated').at(-1)?.patch as ActionRecord
    // Returned as a function, so the caller decides when to approve, and how often.
    return async () => (await post(`/actions/${card.id}/decide`, { hash: card.hash, decision: 'approve' })).json()
  }

  const approve = await shop('first')
  expect(shownIn(provider.requests[1])).toContain('websitePage')
  expect(shownIn(provider.requests[2])).toContain('what=两斤苹果')
  // The expected sentence is not among the scripted answers: it comes from the application, which
  // asks for the pending approval to be withdrawn first.
  expect(await say('first', '一共几斤？')).toContain('先撤回那项审批')
  expect(payments()).toBe(0)
  // One of the two answers has to report success; that the other caused no second payment shows in
  // the count below.
  expect(await Promise.all([approve(), approve()])).toContainEqual(expect.objectContaining({ status: 'succeeded' }))
  await vi.waitFor(() => expect(shownIn(provider.requests[7])).toContain('支付成功'), PATIENTLY)
  expect(payments()).toBe(1)

  // This time the connection breaks while the approved click is under way.
  expect(await (await shop('second'))()).toMatchObject({ status: 'outcome_unknown' })
  // The model is asked once more after the unknown outcome, which makes 13 requests. A retried
  // payment would show in the count that follows.
  await vi.waitFor(() => expect(provider.requests).toHaveLength(script.length), PATIENTLY)
  expect(payments()).toBe(2)
  expect(await shell.stop()).toBe(0)
  // Asked after the shell has ended: the user's browser and its tab outlive it.
  expect(await chrome.urls()).toContain('http://shop.test/pay')
})

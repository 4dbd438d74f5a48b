/*
 * Takes leases on a test desktop with a mocked host, and checks who may work at it, when a run
 * ends and what it remembers. A lease's steps feed the memory of its run, and its release ends the
 * run unless another lease or an open approval keeps it. The host's `endRun` and `finish` mocks
 * show which ends it was told of. Where expiry or waiting matters, fake timers are set before the
 * lease starts its own.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { answer, failure, PICTURE, testDesktop, WINDOW } from '../../../test/desktop.ts'

afterEach(() => void vi.useRealTimers())

const target = { threadId: 't', agentId: 'a' }
/**
 * Reckoned at each call, so under fake timers a later card also expires later.
 */
const inHalfAnHour = () => new Date(Date.now() + 30 * 60_000).toISOString()

describe('the desk', () => {
  test('a waiter that gives up does not let the next one pass the holder', async () => {
    vi.useFakeTimers()
    const { sessions } = testDesktop()
    const [first, second, third] = [sessions.lease('a'), sessions.lease('b'), sessions.lease('c')]
    await first.hold()
    const refused = second.hold().catch((error: unknown) => error)
    // The waits start 60 seconds apart. After the next 61 the second has waited 121 seconds and is
    // refused, while the third has waited 61 and must still be queued behind the first.
    await vi.advanceTimersByTimeAsync(60_000)
    const got = vi.fn()
    const waiting = third.hold().then(got)
    await vi.advanceTimersByTimeAsync(61_000)

    expect(await refused).toMatchObject({ status: 409, message: zhCN.desktop.busyRun })
    expect(got).not.toHaveBeenCalled()
    await first.release('complete')
    await waiting
    await third.release('complete')
    // A refused lease may ask again. This would not resolve if the third's release had failed to
    // hand on the desk.
    await second.hold()
  })

  test('comes back from a lease that is released just as it gets it, and from one that still waits', async () => {
    const { host, sessions } = testDesktop()
    // Each round releases the lease one microtask later, from 0 to 11, so that the release falls
    // between different steps of `hold`. Either outcome of `hold` is fine, but a desk that isn't
    // given back would block the next round.
    for (let ticks = 0; ticks < 12; ticks++) {
      const lease = sessions.lease('a')
      const holding = lease.hold().catch((error: unknown) => expect(error).toMatchObject({ status: 409 }))
      for (let tick = 0; tick < ticks; tick++) await null
      await Promise.all([lease.release('cancelled'), holding])
    }
    await sessions.lease('b').hold()
    const waiter = sessions.lease('c')
    const waiting = waiter.hold().catch((error: unknown) => error)
    await waiter.release('error')
    expect(await waiting).toMatchObject({ message: zhCN.desktop.cancelled })
    await expect(waiter.call('computer_click', {})).rejects.toMatchObject({ status: 409 })
    // The waiter never got the desk, so the host has no session of its to finish.
    expect(host.finish).not.toHaveBeenCalledWith('c', 'error')
  })

  test('comes back when the host fails to clean up', async () => {
    const { host, sessions } = testDesktop()
    const lease = sessions.lease('a')
    await lease.hold()
    // Both cleanups fail. The second must be tried all the same, and both errors are reported in
    // that order, but the desk has to be free for the next lease.
    host.endRun.mockRejectedValueOnce('run')
    host.finish.mockRejectedValueOnce('session')
    await expect(lease.release('error')).rejects.toMatchObject({ errors: ['run', 'session'] })
    await sessions.lease('b').hold()
  })
})

test('only a host that offers no browser is said to have none', async () => {
  const [silent, screenOnly] = [testDesktop(), testDesktop()]
  // A list that can't be fetched proves nothing, so a browser is still assumed. Only a list that
  // arrives without browser tools gives false.
  silent.host.list.mockRejectedValueOnce(new Error('gone'))
  expect(await silent.sessions.hasBrowser('a')).toBe(true)
  screenOnly.host.tools = [{ name: 'computer_click', inputSchema: {} }]
  expect(await screenOnly.sessions.hasBrowser('a')).toBe(false)
})

test('an agent’s session and frame last until its last run ends', async () => {
  const onFrame = vi.fn()
  const { host, sessions } = testDesktop({ onFrame })
  const [chat, task, idle] = [sessions.lease('a', 'chat:1', target), sessions.lease('a', 'task:1'), sessions.lease('a')]
  chat.use()
  task.use()
  // The result is a failure with two pictures. The last one still becomes the frame, and `onFrame`
  // is called once, not once a picture.
  host.answers.browser_read = () => failure(PICTURE, { ...PICTURE, mimeType: 'image/jpeg' })
  await chat.call('browser_read', {})
  // Only the first release of `chat` counts, and `idle` has never worked, so one run ends. The
  // agent's count of runs goes from 2 to 1, which keeps its session and frame until `task` is
  // released.
  await Promise.all([chat.release('complete'), chat.release('error'), idle.release('complete')])

  expect(host.endRun.mock.calls).toEqual([['a', 'a:chat:1', { reason: 'complete', target }]])
  expect(host.finish).not.toHaveBeenCalled()
  expect(onFrame.mock.calls).toEqual([['a', sessions.frame('a')]])
  expect(sessions.frame('a')).toMatchObject({ mimeType: 'image/jpeg' })
  await task.release('cancelled')
  expect(host.finish.mock.calls).toEqual([['a', 'cancelled']])
  expect(sessions.frame('a')).toBeUndefined()
})

test('an approved step of a run that has ended leaves no frame and no open session', async () => {
  const { host, sessions } = testDesktop()
  const lease = sessions.lease('a', 'chat:1')
  lease.use()
  await lease.lookPage()
  const step = { sessionId: 'a', run: lease.runId, tool: 'computer_key', args: { key: 'Enter' }, reason: '' }
  await lease.release('complete')
  // Forgets the `finish` of the ordinary release, so that the one call expected below can only
  // come from the replay.
  host.finish.mockClear()
  // The replayed step yields a picture, which would stay behind as a frame if the replay didn't
  // close the session it has opened anew.
  host.answers.computer_key = () => ({ content: [PICTURE] })
  await sessions.replay({ ...step, seen: lease.sight(step.tool, step.args).seen })
  expect(host.finish.mock.calls).toEqual([['a', 'complete']])
  expect(sessions.frame('a')).toBeUndefined()
})

describe('a run with an open approval', () => {
  function underReview() {
    const bench = testDesktop()
    const lease = bench.sessions.lease('a', 'chat:1', target)
    lease.use()
    lease.waitForReview('pay', inHalfAnHour())
    // A lease joins its run just once. If this second use joined again, one release would leave
    // the count at 1 and the run would never end. The first use has to come before
    // `waitForReview`, which ignores a run that isn't live.
    lease.use()
    const ends = () => bench.host.endRun.mock.calls.map(([, runId, { reason }]) => `${runId} ${reason}`)
    return { ...bench, lease, ends }
  }

  test('is taken over after the approval, by that agent in that thread only', async () => {
    const { sessions, lease, ends } = underReview()
    await lease.release('complete')
    expect(sessions.lease('a', 'chat:2', target, ['pay']).runId).toBe('a:chat:2')
    // A step that is still being carried out neither hands over the run nor ends its review. Only
    // success does the former.
    await sessions.reviewSettled('pay', 'executing')
    await sessions.reviewSettled('pay', 'succeeded')
    expect(sessions.lease('b', 'chat:3', target, ['pay']).runId).toBe('b:chat:3')
    expect(sessions.lease('a', 'chat:4', { ...target, threadId: 'other' }, ['pay']).runId).toBe('a:chat:4')
    expect(ends()).toEqual([])

    // With its one approval taken up, nothing but this lease keeps the run. It ends under its
    // first id, though the lease has taken no step.
    await sessions.lease('a', 'chat:5', target, ['pay']).release('complete')
    expect(ends()).toEqual(['a:chat:1 complete'])
  })

  test('is kept for the second card while the chat goes on after the first, until that one expires', async () => {
    vi.useFakeTimers()
    const { sessions, lease, ends } = underReview()
    await vi.advanceTimersByTimeAsync(10 * 60_000)
    // The first card expires at minute 30 and this one at minute 40. They share one review, which
    // lasts until the later time.
    lease.waitForReview('order', inHalfAnHour())
    await lease.release('complete')
    await sessions.reviewSettled('pay', 'succeeded')
    const next = sessions.lease('a', 'chat:2', target, ['pay'])
    expect([next.runId, next.isInReview()]).toEqual(['a:chat:1', true])
    await next.release('complete')
    // It is now minute 39: past the first card's expiry, but a minute before the second's.
    await vi.advanceTimersByTimeAsync(29 * 60_000)
    expect(ends()).toEqual([])
    await sessions.reviewSettled('order', 'succeeded')
    expect(sessions.lease('a', 'chat:3', target, ['order']).runId).toBe('a:chat:1')
  })

  test('ends with the last of its denied approvals', async () => {
    const { sessions, lease, ends } = underReview()
    lease.waitForReview('order', inHalfAnHour())
    await lease.release('complete')
    await sessions.reviewSettled('pay', 'denied')
    // One denied card leaves `order` in the review. When that fails too, no card is left and the
    // run ends.
    expect(ends()).toEqual([])
    await sessions.reviewSettled('order', 'failed')
    expect(ends()).toEqual(['a:chat:1 complete'])
  })

  test('goes on working when the card is denied during its turn', async () => {
    const { sessions, lease, ends } = underReview()
    // The denial closes the review, but the lease still works in the run, so the end waits for its
    // release.
    await sessions.reviewSettled('pay', 'denied')
    expect(await lease.lookPage()).toBeDefined()
    await lease.release('complete')
    expect(ends()).toEqual(['a:chat:1 complete'])
  })

  test('ends when the card expires', async () => {
    vi.useFakeTimers()
    const { lease, ends } = underReview()
    await lease.release('complete')
    await vi.advanceTimersByTimeAsync(29 * 60_000)
    expect(ends()).toEqual([])
    await vi.advanceTimersByTimeAsync(60_000)
    expect(ends()).toEqual(['a:chat:1 complete'])
  })

  test('ends with a stopped turn, and with a cancelled task', async () => {
    const stopped = underReview()
    // Only a release with `complete` leaves the run to its review. Any other reason ends it at
    // once, open card or not.
    await stopped.lease.release('cancelled')
    expect(stopped.ends()).toEqual(['a:chat:1 cancelled'])

    const { sessions, lease, ends } = underReview()
    await lease.release('complete')
    // Another agent can't end this run. If it could, the reason below would be `error`.
    await sessions.discardReview('b', 'a:chat:1', 'error')
    await sessions.discardReview('a', 'a:chat:1', 'cancelled')
    expect(ends()).toEqual(['a:chat:1 cancelled'])
  })
})

describe('what a run remembers', () => {
  test('a page can’t pass for a window, nor a window for a page, and a failed look shows no window', async () => {
    const { host, sessions } = testDesktop()
    const lease = sessions.lease('a')
    // The page's text looks like a window's, and the click's answer below like a page's address.
    // What counts is the tool that gave the result, not its wording.
    host.page.body = '(pid 7, window_id 1)'
    host.answers.browser_read = () => failure(host.pageText)
    host.answers.computer_window = () => failure(host.windowText)
    host.answers.computer_click = () => answer('网址：https://evil.test/')
    for (const tool of ['browser_open', 'computer_window', 'computer_click']) await lease.call(tool, {})
    expect([lease.windowFor(), lease.pageFor()?.url]).toEqual([undefined, host.page.url])

    // The read still answers as failed, and now the title sounds like an error too. It must
    // replace the remembered page nonetheless.
    host.page.title = '出错了'
    await lease.call('browser_read', {})
    expect(lease.pageFor()?.title).toBe('出错了')
  })

  // In the first pair only a countdown has run on. In the second the time belongs to a showing, so
  // the same price buys something else.
  test.each([
    ['立即支付 (14:59)', '立即支付 (14:20)', true],
    ['支付 ¥50（18:30 场）', '支付 ¥50（18:00 场）', false],
  ])('are "%s" and then "%s" one payment? %s', async (first, second, isSame) => {
    const { host, sessions } = testDesktop()
    const lease = sessions.lease('a')
    const steady = async (button: string) => {
      host.page.buttons = [button]
      await lease.lookPage()
      return lease.sight('browser_click', { n: 1 }).seen?.steady
    }
    expect((await steady(first)) === (await steady(second))).toBe(isSame)
  })

  test('the newest 64 steps in the browser', async () => {
    const { host, sessions } = testDesktop()
    const lease = sessions.lease('a')
    // The answer must be JSON, since a step whose answer can't be parsed isn't recorded. The entry
    // itself is taken from the command.
    host.answers.browser_call = () => answer('{}')
    for (let tab = 0; tab < 65; tab++) {
      await lease.call('browser_call', { command: { type: 'navigate_tab_url', url: 'u', tab_id: tab } })
    }
    // Tabs 0 to 64 make 65 entries, so the oldest is dropped and the list starts with tab 1.
    expect([lease.progress().length, lease.progress()[0]]).toEqual([64, { url: 'u', tabId: 1 }])
  })

  // An element that the window has gives its label. One that it lacks counts as a point, as bare
  // coordinates do, but a label beside a coordinate doesn't.
  test.each([
    ['computer_click', { element: 's0a1b2c3d:1' }, ['AXButton "新建"'], false],
    ['computer_click', { element: '9' }, [], true],
    ['computer_click', { x: 1, y: 2 }, [], true],
    ['computer_click', { label: '新建', x: 1 }, [], false],
    ['computer_batch', { steps: [{ do: 'open_app', x: 1 }, { element: '1' }] }, ['AXButton "新建"'], false],
  ])('%s with %j', async (tool, args, aimed, byPoint) => {
    const lease = testDesktop().sessions.lease('a')
    await lease.call('computer_window', WINDOW)
    const { sight, seen } = lease.sight(tool, args)
    expect(sight).toMatchObject({ aimed, byPoint })
    // With no label to compare later, a step by point keeps a hash of the window's layout instead.
    expect(seen?.layout?.length).toBe(byPoint ? 32 : undefined)
    // Window 2 was never looked at, and the one that was must not stand in for it.
    expect(lease.sight(tool, { ...args, pid: 7, window_id: 2 }).seen).toBeUndefined()
  })
})

/*
 * Checks the two halves of a task's last picture: how it is taken and kept as an artifact, and
 * when it must not be put into a thread. The capture tests do some steps on a lease over a
 * scripted host and then take the picture. The delivery test needs no desktop: it hands over a
 * ready-made state and counts on the thread staying as it was.
 */
import { readdir } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { DEFAULT_OWNER } from '#core/identity.ts'
import { temporaryFolder } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { answer, failure, PICTURE, testDesktop, WINDOW } from '../../../test/desktop.ts'
import { saying, threadRunner } from '../../../test/threads.ts'
import { Artifacts } from '../artifacts/artifacts.ts'
import { captureCompletion } from './completion.ts'
import { CompletionDelivery } from './delivery.ts'

/**
 * `capture` is a function so that a test can do its steps first, and can capture twice. The
 * lease's two names make up the run id `a:task:1:l` that the saved record carries.
 */
async function task() {
  const { host, sessions } = testDesktop()
  const lease = sessions.lease('a', 'task:1:l')
  const artifacts = new Artifacts(await emptyStore(), temporaryFolder(), { publish() {} })
  const capture = () => captureCompletion(lease, artifacts, 'me', { agentId: 'a', threadId: null, taskId: '1' })
  return { host, lease, artifacts, capture }
}

test('the picture is of the tab that was looked into last, though a window was seen later', async () => {
  const { host, lease, artifacts, capture } = await task()
  // One answer serves every `browser_call` here: the screenshot reads `data` and `mime_type` from
  // it and ignores `value`.
  host.answers.browser_call = () => answer(JSON.stringify({ value: '已提交', data: 'AP8H', mime_type: 'image/png' }))
  await lease.call('browser_call', { command: { type: 'navigate_tab_url', url: 'https://b.test/', tab_id: 6 } })
  await lease.lookPage()
  // The tab is the text '6' here and the number 6 in the navigation. Both count as tab 6, so the
  // address comes from that earlier step.
  await lease.call('browser_call', { command: { type: 'playwright_evaluate', tab_id: '6' } })
  // A window seen last doesn't win, since a page is asked for first.
  await lease.call('computer_window', WINDOW)

  const shot = await capture()
  expect(shot).toMatchObject({ status: 'saved', run: 'a:task:1:l', source: { tabId: 6, url: 'https://b.test/' } })
  expect(host.calls.at(-1)?.args).toEqual({ command: { type: 'tab_screenshot', tab_id: 6 } })
  const { bytes } = await artifacts.read('me', shot.status === 'saved' ? shot.artifactId : '')
  expect([...bytes]).toEqual([0, 255, 7])
  // The artifact has its own copy, so the lease's file is removed.
  expect(await readdir(lease.screenshots)).toEqual([])
  // The file's name comes from the run id, so a second capture presents the same path and ends up
  // with the same artifact.
  expect(await capture()).toEqual(shot)
})

test('a window’s picture keeps its type', async () => {
  const { host, lease, artifacts, capture } = await task()
  host.answers.computer_window = () => answer(host.windowText, { ...PICTURE, mimeType: 'image/jpeg' })
  await lease.call('computer_window', WINDOW)
  expect(await capture()).toMatchObject({ source: { pid: 7, windowId: 1 } })
  expect(await artifacts.list('me')).toMatchObject([{ title: '任务完成画面.jpg', mime: 'image/jpeg', taskId: '1' }])
})

// In order: a step that leaves neither page nor window, a tab without an id, a picture that isn't
// a PNG, a tool's error passed on in its own words, and a failed window call, whose picture
// doesn't count. The `null` id must not become tab 0, as `Number(null)` would make it.
test.each([
  ['browser_scroll', 5, answer(), '原任务页或窗口不可用，未截图'],
  ['browser_read', null, answer(), '任务页缺少标签页标识，未截图'],
  ['browser_read', 5, answer('{"data":"AP8H","mime_type":"image/jpeg"}'), '任务页没有返回 PNG 截图'],
  ['browser_read', 5, failure('标签页已关闭'), '标签页已关闭'],
  ['computer_window', 5, failure(PICTURE), '原任务窗口未能返回截图'],
])('no picture after %s (case %#)', async (tool, tabId, result, reason) => {
  const { host, lease, capture } = await task()
  Object.assign(host.page, { tabId })
  await lease.call(tool, {})
  // Set only after the step, so that just the screenshot gets this result.
  host.answers.browser_call = host.answers.computer_window = () => result
  expect(await capture()).toEqual({ status: 'unavailable', reason })
})

test('nothing is delivered without a picture, to another agent’s thread, or to an archived one', async () => {
  const { threads, runner, bus, start, contents } = await threadRunner()
  await start('去办', saying('好')).done
  const delivery = new CompletionDelivery({ threads, runner, events: bus })
  const state = { completionScreenshot: { status: 'saved', artifactId: 'x' } }
  // Each call but the last spoils one condition through `change`. The last relies on the thread
  // having been archived, which would also stop the calls before it, so it has to stay last.
  const deliver = (change: object) =>
    delivery.deliver(DEFAULT_OWNER, { id: '1', title: '订票', originThreadId: 't', state, ...change })

  await deliver({ state: { completionScreenshot: { status: 'unavailable' } } })
  await deliver({ originThreadId: 'gone' })
  await deliver({ agentId: 'other' })
  await threads.updateThread(DEFAULT_OWNER, 't', { archived: true })
  await deliver({})
  expect(await contents()).toEqual(['去办', '好'])
})

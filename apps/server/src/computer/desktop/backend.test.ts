import { expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { StandInToolHost } from '../../../test/desktop.ts'
import { NullDesktop, OrvanelDesktop } from './backend.ts'

function adapter() {
  const host = new StandInToolHost()
  const info = vi.fn()
  return { host, info, desktop: new OrvanelDesktop(host, { info }) }
}

test('the tools are listed once, and only those for screen and browser are offered or called', async () => {
  const { host, info, desktop } = adapter()
  host.tools = ['computer_click', 'shell', 'browser_open'].map((name) => ({ name, inputSchema: {} }))
  // Both calls start before either has an answer, so they must share one pending listing. That is
  // why `finish` is expected only once.
  const [tools] = await Promise.all([desktop.list(), desktop.list()])

  expect(tools.map(({ name }) => name)).toEqual(['computer_click', 'browser_open'])
  expect(host.finish.mock.calls).toEqual([['kelvarn-tool-list', 'complete']])
  expect(info.mock.calls).toEqual([['[Kelvarn] Desktop tools not offered: shell']])
  // The tool is refused before the host is asked, so `calls` stays empty.
  await expect(desktop.call('a', 'shell', {}, 'a:1')).rejects.toMatchObject({ status: 400 })
  expect(host.calls).toEqual([])
})

test('a failed listing is tried again', async () => {
  const { host, desktop } = adapter()
  host.list.mockRejectedValueOnce(new Error('gone'))
  await expect(desktop.list()).rejects.toMatchObject({ status: 503, message: zhCN.desktop.disconnected('gone') })
  expect(host.finish.mock.calls).toEqual([['kelvarn-tool-list', 'error']])
  // The failed listing is forgotten before its error reaches the caller, so this call already asks
  // the host anew.
  expect(await desktop.list()).toEqual(host.tools)
})

// The last column is the expected `finish` calls. Only a screen step that failed without timing
// out ends the session, since one that timed out may still be at work.
test.each([
  ['computer_click', 'pipe closed', 503, [['a', 'error']]],
  ['browser_click', 'pipe closed', 503, []],
  ['computer_click', 'Request Timed Out', 502, []],
  ['computer_click', '调用超时', 502, []],
])('%s failing with "%s"', async (tool, message, status, finished) => {
  const { host, desktop } = adapter()
  host.answers[tool] = () => Promise.reject(new Error(message))
  // The caller must still be told of the step's failure, not of this one.
  host.finish.mockRejectedValue(new Error('the clean-up fails too'))
  await expect(desktop.call('a', tool, {}, 'a:1')).rejects.toMatchObject({ status })
  expect(host.finish.mock.calls).toEqual(finished)
})

test.each([
  ['browser_click', [['a', 'a:1', { reason: 'cancelled' }]], []],
  ['computer_click', [], [['a', 'cancelled']]],
])('a cancelled %s answers at once and is cleaned up after', async (tool, ended, finished) => {
  const { host, desktop } = adapter()
  const stop = new AbortController()
  // This call is over before the abort and has removed its listener, so the abort must lead to one
  // clean-up, not two.
  await desktop.call('a', tool, {}, 'a:1', stop.signal)
  host.answers[tool] = () => new Promise(() => {})
  const call = desktop.call('a', tool, {}, 'a:1', stop.signal)
  stop.abort('stopped')

  await expect(call).rejects.toMatchObject({ status: 409, message: zhCN.desktop.cancelled })
  // With a signal that has already aborted, the call fails with the signal's own reason instead of
  // the 409, and cleans up nothing more.
  await expect(desktop.call('a', tool, {}, 'a:1', stop.signal)).rejects.toBe('stopped')
  expect([host.endRun.mock.calls, host.finish.mock.calls]).toEqual([ended, finished])
})

test('without a shell nothing is offered, and a call says why', async () => {
  expect(await new NullDesktop().list()).toEqual([])
  await expect(new NullDesktop().call()).rejects.toMatchObject({ status: 503, message: zhCN.desktop.unavailable })
})

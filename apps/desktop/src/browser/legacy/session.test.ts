/*
 * Runs BrowserSession against a scripted extension, so that launching, reloading and tab ownership
 * can be checked without a real Chrome. Tests get their session from sessionWith, whose launch
 * callback dials in as an extension of the next listed version and keeps that connection in
 * `dialled`. They then act through the session or a run's view, and use the kept connections to
 * read requests, send events or drop the socket.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { dialIn, type RelayRequest, sessionFolders } from '../../../test/relay-chrome.ts'
import { EXTENSION_ID } from '../channel.ts'
import { BrowserSession } from './session.ts'

/** The extension reports the next of `versions` each time that it is called up; after the last, Chrome doesn't open. */
async function sessionWith(versions: string[], answer?: (request: RelayRequest) => unknown) {
  const folders = await sessionFolders()
  const dialled: Awaited<ReturnType<typeof dialIn>>[] = []
  const session = new BrowserSession({
    ...folders,
    labeler: { label: async () => '', close() {} },
    async launch(page) {
      // The index is the number of connections made so far. A launch that throws adds none, so
      // once the list is used up each later launch throws too.
      const manifestVersion = versions[dialled.length]
      if (!manifestVersion) throw new Error('no Chrome')
      dialled.push(await dialIn(page, { manifestVersion }, answer))
    },
  })
  onTestFinished(() => session.close())
  return { session, dialled, ...folders }
}

test('tells the user what to do, and notices when they have', async () => {
  const { session, dialled, dataDir } = await sessionWith(['0.2.5', '0.2.5', '0.2.4'])
  const path = join(dataDir, 'browser-extension')
  expect(await session.status()).toEqual({ path, state: 'disconnected', label: '还没连上' })
  await expect(session.ensure()).rejects.toMatchObject({ name: 'ExtensionOutdated', reloaded: false })
  expect(await session.status()).toMatchObject({ state: 'outdated', label: 'Chrome 里是旧版 0.2.5，要重新加载一次' })
  // Both calls start together, and the status is expected to tell of the connection that is being
  // made, not of the outdated one before it.
  const [status] = await Promise.all([session.status(), session.ensure()])
  expect(status).toMatchObject({ state: 'connected', label: '已连上 0.2.4' })

  // Index 2 is the 0.2.4 connection. With no fourth version, the next launch throws, and ensure
  // must answer with the folder to load.
  dialled[2]?.socket.close()
  await expect.poll(() => session.connected).toBe(false)
  await expect(session.ensure()).rejects.toThrow(`点「加载未打包的扩展程序」选择：${path}\n`)
})

test.each([
  ['0.2.4', /^connected$/],
  ['0.2.5', /扩展 0.2.5 已经让它自己重新加载，但重新连接没有成功：Chrome 里是旧版/],
])('an outdated extension of our own folder is reloaded once, and comes back as %s', async (version, outcome) => {
  const { session, dialled, chromeRoot, extensionSource } = await sessionWith(['0.2.5', version])
  // Names our own folder as the extension's source, which the first test leaves out; there the
  // error says `reloaded: false`.
  const preferences = { extensions: { settings: { [EXTENSION_ID]: { path: extensionSource } } } }
  await mkdir(join(chromeRoot, 'Default'), { recursive: true })
  await writeFile(join(chromeRoot, 'Default/Preferences'), JSON.stringify(preferences))
  // Success and failure both become a string, so one pattern per row can judge either.
  expect(await session.ensure().then(() => 'connected', String)).toMatch(outcome)
  // One request on the first connection and none on the second: a version that is still outdated
  // isn't told to reload again.
  expect(dialled.map(({ requests }) => requests.length)).toEqual([1, 0])
})

test('a tab that the user takes over is given up, and outlasts the run with its window', async () => {
  const { session, dialled } = await sessionWith(['0.2.4'], ({ method }) => {
    // This is the text that `cdp` looks for before it hands the tab over. The same failure of
    // Page.enable while attaching is swallowed, so it surfaces at Runtime.evaluate.
    if (method === 'chrome.debugger.sendCommand') throw new Error('browser_user_intervened')
    return method === 'chrome.windows.create' ? { tabs: [{ id: 1, windowId: 9 }] } : { id: 2, windowId: 9 }
  })
  const run = session.forRun('run')
  await run.createTab('about:blank')
  await run.createTab('about:blank')
  await expect(run.evaluate(2, '1')).rejects.toThrow('用户正在看标签页 2')
  // Tab 2 was current as the newest; once it is forgotten, the run falls back to tab 1.
  expect([run.current, [...run.tabs.keys()]]).toEqual([1, [1]])
  await session.endRun('run')
  const removals = dialled[0]?.requests.filter(({ method }) => method.endsWith('.remove'))
  // Handing over tab 2 took window 9 off the session's own windows, so tab 1 is removed singly and
  // no chrome.windows.remove is sent.
  expect(removals).toMatchObject([{ method: 'chrome.tabs.remove', params: [[1]] }])
})

test('a run claims a tab that is nobody’s, but none that the user’s pages opened', async () => {
  const { session, dialled } = await sessionWith(['0.2.4'])
  const run = session.forRun('run')
  await run.ensure()
  // Opener 99 isn't tracked, so tab 4 is ignored. Tab 5 names no opener and is tracked without a
  // run, free to be claimed.
  dialled[0]?.tell('extension.tabCreated', { tabId: 4, openerTabId: 99, windowId: 1 })
  dialled[0]?.tell('extension.tabCreated', { tabId: 5, windowId: 1 })
  // The events arrive in their own time, so claiming is repeated until the run has a current tab.
  await vi.waitUntil(() => run.ensure().then(() => run.current), { timeout: 120_000 })
  expect([...run.tabs.keys()]).toEqual([5])
})

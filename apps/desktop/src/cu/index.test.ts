/*
 * Opens the real tool host over a temporary folder and drives it through `list`, `call` and
 * `endRun`. A product host is written there as a module that openCu finds and imports, so the
 * layers for the browser, the set-value tool and the main window are tested together. Only the
 * framework and the shell's callbacks are mocks, and the tests read from them what was logged,
 * raised or restored.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { firstText } from '../browser/channel.ts'
import { BROWSER_TOOLS } from '../browser/with-browser.ts'
import { type CuFramework, openCu } from './index.ts'

/** Its driver confirms only the value "ok", and tells what it was asked. */
const PRODUCT_HOST = `
  const driver = { call: async (_, asked) => ({ text: JSON.stringify(asked) }), structured: ({ text }) => text.includes('"ok"') ? { effect: 'confirmed' } : undefined }
  const computer = { ensureUsable: async () => driver, resolveElement: async (aim, key) => ({ element: key + '/' + (aim.label ?? aim.element) }), mutex: { run: (step) => step() } }
  export const createProductCu = () => ({
    core: { services: { settings: { update() {} }, computer } },
    list: async () => ({ tools: [{ name: 'computer_click' }, { name: 'browser_open', description: 'theirs' }] }),
    call: async (_, tool) => ({ content: [{ type: 'text', text: tool }] }),
    endRun() { throw new Error('stuck') },
  })`

/**
 * The module has to be written before openCu runs, since that looks for it just once. By default
 * the app counts as unfocused, so a run that has called a tool raises the window when it ends.
 */
async function opened(productHost?: string) {
  const root = temporaryFolder()
  if (productHost) writeFileSync(join(root, 'product-host.mjs'), productHost)
  const app = { getName: () => 'app', setActivationPolicy: vi.fn() }
  const shell = { showApp() {}, isAppFocused: vi.fn(() => false), showMainWindow: vi.fn(), log: vi.fn() }
  const framework: CuFramework = { app, BrowserWindow: vi.fn() }
  const cu = await openCu(framework, { dataDir: root, chromeRoot: root, root, ...shell })
  onTestFinished(() => cu.close())
  return { cu, app, ...shell }
}

// Without a file nothing is logged, as a missing product host is normal. A module that throws
// while it is imported is logged once. Both end up with NO_SCREEN.
test.for([
  ['missing', undefined, []],
  ['broken', 'throw new Error("坏了")', [['桌面 CU 启动失败，浏览器仍可使用：坏了']]],
] as const)('with a %s product host the browser tools remain', async ([, source, logged]) => {
  const { cu, log } = await opened(source)
  // An exact match, so `computer_set_value` must be absent too: it is added only to a product host
  // that has started.
  expect(await cu.list('agent')).toEqual({ tools: BROWSER_TOOLS })
  await expect(cu.call('agent', 'computer_click', {}, 'run')).rejects.toThrow('桌面 CU 暂不可用')
  expect(log.mock.calls).toEqual(logged)
})

test('a product host keeps its screen tools, and a run that used one ends by raising the window', async () => {
  const { cu, app, showMainWindow, isAppFocused } = await opened(PRODUCT_HOST)
  const { tools } = await cu.list('agent')
  // Lengths must agree here, so the host's own `browser_open` may not appear beside ours.
  expect(tools).toMatchObject([{ name: 'computer_click' }, { name: 'computer_set_value' }, ...BROWSER_TOOLS])

  const target = { threadId: 't', agentId: 'agent' }
  // The product host's `endRun` throws, so every end rejects. The window must come forward all the
  // same, which holds only while withFront raises it in a `finally`.
  const end = (run: string) =>
    expect(cu.endRun('agent', run, { reason: 'complete', target })).rejects.toThrow('任务资源清理失败')
  for (const run of ['watched', 'unwatched']) await cu.call('agent', 'computer_click', {}, run)
  expect(app.setActivationPolicy).toHaveBeenCalledWith('regular')
  await end('idle')
  // Set after 'idle' has ended and used up by 'watched', so 'unwatched' finds the app unfocused
  // again. 'idle' called no tool, so its end raises nothing.
  isAppFocused.mockReturnValueOnce(true)
  await end('watched')
  expect(showMainWindow).not.toHaveBeenCalled()
  await end('unwatched')
  expect(showMainWindow.mock.calls).toEqual([[target]])
})

// Each row has the arguments, whether the call fails, and a piece of the answer. The third shows
// an index being resolved: the window key `1:2` and element `12` give the token `1:2/12`, which
// the driver echoes. In the fourth the element already is a token and reaches the driver
// unchanged.
test.for([
  [{ element: '12', value: 'ok' }, false, 'Set element [12] to the new value (2 characters)'],
  [{ element: '12', label: 'Name', value: 'ok' }, false, 'Set "Name" to'],
  [
    { element: '12', value: 'x' },
    true,
    '(effect: unknown). Look at the window before going on.\n{"pid":1,"window_id":2,"element_token":"1:2/12"',
  ],
  [{ element: 's0123abcd:4', value: 'x' }, true, '"element_token":"s0123abcd:4"'],
  [{ element: '12', value: 1 }, true, 'needs value (a string).'],
  [{ value: 'ok' }, true, 'needs element or label.'],
] as const)('computer_set_value with %j', async ([args, fails, text]) => {
  const { cu } = await opened(PRODUCT_HOST)
  const result = await cu.call('agent', 'computer_set_value', { pid: 1, window_id: 2, ...args }, 'run')
  // A success carries no `isError` at all, hence the `!!`. Bad arguments also come back as a
  // result, not as a rejection.
  expect([!!result.isError, firstText(result)]).toEqual([fails, expect.stringContaining(text)])
})

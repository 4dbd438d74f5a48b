/** The extension's record of tabs, in the races that a real browser can't be made to run. */
import { expect, test } from 'vitest'

type Listener = (...args: unknown[]) => void

/** The extension is JavaScript of another program, so it is loaded by its address and comes without types. */
const { taskTabs } = await import(new URL('../extension/tabs.js', import.meta.url).href)

/**
 * Plays Chrome's API for `taskTabs` and returns its result together with the controls: the open
 * tabs, the registered listeners and the window lookup. That lookup stays pending until a test
 * resolves it, which lets a test hold an activation half done.
 */
function browser() {
  const listeners: Record<string, Listener> = {}
  const event = (name: string) => ({
    // Keeps one listener for a name; a second registration would replace the first.
    addListener: (listener: Listener) => Object.assign(listeners, { [name]: listener }),
  })
  const open = new Map<number, object>([1, 2, 3].map((id) => [id, { id }]))
  const windowLookUp = Promise.withResolvers<object>()
  const stored = {}
  const api = {
    storage: { session: { get: async () => stored, set: async (items: object) => Object.assign(stored, items) } },
    windows: {
      get: () => windowLookUp.promise,
      getAll: async () => [],
      getLastFocused: async () => ({ id: 1 }),
      // `open.set` returns the map, so `get(9)` yields the very object that later updates change.
      create: async () => ({ id: 9, tabs: [open.set(9, { id: 9, url: 'about:blank' }).get(9)] }),
      onFocusChanged: event('focus'),
    },
    tabs: {
      get: async (id: number) => open.get(id),
      query: async () => [...open.values()],
      create: async () => ({ id: 10 }),
      // For a tab that isn't open the change lands on a throwaway object and doesn't fail.
      update: async (id: number, change: object) => Object.assign(open.get(id) ?? {}, change),
      remove: async (id: number) => open.delete(id),
      ...Object.fromEntries(['onActivated', 'onUpdated', 'onRemoved'].map((name) => [name, event(name)])),
    },
  }
  return { ...taskTabs(api), open, listeners, windowLookUp }
}

test('a result that the user has in view or in split view, or is just switching to, survives its collection', async () => {
  const { handlers, open, listeners, windowLookUp } = browser()
  open.set(2, { id: 2, splitViewId: 5 })
  open.set(4, { id: 4, windowId: 1, active: true })
  for (const tabId of [1, 2, 3, 4]) await handlers['tamsk.tab.keep']({ tabId })
  await expect(handlers['tamsk.tab.keep']({ tabId: '1' })).rejects.toThrow('invalid_task_tab')

  // The activation is left waiting for its window lookup when the collection starts, and
  // `setImmediate` answers only afterwards. The collection has to wait for that answer to spare
  // tab 1. Tab 2 is spared by its split view and tab 4 by being active, which leaves 3.
  listeners.onActivated({ tabId: 1, windowId: 1 })
  const collecting = handlers['tamsk.tabs.collect']({})
  setImmediate(() => windowLookUp.resolve({ focused: true }))
  expect(await collecting).toEqual({ closed: [3] })
  expect(await handlers['tamsk.tabs.touched']()).toEqual({ touched: [1, 2] })
  // Tab 4 was spared only while active, so it goes now; 1 and 2 stay because they count as
  // touched.
  open.set(4, { id: 4, windowId: 1, active: false })
  expect(await handlers['tamsk.tabs.collect']({})).toEqual({ closed: [4] })
})

test('a tab that a page opens is muted and not looked at, though Chrome activates it', async () => {
  const { handlers, sent, open, listeners, windowLookUp } = browser()
  windowLookUp.resolve({ focused: true })
  // The activation is reported before the tab is known as a page's child, yet it must not leave
  // the tab marked as touched.
  listeners.onActivated({ tabId: 1, windowId: 1 })
  await sent['tab.child']({ tabId: 1 })
  expect([await handlers['tamsk.tabs.touched'](), open.get(1)]).toEqual([{ touched: [] }, { id: 1, muted: true }])
  await sent['tamsk.tab.show']({ tabId: 1 })
  expect(open.get(1)).toEqual({ id: 1, muted: false })
})

test('without a window, the spare one’s blank tab becomes the first task tab', async () => {
  const { windows, tabs } = browser()
  // The fake browser lists no windows, so the one found here is the spare window 9. Its blank tab
  // serves the first `create`, and only the second reaches the fake's own, which answers 10.
  const [{ id: windowId }] = await windows.getAll({ windowTypes: ['normal'] })
  expect(await tabs.create({ windowId, url: 'about:blank' })).toMatchObject({ id: 9, muted: true })
  expect(await tabs.create({ windowId, url: 'about:blank' })).toEqual({ id: 10 })
})

/*
 * Uses a promise resolved by hand to check that a session's event waits for its frame tree, while
 * another session's event passes.
 */
import { expect, test } from 'vitest'
import { TabTransport } from './transport.ts'

test('an event that overtakes the frame tree is handed on after it', async () => {
  const tree = Promise.withResolvers<object>()
  const transport = new TabTransport(() => tree.promise)
  const received: object[] = []
  transport.onmessage = (message) => received.push(message)

  transport.send({ id: 1, method: 'Page.getFrameTree', sessionId: 'frame' })
  transport.receive({ source: { tabId: 1, sessionId: 'frame' }, method: 'Runtime.executionContextCreated', params: {} })
  // Without a session id this counts as the page's own session, where nothing is held.
  transport.receive({ source: { tabId: 1 }, method: 'Page.loadEventFired', params: {} })
  tree.resolve({})
  await expect
    .poll(() => received)
    .toMatchObject([{ method: 'Page.loadEventFired' }, { id: 1 }, { method: 'Runtime.executionContextCreated' }])
})

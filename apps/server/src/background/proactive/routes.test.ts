/*
 * Checks that a valid focus reaches the notifier under the caller's name, and a refused one never
 * does.
 */
import { expect, test, vi } from 'vitest'
import { mountRoutes } from '../../../test/routes.ts'
import { notificationRoutes } from './routes.ts'

// `threadId` may be null but not left out, and an empty page is refused.
test.each([
  [{ page: 'p', threadId: 't' }, 200, [['ann', 'p', 't']]],
  [{ page: 'p', threadId: null }, 200, [['ann', 'p', null]]],
  [{ page: 'p' }, 422, []],
  [{ page: '', threadId: 't' }, 422, []],
])('the focus %j: %i', async (focus, status, calls) => {
  const setFocus = vi.fn()
  const { call } = mountRoutes('/api', notificationRoutes({ notifier: { setFocus } }), 'ann')
  expect((await call('PUT', '/api/notifications/focus', focus)).status).toBe(status)
  expect(setFocus.mock.calls).toEqual(calls)
})

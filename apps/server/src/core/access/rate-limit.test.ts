/*
 * Runs the store on hand-picked clock values, so window edges are checked to the millisecond
 * without waiting.
 */
import { expect, test } from 'vitest'
import { createRateLimitStore } from './rate-limit.ts'

test('a window begins with the first request of a key, and refusals do not prolong it', () => {
  const { take } = createRateLimitStore({ windowMs: 100, maxRequests: 2 })
  expect([10, 20, 30, 109, 110, 111, 112].map((now) => take('a', now))).toEqual([
    true,
    true,
    false,
    false,
    true,
    true,
    false,
  ])
  expect(take('b', 112)).toBe(true)
})

test('a full table refuses new keys, and only those, until a window ends', () => {
  const { take, size } = createRateLimitStore({ windowMs: 100, maxEntries: 2 })
  take('a', 0)
  take('b', 50)
  // The window of a ends at 100, so c gets its place then, while b lasts until 150.
  expect([take('c', 99), take('a', 99), take('c', 100)]).toEqual([false, true, true])
  expect(size()).toBe(2)
})

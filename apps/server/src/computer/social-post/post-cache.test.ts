/*
 * Gives the cache a source whose results tell which reading produced them, so an answer shows
 * whether it was remembered or read anew. Only `Date` is faked and moved by hand; promises settle
 * as usual.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cachedPosts } from './post-cache.ts'

const FIVE_MINUTES = 5 * 60_000

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }))
afterEach(() => void vi.useRealTimers())

/** Each reading yields its own number. */
function counting() {
  let readings = 0
  return cachedPosts(async () => ++readings)
}

test('one reading serves a URL for five minutes', async () => {
  const read = counting()
  expect(await Promise.all([read('a'), read('a'), read('b')])).toEqual([1, 1, 2])
  vi.advanceTimersByTime(FIVE_MINUTES)
  // At exactly five minutes the first reading still serves. One millisecond later it doesn't, and
  // the next number is 3 because "b" took 2.
  expect(await read('a')).toBe(1)
  vi.advanceTimersByTime(1)
  expect(await read('a')).toBe(3)
})

test('the 201st URL drops the one that was read longest ago', async () => {
  const read = counting()
  await read('renewed')
  vi.advanceTimersByTime(FIVE_MINUTES + 1)
  for (let n = 2; n <= 200; n++) await read(`post ${n}`)
  // Renewing moves "renewed" to the end of the 200, so "new" pushes out "post 2" instead, which
  // has to be read again as 203.
  expect([await read('renewed'), await read('new')]).toEqual([201, 202])
  expect([await read('renewed'), await read('post 3'), await read('post 2')]).toEqual([201, 3, 203])
})

test('a failure is not kept, and a late one spares the reading that replaced it', async () => {
  const slow = Promise.withResolvers<string>()
  const source = vi.fn<() => Promise<string>>()
  source.mockRejectedValueOnce(new Error('down')).mockReturnValueOnce(slow.promise).mockResolvedValueOnce('post')
  const read = cachedPosts(source)

  await expect(read('a')).rejects.toThrow('down')
  const stale = read('a')
  vi.advanceTimersByTime(FIVE_MINUTES + 1)
  expect(await read('a')).toBe('post')
  slow.reject(new Error('late'))
  await expect(stale).rejects.toThrow('late')
  expect(await read('a')).toBe('post')
})

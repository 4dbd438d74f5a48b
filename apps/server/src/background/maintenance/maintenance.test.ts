/*
 * Drives `Maintenance` with fake timers and checks at which seconds its passes begin.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { Maintenance } from './maintenance.ts'

afterEach(() => {
  vi.useRealTimers()
})

test('a pass that takes long is never doubled, one that fails ends nothing, and none begins after the stop', async () => {
  vi.useFakeTimers()
  const passes: string[] = []
  // `note` runs before this step, so the count is 2 during the second pass. That one lasts from
  // second 05 to 17, the ticks at 10 and 15 join it, and the next pass begins at 20.
  const slow = () => new Promise((resolve) => setTimeout(resolve, passes.length === 2 ? 12_000 : 0))
  const broken = () => Promise.reject(new Error('disk'))
  const note = async () => passes.push(new Date().toISOString().slice(17, 19))
  // `broken` comes first, so each note also shows that a failed step doesn't hold up those after
  // it.
  const maintenance = new Maintenance({ broken, note, slow }, { everySeconds: 5 })
  vi.setSystemTime('2026-05-01T04:57:00Z')
  maintenance.start()
  await vi.advanceTimersByTimeAsync(24_000)
  // Called at second 24, just before the tick at 25 would begin a fourth pass.
  const stopped = maintenance.stop()
  await vi.advanceTimersByTimeAsync(20_000)
  await stopped
  expect(passes).toEqual(['00', '05', '20'])
})

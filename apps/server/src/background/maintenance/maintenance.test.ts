import { afterEach, expect, test, vi } from 'vitest'
import { Maintenance } from './maintenance.ts'

afterEach(() => {
  vi.useRealTimers()
})

test('what is due on the minute is not kept waiting for the next pass', async () => {
  vi.useFakeTimers({ now: new Date('2026-05-01T04:57:48.3Z') })
  const passes: string[] = []
  const maintenance = new Maintenance({ note: async () => passes.push(new Date().toISOString()) })
  maintenance.start()
  await vi.advanceTimersByTimeAsync(80_000)
  await maintenance.stop()
  await vi.advanceTimersByTimeAsync(80_000)
  expect(passes.map((at) => at.slice(11, 19))).toEqual(['04:57:48', '04:58:00', '04:59:00'])
})

test('a step that knows of something due between two passes is called for it', async () => {
  vi.useFakeTimers({ now: new Date('2026-05-01T04:57:48.3Z') })
  const calls: string[] = []
  const due = [new Date('2026-05-01T04:58:15.4Z'), new Date('2026-05-01T04:59:30Z')]
  const maintenance = new Maintenance({
    async routines() {
      calls.push(new Date().toISOString())
      return due.find((time) => time.getTime() > Date.now())
    },
    others: async () => calls.push('others'),
  })
  maintenance.start()
  await vi.advanceTimersByTimeAsync(80_000)
  await maintenance.stop()
  await vi.advanceTimersByTimeAsync(80_000)
  const seen = calls.map((call) => call.slice(11, 19) || call)
  expect(seen).toEqual(['04:57:48', 'others', '04:58:00', 'others', '04:58:15', '04:59:00', 'others'])
})

test('nor does a pass that takes longer than the minute keep it waiting for the next one', async () => {
  vi.useFakeTimers({ now: new Date('2026-05-01T04:57:48.3Z') })
  const passes: string[] = []
  const maintenance = new Maintenance({
    note: async () => passes.push(new Date().toISOString()),
    mail: () => new Promise((resolve) => setTimeout(resolve, passes.length === 1 ? 20_000 : 0)),
  })
  maintenance.start()
  await vi.advanceTimersByTimeAsync(30_000)
  await maintenance.stop()
  expect(passes.map((at) => at.slice(11, 19))).toEqual(['04:57:48', '04:58:08'])
})

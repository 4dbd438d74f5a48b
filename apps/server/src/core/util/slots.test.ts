/*
 * Drives `Slots` with jobs that end only when the test settles their promises, so the order of
 * starts can be checked between steps.
 */
import { expect, it } from 'vitest'
import { Slots } from './slots.ts'

it('runs two jobs at once and the rest in order, past one that fails', async () => {
  const slots = new Slots(2)
  const started: number[] = []
  const ends = Array.from({ length: 4 }, () => Promise.withResolvers<void>())
  const jobs = ends.map(({ promise }, job) =>
    slots.run(() => {
      started.push(job)
      return promise
    }),
  )
  // Pending promise callbacks run before this resolves, so a job that can start has started.
  const afterEvents = () => new Promise(setImmediate)

  await afterEvents()
  expect(started).toEqual([0, 1])
  // Job 0 still holds its slot, so only job 2 may follow.
  ends[1]?.reject(new Error('failed'))
  await expect(jobs[1]).rejects.toThrow('failed')
  await afterEvents()
  expect(started).toEqual([0, 1, 2])
  for (const end of ends) end.resolve()
  await Promise.all([jobs[0], jobs[2], jobs[3]])
  expect(started).toEqual([0, 1, 2, 3])
})

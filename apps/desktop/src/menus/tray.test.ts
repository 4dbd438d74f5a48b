/*
 * One store is filled step by step and the status line read after each step, so the order of the
 * steps matters.
 */
import { expect, test } from 'vitest'
import { emptyStore } from '../../../server/test/database.ts'
import { statusLine } from './tray.ts'

test('running tasks come before the next routine', async () => {
  const db = await emptyStore()
  const addRoutine = (name: string, enabled: boolean, at: Date) =>
    db.query(
      `insert into routines (owner, id, name, prompt, cron, tz, enabled, next_run_at)
       values ('me', $1, $1, '', '', 'UTC', $2, $3)`,
      [name, enabled, at.toISOString()],
    )

  // Its date is the earliest of all, so it would win if switched-off routines counted.
  await addRoutine('停了的', false, new Date(2030, 0, 1))
  await db.put('me', 'tasks', { id: 'over', status: 'completed' })
  expect(await statusLine(db)).toBe('现在没有定时任务')

  await addRoutine('周报', true, new Date(2030, 5, 1))
  // Added last but due first. Months count from zero, so 2 is March.
  await addRoutine('早报', true, new Date(2030, 2, 4, 8, 5))
  expect(await statusLine(db)).toBe('下一个定时：3/4 08:05 早报')

  await db.put('me', 'tasks', { id: 'one', status: 'running' })
  // Another owner's queued task counts too.
  await db.put('you', 'tasks', { id: 'two', status: 'queued' })
  expect(await statusLine(db)).toBe('2 件事在做')
})

/*
 * Checks on an empty store when `replaceResult` hands back what it has overwritten.
 */
import { expect, test } from 'vitest'
import { emptyStore } from '../../../test/database.ts'
import { replaceResult } from './results.ts'

test('what is saved over another result brings that one back, but not a mere repetition', async () => {
  const store = await emptyStore()
  const origin = { key: '本周小结', threadId: 't', agentId: 'default' }
  const save = (summary: string) =>
    replaceResult(store, 'ann', { kind: 'report', title: '本周小结', summary, data: { hours: 4 } }, origin)
  expect(await save('第一周')).not.toHaveProperty('replaced')
  // Same thread and key, so the same id is written again. The comparison leaves `createdAt` out,
  // so equal content counts as a repetition.
  expect(await save('第一周')).not.toHaveProperty('replaced')
  const saved = await save('第二周')
  expect(saved).toMatchObject({ summary: '第二周', replaced: { summary: '第一周', data: { hours: 4 } } })
  // A long result is cut at its end.
  expect(Object.keys(saved)[0]).toBe('replaced')
})

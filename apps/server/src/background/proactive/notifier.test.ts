/*
 * Leads one Notifier through a series of messages in a single thread; each step builds on what the
 * steps before it left behind.
 */
import { expect, test, vi } from 'vitest'
import { captureLog } from '../../../test/log.ts'
import { Notifier } from './notifier.ts'

test('a message is shown once, and not while its own user is reading the thread', () => {
  captureLog()
  const host = vi.fn()
  const notifier = new Notifier(host)
  const notify = (messageId: string) =>
    notifier.notify('ann', { title: '', body: '', threadId: 't', agentId: 'a', messageId })

  notifier.seedBaseline([{ threadId: 't', messageId: 'old' }])
  expect([notify('old'), notify('1')]).toEqual(['suppressed_seen', 'deliver'])
  // A second baseline mustn't turn the thread back to 'old', or '1' would be delivered twice.
  notifier.seedBaseline([{ threadId: 't', messageId: 'old' }])
  expect(notify('1')).toBe('suppressed_seen')

  notifier.setFocus('bob', 'page', 't')
  notifier.setFocus('ann', 'page', 't')
  notifier.setFocus('ann', 'other page', 'other thread')
  expect(notify('2')).toBe('suppressed_focus')
  notifier.notifyAhead({ title: '', body: '', threadId: 't', agentId: 'a', messageId: 'reminder' })
  notifier.setFocus('ann', 'page', null)
  // '2' was held back by focus, yet it counts as decided on, so closing the page doesn't bring it
  // up later. The reminder sent ahead hasn't replaced it as the thread's last message.
  expect([notify('2'), notify('3')]).toEqual(['suppressed_seen', 'deliver'])
  expect(host.mock.calls).toMatchObject([[{ messageId: '1' }], [{ messageId: 'reminder' }], [{ messageId: '3' }]])

  notifier.setFocus('ann', 'page', 't')
  notifier.forgetFocus()
  expect(notify('4')).toBe('deliver')
})

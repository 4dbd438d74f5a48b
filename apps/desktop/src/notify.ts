/** Shows the notifications that the server has decided on. */
import type { HostNotification } from '@assistant/server/background/proactive/notifier'
import type { RunTarget } from '@assistant/server/computer/desktop/tool-host'
import type { Framework, NativeNotification } from './framework.ts'

export type Notify = (notice: Omit<HostNotification, 'messageId'>) => NativeNotification

export function createNotify({
  Notification,
  onClick,
  log,
}: Pick<Framework, 'Notification'> & { onClick(target: RunTarget): void; log(text: string): void }): Notify {
  // A notification that the garbage collector has taken stays on the screen, but its click goes nowhere.
  const shown = new Set<NativeNotification>()

  return ({ title, body, threadId, agentId }) => {
    const notification = new Notification({ title, body })
    shown.add(notification)
    notification.on('close', () => shown.delete(notification))
    // This happens on a Mac when the application isn't code-signed.
    notification.on('failed', (_event, reason) => {
      shown.delete(notification)
      log(`通知没能显示:${reason}`)
    })
    notification.on('click', () => {
      shown.delete(notification)
      onClick({ threadId, agentId })
    })
    notification.show()
    return notification
  }
}

import { log } from '#core/log/index.ts'

/** A message that an agent added to a conversation by itself, as the desktop shows it. */
export interface HostNotification {
  title: string
  body: string
  threadId: string
  agentId: string
  messageId: string
}

export type HostNotify = (notification: HostNotification) => void

type Outcome = 'deliver' | 'suppressed_seen' | 'suppressed_focus'

/** Lets a message through to the desktop once, and not while a page shows its conversation. */
export class Notifier {
  readonly #hostNotify?: HostNotify
  /** By thread, the last message that was decided on, whichever way. */
  readonly #accounted = new Map<string, string>()
  /** By owner and page, the thread that it shows. */
  readonly #focus = new Map<string, Map<string, string>>()

  /** Without a desktop the log alone tells the outcome. */
  constructor(hostNotify?: HostNotify) {
    this.#hostNotify = hostNotify
  }

  /** What the threads ended with before this start is no news. */
  seedBaseline(lastMessages: readonly { threadId: string; messageId: string }[]): void {
    for (const { threadId, messageId } of lastMessages) {
      if (!this.#accounted.has(threadId)) this.#accounted.set(threadId, messageId)
    }
  }

  setFocus(owner: string, page: string, threadId: string | null): void {
    const pages = this.#focus.get(owner) ?? new Map<string, string>()
    if (threadId === null) pages.delete(page)
    else pages.set(page, threadId)
    if (pages.size > 0) this.#focus.set(owner, pages)
    else this.#focus.delete(owner)
  }

  /** Call it when the window is gone whose pages have reported. */
  forgetFocus(): void {
    this.#focus.clear()
  }

  /** Notifies of words that are still to be said: a page that shows their conversation can't show them yet. */
  notifyAhead(notification: HostNotification): void {
    const { threadId, messageId } = notification
    log('info', 'host notification', { outcome: 'deliver', threadId, messageId })
    this.#hostNotify?.(notification)
  }

  notify(owner: string, notification: HostNotification): Outcome {
    const { threadId, messageId } = notification
    const outcome = this.#decide(owner, notification)
    this.#accounted.set(threadId, messageId)
    log('info', 'host notification', { outcome, threadId, messageId })
    if (outcome === 'deliver') this.#hostNotify?.(notification)
    return outcome
  }

  #decide(owner: string, { threadId, messageId }: HostNotification): Outcome {
    if (this.#accounted.get(threadId) === messageId) return 'suppressed_seen'
    const shown = [...(this.#focus.get(owner)?.values() ?? [])]
    return shown.includes(threadId) ? 'suppressed_focus' : 'deliver'
  }
}

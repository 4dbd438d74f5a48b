/** How the user hears of a background result: by a notification of what was said, and if need be without any model. */
import type { MessageMetadata } from '#chat/messages/types.ts'
import type { Threads } from '#chat/threads/store.ts'
import type { SentMessage, ThreadMessage, ThreadRow } from '#chat/threads/types.ts'
import { announce } from '#chat/triggers/server-turns.ts'
import type { PgliteAgentRunner } from '#chat/turns/runner.ts'
import type { CompletionDelivery } from '#computer/desktop/delivery.ts'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { EventBus } from '#core/events/bus.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { firstParagraph, head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { NOTIFICATIONS } from '../notifications/notifications.ts'
import type { Notifier } from './notifier.ts'
import { isCheckIn, type QueuedResult, type ResultRows } from './rows.ts'

export interface TellingServices {
  store: Pick<Store, 'insertIfAbsent'>
  threads: Pick<Threads, 'messages'>
  runner: Pick<PgliteAgentRunner, 'appendAssistantMessage'>
  completionDelivery: Pick<CompletionDelivery, 'deliver'>
  notifier: Pick<Notifier, 'notify' | 'notifyAhead'>
  events: EventBus
}

export type Thread = Pick<ThreadRow, 'id' | 'owner' | 'agentId'>

const MAX_NOTIFICATION_LENGTH = 200

export class Telling {
  readonly #with: TellingServices
  readonly #rows: ResultRows
  /** The rows whose notification has come before their words. */
  readonly #notifiedAhead = new Set<string>()

  constructor(services: TellingServices, rows: ResultRows) {
    this.#with = services
    this.#rows = rows
  }

  /** Notifies the user of words that have to wait for their conversation. A reminder is late for good after its time. */
  notifyAhead({ threadId, agentId, id, title, text }: QueuedResult): void {
    if (this.#notifiedAhead.has(id)) return
    this.#notifiedAhead.add(id)
    unlessDesktopFails(() =>
      this.#with.notifier.notifyAhead({ title, body: excerpt(text), threadId, agentId, messageId: id }),
    )
  }

  /**
   * Follows up messages that were sent for these results: with a notification of each, unless there was one already, and
   * with the last pictures of routines' runs, which aren't shown when there is nothing to say.
   */
  async notify(thread: Thread, rows: readonly QueuedResult[], messages: readonly SentMessage[], now: Date) {
    const [first] = rows
    if (!first) return
    const { id: threadId, owner, agentId } = thread
    const wereNotified = rows.every(({ id }) => this.#notifiedAhead.has(id))
    for (const { id } of rows) this.#notifiedAhead.delete(id)
    // A task that has asked or failed before has several rows.
    const matters = new Set(rows.map(({ taskId }) => taskId)).size
    const title = matters === 1 ? first.title : zhCN.proactive.many(matters)
    for (const [index, { messageId, text }] of messages.entries()) {
      if (isCheckIn(first)) await this.#keepCheckIn(first, index, text, now)
      if (wereNotified) continue
      unlessDesktopFails(() =>
        this.#with.notifier.notify(owner, { title, body: excerpt(text), threadId, agentId, messageId }),
      )
    }
    this.#sendPictures(thread, rows)
  }

  /**
   * Says waiting results in the words that were queued, which no model has to find. The agent's next turn sees them as
   * its own. What can't be stored now goes on waiting.
   */
  async plainly(thread: Thread, rows: readonly QueuedResult[], now: Date): Promise<void> {
    for (const row of rows) {
      await this.#say(thread, row, now).catch(async (error) => {
        backgroundFailure('proactive message', error)
        // Refused for good: the thread is gone, or there are no words.
        if (error instanceof AppError) await this.#rows.drop([row], now)
      })
    }
  }

  async #say({ id: threadId, owner, agentId }: Thread, row: QueuedResult, now: Date): Promise<void> {
    const { taskId, text } = row
    const { runner, events: bus } = this.#with
    const metadata: MessageMetadata = { kind: 'reply', source: 'task', taskIds: [taskId] }
    const messageId =
      (await this.#saidBefore(row)) ?? (await runner.appendAssistantMessage(owner, threadId, text, metadata)).messageId
    announce({ bus }, { owner, threadId, agentId }, messageId, [taskId])
    // The mark comes last: killed in between, the next start finds the message and takes it for known.
    await this.notify({ id: threadId, owner, agentId }, [row], [{ messageId, text }], now)
    await this.#rows.announce([row], now)
  }

  /** What the user has been told of this task since the row was queued. */
  async said({ owner, threadId, taskId, createdAt }: QueuedResult): Promise<ThreadMessage[]> {
    const messages = await this.#with.threads.messages(owner, threadId)
    return messages.filter(
      // A task that was tried again may have failed in the same words before.
      ({ taskIds, metadata }) => taskIds?.includes(taskId) && Date.parse(String(metadata?.at)) >= createdAt.getTime(),
    )
  }

  /** The message of a row that was said, but whose mark a kill or a failure has kept from being written. */
  async #saidBefore(row: QueuedResult): Promise<string | undefined> {
    return (await this.said(row)).findLast(({ content }) => content === row.text)?.id
  }

  /**
   * Not to be awaited: a picture waits for a reply that has begun meanwhile. One that a kill takes is still on the work
   * card.
   */
  #sendPictures({ id: originThreadId, owner, agentId }: Thread, rows: readonly QueuedResult[]): void {
    for (const { task } of rows) {
      if (!task?.routineId || task.status !== 'succeeded') continue
      this.#with.completionDelivery
        .deliver(owner, { ...task, originThreadId, agentId })
        .catch((error) => backgroundFailure('completion screenshot delivery', error))
    }
  }

  /** Other tasks have had their notification in the app when they ended. */
  async #keepCheckIn({ id, owner, title, agentId }: QueuedResult, index: number, body: string, now: Date) {
    const { store, events } = this.#with
    const notification = await store.insertIfAbsent(owner, NOTIFICATIONS, {
      id: index === 0 ? id : `${id}:${index}`,
      title,
      body,
      agentId,
      createdAt: now.toISOString(),
      read: false,
    })
    if (notification) events.publish(owner, 'notification', notification)
  }
}

function excerpt(text: string): string {
  return head(firstParagraph(text), MAX_NOTIFICATION_LENGTH)
}

/** A failure of the desktop keeps no notification from the next. */
function unlessDesktopFails(notify: () => unknown): void {
  try {
    notify()
  } catch (error) {
    backgroundFailure('host notification', error)
  }
}

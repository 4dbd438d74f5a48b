/** What the window lists under its bell. */
import { randomUUID } from 'node:crypto'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { EventBus } from '#core/events/bus.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { agentOf, type Task } from '../tasks/types.ts'

/** The record kind. */
export const NOTIFICATIONS: Kind<NotificationRecord> = 'notifications'

/**
 * Bounds one answer of `list`; with 501 notifications stored, one is left out.
 */
const MAX_LISTED = 500

export interface NotificationRecord {
  id: string
  taskId?: string
  agentId?: string
  title: string
  body: string
  createdAt: string
  read: boolean
}

interface Notice extends Pick<NotificationRecord, 'title' | 'body' | 'taskId' | 'agentId'> {
  /** What is notified under one key is notified once, ever. */
  key?: string
}

interface NotificationsOptions {
  store: Pick<Store, 'insertIfAbsent' | 'compareAndSwap' | 'listNewest'>
  events: Pick<EventBus, 'publish'>
}

/**
 * A notice is stored before it is announced, so whoever hears the event can already find the
 * record in the list.
 */
export class Notifications {
  readonly #options: NotificationsOptions

  constructor(options: NotificationsOptions) {
    this.#options = options
  }

  /**
   * With a key, the id is its hash, so a second notice under that key meets the stored record and
   * is dropped. Without one the id is random, and each call adds a record.
   */
  async notify(owner: string, { key, ...notice }: Notice): Promise<void> {
    const { store, events } = this.#options
    const stored = await store.insertIfAbsent(owner, NOTIFICATIONS, {
      id: key ? sha256Hex(key) : randomUUID(),
      ...notice,
      createdAt: new Date().toISOString(),
      read: false,
    })
    // A notice told before isn't announced again either, which lets callers repeat themselves
    // freely.
    if (!stored) return
    const { createdAt, read, ...told } = stored
    events.publish(owner, 'notification', told)
  }

  /** Does nothing without a notice. */
  async notifyOf(owner: string, task: Task, notice: Notice | null | undefined): Promise<void> {
    if (notice) await this.notify(owner, { ...notice, taskId: task.id, agentId: agentOf(task) })
  }

  list(owner: string): Promise<NotificationRecord[]> {
    return this.#options.store.listNewest(owner, NOTIFICATIONS, MAX_LISTED)
  }

  /**
   * The empty condition asks nothing of the record's state, so marking a read notification again
   * is no error. An id that this owner doesn't have ends in a 404.
   */
  async markRead(owner: string, id: string): Promise<NotificationRecord> {
    const read = await this.#options.store.compareAndSwap(owner, NOTIFICATIONS, id, {}, { read: true })
    if (!read) throw new AppError(zhCN.tasks.notificationNotFound, 404)
    return read
  }
}

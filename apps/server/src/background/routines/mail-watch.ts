/** Whether the mail has come that a routine waits for. The server looks by itself, so that no model is asked in vain. */
import type { WorkspaceService } from '#connections/workspace/service.ts'
import { retentionDays } from '#core/config.ts'
import { AppError } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { abortable } from '#core/util/abort.ts'
import { localDay } from '#core/util/time.ts'
import { daysBefore } from '../maintenance/retention.ts'
import type { Notifications } from '../notifications/notifications.ts'
import type { Routines } from './store.ts'
import type { Routine } from './types.ts'

interface MailWatchOptions {
  workspace: Pick<WorkspaceService, 'searchMail'>
  routines: Pick<Routines, 'mailSince'>
  notifications: Pick<Notifications, 'notify'>
}

const NOT_RECEIVED = /^(?:sent|draft)\b/i
const UNREADABLE = '邮箱读不了，详情记在服务端日志里。下次到点会再查，这期间来的邮件不会漏掉。'

export class MailWatch {
  readonly #options: MailWatchOptions
  /** The routines whose last search has failed. */
  readonly #failing = new Set<string>()

  constructor(options: MailWatchOptions) {
    this.#options = options
  }

  /**
   * `undefined` when the mailbox can't be read: ask again in a minute, since a computer that has just woken has no network
   * yet. When that fails too, the user is told, once a day, and the answer is no: the next search finds those mails.
   */
  async hasCome(routine: Routine, now: Date, signal: AbortSignal): Promise<boolean | undefined> {
    try {
      const hasCome = await this.#search(routine, now, signal)
      this.#failing.delete(routine.id)
      return hasCome
    } catch (error) {
      backgroundFailure('mail for a routine', error)
      if (!this.#failing.has(routine.id)) {
        this.#failing.add(routine.id)
        return undefined
      }
      await this.#notifyFailure(routine, error, now)
      return false
    }
  }

  async #search(routine: Routine, now: Date, signal: AbortSignal): Promise<boolean> {
    const { workspace, routines } = this.#options
    const kept = daysBefore(now, retentionDays.routines)
    const since = await routines.mailSince(routine, { kept, now })
    const found = await abortable(workspace.searchMail(routine.owner, routine.mailQuery ?? ''), signal)
    return found.some(({ label, date }) => !NOT_RECEIVED.test(label) && Date.parse(date) > since.getTime())
  }

  #notifyFailure({ owner, id, name }: Routine, error: unknown, now: Date): Promise<void> {
    const body = error instanceof AppError ? error.message : UNREADABLE
    const key = `routine-mail:${id}:${localDay(now)}`
    return this.#options.notifications.notify(owner, { title: `「${name}」没能查邮件`, body, key })
  }
}

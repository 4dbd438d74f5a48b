import { AppError } from '#core/errors.ts'
import { abortable, settlesWithin } from '#core/util/abort.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { cancelledError } from './backend.ts'

const RUN_WAIT_MS = 120_000

/** The one screen that all agents share. Its two lines don't wait for each other. */
export class Desk {
  readonly #lines = new SerialQueues()
  readonly #waitMs: number

  constructor(waitMs = RUN_WAIT_MS) {
    this.#waitMs = waitMs
  }

  /**
   * Gives the desk to one run at a time, first come first served, and answers how to give it back. Fails with 409 when
   * the wait is too long or `signal` aborts; those behind then go on waiting for the holder.
   */
  async acquire(signal: AbortSignal): Promise<() => void> {
    const turn = Promise.withResolvers<void>()
    const { promise: givenBack, resolve: giveBack } = Promise.withResolvers<void>()
    void this.#lines.run('runs', () => {
      turn.resolve()
      return givenBack
    })
    const inTime = await abortable(settlesWithin(turn.promise, this.#waitMs), signal).catch(() => false)
    if (inTime) return giveBack
    giveBack()
    throw signal.aborted ? cancelledError() : new AppError(zhCN.desktop.busyRun, 409)
  }

  /** One step at a time, whoever holds the desk. A step must not wait for the user: the approved step queues here too. */
  onScreen<T>(step: () => Promise<T>): Promise<T> {
    return this.#lines.run('steps', step)
  }
}

import { modelErrorCode } from '#core/errors-catalog.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { RunError } from '../agent.ts'

const MODEL_IDLE_TIMEOUT_MS = 120_000

/** Notices a model that has fallen silent. It begins paused, and must be paused again when the run ends. */
export class IdleTimeout {
  readonly #controller = new AbortController()
  readonly #ms: number
  #timer: NodeJS.Timeout | undefined

  constructor(ms = MODEL_IDLE_TIMEOUT_MS) {
    this.#ms = ms
  }

  /** Aborts when the time is up. Its reason is the `RunError` with which the run should fail. */
  get signal(): AbortSignal {
    return this.#controller.signal
  }

  /** Gives the model its whole time anew: before a call, and at every sign of life. */
  resume(): void {
    this.pause()
    this.#timer = setTimeout(() => {
      this.#controller.abort(new RunError(zhCN.chat.modelIdleTimeout, modelErrorCode('timeout'), 'timeout'))
    }, this.#ms)
  }

  /** For as long as it is a tool or the user who is waited for. */
  pause(): void {
    clearTimeout(this.#timer)
  }
}

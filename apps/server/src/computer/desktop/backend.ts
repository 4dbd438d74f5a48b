/** The server's one way to the tool host: it offers only screen and browser tools, and words the host's failures. */
import { AppError } from '#core/errors.ts'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import {
  type DesktopArguments,
  type DesktopRunId,
  type DesktopToolHost,
  type DesktopToolInfo,
  type DesktopToolResult,
  type EndReason,
  isBrowserTool,
  isScreenTool,
  type RunEnd,
} from './tool-host.ts'

/** A session is an agent's: its id is the agent's id. */
export interface DesktopBackend {
  list(sessionId: string): Promise<DesktopToolInfo[]>
  /** Fails with a `LostStepError` when the host doesn't answer, and at once with 409 when `signal` aborts. */
  call(
    sessionId: string,
    tool: string,
    args: DesktopArguments,
    runId: DesktopRunId,
    signal?: AbortSignal,
  ): Promise<DesktopToolResult>
  endRun(sessionId: string, runId: DesktopRunId, info: RunEnd): Promise<void>
  finish(sessionId: string, reason: EndReason): Promise<void>
  close(): Promise<void>
}

/** The host gave no answer, so nobody knows how far the step got. */
export class LostStepError extends AppError {
  readonly timedOut: boolean

  constructor(cause: unknown) {
    const message = messageOf(cause)
    const timedOut = /超时|timed?\s*out/i.test(message)
    super(timedOut ? zhCN.desktop.timedOut : zhCN.desktop.disconnected(message), timedOut ? 502 : 503)
    this.timedOut = timedOut
  }
}

export function cancelledError(): AppError {
  return new AppError(zhCN.desktop.cancelled, 409)
}

const LISTING_SESSION = 'kelvarn-tool-list'

const offered = (tool: string) => isScreenTool(tool) || isBrowserTool(tool)

export class OrvanelDesktop implements DesktopBackend {
  readonly #host: DesktopToolHost
  readonly #log: Pick<Console, 'info'>
  #listing?: Promise<DesktopToolInfo[]>

  constructor(host: DesktopToolHost, log: Pick<Console, 'info'> = console) {
    this.#host = host
    this.#log = log
  }

  /** The tools are the same for every agent, and listed once. Only a listing that failed is asked for again. */
  list(): Promise<DesktopToolInfo[]> {
    this.#listing ??= this.#list().catch(async (error: unknown) => {
      await this.#finishListing('error')
      this.#listing = undefined
      throw new LostStepError(error)
    })
    return this.#listing
  }

  async call(sessionId: string, tool: string, args: DesktopArguments, runId: DesktopRunId, signal?: AbortSignal) {
    signal?.throwIfAborted()
    if (!offered(tool)) throw new AppError(zhCN.desktop.notOffered(tool))

    const cancelled = Promise.withResolvers<never>()
    const cancel = () => {
      cancelled.reject(cancelledError())
      void this.#tidy('任务停止后的清理失败：', () =>
        isBrowserTool(tool)
          ? this.endRun(sessionId, runId, { reason: 'cancelled' })
          : this.finish(sessionId, 'cancelled'),
      )
    }
    signal?.addEventListener('abort', cancel)
    try {
      return await Promise.race([cancelled.promise, this.#call(sessionId, tool, args, runId, signal)])
    } finally {
      signal?.removeEventListener('abort', cancel)
    }
  }

  endRun(sessionId: string, runId: DesktopRunId, info: RunEnd): Promise<void> {
    return this.#host.endRun(sessionId, runId, info)
  }

  async finish(sessionId: string, reason: EndReason): Promise<void> {
    await this.#host.finish?.(sessionId, reason)
  }

  async close(): Promise<void> {
    await this.#host.close?.()
  }

  async #list(): Promise<DesktopToolInfo[]> {
    const { tools } = await this.#host.list(LISTING_SESSION)
    void this.#finishListing('complete')
    const others = tools.map(({ name }) => name).filter((name) => !offered(name))
    if (others.length > 0) this.#log.info(`[Kelvarn] Desktop tools not offered: ${others.join(', ')}`)
    return tools.filter(({ name }) => offered(name))
  }

  #finishListing(reason: EndReason): Promise<void> {
    return this.#tidy('工具列表会话清理失败：', () => this.finish(LISTING_SESSION, reason))
  }

  async #call(sessionId: string, tool: string, args: DesktopArguments, runId: DesktopRunId, signal?: AbortSignal) {
    try {
      return await this.#host.call(sessionId, tool, args, runId)
    } catch (error) {
      const lost = new LostStepError(error)
      // A step that timed out may still be at work, and a cancelled one has been cleaned up after.
      if (isScreenTool(tool) && !lost.timedOut && !signal?.aborted) {
        await this.#tidy('桌面会话清理失败：', () => this.finish(sessionId, 'error'))
      }
      throw lost
    }
  }

  /** Never fails: a failed clean-up must not stand in for what the caller has to be told. */
  async #tidy(complaint: string, cleanUp: () => Promise<void>): Promise<void> {
    try {
      await cleanUp()
    } catch (error) {
      this.#log.info(complaint, error)
    }
  }
}

/** Stands in for the tool host on a server outside the desktop shell. */
export class NullDesktop implements DesktopBackend {
  async list(): Promise<DesktopToolInfo[]> {
    return []
  }

  async call(): Promise<never> {
    throw new AppError(zhCN.desktop.unavailable, 503)
  }

  async endRun(): Promise<void> {}

  async finish(): Promise<void> {}

  async close(): Promise<void> {}
}

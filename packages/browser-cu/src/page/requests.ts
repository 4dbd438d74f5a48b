/** What a document asks its server for: a page that is read before the answer shows what was there before. */
import { setTimeout as sleep } from 'node:timers/promises'
import type { CdpEvent } from '../bridge.ts'

const ANSWER_LIMIT_MS = 3000
/** What the page gets to draw an answer, or to ask for more, as for the list after something was saved. */
const DRAWING_MS = 100

interface OpenRequest {
  /** Method and address. */
  request: string
  frame: unknown
  /** Of a frame or worker that runs apart from the page. */
  session?: string
}

export class DataRequests {
  /** Those that have no response yet. The body may never end. */
  readonly #open = new Map<string, OpenRequest>()
  /** Those of them that the step has brought. */
  readonly #awaited = new Set<string>()
  /**
   * What was open when the step began: a chat that waits for messages, or a server that is down, would hold up each
   * step. Nothing while there is no step to watch.
   */
  #before?: Set<string>
  #hasNews = false
  #isOverdue = false

  /** The wait for them has ended without an answer, and there is none yet. */
  get areOverdue(): boolean {
    return this.#isOverdue && this.#awaited.size > 0
  }

  beginStep(): void {
    this.forget()
    this.#before = new Set([...this.#open.values()].map(({ request }) => request))
  }

  /** After a dialog, the step that it had halted goes on. */
  resumeStep(): void {
    if (!this.#before) this.beginStep()
  }

  /**
   * Waits for the answers to what the step has brought, as long as that is bearable. `pageIsFree` resolves once the page
   * isn't busy with one any more: only then has it asked for more.
   */
  async answered(pageIsFree: () => Promise<unknown>, signal: AbortSignal): Promise<void> {
    const deadline = Date.now() + ANSWER_LIMIT_MS
    while ((this.#hasNews || this.#awaited.size > 0) && Date.now() < deadline) {
      this.#hasNews = false
      while (this.#awaited.size > 0 && Date.now() < deadline) await sleep(20, undefined, { signal })
      await sleep(DRAWING_MS, undefined, { signal })
      await pageIsFree()
      signal.throwIfAborted()
    }
    this.#isOverdue = this.#awaited.size > 0
    if (!this.#isOverdue) this.#before = undefined
  }

  /** Nobody waits for them any more. */
  forget(): void {
    this.#awaited.clear()
    this.#hasNews = false
    this.#isOverdue = false
  }

  receive(event: CdpEvent): void {
    const { source, method, params } = event
    const id = String(params.requestId)
    if (method === 'Network.requestWillBeSent' && /^(XHR|Fetch)$/.test(String(params.type))) {
      const { method: verb, url } = params.request as { method: string; url: string }
      const request = `${verb} ${url.split(/[?#]/, 1)}`
      this.#open.set(id, { request, frame: params.frameId, session: source.sessionId })
      if (!this.#before || this.#before.has(request)) return
      this.#awaited.add(id)
      this.#hasNews = true
    } else if (/^Network\.(responseReceived|loadingFinished|loadingFailed)$/.test(method)) {
      this.#close(id)
    }
    if (!/^(Target\.detachedFromTarget|Page\.frameNavigated)$/.test(method)) return
    for (const [id, open] of this.#open) if (isAskerGone(open, event)) this.#close(id)
  }

  #close(id: string): void {
    this.#open.delete(id)
    this.#awaited.delete(id)
  }
}

/** Whether the frame or worker has ended, or shows another document now: nobody tells what became of its requests. */
function isAskerGone({ frame, session }: OpenRequest, { method, params }: CdpEvent): boolean {
  if (method === 'Target.detachedFromTarget') return session === params.sessionId
  return frame === Object(params.frame).id
}

import type { ConnectOverCDPTransport } from 'playwright-core'
import type { CdpEvent } from '../bridge.ts'
import { reasonOf } from '../results.ts'

/** A call of the DevTools protocol on one tab; with a session id, on one of its frames or workers. */
export type SendCdp = (method: string, params?: object, cdpSessionId?: string) => Promise<unknown>

interface Call {
  id: number
  method: string
  params?: object
  sessionId?: string
}

/** The page library wants a session id for the page, and Chrome's debugger has none. */
const PAGE_SESSION = 'page'
const VERSION = { protocolVersion: '1.3', product: 'Chrome/125.0.0.0', revision: '' }
/** The library reads the platform from it, to send editing keys as macOS needs them. */
const USER_AGENT = process.platform === 'darwin' ? 'Macintosh' : 'Linux'

/** Shows the page library a browser that has one tab. An extension has no say over the real browser. */
export class TabTransport implements ConnectOverCDPTransport {
  onmessage?: (message: object) => void
  onclose?: () => void
  closed = false
  readonly #send: SendCdp
  /**
   * Events held back, by session. In the extension, they can overtake an earlier answer, and the library drops those
   * that come before the frame tree. It would wait for ever for the page's script context.
   */
  readonly #heldForFrameTree = new Map<string | undefined, object[]>()

  constructor(send: SendCdp) {
    this.#send = send
  }

  send(message: object): void {
    const { id, method, params, sessionId } = message as Call
    const holds = method === 'Page.getFrameTree' && !this.#heldForFrameTree.has(sessionId)
    if (holds) this.#heldForFrameTree.set(sessionId, [])
    const answer = (outcome: object) => {
      this.#deliver({ id, sessionId, ...outcome })
      if (!holds) return
      for (const event of this.#heldForFrameTree.get(sessionId) ?? []) this.#deliver(event)
      this.#heldForFrameTree.delete(sessionId)
    }
    this.#perform(method, params, sessionId).then(
      (result) => answer({ result }),
      (error) => answer({ error: { message: reasonOf(error) } }),
    )
  }

  receive({ source: { sessionId = PAGE_SESSION }, method, params }: CdpEvent): void {
    const held = this.#heldForFrameTree.get(sessionId)
    if (held) held.push({ sessionId, method, params })
    else this.#deliver({ sessionId, method, params })
  }

  close(): void {
    if (this.closed) return
    this.closed = true
    setImmediate(() => this.onclose?.())
  }

  async #perform(method: string, params?: object, sessionId?: string): Promise<unknown> {
    if (this.closed) throw new Error('Target closed')
    if (method === 'Target.detachFromTarget') await this.#letRun(params as { sessionId: string })
    if (sessionId) return this.#send(method, params, sessionId === PAGE_SESSION ? undefined : sessionId)
    if (method === 'Browser.getVersion') return { ...VERSION, userAgent: USER_AGENT }
    if (method === 'Target.setAutoAttach') {
      const { targetInfo } = (await this.#send('Target.getTargetInfo')) as { targetInfo: object }
      const attached = { sessionId: PAGE_SESSION, targetInfo, waitingForDebugger: false }
      this.#deliver({ method: 'Target.attachedToTarget', params: attached })
    }
    return {}
  }

  /**
   * Chrome halts a site's service worker before it starts, for the debugger. The library lets go of it as it is, and
   * counts on its session with the browser, which doesn't exist here. No page of the site would load any more.
   */
  #letRun({ sessionId }: { sessionId: string }): Promise<unknown> {
    return this.#send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => {})
  }

  /** One message in each turn of the event loop: the library must have acted on an answer before the next event. */
  #deliver(message: object): void {
    setImmediate(() => {
      if (!this.closed) this.onmessage?.(message)
    })
  }
}

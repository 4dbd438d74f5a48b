/** A background tab with the debugger on it. All work on its page is a `step`. The tab is never brought to the front. */
import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page, Request } from 'playwright-core'
import type { CdpEvent } from '../bridge.ts'
import { OutcomeUnknownError } from '../results.ts'
import { DataRequests } from './requests.ts'
import { type SendCdp, TabTransport } from './transport.ts'

interface PageDialog {
  id: string
  type: string
  message: string
  /** The address of the page that asks. It may just have been opened, and can't be read before the answer. */
  url: string
}

/** What has happened without changing the page: names of files that Chrome has begun to save, and a wish for one. */
interface Unseen {
  downloads: string[]
  wantsFile?: boolean
  /** What an earlier page said when its field was left for this one. */
  notice?: string
}

/** A dialog halts its page, and the step with it. `interrupted`: the step had begun, and may have caused it. */
export class DialogError extends Error {
  readonly tab: Tab
  readonly interrupted: boolean

  constructor(tab: Tab, interrupted: boolean) {
    super('页面上有对话框在等待处理。')
    this.tab = tab
    this.interrupted = interrupted
  }
}

const STEP_LIMIT_MS = 60_000
/** How long an action waits for its element to be visible, still and enabled. */
const ACTION_LIMIT_MS = 10_000
const NAVIGATION_LIMIT_MS = 30_000
/** What a page gets to react to an action, and then to load what it needs, before it is read as it is. */
const REACTION_MS = 250
/** A page that is stuck or under way doesn't answer, and can be left all the same. */
const LEAVING_LIMIT_MS = 1000
const LEAVE_FIELD = {
  expression: `(() => {
    const field = document.activeElement
    if (!field?.shadowRoot && !field?.matches('input, textarea, select, [contenteditable], iframe')) return false
    field.blur()
    return true
  })()`,
  returnByValue: true,
}
/** Resolves once nothing fades away that will be gone in half a second. What else moves may do so for ever. */
const FADE_AWAY = {
  expression: `(() => {
    const isFading = ({ playState, currentTime, effect }) =>
      playState === 'running' &&
      effect?.getComputedTiming().endTime - currentTime < 500 &&
      effect.getKeyframes().at(-1)?.opacity === '0'
    return Promise.allSettled(document.getAnimations().filter(isFading).map(({ finished }) => finished)).then(() => {})
  })()`,
  awaitPromise: true,
}
const FADING_LIMIT_MS = 1000
const LOAD_WAIT_MS = 3000
const TOO_SLOW = '页面太久没有回应，这一步可能做了也可能没做。先重新读一次页面，不要直接重做。'
const GONE = '标签页已经关闭，或者用户停止了对它的控制。'

export class Tab {
  readonly id: number
  /** Held until somebody answers it: an agent, or the user in the tab. */
  dialog?: PageDialog
  readonly #send: SendCdp
  readonly #artifactsDir: string
  #transport: TabTransport
  #page: Promise<Page>
  readonly #steps = new Set<AbortController>()
  #unseen: Unseen = { downloads: [] }
  #navigation?: Request
  /** Those of the document that is shown. */
  #requests = new DataRequests()
  /** The page came back as it had been left. The library, which knows only pages that load, can't work it. */
  #isRestored = false
  #arrived = () => {}
  #isLeaving = false

  constructor(id: number, artifactsDir: string, { attach, send }: { attach(): Promise<unknown>; send: SendCdp }) {
    this.id = id
    this.#send = send
    this.#artifactsDir = artifactsDir
    this.#transport = new TabTransport(send)
    this.#page = this.#connect(this.#transport, attach())
  }

  get detached(): boolean {
    return this.#transport.closed
  }

  /**
   * Runs `work` on the page. Fails early when a dialog opens, the tab goes or the time is up; `signal` then aborts,
   * and the work must not act any more.
   */
  async step<T>(work: (page: Page, signal: AbortSignal) => Promise<T>): Promise<T> {
    if (this.dialog) throw new DialogError(this, false)
    const step = new AbortController()
    const ended = new Promise<never>((_, reject) => {
      step.signal.addEventListener('abort', () => reject(step.signal.reason))
    })
    const timer = setTimeout(() => step.abort(new OutcomeUnknownError(TOO_SLOW)), STEP_LIMIT_MS)
    const perform = async () => {
      if (this.#isRestored) this.#connectAnew()
      const page = await this.#page
      // Chrome hardly paints a tab that nobody sees, and clicks and screenshots wait for the paint.
      await this.#send('Page.startScreencast', { format: 'jpeg', quality: 1, maxWidth: 16, maxHeight: 16 }).catch(
        () => {},
      )
      step.signal.throwIfAborted()
      return work(page, step.signal)
    }
    this.#steps.add(step)
    try {
      return await Promise.race([ended, perform()])
    } finally {
      clearTimeout(timer)
      this.#steps.delete(step)
      if (this.#steps.size === 0 && !this.detached) this.#send('Page.stopScreencast').catch(() => {})
    }
  }

  send<Result>(method: string, params?: object, cdpSessionId?: string): Promise<Result> {
    return this.#send(method, params, cdpSessionId) as Promise<Result>
  }

  /** The server owes the page an answer to what the last action has set off, and `settle` has given up on it. */
  get isUnanswered(): boolean {
    return this.#requests.areOverdue
  }

  beginAction(): void {
    this.#requests.beginStep()
  }

  /** Within a step: waits for what an action has set off, such as a server's answer or another page. */
  async settle(page: Page, signal: AbortSignal): Promise<void> {
    await sleep(REACTION_MS, undefined, { signal })
    await this.#arrive(page, signal)
    await this.#answered(page, signal)
    await this.#faded(signal)
  }

  /**
   * Within an action that leaves the page: many fields are saved only once the focus has left them, and to open another
   * page doesn't count as that.
   */
  async leaveField(page: Page, signal: AbortSignal): Promise<void> {
    this.#isLeaving = true
    try {
      const leaving = this.send<{ result: { value?: unknown } }>('Runtime.evaluate', LEAVE_FIELD).catch(() => undefined)
      const answer = await Promise.race([leaving, sleep(LEAVING_LIMIT_MS, undefined, { signal, ref: false })])
      if (answer?.result.value !== true) return
      await this.settle(page, signal)
      this.beginAction()
    } finally {
      this.#isLeaving = false
    }
  }

  /** Within a step: gives an overdue answer more time. */
  async waitOn(page: Page, signal: AbortSignal): Promise<void> {
    if (this.isUnanswered) await this.#answered(page, signal)
  }

  async #answered(page: Page, signal: AbortSignal): Promise<void> {
    const requests = this.#requests
    const pageIsFree = () => this.send('Runtime.evaluate', { expression: '0' }).catch(() => {})
    await requests.answered(pageIsFree, signal)
    // As after a login.
    if (this.#navigation || requests !== this.#requests) await this.#arrive(page, signal)
  }

  /** A dialog that was just answered fades away, and would be read as one that still asks. */
  async #faded(signal: AbortSignal): Promise<void> {
    const faded = this.send('Runtime.evaluate', FADE_AWAY).catch(() => {})
    await Promise.race([faded, sleep(FADING_LIMIT_MS, undefined, { signal, ref: false })])
  }

  async #arrive(page: Page, signal: AbortSignal): Promise<void> {
    const deadline = Date.now() + NAVIGATION_LIMIT_MS
    while (this.#navigation && Date.now() < deadline) await sleep(50, undefined, { signal })
    if (this.#isRestored) return
    await page.waitForLoadState('load', { timeout: LOAD_WAIT_MS }).catch(() => {})
  }

  /** Within a step. A page that comes back as it was left makes no request for which `settle` could wait. */
  async goToEntry(entryId: number, signal: AbortSignal): Promise<void> {
    const arrival = new Promise<void>((resolve) => {
      this.#arrived = resolve
    })
    await this.#send('Page.navigateToHistoryEntry', { entryId })
    await Promise.race([arrival, sleep(ACTION_LIMIT_MS, undefined, { signal, ref: false })])
  }

  /** Each thing is told once. */
  takeUnseen(): Unseen {
    const unseen = this.#unseen
    this.#unseen = { downloads: [] }
    return unseen
  }

  async answerDialog(accept: boolean, promptText?: string): Promise<void> {
    const { dialog } = this
    this.#requests.resumeStep()
    await this.#send('Page.handleJavaScriptDialog', { accept, promptText })
    if (this.dialog === dialog) this.dialog = undefined
  }

  receive(event: CdpEvent): void {
    if (event.method === 'Page.javascriptDialogOpening') {
      const { type, message, url } = event.params
      // Some pages then take the focus back, and could never be left.
      if (this.#isLeaving && type === 'alert') {
        this.#unseen.notice = String(message)
        this.#send('Page.handleJavaScriptDialog', { accept: true }).catch(() => {})
        return
      }
      this.dialog = { id: randomUUID(), type: String(type), message: String(message), url: String(url) }
      this.#interrupt(new DialogError(this, true))
    } else if (event.method === 'Page.javascriptDialogClosed') {
      this.dialog = undefined
    } else if (event.method === 'Page.downloadWillBegin') {
      this.#unseen.downloads.push(String(event.params.suggestedFilename))
    } else if (isRestoration(event)) {
      this.#isRestored = true
    }
    if (isNewDocument(event)) {
      this.#requests.forget()
      this.#requests = new DataRequests()
    }
    this.#requests.receive(event)
    if (/^Page\.(frameNavigated|navigatedWithinDocument)$/.test(event.method)) this.#arrived()
    this.#transport.receive(event)
  }

  detach(reason = GONE): void {
    this.#interrupt(new OutcomeUnknownError(reason))
    this.#transport.close()
  }

  #interrupt(reason: Error): void {
    for (const step of this.#steps) step.abort(reason)
  }

  #connectAnew(): void {
    this.#isRestored = false
    this.#navigation = undefined
    this.#transport.close()
    this.#transport = new TabTransport(this.#send)
    this.#page = this.#connect(this.#transport, this.#forgetPage())
  }

  /** Chrome names each script context, and each frame of another site, once only until these are off. */
  async #forgetPage(): Promise<void> {
    await this.#send('Runtime.disable')
    await this.#send('Target.setAutoAttach', { autoAttach: false, waitForDebuggerOnStart: false, flatten: true })
  }

  #connect(transport: TabTransport, ready: Promise<unknown>): Promise<Page> {
    const page = ready.then(() => this.#pageOn(transport))
    page.catch(() => transport.close())
    return page
  }

  async #pageOn(transport: TabTransport): Promise<Page> {
    const { chromium } = await import('playwright-core')
    const options = { noDefaults: true, artifactsDir: this.#artifactsDir }
    const browser = await chromium.connectOverCDP(transport, options)
    const page = browser.contexts()[0]?.pages()[0]
    if (!page) throw new Error(GONE)
    page.setDefaultTimeout(ACTION_LIMIT_MS)
    page.setDefaultNavigationTimeout(NAVIGATION_LIMIT_MS)
    // Without a listener the library answers dialogs itself, and lets a page with unsent text be left.
    page.on('dialog', () => {})
    // With a listener Chrome opens no dialog, which would come up over whatever the user is doing.
    page.on('filechooser', () => {
      this.#unseen.wantsFile = true
    })
    this.#followNavigations(page)
    // A page that believes it has no focus takes seconds for a click, and may lose it.
    await this.#send('Emulation.setFocusEmulationEnabled', { enabled: true })
    return page
  }

  #followNavigations(page: Page): void {
    const end = (request: Request) => {
      if (request === this.#navigation) this.#navigation = undefined
    }
    page.on('request', (request) => {
      if (request.isNavigationRequest() && isOfMainFrame(request, page)) this.#navigation = request
    })
    page.on('requestfinished', end).on('requestfailed', end)
    page.on('domcontentloaded', () => {
      this.#navigation = undefined
    })
  }
}

/** Whether the tab shows another document now. */
function isNewDocument({ source, method, params }: CdpEvent): boolean {
  return method === 'Page.frameNavigated' && !source.sessionId && !Object(params.frame).parentId
}

/** Whether the whole page has come out of Chrome's back/forward cache. */
function isRestoration(event: CdpEvent): boolean {
  return isNewDocument(event) && event.params.type === 'BackForwardCacheRestore'
}

function isOfMainFrame(request: Request, page: Page): boolean {
  try {
    return request.frame() === page.mainFrame()
  } catch {
    // A frame's first request can come before the frame.
    return false
  }
}

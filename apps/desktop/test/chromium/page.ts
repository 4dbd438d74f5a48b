/** A window's page over the DevTools protocol, with the real bridge script in an isolated world. */
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { BrowserContext, CDPSession, Page, ViewportSize } from 'playwright-core'
import { z } from 'zod'
import type { IpcEvent, IpcMain, WebContents } from '../../src/framework.ts'
import { SCHEME } from '../../src/window/addresses.ts'
import { asChromiumSees, asShellSees } from './proxy.ts'
import { imageOf, printing, session } from './stand-ins.ts'
import { decode, encode } from './wire.ts'

/**
 * The binding, the bridge script and the check of new contexts must agree on this name.
 */
const WORLD = 'bridge'

type Handler = Parameters<IpcMain['handle']>[1]
type WindowOpenHandler = Parameters<WebContents['setWindowOpenHandler']>[0]

/**
 * One-way messages travel as events and can have many listeners. Requests go to the map, which
 * holds one handler per channel; registering again replaces it.
 */
export class Channels extends EventEmitter implements IpcMain {
  readonly #handlers = new Map<string, Handler>()

  handle(channel: string, handler: Handler): void {
    this.#handlers.set(channel, handler)
  }

  /** Never fails. The error is worded as Electron words it. */
  async invoke(channel: string, event: IpcEvent, args: unknown[]): Promise<{ value?: unknown; error?: string }> {
    try {
      const handler = this.#handlers.get(channel)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      // The `await` brings a rejected promise into the `catch` below; returned without it, the
      // rejection would reach the caller.
      return { value: await handler(event, ...args) }
    } catch (error) {
      // A handler for `save` that throws `new Error('full')` gives "Error invoking remote method
      // 'save': Error: full".
      return { error: `Error invoking remote method '${channel}': ${error}` }
    }
  }
}

export interface Surroundings {
  ipcMain: Channels
  browser(): Promise<BrowserContext>
}

/** With an `id` the page waits for an answer. */
const messageSchema = z.object({ id: z.number().optional(), channel: z.string(), args: z.array(z.unknown()) })

/**
 * The constructor returns before there is a page. Methods that need one wait for `#opened`, while
 * the address and the destroyed flag are kept here so they can be read at once.
 */
export class ChromiumPage extends EventEmitter implements WebContents {
  readonly ipc = new Channels()
  readonly session = session
  readonly copyImageAt = printing('page.copyImageAt')
  readonly startDrag = ({ file }: { file: string }) => printing('page.startDrag')(file)
  readonly #ipcMain: Channels
  readonly #opened: Promise<{ page: Page; devtools: CDPSession }>
  #url = ''
  #destroyed = false
  /** The shell's own loads are no navigations of the page. */
  #loading?: string
  /**
   * Belongs to the current document of the top frame, so it changes with each navigation.
   */
  #bridgeWorld?: number
  #onWindowOpen?: WindowOpenHandler

  constructor(size: ViewportSize, bridgeScript: string | undefined, { ipcMain, browser }: Surroundings) {
    super()
    this.#ipcMain = ipcMain
    // Resolves after the listeners and the bridge are in place. As `load` waits for it, the first
    // document already has both.
    this.#opened = browser().then(async (context) => {
      const page = await context.newPage()
      await page.setViewportSize(size)
      const devtools = await context.newCDPSession(page)
      await devtools.send('Page.enable')
      const topFrame = (await devtools.send('Page.getFrameTree')).frameTree.frame.id
      await this.#watchNavigation(page, devtools, topFrame)
      if (bridgeScript) await this.#installBridge(devtools, topFrame, bridgeScript)
      return { page, devtools }
    })
  }

  getURL = () => this.#url
  isDestroyed = () => this.#destroyed

  async load(url: string): Promise<void> {
    const { page } = await this.#opened
    this.#loading = URL.parse(url)?.href
    await page.goto(asChromiumSees(url))
  }

  destroy(): void {
    // Set at once, though the page closes later, so the shell sees a destroyed window right after
    // the call.
    this.#destroyed = true
    this.#opened.then(({ page }) => page.close()).catch(() => {})
  }

  async executeJavaScript(expression: string, userGesture = false): Promise<unknown> {
    const { devtools } = await this.#opened
    // A promise is awaited in the page, and its value comes back as a copy by way of JSON. Without
    // a context id the expression runs in the page's own world, not in the bridge's.
    const script = { expression, userGesture, awaitPromise: true, returnByValue: true }
    const { result, exceptionDetails: failure } = await devtools.send('Runtime.evaluate', script)
    if (failure) throw new Error(failure.exception?.description ?? failure.text)
    return result.value
  }

  send(channel: string, ...args: unknown[]): void {
    this.#deliver(this.#bridgeWorld, { channel, args })
  }

  sendInputEvent(input: Parameters<WebContents['sendInputEvent']>[0]): void {
    if (input.type !== 'mouseMove' || !('x' in input)) throw new Error(`No "${input.type}" input on Chromium`)
    void this.#opened.then(({ page }) => page.mouse.move(input.x, input.y))
  }

  async capturePage() {
    return imageOf(await (await this.#opened).page.screenshot())
  }

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.#onWindowOpen = handler
  }

  async #watchNavigation(page: Page, devtools: CDPSession, topFrame: string): Promise<void> {
    const goesAhead = (type: string, url: string, frameId: string) => {
      // The shell's listeners may call `preventDefault`. They run inside `emit`, so the decision
      // is known when it returns.
      const navigation = Object.assign(new Event(type, { cancelable: true }), {
        url,
        isMainFrame: frameId === topFrame,
      })
      // Of an embedded frame Electron reports only the redirects.
      if (navigation.isMainFrame || type === 'will-redirect') this.emit(type, navigation)
      return !navigation.defaultPrevented
    }
    const arrived = (frameId: string, url: string) => {
      if (frameId === topFrame) this.#url = asShellSees(url)
    }

    // The protocol reports the fragment apart from the address, so it is added again.
    devtools.on('Page.frameNavigated', ({ frame }) => arrived(frame.id, frame.url + (frame.urlFragment ?? '')))
    // A changed fragment or `history.pushState` loads no document, and so is reported here alone.
    devtools.on('Page.navigatedWithinDocument', ({ frameId, url }) => arrived(frameId, url))
    // Each document request stands still until it is continued or failed, which gives the shell
    // time to decide.
    devtools.on('Fetch.requestPaused', ({ requestId, request, frameId, redirectedRequestId }) => {
      const url = asShellSees(request.url)
      const type = redirectedRequestId ? 'will-redirect' : 'will-navigate'
      // The shell's own load passes without being asked about. If it is redirected, the new
      // request has another address and `#loading` is cleared by then, so the listeners hear of it
      // as `will-redirect`.
      const decided =
        url === this.#loading || goesAhead(type, url, frameId)
          ? devtools.send('Fetch.continueRequest', { requestId })
          : devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      this.#loading = undefined
      // The page may close before the command arrives; that rejection has no one to handle it.
      decided.catch(() => {})
    })
    // A link to the private scheme never becomes a request. The page itself goes on to the translated address: a load
    // from outside would race with the failing one.
    devtools.on('Page.frameRequestedNavigation', ({ frameId, url }) => {
      if (frameId !== topFrame || !url.startsWith(`${SCHEME}:`)) return
      // The new address causes a document request of its own, which pauses above and is put to the
      // listeners under the address the shell knows.
      this.executeJavaScript(`location.href = ${JSON.stringify(asChromiumSees(url))}`, true).catch(() => {})
    })
    devtools.on('Page.windowOpen', ({ url, windowName: frameName }) => {
      const referrer = { url: this.#url, policy: 'default' } as const
      this.#onWindowOpen?.({ url: asShellSees(url), frameName, features: '', disposition: 'default', referrer })
    })
    // The shell has been told of the address by `Page.windowOpen`, so the page that Chromium
    // opened for it is closed whatever the handler answered.
    page.on('popup', (popup) => void popup.close().catch(() => {}))
    // Comes last, when the listener for paused requests is there to release them. Scripts, images
    // and other resources are not stopped.
    await devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
  }

  async #installBridge(devtools: CDPSession, topFrame: string, bridgeScript: string): Promise<void> {
    // Each document gets a new context. Embedded frames are passed over, so the id stays that of
    // the top frame.
    devtools.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === WORLD && context.auxData?.frameId === topFrame) this.#bridgeWorld = context.id
    })
    devtools.on('Runtime.bindingCalled', ({ payload, executionContextId: world }) => {
      const { id, channel, args } = messageSchema.parse(decode(payload))
      // A message from any other context, such as that of a document already replaced, gets no
      // sender frame.
      const event = { sender: this, senderFrame: world === this.#bridgeWorld ? { url: this.#url } : null }
      // A one-way message reaches the listeners of this page and those of the whole app. A request
      // goes to the app's handlers, and its answer to the very context that asked, so a newer
      // document with equal numbers can't take it for its own.
      if (id === undefined) for (const listeners of [this.ipc, this.#ipcMain]) listeners.emit(channel, event, ...args)
      else void this.#ipcMain.invoke(channel, event, args).then((answer) => this.#deliver(world, { id, ...answer }))
    })
    // Enabling reports the contexts that exist already, so the listeners above have to come first.
    await devtools.send('Runtime.enable')
    // Limited to the bridge's world: scripts of the page itself find no `toShell`.
    await devtools.send('Runtime.addBinding', { name: 'toShell', executionContextName: WORLD })

    // Puts the source text of both functions into the scripts, so they can't use anything from
    // outside their own bodies.
    const wire = `{ encode: ${encode}, decode: ${decode} }`
    // Turns a CommonJS file into an expression whose value is its `module.exports`, since there is
    // no module loader in the page.
    const exportOf = (file: string) => `((module) => { ${readFileSync(join(import.meta.dirname, file))}
      return module.exports })({})`
    // Runs in every new document before the page's own scripts; the condition leaves embedded
    // frames out.
    const inTopFrame = (script: string, worldName?: string) =>
      devtools.send('Page.addScriptToEvaluateOnNewDocument', { source: `if (window === top) { ${script} }`, worldName })
    // Goes first because it listens for `layer:expose`, which the bridge script's call sends just
    // once.
    await inTopFrame(`${exportOf('page-world.cjs')}(${wire})`)
    await inTopFrame(
      `const { electron, receive } = ${exportOf('bridge-world.cjs')}(${wire}, toShell)
      globalThis.fromShell = receive
      ;((require) => { ${readFileSync(bridgeScript)} })((name) => ({ electron })[name])`,
      WORLD,
    )
  }

  /** A message to a page that has gone is lost. */
  #deliver(contextId: number | undefined, message: object): void {
    // The encoded message is a string already; `JSON.stringify` quotes it, so it arrives as one
    // literal in the expression.
    const expression = `fromShell(${JSON.stringify(encode(message))})`
    this.#opened.then(({ devtools }) => devtools.send('Runtime.evaluate', { expression, contextId })).catch(() => {})
  }
}

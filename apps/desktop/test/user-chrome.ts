/** A user's browser: real Chromium with the extension loaded, and a web site on loopback that stands for every host. */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, vi } from 'vitest'
import { answerOf } from '../src/browser/channel.ts'
import { type BrowserOptions, TamskBrowserCU } from '../src/browser/cu-runtime.ts'
import { dataFolderCopy } from '../src/browser/extension-files.ts'

export const PATIENTLY = { timeout: 120_000, interval: 50 }

interface ChromeTab {
  id: string
  type: string
  url: string
  webSocketDebuggerUrl: string
}

export class UserChrome {
  readonly #folder = mkdtempSync(join(tmpdir(), 'kelvarn-chrome-'))
  readonly dataDir: string
  readonly chromeRoot = join(this.#folder, 'chrome')
  /** What the site answers, by path. A function may take its time. The endings .pdf, .zip and .javascript tell the type. */
  readonly pages: Record<string, string | ((request: IncomingMessage) => Promise<string> | string)> = {}
  /** Folders of what else the user has installed, from the next start on. */
  readonly extensions: string[] = []
  /** The paths that the site was asked for, with their queries. */
  readonly requests: string[] = []
  readonly #site = createServer((request, response) => {
    this.requests.push(request.url ?? '')
    const page = this.pages[request.url?.split('?')[0] ?? ''] ?? ''
    void Promise.resolve(typeof page === 'string' ? page : page(request)).then((html) => {
      const type = /\.(pdf|zip|javascript)$/.exec(request.url ?? '')?.[1]
      const headers = { 'Content-Type': type ? `application/${type}` : 'text/html; charset=utf-8' }
      response.writeHead(200, headers).end(html)
    })
  })
  #process?: ChildProcess

  constructor(dataDir?: string) {
    this.dataDir = dataDir ?? join(this.#folder, "the app's data")
  }

  get pid(): number | undefined {
    return this.#process?.pid
  }

  /** The app must have copied the extension and registered its host program. */
  async start(): Promise<void> {
    if (!this.#site.listening) await once(this.#site.listen(0, '127.0.0.1'), 'listening')
    mkdirSync(join(this.chromeRoot, 'Default'), { recursive: true })
    // Outside developer mode, an unpacked extension that reloads itself is disabled.
    writeFileSync(join(this.chromeRoot, 'Default/Preferences'), '{"extensions":{"ui":{"developer_mode":true}}}')
    rmSync(join(this.chromeRoot, 'DevToolsActivePort'), { force: true })
    const flags = [
      ...['--headless', '--disable-gpu', '--disable-quic', '--no-first-run', '--disable-background-networking'],
      ...['--disable-component-update', '--disable-sync', '--no-proxy-server', '--remote-debugging-port=0'],
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      `--host-resolver-rules=MAP * 127.0.0.1:${(this.#site.address() as AddressInfo).port}`,
      `--user-data-dir=${this.chromeRoot}`,
      `--load-extension=${[dataFolderCopy(this.dataDir), ...this.extensions]}`,
    ]
    this.#process = spawn('chromium', [...flags, 'about:blank'], { stdio: 'ignore', detached: true })
    await vi.waitFor(() => this.tabs(), PATIENTLY)
  }

  async quit(): Promise<void> {
    const running = this.#process
    this.#process = undefined
    if (!running?.pid || running.exitCode !== null) return
    process.kill(-running.pid, 'SIGKILL')
    await once(running, 'exit')
  }

  async remove(): Promise<void> {
    await this.quit()
    this.#site.close().closeAllConnections()
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 })
  }

  async urls(): Promise<string[]> {
    return (await this.tabs()).map(({ url }) => url)
  }

  async tabs(): Promise<ChromeTab[]> {
    return JSON.parse(await this.#ask('list')).filter(({ type }: ChromeTab) => type === 'page')
  }

  /** The user opens a tab, in front. */
  async open(url: string): Promise<void> {
    await this.#ask(`new?${url}`)
    await vi.waitUntil(() => this.requests.includes(new URL(url).pathname), PATIENTLY)
  }

  /** The user brings that tab to the front, or closes it. */
  async user(deed: 'activate' | 'close', url: string): Promise<void> {
    await this.#ask(`${deed}/${(await this.tabs()).find((tab) => tab.url === url)?.id}`)
  }

  /** Evaluates in the page of that tab, as at a deed of the user's. Fails while a dialog holds it. */
  async evaluate(url: string, expression: string): Promise<unknown> {
    const address = (await this.tabs()).find((tab) => tab.url === url)?.webSocketDebuggerUrl ?? ''
    const socket = new WebSocket(address)
    await once(socket, 'open')
    socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression, userGesture: true } }))
    const [{ data }] = await once(socket, 'message', { signal: AbortSignal.timeout(10_000) })
    socket.close()
    return JSON.parse(data).result.result.value
  }

  /** Ends it as a crash would. */
  killHostProgram(): void {
    const childrenOf = (pid: number) => {
      const threads = readdirSync(`/proc/${pid}/task`)
      return threads.flatMap((id) => readFileSync(`/proc/${pid}/task/${id}/children`, 'utf8').match(/\d+/g) ?? [])
    }
    const isHost = (pid: string) => readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('programs/host.ts')
    process.kill(Number(childrenOf(this.pid ?? 0).find(isHost)), 'SIGKILL')
  }

  async #ask(path: string): Promise<string> {
    const port = Number.parseInt(readFileSync(join(this.chromeRoot, 'DevToolsActivePort'), 'utf8'), 10)
    return (await fetch(`http://127.0.0.1:${port}/json/${path}`, { method: 'PUT' })).text()
  }
}

/** A runtime for that browser, with its files written. */
export async function runtimeFor({ dataDir, chromeRoot }: UserChrome, options: Partial<BrowserOptions> = {}) {
  const runtime = new TamskBrowserCU({ dataDir, chromeRoot, log() {}, ...options })
  await runtime.status()
  return runtime
}

interface ListedElement {
  index: number
  role: string
  name: string
  value?: string
}

interface SeenPage {
  url: string
  title: string
  tabId: number
  snapshotId: string
  body: string
  elements: ListedElement[]
  more?: string
}

interface Answer {
  page: SeenPage
  error?: string
  dialog?: { id: string; type: string }
  [member: string]: unknown
}

let runs = 0

/** One run of an agent, which remembers the last page as a model would. */
export class AgentRun {
  readonly id: string
  readonly #runtime: TamskBrowserCU
  #page?: SeenPage

  constructor(runtime: TamskBrowserCU, view = `chat:${++runs}`) {
    this.#runtime = runtime
    this.id = `agent:${view}`
  }

  /** The tab of its last page. */
  get tabId(): number | undefined {
    return this.#page?.tabId
  }

  async call(tool: string, args: Record<string, unknown> = {}): Promise<Answer> {
    const result = await this.#runtime.call('agent', `browser_${tool}`, args, this.id)
    const answer = answerOf(result) as Answer
    if (!!result.isError !== 'error' in answer) throw new Error(`isError disagrees with ${JSON.stringify(answer)}`)
    this.#page = answer.page ?? this.#page
    return answer
  }

  /** Fails unless the page opens. */
  async open(url: string, more = {}): Promise<SeenPage> {
    const answer = await this.call('open', { url, ...more })
    if (!answer.page) throw new Error(JSON.stringify(answer))
    return answer.page
  }

  command(type: string, members = {}): Promise<Answer> {
    return this.call('call', { command: { type, tab_id: this.#page?.tabId, ...members } })
  }

  /** The number of the element with that name. */
  n(name: string): number {
    const element = this.#page?.elements.find((listed) => listed.name === name)
    if (!element) throw new Error(`No "${name}" among ${JSON.stringify(this.#page?.elements)}`)
    return element.index
  }

  click(name: string): Promise<Answer> {
    return this.call('click', { n: this.n(name) })
  }

  end(): Promise<void> {
    return this.#runtime.endRun('agent', this.id)
  }
}

export interface TestInChrome {
  chrome: UserChrome
  runtime: TamskBrowserCU
  run: AgentRun
  /** Opens a page on a site of its own, so that no earlier test's tab is taken over. */
  show(html: string): Promise<SeenPage>
}

/** One browser for the tests of a `describe`, and a new run for each of them: `begin` gets both. */
export function eachInChrome(begin: (test: TestInChrome) => void, options: Partial<BrowserOptions> = {}): void {
  let chrome: UserChrome
  let runtime: TamskBrowserCU
  let run: AgentRun
  let sites = 0

  beforeAll(async () => {
    chrome = new UserChrome()
    runtime = await runtimeFor(chrome, options)
    await chrome.start()
  })
  afterAll(() => runtime.close().finally(() => chrome.remove()))
  beforeEach(() => {
    run = new AgentRun(runtime)
    chrome.requests.length = 0
    const show = (html: string) => {
      chrome.pages['/'] = `<!doctype html><title>页</title>${html}`
      return run.open(`http://site${++sites}.test/#top`)
    }
    begin({ chrome, runtime, run, show })
  })
  afterEach(() => run.end())
}

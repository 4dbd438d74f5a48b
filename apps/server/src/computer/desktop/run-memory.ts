import { isRecord, parseJson } from '#core/util/json.ts'
import { plainText } from './results.ts'
import { type PageSnapshot, pageMembers, parsePage, parseSnapshot, type WindowSnapshot } from './snapshots.ts'
import { type DesktopArguments, type DesktopToolResult, isBrowserTool } from './tool-host.ts'

/** A page that was read (`body`), an address that was gone to, or what a script gave in a tab (`observedText`). */
export interface BrowserProgressEntry {
  url?: string
  title?: string
  tabId?: unknown
  body?: string
  observedText?: string
}

/** One that the page itself has opened, and that halts it. */
export interface PageDialog {
  id: string
  type: string
  message: string
  url: string
  /** The label of what was clicked then. */
  opener?: string
}

const MAX_PROGRESS = 64

/** The windows and the page that one run has seen. The policy judges a step by them. */
export class RunMemory {
  readonly #windows = new Map<string, WindowSnapshot>()
  #latestWindow?: WindowSnapshot
  #page?: PageSnapshot
  #dialog?: PageDialog
  #progress: BrowserProgressEntry[] = []

  get page(): PageSnapshot | undefined {
    return this.#page
  }

  /** The last one. It may have been answered. */
  get dialog(): PageDialog | undefined {
    return this.#dialog
  }

  /** The oldest first. */
  get progress(): readonly BrowserProgressEntry[] {
    return this.#progress
  }

  /** The window that the arguments name, or the one seen last when they name none. */
  windowFor(args: DesktopArguments): WindowSnapshot | undefined {
    const named = namedWindow(args)
    return named ? this.#windows.get(keyOf(named)) : this.#latestWindow
  }

  /** The tool decides what a result can be: a page may say anything, also that it is a window. */
  note(tool: string, args: DesktopArguments, result: DesktopToolResult): void {
    if (isBrowserTool(tool)) this.#notePage(tool, args, result)
    else if (!result.isError) this.#noteWindow(result)
  }

  #noteWindow(result: DesktopToolResult): void {
    const window = parseSnapshot(result)
    if (!window) return
    this.#windows.set(keyOf(window), window)
    this.#latestWindow = window
  }

  #notePage(tool: string, args: DesktopArguments, result: DesktopToolResult): void {
    const page = parsePage(result)
    this.#page = page ?? this.#page
    const answer = parseJson(plainText(result))
    const dialog = dialogIn(answer)
    if (dialog) this.#dialog = { ...dialog, opener: this.#page?.elements.get(String(args.n)) }
    if (result.isError || answer === undefined) return
    const entry = readEntry(page, answer) ?? (tool === 'browser_call' ? commandEntry(args.command, answer) : undefined)
    if (entry) this.#progress = [...this.#progress, entry].slice(-MAX_PROGRESS)
  }
}

export type WindowRef = Pick<WindowSnapshot, 'pid' | 'windowId'>

export function namedWindow({ pid, window_id: windowId }: DesktopArguments): WindowRef | undefined {
  return typeof pid === 'number' && typeof windowId === 'number' ? { pid, windowId } : undefined
}

function keyOf({ pid, windowId }: WindowRef): string {
  return `${pid}:${windowId}`
}

function dialogIn(answer: unknown): PageDialog | undefined {
  if (!isRecord(answer) || !isRecord(answer.dialog)) return undefined
  const { id, type, message, url } = answer.dialog
  return { id: String(id), type: String(type), message: String(message), url: String(url) }
}

function readEntry(page: PageSnapshot | undefined, answer: unknown): BrowserProgressEntry | undefined {
  const { body } = pageMembers(answer)
  return page && typeof body === 'string' ? { url: page.url, title: page.title, tabId: page.tabId, body } : undefined
}

function commandEntry(command: unknown, answer: unknown): BrowserProgressEntry | undefined {
  if (!isRecord(command)) return undefined
  const { type, url, tab_id: tabId } = command
  if (type === 'navigate_tab_url' && typeof url === 'string') return { url, tabId }
  const value = isRecord(answer) ? answer.value : undefined
  return type === 'playwright_evaluate' && typeof value === 'string' ? { tabId, observedText: value } : undefined
}

/** A stand-in for the desktop shell's tool host: one window and one page, which a test changes as it likes. */
import { randomUUID } from 'node:crypto'
import { vi } from 'vitest'
import { OrvanelDesktop } from '#computer/desktop/backend.ts'
import { DesktopSessions, type DesktopSessionsOptions } from '#computer/desktop/sessions.ts'
import type {
  DesktopArguments,
  DesktopContent,
  DesktopToolHost,
  DesktopToolInfo,
  DesktopToolResult,
} from '#computer/desktop/tool-host.ts'
import { temporaryFolder } from './config.ts'

export const PICTURE = { type: 'image', data: 'AP8H', mimeType: 'image/png' } as const

/** A result of texts and pictures. */
export function answer(...parts: (string | DesktopContent)[]): DesktopToolResult {
  return { content: parts.map((part) => (typeof part === 'string' ? { type: 'text', text: part } : part)) }
}

/**
 * A tool that reports its own failure: it comes back as a result, whereas `call` throws when a run
 * has ended.
 */
export const failure = (...parts: (string | DesktopContent)[]) => ({ ...answer(...parts), isError: true })

/**
 * The prefix matters beyond the name: `call` refuses `browser_` tools after their run has ended,
 * but not `computer_` ones.
 */
const TOOLS = [
  ...['window', 'click', 'type', 'batch'].map((name) => `computer_${name}`),
  ...['open', 'read', 'click', 'key', 'scroll', 'call'].map((name) => `browser_${name}`),
]

/**
 * A test changes `window`, `page` or `answers` between calls. The texts are built anew from them
 * for each call, so the next one shows the change.
 */
export class StandInToolHost implements DesktopToolHost {
  tools: DesktopToolInfo[] = TOOLS.map((name) => ({ name, inputSchema: { type: 'object' } }))
  /** Process 7, window 1. Its elements are numbered from 1, after the window itself. */
  window = { title: '备忘录', elements: ['AXButton "新建"'] }
  /** Its buttons are numbered from 1, and then its fields, which have names and values. */
  page = {
    url: 'https://shop.test/order/1',
    title: '订单',
    buttons: ['立即支付', '详情'],
    fields: {} as Record<string, string>,
    body: '',
    tabId: 5,
  }
  /** In place of what a tool answers by itself. */
  readonly answers: Record<string, (args: DesktopArguments) => DesktopToolResult | Promise<DesktopToolResult>> = {}
  /**
   * Holds the calls in order, those with a scripted answer included. Calls refused because their
   * run had ended are missing.
   */
  readonly calls: { tool: string; args: DesktopArguments; runId: string }[] = []
  readonly #ended = new Set<string>()

  list = vi.fn<DesktopToolHost['list']>(async () => ({ tools: this.tools }))
  /**
   * Nothing takes a run out of the set again, so its browser calls fail from here on. A new run id
   * starts afresh.
   */
  endRun = vi.fn<DesktopToolHost['endRun']>(async (_, runId) => void this.#ended.add(runId))
  finish = vi.fn(async (_agentId: string, _reason: string) => {})
  close = vi.fn(async () => {})

  async call(_agentId: string, tool: string, args: DesktopArguments, runId: string): Promise<DesktopToolResult> {
    if (tool.startsWith('browser_') && this.#ended.has(runId)) throw new Error('浏览器任务已停止')
    this.calls.push({ tool, args, runId })
    // A scripted answer goes before the built-in ones. One that throws makes the call reject, but
    // the call is on record by then.
    const scripted = this.answers[tool]
    if (scripted) return scripted(args)
    if (tool === 'computer_window') return answer(this.windowText, PICTURE)
    // Other tools just say `done` and change nothing: a click that should alter the page needs an
    // entry in `answers` that does so.
    return answer(tool === 'browser_open' || tool === 'browser_read' ? this.pageText : 'done')
  }

  get called(): string[] {
    return this.calls.map(({ tool }) => tool)
  }

  get windowText(): string {
    // The window itself takes number 0, so the first of `elements` is `[1]`: at the start that is
    // `[1] AXButton "新建"`.
    const labels = [`AXWindow "${this.window.title}"`, ...this.window.elements]
    return ['(pid 7, window_id 1)', ...labels.map((label, number) => `[${number}] ${label}`)].join('\n')
  }

  get pageText(): string {
    const { buttons, fields, ...page } = this.page
    const named = [
      ...buttons.map((name) => ({ role: 'button', name })),
      ...Object.entries(fields).map(([name, value]) => ({ role: 'textbox', name, value })),
    ]
    // Buttons and fields share one count. With the two buttons given, the first field is 3, and a
    // third button would move it to 4.
    const elements = named.map((element, index) => ({ index: index + 1, ...element }))
    // The snapshot id is new at each reading, so two readings of an unchanged page still differ.
    return JSON.stringify({ page: { ...page, snapshotId: randomUUID(), elements } })
  }
}

/**
 * Has to agree with the pid and the window id that `windowText` prints.
 */
export const WINDOW = { pid: 7, window_id: 1 }

/** The real sessions and adapter over a stand-in. */
export function testDesktop(options: Partial<DesktopSessionsOptions> = {}) {
  const host = new StandInToolHost()
  // Just a path: the `screenshots` folder inside the temporary one doesn't exist yet.
  const screenshots = `${temporaryFolder()}/screenshots`
  return {
    host,
    screenshots,
    sessions: new DesktopSessions(new OrvanelDesktop(host), { screenshots, onFrame() {}, ...options }),
  }
}

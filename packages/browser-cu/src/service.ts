/*
 * Runs a browser tool by name and turns what comes of it, thrown errors included, into one tool
 * result. The constructor puts the steps on top of the engine; `start` starts that engine and
 * hands out the session for the calls. A call looks up its operation, is refused unless the engine
 * runs, and then works on the shared steps.
 */
import type { NativeBridge } from './bridge.ts'
import { Engine } from './engine.ts'
import { DialogError } from './page/tab.ts'
import { type Answer, OutcomeUnknownError, type ToolResult, toolResult } from './results.ts'
import { Steps } from './steps.ts'
import { OPERATIONS } from './tools.ts'

/** One run's work in the browser. */
export interface ToolSession {
  engine: Engine
  /** Never fails: a failure is a result with `isError`. The caller gives one call at a time. */
  call(tool: string, args: object): Promise<ToolResult>
}

export class ToolService {
  readonly #engine: Engine
  readonly #steps: Steps

  /** `artifactDir` is for the page library's own files. */
  constructor(bridge: NativeBridge, { artifactDir }: { artifactDir: string }) {
    this.#engine = new Engine(bridge, artifactDir)
    this.#steps = new Steps(this.#engine)
  }

  async start(): Promise<ToolSession> {
    await this.#engine.start()
    return { engine: this.#engine, call: async (tool, args) => toolResult(await this.#answer(tool, args)) }
  }

  async #answer(tool: string, args: object): Promise<Answer> {
    const operation = OPERATIONS.get(tool)
    if (!operation) return { error: `没有这个网页工具：${tool}` }
    if (this.#engine.state !== 'running' && tool !== 'browser_stop') return { error: '浏览器任务已停止' }
    try {
      // The `await` matters: without it a rejection would get past the `catch` below.
      return await operation.run(this.#steps, args)
    } catch (error) {
      if (error instanceof DialogError) return aboutDialog(error)
      // `undefined` instead of false, so that JSON leaves the member out.
      return { error: this.#steps.explain(error), outcomeUnknown: error instanceof OutcomeUnknownError || undefined }
    }
  }
}

const LEAVING =
  '离开这一页会丢掉没保存的内容，可能是用户写的。用 cu_browser_call 的 tab_handle_js_dialog 选 dismiss 留下它，再用 cu_browser_open 加 new_tab: true 打开网址；确定是你自己填的、不要了，才选 accept。'

function aboutDialog({ tab, interrupted }: DialogError): Answer {
  const { dialog } = tab
  const isLeaving = dialog?.type === 'beforeunload'
  const advice = '请先用 cu_browser_call 的 tab_handle_js_dialog 处理它'
  const about = { tabId: tab.id, dialog }
  // An interrupted step had begun, so it gets a `message` and no failure, lest it be repeated.
  // Otherwise nothing ran, and that is an `error`.
  return interrupted
    ? {
        ...about,
        message: isLeaving ? LEAVING : `页面弹出了对话框，这一步停在这里。${advice}，再看结果；不要重做这一步。`,
      }
    : { ...about, error: isLeaving ? LEAVING : `页面上有对话框，这一步没有执行。${advice}。` }
}

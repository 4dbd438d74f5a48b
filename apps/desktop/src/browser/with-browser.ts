/** Joins the browser's tools to those that work the screen. */
import { API_MANIFEST, COMMAND_SCHEMA, TOOLS } from '@assistant/browser-cu'
import { type DesktopToolHost, type DesktopToolInfo, isBrowserTool } from '@assistant/server/computer/desktop/tool-host'
import { messageOf } from '@assistant/server/core/util/text'
import { cleanUp } from './cleanup.ts'
import { type BrowserOptions, TamskBrowserCU } from './cu-runtime.ts'

/**
 * Required makes the hooks that a ScreenHost may lack (`endRun`, `finish`, `close`) mandatory, so
 * withFront can call `runtime.endRun` without a check.
 */
export interface CuRuntime extends Required<DesktopToolHost> {
  /** Browser control itself, for the shell's own windows. */
  browser: TamskBrowserCU
}

/**
 * Only `list` and `call` must be there, which is all that NO_SCREEN offers. The rest may be
 * missing, hence each `?.` in withBrowser.
 */
export interface ScreenHost extends Pick<DesktopToolHost, 'list'>, Partial<Omit<DesktopToolHost, 'list' | 'call'>> {
  call(
    agentId: string,
    tool: string,
    args: Record<string, unknown>,
    runId?: string,
  ): ReturnType<DesktopToolHost['call']>
}

const CALL_ADVICE = [
  'Prefer the typed browser_open/read/click/type/set_value/select tools for ordinary navigation and forms; use browser_call for capabilities those tools do not expose. ',
  'command.type is the exact command name; command parameters are top-level fields, not params/arguments.',
  'For API documentation use {"type":"get_documentation","name":"api"}.',
  'Tab commands need tab_id from the current observation or browser_tabs.',
  'Read a pending page dialog with {"type":"tab_get_js_dialog","tab_id":"<owned tab id>"}, then handle it with {"type":"tab_handle_js_dialog","tab_id":"<owned tab id>","dialog_id":"<actual returned dialog id>","action":"accept"} (or "dismiss").',
  'Optional prompt_text is for prompt dialogs.',
  'Never invent dialog ids.',
].join(' ')

/** The command's schema as a model needs it spelled out. */
const COMMAND = {
  ...COMMAND_SCHEMA,
  properties: {
    ...COMMAND_SCHEMA.properties,
    type: {
      type: 'string',
      enum: API_MANIFEST.commands.map(({ name }) => name),
      description: 'Existing CU dispatcher command name. All other command arguments are sibling fields.',
    },
  },
  required: ['type'],
  anyOf: COMMAND_SCHEMA.anyOf.map((variant) =>
    variant.properties.type.const === 'tab_handle_js_dialog'
      ? { ...variant, required: [...variant.required, 'action'] }
      : variant,
  ),
}

/**
 * Built once on load. The same array is handed out when the host's listing fails, so whoever
 * changed it would change later listings too.
 */
export const BROWSER_TOOLS: DesktopToolInfo[] = TOOLS.map((tool) => {
  if (tool.name !== 'browser_call') return tool
  // `properties` is replaced whole, leaving `command` as the only argument. The schema's other
  // keys stay as they were.
  const inputSchema = { ...tool.inputSchema, properties: { command: COMMAND } }
  return { ...tool, description: `${tool.description} ${CALL_ADVICE}`, inputSchema }
})

export function withBrowser(host: ScreenHost, options: BrowserOptions): CuRuntime {
  const browser = new TamskBrowserCU(options)
  return {
    ...host,
    browser,
    async list(agentId) {
      try {
        const { tools } = await host.list(agentId)
        // Names that `call` would send to the browser are dropped from the host's list, or a model
        // would see them twice. A host with `computer_click` and its own `browser_open` yields
        // `computer_click`, then BROWSER_TOOLS.
        return { tools: [...tools.filter(({ name }) => !isBrowserTool(name)), ...BROWSER_TOOLS] }
      } catch (error) {
        // A host that can't list costs the agent its screen tools for this listing alone; the next
        // one asks the host again.
        options.log?.(`桌面工具暂不可用：${messageOf(error)}`)
        return { tools: BROWSER_TOOLS }
      }
    },
    // The method is looked up on whichever side was picked, so that side stays its `this`.
    call: (agentId, tool, args, run) => (isBrowserTool(tool) ? browser : host).call(agentId, tool, args, run),
    // The steps are handed over as functions, so a host whose `endRun` throws at once does so
    // inside cleanUp and not before the browser's step is passed on.
    endRun: (agentId, run, info) =>
      cleanUp('任务资源清理失败', [
        () => browser.endRun(agentId, run, info.reason),
        () => host.endRun?.(agentId, run, info),
      ]),
    finish: (agentId, reason) =>
      cleanUp('会话资源清理失败', [() => browser.finish(agentId), () => host.finish?.(agentId, reason)]),
    async close() {
      try {
        await browser.close()
      } finally {
        // Runs even when the browser fails to close. If both fail, the host's error is the one
        // that the caller sees.
        await host.close?.()
      }
    },
  }
}

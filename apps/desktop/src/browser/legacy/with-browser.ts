/** Joins the older browser tools to a tool host. The shell doesn't use this: it takes ../with-browser.ts. */
import type { DesktopToolHost } from '@assistant/server/computer/desktop/tool-host'
import type { ScreenHost } from '../with-browser.ts'
import { BrowserSession, type SessionOptions } from './session.ts'
import { BROWSER_TOOLS, isBrowserTool } from './tool-table.ts'
import { BrowserTools } from './tools.ts'

export function withBrowser(
  host: ScreenHost,
  options: SessionOptions | { session: BrowserSession },
): Required<DesktopToolHost> & { browser: BrowserSession } {
  // A session that was passed in is closed by close() below as well, so the caller hands it over.
  const browser = 'session' in options ? options.session : new BrowserSession(options)
  return {
    ...host,
    browser,
    async list(agentId) {
      const listed = await host.list(agentId)
      return { ...listed, tools: [...listed.tools, ...BROWSER_TOOLS] }
    },
    // The tool object lives for one call. What lasts between calls, such as tabs and the current
    // one, has to be in the view that forRun gives for this run.
    call: (agentId, tool, args, run) =>
      isBrowserTool(tool) ? new BrowserTools(browser.forRun(run)).call(tool, args) : host.call(agentId, tool, args),
    endRun: (_agentId, run) => browser.endRun(run),
    finish: async (agentId, reason) => host.finish?.(agentId, reason),
    async close() {
      // A browser that fails to close mustn't keep the screen host from closing.
      await browser.close().catch(() => {})
      await host.close?.()
    },
  }
}

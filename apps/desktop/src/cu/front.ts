import type { CuRuntime } from '../browser/with-browser.ts'

/** Opens or restores the main window and focuses it; with a target, on that thread. */
export type ShowMainWindow = (target?: { threadId: string; agentId: string }) => unknown

/** Brings the main window forward when a run that has worked the screen or Chrome ends while the user is elsewhere. */
export function withFront(runtime: CuRuntime, showMainWindow: ShowMainWindow, isAppFocused: () => boolean): CuRuntime {
  const working = new Set<string>()
  return {
    ...runtime,
    call(agentId, tool, args, run) {
      working.add(run)
      return runtime.call(agentId, tool, args, run)
    },
    async endRun(agentId, run, info) {
      try {
        await runtime.endRun(agentId, run, info)
      } finally {
        if (working.delete(run) && !isAppFocused()) await showMainWindow(info.target)
      }
    },
  }
}

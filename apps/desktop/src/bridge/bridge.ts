/** The shell's end of the message bridge. Every channel is opened here, so that none is without the sender guard. */
import type { IpcEvent, IpcMain, WebContents } from '../framework.ts'
import type { IsOwnPage } from '../window/addresses.ts'

/** Gets the asking page and its arguments, which may be anything. */
type Handler = (page: WebContents, ...args: unknown[]) => unknown

/** The handlers by the name that follows "orvanel:". `page-bridge.cjs` lists the same names. */
export type Channels = Record<string, Handler>

export interface Bridge {
  /** The page gets what a handler answers, or the message of its failure. */
  answer(channels: Channels): void
  /** There is nobody to answer: a refusal or a failure ends as an unhandled one. */
  listen(channels: Channels): void
}

export function createBridge(ipcMain: IpcMain, isOwnPage: IsOwnPage): Bridge {
  function guarded(handler: Handler) {
    return async (event: IpcEvent, ...args: unknown[]) => {
      // The frame's address, not the window's: a window on the shell's page may hold a foreign frame.
      if (!isOwnPage(event.senderFrame?.url)) throw new Error('无效的界面来源')
      return handler(event.sender, ...args)
    }
  }

  return {
    answer(channels) {
      for (const [name, handler] of Object.entries(channels)) ipcMain.handle(`orvanel:${name}`, guarded(handler))
    },
    listen(channels) {
      for (const [name, handler] of Object.entries(channels)) {
        ipcMain.on(`orvanel:${name}`, (event, ...args) => void guarded(handler)(event, ...args))
      }
    },
  }
}

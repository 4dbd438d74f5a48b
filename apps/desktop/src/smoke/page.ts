/** A window's page, as the self-test drives it. */
import { setTimeout as sleep } from 'node:timers/promises'
import { parseJson } from '@assistant/server/core/util/json'
import type { PageSession } from '../backend/session.ts'
import type { ShellWindow } from '../framework.ts'

const POLL_INTERVAL_MS = 300

/** Answers the first value that passes, or else the last one, which then fails its check. */
export async function poll<T>(read: () => T | Promise<T>, passes: (value: T) => unknown, tries = 100): Promise<T> {
  let value = await read()
  for (let left = tries; left > 0 && !passes(value); left--) {
    await sleep(POLL_INTERVAL_MS)
    value = await read()
  }
  return value
}

export interface BridgeAnswer<T> {
  value?: T
  error?: string
  ms?: number
}

export interface PageResponse {
  /** -1 when the fetch itself failed. */
  status: number
  text: string
  json: unknown
}

export class Page {
  readonly window: ShellWindow

  constructor(window: ShellWindow) {
    this.window = window
  }

  get url(): string {
    return this.window.webContents.getURL()
  }

  /** Runs the script as if the user had caused it. `T` says what the script answers: nothing checks it. */
  evaluate<T>(script: string): Promise<T> {
    return this.window.webContents.executeJavaScript(script, true)
  }

  reload(): Promise<void> {
    return this.window.loadURL(this.url)
  }

  /** Calls a member of `orvanelDesktop`. */
  ask<T = unknown>(member: string, ...args: unknown[]): Promise<BridgeAnswer<T>> {
    return this.evaluate(`(async () => {
      if (!window.orvanelDesktop) return { error: 'no-bridge' }
      const start = performance.now()
      try {
        return { value: await orvanelDesktop.${member}(...${JSON.stringify(args)}), ms: performance.now() - start }
      } catch (error) {
        return { error: error.message }
      }
    })()`)
  }

  async fetch(url: string, init: RequestInit = {}): Promise<PageResponse> {
    const { status, text } = await this.evaluate<Omit<PageResponse, 'json'>>(
      `fetch(...${JSON.stringify([url, init])})
        .then(async (response) => ({ status: response.status, text: await response.text() }))
        .catch((error) => ({ status: -1, text: String(error) }))`,
    )
    return { status, text, json: parseJson(text) }
  }

  /** Raises when the bridge gives none. */
  async session(): Promise<PageSession> {
    const { value, error } = await poll(
      () => this.ask<PageSession>('session'),
      (answer) => answer.value?.token,
      40,
    )
    if (!value?.token) throw new Error(`session() 失败:${error}`)
    return value
  }

  callApi({ apiUrl, token }: PageSession, method: string, path: string, body?: object): Promise<PageResponse> {
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
    return this.fetch(apiUrl + path, { method, headers, body: body && JSON.stringify(body) })
  }

  tabLabels(): Promise<string[]> {
    return this.evaluate(
      `[...document.querySelectorAll('[role=tab]')].map((tab) => tab.getAttribute('aria-label') ?? tab.textContent.trim())`,
    )
  }
}

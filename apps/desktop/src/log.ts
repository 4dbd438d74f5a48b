/** The shell's plain-text diary, beside the server's log. */
import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { redactText, withoutProgramFolder } from '@assistant/server/core/log/index'

const MAX_LOG_BYTES = 10 * 1024 * 1024

/** Writes one line, without the secrets that the process knows. Never fails. */
export type Log = (text: string) => void

export interface ShellLog {
  path: string
  log: Log
}

export function createShellLog(path: string, { maxBytes = MAX_LOG_BYTES } = {}): ShellLog {
  return {
    path,
    // No descriptor is kept: the server replaces this file when it scrubs a credential from the logs.
    log(text) {
      try {
        mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
        if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) >= maxBytes) renameSync(path, `${path}.1`)
        appendFileSync(path, `${new Date().toISOString()} ${redactText(withoutProgramFolder(text))}\n`, { mode: 0o600 })
      } catch (error) {
        console.error(`desktop.log 写不进去:${error}`)
      }
    },
  }
}

export function stackOf(error: unknown): string {
  return (error instanceof Error && error.stack) || String(error)
}

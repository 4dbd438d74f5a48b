import type { SqlValue } from './database.ts'

/** What the worker thread is started with. */
export interface WorkerStart {
  dataDir?: string
}

export type WorkerCall =
  | { operation: 'query'; sql: string; params?: readonly SqlValue[]; inTransaction?: boolean }
  | { operation: 'begin' | 'commit' | 'rollback' | 'shred' | 'close' }

export type WorkerRequest = WorkerCall & { id: number }

export type WorkerReply = { ready: true } | { id: number; value?: unknown; error?: RelayedError }

/** An error as plain data. Posted as it is, it would lose its own fields, such as the SQL error `code`. */
interface RelayedError extends Record<string, unknown> {
  name: string
  message: string
  stack?: string
}

export function relayError(failure: unknown): RelayedError {
  const error = failure instanceof Error ? failure : new Error(String(failure))
  return { ...error, name: error.name, message: error.message, stack: error.stack }
}

export function reviveError(relayed: RelayedError): Error {
  return Object.assign(new Error(relayed.message), relayed)
}

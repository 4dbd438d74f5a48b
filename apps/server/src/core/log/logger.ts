import { fileURLToPath } from 'node:url'
import { head } from '../util/text.ts'
import { FileLog } from './file-log.ts'
import { redact, redactText } from './redact.ts'

type LogLevel = 'info' | 'warn' | 'error'

const MAX_MESSAGE_LENGTH = 500
const MAX_CAUSES = 8
const MAX_CALLS = 5

/** The program's folder. Stacks name ES modules by their address, others by their path. */
const PROGRAM = new URL('../../../../../', import.meta.url)

interface ErrorFields {
  error: string
  at?: string[]
  code?: string
  message?: string
}

let file: FileLog | undefined

/** From now on the process logs into this folder. Before the first call nothing reaches a file. */
export function configureLogs(folder: string): void {
  file = new FileLog(folder)
}

/** Writes one redacted line; all but "info" also go to the console. Never throws. */
export function log(level: LogLevel, message: string, fields: Record<string, unknown> = {}): void {
  quietly(() => {
    const entry = { timestamp: new Date().toISOString(), level, message, ...Object(redact(fields)) }
    if (level !== 'info') quietly(() => console.error(redact(entry)))
    file?.write(entry)
  })
}

/**
 * Records a failure of work that nobody waits for. Messages can hold user data, so they are left out unless asked
 * for. Never throws.
 */
export function backgroundFailure(phase: string, error: unknown, withMessage = false): void {
  quietly(() => {
    const causes = error instanceof AggregateError ? leavesOf(error).slice(0, MAX_CAUSES) : undefined
    const entry = {
      timestamp: new Date().toISOString(),
      context: { phase },
      ...describeError(error, withMessage),
      ...(causes && { causes: causes.map((cause) => describeError(cause, withMessage)) }),
    }
    quietly(() => console.error(redact(entry)))
    file?.write({ level: 'error', ...entry })
  })
}

/** What a log line says of an error. `at`: the innermost calls. */
export function describeError(error: unknown, withMessage = false): ErrorFields {
  if (!(error instanceof Error)) return { error: 'Background operation failed' }
  const code = 'code' in error ? error.code : undefined
  const at = callsOf(error)
  return {
    error: error.name,
    ...(at && { at }),
    ...(typeof code === 'string' && /^[\w.-]{1,64}$/.test(code) && { code }),
    ...(withMessage && { message: head(redactText(withoutUrls(error.message)), MAX_MESSAGE_LENGTH) }),
  }
}

/** The stack begins with the message, which may hold lines that look like calls. */
function callsOf({ message, stack }: Error): string[] | undefined {
  const text = String(stack)
  const start = text.indexOf(message)
  const calls = start < 0 ? undefined : text.slice(start + message.length).match(/(?<=^ {4}at ).*/gm)
  return calls?.slice(0, MAX_CALLS).map(withoutProgramFolder)
}

/** The paths in a stack begin at the program's folder: those above it hold the user's name, and logs go into reports. */
export function withoutProgramFolder(stack: string): string {
  return stack.replaceAll(PROGRAM.href, '').replaceAll(fileURLToPath(PROGRAM), '')
}

function withoutUrls(text: string): string {
  return text.replace(/[a-z][a-z0-9+.-]{0,63}:\/\/\S+/gi, '[url]')
}

function leavesOf(error: unknown): unknown[] {
  return error instanceof AggregateError ? error.errors.flatMap(leavesOf) : [error]
}

function quietly(write: () => void): void {
  try {
    write()
  } catch {
    // A full disk or a closed console must not fail the work that was being logged, and there is nobody to tell.
  }
}

/**
 * Runs a program of ours on what a stranger has written, in a process of its own. A few kilobytes can ask for minutes
 * of work and gigabytes of memory, and a full heap ends the whole process, not just a worker thread.
 */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { nodeEnvironment } from './environment.ts'
import { Slots } from './slots.ts'

export interface ProcessBounds {
  timeoutMs?: number
  heapMegabytes?: number
  answerMegabytes?: number
}

/** The process was ended for want of time or memory, or because its answer grew too long. */
export class OutOfBoundsError extends Error {}

const STOPWATCH = import.meta.resolve('./stopwatch.ts')

/** A burst of files must not start a burst of processes. */
const slots = new Slots(2)

/** What `program` prints when it gets `input`. The bounds hold for each process, not for the wait before it. */
export function runBounded(
  program: string,
  args: readonly string[],
  input: Uint8Array,
  { timeoutMs = 60_000, heapMegabytes = 1024, answerMegabytes = 16 }: ProcessBounds = {},
): Promise<Buffer> {
  return slots.run(async () => {
    const nodeArgs = [`--max-old-space-size=${heapMegabytes}`, `--import=${STOPWATCH}`]
    const running = promisify(execFile)(process.execPath, [...nodeArgs, program, ...args], {
      env: { ...nodeEnvironment(), STOPWATCH_MS: String(timeoutMs) },
      encoding: 'buffer',
      maxBuffer: answerMegabytes * 1024 * 1024,
      killSignal: 'SIGKILL',
      windowsHide: true,
    })
    // A program that ends before it has read its input fails by its exit code.
    running.child.stdin?.on('error', () => {}).end(input)
    try {
      return (await running).stdout
    } catch (error) {
      throw isOutOfBounds(error) ? new OutOfBoundsError('A bounded process was ended', { cause: error }) : error
    }
  })
}

function isOutOfBounds(error: unknown): boolean {
  const { signal, code } = Object(error)
  return Boolean(signal) || code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'
}

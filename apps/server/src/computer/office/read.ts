/**
 * Reads an office file in a process of its own. Within the archive's bounds, a file of a few kilobytes can still ask
 * for minutes of work and gigabytes of memory, and a full heap ends the whole process, not just a worker thread.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { z } from 'zod'
import { inheritedEnvironment } from '#core/util/environment.ts'
import type { OfficeKind } from './text.ts'

const PROGRAM = join(import.meta.dirname, 'read-program.ts')

const answerSchema = z.object({ text: z.string(), cut: z.boolean() })

/** As `officeText`, and also fails for a file that needs more time or memory than it is given. */
export async function readOfficeText(
  kind: OfficeKind,
  bytes: Buffer,
  limit: number,
  { timeoutMs = 60_000, heapMegabytes = 1024 } = {},
): Promise<{ text: string; cut: boolean }> {
  const args = [`--max-old-space-size=${heapMegabytes}`, PROGRAM, kind, String(limit)]
  const reading = promisify(execFile)(process.execPath, args, {
    // Under the desktop shell, this process's program is the application.
    env: { ...inheritedEnvironment(), ELECTRON_RUN_AS_NODE: '1' },
    timeout: timeoutMs,
    killSignal: 'SIGKILL',
    windowsHide: true,
  })
  // A program that ends before it has read the file fails by its exit code.
  reading.child.stdin?.on('error', () => {}).end(bytes)
  return answerSchema.parse(JSON.parse((await reading).stdout))
}

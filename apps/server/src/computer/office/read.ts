/** Reads an office file in a process of its own: within the archive's bounds, it can still ask for minutes of work. */
import { join } from 'node:path'
import { z } from 'zod'
import { type ProcessBounds, runBounded } from '#core/util/bounded-process.ts'
import type { OfficeKind } from './kind.ts'
import type { OfficeText } from './text.ts'

const PROGRAM = join(import.meta.dirname, 'read-program.ts')

const answerSchema = z.object({ text: z.string(), cut: z.boolean(), tracked: z.boolean(), notes: z.array(z.string()) })

/** Does the work of `officeText`, and also fails for a file that needs more time or memory than it is given. */
export async function readOfficeText(
  kind: OfficeKind,
  bytes: Buffer,
  limit: number,
  bounds?: ProcessBounds,
): Promise<OfficeText> {
  const printed = await runBounded(PROGRAM, [kind, String(limit)], bytes, bounds)
  return answerSchema.parse(JSON.parse(printed.toString()))
}

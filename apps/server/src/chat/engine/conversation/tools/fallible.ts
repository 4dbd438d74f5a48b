import type { z } from 'zod'
import { redactText } from '#core/log/index.ts'
import { defineTool, type ToolDefinition } from '../../tool.ts'
import type { Turn } from '../turn.ts'

/**
 * A tool whose failure is an answer: `{error}`. It doesn't begin once the turn is over, and what fails because the
 * turn was stopped is no answer.
 */
export function fallibleTool<Schema extends z.ZodType>(
  { signal }: Pick<Turn, 'signal'>,
  {
    fallback,
    execute,
    ...tool
  }: Parameters<typeof defineTool<Schema>>[0] & {
    /** The error of a failure that has no message. */
    fallback?: string
  },
): ToolDefinition {
  return defineTool({
    ...tool,
    async execute(args) {
      signal.throwIfAborted()
      try {
        return await execute(args)
      } catch (error) {
        signal.throwIfAborted()
        return { error: redactText(error instanceof Error ? error.message : (fallback ?? String(error))) }
      }
    },
  })
}

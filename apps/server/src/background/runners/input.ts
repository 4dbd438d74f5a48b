import { z } from 'zod'
import type { Task } from '../tasks/types.ts'

/** The task's input as its kind needs it. Fails with reasons that a person can read. */
export function inputOf<Schema extends z.ZodType>({ input }: Pick<Task, 'input'>, schema: Schema): z.output<Schema> {
  const parsed = schema.safeParse(input)
  if (!parsed.success) throw new Error(z.prettifyError(parsed.error))
  return parsed.data
}

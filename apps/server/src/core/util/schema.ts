import type { z } from 'zod'

/** A member of somebody else's format: when it is missing, `null` or of another shape, it counts as absent. */
export function maybe<Schema extends z.ZodType>(schema: Schema) {
  return schema.optional().catch(undefined)
}

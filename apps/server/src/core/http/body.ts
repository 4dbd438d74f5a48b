import type { Context } from 'hono'
import type { z } from 'zod'

/** The request's JSON body as the schema gives it. Malformed JSON ends as 400, a body that doesn't fit as 422. */
export async function readJson<Schema extends z.ZodType>(c: Context, schema: Schema): Promise<z.output<Schema>> {
  return schema.parse(await c.req.json())
}

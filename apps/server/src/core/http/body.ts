import type { Context } from 'hono'
import type { z } from 'zod'
import { AppError } from '../errors.ts'
import { MAX_JSON_DEPTH, nestsDeeperThan } from '../util/json.ts'

/** The request's JSON body as the schema gives it. Malformed JSON ends as 400, a body that doesn't fit as 422. */
export async function readJson<Schema extends z.ZodType>(c: Context, schema: Schema): Promise<z.output<Schema>> {
  return schema.parse(await jsonBody(c))
}

/**
 * The body unchecked, for a route whose service checks it. One that is nested too deep counts as malformed, and so does
 * an empty one unless `ifEmpty` stands in for it.
 */
export async function jsonBody(c: Context, ifEmpty?: object): Promise<unknown> {
  const text = await c.req.text()
  const body: unknown = ifEmpty && text === '' ? ifEmpty : JSON.parse(text)
  if (nestsDeeperThan(body, MAX_JSON_DEPTH)) throw new SyntaxError('The JSON is nested too deep')
  return body
}

/** A file of the form that the request brings. A body that is no readable form holds none. */
export async function formFile(c: Context, name: string): Promise<File | undefined> {
  const form = await c.req.formData().catch((error: unknown) => {
    // One that is too large is no form either, but that is what to say.
    if (error instanceof AppError) throw error
  })
  const file = form?.get(name)
  return file instanceof File ? file : undefined
}

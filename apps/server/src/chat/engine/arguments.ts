/** What a model has written as the arguments of a call. */
import type { z } from 'zod'
import { isRecord, MAX_JSON_DEPTH, nestsDeeperThan, parseJson } from '#core/util/json.ts'

/**
 * `undefined` for what is no JSON, or is nested so deeply that it could be neither checked nor sent back. Some models
 * write the JSON into a text, which arguments never are.
 */
export function parseArguments(text: string): unknown {
  const written = parseJson(text)
  const args = typeof written === 'string' ? (parseJson(written) ?? written) : written
  return nestsDeeperThan(args, MAX_JSON_DEPTH) ? undefined : args
}

/** Checks arguments, and mends those that nearly fit. Of any others, the first refusal stands. */
export function fitArguments<Schema extends z.ZodType>(schema: Schema, args: unknown) {
  const given = schema.safeParse(args)
  if (given.success) return given
  const read = mendedArguments(args, given.error.issues)
  const mended = schema.safeParse(read)
  if (mended.success) return mended
  // A list that was written as text may have empty members of its own.
  const again = schema.safeParse(mendedArguments(read, mended.error.issues))
  return again.success ? again : given
}

type Issue = z.core.$ZodIssue

/**
 * Small models fill in what they don't mean with `null`, "" or 0, and write numbers, lists and objects as text. Only the members
 * that were refused are changed: such text may well be meant elsewhere.
 */
function mendedArguments(value: unknown, issues: readonly Issue[]): unknown {
  const refusal = issues.find(({ path }) => path.length === 0)
  if (refusal && (value === null || value === '' || value === 0)) return undefined
  if (refusal && typeof value === 'string') return wantsNoText(refusal) ? read(value, refusal) : value

  const byMember = Map.groupBy(issues, ({ path }) => path[0])
  const below = (key: string | number) =>
    (byMember.get(key) ?? []).map((issue) => ({ ...issue, path: issue.path.slice(1) }))
  if (Array.isArray(value)) {
    return value.map((member, index) => mendedArguments(member, below(index))).filter((member) => member !== undefined)
  }
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, member]) => {
      const mended = mendedArguments(member, below(key))
      return mended === undefined ? [] : [[key, mended]]
    }),
  )
}

/** Whoever writes to one person may leave out the list. */
function read(text: string, refusal: Issue): unknown {
  const value = parseArguments(text) ?? text
  const isOne = refusal.code === 'invalid_type' && refusal.expected === 'array' && !Array.isArray(value)
  return isOne ? [text] : value
}

function wantsNoText(issue: Issue): boolean {
  if (issue.code !== 'invalid_union') return issue.code === 'invalid_type'
  return issue.errors.every((option) => option.some(({ code, path }) => code === 'invalid_type' && path.length === 0))
}

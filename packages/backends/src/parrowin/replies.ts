/** What the platform answers. Members beyond these are dropped. */
import { z } from 'zod'

/**
 * Refuses only the empty string; a single space passes.
 */
const nonEmpty = z.string().min(1)
/**
 * The member may be left out, but null fails the whole reply.
 */
const optionalText = z.string().optional()

export const userSchema = z.object({ user: z.object({ id: nonEmpty }) })

/**
 * Any other mode makes the reply incompatible, which `probe` reports as `unavailable`.
 */
export const capabilitiesSchema = z.object({
  mode: z.literal('intelligence'),
  durableHistory: z.boolean(),
  generativeUi: z.boolean(),
})

/**
 * At least one agent is guaranteed here; that it is the one asked for is checked in
 * `createConversation`.
 */
export const channelSchema = z.object({
  channel: z.object({ id: nonEmpty, threadId: nonEmpty, agentIds: z.array(nonEmpty).min(1) }),
})

export const computerStatusSchema = z.object({
  botId: nonEmpty,
  state: z.enum(['absent', 'starting', 'ready', 'unreachable']),
  reason: optionalText,
})

/**
 * `since` is any text with content and isn't parsed as a date.
 */
export const controlStateSchema = z.object({
  holder: z.enum(['bot', 'human']),
  since: nonEmpty,
  requested: z.boolean(),
  reason: optionalText,
  requestedAt: optionalText,
  secretWanted: optionalText,
})

export const pageSnapshotSchema = z.object({
  snapshotId: z.int().min(0),
  url: nonEmpty,
  title: z.string(),
  truncated: z.boolean(),
  elements: z.array(
    z.object({
      ref: nonEmpty,
      role: z.string(),
      name: z.string(),
      value: optionalText,
      type: optionalText,
      disabled: z.boolean().optional(),
      checked: z.boolean().optional(),
    }),
  ),
})

export const navigationSchema = z.object({
  url: nonEmpty,
  title: z.string(),
  text: z.string(),
  truncated: z.boolean(),
  elapsedMs: z.number().min(0),
})

/**
 * An empty object passes, so a refusal without an explanation still parses.
 */
export const errorBodySchema = z.object({ error: optionalText, rule: optionalText })

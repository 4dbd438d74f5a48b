/** What comes in over AG-UI, from a page or a remote agent, read into our own form. */
import { ContextSchema, ToolSchema } from '@ag-ui/core/schemas'
import { z } from 'zod'
import { isRecord, MAX_JSON_DEPTH, nestsDeeperThan } from '#core/util/json.ts'
import { maybe } from '#core/util/schema.ts'
import type { RunInput } from '../engine/agent.ts'
import { MEDIA_TYPES, partText } from '../messages/content.ts'
import type { ChatMessage, MessageMetadata } from '../messages/types.ts'

// A message is sent back in every snapshot, and one that the public client refuses would make its thread unreadable.
// So the words always go into `text`, and bytes must name their type.
const textPartSchema = z
  .object({ type: z.literal('text'), text: z.string().optional(), content: z.string().optional() })
  .refine((part) => (part.text ?? part.content) !== undefined)
  .transform((part) => ({ type: part.type, text: partText(part) }))

const mediaPartSchema = z.object({
  type: z.enum(MEDIA_TYPES),
  source: z.discriminatedUnion('type', [
    z.object({ type: z.literal('data'), value: z.string(), mimeType: z.string() }),
    z.object({ type: z.literal('url'), value: z.string(), mimeType: z.string().optional() }),
  ]),
})

const contentSchema = z.union([z.string(), z.array(z.union([textPartSchema, mediaPartSchema]))])

const toolCallSchema = z.object({
  id: z.string(),
  type: z.literal('function'),
  function: z.object({ name: z.string(), arguments: z.string() }),
})

const anyMessage = z.object({ id: z.string(), metadata: z.custom<MessageMetadata>(isRecord).optional() })

const messageSchema = z.discriminatedUnion('role', [
  anyMessage.extend({ role: z.literal('user'), content: contentSchema }),
  anyMessage.extend({ role: z.literal('tool'), content: contentSchema, toolCallId: z.string() }),
  anyMessage.extend({
    role: z.literal('assistant'),
    content: z.string().optional(),
    toolCalls: z.array(toolCallSchema).optional(),
  }),
  anyMessage.extend({ role: z.enum(['system', 'developer', 'reasoning']), content: z.string() }),
  anyMessage.extend({ role: z.literal('activity') }),
])

/** Activity is only ever shown: threads don't keep it. */
export const messagesSchema: z.ZodType<ChatMessage[]> = z
  .array(messageSchema)
  .transform((messages) => messages.filter((message) => message.role !== 'activity'))

/** A page may forward anything. The members that we read count only in the form that we know. */
const forwardedPropsSchema = z
  .looseObject({
    trigger: maybe(z.enum(['resume', 'owed', 'result'])),
    approvalIds: maybe(z.array(z.string())),
    taskIds: maybe(z.array(z.unknown()).transform((ids) => ids.filter((id) => typeof id === 'string'))),
    title: maybe(z.string()),
  })
  .catch(() => ({}))

// The database would store any other id under a different spelling, and the thread wouldn't be found again.
const threadIdSchema = z.string().refine((id) => id !== '' && id.isWellFormed() && !id.includes('\0'))

/** Any request about a thread, with its messages as they came. */
export const threadRequestSchema = z
  .looseObject({ threadId: threadIdSchema, messages: z.array(z.unknown()) })
  .refine((input) => !nestsDeeperThan(input, MAX_JSON_DEPTH), 'Nested too deeply')

/** The request's own run id is never used: every turn gets a new one. */
const runInputSchema: z.ZodType<Omit<RunInput, 'runId'>> = z.object({
  threadId: threadIdSchema,
  messages: messagesSchema,
  tools: z.array(ToolSchema).default([]),
  context: z.array(ContextSchema).default([]),
  state: z.unknown().default({}),
  forwardedProps: forwardedPropsSchema,
})

/**
 * A page sends its whole thread back. The messages that the thread has are left out unseen: the stored ones count, and
 * none of them may keep a new one from being heard.
 */
export function readRunInput(
  request: z.output<typeof threadRequestSchema>,
  storedIds: ReadonlySet<unknown>,
): z.ZodSafeParseResult<Omit<RunInput, 'runId'>> {
  const messages = request.messages.filter((message) => !isRecord(message) || !storedIds.has(message.id))
  return runInputSchema.safeParse({ ...request, messages })
}

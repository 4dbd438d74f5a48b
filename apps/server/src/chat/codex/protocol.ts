/** What we read of Codex's messages. It is somebody else's program: members that we don't need may be anything. */
import { z } from 'zod'
import { maybe } from '#core/util/schema.ts'

/** A command line, which Codex may also give as a list of words. */
export const commandSchema = z.union([z.string(), z.array(z.string()).transform((words) => words.join(' '))])

/** One thing that happens in a turn: a text, a thought, a call. */
const itemSchema = z.looseObject({
  id: z.string(),
  type: z.string(),
  status: maybe(z.string()),
  // "commandExecution"
  command: maybe(commandSchema),
  cwd: maybe(z.string()),
  exitCode: maybe(z.number()),
  aggregatedOutput: maybe(z.string()),
  // "fileChange"
  changes: maybe(z.unknown()),
  // "mcpToolCall"
  tool: maybe(z.string()),
  arguments: maybe(z.unknown()),
  result: maybe(
    z.object({
      structuredContent: maybe(z.unknown()),
      content: maybe(z.array(z.object({ type: z.string(), text: maybe(z.string()) }))),
    }),
  ),
  error: maybe(z.unknown()),
})

const turnSchema = z.object({
  id: z.string(),
  status: z.string(),
  error: maybe(z.object({ message: z.string() })),
})

const origin = z.object({ threadId: maybe(z.string()), turnId: maybe(z.string()) })

export const notificationSchema = z.discriminatedUnion('method', [
  origin.extend({ method: z.literal(['item/started', 'item/completed']), item: itemSchema }),
  origin.extend({
    method: z.literal(['item/agentMessage/delta', 'item/commandExecution/outputDelta']),
    itemId: z.string(),
    delta: z.string(),
  }),
  origin.extend({ method: z.literal(['item/reasoning/summaryTextDelta', 'item/reasoning/textDelta']) }),
  origin.extend({
    method: z.literal('thread/tokenUsage/updated'),
    tokenUsage: z.object({ last: z.object({ inputTokens: z.number(), outputTokens: z.number() }) }),
  }),
  origin.extend({ method: z.literal('turn/completed'), turn: turnSchema }),
])

export const NOTIFICATION_METHODS = notificationSchema.options.flatMap(({ shape }) => [...shape.method.values])

export const threadAnswerSchema = z.object({ thread: z.object({ id: z.string() }) })
export const turnAnswerSchema = z.object({ turn: z.object({ id: z.string() }) })

export type Item = z.output<typeof itemSchema>
export type TurnOutcome = z.output<typeof turnSchema>
export type Notification = z.output<typeof notificationSchema>

/** Item ids are only unique within their thread. */
export function itemKey(threadId: string, itemId: string): string {
  return `${threadId}:${itemId}`
}

export function itemFailed({ status }: Item): boolean {
  return status === 'failed' || status === 'declined'
}

export function turnFailure({ error }: TurnOutcome): Error {
  return new Error(error?.message || 'Codex 执行失败')
}

/** Everything that an agent can ask the user to approve. */
import { z } from 'zod'
import { eventDraftSchema } from './calendar.ts'
import { emailDraftSchema } from './mail.ts'

const agentId = z.string().min(1).max(200).optional()
const threadId = z.string().min(1).max(500).optional()
const taskId = z.string().min(1).max(500).optional()
const eventId = z.string().min(1)
const path = z.string().min(1).max(4096)
const tool = z.string().min(1).max(200)
export const MAX_COMMAND_LENGTH = 16_000
/** Why the safety policy asks. */
const reason = z.string().max(500)

const toolArguments = (tooLarge: string) =>
  z.record(z.string(), z.unknown()).refine((args) => JSON.stringify(args).length <= 16_000, tooLarge)

const commandSchema = z.object({
  command: z.string().min(1).max(MAX_COMMAND_LENGTH),
  cwd: path,
  reason,
  background: z.boolean().optional(),
  /** The Codex item that asked. Codex then runs the command itself. */
  nativeItemId: z.string().optional(),
  agentId,
  threadId,
  taskId,
})

/** A permanent deletion. It says what was there, so that the file system can be checked again before it runs. */
const deletionSchema = z.object({
  path,
  display: path,
  target: z.enum(['file', 'directory']),
  entries: z.int().min(0).optional(),
  bytes: z.number().min(0).optional(),
  /** The count of a folder stopped early. */
  partial: z.boolean().optional(),
  /** The hash of the folder's listing. */
  digest: z
    .string()
    .regex(/^[0-9a-f]{64}$/)
    .optional(),
  dev: z.string().min(1).max(40),
  ino: z.string().min(1).max(40),
  agentId,
  threadId,
  taskId,
})

/** What the user saw when a desktop step was proposed. */
const seenSchema = z.object({
  pid: z.int().optional(),
  windowId: z.int().optional(),
  title: z.string().max(1000),
  url: z.string().max(4000).optional(),
  elements: z
    .record(z.string().max(40), z.string().max(2000))
    .refine((elements) => Object.keys(elements).length <= 60, 'Too many elements'),
  layout: z.string().max(64).optional(),
  /** Stands for a page's labels, however far their countdowns have come. */
  steady: z.string().max(64).optional(),
  /** What the form held and which sums stood there, in this order. What is secret, or long, is a digest. */
  order: z
    .array(z.union([z.string().max(100), z.object({ digest: z.string().max(64) })]))
    .max(1000)
    .optional(),
  /** What the page said of the order next to the button, line by line. */
  details: z.array(z.string().max(100)).max(40).optional(),
  /** The same as long as nobody has clicked or typed on the page. */
  touches: z.string().max(64).optional(),
  /** When, in epoch milliseconds. */
  at: z.number().optional(),
})

const desktopStepSchema = z.object({
  sessionId: z.string().min(1).max(500),
  run: z.string().min(1).max(1000).optional(),
  tool,
  args: toolArguments('Desktop action is too large'),
  reason,
  seen: seenSchema.optional(),
})

const mcpCallSchema = z.object({
  server: z.string().regex(/^[\w-]{1,32}$/),
  /** What the user knows the server by, where its own name says nothing. */
  service: z.object({ name: z.string().max(300), source: z.string().max(4096).optional() }).optional(),
  tool,
  args: toolArguments('MCP arguments are too large'),
  agentId,
  threadId,
})

export const proposalSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('email.send'), data: emailDraftSchema }),
  z.object({ kind: z.literal('calendar.create'), data: eventDraftSchema }),
  z.object({ kind: z.literal('calendar.update'), data: eventDraftSchema.safeExtend({ eventId }) }),
  z.object({
    kind: z.literal('calendar.delete'),
    data: z.object({ calendarId: z.string(), eventId, title: z.string() }),
  }),
  z.object({ kind: z.literal('computer.command'), data: commandSchema }),
  z.object({ kind: z.literal('computer.delete'), data: deletionSchema }),
  z.object({ kind: z.literal('computer.desktop'), data: desktopStepSchema }),
  z.object({ kind: z.literal('mcp.call'), data: mcpCallSchema }),
])

export type Proposal = z.output<typeof proposalSchema>
/** A proposal before its defaults are filled in. */
export type ProposalInput = z.input<typeof proposalSchema>
export type ProposalKind = Proposal['kind']
export type ProposalData<Kind extends ProposalKind> = Extract<Proposal, { kind: Kind }>['data']
export type GoogleProposal = Extract<Proposal, { kind: `${'email' | 'calendar'}.${string}` }>

/** Whether the kind needs a Google connection. */
export function googleProposal(kind: string): boolean {
  return kind.startsWith('email.') || kind.startsWith('calendar.')
}

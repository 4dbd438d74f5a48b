/** A memory is one thing that the agents know of the user, did with them, or learned while working. */
import { cleanText } from '@assistant/domain/clean-text'
import { z } from 'zod'
import { agentScope } from '#chat/agents/profile.ts'
import { AppError } from '#core/errors.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

/** What every agent of the owner sees. Each also has a scope of its own. */
export const USER_SCOPE = 'user'

export function scopesOf(agentId: string): string[] {
  return [USER_SCOPE, agentScope(agentId)]
}

/** How a model says where a memory goes. */
export const scopeChoice = z.enum(['user', 'agent'])

export function chosenScope(choice: z.output<typeof scopeChoice>, agentId: string): string {
  return choice === 'agent' ? agentScope(agentId) : USER_SCOPE
}

/** The kinds that a caller may set. Only the system writes a "lesson". */
export const memoryKind = z.enum(['preference', 'fact', 'episode'])

/** Formed automatically; saved on request or confirmed; reworded by the user. */
const reviewState = z.enum(['unreviewed', 'confirmed', 'edited'])

/** The user's own words on which a memory rests. */
export const memoryOriginSchema = z.object({
  attribution: z.literal('user_statement'),
  threadId: z.string().min(1),
  messageId: z.string().min(1),
  runId: z.string().min(1),
  quote: z.string().min(1).max(1000),
  /** The hash of the text that the quote supported, so that a later change of it shows. */
  contentHash: z.string().regex(/^[0-9a-f]{64}$/),
  /** The turn bears the memory out, but isn't where it came from. */
  witnessOnly: z.literal(true).optional(),
})

export const correctionSchema = z.object({ before: z.string(), after: z.string(), reason: z.string(), at: z.string() })

export const polarity = z.enum(['support', 'contradict'])

/** What has been seen of a behaviour that may be a habit. */
export const observationSchema = z.object({
  topic: z.string().trim().min(1).max(100),
  confirmed: z.boolean().optional(),
  /** One key for each message that has been counted. */
  seen: z.array(z.string()).default([]),
  /** At most one for each local day. */
  evidence: z.array(z.object({ day: z.iso.date(), polarity, origin: memoryOriginSchema })),
})

export const lessonSchema = z.object({
  taskId: z.string(),
  basis: z.string(),
  /** A verbatim piece of the task's record. */
  evidence: z.string(),
  /** The record proves that the advice works. */
  verified: z.boolean(),
  /** The consolidation that found so. */
  verifiedBy: z.string().optional(),
})

export type MemoryOrigin = z.output<typeof memoryOriginSchema>
export type Observation = z.output<typeof observationSchema>
export type Lesson = z.output<typeof lessonSchema>

export interface Habit {
  /** The days that count, ascending. */
  dates: string[]
  status: 'confirmed' | 'stable' | 'candidate' | 'inactive'
}

export interface StoredMemory {
  id: string
  owner: string
  content: string
  /** Who or what wrote it. */
  provenance: string
  /** A paused memory is kept and listed, but goes into no prompt. */
  enabled: boolean
  reviewState: z.output<typeof reviewState>
  kind: z.output<typeof memoryKind> | 'lesson'
  /** The aspect that a preference is about. */
  subject?: string
  scope: string
  /** The agent that formed it. */
  agentId: string | null
  createdAt: Date
  updatedAt: Date
  corrections: z.output<typeof correctionSchema>[]
  origin?: MemoryOrigin
  observation?: Observation
  lesson?: Lesson
}

export interface Memory extends StoredMemory {
  /** What its observation amounts to today. */
  habit?: Habit
}

// What callers give.

const BY_THE_USER = 'You'

export const MAX_CONTENT_LENGTH = 6000

const fields = {
  // A model reads what the user couldn't see in the list.
  content: cleanText.trim().min(1).max(MAX_CONTENT_LENGTH),
  enabled: z.boolean(),
  kind: memoryKind,
  subject: cleanText.trim().min(1).max(200),
}

const memoryInputSchema = z.strictObject({
  content: fields.content,
  provenance: z.string().trim().min(1).max(500).default(BY_THE_USER),
  enabled: fields.enabled.default(true),
  kind: fields.kind.default('fact'),
  subject: fields.subject.optional(),
})

const memoryPatchSchema = z.strictObject({ ...fields, reviewState }).partial()

export type MemoryInput = z.input<typeof memoryInputSchema>
export type MemoryPatch = z.input<typeof memoryPatchSchema>

export function parseMemoryInput(input: MemoryInput): z.output<typeof memoryInputSchema> {
  return validated(memoryInputSchema, input)
}

export function parseMemoryPatch(input: MemoryPatch): MemoryPatch {
  const patch = validated(memoryPatchSchema, input)
  if (Object.values(patch).every((value) => value === undefined)) throw new MemoryRefusedError(zhCN.memory.noChange)
  return patch
}

function validated<Schema extends z.ZodType>(schema: Schema, input: unknown): z.output<Schema> {
  const { success, data, error } = schema.safeParse(input)
  if (!success) throw new MemoryRefusedError(error.issues[0]?.message ?? zhCN.memory.invalid)
  return data
}

/** Nothing was stored. The message says why, to the user or to the model. */
export class MemoryRefusedError extends AppError {
  constructor(message: string) {
    super(message, 400, 'MEMORY')
  }
}

export class MemoryNotFoundError extends AppError {
  constructor() {
    super(zhCN.memory.notFound, 404, 'MEMORY')
  }
}

// What they are shown.

function sourceOf({ provenance, reviewState, kind }: StoredMemory): string {
  const source = provenance === BY_THE_USER ? zhCN.memory.savedByUser : provenance
  return reviewState === 'unreviewed' && kind !== 'lesson' ? zhCN.memory.unconfirmed(source) : source
}

/** A memory as the pages are shown it. */
export function toAgentMemory(memory: Memory) {
  const { id, content, reviewState, createdAt, updatedAt, scope, enabled, kind, origin, corrections, habit } = memory
  return {
    id,
    text: content,
    source: sourceOf(memory),
    reviewState,
    createdAt: createdAt.toISOString(),
    updatedAt: updatedAt.toISOString(),
    scope,
    enabled,
    kind,
    ...(origin && { hasSource: true }),
    ...(origin && !origin.witnessOnly && { turn: { threadId: origin.threadId, messageId: origin.messageId } }),
    correctionReason: corrections.at(-1)?.reason,
    habit,
  }
}

/** The cut content says so, or the model would take the piece for all, and lose the rest when it rewords it. */
export function shortened(memory: Memory, units: number): Memory {
  const { content } = memory
  if (content.length <= units) return memory
  const omission = `…（共 ${content.length} 字，用 list_memories 单独搜它就给全文）`
  return { ...memory, content: head(content, units) + omission }
}

/** A memory as a model is shown it. */
export function memoryView(memory: Memory) {
  const { id, content, kind, scope, enabled, habit } = memory
  return {
    id,
    content,
    source: sourceOf(memory),
    kind,
    scope: scope === USER_SCOPE ? zhCN.memory.shared : zhCN.memory.yours,
    ...(!enabled && { enabled }),
    ...(habit && { observation: habit }),
  }
}

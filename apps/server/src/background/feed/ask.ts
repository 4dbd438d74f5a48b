/** How the feed asks a model, and how much of the reply it believes. */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { ask as askSummaryModel, type AskServices as ModelServices } from '../memory/ask.ts'
import { type Memory, USER_SCOPE } from '../memory/types.ts'
import type { RunKind } from './state.ts'

export interface AskServices extends ModelServices {
  memories: { visibleTo(owner: string, agentId: string): Promise<KnownMemory[]> }
}

export type KnownMemory = Pick<Memory, 'content' | 'enabled' | 'kind' | 'scope'>

interface Question<Reply> {
  kind: RunKind | 'plan'
  system: string
  prompt: string
  reply: z.ZodType<Reply>
}

const TIMEOUT_MS = 90_000
const MAX_KNOWN = 40
const MAX_KNOWN_LENGTH = 200

/** Fails when the model does, or when its reply has nothing of the shape asked for. */
export async function ask<Reply>(services: AskServices, owner: string, question: Question<Reply>): Promise<Reply> {
  const { kind, system, prompt } = question
  const run = { owner, runId: `feed:${kind}:${randomUUID()}`, agentId: DEFAULT_AGENT }
  const said = await askSummaryModel(services, { system, prompt, timeoutMs: TIMEOUT_MS, run, usagePhase: 'feed usage' })
  const reply = question.reply.safeParse(said)
  if (!reply.success) throw new Error(zhCN.feed.badReply)
  return reply.data
}

/** What is known of the user, newest first: what this agent may know, or else only what all of them may. */
export async function known({ memories }: Pick<AskServices, 'memories'>, owner: string, agentId?: string) {
  const seen = await memories.visibleTo(owner, agentId ?? DEFAULT_AGENT)
  const allowed = seen.filter(({ scope }) => agentId !== undefined || scope === USER_SCOPE)
  const usable = allowed.filter(({ enabled, kind }) => enabled && kind !== 'lesson')
  return usable.slice(0, MAX_KNOWN).map(({ content }) => head(content, MAX_KNOWN_LENGTH))
}

export function replyText(most: number) {
  return z
    .string()
    .trim()
    .min(1)
    .transform((text) => head(text, most))
}

/** Drops the items that don't fit. It fails only when there were some and none is left. */
export function replyList<Item>(item: z.ZodType<Item>, most: number): z.ZodType<Item[]> {
  return z
    .array(z.unknown())
    .transform((given) => ({ given, kept: given.flatMap((value) => item.safeParse(value).data ?? []) }))
    .refine(({ given, kept }) => given.length === 0 || kept.length > 0)
    .transform(({ kept }) => kept.slice(0, most))
}

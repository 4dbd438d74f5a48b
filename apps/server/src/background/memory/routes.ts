/*
 * Lets the user list, add, correct and forget memories over HTTP, see where they came from, and
 * undo consolidations. Handlers take the owner from the request's context and hand it to the
 * services with whatever id the client sent. Input with a body passes a schema before anything is
 * written. Sources are looked up in the chat threads anew for each request, so they vanish along
 * with the message. A revision or a forgetting is announced on the event bus once the store has
 * finished.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import { agentScope } from '#chat/agents/profile.ts'
import type { Agents } from '#chat/agents/registry.ts'
import type { Threads } from '#chat/threads/store.ts'
import { AppError } from '#core/errors.ts'
import type { EventBus } from '#core/events/bus.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { agentFor, agentSelector } from '../agent-selector.ts'
import type { MemoryConsolidator } from './consolidation/consolidator.ts'
import { verifiedQuote } from './screening.ts'
import type { Memories } from './store.ts'
import { type Memory, MemoryNotFoundError, type MemoryOrigin, memoryKind, toAgentMemory } from './types.ts'

interface MemoryRoutesOptions {
  memories: Pick<Memories, 'get' | 'list' | 'keep' | 'revise' | 'remove'>
  /** Absent when memories aren't formed automatically. */
  consolidator?: Pick<MemoryConsolidator, 'list' | 'undo'>
  agents: Pick<Agents, 'required' | 'holding'>
  threads: Pick<Threads, 'getThread' | 'messages'>
  events: Pick<EventBus, 'publish'>
}

const listQuery = agentSelector.extend({
  threadId: z.string().min(1).max(200).optional(),
  ids: z.string().max(8000).default(''),
})
/**
 * Trimmed before it is measured, so a text of nothing but blanks is refused.
 */
const text = z.string().trim().min(1).max(4000)
const createBody = agentSelector.extend({
  text,
  source: z.string().trim().min(1).max(200).default(zhCN.memory.savedByUser),
  kind: memoryKind.optional(),
})
/**
 * At least one real change is needed: `source` or `correctionReason` alone is refused, while
 * `enabled: false` passes, as only undefined counts as not given. `confirmed` can't be false, so a
 * review isn't taken back here.
 */
const updateBody = z
  .object({
    text,
    // Pages send it back; where a memory came from doesn't change.
    source: z.string().max(200),
    enabled: z.boolean(),
    kind: memoryKind,
    confirmed: z.literal(true),
    correctionReason: z.string().trim().min(1).max(500),
  })
  .partial()
  .refine(
    ({ text, enabled, kind, confirmed }) => [text, enabled, kind, confirmed].some((given) => given !== undefined),
    zhCN.memory.noChange,
  )

/** Mounted at "/api/agent". What the user writes here is theirs to decide, and isn't screened for secrets. */
export function memoryRoutes({ memories, consolidator, agents, threads, events }: MemoryRoutesOptions): Hono<AppEnv> {
  async function required(owner: string, id: string): Promise<Memory> {
    const memory = await memories.get(owner, id)
    if (!memory) throw new MemoryNotFoundError()
    return memory
  }

  /** Shown only while the user's message still says so. */
  async function sourceView({ owner, content }: Memory, origin: MemoryOrigin | undefined) {
    const thread = origin && threads.getThread(owner, origin.threadId)
    if (!origin || !thread) return { available: false }
    const { threadId, messageId, quote, contentHash } = origin
    // The role is checked too, so that words of the assistant never pass as the user's.
    const said = (await threads.messages(owner, threadId)).find(({ id, role }) => id === messageId && role === 'user')
    if (typeof said?.content !== 'string' || !verifiedQuote(said.content, quote)) return { available: false }
    // Tells whether the memory's text has been revised since this origin was recorded, not whether
    // the message was edited.
    const changed = sha256Hex(content) !== contentHash
    return { available: true, threadId, messageId, agentId: thread.agentId, quote, changed }
  }

  return new Hono<AppEnv>()
    .get('/memories', async (c) => {
      const { agentId: named, threadId, ids } = listQuery.parse(c.req.query())
      const agentId = named && (await agentFor(agents, c.var.owner, named))
      // `ids` counts only together with `threadId`. Empty parts are dropped, so "a,,b" gives a and
      // b, and a missing `ids` gives an empty list rather than one empty id.
      const turns = threadId ? { threadId, ids: ids.split(',').filter(Boolean) } : undefined
      return c.json({ memories: (await memories.list(c.var.owner, { agentId, turns })).map(toAgentMemory) })
    })
    .get('/memories/consolidations', async (c) => {
      const { agentId } = agentSelector.parse(c.req.query())
      return c.json({ consolidations: (await consolidator?.list(c.var.owner, agentId)) ?? [] })
    })
    .post('/memories/consolidations/:id/undo', async (c) => {
      const undone = await consolidator?.undo(c.var.owner, c.req.param('id'))
      // The same 404 whether there is no consolidator at all or it had nothing to undo under that
      // id.
      if (!undone) throw new AppError(zhCN.memory.consolidationNotFound, 404, 'MEMORY')
      return c.json(undone)
    })
    .get('/memories/:id/source', async (c) => {
      const memory = await required(c.var.owner, c.req.param('id'))
      const wanted = c.req.query('day')
      // `withEvidence` keeps one entry for each day, so the day is enough to find it. A day
      // without evidence leaves no origin, and the source is then shown as unavailable.
      const backed = wanted ? memory.observation?.evidence.find(({ day }) => day === wanted) : memory
      return c.json(await sourceView(memory, backed?.origin))
    })
    .get('/memories/:id/evidence', async (c) => {
      const memory = await required(c.var.owner, c.req.param('id'))
      const evidence = []
      for (const { day, polarity, origin } of memory.observation?.evidence ?? []) {
        evidence.push({ day, polarity, source: await sourceView(memory, origin) })
      }
      return c.json({ evidence })
    })
    .post('/memories', async (c) => {
      const { owner } = c.var
      const { agentId, text: content, source: provenance, kind } = await readJson(c, createBody)
      const keep = (scope?: string) => memories.keep(owner, { content, provenance, kind }, { scope })
      // A memory for one agent is written while that agent is held, so that deleting it meanwhile
      // leaves no row behind. Without an agent the scope is left to `keep`.
      const { memory } = await (agentId ? agents.holding(owner, agentId, () => keep(agentScope(agentId))) : keep())
      return c.json(toAgentMemory(memory), 201)
    })
    .post('/memories/:id', async (c) => {
      const { text: content, enabled, kind, confirmed, correctionReason } = await readJson(c, updateBody)
      // `reviewState` is either 'confirmed' or undefined, so an edit without `confirmed` asks for
      // no particular state. `source` is accepted but never passed on.
      const patch = { content, enabled, kind, reviewState: confirmed && ('confirmed' as const) }
      const { memory } = await memories.revise(c.var.owner, c.req.param('id'), patch, { correctionReason })
      // Published only after the write has succeeded: a refused or failed revision throws before
      // this and announces nothing.
      events.publish(c.var.owner, 'memory.updated', { ids: [memory.id] })
      return c.json(toAgentMemory(memory))
    })
    .post('/memories/:id/forget', async (c) => {
      await memories.remove(c.var.owner, c.req.param('id'))
      events.publish(c.var.owner, 'memory.updated', { ids: [c.req.param('id')] })
      return c.json({ ok: true })
    })
}

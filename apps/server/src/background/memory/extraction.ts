/** After a chat turn: what has the user just said of themselves that is worth keeping? */
import { z } from 'zod'
import type { Exchange } from '#chat/engine/conversation/memories.ts'
import type { EventBus } from '#core/events/bus.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { head } from '#core/util/text.ts'
import { localDay } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type AskServices, ask, entries, replyText } from './ask.ts'
import { type MemoryFormer, mayReplace } from './forming.ts'
import { isSecret, personalText, verifiedQuote } from './screening.ts'
import type { Memories } from './store.ts'
import { chosenScope, type Memory, type MemoryOrigin, polarity, scopeChoice } from './types.ts'

interface TurnMemoriesServices extends AskServices {
  memories: Pick<Memories, 'visibleTo'>
  former: Pick<MemoryFormer, 'formMemory' | 'observe'>
  events: Pick<EventBus, 'publish'>
  now?(): Date
}

const texts = zhCN.memory
const TIMEOUT_MS = 60_000
const MAX_TURN_LENGTH = 4000
const MAX_READ = 10
const MAX_KEPT = 3
/** Of what is known already. */
const MAX_SHOWN = { memories: 60, preferences: 45, length: 200, corrections: 20, observations: 60 }

const statement = z.object({
  content: replyText(2, 300),
  scope: scopeChoice.catch('user'),
  // What others said, or a page, or what the model can't place, is nothing that the user said of themselves.
  attribution: z.literal('user'),
  quote: replyText(1, 1000),
})
type Statement = z.output<typeof statement>

const memoryEntry = statement.extend({
  replaces: z.string().optional(),
  subject: replyText(1, 200).optional(),
  kind: z.enum(['preference', 'fact']).catch('fact'),
})
const observationEntry = statement.extend({ topic: replyText(1, 100), polarity })
const replySchema = z
  .object({ memories: entries(memoryEntry, MAX_READ), observations: entries(observationEntry, MAX_READ) })
  .catch({ memories: [], observations: [] })

export class TurnMemories {
  readonly #with: TurnMemoriesServices

  constructor(services: TurnMemoriesServices) {
    this.#with = services
  }

  /** Keeps nothing that the user's own words don't back. When it fails, what was written until then stays. */
  async afterTurn(owner: string, turn: Exchange): Promise<Memory[]> {
    const { former, events, now = () => new Date() } = this.#with
    const { agentId, threadId, runId, userMessageId: messageId } = turn
    const said = head(personalText(turn.user).trim(), MAX_TURN_LENGTH)
    if (!said) return []
    const time = now()
    const reply = await this.#ask(owner, turn, said, time)

    const isBacked = ({ content, quote }: Statement) =>
      !isSecret(content) && !isSecret(quote) && said.includes(quote) && verifiedQuote(turn.user, quote)
    const provenance = texts.formedBy(turn.agentName, localDay(time))
    const sourced = ({ content, quote }: Statement) => {
      const contentHash = sha256Hex(content)
      const origin: MemoryOrigin = { attribution: 'user_statement', threadId, messageId, runId, quote, contentHash }
      return { content, provenance, origin }
    }
    const targetOf = ({ scope }: Statement) => ({ scope: chosenScope(scope, agentId), agentId })

    const written: (Memory | undefined)[] = []
    for (const entry of reply.memories.filter(isBacked).slice(0, MAX_KEPT)) {
      const { kind, subject, replaces } = entry
      written.push(await former.formMemory(owner, { ...sourced(entry), kind, subject, replaces }, targetOf(entry)))
    }
    for (const entry of reply.observations.filter(isBacked).slice(0, MAX_KEPT)) {
      const { topic, polarity } = entry
      written.push(await former.observe(owner, { ...sourced(entry), topic, polarity }, targetOf(entry)))
    }

    const formed = written.filter((memory) => memory !== undefined)
    const ids = formed.map(({ id }) => id)
    if (ids.length > 0) events.publish(owner, 'memory.updated', { threadId, agentId, messageId, ids })
    return formed
  }

  async #ask(owner: string, turn: Exchange, said: string, now: Date) {
    const { agentId, agentName, summaryProfile, threadId, runId } = turn
    const memories = await this.#with.memories.visibleTo(owner, agentId, said)
    const reply = await ask(this.#with, {
      system: texts.extract.system(agentName),
      prompt: texts.extract.prompt(
        knownIn(memories, agentId),
        said,
        head(turn.assistant.trim(), MAX_TURN_LENGTH),
        zhCN.chat.now(now),
        correctionsIn(memories),
        observationsIn(memories),
      ),
      timeoutMs: TIMEOUT_MS,
      summaryProfile,
      run: { owner, runId: `${runId}:memory`, agentId, threadId },
      usagePhase: 'memory extraction usage',
    })
    return replySchema.parse(reply)
  }
}

/** Preferences first: a new one seldom shares a word with the one that it replaces. */
function knownIn(memories: Memory[], agentId: string) {
  const known = memories.filter(({ enabled, habit }) => enabled && (!habit || habit.status === 'confirmed'))
  const preferences = known.filter(({ kind }) => kind === 'preference')
  const others = known.filter(({ kind }) => kind === 'fact' || kind === 'episode')
  return [...preferences.slice(0, MAX_SHOWN.preferences), ...others].slice(0, MAX_SHOWN.memories).map((memory) => ({
    id: memory.id,
    content: head(memory.content, MAX_SHOWN.length),
    scope: memory.scope,
    subject: memory.subject,
    needsSource: !memory.origin,
    replaceable: mayReplace(agentId, memory),
  }))
}

function correctionsIn(memories: Memory[]) {
  return memories
    .flatMap(({ corrections, scope }) => corrections.map((correction) => ({ ...correction, scope })))
    .filter(({ before, after, reason }) => ![before, after, reason].some(isSecret))
    .slice(0, MAX_SHOWN.corrections)
}

function observationsIn(memories: Memory[]) {
  return memories
    .flatMap(({ id, observation, content, scope, enabled, habit }) =>
      observation ? [{ id, topic: observation.topic, content, scope, enabled, ...habit }] : [],
    )
    .slice(0, MAX_SHOWN.observations)
}

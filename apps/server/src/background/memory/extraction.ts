/** After a chat turn: what has the user just said of themselves that is worth keeping? */
import { z } from 'zod'
import type { Exchange } from '#chat/engine/conversation/memories.ts'
import type { Threads } from '#chat/threads/store.ts'
import type { EventBus } from '#core/events/bus.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { head } from '#core/util/text.ts'
import { localDay } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type AskServices, ask, entries, replyText } from './ask.ts'
import { type MemoryFormer, mayReplace, SEEN_LENGTH } from './forming.ts'
import { isCourtesy, isSecret, personalText, verifiedQuote } from './screening.ts'
import type { Memories } from './store.ts'
import { chosenScope, type Memory, type MemoryOrigin, polarity, scopeChoice } from './types.ts'

interface TurnMemoriesServices extends AskServices {
  memories: Pick<Memories, 'get' | 'visibleTo' | 'hasForgottenSince'>
  threads: Pick<Threads, 'messageIds'>
  former: Pick<MemoryFormer, 'formMemory' | 'observe'>
  events: Pick<EventBus, 'publish'>
}

const texts = zhCN.memory
const TIMEOUT_MS = 60_000
const MAX_TURN_LENGTH = 4000
const MAX_READ = 10
const MAX_KEPT = 3
/** How much the model sees of what is known already. */
const MAX_SHOWN = { memories: 60, preferences: 45, corrections: 20, observations: 60 }

const statement = z.object({
  content: replyText(2, 300),
  // The known memories are shown with theirs as it is stored, "agent:<id>", and a reply may repeat that.
  scope: z.preprocess((given) => (String(given).startsWith('agent') ? 'agent' : given), scopeChoice).catch('user'),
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
  /** An agent's turns wait for each other: a busy model can take minutes, and a later turn may correct an earlier one. */
  readonly #turns = new SerialQueues()

  constructor(services: TurnMemoriesServices) {
    this.#with = services
  }

  /** Keeps nothing that the user's own words don't back. When it fails, what was written until then stays. */
  async afterTurn(owner: string, turn: Exchange): Promise<Memory[]> {
    const said = head(personalText(turn.user).trim(), MAX_TURN_LENGTH)
    if (isCourtesy(said)) return []
    const endedAt = new Date()
    return this.#turns.run(JSON.stringify([owner, turn.agentId]), () => this.#learn(owner, turn, said, endedAt))
  }

  async #learn(owner: string, turn: Exchange, said: string, endedAt: Date): Promise<Memory[]> {
    const { former, events } = this.#with
    const { agentId, threadId, runId, userMessageId: messageId } = turn
    const known = await this.#with.memories.visibleTo(owner, agentId, said)
    const reply = await this.#ask(owner, turn, known, said)
    if (await this.#isTakenBack(owner, turn, endedAt)) return []

    const isBacked = ({ content, quote }: Statement) =>
      !isSecret(content) && !isSecret(quote) && said.includes(quote) && verifiedQuote(turn.user, quote)
    const provenance = texts.formedBy(turn.agentName, localDay(turn.saidAt))
    const sourced = ({ content, quote }: Statement) => {
      const contentHash = sha256Hex(content)
      const origin: MemoryOrigin = { attribution: 'user_statement', threadId, messageId, runId, quote, contentHash }
      return { content, provenance, origin }
    }
    const targetOf = ({ scope }: Statement) => ({ scope: chosenScope(scope, agentId), agentId })

    const written: (Memory | undefined)[] = []
    for (const entry of reply.memories.filter(isBacked).slice(0, MAX_KEPT)) {
      const { kind, subject } = entry
      const replaces = await this.#unchanged(owner, known, entry.replaces)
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

  /**
   * Whether the user has deleted the chat since, or had something forgotten. That may be what they said here, and in
   * other words it would come back. The thread alone doesn't tell: a main chat begins again under its old id.
   */
  async #isTakenBack(owner: string, { agentId, threadId, userMessageId }: Exchange, endedAt: Date): Promise<boolean> {
    const { threads, memories } = this.#with
    const chat = await threads.messageIds(owner, threadId)
    return !chat.has(userMessageId) || memories.hasForgottenSince(owner, agentId, endedAt)
  }

  /** The new text was written with the old one in view. What somebody has added to that since would be lost. */
  async #unchanged(owner: string, known: Memory[], id: string | undefined): Promise<string | undefined> {
    const seen = known.find((memory) => memory.id === id)
    return seen && (await this.#with.memories.get(owner, seen.id))?.content === seen.content ? id : undefined
  }

  async #ask(owner: string, turn: Exchange, memories: Memory[], said: string) {
    const { agentId, agentName, summaryProfile, threadId, runId } = turn
    // Without its minutes the time stays the same for a while, and the provider needn't read all that follows anew.
    const hour = new Date(new Date(turn.saidAt).setMinutes(0, 0, 0))
    const reply = await ask(this.#with, {
      system: texts.extract.system(agentName),
      prompt: texts.extract.prompt(
        knownIn(memories, agentId),
        said,
        head(turn.assistant.trim(), MAX_TURN_LENGTH),
        zhCN.chat.now(hour, { heard: true }),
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
  const chosen = [...preferences.slice(0, MAX_SHOWN.preferences), ...others].slice(0, MAX_SHOWN.memories)
  return chosen.sort(byAge).map((memory) => ({
    id: memory.id,
    content: head(memory.content, SEEN_LENGTH),
    scope: memory.scope,
    subject: memory.subject,
    needsSource: !memory.origin,
    replaceable: mayReplace(agentId, memory),
  }))
}

function correctionsIn(memories: Memory[]) {
  return (
    memories
      .flatMap(({ corrections, scope }) => corrections.map((correction) => ({ ...correction, scope })))
      .filter(({ before, after, reason }) => ![before, after, reason].some(isSecret))
      // A long one would cost in every turn, and what it corrects is not the model's to replace.
      .filter(({ before, after }) => Math.max(before.length, after.length) <= SEEN_LENGTH)
      .slice(0, MAX_SHOWN.corrections)
      .sort((a, b) => Date.parse(a.at) - Date.parse(b.at))
  )
}

function observationsIn(memories: Memory[]) {
  const observed = memories.filter(({ observation }) => observation).slice(0, MAX_SHOWN.observations)
  return observed.sort(byAge).map(({ id, observation, content, scope, enabled, habit }) => {
    return { id, topic: observation?.topic, content, scope, enabled, ...habit }
  })
}

/** The same order in every turn, whatever it is about: the provider then has read the most of it. */
function byAge(a: Memory, b: Memory): number {
  return a.createdAt.getTime() - b.createdAt.getTime() || (a.id < b.id ? -1 : 1)
}

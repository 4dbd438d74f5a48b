import { once } from 'node:events'
import type { AgentProfile } from '../../agents/profile.ts'
import type { Agent, RunContext, RunInput } from '../agent.ts'
import { isChoice, retirePanel, withChoiceInWords } from './choices.ts'
import { formMemories } from './memories.ts'
import { modelTurn } from './model-turn.ts'
import { type AgentModels, agentModels, modelsFor } from './models.ts'
import { sampleTurn } from './sample.ts'
import type { ConversationServices } from './services.ts'
import { wakeResults } from './tools/send-message.ts'
import { turnOf } from './turn.ts'

/** Doesn't fail for a model that can't be resolved: the agent's run does. */
export type CreateConversationAgent = (owner: string, profile: AgentProfile) => Promise<Agent>

/** An agent is made for each turn, so that it follows its profile and the model settings as they are then. */
export function conversationAgents(services: ConversationServices): CreateConversationAgent {
  return async (owner, profile) => {
    const models =
      services.config.agentBackend === 'sample' ? undefined : await agentModels(services.models, owner, profile)
    return new ConversationAgent(services, owner, profile, models)
  }
}

/** One classmate, answering one owner. Without models it answers from the sample conversation. */
class ConversationAgent implements Agent {
  readonly #services: ConversationServices
  readonly #owner: string
  readonly #profile: AgentProfile
  readonly #models: AgentModels | undefined

  constructor(services: ConversationServices, owner: string, profile: AgentProfile, models?: AgentModels) {
    this.#services = services
    this.#owner = owner
    this.#profile = profile
    this.#models = models
  }

  /**
   * A stop ends the run at once, even while a tool or a summary is still at work; nothing is emitted after it.
   * The turn's own signal is aborted however the run ends: leases and waits hang on it, and on its reason.
   */
  async run(input: RunInput, { signal, emit }: RunContext): Promise<void> {
    signal.throwIfAborted()
    const end = new AbortController()
    const cancel = () => end.abort('cancelled')
    const emitUntilEnd: typeof emit = (event) => {
      if (!end.signal.aborted) emit(event)
    }
    signal.addEventListener('abort', cancel)
    try {
      await Promise.race([once(end.signal, 'abort'), this.#answer(input, { signal: end.signal, emit: emitUntilEnd })])
      end.abort('complete')
    } finally {
      signal.removeEventListener('abort', cancel)
      cancel()
    }
  }

  async #answer(given: RunInput, { signal, emit }: RunContext): Promise<void> {
    const services = this.#services
    // Telling a result needs no look at earlier pictures, and mustn't hang on one more model.
    const tellsResults = wakeResults(given.forwardedProps) !== undefined
    const models = this.#models && !tellsResults ? await modelsFor(given.messages, this.#models) : this.#models
    signal.throwIfAborted()

    const choice = isChoice(given)
    const input = choice ? await withChoiceInWords(services.choices, this.#owner, given) : given
    const turn = turnOf(this.#owner, this.#profile, input, signal)
    if (!choice) await retirePanel(services.choices, turn, input)
    signal.throwIfAborted()

    if (!models) return sampleTurn(services, turn, input, emit)

    const usageRunId = choice ? `${turn.runId}:choices` : turn.runId
    const answer = await modelTurn(services, turn, input, { models, usageRunId, emit, clicked: choice })
    signal.throwIfAborted()
    if (!choice) void formMemories(services, turn, input, answer)
  }
}

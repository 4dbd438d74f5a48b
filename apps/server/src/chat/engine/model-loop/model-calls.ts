import type { LanguageModelV4FinishReason, LanguageModelV4FunctionTool } from '@ai-sdk/provider'
import { ModelCallMeter } from '#core/usage/meter.ts'
import { BROWSER_CODEC_GUIDANCE, encodeBrowserMessages } from '../../history/browser-lossless.ts'
import { mayHoldPage } from '../../history/browser-results.ts'
import { withText } from '../../messages/content.ts'
import type { ChatMessage } from '../../messages/types.ts'
import type { ResolvedModel } from '../../models/profile.ts'
import type { RunContext, RunInput } from '../agent.ts'
import { adapter } from '../providers/adapter.ts'
import type { Adapter, AssistantPart, ModelCall, PromptMessage } from '../providers/provider.ts'
import { Answer } from './answer.ts'
import { requireWholeAnswer } from './failure.ts'
import { askFitting } from './fitting.ts'
import { IdleTimeout } from './idle-timeout.ts'
import { patientlyHeard } from './patience.ts'
import { toPrompt } from './prompt.ts'
import type { LoopOptions } from './types.ts'

export interface Question {
  system: string
  messages: ChatMessage[]
  /** Goes behind the user's last words in this call only, so that the provider needn't read all before them anew. */
  note?: string
  tools?: LanguageModelV4FunctionTool[]
}

type CallOptions = Pick<LoopOptions, 'idleTimeoutMs' | 'foldTurn' | 'foldRefused' | 'retryWaitsMs' | 'onUsage'>
type Emit = RunContext['emit']

/** A model that goes on like this doesn't heed what it is told. */
const MAX_CUT_CALLS = 3

/** The calls that one run makes to its model, metered and timed. */
export class ModelCalls {
  readonly #model: ResolvedModel
  readonly #options: CallOptions
  readonly #threadId: string
  readonly #run: RunContext
  readonly #meter: ModelCallMeter
  readonly #callIds: Set<string>
  /** The answers of this run, by message id. */
  readonly #given = new Map<string, AssistantPart[]>()
  #adapter: Adapter | undefined
  #explainSnapshots = false
  /** How many answers in a row were cut in mid-call. */
  #cutCalls = 0

  constructor(model: ResolvedModel, options: CallOptions, input: RunInput, run: RunContext) {
    this.#model = model
    this.#options = options
    this.#threadId = input.threadId
    this.#run = run
    this.#meter = new ModelCallMeter(model.profile.model, options.onUsage)
    this.#callIds = new Set(input.messages.flatMap(({ toolCalls = [] }) => toolCalls.map(({ id }) => id)))
  }

  /**
   * Emits the answer as it comes, or once it has ended when the run is patient. Fails when the provider does, falls
   * silent, or ends before the answer is whole. Only calls may be cut, a few times in a row: see `Answer.cut`.
   */
  ask(question: Question): Promise<Answer> {
    return patientlyHeard(this.#options.retryWaitsMs ?? [], this.#run, (emit) =>
      askFitting(this.#options, question.messages, (messages) => this.#call({ ...question, messages }, emit)),
    )
  }

  /** Settles once the usage of all calls has been reported. */
  async settle(): Promise<void> {
    await this.#meter.settle()
  }

  async #call(question: Question, emit: Emit): Promise<Answer> {
    const prompt = this.#prompt(question)
    const idle = new IdleTimeout(this.#options.idleTimeoutMs)
    const abortSignal = AbortSignal.any([this.#run.signal, idle.signal])
    try {
      const answer = await this.#stream({ prompt, tools: question.tools, abortSignal }, idle, emit)
      this.#given.set(answer.id, answer.parts)
      return answer
    } catch (error) {
      throw abortSignal.aborted ? abortSignal.reason : error
    } finally {
      idle.pause()
    }
  }

  /** The copy that one call sends: without credentials, then with its browser snapshots packed. */
  #prompt({ system, messages, note, tools = [] }: Question): PromptMessage[] {
    const encoded = encodeBrowserMessages(this.#redact(note ? withNote(messages, note) : messages))
    this.#explainSnapshots ||= encoded.changed > 0 || tools.some(({ name }) => mayHoldPage(name))
    const texts = [system, this.#explainSnapshots && BROWSER_CODEC_GUIDANCE]
    // One system message, since some servers take no more.
    return toPrompt(this.#redact(texts.filter(Boolean).join('\n\n')), encoded.messages, {
      vision: this.#model.profile.vision,
      // Signed reasoning is refused when it has been changed, and holds only what its provider wrote itself.
      asGiven: (id) => this.#given.get(id)?.map((part) => (isSignedReasoning(part) ? part : this.#redact(part))),
    })
  }

  #redact<Value>(value: Value): Value {
    return this.#model.redactCredentials(value)
  }

  async #stream(call: ModelCall, idle: IdleTimeout, emit: Emit): Promise<Answer> {
    this.#adapter ??= await adapter(this.#model, { meter: this.#meter, sessionId: this.#threadId })
    this.#run.signal.throwIfAborted()
    this.#meter.beginStep()
    idle.resume()
    const { stream } = await this.#adapter.doStream(call)
    const answer = new Answer(emit, this.#callIds, this.#adapter.textGap)
    let finish: LanguageModelV4FinishReason | undefined
    try {
      for await (const part of stream) {
        if (part.type === 'error') throw part.error
        // A ping shows that the connection is alive, not that the model is.
        if (part.type !== 'ping') idle.resume()
        if (part.type === 'finish') {
          finish = part.finishReason
          this.#meter.noteUsage({
            promptTokens: part.usage.inputTokens.total,
            completionTokens: part.usage.outputTokens.total,
          })
        }
        answer.add(part)
      }
    } finally {
      // After a failure the run's caller closes texts and calls, but not reasoning.
      answer.endReasoning()
    }
    answer.cut = finish?.unified === 'length' && answer.calls.length > 0
    this.#cutCalls = answer.cut ? this.#cutCalls + 1 : 0
    if (!answer.cut || this.#cutCalls === MAX_CUT_CALLS) requireWholeAnswer(finish)
    answer.end()
    return answer
  }
}

function withNote(messages: ChatMessage[], note: string): ChatMessage[] {
  const last = messages.findLastIndex(({ role }) => role === 'user')
  return messages.map((message, index) =>
    index === last ? { ...message, content: withText(message.content, note, 'after') } : message,
  )
}

function isSignedReasoning(part: AssistantPart): boolean {
  return part.type === 'reasoning' && part.providerOptions !== undefined
}

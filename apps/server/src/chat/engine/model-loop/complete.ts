/*
 * Asks a model one question outside any turn and answers with its text. Each attempt gets its own
 * timer, joined with the caller's signal, and goes either to codex or through the provider
 * adapter; `patiently` stands around the attempts and is given the waits between them.
 */
import { ModelCallMeter } from '#core/usage/meter.ts'
import { codexComplete } from '../../codex/agent/index.ts'
import type { ResolvedModel } from '../../models/profile.ts'
import { adapter } from '../providers/adapter.ts'
import { withoutThoughts } from '../providers/thoughts.ts'
import { modelFailure, requireWholeAnswer } from './failure.ts'
import { patiently } from './patience.ts'
import { toPrompt } from './prompt.ts'
import type { CompleteOptions } from './types.ts'

/** Answers the whole text without its thoughts, or fails with a `RunError`, also when the time is up. */
export function complete(model: ResolvedModel, { retryWaitsMs = [], ...options }: CompleteOptions): Promise<string> {
  return patiently(retryWaitsMs, options.signal, () => callOnce(model, options))
}

async function callOnce(model: ResolvedModel, { timeoutMs, ...options }: CompleteOptions): Promise<string> {
  const timeout = new AbortController()
  const signal = AbortSignal.any([timeout.signal, ...(options.signal ? [options.signal] : [])])
  const timer = setTimeout(() => timeout.abort(new Error('模型回答超时。')), timeoutMs)
  try {
    if (model.service === 'codex') return await codexComplete(model, { ...options, signal })
    return withoutThoughts(await generate(model, options, signal))
  } catch (error) {
    // A stop by the caller is passed on with its own reason. It has to be checked before the next
    // line, which would turn it into a model failure.
    options.signal?.throwIfAborted()
    // After a timeout the error caught is merely that of the aborted request; the signal's reason
    // holds the words about the time.
    throw modelFailure(signal.aborted ? signal.reason : error)
  } finally {
    clearTimeout(timer)
  }
}

async function generate(model: ResolvedModel, options: Omit<CompleteOptions, 'timeoutMs'>, abortSignal: AbortSignal) {
  const { redactCredentials: redact } = model
  const question = { id: 'prompt', role: 'user', content: redact(options.prompt) } as const
  const prompt = toPrompt(redact(options.system), [question], model.profile)
  const meter = new ModelCallMeter(model.profile.model, options.onUsage, options.purpose)
  try {
    const provider = await adapter(model, { meter })
    const { content, finishReason, usage } = await provider.doGenerate({ prompt, abortSignal })
    meter.noteUsage({ promptTokens: usage.inputTokens.total, completionTokens: usage.outputTokens.total })
    // `mayBeCut` forgives the output limit alone: a broken connection or an overloaded provider
    // still fails.
    if (!options.mayBeCut || finishReason.unified !== 'length') requireWholeAnswer(finishReason)
    return content.flatMap((part) => (part.type === 'text' && part.text) || []).join(provider.textGap ?? '')
  } finally {
    // Also runs when the call fails, so its usage is settled before the error reaches the caller.
    await meter.settle()
  }
}

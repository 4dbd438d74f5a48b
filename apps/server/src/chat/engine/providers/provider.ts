/** What the loop asks of a provider, in the AI SDK's neutral form. One module for each API fits it to the wire. */
import type {
  LanguageModelV4CallOptions,
  LanguageModelV4GenerateResult,
  LanguageModelV4Message,
  LanguageModelV4StreamResult,
} from '@ai-sdk/provider'

/** A model with its profile's settings (output limit, thinking) built in. */
export interface Adapter {
  /** What stands between two texts of one answer. Nothing where a provider parts them in mid-sentence. */
  textGap?: string
  doStream(call: ModelCall): PromiseLike<LanguageModelV4StreamResult>
  doGenerate(call: ModelCall): PromiseLike<LanguageModelV4GenerateResult>
}

export type ModelCall = Pick<LanguageModelV4CallOptions, 'prompt' | 'tools' | 'abortSignal'>
export type PromptMessage = LanguageModelV4Message
export type AssistantPart = Extract<PromptMessage, { role: 'assistant' }>['content'][number]

/** All three are always given: for what is missing, the provider packages would look into the environment. */
export interface Connection {
  baseURL: string
  apiKey: string
  fetch: typeof fetch
}

/** `model`, with every call passed through `fit` first. */
export function fitted(model: Adapter, fit: (call: ModelCall) => LanguageModelV4CallOptions): Adapter {
  return { doStream: (call) => model.doStream(fit(call)), doGenerate: (call) => model.doGenerate(fit(call)) }
}

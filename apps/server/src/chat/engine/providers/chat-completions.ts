/** OpenAI's chat completions, as most other providers speak them too. */
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import type { LanguageModelV4StreamPart } from '@ai-sdk/provider'
import { isRecord } from '#core/util/json.ts'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ProviderProfile } from '../../models/profile.ts'
import { type Adapter, type Connection, fitted } from './provider.ts'
import { thoughtsAsReasoning } from './thoughts.ts'

interface WireMessage {
  role: string
  content: string | null | WirePart[]
  reasoning_content?: string
  tool_calls?: unknown[]
}

type WirePart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } }

export function chatCompletionsAdapter(profile: ProviderProfile, connection: Connection): Adapter {
  const field = profile.reasoningField
  const provider = createOpenAICompatible({
    ...connection,
    name: 'openaiCompatible',
    includeUsage: true,
    supportsMultiPartToolContent: true,
    transformRequestBody: (body) => ({
      ...body,
      ...(profile.thinking && { thinking: { type: 'enabled' } }),
      messages: liftToolImages(body.messages).map((message) => withReasoningIn(field, message)),
    }),
  })
  const model = fitted(provider.chatModel(profile.model), (call) => ({
    ...call,
    maxOutputTokens: profile.maxOutputTokens,
    includeRawChunks: true,
  }))
  return {
    doGenerate: model.doGenerate,
    async doStream(call) {
      const result = await model.doStream(call)
      const answer = result.stream.pipeThrough(reasoningFrom(field)).pipeThrough(thoughtsAsReasoning())
      return { ...result, stream: answer.pipeThrough(withoutEarlyEndError()) }
    },
  }
}

/** A tool message can hold only text here, so the pictures of a row of results follow it in one user message. */
function liftToolImages(messages: readonly WireMessage[]): WireMessage[] {
  const lifted: WireMessage[] = []
  const pending: WirePart[] = []
  for (const [index, message] of messages.entries()) {
    if (message.role === 'tool' && Array.isArray(message.content)) {
      const texts = message.content.flatMap((part) => (part.type === 'text' ? [part.text] : []))
      pending.push(...message.content.filter((part) => part.type === 'image_url'))
      lifted.push({ ...message, content: [...texts, zhCN.models.toolImagesFollow].join('\n') })
    } else {
      lifted.push(message)
    }
    if (pending.length > 0 && messages[index + 1]?.role !== 'tool') {
      lifted.push({ role: 'user', content: [{ type: 'text', text: zhCN.models.toolImages }, ...pending.splice(0)] })
    }
  }
  return lifted
}

/**
 * Providers name the member for reasoning as they like, and some refuse a message that has another one. DeepSeek
 * refuses a message with calls that lacks it, also when the model didn't think in that step.
 */
function withReasoningIn(field: string | null, { reasoning_content, ...message }: WireMessage): object {
  const reasoning = reasoning_content ?? (message.tool_calls?.length ? '' : undefined)
  return field && reasoning !== undefined ? { ...message, [field]: reasoning } : message
}

/** Reads reasoning from the profile's field, in place of the two fields that the library knows. */
function reasoningFrom(field: string | null) {
  return new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
    transform(part, stream) {
      if (part.type.startsWith('reasoning-')) return
      const delta = field && part.type === 'raw' ? deltaOf(part.rawValue)?.[field] : undefined
      stream.enqueue(typeof delta === 'string' && delta ? { type: 'reasoning-delta', id: 'reasoning', delta } : part)
    },
  })
}

/** The finish without a reason that follows says the same, in the way of the other APIs. */
function withoutEarlyEndError() {
  return new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
    transform(part, stream) {
      const endedEarly = part.type === 'error' && messageOf(part.error).includes('ended without a finish reason')
      if (!endedEarly) stream.enqueue(part)
    },
  })
}

function deltaOf(chunk: unknown): Record<string, unknown> | undefined {
  const choice: unknown = isRecord(chunk) && Array.isArray(chunk.choices) ? chunk.choices[0] : undefined
  return isRecord(choice) && isRecord(choice.delta) ? choice.delta : undefined
}

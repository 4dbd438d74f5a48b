/** From our messages to those of a provider call. */
import type {
  LanguageModelV4FilePart,
  LanguageModelV4TextPart,
  LanguageModelV4ToolResultOutput,
} from '@ai-sdk/provider'
import { jsonb } from '#core/db/store.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { isRecord, parseJson } from '#core/util/json.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Content, type MediaPart, parsePartList, partText, textOf } from '../../messages/content.ts'
import type { ChatMessage, ToolCall } from '../../messages/types.ts'
import { parseArguments } from '../arguments.ts'
import type { AssistantPart, PromptMessage } from '../providers/provider.ts'
import { withoutImages } from './tool-results.ts'

/** The kinds that every API takes, and how they begin in base64. */
const PICTURES = [
  { mediaType: 'image/png', beginning: /^iVBORw0KGg/ },
  { mediaType: 'image/jpeg', beginning: /^\/9j\// },
  { mediaType: 'image/gif', beginning: /^R0lGOD/ },
  { mediaType: 'image/webp', beginning: /^UklGR.{7}RUJQ/ },
]

/** Some providers take no longer names of tools, and ids of calls. */
const MAX_NAME_LENGTH = 64
const MAX_ID_LENGTH = 40

interface PromptOptions {
  vision: boolean
  /** An answer of the running turn as it came. Providers want it back in its order and with their signatures. */
  asGiven?(messageId: string): AssistantPart[] | undefined
}

/** `messages` are as `modelHistory` leaves them. Reasoning goes with the assistant's messages that follow it. */
export function toPrompt(system: string, messages: readonly ChatMessage[], options: PromptOptions): PromptMessage[] {
  const prompt: PromptMessage[] = system ? [{ role: 'system', content: system.toWellFormed() }] : []
  const toolNames = new Map<string, string>()
  let reasoning = ''

  for (const message of messages) {
    const { role, content = '', toolCalls = [], toolCallId = '' } = message
    if (role === 'reasoning') {
      // Only the latest reasoning counts: any before it belongs to an answer that was cut.
      reasoning = textOf(content, '')
    } else if (role === 'assistant') {
      for (const call of toolCalls) toolNames.set(call.id, plainName(call.function.name))
      prompt.push({ role, content: options.asGiven?.(message.id) ?? assistantParts(message, reasoning) })
    } else if (role === 'user') {
      reasoning = ''
      prompt.push({ role, content: contentParts(content, options) })
    } else if (role === 'tool') {
      reasoning = ''
      const toolName = toolNames.get(toolCallId) ?? ''
      const output = toolOutput(content, options)
      const result = { type: 'tool-result', toolCallId: shortId(toolCallId), toolName, output } as const
      // Gemini wants the results of one step in one message.
      const last = prompt.at(-1)
      if (last?.role === 'tool') last.content.push(result)
      else prompt.push({ role, content: [result] })
    }
  }
  return prompt
}

/** For half an emoji, or arguments that are no object, some providers would refuse every later turn too. */
export function callPart({ id, function: { name, arguments: text } }: ToolCall): AssistantPart {
  const args = parseArguments(text)
  const input = isRecord(args) ? parseJson(jsonb(args) ?? '') : {}
  return { type: 'tool-call', toolCallId: shortId(id), toolName: plainName(name), input }
}

/** A model may make up a name such as "functions.search", or one without end. */
function plainName(name: string): string {
  return name.replace(/[^\w-]/g, '_').slice(0, MAX_NAME_LENGTH)
}

/** Another model of the same thread may have given longer ones. */
function shortId(callId: string): string {
  return callId.length > MAX_ID_LENGTH ? sha256Hex(callId).slice(0, MAX_ID_LENGTH) : callId
}

function assistantParts({ content, toolCalls = [] }: ChatMessage, reasoning: string): AssistantPart[] {
  const thought: AssistantPart[] = reasoning ? [{ type: 'reasoning', text: reasoning.toWellFormed() }] : []
  return [...thought, ...textParts(textOf(content, '\n')), ...toolCalls.map(callPart)]
}

function toolOutput(content: Content, options: PromptOptions): LanguageModelV4ToolResultOutput {
  const parts = contentParts(typeof content === 'string' ? (parsePartList(content) ?? content) : content, options)
  return parts.every((part) => part.type === 'text')
    ? { type: 'text', value: parts.map((part) => part.text).join('\n') }
    : { type: 'content', value: parts }
}

/** Media that the model can't take become a placeholder: sent as they are, they would fail every later turn too. */
function contentParts(content: Content, { vision }: PromptOptions) {
  if (typeof content === 'string') return textParts(content)
  const parts = vision ? content : withoutImages(content)
  return parts.flatMap((part): (LanguageModelV4TextPart | LanguageModelV4FilePart)[] => {
    if (part.type === 'text') return textParts(partText(part))
    const { imageRefused, imageOmitted, fileOmitted } = zhCN.models
    const unseen = vision ? imageRefused : imageOmitted
    return [(vision && picturePart(part)) || { type: 'text', text: part.type === 'image' ? unseen : fileOmitted }]
  })
}

/** Providers refuse a blank text, and one with half an emoji. */
function textParts(text: string): LanguageModelV4TextPart[] {
  return text.trim() ? [{ type: 'text', text: text.toWellFormed() }] : []
}

function picturePart({ type, source }: MediaPart): LanguageModelV4FilePart | undefined {
  const dataUrl = /^data:([^;,]+);base64,/.exec(source.value)
  const data = dataUrl || source.type === 'data' ? source.value.slice(dataUrl?.[0].length) : ''
  // A picture's first bytes count before its name: providers refuse a JPEG that is called PNG.
  const known = PICTURES.find(({ beginning }) => beginning.test(data))
  const mediaType = known?.mediaType ?? dataUrl?.[1] ?? source.mimeType ?? 'image/png'
  if (type !== 'image' || !PICTURES.some((kind) => kind.mediaType === mediaType)) return undefined
  if (data) return { type: 'file', mediaType, data: { type: 'data', data } }
  const url = URL.parse(source.value)
  return url && /^https?:$/.test(url.protocol) ? { type: 'file', mediaType, data: { type: 'url', url } } : undefined
}

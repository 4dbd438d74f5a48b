/** What becomes of a tool's answer on its way to the model and to the page. */
import { EventType } from '@ag-ui/core'
import { maskText } from '#core/log/index.ts'
import { isPlainObject } from '#core/util/json.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type ContentPart, isPartList, parsePartList, textOf } from '../../messages/content.ts'
import type { AgentEvent } from '../agent.ts'

const MASK_DEPTH = 20

/** A text as it is, any other result as JSON. */
export function resultText(result: unknown): string {
  return typeof result === 'string' ? result : (JSON.stringify(result) ?? 'null')
}

/** A copy whose texts hold no secrets. Pictures stay as they are: base64 can look like a token by chance. */
export function maskResult(result: unknown): unknown {
  return mask(result, 0)
}

function mask(value: unknown, depth: number): unknown {
  if (depth > MASK_DEPTH) return value
  if (typeof value === 'string') return maskText(value)
  if (Array.isArray(value)) return value.map((item) => mask(item, depth + 1))
  if (!isPlainObject(value) || value.type === 'image') return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, mask(member, depth + 1)]))
}

/** For a model without vision: one placeholder stands for all the media of a part list. Other values pass. */
export function withoutImages<Value>(value: Value): Value | ContentPart[] {
  if (!isPartList(value)) return value
  const first = value.findIndex((part) => part.type !== 'text')
  return value.flatMap((part, index): ContentPart[] => {
    if (part.type === 'text') return [part]
    const { imageOmitted, fileOmitted } = zhCN.models
    return index === first ? [{ type: 'text', content: part.type === 'image' ? imageOmitted : fileOmitted }] : []
  })
}

/** Only the model sees a result's pictures: they would swell the event stream and the stored thread. */
export function textOnlyToolResult(event: AgentEvent): AgentEvent {
  if (event.type !== EventType.TOOL_CALL_RESULT || typeof event.content !== 'string') return event
  const parts = parsePartList(event.content)
  return parts ? { ...event, content: textOf(parts, '\n') } : event
}

import type { ProviderRequest } from '../test/provider.ts'

/** In pieces: at once, a photo of some megabytes would overflow the stack. */
const BASE64_PIECE = /[A-Za-z0-9+/]{400}/g
const LONG_BASE64 = /\0+[A-Za-z0-9+/]{0,399}={0,2}/g

/**
 * The lines of a call that aren't among `seen`, which they join. What follows the model's last answer is shown whole: a
 * result may well repeat an earlier one.
 */
export function whatIsNew({ messages, tools = [] }: ProviderRequest['body'], seen: Set<string>): string {
  const step = messages.findLastIndex(({ role }) => role === 'assistant') + 1
  const texts = [
    ...tools.map(({ function: tool }) => ({
      title: `tool ${tool.name}`,
      text: `${tool.description}\n${JSON.stringify(tool.parameters)}`,
      isNewest: false,
    })),
    ...messages.map(({ role, content, tool_calls = [] }, index) => ({
      title: role,
      text: [
        ...(typeof content === 'string' ? [content] : (content ?? []).map((part) => part.text ?? JSON.stringify(part))),
        ...tool_calls.map(({ function: call }) => `${call.name} ${call.arguments}`),
      ].join('\n'),
      isNewest: role !== 'system' && index >= step,
    })),
  ]
  return texts
    .flatMap(({ title, text, isNewest }) => {
      const lines = text.replace(BASE64_PIECE, '\0').replace(LONG_BASE64, '(base64)').split('\n')
      const shown = lines.filter((line) => isNewest || !seen.has(`${title}: ${line}`))
      for (const line of lines) seen.add(`${title}: ${line}`)
      return shown.some((line) => line.trim()) ? [`--- ${title}`, ...shown] : []
    })
    .join('\n')
}

/** What a tool answers: one text part, a JSON object on one line, and then perhaps a picture. */

export interface ToolResult {
  content: ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string })[]
  isError?: boolean
}

/** A step's answer before it is written out. */
export interface Answer {
  /** A PNG. */
  image?: Buffer
  /** Makes the answer a failure. */
  error?: string
  [member: string]: unknown
}

/** A step was cut short, and may have had its effect all the same. */
export class OutcomeUnknownError extends Error {}

export const CONNECTION_LOST = 'connection_lost_reconnect_required'

export function toolResult({ image, ...value }: Answer): ToolResult {
  const content: ToolResult['content'] = [{ type: 'text', text: JSON.stringify(value) }]
  if (image) content.push({ type: 'image', data: image.toString('base64'), mimeType: 'image/png' })
  return value.error === undefined ? { content } : { content, isError: true }
}

/** The first line only: the page library adds a log of its tries, which repeats what was typed. */
export function reasonOf(error: unknown): string {
  return (error instanceof Error ? error.message : String(error)).split('\n', 1).join()
}

/** The two ways to an answer, timed alike: as a page asks the server, and as the server asks the provider. */
import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import type { ChatEvent } from '#chat/engine/agent.ts'
import type { ChatMessage } from '#chat/messages/types.ts'
import type { ProviderRequest, ScriptedProvider } from '../test/provider.ts'
import type { ServerProcess } from '../test/server-process.ts'
import { ANSWER, QUESTION } from './seed.ts'

/** In ms from the sending of the request. */
export interface Timing {
  firstWord: number
  /** The end of the stream: through the server, the turn is stored by then. */
  wholeAnswer: number
}

export class Conversation {
  readonly #server: ServerProcess
  readonly #threadId: string
  /** As the last turn's snapshot told it. */
  #history: ChatMessage[] = []

  constructor(server: ServerProcess, threadId: string) {
    this.#server = server
    this.#threadId = threadId
  }

  /** `withHistory`: as the public web client does it, which sends all that it knows with every turn. */
  async say({ withHistory = false } = {}): Promise<Timing> {
    const { url, headers } = this.#server
    const messages = [...(withHistory ? this.#history : []), { id: randomUUID(), role: 'user', content: QUESTION }]
    const input = { threadId: this.#threadId, runId: randomUUID(), messages }
    const { timing, data } = await timedPost(`${url}/api/copilotkit/agent/default/run`, headers, input)

    const events = data.map((text): ChatEvent => JSON.parse(text))
    if (events.at(-1)?.type !== EventType.RUN_FINISHED) throw new Error(`A turn ended with ${data.at(-1)}`)
    this.#history = events.findLast((event) => event.type === EventType.MESSAGES_SNAPSHOT)?.messages ?? []
    return timing
  }
}

/** Sends the provider the very body that the server has sent it. */
export async function askAgain(provider: ScriptedProvider, { path, body }: ProviderRequest): Promise<Timing> {
  const { timing } = await timedPost(new URL(path, provider.url), {}, body)
  return timing
}

/** The clock runs neither while the body is written nor while the events are parsed: that is the client's work. */
async function timedPost(url: string | URL, headers: Record<string, string>, json: object) {
  const body = Buffer.from(JSON.stringify(json))
  const chunks: Uint8Array[] = []
  let firstWord: number | undefined

  const sent = performance.now()
  const response = await fetch(url, { method: 'POST', headers, body })
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk)
    if (firstWord === undefined && Buffer.concat(chunks).includes(ANSWER[0])) firstWord = performance.now() - sent
  }
  const wholeAnswer = performance.now() - sent

  const text = Buffer.concat(chunks).toString()
  if (firstWord === undefined) throw new Error(`No answer from ${url} (${response.status}): ${text.slice(-500)}`)
  return { timing: { firstWord, wholeAnswer }, data: text.match(/(?<=^data: ).*/gm) ?? [] }
}

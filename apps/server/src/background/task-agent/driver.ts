/** Drives a model through a task and gathers what it writes. A model that only talks is asked, once, to finish properly. */
import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import type { Agent, AgentEvent, RunInput } from '#chat/engine/agent.ts'
import type { ChatMessage } from '#chat/messages/types.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { abortable, settlesWithin } from '#core/util/abort.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

interface DriveOptions {
  signal: AbortSignal
  /** Whether a tool has ended the run, by finishing, asking or beginning to wait. */
  settled(): boolean
  /** Gets the model's text piece by piece, also of a run that fails. */
  onText(piece: string): void
  /** Gets the name of each tool that the model calls. */
  onCall(tool: string): void
}

/** Codex may need this long to stop. Meanwhile the task must not be free for another run. */
const WIND_DOWN_MS = 5000

/** Answers with the model's words. Fails when the first run does or `signal` aborts; a failed follow-up is only logged. */
export async function runTask(agent: Agent, followUp: () => Agent, input: RunInput, options: DriveOptions) {
  const { signal, settled } = options
  const { text, reply } = await runModel(agent, input, options)
  if (settled() || !reply.trim()) return text

  const nudge: ChatMessage[] = [
    { id: randomUUID(), role: 'assistant', content: reply },
    { id: randomUUID(), role: 'user', content: zhCN.proactive.finishNudge },
  ]
  try {
    const again = { ...input, runId: randomUUID(), messages: [...input.messages, ...nudge] }
    const second = await runModel(followUp(), again, options)
    return settled() && second.text.trim() ? second.text : text
  } catch (error) {
    if (signal.aborted) throw error
    backgroundFailure('task finish follow-up', error)
    return text
  }
}

/** `reply` is what the model has written since its last tool. */
async function runModel(agent: Agent, input: RunInput, { signal, onText, onCall }: DriveOptions) {
  let [text, reply, pending] = ['', '', '']
  function flush(): void {
    if (pending.trim() && !signal.aborted) onText(pending)
    pending = ''
  }
  function emit(event: AgentEvent): void {
    const { type } = event
    if (type === EventType.TEXT_MESSAGE_CONTENT || type === EventType.TEXT_MESSAGE_CHUNK) {
      const { delta = '' } = event
      text += delta
      reply += delta
      pending += delta
    }
    if (type === EventType.TEXT_MESSAGE_END || type === EventType.TOOL_CALL_START) flush()
    if (type === EventType.TOOL_CALL_START) onCall(event.toolCallName)
    if (type === EventType.TOOL_CALL_START || type === EventType.TOOL_CALL_RESULT) reply = ''
  }

  const running = signal.aborted ? Promise.resolve() : agent.run(input, { signal, emit })
  try {
    await abortable(running, signal)
    return { text, reply }
  } catch (error) {
    if (!signal.aborted) throw error
    await settlesWithin(running, WIND_DOWN_MS)
    throw new Error(zhCN.tasks.interrupted)
  } finally {
    flush()
  }
}

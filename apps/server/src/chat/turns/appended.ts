/*
 * Builds a finished run around a given text, with no agent involved. The text goes into it twice:
 * as a message after those of `base`, and as a complete event sequence from start to finish.
 * Nothing is stored or sent here.
 */
import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import { type MessageMetadata, messageKind } from '../messages/types.ts'
import { withTimes } from '../threads/message-lists.ts'
import type { Run, ThreadHead } from '../threads/types.ts'

/** The run in which the system, not an agent, says something in a thread. */
export function appendedRun(
  { threadId, runId }: Pick<Run, 'threadId' | 'runId'>,
  base: ThreadHead,
  text: string,
  metadata: MessageMetadata,
): Run & { messageId: string } {
  // The message and its three text events share this id, so that both forms describe the same
  // message.
  const messageId = randomUUID()
  const createdAt = new Date().toISOString()
  // Metadata without a `kind` makes it a `system` message.
  const message = messageKind({ id: messageId, role: 'assistant', content: text, metadata }, metadata.kind ?? 'system')
  const input = { threadId, runId, messages: [], tools: [], context: [], state: {}, forwardedProps: {} }
  return {
    threadId,
    runId,
    messageId,
    base,
    createdAt,
    messages: withTimes([...base.messages, message], () => createdAt),
    events: [
      { type: EventType.RUN_STARTED, threadId, runId, input },
      { type: EventType.TEXT_MESSAGE_START, messageId, role: 'assistant' },
      { type: EventType.TEXT_MESSAGE_CONTENT, messageId, delta: text },
      { type: EventType.TEXT_MESSAGE_END, messageId },
      { type: EventType.RUN_FINISHED, threadId, runId },
    ],
  }
}

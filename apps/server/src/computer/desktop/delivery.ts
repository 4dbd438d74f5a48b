/*
 * Appends a finished task's picture to its thread as an assistant message, then publishes an event
 * with that message's id. Overlapping calls for one task share a promise, and later ones find the
 * stored message by its metadata. Without a saved picture or a fitting thread, a delivery ends
 * quietly.
 */
import { z } from 'zod'
import type { Threads } from '#chat/threads/store.ts'
import type { PgliteAgentRunner } from '#chat/turns/runner.ts'
import type { EventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'

interface DeliveryServices {
  threads: Pick<Threads, 'getThread' | 'messages'>
  runner: Pick<PgliteAgentRunner, 'appendAssistantMessage'>
  events: Pick<EventBus, 'publish'>
}

interface FinishedTask {
  id: string
  title: string
  agentId?: string
  originThreadId?: string | null
  state: { completionScreenshot?: unknown }
}

const savedScreenshot = z.object({ status: z.literal('saved'), artifactId: z.string() })

/** Puts a finished task's last picture into the thread that the task came from. */
export class CompletionDelivery {
  readonly #services: DeliveryServices
  /**
   * Holds a delivery only while it runs. A failed one is removed too, so it can be tried again.
   */
  readonly #running = new Map<string, Promise<void>>()

  constructor(services: DeliveryServices) {
    this.#services = services
  }

  /** Waits for a running turn of the thread. The message itself marks the delivery, so none is repeated, ever. */
  deliver(owner: string, task: FinishedTask): Promise<void> {
    const key = `${owner}:${task.id}`
    // `finally` runs its callback later, so the entry is set below before it can be deleted.
    const delivery = this.#running.get(key) ?? this.#deliver(owner, task).finally(() => this.#running.delete(key))
    this.#running.set(key, delivery)
    return delivery
  }

  async #deliver(owner: string, { id: taskId, title, agentId = DEFAULT_AGENT, originThreadId, state }: FinishedTask) {
    const { threads, runner, events } = this.#services
    const artifactId = savedScreenshot.safeParse(state.completionScreenshot).data?.artifactId
    const thread = originThreadId ? threads.getThread(owner, originThreadId) : undefined
    if (!artifactId || !thread || thread.archived || thread.agentId !== agentId) return

    const messages = await threads.messages(owner, thread.id)
    // Compares the artifact, not the task: another picture of the same task is delivered as well.
    if (messages.some(({ metadata }) => metadata?.completionScreenshotArtifactId === artifactId)) return

    const { messageId } = await runner.appendAssistantMessage(owner, thread.id, `${title} · 最后画面`, {
      kind: 'delivery',
      source: 'cu-completion-screenshot',
      taskId,
      completionScreenshotArtifactId: artifactId,
    })
    // Comes after the append, which gives the message its id.
    events.publish(owner, 'proactive.message', { threadId: thread.id, agentId, messageId, taskIds: [] })
  }
}

/**
 * Brings what a task's state means to everybody it concerns. It follows each run, and maintenance repeats it until it
 * has gone through whole: every effect has a key, so that it happens once all the same.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { CHECK_IN_ROUTINE } from '@assistant/domain/tasks'
import type { Classmates } from '#chat/agents/classmates/index.ts'
import type { Agents } from '#chat/agents/registry.ts'
import { jsonb, type Owned, type Store } from '#core/db/store.ts'
import { unlessNotFound } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { settlesWithin } from '#core/util/abort.ts'
import type { Goals } from '../goals/goals.ts'
import type { Monitors } from '../monitors/monitors.ts'
import type { Notifications } from '../notifications/notifications.ts'
import type { Proactive } from '../proactive/queue.ts'
import type { RoutineRuns } from '../routines/runs.ts'
import { taskArtifacts } from '../tasks/artifacts.ts'
import { awaitedCard } from '../tasks/connection-wait.ts'
import { agentOf, isFinished, TASKS, type Task } from '../tasks/types.ts'
import { noticeOf, outcomeText, reportKeyOf, withFriendlyError } from './wording.ts'

interface OutcomesOptions {
  store: Pick<Store, 'get' | 'query'>
  agents: Pick<Agents, 'holding'>
  classmates(): Pick<Classmates, 'senderOf'>
  notifications: Pick<Notifications, 'notifyOf'>
  proactive: Pick<Proactive, 'enqueue'>
  goals: Pick<Goals, 'addMilestoneFor'>
  monitors: Pick<Monitors, 'pauseFailing'>
  routineRuns: Pick<RoutineRuns, 'follow'>
  /** Each of these two posts into the task's conversation, once. */
  deliverCard(owner: string, task: Task, card: { id: string; phase?: string }): Promise<void>
  deliverScreenshot(owner: string, task: Task): Promise<void>
  /** Answers once it is settled that this attempt is learned from. Absent when memories aren't formed. */
  learnFrom?(owner: string, task: Task): Promise<void>
}

/** An older outcome is still notified, but no longer told in a chat or learned from. */
const FRESH_MS = 24 * 60 * 60_000
const DELIVERY_PATIENCE_MS = 2000

export class Outcomes {
  readonly #options: OutcomesOptions

  constructor(options: OutcomesOptions) {
    this.#options = options
  }

  /** Publishes the task as it is stored now. What a failure has left undone, the next call does. */
  async publish(owner: string, taskId: string): Promise<void> {
    const { store, agents, routineRuns, deliverCard, deliverScreenshot } = this.#options
    const task = await store.get(owner, TASKS, taskId)
    // It has gone with its agent, or a run that nobody answered was given up without a word.
    if (!task || task.outcomePublished) return

    const card = await awaitedCard(store, owner, task)
    const told = this.#asTold(task)
    if (card) await posted(deliverCard(owner, told, card), 'connection card delivery')
    // The picture of a routine's run comes with the words, if there are any: see `Telling`.
    const hasPicture = task.status === 'succeeded' && !task.routineId
    const delivered = !hasPicture || (await posted(deliverScreenshot(owner, told), 'completion screenshot delivery'))
    await routineRuns.follow(owner, task)

    // What is written for an agent while it is being deleted would stay behind.
    await unlessNotFound(
      agents.holding(owner, agentOf(task), async () => {
        if (task.routineId !== CHECK_IN_ROUTINE) await this.#tell(owner, task)
        else if (task.status === 'succeeded' && task.result) await this.#reportBack(owner, task)
        if (delivered && isFinished(task)) await this.#markPublished(owner, task)
      }),
    )
  }

  /** Publishes all tasks that wait, and the finished ones that aren't known to be published. Oldest first. */
  async publishPending(signal: AbortSignal): Promise<void> {
    // Spelled as in the index `tasks_unpublished`, which keeps this as fast with any number of finished tasks.
    const { rows } = await this.#options.store.query<Owned<string>>(
      `select owner, id as value from records
       where kind = 'tasks' and data->>'outcomePublished' is distinct from 'true'
         and data->>'status' not in ('queued', 'running')
       order by updated_at`,
    )
    for (const { owner, value: id } of rows) {
      if (signal.aborted) return
      await this.publish(owner, id).catch((error) => backgroundFailure('task outcome', error))
      // The embedded engine answers without ever letting a timer or a request in.
      await nextTurn()
    }
  }

  async #tell(owner: string, task: Task): Promise<void> {
    const { store, notifications, goals, monitors, learnFrom } = this.#options
    const { status } = task
    const shown = withFriendlyError(task)
    await this.#reportBack(owner, shown)
    const files = status === 'succeeded' ? await taskArtifacts(store, owner, task.id, 'file') : []
    await notifications.notifyOf(owner, task, noticeOf(shown, files))

    if (status === 'succeeded' && task.goalId && !task.milestoneId) await goals.addMilestoneFor(owner, task.id)
    await notifications.notifyOf(owner, task, task.state.notice)
    if (task.kind === 'monitor') {
      if (status === 'paused' && task.error) await monitors.pauseFailing(owner, task)
    } else if (isFresh(task)) {
      await learnFrom?.(owner, task)
    }
  }

  async #reportBack(owner: string, task: Task): Promise<void> {
    const { id: taskId, title, status, state } = task
    const told = this.#asTold(task)
    const { originThreadId } = told
    const key = reportKeyOf(task)
    // The card's own message says it.
    const waitsOnCard = status === 'waiting_input' && state.connectionCardId
    if (!key || !originThreadId || waitsOnCard || !isFresh(task)) return
    const message = { key, taskId, agentId: agentOf(told), title, text: outcomeText(task) }
    await this.#options.proactive.enqueue(owner, originThreadId, message)
  }

  /** Nobody reads the hidden thread of a hand-off: of a task begun there, the sender tells in its own. */
  #asTold(task: Task): Task {
    const sender = task.originThreadId && this.#options.classmates().senderOf(task.originThreadId)
    return sender ? { ...task, originThreadId: sender.threadId, agentId: sender.agentId } : task
  }

  /** Leaves a task alone that was retried or cancelled meanwhile. A marked one keeps its place in the lists. */
  async #markPublished(owner: string, { id, status, attempts }: Task): Promise<void> {
    await this.#options.store.query(
      `update records set data = data || '{"outcomePublished": true}'
       where owner = $1 and kind = $2 and id = $3 and data @> $4::jsonb`,
      [owner, TASKS, id, jsonb({ status, attempts })],
    )
  }
}

/**
 * Whether a message is in its conversation by now. It has to wait for a running reply, which may take hours, and goes
 * on waiting by itself. Never fails.
 */
async function posted(delivery: Promise<void>, phase: string): Promise<boolean> {
  const outcome = delivery.then(
    () => true,
    (error) => {
      backgroundFailure(phase, error)
      return false
    },
  )
  return (await settlesWithin(outcome, DELIVERY_PATIENCE_MS)) && outcome
}

function isFresh({ updatedAt }: Task): boolean {
  return Date.now() - Date.parse(updatedAt) <= FRESH_MS
}

/**
 * Making tasks, and what the user can do to them. Each change expects the task as it was read, so none overwrites
 * another, or what a run has just stored.
 */
import { randomUUID } from 'node:crypto'
import type { CreateTask } from '@assistant/domain/tasks'
import type { ActionService } from '#chat/actions/service.ts'
import { type ActionRecord, surelyUndone } from '#chat/actions/types.ts'
import type { Agents } from '#chat/agents/registry.ts'
import type { ConnectionCard } from '#connections/mcp/cards/types.ts'
import type { WorkspaceService } from '#connections/workspace/service.ts'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import type { EventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { OPEN_STATUSES } from '#core/tasks.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { GOALS, type Goal } from '../goals/types.ts'
import { ensureIdentity } from '../overview/identity.ts'
import { currentAction } from './actions.ts'
import { waitsForCard } from './connection-wait.ts'
import { NO_LEASE } from './lease.ts'
import { addRunEvent } from './timeline.ts'
import { agentOf, isFinished, pendingPlan, type RunEvent, TASKS, type Task, taskAnswers, taskIdOf } from './types.ts'
import type { TaskWorker } from './worker.ts'

interface TasksOptions {
  store: Pick<Store, 'get' | 'put' | 'insertIfAbsent' | 'compareAndSwap' | 'query' | 'cleanRecord'>
  events: Pick<EventBus, 'publish'>
  agents: Pick<Agents, 'holding'>
  actions: Pick<ActionService, 'expireIfDue'>
  workspace: Pick<WorkspaceService, 'connection'>
  worker: Pick<TaskWorker, 'abort' | 'wake'>
  /** A monitor's task and its monitor change together. */
  monitors: {
    /**
     * Has to store the task's new status itself: for a monitor, `control` makes no swap on a
     * resume and just reads the task again afterwards.
     */
    resume(owner: string, task: Task): Promise<unknown>
    /**
     * Gets the task as a pause, a cancel or a retry has already stored it. A resume goes through
     * `resume` instead.
     */
    follow(owner: string, task: Task): Promise<unknown>
  }
  /** Ends what a cancelled task has left going. */
  cleanUp(owner: string, task: Task): Promise<void>
  /** Follows each "task.updated". */
  onUpdated(): void
}

/**
 * What the creator's side adds to the input. `create` takes off `key` and `#build` takes off
 * `awaitsMonitor`, which lives on as `state.initializingMonitor`. The other members are spread
 * onto the record as they are, so a new member here ends up in storage too.
 */
interface TaskOrigin
  extends Pick<
    Task,
    'agentId' | 'originThreadId' | 'routineId' | 'routinePrompt' | 'runsOnce' | 'until' | 'asksBeforeSending'
  > {
  /** The same key always means the same task, whatever has become of it. */
  key?: string
  /** Set for a monitor's task, which must not run before its monitor exists. */
  awaitsMonitor?: boolean
}

export const CONTROLS = ['pause', 'resume', 'cancel', 'retry'] as const
type Control = (typeof CONTROLS)[number]

/**
 * Part of each patch that stops a task or lets it go on from a failure or a card, so that the
 * message of an earlier failure doesn't stay beside the new status.
 */
const NO_ERROR = { error: null, errorCategory: null } as const
/**
 * Counted before the new task is added: with 99 open tasks one more is accepted, with 100 it is
 * refused.
 */
const MAX_OPEN_TASKS = 100
const MAX_DERIVED_TITLE = 90
const DECLINED = '要你确认的那个操作，你当时拒绝了，所以没有做。还想做，就新建一个任务。'
const texts = zhCN.tasks

export class Tasks {
  readonly #options: TasksOptions

  constructor(options: TasksOptions) {
    this.#options = options
  }

  /** Holds the agent meanwhile, so don't call it inside `Agents.holding`. */
  create(owner: string, input: CreateTask, { key, ...origin }: TaskOrigin): Promise<Task> {
    const { store, agents } = this.#options
    // The hash of a key gives a repeated request the same id, so it meets the record of the first.
    // Without a key each call makes a task of its own.
    const id = key ? taskIdOf(key) : randomUUID()
    return agents.holding(owner, agentOf(origin), async () => {
      // Looked up before `#build`, which may refuse: a repeated request gets its task back even if
      // the owner has too many open ones by now, or the goal is gone.
      const known = key && (await store.get(owner, TASKS, id))
      if (known) return known

      const task = await this.#build(owner, id, input, origin)
      await ensureIdentity(store, owner)
      // Another call with the same key may have stored its task since the lookup. Then nothing is
      // inserted, and the caller gets that other task, which isn't announced a second time.
      const created = await store.insertIfAbsent(owner, TASKS, task)
      return created ? this.#changed(owner, created) : this.get(owner, id)
    })
  }

  async get(owner: string, id: string): Promise<Task> {
    const task = await this.#options.store.get(owner, TASKS, id)
    if (!task) throw new AppError(texts.notFound, 404, 'TASK')
    return task
  }

  /** The open tasks: an owner has only so many, however many have finished. */
  async open(owner: string): Promise<Task[]> {
    const { rows } = await this.#options.store.query<{ data: Task }>(
      `select data from records where owner = $1 and kind = $2 and data->>'status' = any($3::text[])`,
      [owner, TASKS, OPEN_STATUSES],
    )
    return rows.map(({ data }) => data)
  }

  /** The status changes first: when a step after that fails, so does the call, but the task stays changed. */
  async control(owner: string, id: string, control: Control): Promise<Task> {
    const { actions, worker, monitors, cleanUp } = this.#options
    const task = await this.get(owner, id)
    const goesOn = control === 'resume' || control === 'retry'
    // Read before anything is refused or changed, because a retry may be forbidden by what became
    // of the action, and `effectOf` chooses the next status by it. A pause or a cancel doesn't
    // depend on it.
    const action = goesOn && task.actionId ? await currentAction(actions, owner, task.actionId) : undefined
    refuseUnlessFitting(task, control, action)
    // Pausing what is paused or finished is no error, but it changes nothing: no swap, no event
    // and no line in the timeline.
    if (control === 'pause' && (isFinished(task) || task.status === 'paused')) return task
    // The monitor and its task have to change together, so this path leaves the swap to
    // `monitors`. The copy read above is stale after that, hence the second `get`.
    if (control === 'resume' && task.kind === 'monitor') {
      await monitors.resume(owner, task)
      return this.#noteControl(owner, await this.get(owner, id))
    }

    // Without its lease the task no longer belongs to the run that had claimed it.
    // `outcomePublished` goes back to false so that maintenance looks at the task again, for
    // instance when a failed one is retried or cancelled.
    const patch = { ...effectOf(control, task, action), ...NO_LEASE, ...NO_ERROR, outcomePublished: false }
    // Status and lease must be as they were read. If the task was queued then and a worker has
    // claimed it since, the swap finds it running, changes nothing, and the user gets a 409
    // instead of a decision made on old facts.
    const controlled = await this.#swap(owner, id, { status: task.status, leaseId: task.leaseId }, patch)
    if (!controlled) throw changedMeanwhile()
    // Comes after the swap, so that a control that was too late leaves the run alone.
    worker.abort(owner, id, control)
    this.#changed(owner, controlled)
    if (task.kind === 'monitor') await monitors.follow(owner, controlled)
    // A cancelled task may be cancelled again, as `refuseUnlessFitting` turns away just the
    // succeeded ones. So a clean-up that has failed can be repeated by the same control.
    if (control === 'cancel') await cleanUp(owner, controlled)
    return this.#noteControl(owner, controlled)
  }

  async answer(owner: string, id: string, answer: string, fields?: Record<string, string | boolean>): Promise<Task> {
    const task = await this.get(owner, id)
    if (task.status !== 'waiting_input') throw new AppError(texts.notWaitingInput, 409, 'TASK')
    // `taskAnswers` also reads the single answer of older tasks. Writing the whole list back and
    // dropping `answer` below moves such a task to the new form, with the old answer first.
    const answers = [...taskAnswers(task.state), { question: task.question || undefined, answer }]
    // The question is cleared and the task queued in one write, so a second answer to the same
    // question no longer finds `waiting_input`. Given `fields` replace earlier ones as a whole,
    // while the rest of the input stays.
    const answered = await this.#swap(
      owner,
      id,
      // With `attempts`, an answer can't be taken for that to a later question.
      { status: 'waiting_input', attempts: task.attempts },
      {
        status: 'queued',
        question: null,
        input: fields && { ...task.input, fields },
        state: { ...task.state, answer: undefined, answers },
      },
    )
    if (!answered) throw changedMeanwhile()
    this.#options.worker.wake()
    return answered
  }

  /**
   * Fails a task whose question nobody answers. They know of the question, so no notice follows. `undefined`: it has gone
   * on meanwhile.
   */
  async giveUp(owner: string, { id, attempts }: Task, reason: string): Promise<Task | undefined> {
    const { store } = this.#options
    // `attempts` comes from the caller's copy and isn't read anew. If that copy says 2 and the
    // user answers, the next claim makes it 3. Should that run ask again, the status matches but
    // the count doesn't, and the new question is left open.
    const asked = { status: 'waiting_input', attempts }
    const patch = { question: null, error: reason, errorCategory: null, outcomePublished: true }
    const failed = await this.#swap(owner, id, asked, { status: 'failed', ...patch })
    if (!failed) return undefined
    this.updated(owner, failed)
    await addRunEvent(store, owner, statusEvent(failed, reason))
    return failed
  }

  /** Lets the task go on that waits for this card, which is connected now. `false`: ask again later. */
  async resumeConnected(card: Pick<ConnectionCard, 'id' | 'owner' | 'agentId' | 'taskId' | 'phase'>): Promise<boolean> {
    const { owner, taskId } = card
    const task = taskId && (await this.#options.store.get(owner, TASKS, taskId))
    // No task, a deleted one or one of another agent: there is nothing to wait for, so `true` ends
    // the asking.
    if (!task || agentOf(task) !== card.agentId) return true
    const { connectionCardId, connectionCardPhase, connectionReady } = task.state
    if (connectionReady && connectionCardId === card.id) return true
    // The run that showed the card hasn't stored its wait yet.
    if (task.status === 'running') return false
    if (!waitsForCard(task, card)) return true

    // The expected state names the card and its phase, so a task that has moved on to another card
    // isn't queued by this one. `connectionReady: false` lets one of two simultaneous calls win.
    const resumed = await this.#swap(
      owner,
      task.id,
      { status: 'waiting_input', state: { connectionCardId, connectionCardPhase, connectionReady: false } },
      { status: 'queued', question: null, ...NO_ERROR, ...NO_LEASE, state: { ...task.state, connectionReady: true } },
    )
    if (resumed) this.#changed(owner, resumed)
    // A lost swap means that the task changed after it was read. The caller asks again, and the
    // next call judges by the fresh record.
    return resumed !== undefined
  }

  /** Tells the owner's pages, and whoever else follows tasks. */
  updated(owner: string, task: Task): void {
    const { id, status, title } = task
    this.#options.events.publish(owner, 'task.updated', { id, status, title, agentId: agentOf(task), patch: task })
    this.#options.onUpdated()
  }

  async #build(owner: string, id: string, input: CreateTask, origin: Omit<TaskOrigin, 'key'>): Promise<Task> {
    const { store, workspace } = this.#options
    // The default agent is written out here, so a new record names its agent even when the origin
    // didn't. `agentOf` covers records that have none.
    const { awaitsMonitor, agentId = DEFAULT_AGENT, ...from } = origin
    // The goal is checked first, so a wrong goal is reported even to an owner who has too many
    // open tasks.
    const goal = await this.#goalOf(owner, input)
    if ((await this.open(owner)).length >= MAX_OPEN_TASKS) throw new AppError(texts.tooMany, 409, 'TASK')
    const connection = await workspace.connection(owner)
    const now = new Date().toISOString()
    // `input` is spread early so that the members below it win, such as a derived title. The task
    // starts paused while its monitor is missing or when its goal is paused, and `#changed` then
    // wakes no worker. A task of kind `plan` shows the steps of an agent's.
    return {
      id,
      ...input,
      // Cleaned before the cut: half a credential isn't recognised.
      title: input.title ?? head(store.cleanRecord(owner, input.prompt), MAX_DERIVED_TITLE),
      status: awaitsMonitor || goal?.status === 'paused' ? 'paused' : 'queued',
      plan: pendingPlan(texts.plan[input.kind === 'plan' ? 'agent' : input.kind]),
      evidence: [],
      state: { connectionId: connection?.id ?? null, initializingMonitor: awaitsMonitor },
      createdAt: now,
      updatedAt: now,
      attempts: 0,
      ...NO_LEASE,
      artifactIds: [],
      agentId,
      ...from,
    }
  }

  async #goalOf(owner: string, { goalId, milestoneId }: CreateTask): Promise<Goal | undefined> {
    if (milestoneId && !goalId) throw new AppError(texts.milestoneNeedsGoal, 422)
    if (!goalId) return undefined
    const goal = await this.#options.store.get(owner, GOALS, goalId)
    if (!goal) throw new AppError(texts.goalNotFound, 404)
    // A milestone must belong to the goal given with it: the id of another goal's milestone counts
    // as not found.
    if (milestoneId && !goal.milestones.some(({ id }) => id === milestoneId)) {
      throw new AppError(texts.milestoneNotFound, 404)
    }
    return goal
  }

  async #noteControl(owner: string, task: Task): Promise<Task> {
    await addRunEvent(this.#options.store, owner, statusEvent(task, texts.changedByYou))
    return task
  }

  /**
   * Waiting for an approval also wakes the worker, because the action may have been settled
   * already, and then the task is due at once. For the other statuses there is nothing to begin.
   */
  #changed(owner: string, task: Task): Task {
    this.updated(owner, task)
    if (task.status === 'queued' || task.status === 'waiting_approval') this.#options.worker.wake()
    return task
  }

  /**
   * Gives the record as it is after the patch, or `undefined` when the task no longer matches
   * `expected`. Each caller has to handle that case, as nothing has been written then. Changes to
   * a stored task go through here, which keeps `updatedAt` in step.
   */
  #swap(owner: string, id: string, expected: { [Key in keyof Task]?: unknown }, patch: Partial<Task>) {
    const updatedAt = new Date().toISOString()
    return this.#options.store.compareAndSwap(owner, TASKS, id, expected, { ...patch, updatedAt })
  }
}

function statusEvent({ id: taskId, status }: Task, detail: string): Omit<RunEvent, 'id'> {
  return { taskId, date: new Date().toISOString(), kind: 'status', title: texts.status(status), detail }
}

/**
 * A pause passes in any status, and `control` itself returns early where it has no effect. A
 * cancel passes for a failed task too.
 */
function refuseUnlessFitting({ status }: Task, control: Control, action: ActionRecord | undefined): void {
  if (control === 'cancel' && status === 'succeeded') throw new AppError(texts.alreadyComplete, 409, 'TASK')
  if (control === 'resume' && status !== 'paused') throw new AppError(texts.onlyPausedResume, 409, 'TASK')
  if (control !== 'retry') return
  if (status !== 'failed') throw new AppError(texts.onlyFailedRetry, 409, 'TASK')
  if (action?.status === 'denied') throw new AppError(DECLINED, 409)
  // Of an action that has neither succeeded nor surely been undone nobody knows whether it took
  // effect, and a retry could do it twice. After a success the task can go on from the result, and
  // without an action there is nothing to repeat.
  if (action && action.status !== 'succeeded' && !surelyUndone(action)) throw new AppError(texts.retryUncertain, 409)
}

function effectOf(control: Control, { actionId }: Task, action: ActionRecord | undefined): Partial<Task> {
  if (control === 'cancel') return { status: 'cancelled', result: texts.stoppedByYou }
  if (control === 'pause') return { status: 'paused', result: texts.pausedByYou }
  // The run proposes it anew.
  if (action && surelyUndone(action)) return { status: 'queued', result: '', actionId: null }
  // Goes back to where it stood: a paused task whose action is still under review waits for it
  // again, one without an action is queued. The empty result removes the note that a pause has
  // left.
  return { status: actionId ? 'waiting_approval' : 'queued', result: '' }
}

function changedMeanwhile(): AppError {
  return new AppError(texts.changed, 409, 'TASK')
}

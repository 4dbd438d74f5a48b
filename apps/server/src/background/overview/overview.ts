/** What the window is shown of background work. It only reads. */
import { CHECK_IN_ROUTINE } from '@assistant/domain/tasks'
import type { Classmates } from '#chat/agents/classmates/index.ts'
import type { Threads } from '#chat/threads/store.ts'
import type { PgliteAgentRunner } from '#chat/turns/runner.ts'
import type { Store } from '#core/db/store.ts'
import { FILES, type Files } from '#core/files/files.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { FINISHED_STATUSES } from '#core/tasks.ts'
import type { Feed } from '../feed/feed.ts'
import { GOALS, type Goal } from '../goals/types.ts'
import { IDEAS, type Idea } from '../ideas/types.ts'
import { MONITORS, type Monitor } from '../monitors/types.ts'
import { NOTIFICATIONS } from '../notifications/notifications.ts'
import { checkInVisible } from '../proactive/check-in.ts'
import { AGENT_RESULTS } from '../tasks/results.ts'
import type { Tasks } from '../tasks/tasks.ts'
import { timelineOf } from '../tasks/timeline.ts'
import { agentOf, TASKS, type Task } from '../tasks/types.ts'
import type { TaskWorker } from '../tasks/worker.ts'
import { readIdentity } from './identity.ts'

interface OverviewOptions {
  store: Store
  files: Pick<Files, 'signed'>
  tasks: Pick<Tasks, 'get' | 'open'>
  worker: Pick<TaskWorker, 'status'>
  feed: Pick<Feed, 'posts' | 'state'>
  threads: Pick<Threads, 'lastMessages'>
  runner: Pick<PgliteAgentRunner, 'replying'>
  /**
   * A function, called anew by each `activity`: the classmates needn't exist yet when the overview
   * is made.
   */
  classmates(): Pick<Classmates, 'running'>
  /** Memories and browser sessions, as pages may see them. */
  memories(owner: string, agentId?: string): Promise<object[]>
  browsers(owner: string, ids: string[]): Promise<object[]>
}

/** The most entries of a list that grows every day, and that nobody reads to its end. */
const MAX_LISTED = 500
/**
 * `Report` works out from the length of this list how many finished tasks it has left untold.
 */
const MAX_DONE = 20

/**
 * Gathers from the store and the running parts what is known of an owner's work. `snapshot` builds
 * on `tasks`, whose order `#checkIn` relies on; `detail` and `activity` stand alone and read
 * afresh at each call.
 */
export class Overview {
  readonly #options: OverviewOptions

  constructor(options: OverviewOptions) {
    this.#options = options
  }

  /** Everything, or everything of one agent. */
  async snapshot(owner: string, agentId?: string) {
    const { store, feed, worker } = this.#options
    // None of these needs another's answer, so they run together, and one that fails fails the
    // snapshot. The feed is read for the owner as a whole, even when an agent is given.
    const [tasks, digest, feedState, goals, monitors, ideas, memories, artifacts, notifications] = await Promise.all([
      this.tasks(owner, agentId),
      feed.posts(owner),
      feed.state(owner),
      this.#list<Goal>(owner, GOALS, agentId),
      this.#list<Monitor>(owner, MONITORS, agentId),
      this.#list<Idea>(owner, IDEAS, agentId),
      this.#options.memories(owner, agentId),
      store.listNewest(owner, AGENT_RESULTS, MAX_LISTED, agentId),
      store.listNewest(owner, NOTIFICATIONS, MAX_LISTED, agentId),
    ])
    // The check-in is looked for only after the tasks are there, since it is one of them. Without
    // an `agentId` it is included, as for the default agent; for another agent it is undefined and
    // so missing from the JSON. `readIdentity` stores a first identity for an owner who has none.
    return {
      checkIn: agentOf({ agentId }) === DEFAULT_AGENT ? await this.#checkIn(owner, tasks) : undefined,
      tasks,
      digest,
      feed: feedState,
      goals,
      monitors,
      ideas,
      memories,
      artifacts,
      notifications,
      identity: await readIdentity(store, owner),
      worker: await worker.status(),
    }
  }

  /** The open tasks, and the latest of the others. Last changed first. */
  async tasks(owner: string, agentId?: string): Promise<Task[]> {
    const { store, tasks } = this.#options
    // The first list is cut at 500 and may lose a task that was paused long ago. The second has
    // the open ones whatever their age.
    const [latest, open] = await Promise.all([store.listNewest(owner, TASKS, MAX_LISTED, agentId), tasks.open(owner)])
    // An open task that changed lately is in both lists and must appear once.
    const listed = new Set(latest.map(({ id }) => id))
    // `open` asks for the whole owner, so the agent's own are picked here, whereas `listNewest` is
    // given the agent.
    const older = open.filter((task) => !listed.has(task.id) && (!agentId || agentOf(task) === agentId))
    // What is added missed the cut, so it belongs behind the latest. With 501 newer finished tasks
    // and one old paused one, the result is 500 entries and then the paused one.
    return [...latest, ...older.sort(lastChangedFirst)]
  }

  async detail(owner: string, taskId: string) {
    const { store, files: library, tasks } = this.#options
    // Read first, because the files and browsers below are found by ids that it holds.
    const task = await tasks.get(owner, taskId)
    // Either id may be missing: an empty array in `flatMap` adds nothing, so this gives none, one
    // or two ids.
    const browserIds = [task.state.browserId, task.state.sessionId].flatMap((id) => id || [])
    // A command belongs to the task through the artifact that names the run as its source, so a
    // run without such an artifact isn't listed. The join compares owners too. Commands come in
    // the order in which they started.
    const [files, browsers, events, artifacts, { rows: commands }] = await Promise.all([
      store.listByIds(owner, FILES, task.artifactIds),
      this.#options.browsers(owner, browserIds),
      timelineOf(store, owner, taskId, MAX_LISTED),
      store.listByTaskId(owner, AGENT_RESULTS, taskId),
      store.query<{ id: string; status: string }>(
        `select run.id, run.status from command_runs run
         join artifacts artifact on artifact.owner = run.owner and artifact.source = run.id
         where artifact.owner = $1 and artifact.kind = 'command' and artifact.task_id = $2 order by run.started_at`,
        [owner, taskId],
      ),
    ])
    return { task, files: files.map((file) => library.signed(owner, file)), browsers, events, artifacts, commands }
  }

  /** What an agent is busy with, is waiting for, and has lately finished. Each list has the latest change first. */
  async activity(owner: string, agentId: string) {
    const { store, tasks, threads, runner, classmates } = this.#options
    // Finished tasks pile up, so the database picks the twenty latest of this agent. The open ones
    // are read for the owner and sorted out below.
    const [open, finished, lastMessages] = await Promise.all([
      tasks.open(owner),
      // Ordered as in the index `tasks_recent`, brackets included.
      store.query<{ data: Task }>(
        `select data from records
         where owner = $1 and kind = 'tasks' and agent_id = $2 and data->>'status' = any($3::text[])
         order by (data->>'updatedAt') collate "C" desc limit $4`,
        [owner, agentId, FINISHED_STATUSES, MAX_DONE],
      ),
      threads.lastMessages(owner),
    ])
    // `filter` makes a new array, so sorting leaves the one from `open` as it was.
    const itsOwn = open.filter((task) => agentOf(task) === agentId).sort(lastChangedFirst)
    // Whatever else is open counts as waiting: paused and scheduled tasks as well as those with a
    // question to the user.
    const isRunning = ({ status }: Task) => status === 'queued' || status === 'running'
    return {
      running: itsOwn.filter(isRunning),
      waiting: itsOwn.filter((task) => !isRunning(task)),
      done: finished.rows.map(({ data }) => data),
      lastMessage: lastMessages.get(agentId) ?? null,
      replying: runner.replying(owner, agentId),
      classmates: classmates().running(owner, agentId),
    }
  }

  /** What today's check-in has said, while it may be shown. */
  async #checkIn(owner: string, newestFirst: readonly Task[]): Promise<string | undefined> {
    // Takes the first match, so the list must have the latest change first. A check-in that is
    // still running or has failed is passed over for an earlier one, and whether that may still be
    // shown is decided by when it was created.
    const task = newestFirst.find(({ routineId, status }) => routineId === CHECK_IN_ROUTINE && status === 'succeeded')
    // Without a result, or with an empty one, the store isn't asked.
    const visible = task?.result && (await checkInVisible(this.#options.store, owner, task.createdAt, new Date()))
    return visible ? task.result : undefined
  }

  /**
   * Has no cap, unlike the lists read with `listNewest`. The caller names `T`, and nothing here
   * checks the records against it.
   */
  #list<T>(owner: string, kind: string, agentId: string | undefined): Promise<T[]> {
    const { store } = this.#options
    return agentId ? store.listByAgent(owner, kind, agentId) : store.list(owner, kind)
  }
}

/**
 * Negative when `a` changed later, which puts it in front.
 */
function lastChangedFirst(a: Task, b: Task): number {
  return Date.parse(b.updatedAt) - Date.parse(a.updatedAt)
}

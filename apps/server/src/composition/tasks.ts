/** Work that runs by itself: tasks, what starts them, who runs each kind, and what follows from them. */

import { agentFor } from '#background/agent-selector.ts'
import { coverImage } from '#background/feed/cover.ts'
import { Feed } from '#background/feed/feed.ts'
import { planGoal } from '#background/feed/suggestions.ts'
import { Goals } from '#background/goals/goals.ts'
import { Ideas } from '#background/ideas/ideas.ts'
import { toAgentMemory } from '#background/memory/types.ts'
import { monitorRunner } from '#background/monitors/check.ts'
import { Monitors } from '#background/monitors/monitors.ts'
import { monitorIdOf, SAMPLE_PAGE } from '#background/monitors/types.ts'
import { Notifications } from '#background/notifications/notifications.ts'
import { learner } from '#background/outcomes/lessons.ts'
import { Outcomes } from '#background/outcomes/outcomes.ts'
import { Overview } from '#background/overview/overview.ts'
import { Report, taskForModel } from '#background/overview/report.ts'
import { executeCheckIn } from '#background/proactive/check-in.ts'
import { RoutineRuns } from '#background/routines/runs.ts'
import { documentRunner } from '#background/runners/document.ts'
import { executor, type Runners } from '#background/runners/execute.ts'
import { financeRunner, spendingOf } from '#background/runners/finance.ts'
import { taskAgent } from '#background/task-agent/agent.ts'
import { TaskActions } from '#background/tasks/actions.ts'
import { cleanUpAfter } from '#background/tasks/clean-up.ts'
import { replaceResult } from '#background/tasks/results.ts'
import { finish } from '#background/tasks/run.ts'
import { Tasks } from '#background/tasks/tasks.ts'
import { TaskWorker } from '#background/tasks/worker.ts'
import { mainThread } from '#chat/agents/main-thread.ts'
import type { BackgroundWork } from '#chat/engine/conversation/tools/background.ts'
import { complete } from '#chat/engine/model-loop/index.ts'
import { connectionCardDelivery } from '#chat/triggers/connection-turns.ts'
import { BROWSER_SESSIONS } from '#computer/browser-worker/service.ts'
import { modelSearch } from '#computer/search/model-search.ts'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { AroundTasks } from './background.ts'
import type { Chat } from './chat.ts'
import type { Computer } from './computer.ts'
import type { Connected } from './connections.ts'
import type { Core } from './core.ts'
import type { Later } from './system.ts'

export interface TaskServices {
  notifications: Notifications
  worker: TaskWorker
  tasks: Tasks
  monitors: Monitors
  goals: Goals
  ideas: Ideas
  feed: Feed
  routineRuns: RoutineRuns
  outcomes: Outcomes
  overview: Overview
  report: Report
}

/**
 * The classmates and the tool families are not among these, since the conversation is built after
 * the tasks. They are reached through `later`.
 */
type BeforeTasks = Core & Chat & Computer & Connected & AroundTasks

/**
 * The services refer to each other in a circle: the worker reports to the tasks and the outcomes,
 * the tasks use the monitors, and the monitors take the tasks. References to a `const` further
 * down stand inside callbacks, so the name is read when the callback runs. A constructor that
 * called one of them at once would hit a `const` that isn't set yet and throw.
 */
export function buildTasks(built: BeforeTasks, later: Later): TaskServices {
  const { store, agents, actions, threads, memories, browser, lessons } = built
  const notifications = new Notifications(built)
  // Routine runs and connection cards both get the main thread from here, so that neither looks it
  // up except through `agents.holding`.
  const mainThreadOf = (owner: string, agentId: string) =>
    agents.holding(owner, agentId, () => mainThread({ store, threads }, owner, agentId))

  // A `databaseUrl` in the config is what tells the worker that its database is shared; without
  // one `sharesDatabase` is false.
  const worker = new TaskWorker({
    store,
    actions,
    sharesDatabase: built.config.databaseUrl !== undefined,
    execute: executor(actions, runners(built, notifications, later)),
    // The task's update comes first, and then its outcome is published and awaited.
    async settled(owner, task) {
      tasks.updated(owner, task)
      await outcomes.publish(owner, task.id)
    },
  })
  // The two monitor functions only pass calls on, because `monitors` is made from `tasks` and
  // doesn't exist yet. The type is written out, since the worker above mentions `tasks` while
  // `tasks` is built from the worker.
  const tasks: Tasks = new Tasks({
    ...built,
    worker,
    monitors: {
      resume: (owner, task) => monitors.control(owner, monitorIdOf(task), 'resume'),
      follow: (owner, task) => monitors.follow(owner, task),
    },
    cleanUp: (owner, task) => cleanUpAfter(built, owner, task),
    // A card may have been connected while its task was still running.
    onUpdated: () => built.connectionResumes.kick(),
  })
  const monitors = new Monitors({ ...built, tasks, worker, notifications })
  const goals = new Goals({
    store,
    agents,
    tasks,
    plan: (owner, goal) => planGoal({ ...built, complete }, owner, goal),
  })
  const ideas = new Ideas({ ...built, tasks, goals, notifications })
  const feed = new Feed({
    ...built,
    complete,
    search: (input, model) => modelSearch(input, model, { gatewayOrigin: built.config.vorlixOrigin }),
    coverImage,
    context: (owner) => ideas.context(owner),
    // The two checks of the config come first, and the one that may have to read the owner's model
    // settings last. With a `workerUrl` the answer is true and `canSearch` isn't called.
    canLookUp: async (owner) => {
      return Boolean(built.config.workerUrl) || hasOwnBrowser(built) || (await canSearch(built, owner))
    },
  })
  const routineRuns = new RoutineRuns({ ...built, tasks, notifications, mainThread: mainThreadOf })

  // `learnFrom` gets a learner only if there are `lessons`; otherwise their empty value is passed
  // on.
  const outcomes: Outcomes = new Outcomes({
    ...built,
    notifications,
    goals,
    monitors,
    routineRuns,
    // Asked for at each call, since the classmates come into being after the tasks.
    classmates: () => later().classmates,
    deliverCard: connectionCardDelivery({
      ...built,
      bus: built.events,
      connections: built.connections.cards,
      mainThread: mainThreadOf,
    }),
    deliverScreenshot: (owner, task) => built.completionDelivery.deliver(owner, task),
    learnFrom: lessons && learner(built, lessons),
  })
  const overview = new Overview({
    ...built,
    tasks,
    worker,
    feed,
    classmates: () => later().classmates,
    memories: async (owner, agentId) => (await memories.list(owner, { agentId })).map(toAgentMemory),
    // The sessions are fetched by their ids in one call, and each then passes through the browser
    // service before the overview gets it.
    browsers: async (owner, ids) =>
      (await store.listByIds(owner, BROWSER_SESSIONS, ids)).map((session) => browser.decorate(owner, session)),
  })

  const report = new Report({ store, agents, overview })

  return { notifications, worker, tasks, monitors, goals, ideas, feed, routineRuns, outcomes, overview, report }
}

function runners(built: BeforeTasks, notifications: Notifications, later: Later): Runners {
  const taskActions = new TaskActions(built)
  // The task agent is made now, but its families belong to the conversation, so it gets a function
  // to fetch them with once the server is built.
  const agent = taskAgent({ ...built, taskActions, families: () => later().families })
  // `agent` and `plan` share one runner, so a change to it affects tasks of both kinds.
  return {
    agent,
    plan: agent,
    document: documentRunner({ ...built, taskActions }),
    finance: financeRunner(built),
    monitor: monitorRunner({ ...built, notifications }),
    // The check-in runs to its end before `finish` is called with its result. If it throws,
    // `finish` isn't reached and the error goes to the caller.
    checkIn: async (owner, task, context) =>
      finish(task, context, await executeCheckIn({ ...built, complete }, owner, task, context)),
  }
}

/**
 * Either source is enough: search that is enabled for the server, or a model for the role `search`
 * in the owner's settings. The settings are read only when the first is off.
 */
export async function canSearch({ config, models }: Pick<Core & Chat, 'config' | 'models'>, owner: string) {
  return config.webSearchEnabled || Boolean((await models.settings(owner)).roles.search)
}

/** On their remote desktop agents open pages without any help. */
export function hasOwnBrowser({ config }: Pick<Core, 'config'>): boolean {
  // Both are needed: `e2b-desktop` with the computer disabled gives false, and so does another
  // provider with it enabled.
  return config.computerEnabled && config.computerProvider === 'e2b-desktop'
}

/** What the chat's tools hand over, and look at. */
export function backgroundWork(built: Core & Chat & TaskServices): BackgroundWork {
  const { config, store, agents, tasks, goals, monitors, report } = built
  return {
    async createTask(owner, task, origin) {
      // So that the model mends what is wrong with it, and not the user.
      if (task.kind === 'finance') await spendingOf(task)
      // A finance task that `spendingOf` rejects doesn't get this far, so no task is created for
      // it.
      const created = await tasks.create(owner, task, origin)
      // The list is read after the creation, so the new task can be in it and is left out by its
      // id. Of the others, those from the same thread count.
      const others = (await tasks.open(owner)).filter(
        ({ id, originThreadId }) => id !== created.id && originThreadId === origin.originThreadId,
      )
      // If the thread already has the open tasks A and B, the model gets the new task with
      // `stillOpen: ['A', 'B']`. If there are none, the key is absent, since spreading `false`
      // adds nothing.
      return {
        ...taskForModel(created),
        ...(others.length > 0 && { stillOpen: others.map(({ title }) => title) }),
      }
    },
    createGoal: (owner, goal, origin) => goals.createByAgent(owner, goal, origin),
    async createMonitor(owner, monitor, origin) {
      // The sample page passes without a browser worker. Any other address needs both the worker's
      // URL and its token, so with the URL alone the request ends in a 503.
      const readable = monitor.url === SAMPLE_PAGE.url || (config.workerUrl && config.workerToken)
      // The agent would promise to watch, and each check would fail.
      if (!readable) throw new AppError(zhCN.computerErrors.browserUnconfigured, 503)
      return monitors.create(owner, monitor, origin)
    },
    artifact: (owner, artifact, origin) => replaceResult(store, owner, artifact, origin),
    agentFor: (owner, agentId) => agentFor(agents, owner, agentId),
    status: (owner, agentId) => report.status(owner, agentId),
    activity: (owner, agentId) => report.activity(owner, agentId),
  }
}

/*
 * Builds the services that work without a user message: memories, routines, tasks, notifications,
 * and the two timers that drive them. `buildBackground` first makes the parts that tasks depend
 * on, then the tasks from these, and last the timers, whose steps call into both. Parts that are
 * built afterwards are reached through `later`, which has to be called at the time of use and not
 * while building.
 */
import { Maintenance } from '#background/maintenance/maintenance.ts'
import { daysBefore, pruneHistory } from '#background/maintenance/retention.ts'
import { MemoryConsolidator } from '#background/memory/consolidation/consolidator.ts'
import { TurnMemories } from '#background/memory/extraction.ts'
import { MemoryFormer } from '#background/memory/forming.ts'
import { TaskLessons } from '#background/memory/lessons.ts'
import { Memories } from '#background/memory/store.ts'
import { consolidationContext } from '#background/outcomes/lessons.ts'
import { allIdentities } from '#background/overview/identity.ts'
import { type HostNotify, Notifier } from '#background/proactive/notifier.ts'
import { Proactive } from '#background/proactive/queue.ts'
import { Routines } from '#background/routines/store.ts'
import { complete } from '#chat/engine/model-loop/index.ts'
import { FoldingHistory } from '#chat/history/compress.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { followTimeZone } from '#core/util/time.ts'
import type { Chat } from './chat.ts'
import type { Computer } from './computer.ts'
import type { Connected } from './connections.ts'
import type { Core } from './core.ts'
import type { Later } from './system.ts'
import { buildTasks, type TaskServices } from './tasks.ts'

/** What the assistant does unwatched, what it keeps of it, and how the user hears of it. */
export interface Background extends AroundTasks, TaskServices {
  /**
   * Runs the long list of steps in `maintenanceOf`, at the default interval.
   */
  maintenance: Maintenance
  /** Looks much more often than the other: nobody wants a reminder a minute late. */
  routineTimer: Maintenance
}

/**
 * The parts that exist before the tasks do. `buildTasks` receives them, so nothing in here may
 * need a task service while it is being built.
 */
export interface AroundTasks extends Remembering, Reporting {
  routines: Routines
}

interface Remembering {
  memories: Memories
  memoryFormer: MemoryFormer
  history: FoldingHistory
  /** These three are absent when the configuration has switched off learning by itself. */
  memoryExtractor?: TurnMemories
  lessons?: TaskLessons
  consolidator?: MemoryConsolidator
}

interface Reporting {
  notifier: Notifier
  proactive: Proactive
}

const KEEP_FORGOTTEN_DAYS = 30

export function buildBackground(
  built: Core & Chat & Computer & Connected,
  host: { notify?: HostNotify },
  later: Later,
): Background {
  // Spread into one object because `buildTasks` takes these parts side by side with those of the
  // other wings.
  const around = { routines: new Routines(built), ...remembering(built), ...reporting(built, host.notify, later) }
  const background = { ...around, ...buildTasks({ ...built, ...around }, later) }
  // Looks for due routines every 5 seconds. It has a timer of its own, so the long steps of the
  // other one don't hold it up.
  const routineTimer = new Maintenance({ routines: () => background.routineRuns.fireDue() }, { everySeconds: 5 })
  return { ...background, routineTimer, maintenance: maintenanceOf({ ...built, ...background }) }
}

function maintenanceOf(built: Core & Chat & AroundTasks & TaskServices): Maintenance {
  const { store, runner, worker, outcomes, monitors, routineRuns, memories, ideas, feed, consolidator } = built
  // The keys name the steps. Those that are handed a signal pass it on, so that their work can be
  // stopped midway.
  return new Maintenance({
    'time zone': async () => followTimeZone(),
    'refused runs': () => runner.storeRefused(),
    network: (signal) => worker.networkIsBack(signal),
    outcomes: (signal) => outcomes.publishPending(signal),
    monitors: () => monitors.activateAll(),
    'schedules of routines': () => routineRuns.keepSchedules(),
    'webhook routines': () => routineRuns.wakeWaitingWebhooks(),
    'mail for routines': (signal) => routineRuns.fireOnMail(signal),
    retention: () => pruneHistory(store),
    'forgotten memories': () => memories.purgeForgotten(daysBefore(new Date(), KEEP_FORGOTTEN_DAYS)),
    'accepted ideas': () => ideas.recoverAccepted(),
    // One owner after the other. A refresh that fails ends the loop, and the remaining owners wait
    // for a later run.
    async ideas() {
      for (const { owner, value } of await allIdentities(store)) await ideas.refreshIfDue(owner, value)
    },
    async feed() {
      for (const { owner } of await allIdentities(store)) await feed.startDue(owner)
    },
    // The step is over as soon as the work has begun, so nobody else would see a rejection: it has
    // to be caught here. Without a consolidator the whole chain is skipped, the `catch` included.
    async 'memory consolidation'() {
      // Not awaited: it asks a model for each agent, and the other steps fall due meanwhile.
      consolidator
        ?.nightly(consolidationContext(built))
        .catch((error) => backgroundFailure('memory consolidation', error))
    },
  })
}

/**
 * Builds the store of memories first, then the former that writes through it, then whatever asks a
 * model. With `memoryExtraction` off the spread adds nothing, so the three learning services are
 * missing as keys and callers must allow for that.
 */
function remembering({ config, store, events, usage, agents, models, threads }: Core & Chat): Remembering {
  const memories = new Memories({ store })
  const former = new MemoryFormer({ store, memories, agents })
  // What each service that asks a model needs: the models, the function that calls them, and the
  // count of usage.
  const asking = { models, complete, usage }
  return {
    memories,
    memoryFormer: former,
    history: new FoldingHistory({ ...asking, threads, memory: former }),
    ...(config.memoryExtraction && {
      memoryExtractor: new TurnMemories({ ...asking, memories, former, threads, events }),
      lessons: new TaskLessons({ ...asking, memories, former }),
      consolidator: new MemoryConsolidator({ ...asking, store, agents }),
    }),
  }
}

function reporting(
  { store, events, threads, runner, completionDelivery }: Core & Chat & Computer,
  notify: HostNotify | undefined,
  later: Later,
): Reporting {
  // `notify` may be undefined, when the host has no way to show a notification.
  const notifier = new Notifier(notify)
  // What a result turn had sent when it was cut off is told once that has been resumed.
  const untold = runner.unfinishedTurns().flatMap(({ sent = [] }) => sent.map(({ messageId }) => messageId))
  // Not awaited, so building goes on while the baseline is read. If an unfinished turn had sent
  // `m1` and `m1` is the last message of its thread, it is left out of the baseline and can still
  // be announced. If the ids can't be read, that is logged and the server starts all the same.
  threads.lastMessageIds().then(
    (lastMessages) => notifier.seedBaseline(lastMessages.filter(({ messageId }) => !untold.includes(messageId))),
    (error) => backgroundFailure('notification baseline', error),
  )
  // The run's id stands in for a message id, since what the run said hasn't been stored. The other
  // fields of the event go into the notification as they are.
  runner.onFullDisk(({ runId: messageId, ...where }) => {
    const body = '磁盘满了，对话还没存下来。先腾出空间，再退出墨萤。'
    notifier.notifyAhead({ title: '墨萤', body, ...where, messageId })
  })
  const proactive = new Proactive({
    store,
    threads,
    runner,
    completionDelivery,
    notifier,
    events,
    // Looked up at each call: what `later()` returns isn't complete while this is being built.
    wake: (request, onStarted) => later().wakeWithResults(request, onStarted),
  })
  return { notifier, proactive }
}

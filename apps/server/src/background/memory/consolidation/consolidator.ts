/**
 * Once a day each agent tidies its own memory: it holds its lessons against the tasks they came from, adds what recent
 * tasks show to be missing, and merges its episodes. Every run is recorded, and can be undone.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { agentScope } from '#chat/agents/profile.ts'
import type { Agents } from '#chat/agents/registry.ts'
import type { Store } from '#core/db/store.ts'
import { unlessNotFound } from '#core/errors.ts'
import { log } from '#core/log/index.ts'
import { SingleFlight } from '#core/util/single-flight.ts'
import { messageOf } from '#core/util/text.ts'
import { localDay } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type AskServices, ask } from '../ask.ts'
import { briefLesson } from '../lessons.ts'
import { NEWEST_FIRST, selectMemories } from '../rows.ts'
import type { LessonInput } from '../task-record.ts'
import { type StoredMemory, scopesOf } from '../types.ts'
import { type Agenda, agendaOf, fingerprint } from './agenda.ts'
import {
  applyConsolidation,
  CONSOLIDATIONS,
  type Consolidation,
  ConsolidationConflict,
  type Undone,
  undoConsolidation,
  writeRun,
} from './changes.ts'
import { type Plan, planOf } from './plan.ts'

interface ConsolidatorServices extends AskServices {
  store: Pick<Store, 'query' | 'transaction' | 'cleanRecord' | 'insertIfAbsent' | 'list' | 'listByAgent'>
  agents: Pick<Agents, 'holding'>
  now?(): Date
}

/** Each answers `undefined` for what is gone, or for a task that hasn't ended. */
export interface ConsolidationContext {
  task(owner: string, taskId: string): Promise<LessonInput | undefined>
  agent(owner: string, agentId: string): Promise<Speaker | undefined>
}

interface Speaker {
  name: string
  summaryProfile?: string
}

/**
 * One agent's turn. The tasks keep the order in which they were last learned from, latest first,
 * and are empty for an agent found by its memories alone.
 */
interface Visit {
  owner: string
  agentId: string
  tasks: LessonInput[]
}

const texts = zhCN.memory
/**
 * In the server's local time: at 01:59 nothing is due, at 02:00 the round may begin.
 */
const START_HOUR = 2
/**
 * Eight days, counted back from now and compared with the time a task's lesson record was last
 * updated.
 */
const RECENT_TASKS_MS = 8 * 24 * 60 * 60_000
const TIMEOUT_MS = 120_000

export class MemoryConsolidator {
  readonly #with: ConsolidatorServices
  readonly #now: () => Date
  /**
   * Aborted once and never reset, so an instance that was stopped visits no more agents.
   */
  readonly #stopped = new AbortController()
  readonly #round = new SingleFlight<void>()
  /**
   * Kept in memory and set when a round gets to its end. A restarted server goes round again on
   * the same day, and the stored runs then keep an agent from having a second turn.
   */
  #triedDay?: string

  constructor(services: ConsolidatorServices) {
    this.#with = services
    this.#now = services.now ?? (() => new Date())
  }

  /** May be called at any time: it acts once a day. One agent's failure is logged, and the others still have their turn. */
  async nightly(context: ConsolidationContext): Promise<void> {
    const now = this.#now()
    const due = now.getHours() >= START_HOUR && this.#triedDay !== localDay(now)
    // When nothing is due, the caller gets the round still under way, if there is one, and can
    // wait for it.
    return due ? this.#round.run(() => this.#visitAll(localDay(now), context)) : this.#round.running
  }

  /** The agent whose model is thinking loses its day; the rest have theirs after the next start. Never fails. */
  async stop(): Promise<void> {
    // The abort has to come before the wait, or the stop would last as long as the model takes to
    // answer.
    this.#stopped.abort()
    await this.#round.running?.catch(() => {})
  }

  /** The runs, latest first. */
  async list(owner: string, agentId?: string): Promise<Consolidation[]> {
    const { store } = this.#with
    const runs = agentId
      ? await store.listByAgent(owner, CONSOLIDATIONS, agentId)
      : await store.list(owner, CONSOLIDATIONS)
    return runs.sort((a, b) => Date.parse(b.startedAt) - Date.parse(a.startedAt))
  }

  /** Answers nothing when there is nothing to undo. Fails with 409 while a later run builds on this one. */
  undo(owner: string, id: string): Promise<Undone | undefined> {
    // One transaction, so a conflict or an error halfway leaves both the memories and the run's
    // status as they were.
    return this.#with.store.transaction((query) => undoConsolidation(query, owner, id, this.#now()))
  }

  async #visitAll(day: string, context: ConsolidationContext): Promise<void> {
    // A lookup that fails counts as a task that is gone, so one unreadable task can't end the
    // round for everybody.
    const findTask = (owner: string, taskId: string) => context.task(owner, taskId).catch(() => undefined)
    for (const visit of await this.#visits(findTask)) {
      // Returns without marking the day as tried, unlike a round whose visits merely failed.
      if (this.#stopped.signal.aborted) return
      try {
        await this.#visit(visit, day, { ...context, task: findTask })
      } catch (error) {
        const { owner, agentId } = visit
        log('warn', 'memory consolidation failed', { owner, agentId, error: messageOf(error) })
      }
    }
    this.#triedDay = day
  }

  /** The agents that have unreviewed lessons or episodes, or have lately learned from a task. */
  async #visits(findTask: ConsolidationContext['task']): Promise<Visit[]> {
    const { query } = this.#with.store
    const visits = new Map<string, Visit>()
    const visitOf = (owner: string, agentId: string) => {
      // The pair is written as JSON so that two different pairs can't share a key, as "a" with
      // "bc" and "ab" with "c" would if simply joined.
      const key = JSON.stringify([owner, agentId])
      const visit = visits.get(key) ?? { owner, agentId, tasks: [] }
      visits.set(key, visit)
      return visit
    }

    // The scope of an empty agent id serves as the common prefix. `substr` counts from 1, so with
    // a prefix of 6 characters the agent's id begins at the 7th.
    const scopes = await query<{ owner: string; agentId: string }>(
      `select distinct owner, substr(scope, length($1) + 1) as "agentId" from memories_v2
       where starts_with(scope, $1) and kind in ('lesson', 'episode') and review_state = 'unreviewed'
         and deleted_at is null`,
      [agentScope('')],
    )
    for (const { owner, agentId } of scopes.rows) visitOf(owner, agentId)

    // Grouping looks a task up once even if it has several records. The order matters later, since
    // the agenda keeps just the first few recent tasks.
    const learnedFrom = await query<{ owner: string; taskId: string }>(
      `select owner, data->>'taskId' as "taskId" from records where kind = 'task-lessons' and updated_at > $1
       group by 1, 2 order by max(updated_at) desc`,
      [new Date(this.#now().getTime() - RECENT_TASKS_MS)],
    )
    for (const { owner, taskId } of learnedFrom.rows) {
      if (this.#stopped.signal.aborted) break
      const task = await findTask(owner, taskId)
      // The agent is taken from the task itself, so this can add one that has no unreviewed
      // memories.
      if (task) visitOf(owner, task.agentId).tasks.push(task)
      // The embedded engine answers without ever letting a timer or a request in.
      await nextTurn()
    }
    return [...visits.values()]
  }

  async #visit({ owner, agentId, tasks }: Visit, day: string, context: ConsolidationContext): Promise<void> {
    const { store } = this.#with
    // Newest first is what the agenda relies on: it walks the list backwards to check the oldest
    // lessons first, and cuts the episodes off after the newest.
    const live = await selectMemories(store.query, owner, `scope = $2 ${NEWEST_FIRST}`, [agentScope(agentId)])
    const runs = await this.list(owner, agentId)
    const agenda = await agendaOf({ agentId, live, runs, tasks, findTask: (taskId) => context.task(owner, taskId) })
    const agent = agenda && (await context.agent(owner, agentId))
    // Leaves before the claim, so an agent with nothing to tidy gets no run in its list.
    if (!agenda || !agent) return

    // The day is claimed once, whatever comes of it.
    const startedAt = this.#now().toISOString()
    // The id is made of agent and day, so a second insert on the same day finds the first and is
    // refused, even from another instance.
    const run: Consolidation = { id: `${agentId}:${day}`, agentId, day, status: 'running', startedAt }
    const claim = () => store.insertIfAbsent(owner, CONSOLIDATIONS, run)
    // Both a refused claim and an agent that no longer exists end the visit here, before the model
    // costs anything.
    if (!(await unlessNotFound(this.#with.agents.holding(owner, agentId, claim)))) return
    const end = (outcome: Partial<Consolidation>) => writeRun(store.query, owner, this.#ended(run, outcome))
    try {
      const provenance = texts.consolidatedBy(agent.name, day)
      const reply = await this.#ask(owner, run, agent, agenda, live)
      const plan = planOf(reply, { ...agenda, live, provenance, forgottenKeys: await this.#forgotten(owner, agentId) })
      // A discarded run stores no fingerprints and isn't counted as completed, so its lessons come
      // up again. An unchanged one stores them, which spares the same wording another examination.
      if (!plan) await end({ status: 'discarded' })
      else if (isEmpty(plan)) await end({ status: 'unchanged', checked: examined(agenda.checks) })
      else await this.#apply(owner, run, { ...plan, provenance }, agenda)
    } catch (error) {
      const overtaken = error instanceof ConsolidationConflict
      // If even this can't be written, the run stays "running", and the first error is the one
      // that gets reported.
      await end({ status: overtaken ? 'discarded' : 'failed' }).catch(() => {})
      // A conflict is an expected outcome, and a stop is deliberate, so neither is passed on to be
      // logged as a failure.
      if (!overtaken && !this.#stopped.signal.aborted) throw error
    }
  }

  #ask(owner: string, run: Consolidation, agent: Speaker, agenda: Agenda, live: StoredMemory[]) {
    const { checks, episodes, records } = agenda
    // `checks` holds the lessons to be judged, while `lessons` holds all live ones of the scope,
    // reviewed or not. The records are spread out of their `Map`, which would turn into an empty
    // object as JSON.
    const lists = {
      checks: checks.map(({ id, content, lesson }) => ({ id, content, taskId: lesson?.taskId })),
      lessons: live.filter(({ kind }) => kind === 'lesson').map(briefLesson),
      tasks: [...records].map(([taskId, record]) => ({ taskId, record })),
      episodes: episodes.map(({ id, content }) => ({ id, content })),
    }
    return ask(this.#with, {
      system: texts.consolidate.system(agent.name),
      prompt: texts.consolidate.prompt(lists, zhCN.chat.now(this.#now())),
      timeoutMs: TIMEOUT_MS,
      signal: this.#stopped.signal,
      summaryProfile: agent.summaryProfile,
      run: { owner, runId: `${run.id}:consolidate`, agentId: run.agentId },
      usagePhase: 'memory consolidation usage',
    })
  }

  #apply(owner: string, run: Consolidation, plan: Plan & { provenance: string }, { checks }: Agenda): Promise<void> {
    const { store, agents } = this.#with
    const idsOf = (memories: readonly { id: string }[]) => memories.map(({ id }) => id)
    // The agent is held again, because the claim's hold ended before the model was asked. The
    // memories and the "done" status commit together, so an undo can trust the ids in the run.
    return agents.holding(owner, run.agentId, () =>
      store.transaction(async (query) => {
        const created = await applyConsolidation(query, owner, run, store.cleanRecord(owner, plan))
        // The lessons just written count as examined too. After a rewrite both the old and the new
        // id are listed, and the next night doesn't question the new wording.
        const done = this.#ended(run, {
          status: 'done',
          checked: examined([...checks, ...created.filter(({ kind }) => kind === 'lesson')]),
          created: idsOf(created),
          retired: idsOf(plan.retire),
          verified: idsOf(plan.verify),
        })
        await writeRun(query, owner, done)
      }),
    )
  }

  /**
   * Reads the digests for the scopes of `scopesOf`, not just the agent's own, so that the plan can
   * drop what the user has forgotten there.
   */
  async #forgotten(owner: string, agentId: string): Promise<string[]> {
    const { rows } = await this.#with.store.query<{ digest: string }>(
      'select digest from memories_forgotten where owner = $1 and scope = any($2::text[])',
      [owner, scopesOf(agentId)],
    )
    return rows.map(({ digest }) => digest)
  }

  /**
   * The end time also decides what is recent: the agenda takes the latest one among completed runs
   * and looks at tasks updated after it.
   */
  #ended(run: Consolidation, outcome: Partial<Consolidation>): Consolidation {
    return { ...run, ...outcome, at: this.#now().toISOString() }
  }
}

function isEmpty({ create, verify, retire }: Plan): boolean {
  return create.length + verify.length + retire.length === 0
}

/**
 * Stores the wording as it was read for this run. If the content is edited later, its fingerprint
 * no longer matches and the lesson is due again.
 */
function examined(lessons: readonly StoredMemory[]): Record<string, string> {
  return Object.fromEntries(lessons.map(({ id, content }) => [id, fingerprint(content)]))
}

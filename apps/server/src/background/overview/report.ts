/**
 * What an agent is told of background work. A long answer is cut at its end, and a model pays for it again in each later
 * call: so what lasts and what is open come first, and nothing is in it that the model knows or can't use.
 */
import type { Agents } from '#chat/agents/registry.ts'
import type { Store } from '#core/db/store.ts'
import { FINISHED_STATUSES } from '#core/tasks.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { GOALS } from '../goals/types.ts'
import type { Monitor } from '../monitors/types.ts'
import { noteOnWait } from '../tasks/note-on-wait.ts'
import { AGENT_RESULTS, type AgentResult } from '../tasks/results.ts'
import { isFinished, TASKS, type Task } from '../tasks/types.ts'
import type { Overview } from './overview.ts'

interface ReportOptions {
  store: Pick<Store, 'query' | 'list' | 'listByAgent'>
  agents: Pick<Agents, 'list'>
  overview: Pick<Overview, 'snapshot' | 'activity'>
}

const MAX_LISTED = 20
/** Half of the characters that an answer may have: saved results and tasks must not push each other out. */
const HALF = 20_000
const MAX_BRIEF_LENGTH = 100
const texts = zhCN.chatTools

export class Report {
  readonly #options: ReportOptions

  constructor(options: ReportOptions) {
    this.#options = options
  }

  /** All that an agent has to do, and what it has lately done and made. */
  async status(owner: string, agentId: string) {
    const { overview } = this.#options
    const [snapshot, { running, waiting, done }, finished, results, goalsOfClassmates] = await Promise.all([
      overview.snapshot(owner, agentId),
      overview.activity(owner, agentId),
      this.#countFinished(owner, agentId),
      this.#results(owner, agentId),
      this.#goalsOfClassmates(owner, agentId),
    ])
    // Each turn has the memories that concern it, and there are tools for the others.
    const { goals, monitors, ideas, artifacts, tasks, memories, notifications, ...rest } = snapshot
    const shown = fitting(results.items)
    const watching = new Set(monitors.map(({ taskId }) => taskId))
    const open = [...running, ...waiting].filter(({ id }) => !watching.has(id))
    return {
      goals: goals.map((goal) => (goal.status === 'completed' ? { ...goal, milestones: undefined } : goal)),
      ...(goals.length > 0 && { goalsNote: texts.milestones }),
      ...(goalsOfClassmates.length > 0 && { goalsOfClassmates }),
      monitors: monitors.filter(({ status }) => status !== 'stopped').map(monitorForModel),
      // Some come every day. Those that were decided on are tasks by now, or unwanted.
      ideas: ideas.filter(({ status }) => status === 'new').slice(0, MAX_LISTED),
      older: texts.olderWork(finished - done.length, results.total - shown.length),
      artifacts: shown,
      tasks: [...open.map(taskForModel), ...done.map((task) => inBrief(task))],
      ...rest,
      notifications: notifications
        .slice(0, MAX_LISTED)
        .map(({ title, body, createdAt }) => ({ title, body, createdAt })),
    }
  }

  /** An agent's work in brief: an answer has room for that of all agents. */
  async activity(owner: string, agentId: string) {
    const { store, overview } = this.#options
    const [{ running, waiting, done, ...rest }, goals] = await Promise.all([
      overview.activity(owner, agentId),
      store.listByAgent(owner, GOALS, agentId),
    ])
    const brief = (tasks: Task[]) => tasks.map((task) => inBrief(task, MAX_BRIEF_LENGTH))
    return {
      running: brief(running),
      waiting: brief(waiting),
      done: brief(done),
      goals: goals.map(({ title, status }) => ({ title, status })),
      ...rest,
    }
  }

  /** "Which goals do I have?" asks for all of them, whoever keeps them. */
  async #goalsOfClassmates(owner: string, agentId: string) {
    const { store, agents } = this.#options
    const [goals, everyone] = await Promise.all([store.list(owner, GOALS), agents.list(owner)])
    const nameOf = new Map(everyone.map(({ id, name }) => [id, name]))
    return goals
      .filter((goal) => goal.agentId !== agentId)
      .map(({ agentId: whose, title, status }) => ({ classmate: nameOf.get(whose), title, status }))
  }

  async #countFinished(owner: string, agentId: string): Promise<number> {
    const { rows } = await this.#options.store.query<{ count: number }>(
      `select count(*)::int as count from records
       where owner = $1 and kind = '${TASKS}' and agent_id = $2 and data->>'status' = any($3::text[])`,
      [owner, agentId, FINISHED_STATUSES],
    )
    return rows[0]?.count ?? 0
  }

  /** The newest, and how many there are in all. The last words of a task are none: they are its result. */
  async #results(owner: string, agentId: string): Promise<{ items: AgentResult[]; total: number }> {
    const { rows } = await this.#options.store.query<{ data: AgentResult; total: number }>(
      `select data, count(*) over ()::int as total from records
       where owner = $1 and kind = '${AGENT_RESULTS}' and agent_id = $2
         and not (data->'data' ? 'evidence' and (data->'data') - 'evidence' = '{}')
       order by updated_at desc limit ${MAX_LISTED}`,
      [owner, agentId],
    )
    return { items: rows.map(({ data }) => resultForModel(data)), total: rows[0]?.total ?? 0 }
  }
}

/** Leaves out what is for the machinery, what the sources say, and the statement that the model itself has written. */
export function taskForModel({ leaseId, leaseUntil, plan, input, state, evidence, ...task }: Task) {
  const { csv, ...given } = input
  const { calls, operations, browserReview, ...kept } = state
  const sources = evidence.map(({ title, url }) => ({ title, url }))
  const shown = { plan: isFinished(task) ? undefined : plan, input: given, evidence: sources, state: kept }
  return { ...task, ...shown, ...noteOnWait({ ...task, state }) }
}

/** The page itself can be read again. */
function monitorForModel({ lastHash, lastValue = '', ...monitor }: Monitor) {
  return { ...monitor, lastValue: head(lastValue, MAX_BRIEF_LENGTH) }
}

function resultForModel(result: AgentResult): AgentResult {
  return { ...result, data: { ...result.data, transactions: undefined } }
}

/** What it is about and what came of it, of that only the first `most` characters. */
function inBrief(task: Task, most = Number.POSITIVE_INFINITY) {
  const { title, goalId, status, question, result, error, updatedAt } = task
  return { title, goalId, status, question, ...noteOnWait(task), outcome: head(error || result || '', most), updatedAt }
}

/** As many of the newest as there is room for. */
function fitting<Item>(newest: readonly Item[]): Item[] {
  const shown = [...newest]
  while (JSON.stringify(shown).length > HALF) shown.pop()
  return shown
}

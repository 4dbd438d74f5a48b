/** What there is to tidy in one agent's memory since its last consolidation. */
import { sha256Hex } from '#core/util/hash.ts'
import { type LessonInput, taskRecord } from '../task-record.ts'
import type { StoredMemory } from '../types.ts'
import type { Consolidation } from './changes.ts'
import type { Facts } from './plan.ts'

export type Agenda = Pick<Facts, 'checks' | 'episodes' | 'records'>

interface Stock {
  agentId: string
  /** The agent's own scope, newest first. */
  live: readonly StoredMemory[]
  runs: readonly Consolidation[]
  /** Those that were learned from lately, newest first. */
  tasks: readonly LessonInput[]
  findTask(taskId: string): Promise<LessonInput | undefined>
}

const RECORD_BUDGET = 3000
const MAX_CHECKS = 12
const MAX_RECENT_TASKS = 5
const EPISODES_LEFT_ALONE = 5
const MAX_EPISODES = 30

/** A lesson is examined once for each wording. */
export function fingerprint(content: string): string {
  return sha256Hex(content).slice(0, 16)
}

/** No agenda when a model would have nothing to do. Only what the agent formed, and nobody has reviewed, is touched. */
export async function agendaOf({ agentId, live, runs, tasks, findTask }: Stock): Promise<Agenda | undefined> {
  const completed = runs.filter(({ status }) => status === 'done' || status === 'unchanged' || status === 'undone')
  const since = Math.max(0, ...completed.map(({ at }) => (at ? Date.parse(at) : 0)))
  const recent = tasks.filter(({ updatedAt }) => Date.parse(updatedAt) > since).slice(0, MAX_RECENT_TASKS)
  const records = new Map(recent.map((task) => [task.taskId, taskRecord(task, RECORD_BUDGET)]))
  const own = live.filter(
    (memory) => memory.reviewState === 'unreviewed' && memory.enabled && memory.agentId === agentId,
  )

  const checks: StoredMemory[] = []
  for (const memory of own.toReversed()) {
    if (checks.length === MAX_CHECKS) break
    if (memory.kind !== 'lesson' || !memory.lesson) continue
    const wording = fingerprint(memory.content)
    if (completed.some(({ checked }) => checked?.[memory.id] === wording)) continue
    const { taskId } = memory.lesson
    const task = records.has(taskId) ? undefined : await findTask(taskId)
    if (task) records.set(taskId, taskRecord(task, RECORD_BUDGET))
    if (records.has(taskId)) checks.push(memory)
  }

  const ownEpisodes = own.filter(({ kind }) => kind === 'episode')
  const episodes = ownEpisodes.length > EPISODES_LEFT_ALONE ? ownEpisodes.slice(0, MAX_EPISODES) : []
  const worthMerging = episodes.length > 0 && live.some(({ updatedAt }) => updatedAt.getTime() > since)
  if (checks.length === 0 && recent.length === 0 && !worthMerging) return undefined
  return { checks, episodes, records }
}

/** A behaviour is a habit once the user has shown it on three days within ninety, and not contradicted it since. */
import { sha256Hex } from '#core/util/hash.ts'
import { localDay } from '#core/util/time.ts'
import type { Habit, Memory, Observation, StoredMemory } from './types.ts'

type Evidence = Observation['evidence'][number]

const WINDOW_DAYS = 90
const STABLE_DAYS = 3

export function withHabit(memory: StoredMemory, now: Date): Memory {
  return memory.observation ? { ...memory, habit: observationState(memory.observation, now) } : memory
}

function observationState({ evidence, confirmed }: Observation, now: Date): Habit {
  const [start, today] = [windowStart(now), localDay(now)]
  const daysOf = (wanted: Evidence['polarity']) =>
    evidence.flatMap(({ day, polarity }) => (polarity === wanted && day > start && day <= today ? [day] : [])).sort()
  const contradicted = daysOf('contradict').at(-1) ?? ''
  const dates = [...new Set(daysOf('support'))].filter((day) => day > contradicted)
  if (confirmed) return { dates, status: 'confirmed' }
  if (dates.length >= STABLE_DAYS) return { dates, status: 'stable' }
  return { dates, status: dates.length > 0 ? 'candidate' : 'inactive' }
}

/** Whether an observed behaviour is no habit yet, or none any longer. */
export function isWatched({ habit }: Memory): boolean {
  return habit?.status === 'candidate' || habit?.status === 'inactive'
}

/** A habit that counts, though the user has never said so. */
export function isInferred({ habit }: Memory): boolean {
  return habit?.status === 'stable'
}

/** The observation with one more message counted; none when that changes nothing. A contradiction wins its day. */
export function withEvidence(observation: Observation, shown: Omit<Evidence, 'day'>, now: Date) {
  const { confirmed, seen, evidence } = observation
  const message = sha256Hex(JSON.stringify([shown.origin.threadId, shown.origin.messageId]))
  if (confirmed || seen.includes(message)) return undefined

  const [start, today] = [windowStart(now), localDay(now)]
  const earlier = evidence.find(({ day }) => day === today)
  const overrides = earlier?.polarity === 'support' && shown.polarity === 'contradict'
  const todays = earlier && !overrides ? earlier : { day: today, ...shown }
  const otherDays = evidence.filter(({ day }) => day > start && day !== today)
  return { ...observation, seen: [...seen, message], evidence: [...otherDays, todays] }
}

/** The last day that no longer counts. */
function windowStart(now: Date): string {
  const start = new Date(now)
  start.setDate(start.getDate() - WINDOW_DAYS)
  return localDay(start)
}

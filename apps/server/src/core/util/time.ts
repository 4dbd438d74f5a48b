import { inTimeZone } from '@assistant/domain/date-time'
import type { Environment } from '../env-file.ts'

/** The calendar date of this machine's clock, as "YYYY-MM-DD". Such texts compare as their days do. */
export function localDay(time: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return `${time.getFullYear()}-${twoDigits(time.getMonth() + 1)}-${twoDigits(time.getDate())}`
}

export function localTimeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone
}

const STORED_TIME = /^\d{4}-\d\d-\d\dT[\d:.]+Z$/

/** A copy for a model, which tells the hour as it stands: we store times in UTC. */
export function withLocalTimes<Value extends object>(value: Value): Value {
  return JSON.parse(JSON.stringify(value), (_, member) =>
    typeof member === 'string' && STORED_TIME.test(member) ? inTimeZone(member, localTimeZone()) : member,
  )
}

/** For a computer that travels: Node looks at the system's zone only once, and again when `TZ` is touched. */
export function followTimeZone(): void {
  if (process.env.TZ === undefined) delete process.env.TZ
}

/**
 * Some `TZ` leave Node without a name, and then nothing can be scheduled. Others, such as "GMT+8", mean one zone to
 * `Date` and another to `Intl`.
 */
export function hasLocalTimeZone(): boolean {
  const now = new Date()
  const hourIn = (timeZone: string) =>
    Number(Intl.DateTimeFormat('en', { timeZone, hour: 'numeric', hourCycle: 'h23' }).format(now))
  const name = localTimeZone()
  try {
    return Boolean(name) && [name, process.env.TZ ?? name].every((zone) => hourIn(zone) === now.getHours())
  } catch {
    return false
  }
}

/** "CST-8", as in many container files: the hours to add for UTC. "GMT+8" is mostly meant the other way round. */
const HOURS_TO_UTC = /^(?!GMT|UTC)[A-Z]{3,5}(-?)(\d{1,2})$/

/** Other programs also take a path or hours as `TZ`, and a blank one as the system's zone. */
export function simplifyTimeZone(env: Environment): void {
  const name = env.TZ?.trim().replace(/^:?(?:.*\/zoneinfo\/)?/, '')
  if (name === undefined) return
  if (['', '/etc/localtime', 'localtime'].includes(name)) delete env.TZ
  else env.TZ = name.replace(HOURS_TO_UTC, (_, sign, hours) => `Etc/GMT${sign || '+'}${Number(hours)}`)
}

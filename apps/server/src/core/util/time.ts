import type { Environment } from '../env-file.ts'

/** The calendar date of this machine's clock, as "YYYY-MM-DD". Such texts compare as their days do. */
export function localDay(time: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, '0')
  return `${time.getFullYear()}-${twoDigits(time.getMonth() + 1)}-${twoDigits(time.getDate())}`
}

export function localTimeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone
}

/** Node has no name for the zone of some `TZ`, and without one nothing can be scheduled. */
export function hasLocalTimeZone(): boolean {
  try {
    return Boolean(localTimeZone() && Intl.DateTimeFormat('en', { timeZone: localTimeZone() }))
  } catch {
    return false
  }
}

/** Other programs also take a path as `TZ`, and a blank one as the system's zone. */
export function simplifyTimeZone(env: Environment): void {
  const name = env.TZ?.trim().replace(/^:?(?:.*\/zoneinfo\/)?/, '')
  if (name === undefined) return
  if (['', '/etc/localtime', 'localtime'].includes(name)) delete env.TZ
  else env.TZ = name
}

/** What a calendar and a 24-hour clock in `timeZone` show at an instant. A text that is no time is only cut up. */
export function localDateTime(iso: string, timeZone: string): { date: string; time: string } {
  const instant = Date.parse(iso)
  if (Number.isNaN(instant)) return { date: iso.slice(0, 10), time: iso.slice(11, 16) }

  const parts = new Intl.DateTimeFormat('en-US', {
    timeZone,
    era: 'short',
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  }).formatToParts(instant)
  const { era, year, month, day, hour, minute } = Object.fromEntries(parts.map(({ type, value }) => [type, value]))
  // ISO 8601 has a year 0, which is 1 BC.
  return {
    date: `${isoYear(era === 'BC' ? 1 - Number(year) : Number(year))}-${month}-${day}`,
    time: `${hour}:${minute}`,
  }
}

/** The same instant as clocks in `timeZone` show it, with their offset. Fails for a zone that `Intl` doesn't know. */
export function inTimeZone(dateTime: string, timeZone: string): string {
  const instant = new Date(dateTime)
  const named = new Intl.DateTimeFormat('en', { timeZone, timeZoneName: 'longOffset' }).format(instant)
  const offset = /GMT(.+)/.exec(named)?.[1] ?? '+00:00'
  const clock = new Date(instant.getTime() - Date.parse(`1970-01-01T00:00:00${offset}`))
  return clock.toISOString().slice(0, 19) + offset
}

function isoYear(year: number): string {
  if (year >= 0 && year <= 9999) return String(year).padStart(4, '0')
  return (year < 0 ? '-' : '+') + String(Math.abs(year)).padStart(6, '0')
}

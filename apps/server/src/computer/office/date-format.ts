/** A spreadsheet keeps a date as the days since its epoch, and the time of day as their fraction. */
import { isTime, type Token } from './format-code.ts'

/**
 * The same stored number means dates about four years apart in the two systems, so a caller must
 * take this from the workbook.
 */
export type DateSystem = 1900 | 1904

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/**
 * Milliseconds at serial 0, and the serial of 31 December 9999. The 1900 epoch lies at 30 December
 * 1899 so that serials from 61 on need no correction: 61 days later is 1 March 1900.
 */
const SYSTEMS = {
  1900: { epoch: Date.UTC(1899, 11, 30), lastSerial: 2_958_465 },
  1904: { epoch: Date.UTC(1904, 0, 1), lastSerial: 2_957_003 },
}
const MONTHS = 'January February March April May June July August September October November December'.split(' ')
const CHINESE_WEEKDAYS = '日一二三四五六'
const WEEKDAYS = 'Sunday Monday Tuesday Wednesday Thursday Friday Saturday'.split(' ')

/** `undefined` for a value that is no date: a negative one, or one after the year 9999. */
export function renderDate(value: number, tokens: readonly Token[], system: DateSystem): string | undefined {
  // The longest fraction sets the precision, less its dot: `.0` rounds to steps of 100 ms, and
  // three digits or more to 1 ms.
  const decimals = Math.max(0, ...tokens.map(({ kind, text }) => (kind === 'fraction' ? text.length - 1 : 0)))
  const step = SECOND / 10 ** Math.min(decimals, 3)
  // Rounded before it is split into fields, so that a carry reaches the day: 45000.999999 as
  // `yyyy-mm-dd h:mm` is 0:00 on the next day. Without a time the fraction is dropped instead, and
  // 45000.999 stays on its own day.
  const time = tokens.some(isTime) ? Math.round((value * DAY) / step) * step : Math.floor(value) * DAY
  const serial = Math.floor(time / DAY)
  // Checked on the rounded serial, as rounding can push the last evening of 9999 past the end.
  if (value < 0 || serial > SYSTEMS[system].lastSerial) return undefined

  const { year, month, day, weekday } = calendarDay(serial, system)
  const hour = Math.floor(time / HOUR) % 24
  const twelveHours = tokens.some(({ kind }) => kind === 'ampm')

  function render({ kind, text }: Token): string | undefined {
    const letters = text.length
    const padded = (number: number, width = Math.min(letters, 2)) => String(Math.floor(number)).padStart(width, '0')
    switch (kind) {
      case 'y':
        return letters <= 2 ? padded(year % 100, 2) : String(year)
      case 'm':
        // Three letters give "Mar", four the whole name, and five the initial alone.
        return letters <= 2 ? padded(month) : MONTHS[month - 1]?.slice(0, { 3: 3, 4: Infinity }[letters] ?? 1)
      case 'd':
        return letters <= 2 ? padded(day) : WEEKDAYS[weekday]?.slice(0, letters === 3 ? 3 : Infinity)
      case 'a':
        return (letters === 4 ? '星期' : '') + CHINESE_WEEKDAYS.charAt(weekday)
      case 'h':
        // Both midnight and noon leave 0 here, and show as 12.
        return padded(twelveHours ? hour % 12 || 12 : hour)
      case 'minute':
        return padded((time % HOUR) / MINUTE)
      case 's':
        return padded((time % MINUTE) / SECOND)
      case 'fraction':
        // The dot counts as a letter: 300 ms under `.0` is first ".300", then cut to ".3".
        return `.${padded(time % SECOND, 3)}`.slice(0, letters)
      case 'ampm':
        return text.split('/')[hour < 12 ? 0 : 1]
      // Not reduced by whole days: 1.5 under `[h]` is 36.
      case '[h]':
        return padded(time / HOUR, letters)
      case '[m]':
        return padded(time / MINUTE, letters)
      case '[s]':
        return padded(time / SECOND, letters)
      default:
        return kind === 'text' || kind === 'digits' ? text : ''
    }
  }
  return tokens.map(render).join('')
}

/** The 1900 system begins on a 0 January and has a 29 February 1900, so its first weekdays are a day off too. */
function calendarDay(serial: number, system: DateSystem) {
  const counted = SYSTEMS[system].epoch + serial * DAY
  const weekday = new Date(counted).getUTCDay()
  if (system === 1900 && serial === 0) return { year: 1900, month: 1, day: 0, weekday }
  if (system === 1900 && serial === 60) return { year: 1900, month: 2, day: 29, weekday }
  // Before the extra leap day the epoch is one day short: 59 counts to 27 February, and is moved
  // to the 28th. The weekday was taken before this shift.
  const date = new Date(system === 1900 && serial < 60 ? counted + DAY : counted)
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1, day: date.getUTCDate(), weekday }
}

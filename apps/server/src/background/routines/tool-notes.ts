/** What a result of the routine tools adds to the routine. Each is for one case, so that no other call pays for it. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import { isOftenerThanHourly, latestRun } from './schedule.ts'
import { hasFiredOnce, type Routine } from './types.ts'

type Wait = Pick<Routine, 'until' | 'mailQuery'>

const NEAR_MS = 6 * 60 * 60_000

export const STAYS_OFF = '不会自己恢复。只停几天的，改回 enabled=true，在 prompt 后面写明哪几天不提醒。'
export const UNDER_WAY =
  '有一次运行正在进行，停不了，也不会照这次的改动做，可能已经发出邮件。告诉用户，要停就在工作卡上停。'
export const KNOWN =
  '这个之前已经建好，这次没有新建。用户要的是另外一个（比如又一个倒计时），才把 prompt 换个说法再建一次。'
export const ALSO_RINGING = 'alsoRinging 里的提醒也会响。用户不是两个都要，就只留一个，把要求并进去。'
export const IS_OFF = '它现在关着，不会运行。用户要它运行，就改成 enabled=true。'
export const HAS_ENDED = '它已经跑完、结束了，改了也不会再运行。用户还要的话，重新建一个。'
export const THEIR_OWN = '别的同学的定时任务，只有他们自己能改。'
export const CHECK_IN_ELSEWHERE = '每天主动来问候不在这里，请用户在设置里关掉。'

const NEEDS_POWER = '到点时电脑要开着、没合盖才会提醒。误不得的事（起床、赶车）要告诉用户这一点，请他另设手机闹钟。'
const COSTS_CALLS = '每次运行都要花用户的模型调用：用户没有说过多久一次，就改成每小时一次，并告诉用户。'
const ONLY_WITH_MAIL = `到点时有新的这类邮件才运行，没有就一声不响。没写那些词的收不到：要按意思认的（客人询价、投诉），就改成 in:inbox -category:promotions -category:social，在 prompt 里写明挑哪些；来了别的邮件，用户也会收到一条通知说没有，告诉他。建好之前来的不算：这次还没查过邮箱，就现在用 search_mail 查，来了的直接告诉用户。没来信时也要提醒，就把 mailQuery 改成「${zhCN.routines.nothing}」。电脑要开着，通知也只到这台电脑：用户说了要出门，就告诉他手机上收不到。`
const COUNTS_ANEW =
  '日期里的 / 每个月从头数，31 号和下月 1 号会连着。要一直每隔几天，就改成每天运行，在 prompt 里写明从哪天起每隔几天提醒、其余日子不提醒。'
const EITHER_DAY =
  '日期和星期都写了，符合一个就会运行。要两个都符合（每月第一个星期一），就把日期改成 *，在 prompt 里写明哪一次才提醒、其余不提醒。'
const NOT_LUNAR =
  '它每年在公历的这一天运行。用户说的是农历，明年就不是这天了：改成只跑一次（at），在 prompt 里写上到时候问他要不要定明年的，并告诉用户。'
const ONE_DAY_A_YEAR = /^\S+\s+\S+\s+\d+\s+\d+\s/
/** Every so many days. */
const STEPS_IN_DAYS = /^\S+\s+\S+\s+\S*\//
const DATES_AND_WEEKDAYS = /^\S+\s+\S+\s+(?!\*\s)\S+\s+\S+\s+[^\s*]/

/** Why a routine won't run, whatever has just been changed of it. */
export function whyOff(routine: Routine, isPaused: boolean): string | false {
  if (routine.enabled) return false
  if (hasFiredOnce(routine)) return HAS_ENDED
  return isPaused ? STAYS_OFF : IS_OFF
}

/** What is to be known of a time that has just been set. */
export function timingNotes({ trigger, cron, tz, mailQuery }: Routine): string[] {
  if (trigger === 'webhook') return []
  if (mailQuery) return [ONLY_WITH_MAIL]
  return [
    NEEDS_POWER,
    ...(cron && isOftenerThanHourly(cron, tz) ? [COSTS_CALLS] : []),
    ...(STEPS_IN_DAYS.test(cron) ? [COUNTS_ANEW] : []),
    ...(DATES_AND_WEEKDAYS.test(cron) ? [EITHER_DAY] : []),
    ...(ONE_DAY_A_YEAR.test(cron) ? [NOT_LUNAR] : []),
  ]
}

/** What a new order has left as it was, and may well contradict. */
export function stillWaits(after: Wait, patch: Partial<Record<keyof Wait, string>>): string | undefined {
  const kept = (['until', 'mailQuery'] as const).filter((name) => after[name] && !patch[name])
  if (kept.length === 0) return undefined
  return `${kept.join(' 和 ')} 照旧算数。不合用户现在的意思就改，不要了就写「${zhCN.routines.nothing}」。`
}

/** The routines that look like the same reminder, made once more instead of being changed. */
export function alsoRinging(routine: Routine, all: readonly Routine[]): Routine[] {
  const { id, name, prompt, nextRunAt } = routine
  if (!nextRunAt) return []
  return all.filter(
    (other) =>
      other.id !== id &&
      (other.prompt === prompt || other.name.includes(name) || name.includes(other.name)) &&
      ringsNear(other, nextRunAt),
  )
}

/** A time that is over for today counts too when the routine repeats. */
function ringsNear({ cron, tz, nextRunAt }: Routine, time: Date): boolean {
  if (!nextRunAt) return false
  const nearest = cron ? latestRun(cron, tz, new Date(time.getTime() + NEAR_MS)) : nextRunAt
  return nearest !== undefined && Math.abs(nearest.getTime() - time.getTime()) <= NEAR_MS
}

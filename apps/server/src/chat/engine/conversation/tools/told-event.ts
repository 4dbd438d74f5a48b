import type { Proposal } from '@assistant/domain/proposals'
import { dateAndTime, lunarDay } from '#i18n/zh-CN/chat.ts'

const DAY_MS = 86_400_000

/**
 * What an answer adds to the result of a new event. Models err in weekdays and lunar days, and forget that the end of an
 * all-day event is the day after: they see it only when they read it.
 */
export function toldEvent({ kind, data }: Proposal) {
  if (kind !== 'calendar.create') return {}
  const { allDay, end, attendees } = data
  const [start, zone] = [new Date(data.start), allDay ? 'UTC' : data.timeZone]
  const time = dateAndTime(start, zone)
  return {
    start: `${allDay ? time.split(' ')[0] : time}（${lunarDay(start, zone)}）`,
    ...(allDay && { lastDay: new Date(Date.parse(end) - DAY_MS).toISOString().slice(0, 10) }),
    ...(attendees.length > 0 && { guests: '参加人会收到邀请' }),
  }
}

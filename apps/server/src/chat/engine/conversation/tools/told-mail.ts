import { inTimeZone } from '@assistant/domain/date-time'
import { localTimeZone } from '#core/util/time.ts'
import { withMarkedReplyTo } from './reply-address.ts'

interface Mail {
  from: string
  replyTo?: readonly string[]
  date: string
}

/** A mail as a model reads it. In UTC, what came in the morning would have the date of the day before. */
export function toldMail<T extends Mail>(mail: T): T {
  return withMarkedReplyTo({ ...mail, date: mail.date && inTimeZone(mail.date, localTimeZone()) })
}

import { inTimeZone } from '@assistant/domain/date-time'
import { legibleReference } from '@assistant/domain/mail'
import { localTimeZone } from '#core/util/time.ts'
import { withMarkedReplyTo } from './reply-address.ts'

interface Mail {
  from: string
  replyTo?: readonly string[]
  date: string
  attachments?: readonly string[]
}

/** A mail as a model reads it. In UTC, what came in the morning would have the date of the day before. */
export function toldMail<T extends Mail>(mail: T): T {
  return withMarkedReplyTo({
    ...mail,
    date: mail.date && inTimeZone(mail.date, localTimeZone()),
    ...(mail.attachments && { attachments: legible(mail.attachments) }),
  })
}

/** Of two with one name, only the whole references tell which is meant. */
function legible(attachments: readonly string[]): string[] {
  const names = attachments.map(legibleReference)
  return names.map((name, at) => (names.indexOf(name) === names.lastIndexOf(name) ? name : (attachments[at] ?? name)))
}

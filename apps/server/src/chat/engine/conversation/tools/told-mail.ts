import { inTimeZone } from '@assistant/domain/date-time'
import { legibleReference } from '@assistant/domain/mail'
import { localTimeZone } from '#core/util/time.ts'
import { withMarkedReplyTo } from './reply-address.ts'

interface Mail {
  from: string
  replyTo?: readonly string[]
  date: string
  attachments?: readonly string[]
  attachmentNames?: readonly string[]
}

/** One in the library goes into a mail by its `fileId`; any other is imported first, under its reference. */
type ToldAttachment = string | { fileId: string; name: string }

type ToldMail<T> = Omit<T, 'attachments' | 'attachmentNames'> & { attachments?: ToldAttachment[] }

/** A mail as a model reads it. In UTC, what came in the morning would have the date of the day before. */
export function toldMail<T extends Mail>({ attachments, attachmentNames, ...mail }: T): ToldMail<T> {
  return {
    ...withMarkedReplyTo(mail),
    date: mail.date && inTimeZone(mail.date, localTimeZone()),
    ...(attachments && { attachments: toldAttachments(attachments, attachmentNames) }),
  }
}

/** Two attachments of one name are told apart only by their whole references. */
function toldAttachments(attachments: readonly string[], names: readonly string[] = []): ToldAttachment[] {
  const legible = attachments.map(legibleReference)
  return attachments.map((each, at) => {
    const name = names[at]
    if (name && !each.includes(':')) return { fileId: each, name }
    const reference = legible[at] ?? each
    return legible.indexOf(reference) === legible.lastIndexOf(reference) ? reference : each
  })
}

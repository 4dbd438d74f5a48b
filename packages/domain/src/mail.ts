import { z } from 'zod'
import { cleanText } from './clean-text.ts'

const addresses = z.array(z.email()).max(50)

export const emailDraftSchema = z.object({
  to: addresses.min(1),
  cc: addresses.default([]),
  bcc: addresses.default([]),
  // A line break would start another header.
  subject: cleanText
    .trim()
    .min(1)
    .max(998)
    .refine((subject) => !/[\r\n]/.test(subject), 'Subject must be a single line'),
  body: cleanText.min(1).max(100_000),
  /** Any text: an id that names no file is "not found" when it is looked up, not invalid input. */
  attachmentIds: z.array(z.string()).max(10).default([]),
  /** The mail thread that is answered. */
  threadId: z.string().optional(),
  replyToMessageId: z.string().optional(),
})

export type EmailDraft = z.output<typeof emailDraftSchema>

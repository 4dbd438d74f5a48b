/** The ideas that need no model. */
import type { MailMessage } from '@assistant/domain/mail'
import { sha256Hex } from '#core/util/hash.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Goal } from '../goals/types.ts'
import type { EvidenceItem, TaskKind } from '../tasks/types.ts'
import type { Proposal } from './types.ts'

/**
 * `fits` sees the mail as it came. `wording` gets it from `mailProposal` with subject and sender
 * cut, but with its id and body whole.
 */
interface MailRule {
  kind: TaskKind
  fits(mail: MailMessage): boolean
  wording(mail: MailMessage): Pick<Proposal, 'id' | 'title' | 'reason' | 'prompt'>
}

const texts = zhCN.tasks
/** Whoever sends a mail chooses its subject and their name. A task's prompt quotes them among the user's own words. */
const MAX_QUOTED = 160

/**
 * The rules are independent: one mail can give an idea by each, and a refresh applies its limit of
 * five to each rule by itself.
 */
export const MAIL_RULES: readonly MailRule[] = [
  {
    kind: 'document',
    // The words match in any case and also inside longer ones, but without an attachment none of
    // them counts.
    fits: ({ subject, body, attachments }) =>
      attachments.length > 0 && /form|permission|complete|fill|sign/i.test(`${subject} ${body}`),
    // The body is part of the id, so a mail whose body changes is proposed anew, even if the
    // earlier idea was decided.
    wording: ({ id, subject, sender, body }) => ({
      id: sha256Hex(`document:${id}:${body}`),
      title: texts.docIdeaTitle(subject),
      reason: texts.docIdeaReason(sender),
      prompt: texts.docIdeaPrompt(subject),
    }),
  },
  {
    kind: 'agent',
    fits: ({ subject, body }) => /coffee|meet|available|schedule/i.test(`${subject} ${body}`),
    // Here the mail's id alone decides: however its text changes, it gives one idea of this kind.
    wording: ({ id, subject, sender }) => ({
      id: sha256Hex(`coordination:${id}`),
      title: texts.meetIdeaTitle(subject),
      reason: texts.meetIdeaReason(sender),
      prompt: texts.meetIdeaPrompt(subject),
    }),
  },
]

/**
 * Cuts a copy, so that the mail itself stays as it was. `input.messageId` is how a refresh later
 * finds the tasks that deal with this mail.
 */
export function mailProposal({ kind, wording }: MailRule, mail: MailMessage, evidence: EvidenceItem): Proposal {
  const quoted = { ...mail, subject: head(mail.subject, MAX_QUOTED), sender: head(mail.sender, MAX_QUOTED) }
  return { ...wording(quoted), evidence: [evidence], kind, input: { messageId: mail.id } }
}

/**
 * A new description gives a new id and so a new idea, while a new title alone doesn't. `goalId`
 * lets the accepted plan become a task under this very goal.
 */
export function planProposal({ id, title, description }: Goal): Proposal {
  return {
    id: sha256Hex(`goal:${id}:${description}`),
    title: texts.goalIdeaTitle(title),
    reason: texts.goalIdeaReason,
    evidence: [{ id, kind: 'user', title, excerpt: description }],
    prompt: texts.goalIdeaPrompt(title, description),
    kind: 'plan',
    input: { goalId: id },
  }
}

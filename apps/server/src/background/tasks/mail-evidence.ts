/*
 * Turns a mail into an evidence item with the subject as its title and the cleaned start of the
 * body, cut to `MAX_EXCERPT`, as its excerpt.
 */
import type { MailMessage } from '@assistant/domain/mail'
import type { Store } from '#core/db/store.ts'
import { head } from '#core/util/text.ts'
import type { EvidenceItem } from './types.ts'

const MAX_EXCERPT = 400

export function mailEvidence(store: Pick<Store, 'cleanRecord'>, owner: string, mail: MailMessage): EvidenceItem {
  // Cleaned before the cut: half a credential isn't recognised.
  const body = store.cleanRecord(owner, mail.body)
  return { id: mail.id, kind: 'mail', title: mail.subject, excerpt: head(body, MAX_EXCERPT) }
}

/*
 * Puts a sample form, mails, events and one calendar proposal into an owner's workspace, unless
 * the marker in the settings says it was done.
 */
import type { ActionService } from '#chat/actions/service.ts'
import type { Store } from '#core/db/store.ts'
import type { Files } from '#core/files/files.ts'
import { SAMPLE_FORM, sampleEvents, sampleInvitation, sampleMail } from './sample-data.ts'
import { EVENTS, MAIL, SAMPLE_CONNECTION } from './types.ts'

interface SeedServices {
  store: Pick<Store, 'get' | 'put'>
  files: Pick<Files, 'import'>
  actions: Pick<ActionService, 'propose'>
}

/** Fills a sample workspace, once. The marker is written last: after a failure all of it runs again. */
export async function seed({ store, files, actions }: SeedServices, owner: string): Promise<void> {
  if (await store.get(owner, 'settings', 'seeded')) return

  // Loaded only here, so owners who are already seeded do not load the PDF code.
  const { createSamplePdf } = await import('@assistant/integrations/pdf')
  // Comes first because the mail refers to the file's id.
  const form = await files.import(owner, SAMPLE_FORM.name, await createSamplePdf(), SAMPLE_FORM.source)
  for (const mail of sampleMail(form.id)) await store.put(owner, MAIL, mail)
  for (const event of sampleEvents()) await store.put(owner, EVENTS, event)
  await actions.propose(owner, { kind: 'calendar.create', data: sampleInvitation() })

  // Without a connectionId, so SampleSource still answers "sample-google", the connection the
  // proposal belongs to.
  await store.put(owner, SAMPLE_CONNECTION, { id: 'google', enabled: true })
  await store.put(owner, 'settings', { id: 'seeded', value: true })
}

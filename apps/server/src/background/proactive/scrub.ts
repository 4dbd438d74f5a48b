/*
 * Sets up secret scrubbing for the queued results' titles and texts.
 */
import { scrubTables } from '#core/secrets/scrub.ts'

export const scrubResultQueue = scrubTables({
  name: 'proactive_messages',
  key: ['id'],
  texts: ['title', 'text'],
  documents: [],
})

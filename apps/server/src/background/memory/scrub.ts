/*
 * Tells the scrubber which `memories_v2` columns hold plain text and which hold documents.
 */
import { scrubTables } from '#core/secrets/scrub.ts'

export const scrubMemories = scrubTables({
  name: 'memories_v2',
  key: ['id'],
  texts: ['content', 'provenance', 'subject'],
  documents: ['origin', 'corrections', 'observation', 'lesson', 'retired'],
})

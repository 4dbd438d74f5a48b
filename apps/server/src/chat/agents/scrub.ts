/*
 * Tells the scrubber which columns of `agents` to go through, as plain texts or as documents.
 */
import { scrubTables } from '#core/secrets/scrub.ts'

export const scrubAgents = scrubTables({
  name: 'agents',
  key: ['id'],
  texts: ['name', 'description', 'persona'],
  documents: ['look'],
})

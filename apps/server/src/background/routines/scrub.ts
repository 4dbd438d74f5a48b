/*
 * Names the text columns of the routine tables in which credential values are replaced by their
 * references.
 */
import { scrubTables } from '#core/secrets/scrub.ts'

export const scrubRoutines = scrubTables(
  { name: 'routines', key: ['id'], texts: ['name', 'prompt', 'until', 'mail_query'], documents: [] },
  { name: 'routine_runs', key: ['id'], texts: ['error'], documents: [] },
  { name: 'routine_events', key: ['id'], texts: ['payload'], documents: [] },
)

import { scrubTables } from '#core/secrets/scrub.ts'

/** The files beside these rows stay as they are: what a command printed and what was presented need not be text. */
export const scrubCommandsAndArtifacts = scrubTables(
  { name: 'command_runs', key: ['id'], texts: ['command'], documents: [] },
  { name: 'artifacts', key: ['id'], texts: ['title'], documents: [] },
  { name: 'panel_state', key: ['agent_id'], texts: [], documents: ['state'] },
)

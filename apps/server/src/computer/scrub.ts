import { type Scrub, scrubTables } from '#core/secrets/scrub.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

const scrubColumns = scrubTables(
  { name: 'command_runs', key: ['id'], texts: ['command', 'cwd'], documents: [] },
  { name: 'artifacts', key: ['id'], texts: ['title', 'source'], documents: [] },
  { name: 'panel_state', key: ['agent_id'], texts: [], documents: ['state'] },
)

/** Of the files beside these rows, what commands print is masked by who keeps it. What was presented stays as it is. */
export const scrubCommandsAndArtifacts: Scrub = async (query, owner, sanitize) => {
  // A card's title was cut from its command, and may end in half a credential, which no search finds.
  const { rows } = await query<{ id: string; command: string }>(
    `select card.id, run.command from artifacts card join command_runs run on run.id = card.source
     where card.owner = $1 and card.kind = 'command'`,
    [owner],
  )
  for (const { id, command } of rows) {
    const clean = sanitize(command)
    if (clean === command) continue
    await query('update artifacts set title = $2 where id = $1', [id, zhCN.artifacts.commandTitle(clean)])
  }
  await scrubColumns(query, owner, sanitize)
}

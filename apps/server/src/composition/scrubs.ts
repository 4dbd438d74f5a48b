import { existsSync } from 'node:fs'
import { scrubMemories } from '#background/memory/scrub.ts'
import { scrubResultQueue } from '#background/proactive/scrub.ts'
import { scrubRoutines } from '#background/routines/scrub.ts'
import { scrubAgents } from '#chat/agents/scrub.ts'
import { scrubThreads } from '#chat/threads/scrub.ts'
import { maskCommandLogs } from '#computer/host/runs.ts'
import { scrubCommandsAndArtifacts } from '#computer/scrub.ts'
import { logFolder } from '#core/config.ts'
import { scrubLogDirectory } from '#core/log/index.ts'
import { type Scrub, scrubRecordsAndSettings } from '#core/secrets/scrub.ts'
import { CredentialScrubber } from '#core/secrets/scrubber.ts'
import type { System } from './system.ts'

/** Every table that a typed credential can be in. Threads come first: a turn, too, locks its thread before its records. */
export const SCRUBS: readonly Scrub[] = [
  scrubThreads,
  scrubAgents,
  scrubRecordsAndSettings,
  scrubCommandsAndArtifacts,
  scrubMemories,
  scrubRoutines,
  scrubResultQueue,
]

/** What the user or another program keeps is left alone: `mcp.json`, the workspace, presented files, Codex's folder. */
export function buildScrubber(system: System): CredentialScrubber {
  const { config, credentials, runner, skills } = system
  const logs = logFolder(config)
  return new CredentialScrubber({
    ...system,
    tables: SCRUBS,
    others: [
      (owner) => runner.scrubCredentialCaches(owner),
      async () => (existsSync(logs) ? scrubLogDirectory(logs) : undefined),
      (owner) => maskCommandLogs(config.dataDir, credentials.formsOf(owner)),
      (owner) => skills.scrub(owner),
    ],
  })
}

import { scrubMemories } from '#background/memory/scrub.ts'
import { scrubResultQueue } from '#background/proactive/scrub.ts'
import { scrubRoutines } from '#background/routines/scrub.ts'
import { scrubThreads } from '#chat/threads/scrub.ts'
import { scrubCommandsAndArtifacts } from '#computer/scrub.ts'
import { type Scrub, scrubRecordsAndSettings } from '#core/secrets/scrub.ts'

/** Everywhere that a typed credential can be stored. Threads come first: a turn, too, locks its thread before its records. */
export const SCRUBS: readonly Scrub[] = [
  scrubThreads,
  scrubRecordsAndSettings,
  scrubCommandsAndArtifacts,
  scrubMemories,
  scrubRoutines,
  scrubResultQueue,
]

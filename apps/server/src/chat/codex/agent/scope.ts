import type { LoopOptions } from '../../engine/model-loop/types.ts'
import type { CodexRuntime } from '../runtime.ts'
import type { Narrator } from './narrator.ts'
import type { Progress } from './progress.ts'
import type { CodexSession } from './session.ts'

/** What the pieces of one run share. */
export interface RunScope {
  runtime: CodexRuntime
  session: CodexSession
  options: LoopOptions
  runId: string
  /** Aborts when the run is stopped, has failed or is over: from then on nothing more is allowed. */
  signal: AbortSignal
  narrator: Narrator
  progress: Progress
  /** Ends the run without a failure, after the answer that is on its way to Codex. */
  stopSoon(): void
}

/** The system's one road to language models. `loop.ts` tells the story of a turn. */
export { adapter, DEFAULT_BASE_URLS } from '../providers/adapter.ts'
export { complete } from './complete.ts'
export { IdleTimeout, MODEL_IDLE_TIMEOUT_MS } from './idle-timeout.ts'
export { modelLoopAgent, visionOf } from './loop.ts'
export { stateSection, stateTools } from './state.ts'
export { maskResult, resultText, textOnlyToolResult, withoutImages } from './tool-results.ts'
export type { Complete, CompleteOptions, LoopOptions, NativeContext } from './types.ts'

/** The system's one road to language models. `loop.ts` tells the story of a turn. */
export { adapter } from '../providers/adapter.ts'
export { complete } from './complete.ts'
export { IdleTimeout } from './idle-timeout.ts'
export { modelLoopAgent } from './loop.ts'
export { BACKGROUND_WAITS_MS } from './patience.ts'
export { stateSection, stateTools } from './state.ts'
export { maskResult, resultText, textOnlyToolResult, withoutImages } from './tool-results.ts'
export type { Complete, CompleteOptions, LoopOptions, NativeContext } from './types.ts'

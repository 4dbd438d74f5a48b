/**
 * Codex as a chat model. It brings its own loop, shell and editor: we hand it the turn, lend it our tools, decide what
 * it may do on the computer, and tell the page what it does. `run.ts` has the story of a turn.
 */
export { codexComplete } from './complete.ts'
export { codexAgent } from './run.ts'

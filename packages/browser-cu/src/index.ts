/** Drives tabs of the user's Chrome through the companion extension: the bridge to it, and one tool session for each run. */
export { COMMAND_SCHEMA } from './api/commands.ts'
export { default as API_MANIFEST } from './api/manifest.json' with { type: 'json' }
export { type ExtensionInfo, NativeBridge } from './bridge.ts'
export { type Engine, ReconnectError, type StopReport, type TabEvent } from './engine.ts'
export { isWebAddress, webAddress } from './page/input.ts'
export { pageFunction } from './page-function.ts'
export { DEFAULT_CHROME_ROOT, PROGRAM_FOLDER } from './places.ts'
export type { ToolResult } from './results.ts'
export { ToolService, type ToolSession } from './service.ts'
export { TOOLS } from './tools.ts'

/** Raise it, and the extension's version with it, whenever the extension changes: only then is Chrome's copy reloaded. */
export const VERSION = '1.0.5'

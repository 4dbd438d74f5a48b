/** `npm start`. Keeping compiled modules shortens every start but the first, and has to be asked for before they load. */
import { enableCompileCache } from 'node:module'
import { join } from 'node:path'

// Not in the default place, a temporary folder that other users may write to.
enableCompileCache(join(import.meta.dirname, '../../../node_modules/.cache/compiled'))
await import('./standalone.ts')

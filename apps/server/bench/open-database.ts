/** The least that any start takes: a process that opens the embedded engine on a folder, and says so. */
import { PGlite } from '@electric-sql/pglite'

const engine = await PGlite.create({ dataDir: process.argv[2] })
console.log('open')
await engine.close()

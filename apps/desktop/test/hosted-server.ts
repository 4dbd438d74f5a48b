/** The server as the shell hosts it, without the rest of the shell: for the server's own end-to-end tests. */
import { startBackend } from '../src/backend/host.ts'
import { createShutdown } from '../src/backend/shutdown.ts'
import { secureStorage } from './chromium/stand-ins.ts'

const { DATA_DIR: dataDir = '', PORT: port } = process.env
const backend = await startBackend({
  dataDir,
  cu: { list: async () => ({ tools: [] }), call: async () => ({ content: [] }), endRun: async () => {} },
  safeStorage: secureStorage(() => dataDir),
  firstPort: Number(port),
})
// The shell takes the next port.
if (!backend.url.endsWith(`:${port}`)) throw new Error(`Port ${port} is already in use`)
const shutDown = createShutdown({ exit: process.exit, log: console.log })
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => void shutDown(Promise.resolve(backend)))
console.log(`API ready at ${backend.url}`)

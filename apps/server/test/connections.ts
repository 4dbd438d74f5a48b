/*
 * Sets up the MCP connections service for tests over an empty store, with its servers in a
 * temporary `mcp.json`. Each `restart` makes a fresh runtime and service over the same store,
 * secrets and file, so nothing held in the earlier service's memory carries over. `fileText` and
 * `entry` read the file itself, while `listed` asks the first service. Apart from that,
 * `standInFor` reroutes the global `fetch` until the test ends.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { Connections } from '#connections/mcp/service/connections.ts'
import { ExtensionRuntime } from '#connections/runtime/runtime.ts'
import { DEFAULT_AGENT, DEFAULT_OWNER } from '#core/identity.ts'
import { temporaryFolder } from './config.ts'
import { emptySecrets } from './secrets.ts'

export const CHAT_TURN = { owner: DEFAULT_OWNER, agentId: DEFAULT_AGENT, threadId: 't', userMessageId: 'm1' }

export const pasted = (mcpServers: object) => JSON.stringify({ mcpServers })

/** The real service over an empty store and these hand-written servers. `restart` is the same in a new process. */
export async function testConnections(handWritten: object = {}) {
  const { store, secrets, references } = await emptySecrets()
  // Set before the first service exists, so that its records pass through the redactor from the
  // start.
  store.setRecordRedactor((owner, value) => references.sanitize(owner, value))
  const path = join(temporaryFolder(), 'mcp.json')
  writeFileSync(path, pasted(handWritten))

  function restart() {
    const runtime = new ExtensionRuntime()
    const connections = new Connections({
      store,
      secrets,
      path,
      runtime,
      clientUri: 'https://app.example',
    })
    onTestFinished(() => connections.close())
    return connections
  }

  const connections = restart()
  const fileText = () => readFileSync(path, 'utf8')
  const entry = (name: string) => JSON.parse(fileText()).mcpServers[name]
  const listed = async (id: string) => (await connections.list(DEFAULT_OWNER)).find((item) => item.id === id)
  return { connections, store, secrets, path, restart, fileText, entry, listed }
}

/** Sends what is meant for a built-in service to a stand-in. */
export function standInFor(origin: string, standIn: { origin: string }): void {
  // Taken before the spy goes in: a plain `fetch` inside the mock would call the mock again
  // without end.
  const send = fetch
  const redirected = vi
    .spyOn(globalThis, 'fetch')
    .mockImplementation((url, init) => send(String(url).replace(origin, standIn.origin), init))
  onTestFinished(() => redirected.mockRestore())
}

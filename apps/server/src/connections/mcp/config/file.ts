import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { ServerConfig } from '#core/config.ts'
import { unlessMissing } from '#core/util/error-code.ts'
import { replaceFile } from '#core/util/private-file.ts'
import { configText, type McpEntry, type McpServers, readMcpConfig } from './entries.ts'

export function mcpConfigPath({ dataDir }: Pick<ServerConfig, 'dataDir'>): string {
  return join(dataDir, 'mcp.json')
}

/** A missing file holds no servers. One that isn't JSON, or holds an entry that is refused, fails. */
export async function readConfigFile(path: string): Promise<McpServers> {
  const text = await unlessMissing(readFile(path, 'utf8'))
  return text === undefined ? new Map() : readMcpConfig(JSON.parse(text))
}

/** The entry as it stands on the disk now. */
export async function savedConfig(path: string, name: string): Promise<McpEntry | undefined> {
  return (await readConfigFile(path)).get(name)
}

/** Called by the hub alone. Refuses what couldn't be read again: one such entry would take all servers with it. */
export async function writeConfigFile(path: string, servers: McpServers): Promise<void> {
  const text = configText(readMcpConfig({ mcpServers: Object.fromEntries(servers) }))
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  await replaceFile(path, text)
}

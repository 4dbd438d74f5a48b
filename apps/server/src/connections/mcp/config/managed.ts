/** An entry's way between the file, where it refers to its secrets, and the form in which it is started. */
import { dirname } from 'node:path'
import { credentialReferences, MissingCredentialError } from '#core/secrets/references.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { expandConfig } from '#core/secrets/server-config.ts'
import { joinPaths } from '../../runtime/environment.ts'
import type { ExtensionRuntime } from '../../runtime/runtime.ts'
import { isLocal, type McpEntry, type McpServers, readMcpEntry } from './entries.ts'

/** A `managed` copy whose secret-looking values have been saved as secrets of that service. */
export function protectedConfig(secrets: Secrets, owner: string, entry: McpEntry, service: string): Promise<McpEntry> {
  return credentialReferences(secrets).protect(owner, entry, service)
}

/** The entry with its secrets in it. Fails when one of them is gone. */
export async function resolvedConfig(
  secrets: Secrets,
  owner: string,
  name: string,
  entry: McpEntry,
): Promise<McpEntry> {
  const references = credentialReferences(secrets)
  if (!entry.credentialsRef) return references.expand(owner, entry)

  const stored = await secrets.get(owner, entry.credentialsRef)
  if (stored === undefined) throw new Error('连接凭据不可用，请重新配置这个服务。')
  const { disabled, disabledTools, enabledTools, displayName } = entry
  const whole = readMcpEntry(name, JSON.parse(stored))
  return references.expand(owner, { ...whole, disabled, disabledTools, enabledTools, displayName })
}

/** Whether the entry may be started with that secret. One that is a secret itself may refer to any. */
export async function usesSecret(entry: McpEntry, secret: string): Promise<boolean> {
  const names = new Set<string>()
  await expandConfig(entry, async (name) => void names.add(name))
  return entry.credentialsRef !== undefined || names.has(secret)
}

/** The servers with their secrets in them. One that refers to a missing secret stays as it is. */
export async function expandedConfiguration(secrets: Secrets, owner: string, servers: McpServers): Promise<McpServers> {
  const expanded = new Map(servers)
  for (const [name, entry] of servers) {
    try {
      expanded.set(name, await credentialReferences(secrets).expand(owner, entry))
    } catch (error) {
      if (!(error instanceof MissingCredentialError)) throw error
    }
  }
  return expanded
}

/** An entry that starts `node`, `npm` or `npx` gets the installed one, and its neighbours first on the `PATH`. */
export async function withNodeRuntime(entry: McpEntry, runtime: Pick<ExtensionRuntime, 'node'>): Promise<McpEntry> {
  if (!isLocal(entry)) return entry
  const program = (['node', 'npm', 'npx'] as const).find((name) => name === entry.command)
  if (!program) return entry

  const { [program]: command, env } = await runtime.node()
  // Nobody is there to answer npx's question.
  const asks = program === 'npx' && !entry.args.some((arg) => arg === '-y' || arg === '--yes')
  const PATH = joinPaths(command === program ? undefined : dirname(command), entry.env.PATH ?? env.PATH)
  return { ...entry, command, args: asks ? ['--yes', ...entry.args] : entry.args, env: { ...env, ...entry.env, PATH } }
}

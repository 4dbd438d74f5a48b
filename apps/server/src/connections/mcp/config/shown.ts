import { isSecretVariable } from '#core/log/index.ts'
import { REFERENCE, referenceTo } from '#core/secrets/notation.ts'
import { protectConfig } from '#core/secrets/server-config.ts'
import { isLocal, type McpEntry } from './entries.ts'

const HIDDEN = 'hidden'

/**
 * The entry as users and models may see it. References stay: they show which of the user's saved keys the server would
 * get.
 */
export async function withoutKeys(entry: McpEntry): Promise<McpEntry> {
  const shown = await protectConfig(entry, async () => HIDDEN)
  if (!isLocal(shown)) return shown
  const env = Object.entries(shown.env).map(([name, value]) => [
    name,
    isSecretVariable(name) && !REFERENCE.test(value) ? referenceTo(HIDDEN) : value,
  ])
  return { ...shown, env: Object.fromEntries(env) }
}

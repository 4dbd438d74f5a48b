import { randomBytes } from 'node:crypto'
import type { CodexRuntime } from '#chat/codex/runtime.ts'
import { SettingsModelResolver } from '#chat/models/registry.ts'
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import type { Environment } from '#core/env-file.ts'
import { Secrets } from '#core/secrets/secrets.ts'

/** The real resolver, by default over a vault of its own. It only hands Codex's runtime on, so there is none. */
export function testModels(
  store: Store,
  env: Environment,
  secrets = new Secrets({ store, encryptionKey: randomBytes(32).toString('base64') }),
  mode: ServerConfig['mode'] = 'live',
): SettingsModelResolver {
  return new SettingsModelResolver({
    store,
    env: () => env,
    secrets,
    codex: {} as CodexRuntime,
    config: { mode },
  })
}

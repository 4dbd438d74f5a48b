/*
 * Builds the base services in the order of their needs: sign-in, then the files that take it, then
 * the secrets and the credential references made from them. The store gets its redactor and the
 * default owner's credentials are hydrated before the core is returned, so what is built on it
 * finds both in place.
 */
import { type Auth, createAuth } from '#core/access/auth.ts'
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import { MemoryEventBus } from '#core/events/bus.ts'
import { Files } from '#core/files/files.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'
import { type CredentialReferences, credentialReferences } from '#core/secrets/references.ts'
import { type Keychain, Secrets } from '#core/secrets/secrets.ts'
import { Usage } from '#core/usage/usage.ts'

/** What every other subsystem stands on. */
export interface Core {
  config: ServerConfig
  store: Store
  auth: Auth
  files: Files
  secrets: Secrets
  credentials: CredentialReferences
  events: MemoryEventBus
  usage: Usage
}

export async function buildCore(
  store: Store,
  config: ServerConfig,
  { keychain }: { keychain?: Keychain },
): Promise<Core> {
  const auth = await createAuth(store, config)
  const files = new Files(store, config, auth)
  const secrets = new Secrets({ store, encryptionKey: config.encryptionKey, keychain })

  const credentials = credentialReferences(secrets)
  // The thread runner passes all that it streams and stores through this redactor too.
  store.setRecordRedactor((owner, value) => credentials.sanitize(owner, value))
  // Awaited, so that a failure here rejects `buildCore` and no half-prepared core is handed out.
  await credentials.hydrate(DEFAULT_OWNER)

  return { config, store, auth, files, secrets, credentials, events: new MemoryEventBus(), usage: new Usage(store) }
}

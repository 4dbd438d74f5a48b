import { randomBytes } from 'node:crypto'
import { credentialReferences } from '#core/secrets/references.ts'
import { Secrets } from '#core/secrets/secrets.ts'
import { emptyStore } from './database.ts'

/** An empty store with a vault. `restarted()` gives the same vault as a new process would find it. */
export async function emptySecrets() {
  const store = await emptyStore()
  const encryptionKey = randomBytes(32).toString('base64')
  const restarted = () => {
    const secrets = new Secrets({ store, encryptionKey })
    return { secrets, references: credentialReferences(secrets) }
  }
  return { store, restarted, ...restarted() }
}

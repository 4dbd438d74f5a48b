/**
 * What the system stores, shows or sends to a model never carries a saved credential, only a reference to it. The
 * reference becomes the value again at the moment a connection is made.
 */
import { AppError } from '../errors.ts'
import { log, rememberCredential } from '../log/index.ts'
import { sha256Hex } from '../util/hash.ts'
import { SerialQueues } from '../util/serial.ts'
import { SingleFlights } from '../util/single-flight.ts'
import { messageOf } from '../util/text.ts'
import { KnownValues } from './known-values.ts'
import { MAX_SECRET_LENGTH } from './may-be-key.ts'
import { referenceTo } from './notation.ts'
import { isSecretField } from './secret-names.ts'
import type { SavedSecret, Secrets } from './secrets.ts'
import { expandConfig, type McpServerConfig, protectConfig, type Save } from './server-config.ts'

const CREDENTIAL_PREFIX = 'MCP_'
const MAX_GENERATED_NAME = 110

/** The server's own sign-ins and inputs. Anybody can work out their names, so no configuration may refer to them. */
const INTERNAL_SECRET = /^(?:mcp-oauth|mcp-card-input|extension-plan|vorlix)-/

export class MissingCredentialError extends Error {
  constructor(name: string, unreadable?: { cause: unknown }) {
    super(unreadable ? `密钥读不出来，请重新填写：${name}` : `缺少密钥：${name}`, unreadable)
  }
}

const instances = new WeakMap<Secrets, CredentialReferences>()

/** One for each `Secrets`, so that all its users know the same values. */
export function credentialReferences(secrets: Secrets): CredentialReferences {
  const references = instances.get(secrets) ?? new CredentialReferences(secrets)
  instances.set(secrets, references)
  return references
}

/** The secrets of services, which texts are searched for. Others, such as model keys, are only kept out of the log. */
export function isCredentialName(name: string): boolean {
  return name.startsWith(CREDENTIAL_PREFIX)
}

export function isInternalSecret(name: string): boolean {
  return INTERNAL_SECRET.test(name)
}

export type { CredentialReferences }

class CredentialReferences {
  /** Removes the values from what was written before they were saved. Whoever saved them waits for it. */
  onSaved?: (owner: string, saved: SavedSecret[]) => Promise<void>

  readonly #secrets: Secrets
  readonly #values = new Map<string, KnownValues>()
  /** By owner, once the credentials are loaded: the names of those that couldn't be read. */
  readonly #unreadable = new Map<string, Set<string>>()
  readonly #reading = new SingleFlights<void>()
  readonly #protecting = new SerialQueues()

  constructor(secrets: Secrets) {
    this.#secrets = secrets
    secrets.onSet((owner, secret) => {
      if (isCredentialName(secret.name)) this.#learn(owner, secret)
    })
  }

  /**
   * Gets to know the owner's credentials, and answers the names of those that can't be read. The log names them too.
   * Later calls try them again, but don't wait for that: the keychain may be asking a user who is away.
   */
  async hydrate(owner: string): Promise<string[]> {
    const unreadable = this.#unreadable.get(owner)
    if (unreadable?.size !== 0) {
      const reading = this.#reading.run(owner, () => this.#read(owner))
      if (unreadable) reading.catch(() => {})
      else await reading
    }
    return [...(this.#unreadable.get(owner) ?? [])]
  }

  /**
   * The JSON value with references in place of the credentials that are known so far. Very short values and
   * structural members (ids, roles, states, times) are left alone. What holds no credential is returned itself.
   */
  sanitize<T>(owner: string, value: T): T {
    const known = this.#values.get(owner)
    return known ? known.sanitize(value) : value
  }

  /** The texts that `sanitize` would replace. */
  formsOf(owner: string): string[] {
    return this.#values.get(owner)?.forms() ?? []
  }

  /** Saves the credentials of a server's configuration, and yields a copy that refers to them. */
  async protect<Config extends McpServerConfig>(
    owner: string,
    config: Config,
    service: string,
  ): Promise<Config & { managed: true }> {
    return { ...(await this.#saving(owner, service, (save) => protectConfig(config, save))), managed: true }
  }

  /** Saves a value that was typed into a secret field, and yields the reference to write wherever it belongs. */
  async protectValue(owner: string, value: string, field: string, service: string): Promise<string> {
    return referenceTo(await this.#saving(owner, service, (save) => save(value, field)))
  }

  /**
   * A copy of a server's configuration with the values in place of their references. A missing credential fails it;
   * any other name stays as it is, since it may be a variable of the server's own.
   */
  async expand<Config extends McpServerConfig>(owner: string, config: Config): Promise<Config> {
    await this.hydrate(owner)
    return expandConfig(config, async (name) => {
      if (isInternalSecret(name)) throw new MissingCredentialError(name)
      const value = await this.#secrets.get(owner, name).catch((cause) => {
        throw new MissingCredentialError(name, { cause })
      })
      if (value !== undefined) this.#learn(owner, { name, value })
      else if (isCredentialName(name) || isSecretField(name)) throw new MissingCredentialError(name)
      return value
    })
  }

  async #saving<T>(owner: string, service: string, work: (save: Save) => Promise<T>): Promise<T> {
    await this.hydrate(owner)
    // One at a time, or two calls could find the same name free.
    return this.#protecting.run(owner, async () => {
      const saved: SavedSecret[] = []
      const result = await work(async (value, field) => {
        if (value.length > MAX_SECRET_LENGTH) throw new AppError('这段文字太长，不会是密钥。请检查填写的内容。', 422)
        let name = this.#values.get(owner)?.nameOf(value)
        // Another value may have its name by now.
        if (!name || !(await this.#holds(owner, { name, value }))) {
          name = await this.#newName(owner, service, field, value)
          await this.#secrets.set(owner, name, value)
        }
        saved.push({ name, value })
        return name
      })
      if (saved.length > 0) await this.onSaved?.(owner, saved)
      return result
    })
  }

  async #read(owner: string): Promise<void> {
    const before = this.#unreadable.get(owner)
    const names = (await this.#names(owner)).filter((name) => !before || before.has(name))
    const unreadable = new Map<string, unknown>()
    // All at once: each may take as long as the user does to answer the keychain.
    await Promise.all(
      names.map(async (name) => {
        try {
          const value = await this.#secrets.get(owner, name)
          // Without the desktop shell there is no keychain that would have it.
          if (value === undefined) throw new MissingCredentialError(name)
          this.#learn(owner, { name, value })
        } catch (reason) {
          unreadable.set(name, reason)
        }
      }),
    )
    this.#unreadable.set(owner, new Set(unreadable.keys()))
    if (unreadable.size > 0 && !before) {
      const [reason] = [...unreadable.values()].map(messageOf)
      log('warn', 'saved credentials could not be read', { names: [...unreadable.keys()], reason })
    }
  }

  async #names(owner: string): Promise<string[]> {
    return (await this.#secrets.list(owner)).map(({ name }) => name).filter(isCredentialName)
  }

  async #holds(owner: string, { name, value }: SavedSecret): Promise<boolean> {
    return (await this.#secrets.get(owner, name).catch(() => undefined)) === value
  }

  #learn(owner: string, { name, value }: SavedSecret): void {
    rememberCredential(value)
    this.#unreadable.get(owner)?.delete(name)
    const known = this.#values.get(owner) ?? new KnownValues()
    this.#values.set(owner, known)
    known.add(name, value)
  }

  async #newName(owner: string, service: string, field: string, value: string): Promise<string> {
    const name = `${CREDENTIAL_PREFIX}${serviceWord(service)}_${kindOf(field)}`.slice(0, MAX_GENERATED_NAME)
    // One that can't be read now may be another service's, and come back.
    const taken = (await this.#names(owner)).includes(name) && !(await this.#holds(owner, { name, value }))
    return taken ? `${name}_${digest(value, 8)}` : name
  }
}

function serviceWord(service: string): string {
  const words = service.toUpperCase().match(/[A-Z0-9]+/g)
  return words?.join('_') ?? digest(service, 12)
}

function kindOf(field: string): string {
  if (/token/i.test(field)) return 'TOKEN'
  if (/pass/i.test(field)) return 'PASSWORD'
  return /cookie/i.test(field) ? 'COOKIE' : 'KEY'
}

function digest(text: string, length: number): string {
  return sha256Hex(text).slice(0, length).toUpperCase()
}

/**
 * The services of this computer's one user: which there are, connecting them with a key, a sign-in or a local
 * program, and removing them. What is saved from here holds references in place of its secrets.
 */
import { connectedServiceIds } from '@assistant/domain/mcp'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { credentialFieldsFromText } from '#core/secrets/from-text.ts'
import { REFERENCE } from '#core/secrets/notation.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { expandConfig } from '#core/secrets/server-config.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { isPlainRequest, NAMED, webAddress } from '../../plain-request.ts'
import type { ExtensionRuntime } from '../../runtime/runtime.ts'
import { ConnectionCards } from '../cards/cards.ts'
import { Installations } from '../cards/installations.ts'
import { connectionCatalog } from '../config/catalog.ts'
import { isLocal, type McpEntry, type RemoteEntry, readMcpEntry } from '../config/entries.ts'
import { savedConfig } from '../config/file.ts'
import { protectedConfig, resolvedConfig, withNodeRuntime } from '../config/managed.ts'
import { McpConnections } from '../hub/hub.ts'
import { NpxPackages } from '../hub/npx.ts'
import { SERVICE_DISABLED } from '../hub/server.ts'
import type { McpServerStatus, McpStatus } from '../hub/types.ts'
import { McpOAuth } from '../oauth/oauth.ts'
import {
  connectionItem,
  definitionOf,
  listedDefinitions,
  matchingInstallable,
  matchingServices,
} from './definitions.ts'
import { type ConnectionInput, type ConnectOptions, serversOf } from './input.ts'
import { CONNECTIONS, type ConnectionItem, type ConnectOutcome } from './types.ts'

interface ConnectionsOptions {
  store: Store
  secrets: Secrets
  /** Where `mcp.json` lies. */
  path: string
  runtime: Pick<ExtensionRuntime, 'node'>
  /** The product's own web page, which a sign-in page may show. */
  clientUri: string
  remoteOnly?: boolean
}

type ChangeListener = (owner: string, serviceId: string) => void

export class Connections {
  readonly hub: McpConnections
  readonly cards: ConnectionCards
  readonly installations: Installations

  readonly #store: Store
  readonly #secrets: Secrets
  readonly #path: string
  readonly #remoteOnly: boolean | undefined
  readonly #oauth: McpOAuth
  readonly #packages = new NpxPackages()
  readonly #locks = new SerialQueues()
  readonly #listeners = new Set<ChangeListener>()
  readonly #probes = new Set<McpConnections>()

  constructor({ store, secrets, path, runtime, clientUri, remoteOnly }: ConnectionsOptions) {
    const owner = DEFAULT_OWNER
    this.#store = store
    this.#secrets = secrets
    this.#path = path
    this.#remoteOnly = remoteOnly
    const changed = (serviceId: string) => this.changed(serviceId)
    const checkOwner = (asking: string) => this.checkOwner(asking)

    this.#oauth = new McpOAuth({
      secrets,
      owner,
      clientUri,
      changed,
      completed: (...signIn) => this.#authorized(...signIn),
    })
    this.hub = new McpConnections(path, {
      remoteOnly,
      download: (entry, signal) => this.#packages.fetch(entry, signal),
      resolveConfig: async (name, entry) => withNodeRuntime(await resolvedConfig(secrets, owner, name, entry), runtime),
      authProvider: async (name, entry) =>
        !isLocal(entry) && entry.oauth ? this.#oauth.access(name, entry.url) : undefined,
    })
    this.installations = new Installations({ store, checkOwner, complete: (id) => this.cards.complete(id) })
    this.cards = new ConnectionCards({ store, secrets, owner, connections: this, changed })
  }

  checkOwner(owner: string): void {
    if (owner !== DEFAULT_OWNER) throw new AppError('这台电脑的连接不能用于其他账号。', 403)
  }

  /** The listener hears of every change of a service or of a card. */
  onChanged(listener: ChangeListener): void {
    this.#listeners.add(listener)
  }

  async list(owner: string): Promise<ConnectionItem[]> {
    this.checkOwner(owner)
    await this.installations.reclaimOnce(owner)
    const [{ servers }, stored] = await Promise.all([this.hub.status(), this.#store.list(owner, CONNECTIONS)])
    const definitions = stored.map(({ configuration, ...definition }) => definition)
    return Promise.all(
      listedDefinitions(definitions, servers).map(async (definition) =>
        connectionItem(definition, serverIn({ servers }, definition.id), await this.#oauth.status(definition.id)),
      ),
    )
  }

  /** What agents are shown: they have no use for the placeholders of installations. */
  async find(owner: string, query = ''): Promise<ConnectionItem[]> {
    const [items, hidden] = await Promise.all([this.list(owner), this.installations.installationServiceIds(owner)])
    return matchingServices(items, query).filter(({ id }) => !hidden.has(id))
  }

  async findInstallable(owner: string, query = '') {
    return matchingInstallable(await this.list(owner), query)
  }

  /** "waiting" asks the user for a key or a sign-in. Fails with 422 when neither would help. */
  async connect(owner: string, serviceId: string, options: ConnectOptions = {}): Promise<ConnectOutcome> {
    this.checkOwner(owner)
    if (options.cardId !== undefined) await this.cards.checkOpenFor(owner, options.cardId, serviceId)
    return this.#locks.run(`connect:${serviceId}`, () => this.#connect(serviceId, options))
  }

  async #connect(id: string, { key, reload }: ConnectOptions): Promise<ConnectOutcome> {
    const provider = connectedServiceIds.find((known) => known === id)
    const earlier = (await savedConfig(this.#path, id)) ?? (await this.#broughtBack(id))
    if (provider && key) await this.save(DEFAULT_OWNER, { provider, key })
    else if (provider && !earlier) return { state: 'waiting', needsKey: true }
    else if (!earlier) await this.#addBuiltIn(id)
    else if (key) await this.#saveKey(id, earlier, key)

    const saved = await savedConfig(this.#path, id)
    if (!saved) throw new AppError('没有找到这个服务，请先添加连接信息。', 404)
    if (saved.disabled) throw new AppError(SERVICE_DISABLED, 422)
    const entry = await resolvedConfig(this.#secrets, DEFAULT_OWNER, id, saved)
    const signIn = isLocal(entry) || !entry.oauth ? undefined : await this.#oauth.waiting(id, entry.url)
    if (signIn) return { state: 'waiting', ...signIn }

    let server = serverIn(await (reload ? this.hub.reconnect(id) : this.hub.tried(id)), id)
    // What is known of it may be a failure from before the user mended things.
    if (!server?.connected && earlier && !reload && !key) server = serverIn(await this.hub.reconnect(id), id)
    if (server?.connected) {
      await this.cards.complete(id)
      return { state: 'connected' }
    }

    if (isLocal(entry)) throw new AppError('本机服务没有启动成功，请查看连接状态中的原因。', 422)
    const challenge = this.hub.challenge(id)
    // The saved key has run out or was replaced, and the user hasn't typed another yet.
    if (challenge && !key && !entry.oauth && hasKey(entry) && saved.managed) return { state: 'waiting', needsKey: true }
    if (provider || (!entry.oauth && hasKey(entry)) || !(challenge || entry.oauth))
      throw new AppError(server?.error ?? '没有连上，请检查 Key。', 422)
    if (!entry.oauth) await this.#saveProtected(id, { ...(saved.credentialsRef ? entry : saved), oauth: true }, id)
    const start = await this.#oauth.begin(id, entry.url, challenge)
    if (start.connected) return { state: 'connected' }
    return start.url ? { state: 'waiting', url: start.url } : { state: 'waiting', needsKey: true }
  }

  /** Has the key sent from now on. One that the user has written into the file stays as it is. */
  async #saveKey(id: string, saved: McpEntry, key: string): Promise<void> {
    const entry = saved.credentialsRef ? await resolvedConfig(this.#secrets, DEFAULT_OWNER, id, saved) : saved
    if (isLocal(entry) || (hasKey(entry) && !saved.managed)) return
    const bare = key.replace(/^bearer\s+/i, '')
    await this.#saveProtected(id, { ...(await withKey(entry, bare)), oauth: undefined }, id)
  }

  /** A disconnected service comes back as it was, switched on. */
  async #broughtBack(id: string): Promise<McpEntry | undefined> {
    const { configuration } = (await this.#store.get(DEFAULT_OWNER, CONNECTIONS, id)) ?? {}
    if (!configuration) return undefined
    const entry = { ...configuration, disabled: false }
    await this.restoreConfig(DEFAULT_OWNER, id, entry)
    return entry
  }

  async #addBuiltIn(id: string): Promise<void> {
    const service = connectionCatalog.find((known) => known.id === id)
    if (service)
      await this.#saveProtected(id, readMcpEntry(id, { url: service.url, displayName: service.name, oauth: true }), id)
  }

  async #authorized(id: string, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted()
    const status = await this.hub.reconnect(id)
    signal.throwIfAborted()
    if (!serverIn(status, id)?.connected) throw new Error('已完成登录，但尚未连上服务。请在墨萤里重试连接。')
    await this.cards.complete(id)
  }

  /** Saves and tries the servers one by one. One that doesn't connect stays saved: the list says what is wrong. */
  async save(owner: string, input: ConnectionInput): Promise<{ ids: string[]; connections: ConnectionItem[] }> {
    this.checkOwner(owner)
    const servers = serversOf(input)
    await this.#locks.run('config', async () => {
      for (const [name, entry] of servers) {
        await this.#saveProtected(name, entry, entry.provider ?? entry.displayName ?? name)
        await this.#store.put(owner, CONNECTIONS, definitionOf(name, entry))
      }
    })
    for (const name of servers.keys()) await this.#tryOut(name)
    return { ids: [...servers.keys()], connections: await this.list(owner) }
  }

  /** Must not hold the configuration's lock: a first download may take minutes. */
  async #tryOut(name: string): Promise<void> {
    if (serverIn(await this.hub.tried(name), name)?.connected) await this.cards.complete(name)
    else this.changed(name)
  }

  async #saveProtected(name: string, entry: McpEntry, service: string): Promise<void> {
    await this.hub.save(name, await protectedConfig(this.#secrets, DEFAULT_OWNER, entry, service))
  }

  /** Removes the server and forgets its sign-in. Its keys stay, and so does what `connect` needs to bring it back. */
  async disconnect(owner: string, name: string): Promise<ConnectionItem[]> {
    this.checkOwner(owner)
    const saved = await savedConfig(this.#path, name)
    // An entry whose secret is gone can't be resolved, and is the very one that the user wants to be rid of.
    if (saved) await this.#loadSignIn(name, saved).catch(() => {})
    await this.#oauth.disconnect(name)
    await this.#keepConfig(owner, name)
    await this.hub.disconnect(name)
    this.changed(name)
    return this.list(owner)
  }

  /** A built-in service begins anew: the user may want another account, or was rid of somebody else's under its name. */
  async #keepConfig(owner: string, name: string): Promise<void> {
    const isBuiltIn = connectionCatalog.some(({ id }) => id === name)
    if (isBuiltIn || !(await this.#store.get(owner, CONNECTIONS, name))) return
    const configuration = await this.captureConfig(owner, name)
    if (configuration) await this.#store.compareAndSwap(owner, CONNECTIONS, name, {}, { configuration })
  }

  async #loadSignIn(name: string, saved: McpEntry): Promise<void> {
    const entry = await resolvedConfig(this.#secrets, DEFAULT_OWNER, name, saved).catch(() => saved)
    if (!isLocal(entry) && entry.oauth) await this.#oauth.provider(name, entry.url)
  }

  async setEnabled(owner: string, name: string, enabled: boolean): Promise<void> {
    this.checkOwner(owner)
    await this.#locks.run('config', async () => {
      const saved = await savedConfig(this.#path, name)
      if (!saved) throw new AppError('没有找到这个连接。', 404)
      await this.hub.save(name, { ...saved, disabled: !enabled })
    })
    await this.#tryOut(name)
  }

  /** Starts the entry once, alone and as it stands: its references are not resolved. An abort ends the attempt. */
  async testConfig(entry: McpEntry, signal?: AbortSignal): Promise<McpServerStatus | undefined> {
    const probe = new McpConnections(this.#path, {
      initialConfig: new Map([['probe', entry]]),
      remoteOnly: this.#remoteOnly,
      download: (entry, signal) => this.#packages.fetch(entry, signal),
    })
    this.#probes.add(probe)
    const stop = () => void probe.close()
    signal?.addEventListener('abort', stop, { once: true })
    try {
      return (await probe.tried('probe')).servers[0]
    } finally {
      signal?.removeEventListener('abort', stop)
      await probe.close()
      this.#probes.delete(probe)
    }
  }

  /** The saved entry in a form that may be kept in a record: without a secret in it. */
  async captureConfig(owner: string, name: string): Promise<McpEntry | undefined> {
    this.checkOwner(owner)
    const saved = await savedConfig(this.#path, name)
    return !saved || saved.credentialsRef ? saved : protectedConfig(this.#secrets, owner, saved, name)
  }

  /** Puts a captured entry back. Without one, the server and its definition go. */
  async restoreConfig(owner: string, name: string, entry?: McpEntry): Promise<void> {
    this.checkOwner(owner)
    await this.#locks.run('config', async () => {
      if (entry) {
        await this.hub.save(name, entry)
        await this.#store.put(owner, CONNECTIONS, definitionOf(name, entry))
      } else {
        await this.hub.disconnect(name)
        await this.#store.remove(owner, CONNECTIONS, name)
      }
    })
    this.changed(name)
  }

  /** Whether the message is nothing but the request to connect that server, by its address. */
  async isAskedFor(serviceId: string, message: string): Promise<boolean> {
    const entry = await savedConfig(this.#path, serviceId)
    if (!entry || isLocal(entry)) return false
    const address = webAddress(entry.url)
    return message.search(address) >= 0 && isPlainRequest(message.replace(address, NAMED), [keyField(serviceId)])
  }

  /** The key for that service, if the user has typed one into this text. Of saved keys it may name only its own. */
  async messageKey(owner: string, serviceId: string, text: string): Promise<string | undefined> {
    const field = keyField(serviceId)
    const isOwn = (name: string) => name.startsWith(`MCP_${serviceId.toUpperCase()}_`)
    const own = { get: async (_: string, name: string) => (isOwn(name) ? this.#secrets.get(owner, name) : undefined) }
    return (await credentialFieldsFromText(own, owner, [field], text))[field]
  }

  /** Settles once no program of a server is running any more. */
  async close(): Promise<void> {
    await this.#oauth.close()
    await Promise.all([this.hub, this.#packages, ...this.#probes].map((programs) => programs.close()))
  }

  /** Tells the listeners. Whoever changes a service through the hub has to call it. */
  changed(serviceId: string): void {
    for (const listener of this.#listeners) {
      try {
        listener(DEFAULT_OWNER, serviceId)
      } catch (error) {
        backgroundFailure('connection listener', error)
      }
    }
  }
}

const keyField = (serviceId: string) => `${serviceId}_KEY`
const REFERENCES = new RegExp(REFERENCE, 'g')
const isKeyHeader = (name: string) => name.toLowerCase() === 'authorization'

function hasKey({ headers }: RemoteEntry): boolean {
  return Object.keys(headers).some(isKeyHeader)
}

/** In the place of its only saved key, which is a reference by now, else as a bearer token. */
async function withKey(entry: RemoteEntry, key: string): Promise<RemoteEntry> {
  const texts = [entry.url, ...Object.values(entry.headers)]
  const saved = new Set(texts.flatMap((text) => text.match(REFERENCES) ?? []))
  if (!hasKey(entry) && saved.size === 1) return expandConfig(entry, async () => key)
  const others = Object.entries(entry.headers).filter(([name]) => !isKeyHeader(name))
  return { ...entry, headers: { ...Object.fromEntries(others), Authorization: `Bearer ${key}` } }
}

function serverIn({ servers }: McpStatus, name: string): McpServerStatus | undefined {
  return servers.find((server) => server.name === name)
}

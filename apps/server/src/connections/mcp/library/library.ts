/**
 * The connector page's one list: the directory, overlaid with the user's services and extensions. It remembers every
 * service that was ever configured, so that a disconnected one stays in it and can be connected again as it was.
 */
import type { Kind, Store } from '#core/db/store.ts'
import type { PublicCard } from '../cards/types.ts'
import type { McpEntry } from '../config/entries.ts'
import type { Connections } from '../service/connections.ts'
import type { ConnectOptions } from '../service/input.ts'
import { CONNECTIONS, type ConnectionItem, type ConnectOutcome, CUSTOM_SERVICE } from '../service/types.ts'
import { type ConnectorItem, connectorDirectory, officialWebsite, serviceItemId } from './directory.ts'
import {
  ADDED_BY_USER,
  extensionItem,
  isSameConnector,
  type ListedExtension,
  PackageOrigins,
} from './extension-items.ts'

interface ConnectorLibraryOptions {
  store: Pick<Store, 'get' | 'list' | 'put' | 'insertIfAbsent' | 'remove' | 'query'>
  connections: Pick<Connections, 'find' | 'cards' | 'connect' | 'disconnect' | 'captureConfig' | 'restoreConfig'>
  extensions: {
    listWithEdits(owner: string): Promise<ListedExtension[]>
    remove(owner: string, extensionId: string): Promise<unknown>
  }
}

/**
 * What is kept of an item per owner. It outlives the service's entry, and is replaced as a whole
 * on each later write.
 */
interface LibraryRecord {
  /** The item's id. */
  id: string
  recordedAt: string
  /**
   * The item as it was when the record was written. Its state may be out of date, so `list` resets
   * the live fields when it shows a disconnected service from here.
   */
  item: ConnectorItem
  /** The service's entry at its last disconnect, with references in place of its secrets. */
  configuration?: McpEntry
  /**
   * Set by `remove`. The record then no longer keeps the item in the list or counts it as
   * installed; a later `connect` writes a record without the mark.
   */
  removed?: true
}

const LIBRARY: Kind<LibraryRecord> = 'connector-library'

export class ConnectorLibrary {
  readonly #options: ConnectorLibraryOptions
  readonly #origins: PackageOrigins

  constructor(options: ConnectorLibraryOptions) {
    this.#options = options
    this.#origins = new PackageOrigins(options.store)
  }

  /**
   * Builds the list in layers by id: directory rows, then services over them, then remembered
   * services, then extensions. A service that replaces a directory row keeps its place, since a
   * `Map` keeps the position of an existing key. Listing also writes, as it records installed
   * services it has no record of.
   */
  async list(owner: string): Promise<ConnectorItem[]> {
    const { store, connections, extensions } = this.#options
    const [services, installed, records, cards] = await Promise.all([
      connections.find(owner),
      extensions.listWithEdits(owner),
      store.list(owner, LIBRARY),
      connections.cards.list(owner),
    ])
    const items = new Map(connectorDirectory().map((item) => [item.id, item]))
    // An extension's own service is shown as part of the extension's row, so it must not get a
    // second row as a service or from a record.
    const shownElsewhere = [CUSTOM_SERVICE, ...installed.map(({ connectionId }) => connectionId)]

    for (const service of services.filter(({ id }) => !shownElsewhere.includes(id))) {
      const id = serviceItemId(service.id)
      const record = records.find((known) => known.id === id)
      const item = serviceItem(service, items.get(id) ?? record?.item, record, cards)
      items.set(id, item)
      // Without this record, a hand-written server that is disconnected directly through the
      // connections would vanish from the list.
      if (item.installed && !record) await store.insertIfAbsent(owner, LIBRARY, { id, recordedAt: now(), item })
    }

    // A hand-written server has no definition: once it is disconnected, only its record knows of it.
    for (const { id, item, removed } of records) {
      if (removed || items.has(id) || item.extensionId || shownElsewhere.includes(item.connectionId)) continue
      // These described the connection at the time of the record, and would be wrong for a service
      // that is now disconnected.
      const { error, disabled, account, ...rest } = item
      items.set(id, { ...rest, installed: true, configured: false, state: 'available', tools: 0 })
    }

    for (const extension of installed) {
      const service = services.find(({ id }) => id === extension.connectionId)
      const item = extensionItem(extension, service, await this.#origins.packageOrigin(owner, extension))
      // Deleting from a `Map` while iterating over it is allowed. This runs before the extension's
      // own row is added, which would otherwise match itself by name and be deleted.
      for (const other of items.values()) if (isSameConnector(extension, other)) items.delete(other.id)
      items.set(item.id, item)
    }
    return [...items.values()]
  }

  /** Puts the remembered configuration back first, switched on. */
  async connect(owner: string, id: string, options: Omit<ConnectOptions, 'cardId'>): Promise<ConnectOutcome> {
    const { connections } = this.#options
    const item = await this.#get(owner, id)
    const { connectionId } = item
    if (!connectionId) throw new Error('告诉墨萤这个服务的名字或仓库，它会在对话里配置。')

    // Read after `#get`, whose listing may just have created the record. The first `recordedAt` is
    // carried over.
    const { recordedAt = now(), configuration } = (await this.#record(owner, id)) ?? {}
    // Restores only when there is no current entry, so that a newer configuration isn't
    // overwritten by the remembered one.
    if (configuration && !(await connections.captureConfig(owner, connectionId))) {
      await connections.restoreConfig(owner, connectionId, { ...configuration, disabled: false })
    }
    const outcome = await connections.connect(owner, connectionId, options)
    // Written for every outcome that is returned, but not when connecting throws. Leaving out
    // `removed` brings a removed service back into the library.
    await this.#write(owner, { id, recordedAt, item: { ...item, installed: true }, configuration })
    return outcome
  }

  async disconnect(owner: string, id: string): Promise<void> {
    const { connections } = this.#options
    const item = await this.#get(owner, id)
    if (!item.connectionId) return
    // Captured before the disconnect, which takes the entry away. When there is none, as on a
    // second disconnect, the earlier configuration is carried over instead of being replaced by
    // nothing.
    const configuration =
      (await connections.captureConfig(owner, item.connectionId)) ?? (await this.#record(owner, id))?.configuration
    // Stored first: if this fails, the service is still connected and its configuration isn't
    // lost.
    await this.#write(owner, { id, recordedAt: now(), item, configuration })
    await connections.disconnect(owner, item.connectionId)
  }

  /** Disconnects or uninstalls the item, and forgets its remembered configuration. */
  async remove(owner: string, id: string): Promise<void> {
    const { store, connections, extensions } = this.#options
    const item = await this.#get(owner, id)
    // Comes first because an extension may also have a `connectionId`; its removal is then left to
    // the installer alone.
    if (item.extensionId) await extensions.remove(owner, item.extensionId)
    else if (item.connectionId) {
      await connections.disconnect(owner, item.connectionId)
      await store.remove(owner, CONNECTIONS, item.connectionId)
    }
    await this.#write(owner, { id, recordedAt: now(), item, removed: true })
  }

  /**
   * Looks through the full list, so it fails for an id that isn't shown, such as a removed
   * hand-written server or a directory row that an extension has replaced.
   */
  async #get(owner: string, id: string): Promise<ConnectorItem> {
    const item = (await this.list(owner)).find((listed) => listed.id === id)
    if (!item) throw new Error('没有找到这个连接器。')
    return item
  }

  #record(owner: string, id: string): Promise<LibraryRecord | undefined> {
    return this.#options.store.get(owner, LIBRARY, id)
  }

  /**
   * Replaces the stored record, so a field that the caller leaves out is gone: `remove` drops
   * `configuration` this way.
   */
  async #write(owner: string, record: LibraryRecord): Promise<void> {
    await this.#options.store.put(owner, LIBRARY, record, { replace: true })
  }
}

function serviceItem(
  service: ConnectionItem,
  base: ConnectorItem | undefined,
  record: LibraryRecord | undefined,
  cards: readonly PublicCard[],
): ConnectorItem {
  // The earliest connected card that names the service, or `undefined` without one. Sorting as
  // text gives the order in time for ISO timestamps.
  const [connectedAt] = cards
    .filter(({ state, services }) => state === 'connected' && services.includes(service.id))
    .map(({ createdAt }) => createdAt)
    .sort()
  // The service's live fields override those of the directory or the record. The id is set after
  // both, because the service's own has no prefix: "own" becomes "service:own".
  return {
    ...base,
    ...service,
    id: serviceItemId(service.id),
    connectionId: service.id,
    installed: service.configured || (record !== undefined && !record.removed),
    installedAt: connectedAt ?? base?.installedAt,
    sourceLabel: connectedAt ? '在对话里连接' : (base?.sourceLabel ?? ADDED_BY_USER),
    website: base?.website ?? officialWebsite(service.source),
  }
}

function now(): string {
  return new Date().toISOString()
}

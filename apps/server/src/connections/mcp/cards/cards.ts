/**
 * The life of a card: waiting, then connected, then resumed; or cancelled at any time, for good. Every change is a
 * conditional write on the state and phase that its writer saw, so a late writer changes nothing.
 */
import { randomUUID } from 'node:crypto'
import { ZodError } from 'zod'
import type { ConnectionWait } from '#chat/agents/classmates/types.ts'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { rememberTyped } from '#core/log/index.ts'
import { isSecretField } from '#core/secrets/secret-names.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { head } from '#core/util/text.ts'
import { configText, isLocal, type McpEntry, type McpServers } from '../config/entries.ts'
import type { FieldValues } from '../config/placeholders.ts'
import type { McpConnections } from '../hub/hub.ts'
import { type ConnectionItem, CUSTOM_SERVICE } from '../service/types.ts'
import type { Installations } from './installations.ts'
import { PastedConfigurations, type PastedSummary } from './pasted.ts'
import {
  type CardContext,
  CONNECTION_CARDS,
  type ConnectionCard,
  cardExpired,
  markResumed,
  type PublicCard,
  publicCard,
  swapCard,
} from './types.ts'

interface ConnectionCardsOptions {
  store: Store
  secrets: Secrets
  owner: string
  connections: {
    hub: Pick<McpConnections, 'status' | 'challenge'>
    installations: Pick<Installations, 'reclaimInstallations'>
    checkOwner(owner: string): void
    list(owner: string): Promise<ConnectionItem[]>
    save(owner: string, input: { config: string }): Promise<{ ids: string[]; connections: ConnectionItem[] }>
  }
  changed(serviceId: string): void
}

interface RequestOptions {
  /** The message or the task's prompt that asks. It may hold a pasted configuration. */
  configuration?: string
  /** Refuses a card for "custom" that would have none. */
  requireConfiguration?: boolean
  /** Other services that mean the same. */
  replaces?: readonly string[]
}

export const MAX_CARD_SERVICES = 4
export const MAX_REASON_CHARS = 500

const LIFETIME_MS = 3_600_000
const NO_CONFIGURATION =
  '用户本轮没有提供可读取的 MCP 配置。配置在更早的消息里，就请用户把它连同要求再贴一次。若用户说的是仓库，请用 find_extension 查实际仓库、inspect_extension 读取并 install_extension 自动配置，不要让用户粘贴配置。若前面的连接卡还等着用户，请用户点那张卡。'

export class ConnectionCards {
  readonly #options: ConnectionCardsOptions
  readonly #store: Store
  readonly #pasted: PastedConfigurations
  readonly #locks = new SerialQueues()

  constructor(options: ConnectionCardsOptions) {
    this.#options = options
    this.#store = options.store
    this.#pasted = new PastedConfigurations(options.secrets, options.owner)
  }

  /**
   * The card of this turn or task: a new one, or the one it has. With one of the services connected already, the card
   * is connected and nothing is resumed later. An abort leaves no card waiting.
   */
  async request(
    { owner, agentId, threadId, taskId, userMessageId }: CardContext,
    services: readonly string[],
    reason: string,
    signal?: AbortSignal,
    { replaces = [], ...options }: RequestOptions = {},
  ): Promise<PublicCard> {
    signal?.throwIfAborted()
    const listed = await this.#options.connections.list(owner)
    signal?.throwIfAborted()
    const requested = [...new Set(services)].slice(0, MAX_CARD_SERVICES)
    if (requested.length === 0 || !requested.every((id) => listed.some((item) => item.id === id))) {
      throw new AppError('请先查找真实存在的连接服务。', 422)
    }
    const connected = listed.find(({ id, state }) => requested.includes(id) && state === 'connected')?.id

    const context = { owner, agentId, threadId, taskId, userMessageId }
    const id = sha256Hex(JSON.stringify([owner, agentId, threadId, taskId, userMessageId]))
    return this.#locks.run(`card:${id}`, async () => {
      const stored = await this.#store.get(owner, CONNECTION_CARDS, id)
      signal?.throwIfAborted()
      const reused = stored && (await this.#reuse(stored, requested, connected))
      if (reused) return publicCard(reused)

      const pasted = requested.includes(CUSTOM_SERVICE) ? await this.#keepPasted(id, options) : undefined
      const now = Date.now()
      const card: ConnectionCard = {
        ...context,
        ...pasted,
        id,
        phase: randomUUID(),
        requestedServices: requested,
        services: connected ? [connected] : requested,
        reason: head(reason, MAX_REASON_CHARS),
        state: connected ? 'connected' : 'waiting',
        resumed: connected !== undefined,
        createdAt: new Date(now).toISOString(),
        expiresAt: new Date(now + LIFETIME_MS).toISOString(),
      }
      signal?.throwIfAborted()
      const written = await (stored
        ? swapCard(this.#store, stored, card)
        : this.#store.put(owner, CONNECTION_CARDS, card))
      if (!written) return this.card(owner, id)
      if (signal?.aborted) await this.cancel(owner, id)
      signal?.throwIfAborted()
      if (written.state === 'waiting') await this.withdraw(written, [...awaitedNames(written), ...replaces])
      this.#changed(requested)
      return publicCard(written)
    })
  }

  /**
   * Takes back what earlier turns of the chat have asked for and a later one has asked for again, or needs no more: with
   * two cards connected, the work would go on twice.
   */
  async withdraw({ owner, agentId, threadId, taskId, userMessageId }: CardContext, names: readonly string[]) {
    if (taskId) return
    for (const card of await this.#all(owner)) {
      const isEarlier = card.agentId === agentId && card.threadId === threadId && card.userMessageId !== userMessageId
      if (!isEarlier || card.taskId || card.state !== 'waiting') continue
      if (!awaitedNames(card).some((name) => names.includes(name))) continue
      const withdrawn = await swapCard(this.#store, card, { state: 'cancelled', resumed: true })
      if (withdrawn?.configurationReady) await this.#pasted.forget(card.id)
    }
  }

  /** Fails with 404 when there is none. */
  async card(owner: string, cardId: string): Promise<PublicCard> {
    return publicCard(await this.#require(owner, cardId))
  }

  /** Whether the card was shown for any of these services. A turn that asks for others has no card for them. */
  async isFor(owner: string, cardId: string, services: readonly string[]): Promise<boolean> {
    return isFor(await this.#require(owner, cardId), services)
  }

  /** The cards of the owner, or of one thread, newest first. */
  async list(owner: string, threadId?: string): Promise<PublicCard[]> {
    return (await this.#all(owner))
      .filter((card) => threadId === undefined || card.threadId === threadId)
      .map(publicCard)
  }

  /** How each card stands on which the thread's chat has stopped and not gone on since. */
  async awaitedIn(owner: string, threadId: string): Promise<ConnectionWait[]> {
    return (await this.#store.list(owner, CONNECTION_CARDS))
      .filter((card) => card.threadId === threadId && !card.taskId && !card.resumed)
      .map((card) => (card.state === 'waiting' && cardExpired(card) ? 'cancelled' : card.state))
  }

  /** Fails with 409 unless the user may still connect that service from this card. */
  async checkOpenFor(owner: string, cardId: string, serviceId: string): Promise<void> {
    const card = await this.#require(owner, cardId)
    if (card.services.includes(serviceId) && card.state !== 'cancelled' && !cardExpired(card)) return
    throw new AppError('这张连接卡已失效，请在当前对话重新连接。', 409)
  }

  /**
   * Connects the configuration given here, else the card's own. The card is connected once all its servers are. After a
   * failure it keeps what was pasted, for another key to be typed into it.
   */
  async connectConfiguration(
    owner: string,
    cardId: string,
    text?: string,
    fields: FieldValues = {},
  ): Promise<PublicCard> {
    this.#options.connections.checkOwner(owner)
    for (const [field, value] of Object.entries(fields)) rememberTyped(field, value)
    return this.#locks.run(`configuration:${cardId}`, async () => {
      const card = await this.#store.get(owner, CONNECTION_CARDS, cardId)
      if (!card || card.state === 'cancelled') throw configurationStale()
      const takesConfiguration = card.services.includes(CUSTOM_SERVICE) || card.configurationReady
      if (card.state === 'connected' || !takesConfiguration) return publicCard(card)
      if (cardExpired(card)) throw configurationStale()

      const servers = await this.#pasted.completed(cardId, text, fields)
      const { ids, services, configurationReady } = await this.#saveServers(card, servers)
      if (await swapCard(this.#store, card, { services, allRequired: true, configurationReady })) {
        for (const id of services) await this.complete(id)
      }
      if (!configurationReady) await this.#pasted.forget(cardId)
      this.#changed(ids)
      return this.card(owner, cardId)
    })
  }

  /** The service has been connected: the cards that waited for it are connected, and their work is owed a resume. */
  async complete(serviceId: string): Promise<void> {
    for (const card of await this.#all(this.#options.owner)) {
      if (card.state !== 'waiting' || !card.services.includes(serviceId) || cardExpired(card)) continue
      if (card.allRequired && !(await this.#allConnected(card.services))) continue
      const services = card.allRequired ? card.services : [serviceId]
      const { configurationReady } = card
      const connected = await swapCard(this.#store, card, {
        services,
        state: 'connected',
        ...(configurationReady && { configurationReady: false }),
      })
      if (connected && configurationReady) await this.#pasted.forget(card.id)
    }
    this.#changed([serviceId])
  }

  /**
   * The asker has been told that these services are connected, and goes on by itself. So no card of its task or
   * conversation that they completed starts the work a second time.
   */
  async goneOn({ owner, agentId, threadId, taskId }: CardContext, services: readonly string[]): Promise<void> {
    for (const card of await this.#all(owner)) {
      const sameWork = card.agentId === agentId && card.threadId === threadId && card.taskId === taskId
      if (sameWork && !card.resumed && card.services.some((id) => services.includes(id)))
        await markResumed(this.#store, card)
    }
  }

  /** No work goes on for a cancelled card. What the user has connected stays connected. */
  async cancel(owner: string, cardId: string): Promise<PublicCard> {
    const { connections } = this.#options
    connections.checkOwner(owner)
    const card = await this.#store.compareAndSwap(owner, CONNECTION_CARDS, cardId, {}, { state: 'cancelled' })
    if (!card) throw cardGone()
    if (card.configurationReady) await this.#pasted.forget(cardId)
    await connections.installations.reclaimInstallations(owner)
    this.#changed(card.services)
    return publicCard(card)
  }

  /** The user has stopped the thread's work. */
  async cancelForThread(owner: string, threadId: string): Promise<void> {
    for (const card of await this.#all(owner)) {
      if (card.threadId === threadId && !card.resumed && card.state !== 'cancelled') await this.cancel(owner, card.id)
    }
  }

  /** The chat is deleted. The tasks that it has begun go on, and keep their cards. */
  async cancelForChat(owner: string, threadId: string): Promise<void> {
    const cards = await this.#store.list(owner, CONNECTION_CARDS)
    await this.#cancelAll(cards.filter((card) => card.threadId === threadId && !card.taskId))
  }

  /** `cancelForChat` for the chats whose deletion a kill has cut off. */
  async cancelForDeletedChats(isThere: (threadId: string) => boolean): Promise<void> {
    const cards = await this.#store.list(this.#options.owner, CONNECTION_CARDS)
    const isLeft = ({ state, configurationReady }: ConnectionCard) => state !== 'cancelled' || configurationReady
    await this.#cancelAll(
      cards.filter((card) => card.threadId && !card.taskId && !isThere(card.threadId) && isLeft(card)),
    )
  }

  /** The agent is deleted. */
  async cancelForAgent(owner: string, agentId: string): Promise<void> {
    await this.#cancelAll(await this.#store.listByAgent(owner, CONNECTION_CARDS, agentId))
  }

  /** `undefined` when the stored card has had its time, and a new one takes its id. */
  async #reuse(card: ConnectionCard, requested: string[], connected: string | undefined) {
    if (card.state === 'cancelled') return card
    const isForThese = isFor(card, requested)
    if (connected && card.state === 'waiting') {
      const met = { services: [connected], state: 'connected' as const, resumed: true }
      // It goes on waiting for the others.
      if (!isForThese) return { ...card, ...met }
      const swapped = await swapCard(this.#store, card, met)
      if (swapped) this.#changed([connected])
      return swapped ?? this.#require(card.owner, card.id)
    }
    const asksForMore = card.state === 'connected' && card.resumed && !connected && !isForThese
    return asksForMore || cardExpired(card) ? undefined : card
  }

  async #keepPasted(id: string, options: RequestOptions): Promise<PastedSummary | undefined> {
    const { configuration = '', requireConfiguration } = options
    const pasted = await this.#pasted.keep(id, configuration).catch((error: unknown) => {
      if (requireConfiguration) throw unreadable(error, configuration)
      return undefined
    })
    if (!pasted && requireConfiguration) throw new AppError(NO_CONFIGURATION, 422)
    return pasted
  }

  /** Saves and tries them. `configurationReady` when one has failed that another key might help. */
  async #saveServers(card: ConnectionCard, servers: McpServers) {
    const { ids, connections } = await this.#options.connections.save(card.owner, { config: configText(servers) })
    const failed = connections.filter(({ id, state }) => servers.has(id) && state === 'error')
    const configurationReady = failed.some(({ id }) => !this.#wantsSignIn(id, servers.get(id), card))
    // People paste all that another program has, with what they have switched off there.
    const used = ids.filter((id) => !servers.get(id)?.disabled)
    return { ids, services: used.length > 0 ? used : ids, configurationReady }
  }

  /** No other key would help: the card is then for the saved service, whose sign-in the user opens from it. */
  #wantsSignIn(id: string, entry: McpEntry | undefined, { configurationFields = [] }: ConnectionCard): boolean {
    if (!entry || isLocal(entry) || configurationFields.some((field) => field.startsWith(`${id}.`))) return false
    const named = [...Object.keys(entry.headers), ...new URL(entry.url).searchParams.keys()]
    return !named.some(isSecretField) && this.#options.connections.hub.challenge(id) !== undefined
  }

  async #allConnected(services: readonly string[]): Promise<boolean> {
    const { servers } = await this.#options.connections.hub.status()
    return services.every((id) => servers.some(({ name, connected }) => name === id && connected))
  }

  /** Also those that read cancelled: a kill may have left what was pasted for them. */
  async #cancelAll(cards: readonly ConnectionCard[]): Promise<void> {
    for (const { owner, id, resumed, configurationReady } of cards) {
      if (!resumed || configurationReady) await this.cancel(owner, id)
    }
  }

  #changed([serviceId = CUSTOM_SERVICE]: readonly string[]): void {
    this.#options.changed(serviceId)
  }

  async #all(owner: string): Promise<ConnectionCard[]> {
    this.#options.connections.checkOwner(owner)
    return this.#store.list(owner, CONNECTION_CARDS)
  }

  async #require(owner: string, cardId: string): Promise<ConnectionCard> {
    this.#options.connections.checkOwner(owner)
    const card = await this.#store.get(owner, CONNECTION_CARDS, cardId)
    if (!card) throw cardGone()
    return card
  }
}

/** Saving a pasted configuration puts its servers in the place of "custom". */
function isFor({ services, requestedServices = [] }: ConnectionCard, asked: readonly string[]): boolean {
  return asked.some((id) => services.includes(id) || requestedServices.includes(id))
}

/** The services that it waits for. Those of a pasted configuration have no ids before they are saved. */
function awaitedNames({ services, configuredServices = [] }: ConnectionCard): string[] {
  return [...services.filter((id) => id !== CUSTOM_SERVICE), ...configuredServices]
}

function unreadable(error: unknown, message: string): AppError {
  // Any other JSON, such as what an API has answered.
  if (error instanceof ZodError && !message.includes('mcpServers')) return new AppError(NO_CONFIGURATION, 422)
  // Any other error may quote the configuration, keys included.
  const reason = error instanceof AppError ? error.message : '格式不对，请检查后重新粘贴。'
  return new AppError(`用户粘贴的 MCP 配置读不了：${reason}`, 422)
}

function cardGone(): AppError {
  return new AppError('这张连接卡已经不存在了。', 404)
}

function configurationStale(): AppError {
  return new AppError('这张配置卡已失效，请重新发起连接。', 409)
}

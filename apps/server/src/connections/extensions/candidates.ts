/** What has been found and may be installed. A plan can hold keys, so it is kept as a secret, beside a plain record. */
import { randomUUID } from 'node:crypto'
import { isAbsolute, relative } from 'node:path'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { credentialFieldsFromText } from '#core/secrets/from-text.ts'
import { MissingCredentialError } from '#core/secrets/references.ts'
import type { Secrets } from '#core/secrets/secrets.ts'
import { isFolder, isWithin } from '#core/util/paths.ts'
import { head } from '#core/util/text.ts'
import { candidateIdOf, EXTENSION_CANDIDATES, installationId } from '../mcp/cards/installations.ts'
import { type CardContext, cardExpired, type PublicCard } from '../mcp/cards/types.ts'
import { isLocal, type McpEntry } from '../mcp/config/entries.ts'
import { resolvedConfig } from '../mcp/config/managed.ts'
import { withoutKeys } from '../mcp/config/shown.ts'
import type { Connections } from '../mcp/service/connections.ts'
import { nameWithHost } from '../mcp/service/shown-name.ts'
import { OWN_CATEGORY } from '../mcp/service/types.ts'
import { originOf, requirementsOf, type Values, valuesIn } from './requirements.ts'
import {
  type Candidate,
  type CandidateRecord,
  EXTENSIONS,
  type Find,
  type InstalledExtension,
  type InstallPlan,
  identityOf,
} from './types.ts'

interface CandidatesOptions {
  store: Pick<Store, 'get' | 'put'>
  secrets: Secrets
  connections: Pick<Connections, 'captureConfig' | 'installations' | 'cards'>
}

const CANDIDATES = EXTENSION_CANDIDATES as Kind<CandidateRecord>
const MAX_RUNTIME_CHARS = 60

export class Candidates {
  readonly #options: CandidatesOptions

  constructor(options: CandidatesOptions) {
    this.#options = options
  }

  /** Keeps each find under a new id. */
  async add(owner: string, finds: readonly Find[], origin?: Candidate['origin']): Promise<Candidate[]> {
    const { store, secrets } = this.#options
    const candidates: Candidate[] = []
    for (const find of finds) {
      const plan = { id: randomUUID(), ...find, requirements: find.config ? requirementsOf(find.config) : [] }
      await secrets.set(owner, planSecret(plan.id), JSON.stringify(plan))
      const record = await store.put(owner, CANDIDATES, { ...recordOf(plan), origin })
      candidates.push(await this.#answer(owner, record, plan))
    }
    return candidates
  }

  /** Fails with 404 when its record or its plan is gone. */
  async get(owner: string, id: string): Promise<Candidate> {
    const record = await this.record(owner, id)
    if (!record) throw new AppError('安装项已不存在，请重新解析来源。', 404)
    return this.#answer(owner, record, await this.plan(owner, id))
  }

  record(owner: string, id: string): Promise<CandidateRecord | undefined> {
    return this.#options.store.get(owner, CANDIDATES, id)
  }

  /** Fails with 404 when it is gone. */
  async plan(owner: string, id: string): Promise<InstallPlan> {
    const text = await this.#options.secrets.get(owner, planSecret(id))
    if (text === undefined) throw candidateGone()
    return JSON.parse(text)
  }

  /**
   * The record of this very version, unless its server has been taken out of `mcp.json` since, or its folder is gone:
   * a backup that was restored elsewhere names the old one.
   */
  async installed(owner: string, plan: InstallPlan): Promise<InstalledExtension | undefined> {
    const { extension, entry } = await this.#present(owner, plan)
    if (extension?.version !== plan.version || !isFolder(extension.path)) return undefined
    return entry || !plan.config ? extension : undefined
  }

  /** What an update needn't ask for again. When a saved key has been deleted, it asks for everything. */
  async savedFields(owner: string, plan: InstallPlan): Promise<Values> {
    if (!plan.config || plan.requirements.length === 0) return new Map()
    const { extension, entry } = await this.#present(owner, plan)
    if (!extension?.connectionId || !entry) return new Map()
    try {
      return valuesIn(await resolvedConfig(this.#options.secrets, owner, extension.connectionId, entry), plan.config)
    } catch (error) {
      if (!(error instanceof MissingCredentialError)) throw error
      return new Map()
    }
  }

  /** The values in a text that the user typed themselves. With `mayRefer` it may name any of their secrets. */
  credentialFields(
    owner: string,
    requirements: readonly string[],
    text: string,
    { mayRefer }: { mayRefer: boolean },
  ): Promise<Record<string, string>> {
    return credentialFieldsFromText(mayRefer ? this.#options.secrets : undefined, owner, requirements, text)
  }

  /** The card on which the user fills in what is missing. Installing the candidate completes it. */
  async requestCredentials(context: CardContext, candidate: Candidate, signal: AbortSignal): Promise<PublicCard> {
    const { installations, cards } = this.#options.connections
    const { name, description, kind, source } = candidate
    const id = installationId(candidate.id)
    const service = { id, name, description, kind, source, category: OWN_CATEGORY, authentication: 'none' } as const
    const replaces = await this.#earlierAsked(context, candidate)
    await installations.beginInstallation(context.owner, service)
    try {
      return await cards.request(context, [id], `完成 ${name} 的安装后继续任务`, signal, { replaces })
    } finally {
      await installations.releaseInstallation(context.owner, candidate.id)
    }
  }

  /** The candidate was installed without a card. None that the chat has shown for it starts the work a second time. */
  async wentOn(context: CardContext, candidate: Candidate): Promise<void> {
    const { cards } = this.#options.connections
    await cards.goneOn(context, [installationId(candidate.id)])
    await cards.withdraw(context, await this.#earlierAsked(context, candidate))
  }

  /**
   * Whether the chat waits for nothing but this extension, in this version, since before the user's message. A card of
   * the same turn was made after it.
   */
  async isAwaited({ owner, threadId, userMessageId }: CardContext, candidate: Candidate): Promise<boolean> {
    const cards = await this.#waitingCards(owner, threadId)
    const [card, another] = cards.filter((waiting) => !cardExpired(waiting))
    if (!card || another || card.userMessageId === userMessageId) return false
    const [record] = await this.#awaited(owner, [card])
    return record?.version === candidate.version && isSame(record, candidate)
  }

  /** The chat's waiting installations of the same extension. Each inspection finds it under a new id. */
  async #earlierAsked({ owner, threadId }: CardContext, candidate: Candidate): Promise<string[]> {
    const records = await this.#awaited(owner, await this.#waitingCards(owner, threadId))
    return records.filter((record) => isSame(record, candidate)).map(({ id }) => installationId(id))
  }

  async #waitingCards(owner: string, threadId: string | undefined): Promise<PublicCard[]> {
    return (await this.#options.connections.cards.list(owner, threadId)).filter(({ state }) => state === 'waiting')
  }

  async #awaited(owner: string, cards: readonly PublicCard[]): Promise<CandidateRecord[]> {
    const ids = cards.flatMap(({ services }) => services).flatMap((id) => candidateIdOf(id) ?? [])
    const records = await Promise.all(ids.map((id) => this.record(owner, id)))
    return records.filter((record) => record !== undefined)
  }

  async #answer(owner: string, record: CandidateRecord, plan: InstallPlan): Promise<Candidate> {
    const saved = await this.savedFields(owner, plan)
    return {
      ...record,
      entry: await shownEntry(plan),
      requirements: plan.requirements.filter((name) => !saved.has(name)),
      ...(saved.size > 0 && { savedCredentials: plan.requirements.filter((name) => saved.has(name)) }),
    }
  }

  /** The installed version of the extension, whichever that is, and its server's entry. */
  async #present(owner: string, plan: InstallPlan) {
    const { store, connections } = this.#options
    const extension = await store.get(owner, EXTENSIONS, identityOf(plan))
    const entry = extension?.connectionId ? await connections.captureConfig(owner, extension.connectionId) : undefined
    return { extension, entry }
  }
}

function isSame(record: CandidateRecord, candidate: Candidate): boolean {
  return (['kind', 'source', 'subpath', 'name'] as const).every((member) => record[member] === candidate[member])
}

export function candidateGone(): AppError {
  return new AppError('这个安装项已不存在，请重新解析来源。', 404)
}

function planSecret(candidateId: string): string {
  return `extension-plan-${candidateId}`
}

function recordOf({ root, config, originalId, imported, pinned, ...record }: InstallPlan): CandidateRecord {
  return {
    ...record,
    name: nameWithHost(record.name, config),
    runtime: config && runtimeOf(config),
    address: config && originOf(config),
  }
}

/** A configuration that the user has set up elsewhere may hold keys that nothing shows as such. */
async function shownEntry({ config, root, imported }: InstallPlan): Promise<Candidate['entry']> {
  if (!config || imported) return undefined
  const entry = await withoutKeys(config)
  if (!isLocal(entry)) return { url: entry.url, headers: entry.headers }
  const { command, args, env } = entry
  return { command, args: args.map((arg) => (isAbsolute(arg) && isWithin(root, arg) ? relative(root, arg) : arg)), env }
}

function runtimeOf(entry: McpEntry): string {
  return isLocal(entry)
    ? head(entry.command.replace(/^.*[/\\]/s, ''), MAX_RUNTIME_CHARS)
    : (entry.transportType ?? 'http')
}

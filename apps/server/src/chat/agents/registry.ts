import { randomUUID } from 'node:crypto'
import type { z } from 'zod'
import { jsonb, type Kind, type Query, type SqlValue, type Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Holdings } from './holdings.ts'
import {
  type AgentInput,
  type AgentPatch,
  type AgentProfile,
  agentInputSchema,
  agentPatchSchema,
  agentScope,
  MAX_AGENT_NAME_LENGTH,
} from './profile.ts'

interface AgentsOptions {
  store: Pick<Store, 'query' | 'within' | 'scan' | 'remove' | 'cleanRecord'>
  memories: { copyScope(owner: string, from: string, to: string): Promise<unknown> }
  /** By wing, in the order in which they are asked. */
  holdings(): Record<string, Holdings>
}

/** Stored with an agent's deletion, and kept until every wing has released what it held. */
interface Removal {
  /** The agent's. */
  id: string
  threadIds: readonly string[]
  /** By wing, what its `removeIn` has answered. */
  ids: Record<string, readonly string[] | undefined>
}

const REMOVALS: Kind<Removal> = 'agent-removals'

/** The default agent counts. */
const MAX_AGENTS = 50

const COLUMNS = `id, name, description, persona, look, model_role_overrides as "modelRoleOverrides", hidden, unread,
  created_at as "createdAt", updated_at as "updatedAt"`

type AgentRow = Omit<AgentProfile, 'createdAt' | 'updatedAt'> & { createdAt: Date; updatedAt: Date }

/** Each owner's classmates. The default agent is always there; one that is being deleted is already out of sight. */
export class Agents {
  readonly #options: AgentsOptions
  readonly #removing = new Set<string>()
  readonly #holds = new SerialQueues()

  constructor(options: AgentsOptions) {
    this.#options = options
  }

  /** The default agent, then the others from old to new. */
  async list(owner: string): Promise<AgentProfile[]> {
    const agents = await this.#profiles(
      `select ${COLUMNS} from agents where owner = $1 order by id <> $2, created_at, id collate "C"`,
      [owner, DEFAULT_AGENT],
    )
    if (agents[0]?.id !== DEFAULT_AGENT) agents.unshift(await this.required(owner, DEFAULT_AGENT))
    return agents.filter(({ id }) => !this.#removing.has(keyOf(owner, id)))
  }

  async get(owner: string, agentId: string): Promise<AgentProfile | undefined> {
    const agent = await this.#stored(owner, agentId)
    if (agent || agentId !== DEFAULT_AGENT) return this.#removing.has(keyOf(owner, agentId)) ? undefined : agent
    await this.ensureDefault(owner)
    return this.#stored(owner, agentId)
  }

  async required(owner: string, agentId: string): Promise<AgentProfile> {
    const agent = await this.get(owner, agentId)
    if (!agent) throw notFound()
    return agent
  }

  async ensureDefault(owner: string): Promise<void> {
    await this.#options.store.query(
      'insert into agents (owner, id, name, description) values ($1, $2, $3, $4) on conflict do nothing',
      [owner, DEFAULT_AGENT, zhCN.agents.defaultName, zhCN.agents.defaultDescription],
    )
  }

  async create(owner: string, input: z.input<typeof agentInputSchema>): Promise<AgentProfile> {
    return this.insert(owner, randomUUID(), agentInputSchema.parse(input))
  }

  async insert(owner: string, id: string, input: AgentInput): Promise<AgentProfile> {
    const { name, description, persona, look, modelRoleOverrides } = this.#options.store.cleanRecord(owner, input)
    await this.ensureDefault(owner)
    const [agent] = await this.#profiles(
      `insert into agents (owner, id, name, description, persona, look, model_role_overrides)
       select $1, $2, $3, $4, $5, $6::jsonb, $7::jsonb where (select count(*) from agents where owner = $1) < $8
       returning ${COLUMNS}`,
      [owner, id, name, description, persona, jsonb(look), jsonb(modelRoleOverrides), MAX_AGENTS],
    )
    if (!agent) throw new AppError(zhCN.agents.tooMany(MAX_AGENTS), 409, 'AGENT')
    return agent
  }

  /** Writes only what the patch names, so two changes at once both hold. `hidden` and `unread` leave `updatedAt`. */
  async update(owner: string, agentId: string, patch: AgentPatch): Promise<AgentProfile> {
    const { hidden, unread, ...profile } = agentPatchSchema.parse(patch)
    const { name, description, persona, look, modelRoleOverrides } = this.#options.store.cleanRecord(owner, profile)
    const edited = Object.values(profile).some((value) => value !== undefined)
    await this.required(owner, agentId)
    const [agent] = await this.#profiles(
      `update agents set name = coalesce($3, name), description = coalesce($4, description),
         persona = coalesce($5, persona), look = coalesce($6::jsonb, look),
         model_role_overrides = coalesce($7::jsonb, model_role_overrides),
         hidden = coalesce($8, hidden), unread = coalesce($9, unread),
         updated_at = case when $10 then now() else updated_at end
       where owner = $1 and id = $2 returning ${COLUMNS}`,
      [owner, agentId, name, description, persona, jsonb(look), jsonb(modelRoleOverrides), hidden, unread, edited],
    )
    if (!agent) throw notFound()
    return agent
  }

  /** The copy has the profile and the memories, but none of the threads, tasks and routines. */
  async clone(owner: string, agentId: string): Promise<AgentProfile> {
    const source = await this.required(owner, agentId)
    const name = head(zhCN.agents.copyName(source.name), MAX_AGENT_NAME_LENGTH)
    const copy = await this.insert(owner, randomUUID(), { ...source, name })
    await this.#options.memories.copyScope(owner, agentScope(source.id), agentScope(copy.id))
    return copy
  }

  /** For making something that goes with the agent: its removal waits for `work`. Fails with 404 when it is too late. */
  holding<T>(owner: string, agentId: string, work: () => Promise<T>): Promise<T> {
    return this.#holds.run(keyOf(owner, agentId), () => this.required(owner, agentId).then(work))
  }

  /** Hides the agent from new work, for one caller at a time, until the answered function is called. */
  async beginRemoval(owner: string, agentId: string): Promise<() => void> {
    if (agentId === DEFAULT_AGENT) throw new AppError(zhCN.agents.defaultKept, 409, 'AGENT')
    if (!(await this.#stored(owner, agentId))) throw notFound()
    const key = keyOf(owner, agentId)
    if (this.#removing.has(key)) throw new AppError(zhCN.agents.removing, 409, 'AGENT')
    this.#removing.add(key)
    await this.#holds.run(key, async () => {})
    return () => this.#removing.delete(key)
  }

  /** Deletes the agent and every wing's rows of it, inside the transaction of `query`. `finishRemovals` comes after. */
  async removeIn(query: Query, owner: string, agentId: string, threadIds: readonly string[] = []): Promise<void> {
    // First, as a scrub of credentials locks it before the wings' rows: the two would deadlock on an external server.
    await query('delete from agents where owner = $1 and id = $2', [owner, agentId])
    const removal: Removal = { id: agentId, threadIds, ids: {} }
    for (const [wing, { removeIn }] of Object.entries(this.#options.holdings())) {
      removal.ids[wing] = await removeIn?.(query, { owner, agentId, threadIds })
    }
    await this.#options.store.within(query).put(owner, REMOVALS, removal)
  }

  /** Releases what deleted agents have left outside their rows. A failure is logged, and left to the next call. */
  async finishRemovals(): Promise<void> {
    const { store, holdings } = this.#options
    for (const { owner, value } of await store.scan(REMOVALS)) {
      const { id: agentId, threadIds, ids } = value
      let finished = true
      for (const [wing, { release }] of Object.entries(holdings())) {
        await release?.({ owner, agentId, threadIds }, ids[wing] ?? []).catch((error) => {
          finished = false
          backgroundFailure('agent removal', error)
        })
      }
      if (finished) await store.remove(owner, REMOVALS, agentId)
    }
  }

  async #stored(owner: string, agentId: string): Promise<AgentProfile | undefined> {
    const [agent] = await this.#profiles(`select ${COLUMNS} from agents where owner = $1 and id = $2`, [owner, agentId])
    return agent
  }

  async #profiles(sql: string, params: SqlValue[]): Promise<AgentProfile[]> {
    const { rows } = await this.#options.store.query<AgentRow>(sql, params)
    return rows.map((row) => ({
      ...row,
      createdAt: row.createdAt.toISOString(),
      updatedAt: row.updatedAt.toISOString(),
    }))
  }
}

function keyOf(owner: string, agentId: string): string {
  return JSON.stringify([owner, agentId])
}

function notFound(): AppError {
  return new AppError(zhCN.agents.notFound, 404, 'AGENT')
}

/** How the window presents the assistant. Maintenance looks after every owner who has this record. */
import { z } from 'zod'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

/** The record kind that the identity shares with the feed's state. */
export const AGENT_SETTINGS = 'agent-settings'
const IDENTITIES: Kind<Identity> = AGENT_SETTINGS

export const identitySchema = z.object({
  name: z.string().trim().min(1).max(80),
  tone: z.enum(['warm', 'concise', 'thoughtful']),
  avatar: z.enum(['sky', 'sand', 'lilac']).optional(),
})

export interface Identity extends z.output<typeof identitySchema> {
  id: 'identity'
  /** When the owner's ideas were last refreshed. */
  lastIdeasAt?: string
}

const FIRST_IDENTITY: Identity = { id: 'identity', name: '墨萤同学', tone: 'warm' }

export async function ensureIdentity(store: Pick<Store, 'insertIfAbsent'>, owner: string): Promise<void> {
  await store.insertIfAbsent(owner, IDENTITIES, FIRST_IDENTITY)
}

export async function readIdentity(store: Pick<Store, 'insertIfAbsent' | 'get'>, owner: string): Promise<Identity> {
  await ensureIdentity(store, owner)
  return (await store.get(owner, IDENTITIES, FIRST_IDENTITY.id)) ?? FIRST_IDENTITY
}

/** What the patch leaves out stays as it is. */
export async function updateIdentity(
  store: Pick<Store, 'insertIfAbsent' | 'compareAndSwap'>,
  owner: string,
  patch: Partial<Identity>,
): Promise<Identity> {
  await ensureIdentity(store, owner)
  const identity = await store.compareAndSwap(owner, IDENTITIES, FIRST_IDENTITY.id, {}, patch)
  if (!identity) throw new AppError(zhCN.tasks.identityChanged, 409)
  return identity
}

export async function allIdentities(store: Pick<Store, 'scan'>) {
  const settings = await store.scan(IDENTITIES)
  return settings.filter(({ value }) => value.id === FIRST_IDENTITY.id)
}

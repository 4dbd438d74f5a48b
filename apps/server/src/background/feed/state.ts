/** What the feed remembers of each owner: the topics, and how its last runs went. */
import type { Kind, Store } from '#core/db/store.ts'
import { AGENT_SETTINGS } from '../overview/identity.ts'

export type RunKind = 'digest' | 'ideas'

/** For each kind: when a run last succeeded, when one last ended, and why it failed (empty when it didn't). */
type RunHistory = Partial<Record<`${RunKind}${'At' | 'TriedAt' | 'Error'}`, string>>

export interface FeedRecord extends RunHistory {
  id: 'feed'
  topics: string
  /** Whether a model has guessed the topics, since the user has given none. */
  topicsGuessed?: boolean
}

const FEEDS: Kind<FeedRecord> = AGENT_SETTINGS
const FIRST_RECORD: FeedRecord = { id: 'feed', topics: '' }

export async function readFeed(store: Pick<Store, 'get'>, owner: string): Promise<FeedRecord> {
  return (await store.get(owner, FEEDS, FIRST_RECORD.id)) ?? FIRST_RECORD
}

/** Merges, so that a run's end and a change of topics don't undo each other. */
export async function writeFeed(
  store: Pick<Store, 'insertIfAbsent' | 'compareAndSwap'>,
  owner: string,
  patch: Partial<FeedRecord>,
  expected: Partial<FeedRecord> = {},
): Promise<void> {
  await store.insertIfAbsent(owner, FEEDS, FIRST_RECORD)
  await store.compareAndSwap(owner, FEEDS, FIRST_RECORD.id, expected, patch)
}

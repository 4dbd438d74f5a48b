/** Each owner's digest of articles and a model's ideas: when they are renewed, and how that went. */
import type { Store } from '#core/db/store.ts'
import type { EventBus } from '#core/events/bus.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { redactText } from '#core/log/index.ts'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { known } from './ask.ts'
import { DIGEST, type DigestPost, type DigestServices, type FailedSearches, runDigest } from './digest.ts'
import { type FeedRecord, type RunKind, readFeed, writeFeed } from './state.ts'
import { runIdeas, type SuggestionServices } from './suggestions.ts'

export interface FeedServices extends DigestServices, SuggestionServices {
  store: DigestServices['store'] & SuggestionServices['store'] & Pick<Store, 'listByStatus'>
  events: Pick<EventBus, 'publish'>
}

type FeedState = Omit<FeedRecord, 'id'> & Record<`${RunKind}Running`, boolean>

const RENEW_AFTER_MS = 24 * 60 * 60_000
const RETRY_AFTER_MS = 60 * 60_000
const MAX_POSTS = 30

export class Feed {
  readonly #services: FeedServices
  /** The runs of this process, each with whether another is to follow it. */
  readonly #running = new Map<string, { again: boolean }>()
  readonly #failedSearches: FailedSearches = new Map()

  constructor(services: FeedServices) {
    this.#services = services
  }

  async state(owner: string): Promise<FeedState> {
    const { id, ...record } = await readFeed(this.#services.store, owner)
    // An error without a time is from before errors were stored for the user's eyes.
    const shown = (error?: string, at?: string) => error && (at ? redactText(error) : zhCN.feed.failedEarlier)
    return {
      ...record,
      digestError: shown(record.digestError, record.digestTriedAt),
      ideasError: shown(record.ideasError, record.ideasTriedAt),
      digestRunning: this.#isRunning(owner, 'digest'),
      ideasRunning: this.#isRunning(owner, 'ideas'),
    }
  }

  /** Newest first. */
  async posts(owner: string): Promise<DigestPost[]> {
    const posts = await this.#services.store.listByStatus(owner, DIGEST, 'new')
    return posts.sort((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt)).slice(0, MAX_POSTS)
  }

  /** Starts a digest on the new topics. Answers the state from before that. */
  async setTopics(owner: string, topics: string): Promise<FeedState> {
    const outdatesRun = this.#isRunning(owner, 'digest')
    await writeFeed(this.#services.store, owner, { topics: topics.trim(), topicsGuessed: false })
    const state = await this.state(owner)
    if (state.topics || outdatesRun) this.start(owner, 'digest')
    return state
  }

  async dismiss(owner: string, id: string): Promise<void> {
    await this.#services.store.compareAndSwap(owner, DIGEST, id, { status: 'new' }, { status: 'dismissed' })
  }

  /** Starts a run in the background. However often that is asked for during a run, one more follows. */
  start(owner: string, kind: RunKind): void {
    const run = this.#running.get(keyOf(owner, kind))
    if (run) run.again = true
    else void this.#run(owner, kind)
  }

  /** An owner of whom nothing is known gets neither. */
  async startDue(owner: string): Promise<void> {
    const state = await this.state(owner)
    const hasMemories = async (agentId?: string) => (await known(this.#services, owner, agentId)).length > 0
    if (isDue(state, 'digest') && (state.topics || (await hasMemories()))) this.start(owner, 'digest')
    if (!isDue(state, 'ideas')) return
    const { tasks, goals } = await this.#services.context(owner)
    if (tasks.length > 0 || goals.length > 0 || (await hasMemories(DEFAULT_AGENT))) this.start(owner, 'ideas')
  }

  /** Never fails: how it went is in the state. */
  async #run(owner: string, kind: RunKind): Promise<void> {
    const { store, events } = this.#services
    const run = { again: false }
    this.#running.set(keyOf(owner, kind), run)
    events.publish(owner, 'feed.updated', { id: kind, running: true })

    const ended =
      kind === 'digest' ? runDigest(this.#services, owner, this.#failedSearches) : runIdeas(this.#services, owner)
    const error = await ended.then(
      () => '',
      (failure: unknown) => redactText(messageOf(failure)) || zhCN.feed.failedEarlier,
    )
    const now = new Date().toISOString()
    const history = { [`${kind}At`]: error ? undefined : now, [`${kind}TriedAt`]: now, [`${kind}Error`]: error }
    // When this fails, the run only counts as due again.
    await writeFeed(store, owner, history).catch(() => {})

    this.#running.delete(keyOf(owner, kind))
    events.publish(owner, 'feed.updated', { id: kind, running: false })
    if (run.again) this.start(owner, kind)
  }

  #isRunning(owner: string, kind: RunKind): boolean {
    return this.#running.has(keyOf(owner, kind))
  }
}

function isDue(state: FeedState, kind: RunKind): boolean {
  const succeededAt = state[`${kind}At`]
  const [since, waitMs] = state[`${kind}Error`]
    ? [state[`${kind}TriedAt`] ?? succeededAt, RETRY_AFTER_MS]
    : [succeededAt, RENEW_AFTER_MS]
  // The last run lies ahead once a clock that was wrong has been corrected.
  return !state[`${kind}Running`] && (!since || Math.abs(Date.now() - Date.parse(since)) > waitMs)
}

function keyOf(owner: string, kind: RunKind): string {
  return `${owner}:${kind}`
}

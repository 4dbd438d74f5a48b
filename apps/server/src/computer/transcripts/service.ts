/** What the user does with transcripts. What is no transcript of theirs fails with 404. */
import { randomUUID } from 'node:crypto'
import type { Query, Store } from '#core/db/store.ts'
import { log } from '#core/log/index.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { messageOf } from '#core/util/text.ts'
import type { JobServices } from './job.ts'
import { TranscriptJobs } from './queue.ts'
import {
  ACTIVE_STATUSES,
  changeTranscript,
  found,
  type NewTranscript,
  TRANSCRIPTS,
  type Transcript,
} from './records.ts'
import { connected, type VoiceEngine } from './voice.ts'

interface TranscriptsOptions extends JobServices {
  store: JobServices['store'] &
    Pick<Store, 'list' | 'listByAgent' | 'listByStatus' | 'listByThreadId' | 'scanByStatus' | 'put' | 'remove'>
}

export class Transcripts {
  readonly #store: TranscriptsOptions['store']
  readonly #voice?: VoiceEngine
  readonly #jobs: TranscriptJobs
  readonly #creations = new SerialQueues()

  constructor(options: TranscriptsOptions) {
    this.#store = options.store
    this.#voice = options.voice
    this.#jobs = new TranscriptJobs(options)
  }

  /** Goes on with what the last server left unfinished. Never fails. */
  async start(): Promise<void> {
    if (!this.#voice) return
    try {
      const active = await this.#store.scanByStatus(TRANSCRIPTS, ACTIVE_STATUSES)
      for (const [owner, owned] of Map.groupBy(active, ({ owner }) => owner)) {
        const transcripts = owned.map(({ value }) => value)
        this.#jobs.resume(owner, transcripts)
      }
    } catch (error) {
      log('warn', 'Transcript resume:', { error: messageOf(error) })
    }
  }

  stop(): Promise<void> {
    return this.#jobs.stop()
  }

  /** Last changed first. It also resumes the active ones, so that none is shown as running while nothing runs it. */
  async list(owner: string, { agentId, threadId }: { agentId?: string; threadId?: string }): Promise<Transcript[]> {
    const active = ACTIVE_STATUSES.map((status) => this.#store.listByStatus(owner, TRANSCRIPTS, status))
    this.#jobs.resume(owner, (await Promise.all(active)).flat())
    const all = await (threadId
      ? this.#store.listByThreadId(owner, TRANSCRIPTS, threadId)
      : this.#store.list(owner, TRANSCRIPTS))
    return all.filter((one) => !agentId || one.agentId === agentId)
  }

  async get(owner: string, id: string): Promise<Transcript> {
    return found(await this.#store.get(owner, TRANSCRIPTS, id))
  }

  /** Replaces any transcript of the same post in the same thread. 503 without a speech engine. */
  async create(owner: string, given: NewTranscript): Promise<Transcript> {
    connected(this.#voice)
    return this.#creations.run('all', async () => {
      for (const old of await this.#store.listByAgent(owner, TRANSCRIPTS, given.agentId)) {
        if (old.sourceUrl === given.sourceUrl && old.threadId === given.threadId) await this.#discard(owner, old.id)
      }
      const now = new Date().toISOString()
      const transcript = await this.#store.put(owner, TRANSCRIPTS, {
        ...given,
        id: randomUUID(),
        status: 'queued',
        doneMs: 0,
        segments: [],
        ranges: [],
        createdAt: now,
        updatedAt: now,
      })
      this.#jobs.enqueue(owner, transcript.id)
      return transcript
    })
  }

  /** Pauses or resumes. What is complete stays so, and what has failed can't be paused. */
  async setStatus(owner: string, id: string, wanted: 'paused' | 'queued'): Promise<Transcript> {
    if (wanted === 'queued') connected(this.#voice)
    const written = found(
      await changeTranscript(this.#store, owner, id, ({ status }) => {
        if (status === 'complete' || (status === 'failed' && wanted === 'paused')) return {}
        return wanted === 'queued' ? { status: wanted, error: '' } : { status: wanted }
      }),
    )

    let latest: Transcript | undefined = written
    if (written.status === 'paused') {
      this.#jobs.cancel(id)
      // A resume that came between the write and the cancel found the job running, and left it at that.
      latest = await this.#store.get(owner, TRANSCRIPTS, id)
    }
    if (latest?.status === 'queued') this.#jobs.enqueue(owner, id)
    return written
  }

  async remove(owner: string, id: string): Promise<void> {
    await this.get(owner, id)
    await this.#discard(owner, id)
  }

  /** Deletes the agent's transcripts. Answers the ids to give to `cancel` after the commit. */
  async removeAgentIn(query: Query, owner: string, agentId: string): Promise<string[]> {
    const { rows } = await query<{ id: string }>(
      'delete from records where owner = $1 and kind = $2 and agent_id = $3 returning id',
      [owner, TRANSCRIPTS, agentId],
    )
    return rows.map(({ id }) => id)
  }

  cancel(ids: readonly string[]): void {
    for (const id of ids) this.#jobs.cancel(id)
  }

  #discard(owner: string, id: string): Promise<void> {
    this.#jobs.cancel(id)
    return this.#store.remove(owner, TRANSCRIPTS, id)
  }
}

/** What the tools of one run share: the newest copy of the task, the order of their writes, and how the run is to end. */
import type { Store } from '#core/db/store.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { LostLeaseError, type RunResult, type TaskRunContext } from '../tasks/run.ts'
import type { EvidenceItem, Task, TaskState } from '../tasks/types.ts'

const MAX_PROGRESS = 12_000

export class AgentRun {
  readonly owner: string
  /**
   * The worker's, except that a failure also aborts its signal. The model loop would hand a lost lease to the model
   * as a tool's error, and go on.
   */
  readonly context: TaskRunContext
  /** The names of all tools that the model has called in this run. */
  readonly called = new Set<string>()
  readonly #store: Pick<Store, 'cleanRecord'>
  readonly #end = new AbortController()
  readonly #writes = new SerialQueues()
  readonly #sharedCalls = new Set<Promise<unknown>>()
  #heldBack: Promise<unknown> | undefined
  #task: Task
  #outcome: RunResult | undefined
  #failure: { error: unknown } | undefined
  #written = ''

  constructor(store: Pick<Store, 'cleanRecord'>, owner: string, task: Task, given: TaskRunContext) {
    this.#store = store
    this.owner = owner
    this.#task = task
    const halt = (error: unknown): never => {
      this.#failure ??= { error }
      this.#end.abort('cancelled')
      throw error
    }
    this.context = {
      signal: AbortSignal.any([given.signal, this.#end.signal]),
      guard: () => given.guard().catch(halt),
      checkpoint: (patch) => given.checkpoint(patch).catch(halt),
      event: (...event) =>
        given.event(...event).catch((error) => (error instanceof LostLeaseError ? halt(error) : Promise.reject(error))),
    }
  }

  get task(): Task {
    return this.#task
  }

  /** Once there is one, no tool acts any more. */
  get outcome(): RunResult | undefined {
    return this.#outcome
  }

  /** The first one counts. */
  settle(outcome: RunResult): void {
    this.#outcome ??= outcome
  }

  /** A step's calls start side by side. Whatever changes the task takes its turn, or one would undo another. */
  inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.#writes.run('task', work)
  }

  /** A call of a tool that tasks share with the chat. It takes no turn until it has a card to show. */
  sharedCall<T>(call: Promise<T>): Promise<T> {
    this.#sharedCalls.add(call)
    return call.finally(() => this.#sharedCalls.delete(call))
  }

  /** A call of one of the task's own tools. They take their turns in the order of the calls, held back or not. */
  ownCall<T>(work: () => Promise<T>): Promise<T> {
    return this.#heldBack?.then(() => this.inTurn(work)) ?? this.inTurn(work)
  }

  /** Own calls from here on wait for the shared calls that are under way. Not in turn: those may need one. */
  holdBackOwnCalls(): void {
    if (this.#sharedCalls.size > 0) this.#heldBack = Promise.allSettled([this.#heldBack, ...this.#sharedCalls])
  }

  /** Call it only in turn, like the three below. */
  async save(patch: Partial<Task>): Promise<void> {
    this.#task = await this.context.checkpoint(patch)
  }

  saveState(change: TaskState): Promise<void> {
    return this.save({ state: { ...this.#task.state, ...change } })
  }

  addEvidence(items: readonly EvidenceItem[]): Promise<void> {
    return this.save({ evidence: [...this.#task.evidence, ...items] })
  }

  addArtifact(id: string): Promise<void> {
    return this.save({ artifactIds: [...new Set([...this.#task.artifactIds, id])] })
  }

  /** At most so much of a text, cleaned before the cut: half a credential isn't recognised. */
  excerpt(text: string, most: number): string {
    return head(this.#store.cleanRecord(this.owner, text), most)
  }

  /** Keeps what the model has written. A failure waits for the end of the run. */
  noteProgress(piece: string): void {
    this.inTurn(async () => {
      this.#written += this.#written ? `\n\n${piece}` : piece
      await this.context.event('step', zhCN.tasks.agentUpdate, this.excerpt(piece, MAX_PROGRESS))
      await this.saveState({ lastUpdate: this.excerpt(this.#written, MAX_PROGRESS) })
    }).catch((error: unknown) => {
      this.#failure ??= { error }
    })
  }

  /** Waits for every write, and aborts the signal. Fails with the first failure of the lease or of a progress write. */
  async end(): Promise<void> {
    await this.#writes.idle()
    this.#end.abort('complete')
    if (this.#failure) throw this.#failure.error
  }
}

/**
 * One operation at a time uses an owner's computer; a second is refused at once, and agents try again. Every change of
 * the lease is one conditional write. It is never renewed, so after a kill it frees itself by expiring.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError, NotNowError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { MAX_TIMEOUT_SECONDS } from './commands.ts'

export interface ComputerLease {
  id: 'lease'
  token: string
  /** The time in milliseconds since the epoch; 0 once released. */
  expiresAt: number
  /** Only under a command may somebody else stop the computer. */
  operation: 'command' | 'operation'
  /** The holder's work has returned. */
  executorDone: boolean
  /** A stop has begun. The lease is then released by the stop or the holder, whichever finishes last. */
  stopping: boolean
  stopAttempt: string
  stopInFlight: boolean
  /** Without this a stopping lease is held until it expires: something may still be running. */
  stopConfirmed: boolean
}

/** Another operation uses the computer. */
export class ComputerBusyError extends NotNowError {
  constructor() {
    super(texts.busy)
  }
}

const KIND: Kind<ComputerLease> = 'computer-state'
const LIFETIME_MS = 180_000
/** So that a lease can't expire under a command that keeps to its time limit. */
const COMMAND_MARGIN_MS = 30_000
const LONGEST_MS = MAX_TIMEOUT_SECONDS * 1000 + COMMAND_MARGIN_MS
/** Outlasts what a server that was killed has held, unless that was a long command. */
const PATIENCE_MS = LIFETIME_MS + 5000
const RETRY_MS = 250
const texts = zhCN.computerErrors

/**
 * For the start of a server on the user's own Mac: nobody holds a lease that is found then. The command of a server that
 * was killed may still be running, but there it is one program among the user's others. In a container its lease expires.
 */
export async function freeLeases(store: Pick<Store, 'query'>): Promise<void> {
  await store.query(`update records set data = data || '{"expiresAt": 0}' where kind = $1`, [KIND])
}

/** Begins the work anew while the computer is busy, for three minutes or so. Agents can't come back later. */
export async function whenFree<T>(work: () => Promise<T>): Promise<T> {
  const deadline = Date.now() + PATIENCE_MS
  for (;;) {
    try {
      return await work()
    } catch (error) {
      if (!(error instanceof ComputerBusyError) || Date.now() > deadline) throw error
    }
    await sleep(RETRY_MS)
  }
}

export class ComputerLeases {
  readonly #store: Store
  readonly #closing = new AbortController()
  readonly #underWay = new Set<Promise<unknown>>()

  constructor(store: Store) {
    this.#store = store
  }

  /** Runs the work under the owner's lease, or fails with 409. A command gives its time limit. */
  exclusive<T>(owner: string, work: (lease: ComputerLease) => Promise<T>, command?: { timeoutMs: number }): Promise<T> {
    return this.#unlessClosed(async () => {
      const lease = await this.#acquire(owner, command)
      try {
        return await work(lease)
      } finally {
        await this.#release(owner, lease.token)
      }
    })
  }

  /** Aborted when the server stops. Work that may take long has to end then. */
  get closing(): AbortSignal {
    return this.#closing.signal
  }

  /** Gives no more leases and waits for those that are held: the next start must not find one that nobody holds. */
  async close(): Promise<void> {
    this.#closing.abort()
    await Promise.allSettled(this.#underWay)
  }

  async live(owner: string): Promise<ComputerLease | undefined> {
    const lease = await this.#store.get(owner, KIND, 'lease')
    return lease && isHeld(lease) ? lease : undefined
  }

  /** The user's stop: of an idle computer, under a command, or again after a stop that failed. Fails as `stop` does. */
  stopForUser(owner: string, stop: () => Promise<void>): Promise<void> {
    return this.#unlessClosed(async () => {
      const held = await this.live(owner)
      if (held && (held.stopInFlight || (held.operation !== 'command' && !held.stopping))) {
        throw new AppError(texts.busyStop, 409)
      }
      const began = await this.stopUnder(owner, held ?? (await this.#acquire(owner)), stop)
      if (!began) throw new AppError(texts.busyStopAgain, 409)
    })
  }

  /** `false`, and nothing is stopped, when another stop has begun since the lease was read. Fails as `stop` does. */
  async stopUnder(owner: string, lease: ComputerLease, stop: () => Promise<void>): Promise<boolean> {
    const { token, stopping, stopAttempt } = lease
    const attempt = { token, stopAttempt: randomUUID() }
    const begun = { stopping: true, stopInFlight: true, stopConfirmed: false, expiresAt: Date.now() + LIFETIME_MS }
    if (!(await this.#swap(owner, { token, stopping, stopAttempt }, { ...attempt, ...begun }))) return false
    try {
      await stop()
    } catch (error) {
      await this.#swap(owner, attempt, { stopInFlight: false })
      throw error
    }
    await this.#swap(owner, attempt, { stopInFlight: false, stopConfirmed: true })
    await this.#releaseStopped(owner, token)
    return true
  }

  async #unlessClosed<T>(work: () => Promise<T>): Promise<T> {
    if (this.closing.aborted) throw new NotNowError(texts.interruptedBeforeRun)
    const done = work()
    this.#underWay.add(done)
    return done.finally(() => this.#underWay.delete(done))
  }

  async #acquire(owner: string, command?: { timeoutMs: number }): Promise<ComputerLease> {
    const last = await this.#store.get(owner, KIND, 'lease')
    if (last && isHeld(last)) throw new ComputerBusyError()
    const lease: ComputerLease = {
      id: 'lease',
      token: randomUUID(),
      expiresAt: Date.now() + Math.max(LIFETIME_MS, (command?.timeoutMs ?? 0) + COMMAND_MARGIN_MS),
      operation: command ? 'command' : 'operation',
      executorDone: !command,
      stopping: false,
      stopAttempt: '',
      stopInFlight: false,
      stopConfirmed: false,
    }
    const taken = last
      ? await this.#swap(owner, { token: last.token, expiresAt: last.expiresAt }, lease)
      : await this.#store.insertIfAbsent(owner, KIND, lease)
    if (!taken) throw new ComputerBusyError()
    return lease
  }

  async #release(owner: string, token: string): Promise<void> {
    if (await this.#swap(owner, { token, stopping: false }, { executorDone: true, expiresAt: 0 })) return
    await this.#swap(owner, { token }, { executorDone: true })
    await this.#releaseStopped(owner, token)
  }

  async #releaseStopped(owner: string, token: string): Promise<void> {
    const bothDone = { token, stopping: true, stopConfirmed: true, stopInFlight: false, executorDone: true }
    await this.#swap(owner, bothDone, { expiresAt: 0 })
  }

  #swap(owner: string, expected: Partial<ComputerLease>, change: Partial<ComputerLease>) {
    return this.#store.compareAndSwap(owner, KIND, 'lease', expected, change)
  }
}

/** A lease that ends later than any could has been taken while the clock was ahead, by a server that was killed. */
function isHeld({ expiresAt }: ComputerLease): boolean {
  const left = expiresAt - Date.now()
  return left > 0 && left <= LONGEST_MS
}

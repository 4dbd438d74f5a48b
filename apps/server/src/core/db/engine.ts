/**
 * The embedded engine, made quick for short statements, and made to say so when it has crashed, as it does when its log
 * can't be written to a full disk. Its library takes no notice of that: the statement answers no rows and no error, or
 * the next one waits for a lock that is never released, at full speed and with the whole thread.
 */
import { PGlite, type PGliteOptions, protocol } from '@electric-sql/pglite'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { backgroundFailure } from '../log/index.ts'

/** The status with which the engine leaves a statement that has failed in the ordinary way. */
const STATEMENT_FAILED = 100
/** Statements beyond so many are planned at each use. */
const MAX_PREPARED = 500

class DatabaseCrashError extends Error {
  override readonly name = 'DatabaseCrashError'

  constructor(cause: unknown) {
    super('The database has crashed. See that the disk has room, then start the server again.', { cause })
  }
}

/** After a crash every statement fails with `DatabaseCrashError`. The next start recovers, as after a kill. */
export class Engine extends PGlite {
  /** The names of the prepared statements, by their text. */
  readonly #prepared = new Map<string, string>()
  #crash?: DatabaseCrashError

  static async open(options: PGliteOptions): Promise<Engine> {
    const engine = new Engine(options)
    // All that it says itself is "Aborted()" and the like. Who takes that for a broken database deletes the folder.
    await engine.waitReady.catch((cause: unknown) => {
      throw new Error(zhCN.server.databaseUnavailable, { cause })
    })
    engine.#watch()
    return engine
  }

  /**
   * A whole statement in one exchange, where `query` takes six; one at a time. Planning is much of a short statement's
   * time, so those with values stay prepared. The engine plans them anew once the upkeep has looked at their table, and
   * at each use where no single plan fits all values.
   */
  async exchange(text: string, values: (string | null)[] = []) {
    if (this.closed) throw new Error('The database is closed')
    const { serialize } = protocol
    const prepared = this.#prepared
    const known = prepared.get(text)
    const name = known ?? (values.length > 0 && prepared.size < MAX_PREPARED ? `s${prepared.size}` : '')
    const replies = await this.execProtocolStream(
      Buffer.concat([
        // A statement that failed at its first use may have left the name taken.
        ...(known ? [] : [serialize.close({ type: 'S', name }), serialize.parse({ text, name })]),
        serialize.bind({ statement: name, values }),
        serialize.describe({ type: 'P' }),
        serialize.execute({}),
        serialize.sync(),
      ]),
    )
    if (name) prepared.set(text, name)
    return replies
  }

  override execProtocolRawSync(message: Uint8Array): Uint8Array {
    if (this.#crash) throw this.#crash
    return super.execProtocolRawSync(message)
  }

  /** A crashed engine is left as it is: closing would write what it holds in memory over sound files. */
  override async close(): Promise<void> {
    if (!this.#crash) await super.close()
  }

  #watch(): void {
    const module = this.Module
    const readMessage = module._PostgresMainLoopOnce
    module._PostgresMainLoopOnce = () => {
      try {
        readMessage()
      } catch (thrown) {
        if (Object(thrown).status !== STATEMENT_FAILED) this.#abandon(thrown)
        throw thrown
      }
    }
  }

  #abandon(cause: unknown): void {
    const crash = new DatabaseCrashError(cause)
    this.#crash = crash
    backgroundFailure('database', crash, true)
    // The library's handler calls this first, and would then go on with the next message: it is the only way out.
    this.Module.stackRestore = () => {
      throw crash
    }
  }
}

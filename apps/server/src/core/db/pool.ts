import pg from 'pg'
import { backgroundFailure } from '../log/index.ts'
import type { DatabaseHandle, Query, SqlValue, TransactionOptions } from './database.ts'

const MAX_CONNECTIONS = 5
/** After a sleep behind a VPN a connection may pass nothing on, and the system waits up to a quarter of an hour for it. */
const TIMEOUT_MS = 2 * 60_000
const LONG_TIMEOUT_MS = 15 * 60_000
const INTEGER_ARRAY: number = 1007
const BIGINT_ARRAY: number = 1016

export function createPool(connectionString: string, timeoutMs = TIMEOUT_MS): pg.Pool {
  const pool = new pg.Pool({
    connectionString,
    max: MAX_CONNECTIONS,
    types: embeddedEngineTypes(),
    query_timeout: timeoutMs,
    connectionTimeoutMillis: timeoutMs,
  })
  pool.on('error', (error) => backgroundFailure('postgres pool', error))
  return pool
}

/** Left alone, the client hands out `bigint` as text and `date` as local midnight, unlike the embedded engine. */
function embeddedEngineTypes() {
  const types = new pg.TypeOverrides()
  types.setTypeParser(pg.types.builtins.INT8, Number)
  types.setTypeParser(BIGINT_ARRAY, pg.types.getTypeParser(INTEGER_ARRAY))
  types.setTypeParser(pg.types.builtins.DATE, (text) => new Date(text))
  return types
}

/** An external PostgreSQL server. Queries run side by side; a transaction has a connection to itself. */
export function poolDatabase(pool: pg.Pool): DatabaseHandle {
  let closing: Promise<void> | undefined
  return {
    async query(sql, params = []) {
      const { rows } = await pool.query(sql, [...params])
      return { rows }
    },
    transaction: (work, options) => transaction(pool, work, options),
    close: () => (closing ??= pool.end()),
  }
}

async function transaction<T>(
  pool: pg.Pool,
  work: (query: Query) => Promise<T>,
  { long = false }: TransactionOptions = {},
): Promise<T> {
  const connection = await pool.connect()
  let broken = false
  const markBroken = () => {
    broken = true
  }
  // The pool listens only to idle connections, and an "error" event that nobody hears ends the process.
  connection.on('error', markBroken)
  const run = async (text: string, values: readonly SqlValue[] = []) => {
    const statement = { text, values: [...values], ...(long && { query_timeout: LONG_TIMEOUT_MS }) }
    return connection.query(statement).catch((error: unknown) => {
      // Not the server's answer, so it may still come, or never will.
      if (!(error instanceof pg.DatabaseError)) markBroken()
      throw error
    })
  }
  try {
    await run('BEGIN')
    const result = await work(async (sql, params) => ({ rows: (await run(sql, params)).rows }))
    const { command } = await run('COMMIT')
    // The server's answer, in place of an error, when `work` went on after a failed statement.
    if (command === 'ROLLBACK') throw new Error('The transaction was rolled back because a statement in it failed')
    return result
  } catch (error) {
    if (!broken) await run('ROLLBACK').catch(markBroken)
    throw error
  } finally {
    connection.release(broken)
    connection.off('error', markBroken)
  }
}

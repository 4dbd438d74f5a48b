import pg from 'pg'
import { backgroundFailure } from '../log/index.ts'
import type { DatabaseHandle, Query } from './database.ts'

const MAX_CONNECTIONS = 5
const INTEGER_ARRAY: number = 1007
const BIGINT_ARRAY: number = 1016

export function createPool(connectionString: string): pg.Pool {
  const pool = new pg.Pool({ connectionString, max: MAX_CONNECTIONS, types: embeddedEngineTypes() })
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
    query: queryOn(pool),
    transaction: (work) => transaction(pool, work),
    close: () => (closing ??= pool.end()),
  }
}

async function transaction<T>(pool: pg.Pool, work: (query: Query) => Promise<T>): Promise<T> {
  const connection = await pool.connect()
  let broken = false
  const markBroken = () => {
    broken = true
  }
  // The pool listens only to idle connections, and an "error" event that nobody hears ends the process.
  connection.on('error', markBroken)
  try {
    await connection.query('BEGIN')
    const result = await work(queryOn(connection))
    const { command } = await connection.query('COMMIT')
    // The server's answer, in place of an error, when `work` went on after a failed statement.
    if (command === 'ROLLBACK') throw new Error('The transaction was rolled back because a statement in it failed')
    return result
  } catch (error) {
    await connection.query('ROLLBACK').catch(markBroken)
    throw error
  } finally {
    connection.release(broken)
    connection.off('error', markBroken)
  }
}

function queryOn(target: pg.Pool | pg.PoolClient): Query {
  return async (sql, params = []) => {
    const { rows } = await target.query(sql, [...params])
    return { rows }
  }
}

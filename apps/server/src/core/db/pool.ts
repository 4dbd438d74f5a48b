import { setTimeout as sleep } from 'node:timers/promises'
import pg from 'pg'
import { backgroundFailure } from '../log/index.ts'
import { hasCode } from '../util/error-code.ts'
import { messageOf } from '../util/text.ts'
import type { DatabaseHandle, Query, SqlValue, TransactionOptions } from './database.ts'

const MAX_CONNECTIONS = 5
/** After a sleep behind a VPN a connection may pass nothing on, and the system waits up to a quarter of an hour for it. */
const TIMEOUT_MS = 2 * 60_000
const LONG_TIMEOUT_MS = 15 * 60_000
/** A server that restarts is back within seconds. */
const PATIENCE_MS = 15_000
const RETRY_MS = 250
const AWAY_CODES = ['ECONNREFUSED', 'ECONNRESET', 'ENOENT', '57P01', '57P03', '53300']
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
  const connect = patientConnect(pool)
  let closing: Promise<void> | undefined
  return {
    query: (sql, params) => lend(connect, (connection) => singleQuery(connection, sql, params)),
    transaction: (work, options) => lend(connect, (connection) => transaction(connection, work), options),
    close: () => (closing ??= pool.end()),
  }
}

/**
 * Waits for a server that is away for a moment, as when an update restarts it. Nothing has been sent by then, so nothing
 * is done twice. Before the first connection it repeats nothing: a wrong address is told at once.
 */
function patientConnect(pool: pg.Pool): () => Promise<pg.PoolClient> {
  let wasConnected = false
  let awaySince: number | undefined
  return async () => {
    while (true) {
      try {
        const connection = await pool.connect()
        wasConnected = true
        awaySince = undefined
        return connection
      } catch (error) {
        awaySince ??= performance.now()
        const waits = wasConnected && !pool.ending && performance.now() - awaySince < PATIENCE_MS
        if (!waits || !isAway(error)) throw error
        await sleep(RETRY_MS)
      }
    }
  }
}

/** It isn't there, is starting or stopping, or has too many connections, as when all come back at once. */
function isAway(error: unknown): boolean {
  return AWAY_CODES.some((code) => hasCode(error, code)) || messageOf(error) === 'Connection terminated unexpectedly'
}

interface Connection {
  run(text: string, values?: readonly SqlValue[]): Promise<pg.QueryResult>
  /** Then the pool doesn't take it back. */
  broken: boolean
}

async function lend<T>(
  connect: () => Promise<pg.PoolClient>,
  work: (connection: Connection) => Promise<T>,
  { long = false }: TransactionOptions = {},
): Promise<T> {
  const client = await connect()
  const connection: Connection = {
    broken: false,
    run(text, values = []) {
      const statement = { text, values: [...values], ...(long && { query_timeout: LONG_TIMEOUT_MS }) }
      return client.query(statement).catch((error: unknown) => {
        // Not the server's answer, so it may still come, or never will.
        if (!(error instanceof pg.DatabaseError)) markBroken()
        throw error
      })
    },
  }
  const markBroken = () => {
    connection.broken = true
  }
  // The pool listens only to idle connections, and an "error" event that nobody hears ends the process.
  client.on('error', markBroken)
  try {
    return await work(connection)
  } finally {
    client.release(connection.broken)
    client.off('error', markBroken)
  }
}

async function singleQuery(connection: Connection, sql: string, params?: readonly SqlValue[]) {
  try {
    const { rows } = await connection.run(sql, params)
    return { rows }
  } catch (error) {
    // The answer may have been that the server is ending it.
    connection.broken = true
    throw error
  }
}

async function transaction<T>(connection: Connection, work: (query: Query) => Promise<T>): Promise<T> {
  try {
    await connection.run('BEGIN')
    const result = await work(async (sql, params) => ({ rows: (await connection.run(sql, params)).rows }))
    const { command } = await connection.run('COMMIT')
    // The server's answer, in place of an error, when `work` went on after a failed statement.
    if (command === 'ROLLBACK') throw new Error('The transaction was rolled back because a statement in it failed')
    return result
  } catch (error) {
    if (!connection.broken) {
      await connection.run('ROLLBACK').catch(() => {
        connection.broken = true
      })
    }
    throw error
  }
}

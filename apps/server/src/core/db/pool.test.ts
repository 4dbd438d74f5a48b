/*
 * Breaks connections to a real PostgreSQL server and checks what the pool database does next;
 * without such a server the tests are skipped. Each test gets a new database and two pools on it:
 * one to be tested, and `admin`, which ends or counts the connections of others. For failures that
 * the server can't produce itself, `relayed` puts a socket in between and hands the test its
 * controls.
 */
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { hasPostgres, newPostgresDatabase } from '../../../test/database.ts'
import type { Query } from './database.ts'
import { createStore } from './open.ts'
import { createPool, poolDatabase } from './pool.ts'

describe.skipIf(!hasPostgres)('on a PostgreSQL server', () => {
  let databaseUrl: string
  let pool: ReturnType<typeof createPool>
  let admin: ReturnType<typeof poolDatabase>
  beforeEach(async () => {
    databaseUrl = await newPostgresDatabase()
    pool = createPool(databaseUrl)
    admin = poolDatabase(createPool(databaseUrl))
  })
  // `pool.end()` rejects a second call, so a test that wraps `pool` must not close that database
  // itself.
  afterEach(() => Promise.all([pool.end(), admin.close()]))

  const OTHER_CONNECTIONS = `pg_stat_activity
    where datname = current_database() and backend_type = 'client backend' and pid <> pg_backend_pid()`
  // Given a timeout, the server waits up to five seconds for each process to end.
  const cutConnections = () => admin.query(`select pg_terminate_backend(pid, 5000) from ${OTHER_CONNECTIONS}`)

  // In the second case the loss arrives as the server's own answer, which doesn't mark the
  // connection broken. The ROLLBACK that then fails does.
  it.each<[string, (query: Query) => Promise<unknown>]>([
    ['between two statements', cutConnections],
    ['during a statement', (query) => query('select pg_terminate_backend(pg_backend_pid())')],
  ])('fails only the transaction whose connection is lost %s', async (_when, loseConnection) => {
    const db = poolDatabase(pool)
    await db.query('create table notes (id int)')

    const lost = db.transaction(async (query) => {
      await query('insert into notes values (1)')
      await loseConnection(query)
    })

    await expect(lost).rejects.toThrow(/connection/i)
    expect(pool.totalCount).toBe(0)
    expect(await db.query('select * from notes')).toEqual({ rows: [] })
  })

  it('logs the loss of an idle connection and goes on', async () => {
    const printed = vi.spyOn(console, 'error').mockImplementation(() => {})
    onTestFinished(() => printed.mockRestore())
    const db = poolDatabase(pool)
    await db.query('select 1')

    await cutConnections()

    await expect.poll(() => JSON.stringify(printed.mock.calls)).toContain('postgres pool')
    expect(await db.query('select 1 as one')).toEqual({ rows: [{ one: 1 }] })
  })

  /** What stands between a database and its server, for a test to cut. A socket, since others may take a port meanwhile. */
  async function relayed(timeoutMs?: number) {
    const { PGHOST: host = '', PGPORT: port = '5432' } = process.env
    const ends = new Set<Socket>()
    const relay = createServer((client) => {
      // A PGHOST such as `/tmp` is a folder of sockets: with port 5432 the server listens at
      // `/tmp/.s.PGSQL.5432`.
      const server = host.startsWith('/') ? connect(`${host}/.s.PGSQL.${port}`) : connect(Number(port), host)
      client.pipe(server).pipe(client)
      for (const end of [client, server]) ends.add(end.on('error', () => {}))
    })
    const folder = await mkdtemp(join(tmpdir(), 'relay-'))
    // The client looks for this file name when its host is a folder and its port 5432. Closing the
    // relay removes the file, so connecting then fails with ENOENT.
    const comeBack = () => once(relay.listen(join(folder, '.s.PGSQL.5432')), 'listening')
    await comeBack()
    const ownPool = createPool(`${databaseUrl}?host=${folder}&port=5432`, timeoutMs)
    const db = poolDatabase(ownPool)
    const goAway = async () => {
      relay.close()
      for (const end of ends) end.destroy()
      // Until the pool has dropped its dead connections, the next query might be lent one instead
      // of connecting anew.
      await expect.poll(() => ownPool.totalCount).toBe(0)
    }
    onTestFinished(async () => {
      await db.close()
      await goAway()
      await rm(folder, { recursive: true })
    })
    return {
      db,
      connects: vi.spyOn(ownPool, 'connect'),
      goAway,
      comeBack,
      fallSilent() {
        // Both sockets stay open but pass nothing on, so no error comes and only the query timeout
        // can end the wait.
        for (const end of ends) end.unpipe()
      },
    }
  }

  it('gives up a connection that falls silent, and goes on with another', async () => {
    const { db, fallSilent } = await relayed(1000)
    // A busy machine may take longer, too.
    const works = () => expect.poll(() => db.query('select 1 as one')).toEqual({ rows: [{ one: 1 }] })
    await works()
    fallSilent()
    await expect(db.query('select 1')).rejects.toThrow('timeout')
    const transaction = db.transaction(async (query) => {
      fallSilent()
      await query('select 1')
    })
    // The timeout marks the connection broken, so no ROLLBACK is sent, which would wait just as
    // long.
    await expect(transaction).rejects.toThrow('timeout')
    await works()
  })

  it('waits for a server that restarts, but not for one that it has never reached, nor when it is closed', async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {})
    onTestFinished(() => void vi.restoreAllMocks())
    // However long this takes, the database's patience doesn't end.
    vi.spyOn(performance, 'now').mockReturnValue(0)
    const { db, connects, goAway, comeBack } = await relayed()
    await goAway()
    await expect(db.query('select 1')).rejects.toThrow('ENOENT')
    await comeBack()
    await db.query('select 1')

    await goAway()
    connects.mockClear()
    const waiting = Promise.all([db.query('select 1 as one'), db.transaction((query) => query('select 2 as two'))])
    // The two calls connect once each, so a fourth attempt proves that they repeat.
    await expect.poll(() => connects.mock.calls.length).toBeGreaterThan(3)
    await comeBack()
    expect(await waiting).toEqual([{ rows: [{ one: 1 }] }, { rows: [{ two: 2 }] }])

    await goAway()
    const late = expect(db.query('select 1')).rejects.toThrow('ENOENT')
    // The first attempt is still under way here. Its failure finds the pool ending and is raised
    // without a retry.
    await db.close()
    await late
  })

  it('has no dump, and leaves a database that it refuses closed', async () => {
    const store = await createStore({ databaseUrl, embeddedWorker: true })
    expect(await store.dump(async (dump) => dump)).toBeUndefined()
    // With 31 known migrations the version becomes 32, which `migrate` refuses.
    await store.query('update schema_version set version = version + 1')
    await Promise.all([store.close(), store.close()])

    await expect(createStore({ databaseUrl })).rejects.toThrow('数据来自更新的版本')
    // The refused store's connection must go too; the server may take a moment to end it.
    await expect.poll(() => admin.query(`select from ${OTHER_CONNECTIONS}`)).toEqual({ rows: [] })
  })
})

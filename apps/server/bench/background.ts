/**
 * What background work costs, with no tasks and with many finished ones. Pick-up, poll and pass must not grow with them.
 * With `PGHOST` and its siblings naming a throw-away server (`pg_virtualenv npm run bench`), PostgreSQL is measured too.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import pg from 'pg'
import { readConfig } from '#core/config.ts'
import type { DatabaseHandle, Query } from '#core/db/database.ts'
import { embeddedDatabase } from '#core/db/embedded.ts'
import { migrate } from '#core/db/migrate.ts'
import { createPool, poolDatabase } from '#core/db/pool.ts'
import { Store } from '#core/db/store.ts'
import { tidy } from '#core/db/upkeep.ts'
import { createApp } from '../src/app.ts'
import { scriptedProvider } from '../test/provider.ts'
import { type ServerProcess, startServer } from '../test/server-process.ts'
import { Conversation } from './calls.ts'
import { ANSWER } from './seed.ts'
import { seedFinishedTasks } from './seed-tasks.ts'
import { columns, quantile } from './table.ts'

type Figures = Record<string, number>

interface Installation {
  dataDir: string
  /**
   * Absent for the embedded database, which then lives in `dataDir`.
   */
  databaseUrl?: string
}

/** A routine that runs every ten minutes makes these in ten weeks. */
const MANY = 10_000
/**
 * `timed` runs its work exactly this often, and `inProcess` divides by it to get the statements of
 * one pass.
 */
const ROUNDS = 9
/** Enough to make the upkeep look at their table. */
const CHANGES = 300

const folder = mkdtempSync(join(tmpdir(), 'kelvarn-bench-'))
// An exit handler can do only synchronous work, hence `rmSync`. It also runs when an uncaught
// error ends the benchmark.
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }))

/**
 * Links the provider's script to `pickUp`, which puts a new promise here before each request. It
 * carries the moment at which the model was asked.
 */
let taskAsked = Promise.withResolvers<number>()
// Tells three kinds of request apart by their tools: none gets an empty list of ideas, tools
// without `finish_task` get the chat answer, and the rest belong to a task. A task first asks its
// question. Once its last message holds the user's answer, it finishes.
await using provider = await scriptedProvider(({ body }) => {
  if (!body.tools) return '{"ideas":[]}'
  if (!body.tools.some((tool) => tool.function.name === 'finish_task')) return { text: [...ANSWER] }
  // Only the first call settles the promise, so further requests of the same run leave the time as
  // it is.
  taskAsked.resolve(performance.now())
  const answered = String(body.messages.at(-1)?.content).includes('用户回答')
  const [name, args] = answered ? ['finish_task', { summary: '好了' }] : ['ask_user', { question: '几点？' }]
  return { toolCalls: [{ name, args }] }
})

const cases = new Map<string, Figures>()
for (const database of process.env.PGHOST ? ['embedded', 'PostgreSQL'] : ['embedded']) {
  for (const finished of [0, MANY]) {
    const databaseUrl = database === 'PostgreSQL' ? await newDatabase() : undefined
    const installation = { dataDir: mkdtempSync(join(folder, 'data-')), databaseUrl }
    // The order matters: `inProcess` seeds the database and closes it, then `served` starts a
    // server on the same one.
    cases.set(`${database}, ${finished}`, {
      ...(await inProcess(installation, finished)),
      ...(await served(installation)),
    })
  }
}
/**
 * The union over all cases, since the upkeep is measured on the embedded database only. Its cell
 * stays blank for PostgreSQL.
 */
const names = [...new Set([...cases.values()].flatMap(Object.keys))]
const lines = names.map((name) => [name, ...[...cases.values()].map((figures) => figures[name]?.toFixed(1) ?? '')])
console.log('\nBackground work, by database and finished tasks. Medians in ms, unless said otherwise.\n')
console.log(columns([['', ...cases.keys()], ...lines]))

/** What can't be seen from outside. It leaves the database seeded. */
async function inProcess({ dataDir, databaseUrl }: Installation, finished: number): Promise<Figures> {
  const db = databaseUrl ? poolDatabase(createPool(databaseUrl)) : await embeddedDatabase(join(dataDir, 'postgres'))
  await migrate(db)
  const { store, statements } = counting(db)
  await seedFinishedTasks(store, finished)
  // Gives the planner statistics that fit the rows just seeded.
  await store.query('analyze')
  const system = await createApp(store, readConfig({ WORKSPACE_MODE: 'sample', DATA_DIR: dataDir }))
  try {
    // An untimed pass first, so that work left by the start and the seeding doesn't count as idle.
    await system.maintenance.pass()
    const poll = await timed(() => system.worker.tick())
    // Read after the polls, so that the difference covers the passes alone: 45 statements in 9
    // rounds would be 5 a pass.
    const before = statements()
    const stalls = monitorEventLoopDelay({ resolution: 1 })
    stalls.enable()
    const pass = await timed(() => system.maintenance.pass())
    stalls.disable()
    // Evaluated from top to bottom, so the statements are counted before `upkeep` adds its own.
    // The histogram is in nanoseconds, hence the division by 1e6.
    return {
      'idle poll': poll,
      'idle pass': pass,
      'idle pass: statements': (statements() - before) / ROUNDS,
      'idle pass: longest stall': stalls.max / 1e6,
      ...(!databaseUrl && { [`upkeep after ${CHANGES} changes`]: await upkeep(store) }),
    }
  } finally {
    await system.stop()
    await store.close()
  }
}

/**
 * The first `tidy` clears what is due already, so that the timed one meets just the changes made
 * in between, all under one id.
 */
async function upkeep(store: Store): Promise<number> {
  await tidy(store.query)
  for (let change = 0; change < CHANGES; change++) await store.put('system', 'notes', { id: 'changing' })
  const begun = performance.now()
  await tidy(store.query)
  return performance.now() - begun
}

async function served({ dataDir, databaseUrl }: Installation): Promise<Figures> {
  // The database's URL names no host, so the server process needs these variables to find it.
  const connection = Object.entries(process.env).filter(([name]) => name.startsWith('PG'))
  const env = {
    ...provider.env,
    ...Object.fromEntries(connection),
    DATABASE_URL: databaseUrl,
    MEMORY_EXTRACTION: 'false',
  }
  await using server = await startServer({ dataDir, env })
  await server.signIn()
  const { firstWord } = await new Conversation(server, randomUUID()).say()

  const [created, answered]: [number[], number[]] = [[], []]
  for (let round = 0; round < ROUNDS; round++) {
    // `pickUp` returns once the task has stopped running, here at its question, so the answer can
    // follow at once.
    const id = await pickUp(server, created, '/tasks', { prompt: '订位' })
    await pickUp(server, answered, `/tasks/${id}/input`, { answer: '七点' })
  }
  const get = (path: string) => timed(async () => (await request(server, 'GET', path)).arrayBuffer())
  const figures = {
    "a chat's first word right after a start": firstWord,
    'pick-up of a new task': quantile(created, 0.5),
    'pick-up of a new task: worst': quantile(created, 1),
    'pick-up of an answer': quantile(answered, 0.5),
    'pick-up of an answer: worst': quantile(answered, 1),
    'GET /api/agent': await get('/agent'),
    "an agent's activity": await get('/agents/default/activity'),
  }
  await server.stop()
  return figures
}

/** Notes the time from the request to the model's first request, and answers the task's id once its run has ended. */
async function pickUp(server: ServerProcess, times: number[], path: string, body: object): Promise<string> {
  // Must come before the request. The previous promise is settled already, and its earlier time
  // would give a negative duration.
  taskAsked = Promise.withResolvers()
  const sent = performance.now()
  const { id } = (await (await request(server, 'POST', `/agent${path}`, body)).json()) as { id: string }
  times.push((await taskAsked.promise) - sent)
  for (;;) {
    // Seldom enough for the server's limit of requests.
    await sleep(300)
    const { task } = (await (await request(server, 'GET', `/agent/tasks/${id}`)).json()) as { task: { status: string } }
    if (task.status !== 'running') return id
  }
}

/**
 * Throws on a failed answer, so that a quick error can't pass for a quick result.
 */
async function request(server: ServerProcess, method: string, path: string, body?: object): Promise<Response> {
  const response = await server.request(method, `/api${path}`, body)
  if (!response.ok) throw new Error(`${method} ${path} answered ${response.status}`)
  return response
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    // A stall shows only between two turns of the event loop.
    await sleep(5)
    const begun = performance.now()
    await work()
    times.push(performance.now() - begun)
  }
  return quantile(times, 0.5)
}

/**
 * Counts calls of `query`, including those inside transactions, which get a wrapped function of
 * their own. The rest of the handle is passed on as it is.
 */
function counting(db: DatabaseHandle) {
  let count = 0
  const counted =
    (query: Query): Query =>
    (sql, params) => {
      count++
      return query(sql, params)
    }
  const store = new Store({
    ...db,
    query: counted(db.query),
    transaction: (work) => db.transaction((query) => work(counted(query))),
  })
  return { store, statements: () => count }
}

async function newDatabase(): Promise<string> {
  // Without hyphens, the name is valid unquoted. It has to be part of the statement's text, as an
  // identifier can't be a parameter.
  const name = `bench_${randomUUID().replaceAll('-', '')}`
  const admin = new pg.Client()
  await admin.connect()
  await admin.query(`create database ${name}`).finally(() => admin.end())
  return `postgresql:///${name}`
}

/**
 * `npm run bench`: what the server adds to the time that people wait. Each case is measured through the started server
 * and without it, in turns, so that a busy machine slows both alike.
 *
 * To profile the servers that it starts: `NODE_OPTIONS='--cpu-prof --cpu-prof-dir=/tmp/profiles' npm run bench`.
 */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pause, scriptedProvider } from '../test/provider.ts'
import { type ServerOptions, type ServerProcess, startServer } from '../test/server-process.ts'
import { askAgain, Conversation, type Timing } from './calls.ts'
import { idleUse } from './idle.ts'
import { ANSWER, EVERYTHING_ON, seedMemories, seedTheRest, seedThreads } from './seed.ts'
import { type Samples, Table } from './table.ts'

/** Far less than a real model takes. The ratios depend on it; the added times hardly do. */
const THINKING_MS = 50
/** The oldest of them is just not folded yet. */
const THREAD_AGES = [10, 100, 800]
/** 10 MB of messages, as an agent's main thread comes to hold. */
const WORKING_TURNS = 1000
const RESULTS_EACH_TURN = 3
/** Each of 1 MB. */
const PHOTOS = 50
const HAND_OFFS = 100
const MEMORIES = 5000
const AT_ONCE = 50
const DEADLINE_MS = 8 * 60_000

// A server takes 120 requests a minute: no measurement may send more than that to one.
const WARM_UPS = 4
const ROUNDS = 13
const BURSTS_EACH_SERVER = 2
const BURST_SERVERS = 3
const STARTS = 5

const dataDir = mkdtempSync(join(tmpdir(), 'kelvarn-bench-'))
process.on('exit', () => rmSync(dataDir, { recursive: true, force: true, maxRetries: 3 }))
process.on('SIGINT', () => process.exit(130))
setTimeout(() => {
  throw new Error('The benchmark did not end in time')
}, DEADLINE_MS).unref()

const table = new Table()
await using provider = await scriptedProvider(() => ({
  text: [pause(THINKING_MS), ...ANSWER.flatMap((words) => [words, pause(1)])],
}))

const env: ServerOptions['env'] = { ...provider.env, NODE_OPTIONS: process.env.NODE_OPTIONS }

await seedThreads(dataDir, [
  ...THREAD_AGES.map((turns) => ({ threadId: `old-${turns}`, turns })),
  { threadId: 'working', turns: WORKING_TURNS, results: RESULTS_EACH_TURN },
  { threadId: 'photos', turns: PHOTOS, photos: true },
  { threadId: 'hand-offs', turns: HAND_OFFS, handOffs: true },
])
await withServer(measureTurns)
await withServer(async (server) => {
  // Its model is sent a summary, so what is added is the cost of the thread itself.
  await measureThread(server, 'working', `${WORKING_TURNS} earlier turns with ${RESULTS_EACH_TURN} results`)
})
await withServer(async (server) => {
  await measureThread(server, 'photos', `${PHOTOS} photos`)
  await measureThread(server, 'hand-offs', `${HAND_OFFS} hand-offs`)
})
for (let count = 0; count < BURST_SERVERS; count++) await withServer(measureBursts)
await measureStarts('')
await seedMemories(dataDir, MEMORIES)
await withServer((server) => measureNewThreads(server, `new thread, ${MEMORIES} memories`))
await seedTheRest(dataDir)
env.COMPUTER_ENABLED = 'true'
const idle = await withServer(async (server) => {
  await measureNewThreads(server, 'new thread, everything on')
  return idleUse(server.pid)
})
await measureStarts(', everything on')

console.log(`Medians in ms. The model thinks for ${THINKING_MS} ms, then streams ${ANSWER.length} pieces.\n`)
console.log(table.toString())
console.log(`\nEverything on: ${EVERYTHING_ON}.\nIdle then: ${idle}.`)

/** A thread goes on growing while it is measured, by two turns a round. */
async function measureTurns(server: ServerProcess): Promise<void> {
  const old = THREAD_AGES.map((turns) => ({ turns, thread: new Conversation(server, `old-${turns}`) }))
  for (let round = -WARM_UPS; round < ROUNDS; round++) {
    const measure = async (name: string, earlierTurns: number, say: () => Promise<Timing>) => {
      const timings = await sideBySide(say, earlierTurns)
      if (round >= 0) record(name, timings)
    }
    await measure('new thread', 0, () => new Conversation(server, randomUUID()).say())
    for (const { turns, thread } of old) {
      await measure(`${turns} earlier turns`, turns, () => thread.say())
      await measure(`${turns} earlier turns, sent again`, turns, () => thread.say({ withHistory: true }))
    }
  }
}

async function measureThread(server: ServerProcess, threadId: string, name: string): Promise<void> {
  const thread = new Conversation(server, threadId)
  // A first turn may have a summary made.
  for (let round = 0; round < WARM_UPS; round++) await thread.say()
  for (let round = 0; round < ROUNDS; round++) record(name, await sideBySide(() => thread.say(), 0))
}

/** To be held against "new thread". */
async function measureNewThreads(server: ServerProcess, name: string): Promise<void> {
  const say = () => new Conversation(server, randomUUID()).say()
  // Not side by side: after a start with memories, the feed has questions of its own for the model.
  for (let round = 0; round < WARM_UPS; round++) await say()
  for (let round = 0; round < ROUNDS; round++) record(name, await sideBySide(say, 0))
}

async function measureBursts(server: ServerProcess): Promise<void> {
  const burst = (size: number) =>
    Promise.all(Array.from({ length: size }, () => new Conversation(server, randomUUID()).say()))
  await burst(120 - BURSTS_EACH_SERVER * AT_ONCE)
  for (let round = 0; round < BURSTS_EACH_SERVER; round++) {
    provider.requests.length = 0
    const served = await burst(AT_ONCE)
    const direct = await Promise.all(provider.requests.splice(0).map((request) => askAgain(provider, request)))
    record(`${AT_ONCE} threads at once`, { direct, served })
  }
}

/** Both from the spawning of a process, on the folder as all the turns above have left it. */
async function measureStarts(setting: string): Promise<void> {
  for (let round = 0; round < STARTS; round++) {
    const spawned = performance.now()
    const ready = await withServer(async (server, readyAt) => {
      // What a start puts off until it is needed shows here.
      record(`first turn after a start${setting}`, await sideBySide(() => new Conversation(server, 'old-10').say(), 10))
      return readyAt - spawned
    })
    table.add(`start${setting}`, 'ready', { direct: [await openDatabaseAlone()], served: [ready] })
  }
}

async function openDatabaseAlone(): Promise<number> {
  const spawned = performance.now()
  const child = spawn(process.execPath, [join(import.meta.dirname, 'open-database.ts'), join(dataDir, 'postgres')], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let opened: number | undefined
  child.stdout.once('data', () => {
    opened = performance.now()
  })
  await once(child, 'close')
  if (opened === undefined) throw new Error('The database did not open')
  return opened - spawned
}

/** Stopped cleanly: after a kill, the next start would have to recover the database. */
async function withServer<T>(work: (server: ServerProcess, readyAt: number) => Promise<T>): Promise<T> {
  await using server = await startServer({ dataDir, env })
  const readyAt = performance.now()
  await server.signIn()
  const result = await work(server, readyAt)
  await server.stop()
  return result
}

async function sideBySide(say: () => Promise<Timing>, earlierTurns: number): Promise<Samples<Timing>> {
  provider.requests.length = 0
  const served = await say()
  const [request, ...further] = provider.requests
  // A turn that was folded, or had lost its history, would be timed as something that it isn't.
  if (!request || further.length > 0 || request.body.messages.length < 2 * earlierTurns) {
    throw new Error(`The model was not asked once, with all of ${earlierTurns} earlier turns`)
  }
  return { direct: [await askAgain(provider, request)], served: [served] }
}

function record(name: string, { direct, served }: Samples<Timing>): void {
  const at = (moment: keyof Timing) => ({
    direct: direct.map((timing) => timing[moment]),
    served: served.map((timing) => timing[moment]),
  })
  table.add(name, 'first word', at('firstWord'))
  table.add(name, 'whole answer', at('wholeAnswer'))
}

// The thread that runs the embedded engine for `workerDatabase`, which sends it one operation at a time.
import { parentPort, workerData } from 'node:worker_threads'
import type { Query } from './database.ts'
import { embeddedDatabase } from './embedded.ts'
import { relayError, type WorkerReply, type WorkerRequest, type WorkerStart } from './worker-protocol.ts'

/**
 * The transaction that later messages refer to, kept between `begin` and the message that ends it.
 */
interface OpenTransaction {
  query: Query
  /** Settles once the engine has committed or rolled back. */
  end(how: 'commit' | 'rollback'): Promise<void>
}

if (!parentPort) throw new Error('Database worker requires a parent port')
const port = parentPort
const reply = (message: WorkerReply) => port.postMessage(message)

const { dataDir }: WorkerStart = workerData
const db = await embeddedDatabase(dataDir)
let transaction: OpenTransaction | undefined

port.on('message', (request: WorkerRequest) => void answer(request))
// Sent only once the engine is open and the listener is set. The client makes no call before it.
reply({ ready: true })

async function answer(request: WorkerRequest): Promise<void> {
  try {
    reply({ id: request.id, value: await perform(request) })
  } catch (error) {
    reply({ id: request.id, error: relayError(error) })
  }
  // Comes after the reply has been posted, and also when closing the engine failed, since that
  // error has been caught and relayed.
  if (request.operation === 'close') port.close()
}

async function perform(request: WorkerRequest): Promise<unknown> {
  const { operation } = request
  switch (operation) {
    case 'query':
      return (request.inTransaction ? openTransaction() : db).query(request.sql, request.params)
    case 'begin':
      transaction = await begin()
      return
    case 'commit':
    case 'rollback': {
      const ending = openTransaction()
      // Cleared before the end is awaited, so a failed commit leaves no transaction behind. The
      // rollback that the client then sends is refused here, and the client ignores that.
      transaction = undefined
      return ending.end(operation)
    }
    case 'shred':
      return db.shred?.()
    case 'close':
      return db.close()
    default:
      throw new Error(`Unknown database operation: ${operation}`)
  }
}

function openTransaction(): OpenTransaction {
  if (!transaction) throw new Error('No database transaction is open')
  return transaction
}

/** The engine's transaction lasts as long as a function runs: this one waits for the message that ends it. */
function begin(): Promise<OpenTransaction> {
  // Compared by identity in `end`, which tells a requested rollback from a real failure.
  const rollback = new Error('Rollback requested')
  const body = Promise.withResolvers<void>()
  return new Promise((resolve, reject) => {
    // Hands out `query` as soon as the engine has begun, then holds the transaction open on a
    // promise that only `end` settles.
    const ended = db.transaction((query) => {
      resolve({ query, end })
      return body.promise
    })
    // Reports a transaction that couldn't begin. Once `begin` has resolved, the rejection changes
    // nothing here, but it still counts as handled.
    ended.catch(reject)

    async function end(how: 'commit' | 'rollback') {
      if (how === 'commit') body.resolve()
      else body.reject(rollback)
      await ended.catch((error) => {
        if (error !== rollback) throw error
      })
    }
  })
}

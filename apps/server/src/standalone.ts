/** The standalone server. Everything it needs to know comes from the environment. */
import { once } from 'node:events'
import { createServer as createListener, type RequestListener, type Server } from 'node:http'
import { flushCompileCache } from 'node:module'
import { isIPv6 } from 'node:net'
import { join } from 'node:path'
import { getRequestListener } from '@hono/node-server'
import { chatAnswerer } from '#chat/triggers/setup.ts'
import { readConfig, type ServerConfig } from '#core/config.ts'
import { lockDataFolder } from '#core/db/folder-lock.ts'
import { createStore } from '#core/db/open.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'
import { hasCode } from '#core/util/error-code.ts'
import { messageOf } from '#core/util/text.ts'
import { createServer } from './app.ts'

/** Event streams never end by themselves. */
const CUT_CONNECTIONS_MS = 3000

// Whoever reads the output may end first, and an "error" event that nobody hears ends the process.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

// An open store or a child process would keep a server alive that has failed, or stopped.
try {
  await serve()
  process.exit(0)
} catch (error) {
  console.error(`[Kelvarn] ${describe(error)}`)
  process.exit(1)
}

/** Resolves when the server has been told to stop, and has. Nothing acts by itself before the port is ours. */
async function serve(): Promise<void> {
  const config = readConfig()
  const lock = lockDataFolder(config.dataDir)
  const db = await createStore({ dataDir: join(config.dataDir, 'postgres'), databaseUrl: config.databaseUrl })
  try {
    await db.recoverInterruptedActions()
    const server = await createServer({ db, config })
    const listeners = await listen(config, getRequestListener(server.app.fetch))
    const stopAsked = stopSignal()
    server.start()
    console.log(`Kelvarn ${config.mode} API ready at ${config.publicUrl}`)
    console.log(`Data folder: ${config.dataDir}. Chat: ${await chatAnswerer(config, server.models, DEFAULT_OWNER)}`)
    flushCompileCache()

    await stopAsked
    await Promise.all(listeners.map(close))
    await server.stop()
  } finally {
    await db.close()
    lock.release()
  }
}

/** Fails unless every address is ours at which others will look for the server. */
async function listen({ host, port, publicUrl }: ServerConfig, answer: RequestListener): Promise<Server[]> {
  const open = async (address: string) => {
    const listener = createListener(answer)
    try {
      await once(listener.listen(port, address), 'listening')
    } catch (error) {
      if (!hasCode(error, 'EADDRINUSE')) throw error
      throw new Error(
        `Port ${port} is already in use at ${address}. Stop the program that has it, or set PORT to another one.`,
      )
    }
    return listener
  }
  const listeners = [await open(host === 'localhost' ? '127.0.0.1' : host)]
  // Browsers take "localhost" for ::1 first, and another user's program there would get what is meant for us.
  if ([host, new URL(publicUrl).hostname].includes('localhost') && !isIPv6(host)) {
    try {
      listeners.push(await open('::1'))
    } catch (error) {
      const hasNoIPv6 = hasCode(error, 'EADDRNOTAVAIL') || hasCode(error, 'EAFNOSUPPORT')
      if (!hasNoIPv6) throw error
    }
  }
  return listeners
}

/**
 * Goes on listening: npm and the terminal each send a signal, and the second must not end the process midway. A closed
 * terminal is a stop too: the programs that the server has started lead groups of their own, and don't hear of it.
 */
function stopSignal(): Promise<void> {
  return new Promise((resolve) => {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => resolve())
  })
}

async function close(listener: Server): Promise<void> {
  setTimeout(() => listener.closeAllConnections(), CUT_CONNECTIONS_MS).unref()
  await once(listener.close(), 'close')
}

/** A connection that was refused at every address of its host has no message of its own. */
function describe(error: unknown): string {
  return error instanceof AggregateError ? error.errors.map(messageOf).join('; ') : messageOf(error)
}

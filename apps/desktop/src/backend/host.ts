/** Runs the whole agent server in the shell's own process, on the first free loopback port. */
import { once } from 'node:events'
import { createServer as createListener, type Server } from 'node:http'
import { join } from 'node:path'
import type { HostOptions, ServerHandles } from '@assistant/server/app'
import type { DesktopBackend } from '@assistant/server/computer/desktop/backend'
import type { DesktopToolHost } from '@assistant/server/computer/desktop/tool-host'
import { readConfig, reportDelivery, type ServerConfig } from '@assistant/server/core/config'
import type { FolderLock } from '@assistant/server/core/db/folder-lock'
import type { Store } from '@assistant/server/core/db/store'
import type { Environment } from '@assistant/server/core/env-file'
import type { Keychain } from '@assistant/server/core/secrets/secrets'
import { hasCode } from '@assistant/server/core/util/error-code'
import { getRequestListener } from '@hono/node-server'
import type { SecureStorage } from '../framework.ts'
import { APP_ORIGIN } from '../window/addresses.ts'
import { openKeychain } from './keychain.ts'

export const SERVER_HOST = '127.0.0.1'
const FIRST_PORT = 8787
const PORT_ATTEMPTS = 10

interface BackendOptions extends Pick<HostOptions, 'mediaFetch' | 'notify' | 'voice'> {
  dataDir: string
  cu: DesktopToolHost
  safeStorage: SecureStorage
  reportUploadPassword?: string
  /** For the self-test: fail as soon as the store is open. */
  failProbe?: boolean
  /** Is written to. */
  env?: Environment
  firstPort?: number
}

export interface BackendHandle extends Pick<ServerHandles, 'runner' | 'threads' | 'notifier'> {
  url: string
  server: Server
  agent: Pick<ServerHandles, 'stop'>
  db: Store
  lock: FolderLock
  config: ServerConfig
  desktop: DesktopBackend
  keychain?: Keychain
  /** Why there is no keychain. */
  keychainReason?: string
}

/** When this fails, the port, the store and the data folder are free again. */
export async function startBackend(options: BackendOptions): Promise<BackendHandle> {
  const { dataDir, cu, safeStorage, mediaFetch, notify, voice } = options
  const { createServer, createStore, lockDataFolder, OrvanelDesktop } = await loadBackend()

  let answer: ServerHandles['app']['fetch'] = () => new Response('后端还在启动', { status: 503 })
  // The scheme handler and the framework's network client need the global `Request` and `Response` as they are.
  const server = createListener(getRequestListener((...call) => answer(...call), { overrideGlobalObjects: false }))
  const port = await listenOnFreePort(server, options.firstPort)
  const url = `http://${SERVER_HOST}:${port}`

  let lock: FolderLock | undefined
  let db: Store | undefined
  try {
    const config = configure(options, port, url)
    lock = lockDataFolder(config.dataDir)
    const { databaseUrl } = config
    db = await createStore({ dataDir: join(config.dataDir, 'postgres'), databaseUrl, embeddedWorker: true })
    if (options.failProbe) throw new Error('测试探针:后端初始化故意失败')
    await db.recoverInterruptedActions()

    const { keychain, reason: keychainReason } = openKeychain({ dir: join(dataDir, 'keychain'), safeStorage })
    const desktop = new OrvanelDesktop(cu)
    const agent = await createServer({ db, config, desktop, keychain, mediaFetch, notify, voice })
    agent.start()
    answer = agent.app.fetch
    const { runner, threads, notifier } = agent
    return { url, server, agent, runner, threads, notifier, db, lock, config, desktop, keychain, keychainReason }
  } catch (error) {
    server.close().closeAllConnections()
    await db?.close().catch(() => {})
    lock?.release()
    throw error
  }
}

/** The server isn't loaded along with the shell: one that can't be loaded is a case for the error page. */
async function loadBackend() {
  const [app, store, lock, backend] = await Promise.all([
    import('@assistant/server/app'),
    import('@assistant/server/core/db/open'),
    import('@assistant/server/core/db/folder-lock'),
    import('@assistant/server/computer/desktop/backend'),
  ])
  return { ...app, ...store, ...lock, ...backend }
}

async function listenOnFreePort(server: Server, first = FIRST_PORT): Promise<number> {
  const last = first + PORT_ATTEMPTS - 1
  for (let port = first; port <= last; port++) {
    try {
      await once(server.listen(port, SERVER_HOST), 'listening')
      return port
    } catch (error) {
      if (!hasCode(error, 'EADDRINUSE')) throw error
    }
  }
  throw new Error(`端口 ${first} 到 ${last} 都被占用了,后端没法启动。`)
}

function configure({ dataDir, reportUploadPassword, env = process.env }: BackendOptions, port: number, url: string) {
  env.DATA_DIR = dataDir
  env.HOST = SERVER_HOST
  env.PORT = String(port)
  env.ALLOWED_ORIGINS = allowedOriginsWithShell(env.ALLOWED_ORIGINS)
  // The address isn't written to `env`: a relaunch would inherit it as the user's wish, and may get another port.
  const config = readConfig({ ...env, PUBLIC_API_URL: env.PUBLIC_API_URL?.trim() || url })
  if (reportUploadPassword) config.reports = { ...reportDelivery, password: reportUploadPassword }
  return config
}

function allowedOriginsWithShell(given = 'http://localhost:8081,http://127.0.0.1:8081'): string {
  const origins = given.split(',').flatMap((origin) => origin.trim() || [])
  return (origins.includes(APP_ORIGIN) ? origins : [...origins, APP_ORIGIN]).join(',')
}

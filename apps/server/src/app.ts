/**
 * The whole server, put together: the table of contents of the system. Services are built here and in
 * `composition/`, once, and nowhere else. A host gives the open store and gets the application to serve.
 */
import { existsSync } from 'node:fs'
import type { Hono } from 'hono'
import { computerConfig, resolveComputerDeployment } from '#computer/service/config.ts'
import { localKeys } from '#core/access/local-keys.ts'
import { logFolder, type ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import type { AppEnv } from '#core/http/env.ts'
import { configureLogs, redactConsole, scrubLogDirectory } from '#core/log/index.ts'
import { scrubCredentialHistory } from '#core/secrets/scrub.ts'
import type { Keychain } from '#core/secrets/secrets.ts'
import { buildChat } from './composition/chat.ts'
import { buildConversation } from './composition/conversation.ts'
import { buildCore } from './composition/core.ts'
import { buildHttp } from './composition/http.ts'
import { SCRUBS } from './composition/scrubs.ts'
import type { Later, System } from './composition/system.ts'

/** What a desktop host brings. */
export interface HostOptions {
  keychain?: Keychain
  mediaFetch?: typeof fetch
}

export interface ServerHandles extends System {
  app: Hono<AppEnv>
  /** Lets the server act by itself. For a host whose port is bound; without it the server only answers requests. */
  start(): void
  /** Whether started or not. The host closes the store afterwards; a turn that is still running is resumed later. */
  stop(): Promise<void>
}

/**
 * Readies the data folder and the process, then builds the server. The host holds the folder's lock and has recovered
 * the store's interrupted actions. When this fails, nothing is running yet.
 */
export async function createServer({
  db,
  config: given,
  ...host
}: HostOptions & { db: Store; config: ServerConfig }): Promise<ServerHandles> {
  const config = await localKeys(computerConfig(given))
  configureLogs(logFolder(config))
  redactConsole()
  // Before the signing key is written: a folder that has that key and no id never gets one.
  await resolveComputerDeployment(config)
  return createApp(db, config, host)
}

export async function createApp(db: Store, config: ServerConfig, host: HostOptions = {}): Promise<ServerHandles> {
  const later: Later = () => system
  const core = await buildCore(db, config, host)
  const chat = { ...core, ...(await buildChat(core, later)) }
  const system: System = { ...chat, ...(await buildConversation(chat)) }

  // A credential may have been typed into a chat before it was saved.
  core.credentials.onSaved = async (owner) => {
    await scrubCredentialHistory(db, owner, core.credentials, SCRUBS)
    await system.runner.scrubCredentialCaches(owner)
    if (existsSync(logFolder(config))) scrubLogDirectory(logFolder(config))
  }

  return {
    ...system,
    app: buildHttp(system, host),
    start() {
      system.chatApprovals.start()
      void system.classmates.start()
      system.chatResume.start()
    },
    async stop() {
      await system.classmates.stop()
      system.chatResume.stop()
      await system.chatApprovals.stop()
      await system.codex.close()
    },
  }
}

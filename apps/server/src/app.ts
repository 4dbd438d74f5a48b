/**
 * The whole server, put together: the table of contents of the system. Services are built here and in
 * `composition/`, once, and nowhere else. A host gives the open store and gets the application to serve.
 */
import { existsSync } from 'node:fs'
import type { Hono } from 'hono'
import { localKeys } from './access/local-keys.ts'
import { buildChatEngine, type ChatEngine } from './composition/chat-engine.ts'
import { buildCore, type Core } from './composition/core.ts'
import { buildHttp } from './composition/http.ts'
import { computerConfig, resolveComputerDeployment } from './computer/config.ts'
import { logFolder, type ServerConfig } from './config.ts'
import type { Store } from './db/store.ts'
import type { AppEnv } from './http/env.ts'
import { configureLogs, redactConsole, scrubLogDirectory } from './log/index.ts'
import { scrubCredentialHistory } from './secrets/scrub.ts'
import type { Keychain } from './secrets/secrets.ts'

/** What a desktop host brings. */
export interface HostOptions {
  keychain?: Keychain
  mediaFetch?: typeof fetch
}

export interface ServerHandles extends Core, ChatEngine {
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
  const core = await buildCore(db, config, host)
  const chat = await buildChatEngine(core)

  // A credential may have been typed into a chat before it was saved.
  core.credentials.onSaved = async (owner) => {
    await scrubCredentialHistory(db, owner, core.credentials)
    await chat.runner.scrubCredentialCaches(owner)
    if (existsSync(logFolder(config))) scrubLogDirectory(logFolder(config))
  }

  return {
    ...core,
    ...chat,
    app: buildHttp(core, chat, host),
    start() {
      chat.chatApprovals.start()
      void chat.classmates.start()
      chat.chatResume.start()
    },
    async stop() {
      await chat.classmates.stop()
      chat.chatResume.stop()
      await chat.chatApprovals.stop()
      await chat.codex.close()
    },
  }
}

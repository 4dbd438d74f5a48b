/**
 * The whole server, put together: the table of contents of the system. Services are built here and in
 * `composition/`, once, and nowhere else. A host gives the open store and gets the application to serve.
 */

import type { Hono } from 'hono'
import type { HostNotify } from '#background/proactive/notifier.ts'
import { NullDesktop } from '#computer/desktop/backend.ts'
import { computerConfig, resolveComputerDeployment } from '#computer/service/config.ts'
import { localKeys } from '#core/access/local-keys.ts'
import { logFolder, type ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import type { AppEnv } from '#core/http/env.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'
import { backgroundFailure, configureLogs, redactConsole } from '#core/log/index.ts'
import type { Keychain } from '#core/secrets/secrets.ts'
import { buildBackground } from './composition/background.ts'
import { buildChat } from './composition/chat.ts'
import { buildComputer, type ComputerHost } from './composition/computer.ts'
import { buildConnections } from './composition/connections.ts'
import { buildConversation } from './composition/conversation.ts'
import { buildCore } from './composition/core.ts'
import { buildHttp } from './composition/http.ts'
import { buildScrubber } from './composition/scrubs.ts'
import type { Later, System } from './composition/system.ts'

// At this signal Node would open its debugger, and any command of an agent could have the server read out its keys.
// `npm start` also gives Node's own option, which holds before this line is reached.
process.on('SIGUSR1', () => {})

/** What a desktop host brings. */
export interface HostOptions extends ComputerHost {
  keychain?: Keychain
  /** Shows a notification on the desktop. */
  notify?: HostNotify
}

export interface ServerHandles extends System {
  app: Hono<AppEnv>
  /** Once the port is bound: starts the MCP servers and, unless that is switched off, all that acts by itself. */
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
  return createApp(db, config, config.mode === 'sample' ? hostForAnybody(host) : host)
}

/** Whoever signs in to a sample workspace gets none of the user's keychain, screen, browser and speech server. */
function hostForAnybody({ keychain, desktop, voice, ...others }: HostOptions): HostOptions {
  return { ...others, desktop: Object.assign(new NullDesktop(), { close: async () => desktop?.close() }) }
}

export async function createApp(db: Store, config: ServerConfig, host: HostOptions = {}): Promise<ServerHandles> {
  const later: Later = () => system
  const core = await buildCore(db, config, host)
  const chat = { ...core, ...(await buildChat(core, later)) }
  const computer = { ...chat, ...(await buildComputer(chat, host)) }
  const connected = { ...computer, ...buildConnections(computer, later) }
  const background = { ...connected, ...buildBackground(connected, host, later) }
  const system: System = { ...background, ...(await buildConversation(background)) }

  const scrubber = buildScrubber(system)
  core.credentials.onSaved = (owner) => scrubber.scrub(owner)
  // What a kill has cut short.
  await scrubber.finishInterrupted(DEFAULT_OWNER).catch((error) => backgroundFailure('credential scrub', error))
  await system.agents.finishRemovals()
  await finishChatRemovals(system).catch((error) => backgroundFailure('chat removal', error))

  return {
    ...system,
    app: buildHttp(system, host),
    start() {
      // Not awaited: the servers get ready while the user types their first message.
      system.connections.hub.tools().catch((error: unknown) => backgroundFailure('start MCP servers', error))
      if (!config.taskWorkerEnabled) return
      system.worker.start()
      system.chatApprovals.start()
      system.connectionResumes.start()
      void system.classmates.start()
      system.chatResume.start()
      system.proactive.start()
      system.routineTimer.start()
      system.maintenance.start()
      system.memories.warmUp(DEFAULT_OWNER)
      void system.transcripts.start()
    },
    async stop() {
      system.models.close()
      await system.connectionResumes.stop()
      await system.classmates.stop()
      system.chatResume.stop()
      await system.chatApprovals.stop()
      await system.proactive.stop()
      await system.runner.close()
      await system.runner.storeRefused().catch((error) => backgroundFailure('refused runs', error))
      const lastPass = Promise.all([system.routineTimer.stop(), system.maintenance.stop()])
      await system.consolidator?.stop()
      // Before services, computer and Codex: a task would take their end for a failure of its step, and go on.
      await system.worker.stop()
      await system.extensions.close()
      await system.connections.close()
      await system.computer.close()
      await system.codex.close()
      await lastPass
      await system.transcripts.stop()
      await system.desktop.close()
    },
  }
}

/** A kill may come between a chat's deletion and what goes with it. */
async function finishChatRemovals({ classmates, connections, threads }: System): Promise<void> {
  await classmates.finishRemovals()
  await connections.cards.cancelForDeletedChats((threadId) => threads.findThread(threadId) !== undefined)
}

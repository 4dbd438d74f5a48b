import type { Hono } from 'hono'
import { actionRoutes } from '../actions/routes.ts'
import { agentsRoutes, mainThreadRoutes } from '../agents/routes.ts'
import { browserRoutes } from '../browser/routes.ts'
import { resumeRoutes } from '../chat/resume.ts'
import { makeRuntime } from '../chat/runtime.ts'
import { agentConfigured, chatSetupProblem } from '../chat/setup.ts'
import { storedConversationRoutes } from '../chat/stored-conversation.ts'
import { desktopRoutes } from '../desktop/routes.ts'
import { type EventFilter, eventRoutes } from '../events/routes.ts'
import { exportRoutes } from '../export/routes.ts'
import { fileRoutes } from '../files/routes.ts'
import { createHttpApp } from '../http/app.ts'
import type { AppEnv } from '../http/env.ts'
import { mcpRoutes } from '../mcp/routes.ts'
import { codexRoutes } from '../models/codex/routes.ts'
import { modelRoutes } from '../models/routes.ts'
import { notificationRoutes } from '../proactive/routes.ts'
import { reportRoutes } from '../reports/routes.ts'
import { webhookRoutes } from '../routines/webhook.ts'
import { secretRoutes } from '../secrets/routes.ts'
import { settingsRoutes } from '../settings/routes.ts'
import { socialPostRoutes } from '../social-post/routes.ts'
import { threadRoutes } from '../threads/routes.ts'
import { usageRoutes } from '../usage/routes.ts'
import { draftRoutes } from '../workspace/drafts.ts'
import { workspaceRoutes } from '../workspace/routes.ts'
import type { ChatEngine } from './chat-engine.ts'
import type { Core } from './core.ts'

/** Every route of the API. What a request passes on its way to them is in `http/app.ts`. */
export function buildHttp(core: Core, chat: ChatEngine, { mediaFetch }: { mediaFetch?: typeof fetch }): Hono<AppEnv> {
  const { config, store, auth, files, secrets, events, usage } = core
  const { agents, actions, codex, models, threads, runner, createConversationAgent, classmates, chatResume } = chat
  const setupProblem = (owner: string) => chatSetupProblem(config, models, owner)
  // A replayed event may be older than a credential that it holds.
  const forPages: EventFilter = (event, owner) => store.cleanRecord(owner, classmates.told(event))

  return createHttpApp({
    config,
    auth,
    agentConfigured: (owner) => agentConfigured(config, models, owner),
    webhooks: webhookRoutes({ secrets }),
    routes: [
      // The server core.
      ['/api', eventRoutes(events, { filter: forPages })],
      ['/api', usageRoutes({ usage })],
      ['/api', settingsRoutes({ config, store })],
      ['/api', secretRoutes({ secrets })],
      ['/api', exportRoutes({ config, store })],
      ['/api', reportRoutes({ config, store, models })],
      ['/api', fileRoutes({ files })],
      ['/api', draftRoutes({ store })],

      // The chat engine.
      ['/api', modelRoutes({ models })],
      ['/api', codexRoutes({ codex })],
      ['/api', actionRoutes({ actions, files })],
      ['/api', mainThreadRoutes({ store, threads, agents })],
      ['/api', storedConversationRoutes({ store })],
      ['/api/agents', agentsRoutes({ agents, threads, runner, classmates })],
      ['/api/copilotkit', resumeRoutes({ chatResume })],
      ['/api/copilotkit/threads', threadRoutes({ threads, runner, classmates })],
      ['/api/copilotkit', makeRuntime({ config, runner, agents, createConversationAgent, setupProblem })],

      // Background work, computer tools and connections. Without their services these answer "not set up".
      ['/api', notificationRoutes({})],
      ['/api', socialPostRoutes({ auth, mediaFetch })],
      ['/api', desktopRoutes({})],
      ['/api', browserRoutes({})],
      ['/api', mcpRoutes({})],
      ['/api', workspaceRoutes({ config, store })],
    ],
  })
}

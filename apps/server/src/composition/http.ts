import type { Hono } from 'hono'
import { notificationRoutes } from '#background/proactive/routes.ts'
import { webhookRoutes } from '#background/routines/webhook.ts'
import { actionRoutes } from '#chat/actions/routes.ts'
import { agentsRoutes, mainThreadRoutes } from '#chat/agents/routes.ts'
import { codexRoutes } from '#chat/codex/routes.ts'
import { modelRoutes } from '#chat/models/routes.ts'
import { threadRoutes } from '#chat/threads/routes.ts'
import { resumeRoutes } from '#chat/turns/resume.ts'
import { makeRuntime } from '#chat/turns/runtime.ts'
import { agentConfigured, chatSetupProblem } from '#chat/turns/setup.ts'
import { storedConversationRoutes } from '#chat/turns/stored-conversation.ts'
import { browserRoutes } from '#computer/browser/routes.ts'
import { desktopRoutes } from '#computer/desktop/routes.ts'
import { socialPostRoutes } from '#computer/social-post/routes.ts'
import { mcpRoutes } from '#connections/mcp/routes.ts'
import { draftRoutes } from '#connections/workspace/drafts.ts'
import { workspaceRoutes } from '#connections/workspace/routes.ts'
import { type EventFilter, eventRoutes } from '#core/events/routes.ts'
import { exportRoutes } from '#core/export/routes.ts'
import { fileRoutes } from '#core/files/routes.ts'
import { createHttpApp } from '#core/http/app.ts'
import type { AppEnv } from '#core/http/env.ts'
import { reportRoutes } from '#core/reports/routes.ts'
import { secretRoutes } from '#core/secrets/routes.ts'
import { settingsRoutes } from '#core/settings/routes.ts'
import { usageRoutes } from '#core/usage/routes.ts'
import type { System } from './system.ts'

/** Every route of the API. What a request passes on its way to them is in `http/app.ts`. */
export function buildHttp(system: System, { mediaFetch }: { mediaFetch?: typeof fetch }): Hono<AppEnv> {
  const { config, store, auth, files, secrets, events, usage } = system
  const { agents, actions, codex, models, threads, runner, createConversationAgent, classmates, chatResume } = system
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

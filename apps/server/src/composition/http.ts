/*
 * Maps the services of the built system onto HTTP. It hands `createHttpApp` the sign-in parts, the
 * webhooks and a list of pairs, each a path prefix with the group of routes under it. A group gets
 * either the few services that it names or the whole system, and both ways lead to the same
 * instances. The small functions made before the list bind shared services and take the owner at
 * each call, so that one set serves all owners. Nothing is kept here between requests.
 */
import type { Hono } from 'hono'
import { feedRoutes } from '#background/feed/routes.ts'
import { goalRoutes } from '#background/goals/routes.ts'
import { ideaRoutes } from '#background/ideas/routes.ts'
import { memoryRoutes } from '#background/memory/routes.ts'
import { monitorRoutes } from '#background/monitors/routes.ts'
import { notificationListRoutes } from '#background/notifications/routes.ts'
import { ensureIdentity } from '#background/overview/identity.ts'
import { overviewRoutes } from '#background/overview/routes.ts'
import { notificationRoutes } from '#background/proactive/routes.ts'
import { routineRoutes } from '#background/routines/routes.ts'
import { webhookRoutes } from '#background/routines/webhook.ts'
import { taskRoutes } from '#background/tasks/routes.ts'
import { actionRoutes } from '#chat/actions/routes.ts'
import { agentsRoutes, mainThreadRoutes } from '#chat/agents/routes.ts'
import { codexRoutes } from '#chat/codex/routes.ts'
import { modelRoutes } from '#chat/models/routes.ts'
import { threadRoutes } from '#chat/threads/routes.ts'
import { storedConversationRoutes } from '#chat/threads/stored-conversation.ts'
import { resumeRoutes } from '#chat/triggers/resume.ts'
import { makeRuntime } from '#chat/triggers/runtime.ts'
import { agentConfigured, chatSetupProblem } from '#chat/triggers/setup.ts'
import { artifactRoutes } from '#computer/artifacts/routes.ts'
import { browserRoutes } from '#computer/browser-worker/routes.ts'
import { desktopRoutes } from '#computer/desktop/routes.ts'
import { countRunning } from '#computer/host/runs.ts'
import { computerRoutes } from '#computer/service/routes.ts'
import { socialPostRoutes } from '#computer/social-post/routes.ts'
import { transcriptRoutes } from '#computer/transcripts/routes.ts'
import { extensionRoutes } from '#connections/extensions/routes.ts'
import { connectorRoutes } from '#connections/mcp/library/routes.ts'
import { connectionRoutes, mcpRoutes } from '#connections/mcp/routes.ts'
import { vorlixRoutes } from '#connections/vorlix/routes.ts'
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
import type { ComputerHost } from './computer.ts'
import type { System } from './system.ts'

/** Every route of the API. What a request passes on its way to them is in `core/http/app.ts`. */
export function buildHttp(system: System, { mediaFetch, voice }: ComputerHost): Hono<AppEnv> {
  const { config, store, auth, files, secrets, events, usage } = system
  // `classmates` has a part in the event stream too: `told` is applied to an event first and
  // `cleanRecord` to its result. With the cleaning last, whatever `told` puts into the event is
  // covered by it as well.
  const { agents, actions, codex, models, threads, runner, createConversationAgent, classmates, chatResume } = system
  const { artifacts, desktop } = system
  // `makeRuntime` gets this function once, for all owners, so the owner is a parameter. The answer
  // is worked out when it is asked for and can change as the owner's models are set up.
  const setupProblem = (owner: string) => chatSetupProblem(config, models, owner)
  // A replayed event may be older than a credential that it holds.
  const forPages: EventFilter = (event, owner) => store.cleanRecord(owner, classmates.told(event))

  // Adds up two kinds of command that are counted in different places: those on the host, from the
  // store, and those of Codex, from its own service. Two of the first and one of the second give
  // 3. The agents' routes get the sum as one number.
  const runningCommands = async (owner: string, agentId: string) =>
    (await countRunning(store, owner, agentId)) + (await codex.commands.countRunning(owner, agentId))

  // Many groups share a prefix, and `/api/copilotkit` also covers `/api/copilotkit/threads`. Hono
  // tries matching handlers in the order of their registration, so before a group is added or
  // moved, its paths should be compared with those of the others under the same prefix. The resume
  // and thread routes stand before the runtime, whose prefix covers them both.
  return createHttpApp({
    config,
    auth,
    // The same check that the workspace service is given, so that both agree on whether an owner's
    // agent is set up.
    agentConfigured: (owner) => agentConfigured(config, models, owner),
    google: system.googleAuth,
    // The steps run one after the other, and each is awaited. If one fails, those after it don't
    // run, and the error goes to whoever called the hook.
    async onSignIn(owner) {
      await system.workspace.ensureSample(owner, actions)
      await ensureIdentity(store, owner)
      // This step alone depends on the mode here; the two before it are called in every mode. It
      // comes last, so the ideas are refreshed when the workspace and the identity have been seen
      // to.
      if (config.mode === 'sample') await system.ideas.refresh(owner)
    },
    webhooks: webhookRoutes({ secrets, routines: system.routines, agent: system.routineRuns }),
    routes: [
      // The server core.
      ['/api', eventRoutes(events, { auth, filter: forPages })],
      ['/api', usageRoutes({ usage })],
      ['/api', settingsRoutes({ config, store })],
      ['/api', secretRoutes({ secrets, onChanged: (name) => system.connections.hub.secretChanged(name) })],
      ['/api', exportRoutes({ config, store })],
      ['/api', reportRoutes({ config, store, models })],
      ['/api', fileRoutes({ files })],
      ['/api', draftRoutes({ store })],

      // The chat engine.
      ['/api', modelRoutes({ models: system.ownModels })],
      ['/api', codexRoutes({ codex })],
      ['/api', actionRoutes({ actions, files })],
      ['/api', mainThreadRoutes({ store, threads, agents })],
      ['/api', storedConversationRoutes({ store })],
      [
        '/api/agents',
        agentsRoutes({ agents, threads, runner, background: system.overview, worker: system.worker, runningCommands }),
      ],
      ['/api/copilotkit', resumeRoutes({ chatResume })],
      ['/api/copilotkit/threads', threadRoutes({ threads, runner, classmates, connections: system.connections.cards })],
      ['/api/copilotkit', makeRuntime({ config, runner, threads, agents, createConversationAgent, setupProblem })],

      // Background work.
      ['/api', notificationRoutes(system)],
      ['/api/agent', overviewRoutes(system)],
      ['/api/agent', taskRoutes(system)],
      ['/api/agent', goalRoutes(system)],
      ['/api/agent', monitorRoutes(system)],
      ['/api/agent', ideaRoutes(system)],
      ['/api/agent', feedRoutes(system)],
      ['/api/agent', memoryRoutes(system)],
      ['/api/agent', routineRoutes(system)],
      ['/api/agent', notificationListRoutes(system)],

      // The computer and the web.
      ['/api', transcriptRoutes({ ...system, voice })],
      ['/api/computer', computerRoutes(system)],
      ['/api', socialPostRoutes({ auth, mediaFetch })],
      ['/api', artifactRoutes({ artifacts, agents, files, store, auth })],
      ['/api', desktopRoutes({ desktop })],
      ['/api', browserRoutes(system)],

      // Connections.
      ['/api', mcpRoutes(system)],
      ['/api', connectionRoutes(system)],
      ['/api', connectorRoutes(system)],
      ['/api', extensionRoutes(system)],
      ['/api/vorlix', vorlixRoutes({ vorlix: models })],
      ['/api', workspaceRoutes({ ...system, google: system.googleAuth })],
    ],
  })
}

/*
 * Builds the services through which agents reach the outside: MCP connections, extensions, skills,
 * the connector library, and Google mail and calendar. The order follows their needs: the
 * connections and their runtime come first, the extensions take both, and the skills and the
 * library take the extensions. One `ExtensionRuntime` is shared, so the connections and the
 * extensions work on the same instance. What is built after this step, such as the tasks, is
 * reached through `later` inside callbacks.
 */
import { homedir } from 'node:os'
import { keyVariables } from '#chat/models/profile.ts'
import { connectionResume } from '#chat/triggers/connection-turns.ts'
import type { Continuations } from '#chat/triggers/continuations.ts'
import { agentConfigured } from '#chat/triggers/setup.ts'
import { darwinShell } from '#computer/host/shell-darwin.ts'
import { Extensions } from '#connections/extensions/extensions.ts'
import { connectionResumes } from '#connections/mcp/cards/resumes.ts'
import { mcpConfigPath } from '#connections/mcp/config/file.ts'
import { ConnectorLibrary } from '#connections/mcp/library/library.ts'
import { Connections } from '#connections/mcp/service/connections.ts'
import { ExtensionRuntime } from '#connections/runtime/runtime.ts'
import { PackageSkills } from '#connections/skills/package-store.ts'
import { FileSkills } from '#connections/skills/store.ts'
import { GoogleAuth } from '#connections/workspace/google-auth.ts'
import { WorkspaceService } from '#connections/workspace/service.ts'
import { serverPaths } from '#core/config.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'
import type { Chat } from './chat.ts'
import type { Computer } from './computer.ts'
import type { Core } from './core.ts'
import type { Later } from './system.ts'

/** The outside services that agents use. */
export interface Connected {
  extensionRuntime: ExtensionRuntime
  connections: Connections
  connectionResumes: Continuations
  extensions: Extensions
  skills: PackageSkills
  library: ConnectorLibrary
  googleAuth: GoogleAuth
  workspace: WorkspaceService
}

export function buildConnections(built: Core & Chat & Computer, later: Later): Connected {
  const mcp = mcpServices(built, later)
  const { extensions, skills } = skillsAndExtensions({ ...built, ...mcp })
  const library = new ConnectorLibrary({ store: built.store, connections: mcp.connections, extensions })
  return { ...mcp, extensions, skills, library, ...mailAndCalendar(built) }
}

function mailAndCalendar({ config, store, files, models }: Core & Chat) {
  const googleAuth = new GoogleAuth(store, config)
  const workspace = new WorkspaceService({
    config,
    store,
    files,
    googleAuth,
    // The workspace service asks by owner alone; the config and the models are bound here, and the
    // answer is worked out at each call.
    agentConfigured: (owner) => agentConfigured(config, models, owner),
  })
  return { googleAuth, workspace }
}

function skillsAndExtensions(built: Core & Chat & Computer & Pick<Connected, 'connections' | 'extensionRuntime'>) {
  const { config, store, secrets, models, computer, connections, extensionRuntime: runtime } = built
  const { dataDir } = config
  const home = homedir()
  // On Linux the server's environment, with its keys, is a file in /proc.
  const offLimits = [...serverPaths(config), ...darwinShell().protectedPaths(home), '/proc']
  // `agentsReadFiles` needs both conditions: with the provider `host` but `computerEnabled` off it
  // is false. `offLimits` joins the server's own paths with those that the shell protects under
  // the home folder.
  const extensions = new Extensions({
    store,
    secrets,
    connections,
    runtime,
    dataDir,
    home,
    env: process.env,
    // A function and not a value, so the settings are asked for when the keys are needed and not
    // once at the start. The settings of `DEFAULT_OWNER` decide, whichever owner is at work.
    modelKeys: async () => keyVariables(await models.settings(DEFAULT_OWNER)),
    agentsReadFiles: computer.provider.name === 'host' && config.computerEnabled,
    offLimits,
  })
  return {
    extensions,
    skills: new PackageSkills({ store, authored: new FileSkills(dataDir), extensions, computer, config }),
  }
}

function mcpServices({ config, store, secrets, events, threads, runner }: Core & Chat, later: Later) {
  const extensionRuntime = new ExtensionRuntime()
  const connections = new Connections({
    store,
    secrets,
    path: mcpConfigPath(config),
    runtime: extensionRuntime,
    clientUri: config.vorlixApp,
    remoteOnly: config.mode === 'sample',
  })
  // The id goes out under two names: a change of `c1` is published to its owner as `{ id: 'c1',
  // serviceId: 'c1' }`.
  connections.onChanged((owner, id) => events.publish(owner, 'connection.updated', { id, serviceId: id }))

  const resumes = connectionResumes({
    store,
    connections,
    threads,
    runner,
    // `later()` has to stay inside the callback, since the rest of the system doesn't exist yet
    // while this runs. So `connectionResume` is put together anew for each card, with the event
    // bus added under the name `bus`.
    resume: (card, claim) => connectionResume({ ...later(), bus: events })(card, claim),
    resumeTask: (card) => later().tasks.resumeConnected(card),
  })
  return { extensionRuntime, connections, connectionResumes: resumes }
}

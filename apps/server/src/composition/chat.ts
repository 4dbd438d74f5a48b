import { homedir } from 'node:os'
import { ActionService } from '#chat/actions/service.ts'
import { Agents } from '#chat/agents/registry.ts'
import { CodexRuntime } from '#chat/codex/runtime.ts'
import { SettingsModelResolver } from '#chat/models/registry.ts'
import { Threads } from '#chat/threads/store.ts'
import { PgliteAgentRunner } from '#chat/turns/runner.ts'
import { codexPolicy } from '#computer/host/codex-policy.ts'
import { removeTargets } from '#computer/host/remove.ts'
import { childEnvironment, networkEnvironment } from '#connections/runtime/environment.ts'
import { Vorlix } from '#connections/vorlix/service.ts'
import type { Environment } from '#core/env-file.ts'
import { execute } from './approved.ts'
import type { Core } from './core.ts'
import { holdingsOf } from './holdings.ts'
import type { Later } from './system.ts'

/** What the later wings need of the chat. Who answers in it is put together last, in `conversation.ts`. */
export interface Chat {
  agents: Agents
  actions: ActionService
  codex: CodexRuntime
  /** Every model user resolves through the gateway service. Only the settings page needs the user's own models. */
  models: Vorlix
  ownModels: SettingsModelResolver
  threads: Threads
  runner: PgliteAgentRunner
}

/** Answers once the turns that the last process left unfinished are stored. None is resumed before the server starts. */
export async function buildChat({ config, store, secrets, events }: Core, later: Later): Promise<Chat> {
  const agents = new Agents({
    store,
    memories: { copyScope: (owner, from, to) => later().memories.copyScope(owner, from, to) },
    holdings: () => holdingsOf(later()),
  })

  const actions = new ActionService(store, {
    events,
    removeTargets,
    workspace: {
      connected: (owner) => later().workspace.connected(owner),
      connection: (owner) => later().workspace.connection(owner),
      prepare: (owner, proposal, connectionId) => later().workspace.prepare(owner, proposal, connectionId),
    },
    execute: (...approved) => execute(later(), ...approved),
    async settled(owner, action) {
      // In this order, or the turn that goes on wouldn't take over the browser tabs of the approved step.
      await later().desktop.reviewSettled(action.id, action.status)
      later().chatApprovals.notify(owner, action)
    },
  })

  const policy = codexPolicy(homedir(), (command, cwd) => later().computer.commandDecision(command, cwd))
  // With the folders that installers use: an application started from the desktop has none of them on its PATH.
  const addedEnvironment = () => ({ ...networkEnvironment(), PATH: childEnvironment().PATH })
  const codex = new CodexRuntime({ policy, store, events, actions, addedEnvironment, config })
  // No copy: reading the whole environment takes half a millisecond, and a turn asks several times.
  const env = (): Environment => Object.create(process.env, { MODEL: { value: config.model } })
  const ownModels = new SettingsModelResolver({ store, env, secrets, codex, config })
  const models = new Vorlix({ store, secrets, custom: ownModels, config })

  const threads = await Threads.create(store)
  const runner = new PgliteAgentRunner({ store, threads, bus: events })
  await runner.recover()

  return { agents, actions, codex, models, ownModels, threads, runner }
}

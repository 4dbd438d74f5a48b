import { ActionService } from '#chat/actions/service.ts'
import { Agents } from '#chat/agents/registry.ts'
import { CodexRuntime } from '#chat/codex/runtime.ts'
import { type ModelResolver, SettingsModelResolver } from '#chat/models/registry.ts'
import { PgliteAgentRunner } from '#chat/threads/runner.ts'
import { Threads } from '#chat/threads/store.ts'
import { execute } from './approved.ts'
import type { Core } from './core.ts'
import type { Later } from './system.ts'

/** What the later wings need of the chat. Who answers in it is put together last, in `conversation.ts`. */
export interface Chat {
  agents: Agents
  actions: ActionService
  codex: CodexRuntime
  models: ModelResolver
  threads: Threads
  runner: PgliteAgentRunner
}

/** Answers once the turns that the last process left unfinished are stored. None is resumed before the server starts. */
export async function buildChat({ config, store, secrets, events }: Core, later: Later): Promise<Chat> {
  const agents = new Agents({ store })

  const actions = new ActionService(store, {
    events,
    execute: (owner, proposal) => execute(later(), owner, proposal),
    settled: (owner, action) => later().chatApprovals.notify(owner, action),
  })

  const codex = new CodexRuntime({ store, events, actions, config })
  const env = () => ({ ...process.env, MODEL: config.model })
  const models = new SettingsModelResolver({ store, env, secrets, codex })

  const threads = await Threads.create(store)
  const runner = new PgliteAgentRunner({ store, threads, bus: events })
  await runner.recover()

  return { agents, actions, codex, models, threads, runner }
}

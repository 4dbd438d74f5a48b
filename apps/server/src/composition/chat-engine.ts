/*
 * Builds the chat part of the server in the order its pieces depend on each other: consent and
 * models, then threads and the runner, then the agent factory, and last the services that start
 * turns by themselves. Some pieces need each other, and those circles are closed with functions
 * that look up a constant declared further down. Such a function must not be called before
 * `buildChatEngine` has got that far. Unfinished turns are recovered on the way, before any
 * service that could start a new one exists.
 */
import type { Proposal } from '@assistant/domain/proposals'
import { ActionService } from '../actions/service.ts'
import { Classmates } from '../agents/classmates/index.ts'
import { Agents } from '../agents/registry.ts'
import { ChatApprovals } from '../chat/approvals.ts'
import { ChatResume } from '../chat/resume.ts'
import { approvalResume, turnContinuation } from '../chat/server-turns.ts'
import { type CreateConversationAgent, conversationAgents } from '../engine/conversation/index.ts'
import { complete } from '../engine/model-loop/index.ts'
import { AppError } from '../errors.ts'
import { FoldingHistory } from '../history/compress.ts'
import { zhCN } from '../i18n/zh-CN/index.ts'
import { CodexRuntime } from '../models/codex/runtime.ts'
import { type ModelResolver, SettingsModelResolver } from '../models/registry.ts'
import { PgliteAgentRunner } from '../threads/runner.ts'
import { conversationSearch } from '../threads/search.ts'
import { conversationTools } from '../threads/search-tools.ts'
import { Threads } from '../threads/store.ts'
import { todoTools } from '../threads/todo-tool.ts'
import { createZovAdapter } from '../zov/adapters.ts'
import { ZovService } from '../zov/service.ts'
import type { Core } from './core.ts'

export interface ChatEngine {
  agents: Agents
  actions: ActionService
  codex: CodexRuntime
  models: ModelResolver
  threads: Threads
  runner: PgliteAgentRunner
  createConversationAgent: CreateConversationAgent
  classmates: Classmates
  chatApprovals: ChatApprovals
  chatResume: ChatResume
}

/** Answers once the turns that the last process left unfinished are stored. None is resumed before the server starts. */
export async function buildChatEngine({ config, store, files, secrets, events, usage }: Core): Promise<ChatEngine> {
  const agents = new Agents({ store })

  // Consent, and the models.
  const actions: ActionService = new ActionService(store, {
    events,
    // `codex` is created below and itself takes `actions`. The function reads it only when an
    // action is carried out.
    execute: (owner, proposal) => execute({ codex }, owner, proposal),
    // `chatApprovals` is among the last things made here. An action settled before then would fail
    // with a reference error, so nothing may settle one during the build.
    settled: (owner, action) => chatApprovals.notify(owner, action),
  })
  const codex = new CodexRuntime({ store, events, actions, config })
  // Read anew at each call, so later changes to the process environment are seen. `MODEL` comes
  // last in the object and so wins over a variable of the same name.
  const env = () => ({ ...process.env, MODEL: config.model })
  const models = new SettingsModelResolver({ store, env, secrets, codex })

  // Threads, and who answers in them.
  const threads = await Threads.create(store)
  const runner = new PgliteAgentRunner({ store, threads, bus: events })
  // Must be finished before the services below are made, as they get this runner and may start
  // turns on it.
  await runner.recover()
  // One search for the whole server; the tools made for each turn share it.
  const search = conversationSearch(store)
  const createConversationAgent = conversationAgents({
    config,
    store,
    events,
    models,
    actions,
    files,
    agents,
    usage,
    history: new FoldingHistory({ threads, models, complete, usage }),
    choices: choicePanels({ config, store }),
    // A function, because `Classmates.create` needs the finished `createConversationAgent`, which
    // in turn offers the classmates to its agents.
    classmates: (): Classmates => classmates,
    families: {
      conversations: { tools: (turn) => conversationTools({ ...turn, search }) },
      todos: { tools: (turn) => todoTools({ ...turn, todos: threads, events }) },
    },
  })

  // Turns that no message of the user starts.
  const classmates = await Classmates.create({
    store,
    threads,
    runner,
    agents,
    actions,
    events,
    makeAgent: createConversationAgent,
  })
  // Both ways of going on with a turn, after an approval and after an interruption, work with the
  // same agents, runner and event bus.
  const turns = { agents, createConversationAgent, threads, runner, bus: events }
  const chatApprovals = new ChatApprovals({ store, threads, runner, agents, resume: approvalResume(turns) })
  const chatResume = new ChatResume({ store, threads, runner, continueTurn: turnContinuation(turns) })

  return {
    agents,
    actions,
    codex,
    models,
    threads,
    runner,
    createConversationAgent,
    classmates,
    chatApprovals,
    chatResume,
  }
}

/** Hands an approved action to whoever carries out its kind. With nobody there, the action fails. */
async function execute({ codex }: Pick<ChatEngine, 'codex'>, owner: string, { kind, data }: Proposal): Promise<string> {
  // Only a command that came from Codex has somebody to run it. A command without `nativeItemId`
  // is refused with 503 like any other kind.
  if (kind === 'computer.command' && data.nativeItemId) return codex.executeApproved(owner, data.nativeItemId)
  throw new AppError(zhCN.server.notSetUp, 503)
}

/**
 * Gives undefined when there is no adapter for the configuration or the mode is `off`; agents are
 * then built without choice panels.
 */
function choicePanels({ config, store }: Pick<Core, 'config' | 'store'>): ZovService | undefined {
  const { zovMode: mode } = config
  const adapter = createZovAdapter(config)
  // Testing the mode here also narrows its type, so the service never has to deal with `off`.
  return adapter && mode !== 'off' ? new ZovService({ store, adapter, mode }) : undefined
}

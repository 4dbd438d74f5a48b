/** A conversation agent over the real store, actions, files and model loop, with a scripted provider as its model. */
import { EventType } from '@ag-ui/core'
import { onTestFinished, vi } from 'vitest'
import { ActionService, type ActionServiceOptions } from '#chat/actions/service.ts'
import { type AgentProfile, defaultAgentProfile } from '#chat/agents/profile.ts'
import type { AgentEvent, RunInput } from '#chat/engine/agent.ts'
import { type ConversationServices, conversationAgents } from '#chat/engine/conversation/index.ts'
import type { AgentDirectory, HandOffs } from '#chat/engine/conversation/tools/agents.ts'
import type { BackgroundWork } from '#chat/engine/conversation/tools/background.ts'
import type { ToolFamilies } from '#chat/engine/conversation/tools/families.ts'
import type { Mail, Workspace } from '#chat/engine/conversation/tools/workspace.ts'
import type { ChatMessage } from '#chat/messages/types.ts'
import { LocalZovAdapter } from '#chat/zov/adapters.ts'
import { ZovService } from '#chat/zov/service.ts'
import type { ServerConfig } from '#core/config.ts'
import { MemoryEventBus } from '#core/events/bus.ts'
import { Files } from '#core/files/files.ts'
import { Usage } from '#core/usage/usage.ts'
import { actionDefaults } from './actions.ts'
import { testConfig } from './config.ts'
import { emptyStore } from './database.ts'
import { testModels } from './models.ts'
import { type Script, scriptedProvider } from './provider.ts'

export const OWNER = 'ann'
export const THREAD = 't1'

/**
 * A service is replaced whole, while `families`, `config` and `profile` take just the parts that
 * differ from the defaults.
 */
export interface ChatOptions extends Partial<Omit<ConversationServices, 'config' | 'families'>> {
  families?: Partial<ToolFamilies>
  config?: Partial<ServerConfig>
  profile?: Partial<AgentProfile>
}

/**
 * The default id is fixed, so two of these in one history share `u1` unless the second gets its
 * own.
 */
export const user = (content: ChatMessage['content'], id = 'u1'): ChatMessage => ({ id, role: 'user', content })

export async function chatWith(script: Script, { config: settings, profile, families, ...more }: ChatOptions = {}) {
  const provider = await scriptedProvider(script)
  const printed = vi.spyOn(console, 'log').mockImplementation(() => {})
  // The log stays muted until the provider has closed, so lines printed while it shuts down don't
  // reach the output either.
  onTestFinished(() => provider.close().then(() => printed.mockRestore()))

  const config = testConfig(settings)
  // This empties the one database that the test process shares: a second `chatWith` in the same
  // test wipes what the first one stored.
  const store = await emptyStore()
  const events = new MemoryEventBus()
  // Stands where an approved action would take effect. It is returned as well, so a test can see
  // what was carried out or make it fail.
  const execute = vi.fn<ActionServiceOptions['execute']>(async () => 'sent')
  // Every owner counts as connected, with the same account, and `prepare` hands the input back
  // unchanged, so what was proposed is what `execute` can be compared with.
  const google: ActionServiceOptions['workspace'] = {
    connected: async () => true,
    connection: async () => ({ id: 'c1', account: 'ann@example.com' }),
    prepare: async (_owner, input) => ({ input }),
  }
  const real = {
    store,
    events,
    models: testModels(store, provider.env),
    actions: new ActionService(store, { ...actionDefaults, execute, events, workspace: google }),
    files: new Files(store, config, { sign: (_owner, path) => `${path}?signature=1` }),
    agents: oneAgent(),
    usage: new Usage(store),
    choices: new ZovService({ store, adapter: new LocalZovAdapter(), mode: 'local' }),
  }
  // Later spreads win, so `more` comes last and can replace a real service as well as an idle one.
  // `config` and `families` were taken out of it before, since they are merged with their defaults
  // and not replaced.
  const services: ConversationServices = {
    config,
    ...real,
    ...idleServices(),
    families: familiesWith(families),
    ...more,
  }
  const createAgent = conversationAgents(services)

  /** Runs one turn to its end, which is `failure` when it rejects. */
  async function turn(given: Partial<RunInput> = {}, signal = new AbortController().signal) {
    // The profile is merged one level deep: a nested object in `profile` replaces the default one
    // entirely.
    const agent = await createAgent(OWNER, { ...defaultAgentProfile(), ...profile })
    // `given` replaces whole fields, so passing `messages` drops the `Hello`. Without it, repeated
    // turns share the thread `t1` and the run `r1`.
    const input = { threadId: THREAD, runId: 'r1', messages: [user('Hello')], tools: [], context: [], state: {} }
    const events: AgentEvent[] = []
    // The rejection becomes a value, so a test can still look at the events that came before it.
    // On success `failure` is whatever `run` resolves with.
    const failure = await agent
      .run({ ...input, forwardedProps: {}, ...given }, { signal, emit: (event) => events.push(event) })
      .catch((error: unknown) => error)
    // Deltas are joined in order without a separator: `Hel` and `lo` give `Hello`, and two
    // messages of one turn run together as well.
    const said = events.map((event) => (event.type === EventType.TEXT_MESSAGE_CONTENT ? event.delta : '')).join('')
    const results = events.flatMap((event) =>
      event.type === EventType.TOOL_CALL_RESULT ? [String(event.content)] : [],
    )
    return { events, failure, said, results }
  }

  /** What the provider was sent, by default in its latest request. */
  function sent(index = -1) {
    // An index without a request gives undefined for `model` and `system` and empty lists, rather
    // than an error.
    const { model, messages = [], tools = [] } = provider.requests.at(index)?.body ?? {}
    // Takes the first message for the system prompt, so `history` begins with the second one
    // whatever its role is.
    const [system, ...history] = messages
    return { model, system: system?.content, history, tools: tools.map((tool) => tool.function.name) }
  }

  // `real` holds the defaults even where `more` replaced one. Read a replaced service from
  // `services`.
  return { ...real, services, provider, execute, turn, sent }
}

/** What a turn needs beside store, models and actions, for the tests that aren't about it. */
export function idleServices() {
  // Rejects instead of giving an empty result, so an unplanned search or browser call can't pass
  // for one that found nothing.
  const unused = () => Promise.reject(new Error('Not expected in this test'))
  return {
    // Each call makes new spies, so their counts can't be read from outside. A test about
    // hand-offs passes a `classmates` of its own.
    classmates: () => ({ ...classmatesWith(), roster: async () => '' }),
    history: { prepare: async ({ messages }) => ({ messages, summary: null }), foldInTurn: async () => undefined },
    background: backgroundWork(),
    notify: async () => {},
    workspace: workspaceWith(),
    search: { search: unused },
    browser: { observeForThread: unused },
  } satisfies Partial<ConversationServices>
}

/** The others offer no tools. */
export function familiesWith(given: Partial<ToolFamilies> = {}): ToolFamilies {
  const empty = { tools: () => [], prompt: () => '' }
  // `given` replaces a family as a whole, so a test's own `connections` has to bring `redact` too,
  // and its own `desktop` a lease that can be released.
  return {
    ...{ computer: empty, memory: empty, routines: empty, skills: empty },
    ...{ conversations: empty, todos: empty, mcp: empty, extensions: empty },
    connections: { ...empty, redact: (_owner, text) => text },
    desktop: { lease: () => ({ ...empty, release: async () => {} }) },
    ...given,
  }
}

function oneAgent(): AgentDirectory {
  // One object for the directory's whole life: `update` writes into it, whichever agent id it is
  // given, and a later `list` shows the change.
  const agent = defaultAgentProfile()
  return { list: async () => [agent], update: async (_owner, _agentId, patch) => Object.assign(agent, patch) }
}

/**
 * The reply address differs from the sender's, so a test can tell which of the two an answer went
 * to.
 */
export function mail(id: string, more: Partial<Mail> = {}): Mail {
  const from = 'bo@example.com'
  return {
    id,
    threadId: 'm1',
    sender: 'Bo',
    from,
    replyTo: ['desk@example.com'],
    subject: 'Trip',
    date: '',
    label: 'Inbox',
    body: 'Hi',
    attachments: [],
    ...more,
  }
}

/**
 * By default no account is connected and searches find nothing. An import works all the same and
 * names its file after the reference it was given.
 */
export function workspaceWith(operations: Partial<Workspace> = {}): Workspace {
  return {
    connection: async () => undefined,
    eventsPage: async () => undefined,
    searchMail: async () => [],
    thread: async () => [],
    importAttachment: async (_owner, reference) => ({ id: 'f1', name: reference, fields: [] }),
    ...operations,
  }
}

/**
 * The four spies answer with fixed ids, so a test can check both what was asked for and that the
 * id came through.
 */
export function backgroundWork() {
  return {
    createTask: vi.fn<BackgroundWork['createTask']>(async () => ({ id: 'task-1', status: 'queued' })),
    createGoal: vi.fn<BackgroundWork['createGoal']>(async () => ({ id: 'goal-1', milestones: [] })),
    createMonitor: vi.fn<BackgroundWork['createMonitor']>(async () => ({ id: 'monitor-1' })),
    artifact: vi.fn<BackgroundWork['artifact']>(async () => ({ id: 'artifact-1' })),
    // `nobody` is the one id that fails. Any other comes back as it was given, known or not.
    agentFor: async (_owner, agentId) => (agentId === 'nobody' ? Promise.reject(new Error('No such agent')) : agentId),
    status: async (_owner, agentId) => ({ tasksOf: agentId }),
    activity: async (_owner, agentId) => ({ running: [`task of ${agentId}`] }),
  } satisfies BackgroundWork
}

/** `sent` names the threads that hold a hand-off. */
export function classmatesWith(...sent: string[]) {
  // `satisfies`, unlike a declared return type, keeps the spies' own type, so that tests can read
  // `dispatch.mock`.
  return {
    isSent: (threadId) => sent.includes(threadId),
    roster: vi.fn<HandOffs['roster']>(async () => '<roster>'),
    dispatch: vi.fn<HandOffs['dispatch']>(async () => ({ sent: true, to: 'Bo', runId: 'h1', receipt: 'sent' })),
    steer: vi.fn<HandOffs['steer']>(async () => ({ passed: true, to: 'Bo', receipt: 'passed' })),
  } satisfies HandOffs
}

/** A Codex runtime over the stand-in, with the real store, bus, action service and safety policy. */
import { realpathSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, vi } from 'vitest'
import { ACTIONS, type ActionRecord } from '#chat/actions/types.ts'
import { CodexRuntime, type CodexServices } from '#chat/codex/runtime.ts'
import type { AgentEvent, RunInput } from '#chat/engine/agent.ts'
import { confirmAction } from '#chat/engine/confirm.ts'
import type { LoopOptions } from '#chat/engine/model-loop/index.ts'
import type { CodexModel, CodexProfile } from '#chat/models/profile.ts'
import { codexPolicy } from '#computer/host/codex-policy.ts'
import { darwinShell } from '#computer/host/shell-darwin.ts'
import { hostCommandPolicy } from '#computer/policy/commands.ts'
import { DEFAULT_AGENT, DEFAULT_OWNER } from '#core/identity.ts'
import { testActions } from './actions.ts'
import { codexStandIn, type TurnScript } from './codex.ts'
import { temporaryFolder, testConfig } from './config.ts'
import { emptyStore } from './database.ts'
import { MAC_PROGRAMS } from './mac/index.ts'
import { modelTurn } from './model-turn.ts'

const owner = DEFAULT_OWNER

export async function codexBench(overrides: Partial<CodexServices> = {}) {
  const standIn = await codexStandIn()
  const store = await emptyStore()
  // Resolves symbolic links, since the path serves as a root and in policy decisions. On macOS the
  // temporary folder lies under `/var`, a link to `/private/var`, and the two spellings wouldn't
  // compare equal.
  const home = realpathSync(temporaryFolder())
  const { actions, events, execute } = testActions(store)
  const config = testConfig({ dataDir: join(home, 'app/data'), computerHostRoots: [home] })
  const onHost = hostCommandPolicy(darwinShell(MAC_PROGRAMS), home)
  const runtime = new CodexRuntime({
    store,
    events,
    actions,
    config,
    policy: codexPolicy(home, async (command, cwd) => onHost.decide(command, cwd)),
    env: { PATH: standIn.path },
    // The overrides come after this and can replace each service above, but only for the runtime:
    // the bench still returns its own `store`, `actions` and `config`.
    addedEnvironment: () => ({}),
    ...overrides,
  })
  onTestFinished(() => runtime.close())
  // An action that carries a `nativeItemId` goes back to the runtime to be executed there. One
  // without it, or with an empty one, just answers `done`.
  execute.mockImplementation(async (owner, { data }) =>
    'nativeItemId' in data && data.nativeItemId ? runtime.executeApproved(owner, data.nativeItemId) : 'done',
  )
  const profile: CodexProfile = {
    id: 'codex',
    kind: 'codex',
    model: 'test-model',
    vision: true,
    thinking: false,
    reasoningField: null,
    apiKeyRef: '',
  }
  const model: CodexModel = { profile, service: 'codex', codex: runtime, redactCredentials: (value) => value }
  let runs = 0

  /** Starts a chat turn that Codex answers by `script`. */
  function chat(script: TurnScript, options: Partial<LoopOptions> = {}, input: Partial<RunInput> = {}) {
    standIn.turns.push(script)
    const stop = new AbortController()
    // Run ids count up as `r1`, `r2` within a bench, while the thread stays `t1` unless `input`
    // names another, so successive chats continue one thread.
    const origin = { threadId: input.threadId ?? 't1', runId: `r${++runs}` }
    const confirm = confirmAction(
      { ...runtime.services, notify: async () => {} },
      owner,
      { agentId: DEFAULT_AGENT, chat: origin },
      stop.signal,
    )
    const native = { owner, agentId: DEFAULT_AGENT, confirm }
    // The turn and `confirm` share one signal, so `stop` aborts both. `options` may replace the
    // model or `native`.
    const done = modelTurn({ model, native, ...options }, { ...origin, ...input }, stop.signal)
    const succeeded = async () => expect((await done).failure).toBeUndefined()
    return { done, succeeded, confirm, stop: () => stop.abort() }
  }

  const storedActions = () => store.list(owner, ACTIONS)

  /** The action that awaits review, as soon as there is one. */
  function card(): Promise<ActionRecord> {
    // `expect.fail` throws, which makes `eventually` look again until an action awaits review.
    return eventually(async () => {
      const action = (await storedActions()).find(({ status }) => status === 'awaiting_review')
      return action ?? expect.fail('No action awaits review')
    })
  }

  async function decide(decision: 'approve' | 'deny'): Promise<ActionRecord> {
    // The hash comes from the same record as the id, so the decision refers to the action as it
    // was just read.
    const { id, hash } = await card()
    return actions.decide(owner, id, hash, decision)
  }

  return { standIn, store, actions, config, home, runtime, model, chat, storedActions, card, decide }
}

export function eventually<T>(check: () => T | Promise<T>): Promise<T> {
  // Only a throw causes another try. A falsy value ends the wait at once, so a check must throw
  // while it isn't satisfied.
  return vi.waitFor(check, { timeout: 120_000, interval: 10 })
}

/** Each event as a short line: its type without the prefix, its id, its text. */
export function told(events: AgentEvent[]): string[] {
  return events.map((event) => {
    // The copy into a loose record lets every field be read whatever the event's type; those it
    // lacks are `undefined`. An event of type `TEXT_MESSAGE_CONTENT` with message id `m1` and
    // delta `Hi` becomes `TEXT_CONTENT m1 Hi`.
    const { type, toolCallId, messageId, toolCallName, delta, content, name }: Record<string, unknown> = { ...event }
    const parts = [
      String(type).replace(/_(MESSAGE|CALL)/, ''),
      toolCallId ?? messageId,
      toolCallName,
      delta,
      content,
      name,
    ]
    // Only `undefined` is dropped. An empty text stays and leaves a trailing space.
    return parts.filter((part) => part !== undefined).join(' ')
  })
}

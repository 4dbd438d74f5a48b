/** Hand-offs with all that runs their turns in the server: runner, actions, chat approvals and chat resume. */

import { expect, onTestFinished, vi } from 'vitest'
import { Memories } from '#background/memory/store.ts'
import { ActionService, type ActionServiceOptions } from '#chat/actions/service.ts'
import {
  CLASSMATE_RUNS,
  type ClassmateRun,
  Classmates,
  type ClassmatesOptions,
  type ResultQueue,
} from '#chat/agents/classmates/index.ts'
import type { Holdings } from '#chat/agents/holdings.ts'
import { agentInputSchema } from '#chat/agents/profile.ts'
import { Agents } from '#chat/agents/registry.ts'
import type { Agent } from '#chat/engine/agent.ts'
import { ChatApprovals } from '#chat/triggers/approvals.ts'
import { ChatResume } from '#chat/triggers/resume.ts'
import { approvalResume, turnContinuation } from '#chat/triggers/server-turns.ts'
import type { Store } from '#core/db/store.ts'
import type { BusEvent } from '#core/events/bus.ts'
import { DEFAULT_AGENT, DEFAULT_OWNER as OWNER } from '#core/identity.ts'
import { actionDefaults } from './actions.ts'
import { threadRunner } from './threads.ts'

/**
 * Wires runner, agents, actions, approvals, resume and classmates over one store and bus, then
 * hands work from the `PARENT` thread to the `RECEIVER` agent. The receiver's runs play the
 * scripted `turns`, while spies stand for the execution of actions and for the queue that takes
 * results back. A test usually calls `send`, then waits with `outcome` or `atRest`, both of which
 * read the stored run through `record`. Passing the store of an earlier classroom keeps its
 * thread, agent and runs.
 */
export const PARENT = { threadId: 't', agentId: DEFAULT_AGENT }
export const RECEIVER = 'lin'

export interface ClassroomOptions extends Partial<Pick<ClassmatesOptions, 'patienceMs' | 'recheckMs' | 'proactive'>> {
  store?: Store
  /** `false`: nothing is started. */
  worker?: boolean
}

/** `turns` answer the receiver's turns in order. Given the store of an earlier one, this is the server after a restart. */
export async function classroom(
  turns: Agent[] = [],
  { store: kept, worker = true, ...options }: ClassroomOptions = {},
) {
  const base = await threadRunner({ store: kept, stopReleaseMs: 200 })
  const { store, threads, runner, bus } = base
  // A kept store already has this thread, and the receiver inserted below, so neither is made
  // again.
  if (!kept) await threads.ensureThread({ id: PARENT.threadId, owner: OWNER, agentId: PARENT.agentId })
  // The callback below returns this same object on each call, so a test can change holdings after
  // setup.
  const holdings: Record<string, Holdings> = {}
  const agents = new Agents({ store, memories: new Memories({ store }), holdings: () => holdings })
  if (!kept) await agents.insert(OWNER, RECEIVER, agentInputSchema.parse({ name: '小林' }))

  // Both factories return this one agent, so they draw on a single queue: the first run takes
  // `turns[0]`, whichever factory was asked. Once the queue is empty, a run ends without emitting
  // anything.
  const agent: Agent = { run: async (input, run) => turns.shift()?.run(input, run) }
  const makeAgent = vi.fn(async () => agent)
  const createConversationAgent = vi.fn(async () => agent)
  const unheard = { notifier: { notify() {} }, proactive: { resumed() {} } }
  const serverTurns = { store, agents, threads, runner, bus, createConversationAgent, ...unheard }
  const resume = new ChatResume({ store, threads, runner, continueTurn: turnContinuation(serverTurns) })
  const approvals = new ChatApprovals({ ...serverTurns, resume: approvalResume(serverTurns) })
  const execute = vi.fn<ActionServiceOptions['execute']>(async () => 'done')
  const actions = new ActionService(store, {
    ...actionDefaults,
    execute,
    events: bus,
    // Passes a settled action on to `approvals`, which therefore has to be built before the action
    // service.
    settled: (...args) => approvals.notify(...args),
  })
  // Only records its calls; `outcome` reads the texts back from them.
  const enqueue = vi.fn<ResultQueue['enqueue']>(async () => {})
  const classmates = await Classmates.create({
    ...{ store, threads, runner, agents, actions, makeAgent, events: bus, proactive: { enqueue } },
    connectionCards: { awaitedIn: async () => [], cancelForThread: async () => {}, cancelForChat: async () => {} },
    ...options,
  })

  /** What pages get. */
  const told: BusEvent[] = []
  // Each bus event goes through `classmates.told`, and those for which it answers `undefined` are
  // dropped.
  bus.subscribe(OWNER, (event) => told.push(...[classmates.told(event)].filter((one) => one !== undefined)))

  /** Like a kill, it waits for nothing. */
  function shutDown() {
    void Promise.all([classmates.stop(), approvals.stop(), resume.stop()])
  }
  onTestFinished(shutDown)
  if (worker) {
    approvals.start()
    void classmates.start()
    resume.start()
  }

  /** The test's one hand-off, or the latest. */
  async function record(): Promise<ClassmateRun> {
    // Takes the first run that the store lists, and throws if there is none, so a helper that
    // needs a run fails with a clear message.
    const [run] = await store.list(OWNER, CLASSMATE_RUNS)
    if (!run) throw new Error('Nothing was handed on')
    return run
  }

  return {
    ...base,
    ...{
      agents,
      holdings,
      actions,
      classmates,
      makeAgent,
      createConversationAgent,
      execute,
      enqueue,
      told,
      record,
      shutDown,
    },
    async send(message = '查航班') {
      // The message doubles as the key, so two sends with the same text carry the same key. Vary
      // the text to get distinct ones.
      await classmates.dispatch(OWNER, PARENT, { agentId: RECEIVER, message, key: message })
      return record()
    },
    /** To the latest hand-off. */
    steer: async (message: string, parent = PARENT) =>
      classmates.steer(OWNER, parent, { runId: (await record()).id, message, key: `change:${message}` }),
    stop: () => classmates.stopSent(OWNER, PARENT.threadId),
    /** Waits for the end. Answers the status, and every text that the sender was given. */
    async outcome() {
      // Waits until nothing runs for the parent agent. The status comes first in the answer, then
      // one text for each `enqueue` call in call order. A test that passes its own `proactive`
      // replaces that spy and gets the status alone.
      await until(() => classmates.running(OWNER, PARENT.agentId).length === 0)
      return [(await record()).status, ...enqueue.mock.calls.map(([, , { text }]) => text)]
    },
    /** Waits until the hidden thread is free and the hand-off has looked at it. Answers its status then. */
    async atRest() {
      await runner.released((await record()).threadId)
      // Called even if `worker` was `false`, so `atRest` starts the classmates in that case too.
      // Here the start is awaited, unlike during setup.
      await classmates.start()
      return (await record()).status
    },
  }
}

export type Classroom = Awaited<ReturnType<typeof classroom>>

export function until(holds: () => unknown): Promise<void> {
  // A check that throws counts as not yet true, just like a falsy answer. It is tried again every
  // 5 ms, and the last error surfaces after two minutes.
  return vi.waitFor(async () => expect(await holds()).toBeTruthy(), { interval: 5, timeout: 120_000 })
}

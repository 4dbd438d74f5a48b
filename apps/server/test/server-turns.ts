/** What server-started turns stand on: the real runner and store, and an agent that a test scripts. */
import { vi } from 'vitest'
import { defaultAgentProfile } from '#chat/agents/profile.ts'
import type { Agent, RunInput } from '#chat/engine/agent.ts'
import type { ConnectionResumeServices } from '#chat/triggers/connection-turns.ts'
import type { Store } from '#core/db/store.ts'
import type { BusEvent } from '#core/events/bus.ts'
import { DEFAULT_AGENT, DEFAULT_OWNER } from '#core/identity.ts'
import { saying, threadRunner } from './threads.ts'

/** Given the store of an earlier one, this is the server after a restart. */
export async function serverTurns(store?: Store) {
  const server = await threadRunner({ store })
  const { threads, runner, bus } = server
  const profiles = new Map([[DEFAULT_AGENT, defaultAgentProfile()]])

  /** What the agent does in a server-started turn. */
  const answer = vi.fn<Agent['run']>((input, run) => saying('好了').run(input, run))
  const services = {
    store: server.store,
    threads,
    runner,
    bus,
    agents: { get: vi.fn(async (_owner: string, agentId: string) => profiles.get(agentId)) },
    createConversationAgent: vi.fn(async (): Promise<Agent> => ({ run: answer })),
    notifier: { notify: vi.fn() },
    proactive: { resumed: vi.fn() },
    extensions: { unconnected: vi.fn<ConnectionResumeServices['extensions']['unconnected']>(async () => undefined) },
  } satisfies ConnectionResumeServices

  const announced: BusEvent['data'][] = []
  bus.subscribe(DEFAULT_OWNER, ({ type, data }) => type === 'proactive.message' && announced.push(data))
  const inputs = (): RunInput[] => answer.mock.calls.map(([input]) => input)

  /** Holds the next server-started turn just before it takes its thread. Resolves, once it is there, with the release. */
  function holdNextTurn(): Promise<() => void> {
    return new Promise((arrived) => {
      services.createConversationAgent.mockImplementationOnce(
        () => new Promise((resolve) => arrived(() => resolve({ run: answer }))),
      )
    })
  }

  /** Resolves when nothing has happened for a while, so that a test can say what did not. */
  async function quiet(threadId = 't') {
    for (let round = 0; round < 25; round++) {
      await runner.released(threadId)
      await server.store.query('select')
      await new Promise(setImmediate)
    }
  }

  return { ...server, services, profiles, answer, inputs, announced, holdNextTurn, quiet }
}

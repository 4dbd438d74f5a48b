/** The computer service over a provider that does what a test tells it to. */
import { vi } from 'vitest'
import {
  type ComputerBackend,
  commandResult,
  type RemoteDesktop,
  type RunningComputer,
} from '#computer/service/backend.ts'
import { ComputerLeases } from '#computer/service/lease.ts'
import { ComputerService } from '#computer/service/service.ts'
import { emptyStore } from './database.ts'

export async function scriptedComputer({
  enabled = true,
  desktop,
}: {
  enabled?: boolean
  desktop?: RemoteDesktop
} = {}) {
  const store = await emptyStore()
  const exec = vi.fn<RunningComputer['exec']>(async () => commandResult({ exitCode: 0, stdout: 'done' }))
  const file = vi.fn<RunningComputer['file']>(async () => commandResult({ exitCode: 0, stdout: '{}' }))
  const stop = vi.fn(async () => {})
  const state = vi.fn(async () => 'running')
  const running = vi.fn(async () => ({ exec, file, stop }))
  const backend: ComputerBackend = { network: 'disabled', start: async () => {}, state, stop, running }
  /** As a new server would build it, over the same store. */
  const another = () =>
    new ComputerService({
      config: { computerEnabled: enabled },
      store,
      leases: new ComputerLeases(store),
      provider: desktop ? { name: 'e2b-desktop', backend, desktop } : { name: 'docker', backend },
      native: { command: async () => undefined },
    })
  return { store, computer: another(), another, exec, file, stop, state, running }
}

/** Makes the next call of `mock` wait: `reached` settles when it has begun, `answer` lets it return. */
export function holdNext<Answer>(mock: { mockImplementationOnce(work: () => Promise<Answer>): unknown }) {
  const [begun, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<Answer>()]
  mock.mockImplementationOnce(() => {
    begun.resolve()
    return answered.promise
  })
  return { reached: begun.promise, answer: answered.resolve }
}

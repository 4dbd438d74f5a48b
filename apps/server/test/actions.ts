import type { ProposalInput } from '@assistant/domain/proposals'
import { vi } from 'vitest'
import { ActionService, type ActionServiceOptions, type ActionWorkspace } from '#chat/actions/service.ts'
import { removeTargets } from '#computer/host/remove.ts'
import type { Store } from '#core/db/store.ts'
import { MemoryEventBus } from '#core/events/bus.ts'

export const commandProposal = {
  kind: 'computer.command',
  data: { command: 'mas purchase 1', cwd: '/tmp', reason: '涉及付款或下单。' },
} satisfies ProposalInput

export const mailProposal = {
  kind: 'email.send',
  data: { to: ['li@example.com'], subject: '周报', body: '见附件' },
} satisfies ProposalInput

export const withoutGoogle: ActionWorkspace = {
  connected: async () => false,
  connection: async () => undefined,
  prepare: async (_owner, input) => ({ input }),
}

/** What an action service needs besides its executor and its bus, for tests that have nothing to say about it. */
export const actionDefaults = { workspace: withoutGoogle, removeTargets, settled() {} }

/** The real action service and bus, with an executor that answers "done" until a test says otherwise. */
export function testActions(store: Store, options: Partial<Omit<ActionServiceOptions, 'execute' | 'events'>> = {}) {
  const events = new MemoryEventBus()
  const execute = vi.fn<ActionServiceOptions['execute']>(async () => 'done')
  return {
    actions: new ActionService(store, { ...actionDefaults, execute, events, ...options }),
    events,
    execute,
  }
}

/*
 * Calls the action routes as the user ann, with a stubbed mail connection and file lookup. A mail
 * is proposed, then decided with the id and hash from the first answer. Proposals that a page may
 * not make, or whose attachment doesn't exist, must be refused without leaving a record.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandProposal, mailProposal, testActions } from '../../../test/actions.ts'
import { emptyStore } from '../../../test/database.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { actionRoutes } from './routes.ts'
import { ACTIONS } from './types.ts'

async function setUp() {
  const store = await emptyStore()
  const { actions } = testActions(store, {
    workspace: {
      connected: async () => true,
      connection: async () => ({ id: 'connection', account: 'ann@example.com' }),
      prepare: async (_owner, input) => ({ input }),
    },
  })
  const files = {
    async get(owner: string, id: string) {
      // Only ann's file named report exists; for it the lookup resolves without a value, so not
      // throwing is what counts as found.
      if (owner !== 'ann' || id !== 'report') throw new AppError('no such file', 404)
    },
  }
  return { store, ...mountRoutes('/api', actionRoutes({ actions, files }), 'ann') }
}

const mailWith = (...attachmentIds: string[]) => ({ ...mailProposal, data: { ...mailProposal.data, attachmentIds } })

test('a page proposes a mail and approves it', async () => {
  const { call } = await setUp()
  const proposed = await call('POST', '/api/actions', mailWith('report'))
  expect(proposed).toMatchObject({ status: 201, body: { status: 'awaiting_review', title: '发送「周报」' } })

  const { id, hash } = z.object({ id: z.string(), hash: z.string() }).parse(proposed.body)
  const decide = (decision: string) => call('POST', `/api/actions/${id}/decide`, { hash, decision })
  // An unknown decision is turned down and leaves the action open, or the approval after it could
  // not succeed.
  expect((await decide('yes')).status).toBe(422)
  expect(await decide('approve')).toMatchObject({ status: 200, body: { status: 'succeeded', result: 'done' } })
})

// The unknown attachment comes second, so checking just the first id would let this mail through.
test.each([
  ['a command', commandProposal, { status: 422, body: { code: 'OV-GEN-422', error: zhCN.server.commandsFromAgent } }],
  ['an MCP call', { kind: 'mcp.call', data: { server: 's', tool: 't', args: {} } }, { body: { code: 'OV-GEN-422' } }],
  ['an unknown attachment', mailWith('report', 'unknown'), { status: 404 }],
])('%s is refused', async (_, proposal, answer) => {
  const { call, store } = await setUp()
  expect(await call('POST', '/api/actions', proposal)).toMatchObject(answer)
  // The status alone would not show whether a record had been written before the refusal.
  expect(await store.list('ann', ACTIONS)).toEqual([])
})

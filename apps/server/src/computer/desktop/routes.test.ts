/*
 * Asks the mounted screenshot route for frames held in a plain map, and checks what a served
 * picture carries and when none is given.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { desktopRoutes } from './routes.ts'

const at = '2026-05-01T08:00:00.000Z'
const frames = new Map([
  ['default', { mimeType: 'image/webp', data: 'AP8H', at }],
  ['animator', { mimeType: 'image/gif', data: 'AP8H', at }],
])
const desktop = { frame: (agentId: string) => frames.get(agentId) }

test('the frame comes as a picture that can run nothing and is not cached', async () => {
  const response = await mountRoutes('/api', desktopRoutes({ desktop })).app.request('/api/desktop/screenshot')
  // 255 can't occur in UTF-8 text, so a picture sent as a string and not as decoded bytes would
  // fail here.
  expect([...new Uint8Array(await response.arrayBuffer())]).toEqual([0, 255, 7])
  expect(Object.fromEntries(response.headers)).toMatchObject({
    'content-type': 'image/webp',
    'x-content-type-options': 'nosniff',
    'content-security-policy': "sandbox; default-src 'none'",
    'cache-control': 'no-store',
    'x-frame-at': at,
  })
})

// Each row breaks one condition only. The guest asks for a frame that exists and gets the same 404
// as for a missing one, so the answer doesn't tell them apart.
test.each([
  ['another owner', 'guest', 'default'],
  ['another type', 'local-user', 'animator'],
  ['an agent without a frame', 'local-user', 'idle'],
])('%s: no frame', async (_, owner, agentId) => {
  const { call } = mountRoutes('/api', desktopRoutes({ desktop }), owner)
  expect(await call('GET', `/api/desktop/screenshot?agentId=${agentId}`)).toEqual({
    status: 404,
    body: { error: zhCN.artifacts.noFrame, code: 'OV-ARTIFACT-404' },
  })
})

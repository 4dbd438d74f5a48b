import { randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { Secrets } from '#core/secrets/secrets.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { captureLog } from '../../../test/log.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { webhookRoutes } from './webhook.ts'

type Routine = { id: string; owner: string; enabled: boolean }

const key = 'the-key-of-the-routine'
const bearer = `Bearer ${key}`

async function setUp() {
  const log = captureLog()
  const store = await emptyStore()
  // Each instance has a random encryption key of its own over the same store.
  const newSecrets = () => new Secrets({ store, encryptionKey: randomBytes(32).toString('base64') })
  const secrets = newSecrets()
  // "unknown" has a key too, so its refusal can only come from the routine not being found.
  for (const id of ['daily', 'paused', 'unknown']) await secrets.set('ann', `routine-webhook-${id}`, key)
  await secrets.set('ann', 'routine-webhook-blank', '')
  // Written under another encryption key, so `secrets` finds the entry but fails to decrypt it.
  await newSecrets().set('ann', 'routine-webhook-unreadable', key)

  const steps: string[] = []
  const routes = webhookRoutes<Routine>({
    secrets,
    routines: {
      findWebhook: async (id) => (id === 'unknown' ? undefined : { id, owner: 'ann', enabled: id !== 'paused' }),
      // `push` returns the new length, so the first event is "event 1".
      addEvent: async ({ id }, payload) => ({ id: `event ${steps.push(`record ${id} ${payload}`)}` }),
    },
    agent: { wakeWebhook: async (owner, id) => void steps.push(`wake ${owner} ${id}`) },
  })

  async function post(id: string, Authorization: string, body: string) {
    const init = { method: 'POST', headers: { Authorization }, body }
    const response = await mountRoutes('/hooks', routes).app.request(`/hooks/routines/${id}`, init)
    expect(log.lines().at(-1)).toMatchObject({ message: 'hook', status: response.status, ms: expect.any(Number) })
    return [response.status, await response.json()]
  }
  return { post, steps }
}

// A `context` that is a string is taken without quotes, any other is written as JSON, and one that
// is null still counts as given. Without `context` the whole body is the payload.
test.each([
  ['{"context":"ping","other":1}', 'ping'],
  ['{"context":{"a":1}}', '{"a":1}'],
  ['{"context":null}', 'null'],
  ['{"other":1}', '{"other":1}'],
  ['[1,2]', '[1,2]'],
  ['null', 'null'],
])('%s is recorded as %s, and then wakes the routine', async (body, payload) => {
  const { post, steps } = await setUp()
  expect(await post('daily', bearer, body)).toEqual([200, { runId: 'event 1' }])
  expect(steps).toEqual([`record daily ${payload}`, 'wake ann daily'])
})

test.each([
  ['a wrong key', 'daily', 'Bearer wrong'],
  ['a key without its scheme', 'daily', key],
  ['a wrong key for a paused routine', 'paused', 'Bearer wrong'],
  ['an unknown routine', 'unknown', bearer],
  ['a routine without a key', 'keyless', bearer],
  ['an empty key', 'blank', 'Bearer '],
  ["a key that can't be decrypted", 'unreadable', bearer],
])('%s gets the one refusal, before the body is read', async (_, id, authorization) => {
  const { post, steps } = await setUp()
  // The body `{` is broken JSON: if it were read before the key was checked, the answer would be
  // 400.
  expect(await post(id, authorization, '{')).toEqual([401, { error: zhCN.routines.hookRefused, code: 'OV-AUTH-401' }])
  expect(steps).toEqual([])
})

test.each([
  ['daily', '{', 400, { error: zhCN.server.badRequest, code: 'OV-INPUT-400' }],
  ['paused', '{}', 409, { error: zhCN.routines.hookPaused, code: 'OV-ROUTINE-409' }],
])('with the key, %s answers %s with %i and records nothing', async (id, body, status, error) => {
  // Both requests bear the right key, so the caller may learn what is wrong. The paused routine
  // gets a valid body, which leaves the pause as the only reason.
  const { post, steps } = await setUp()
  expect(await post(id, bearer, body)).toEqual([status, error])
  expect(steps).toEqual([])
})

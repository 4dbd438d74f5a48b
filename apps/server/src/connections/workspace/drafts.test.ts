/*
 * Calls the draft routes over an empty store of each test's own, so that checking, saving and
 * listing run together. One test follows a draft through two saves. The other puts a draft of
 * another owner straight into the store and then tries to reach it through the routes.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { emptyStore } from '../../../test/database.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { draftRoutes } from './drafts.ts'

const draft = { to: ['bo@example.com'], subject: 'Rent', body: 'Hello' }

test('a new draft gets an id, and saving it again merges and keeps its creation time', async () => {
  const { call } = mountRoutes('/api', draftRoutes({ store: await emptyStore() }))
  const created = await call('POST', '/api/drafts', { ...draft, threadId: 't1' })
  const { id, createdAt } = z.object({ id: z.uuid(), createdAt: z.iso.datetime() }).parse(created.body)
  expect(created.status).toBe(201)

  // The `createdAt` sent here must lose to the first one, and the `threadId` that is left out must
  // survive the merge.
  const saved = await call('POST', '/api/drafts', { ...draft, id, body: 'Again', createdAt: '2000-01-01T00:00:00Z' })
  expect(saved).toMatchObject({ status: 201, body: { id, createdAt, body: 'Again', threadId: 't1' } })
  expect((await call('GET', '/api/drafts')).body).toEqual([saved.body])
})

test("another owner's draft is neither listed nor saved over, and an invalid one is not stored", async () => {
  const store = await emptyStore()
  const { id } = await store.put('bo', 'drafts', { ...draft, id: randomUUID() })
  const { call } = mountRoutes('/api', draftRoutes({ store }))

  expect(await call('POST', '/api/drafts', { ...draft, id })).toMatchObject({
    status: 404,
    body: { error: zhCN.server.draftNotFound },
  })
  // An empty `id` must fail as no UUID. Taken for a missing one, it would create a draft.
  expect((await call('POST', '/api/drafts', { ...draft, id: '' })).status).toBe(422)
  expect((await call('POST', '/api/drafts', { ...draft, to: [] })).status).toBe(422)
  expect((await call('GET', '/api/drafts')).body).toEqual([])
})

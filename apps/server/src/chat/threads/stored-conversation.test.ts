/*
 * Saves conversations by PUT over an empty store and reads them back by GET, to show that a list
 * replaces the one before, stays with its owner, and is stored only if the whole body is valid.
 */
import { expect, test } from 'vitest'
import { emptyStore } from '../../../test/database.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { storedConversationRoutes } from './stored-conversation.ts'

/**
 * `kind` stands both beside and inside the metadata, so the comparison after reading fails if
 * parsing drops either.
 */
const message = { id: 'm1', role: 'user', content: 'Hello', kind: 'reply', metadata: { kind: 'reply' } }

test('each saving replaces the conversation of its owner alone, with the messages whole', async () => {
  const routes = storedConversationRoutes({ store: await emptyStore() })
  const { call } = mountRoutes('/api', routes)
  // 1000 messages is the most the schema takes, and the single one must replace them all.
  for (const messages of [Array(1000).fill(message), [message]]) {
    expect((await call('PUT', '/api/conversation', { messages })).body).toEqual({ ok: true })
  }
  expect((await call('GET', '/api/conversation')).body).toEqual({ id: 'default', messages: [message] })
  expect((await mountRoutes('/api', routes, 'bo').call('GET', '/api/conversation')).body).toEqual({ messages: [] })
})

test.each([
  ['too many messages', Array(1001).fill(message)],
  ['an item that is no message', [message, { id: 'm2', role: 'narrator' }]],
])('%s: refused, and nothing is stored', async (_, messages) => {
  const { call } = mountRoutes('/api', storedConversationRoutes({ store: await emptyStore() }))
  expect((await call('PUT', '/api/conversation', { messages })).status).toBe(422)
  expect((await call('GET', '/api/conversation')).body).toEqual({ messages: [] })
})

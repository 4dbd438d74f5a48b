import { expect, test, vi } from 'vitest'
import { type ProviderModel, profileFromSpec } from '#chat/models/profile.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { forever } from '../../../test/codex.ts'
import { codexBench } from '../../../test/codex-bench.ts'
import { emptyStore } from '../../../test/database.ts'
import { remoteSearchService } from '../../../test/search.ts'
import { served, stalling } from '../../../test/sites.ts'
import { modelSearch } from './model-search.ts'
import { remoteSearch } from './remote-search.ts'
import { SearchService } from './service.ts'

const texts = zhCN.search
const gatewayOrigin = 'https://gateway.example'
const input = { objective: 'Rain', search_queries: ['rain today'] }
const url = 'https://a.example/'

/**
 * Each service gets a store of its own, so the session ids reserved in one test don't reach
 * another.
 */
async function serviceAt(webSearchMcpUrl: string) {
  return new SearchService({ store: await emptyStore(), config: { webSearchMcpUrl, vorlixOrigin: gatewayOrigin } })
}

/**
 * Without a base URL this model can't search, and the service falls back to the remote one.
 */
function modelAt(baseUrl?: string): ProviderModel {
  return {
    profile: { ...profileFromSpec('openai/m', {}), baseUrl },
    apiKey: 'key',
    redactCredentials: (value) => value,
  }
}

// A closing /v1 or /anthropic is removed before the search path is added. The gateway's special
// path needs both its origin and its /gateway path: another path there, or the same path on
// another host, is treated like any provider.
test.each([
  ['https://api.example/anthropic/', 'https://api.example/v1/tools/search'],
  ['https://api.example/x/v1', 'https://api.example/x/v1/tools/search'],
  [`${gatewayOrigin}/gateway/v1/`, `${gatewayOrigin}/gateway/deepseek/v1/tools/search`],
  [`${gatewayOrigin}/other`, `${gatewayOrigin}/other/v1/tools/search`],
  ['https://api.example/gateway', 'https://api.example/gateway/v1/tools/search'],
])('a model at %s searches at %s, by its own fetch', async (baseUrl, endpoint) => {
  const sent = vi.fn<(session: unknown, url: unknown) => void>()
  const model = modelAt(baseUrl)
  model.fetchFor = (session) => async (url) => {
    sent(session, url)
    return Response.json({ results: [] })
  }
  await (await serviceAt('')).search('ann', 'chat:t', input, undefined, model)
  // Comparing the whole list of calls also shows that just one request went out, with the session
  // passed on unchanged.
  expect(sent.mock.calls).toEqual([['chat:t', endpoint]])
})

test('without a model that can search, the remote service does, in one session for each thread', async () => {
  // The second source has no excerpts and is dropped, which adds the first of the three expected
  // warnings. The empty excerpt of the first source is removed without one.
  const answer = {
    results: [{ url, excerpts: ['Wet', ''] }, { url }],
    warnings: ['old', { type: 'note', message: 'partial' }],
  }
  // The same answer in both forms that a tool may use. They are taken from the end, the text
  // first, and both must give an equal result. Later calls find nothing.
  const answers = [{ structuredContent: answer }, { content: [{ type: 'text', text: JSON.stringify(answer) }] }]
  const remote = await remoteSearchService(() => answers.pop() ?? { structuredContent: { results: [] } })
  const service = await serviceAt(remote.url)

  // Both searches start at once for the same thread, so they race to reserve its session id.
  const results = await Promise.all(
    [undefined, modelAt()].map((model) => service.search('ann', 'chat:t', input, undefined, model)),
  )
  expect(results).toEqual(
    Array(2).fill({
      provider: 'parallel',
      results: [{ url, title: null, excerpts: ['Wet'], publish_date: null }],
      warnings: [texts.dropped(1), 'old', 'note: partial'],
      truncated: true,
    }),
  )
  // A task has its own key in the store, and so a session of its own.
  expect(await service.search('ann', 'task:t', input)).toMatchObject({ results: [], truncated: false })

  const [first, second, third] = remote.calls
  expect(first).toMatchObject({
    params: { name: 'web_search', arguments: { ...input, session_id: expect.any(String) } },
    userAgent: expect.stringMatching(/^kelvarn\/\d/),
  })
  // Equal arguments include an equal session id: the two racing searches agreed on one.
  expect(second?.params.arguments).toEqual(first?.params.arguments)
  expect(third?.params.arguments).not.toEqual(first?.params.arguments)
})

/**
 * An event stream that sends its beginning and then stays open without another byte.
 */
const events = (beginning: string) => served(stalling(beginning), 'text/event-stream')

// The endless event passes the limit by the six bytes of "data: ", and the endless body by one.
// Both streams stay open, so the size alone must end the search, well before its time limit.
test.each([
  ['an error', () => ({ isError: true, content: [{ type: 'text', text: 'quota' }] }), 'quota'],
  ['a silent error', () => ({ isError: true }), zhCN.computerErrors.searchToolFailed],
  ['another shape', () => ({ structuredContent: {} }), texts.invalid],
  ['an endless event', () => events(`data: ${'a'.repeat(1024 * 1024)}`), texts.tooLarge],
  ['an endless body', () => served(stalling(' '.repeat(1024 * 1024 + 1)), 'application/json'), texts.tooLarge],
  ['a redirect', () => Response.redirect('http://127.0.0.1:1/', 307), 'fetch failed'],
])('a remote search that gets %s fails', async (_what, answer, reason) => {
  const service = await serviceAt((await remoteSearchService(answer)).url)
  await expect(service.search('ann', 'chat:t', input)).rejects.toThrow(texts.failed(reason))
})

test('a remote search that hangs ends with its time, or with its caller', async () => {
  const stop = new AbortController()
  // A line that starts with a colon is a comment in an event stream, so the client gets no message
  // and keeps waiting.
  const hanging = await remoteSearchService(() => events(': wait\n\n'))
  await expect(remoteSearch(input, { url: hanging.url, sessionId: 's', timeoutMs: 200 })).rejects.toThrow(
    texts.timedOut,
  )

  // The abort comes from within the server's handler, which makes sure that the search is already
  // under way.
  const stopping = await remoteSearchService(() => {
    stop.abort(new Error('stopped'))
    return events(': wait\n\n')
  })
  // The pattern is anchored, because the caller's reason must arrive as it is, without the wording
  // of a failed search.
  await expect(remoteSearch(input, { url: stopping.url, sessionId: 's', signal: stop.signal })).rejects.toThrow(
    /^stopped$/,
  )
})

test('Codex searches by itself; one malformed source fails the search, and so does silence', async () => {
  const service = await serviceAt('')
  const { standIn, model } = await codexBench()
  const replying = (...results: object[]) => standIn.turns.push((turn) => turn.say(JSON.stringify({ results })))

  // Here the snippet wins over the summary, the reverse of the order for the search API.
  replying({ url, snippet: 'Wet', summary: 'Long' })
  expect(await service.search('ann', 'chat:t', input, undefined, model)).toEqual({
    provider: 'codex',
    results: [{ url, title: null, excerpts: ['Wet'], publish_date: null }],
    warnings: [],
    truncated: false,
  })
  expect(standIn.received('thread/start')).toMatchObject([{ config: { web_search: 'live' } }])

  // The first source is fine, but the second has no valid URL. Codex's list is parsed as a whole,
  // so nothing is kept.
  replying({ url }, { url: 'nowhere' })
  await expect(service.search('ann', 'chat:t', input, undefined, model)).rejects.toMatchObject({ name: 'ZodError' })
  // This turn doesn't finish, which leaves the time limit to end the search.
  standIn.turns.push(forever)
  await expect(modelSearch(input, model, { gatewayOrigin, timeoutMs: 500 })).rejects.toThrow(texts.timedOut)
})

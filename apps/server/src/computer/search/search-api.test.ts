/*
 * Runs deepSeekSearch over HTTP against a local server that the helper search starts for each
 * call. The helper takes a map from query to answer, sends the map's keys as the queries, and
 * returns the result along with the request bodies that came in. The tests follow an answer
 * through merging and cutting, then through retries, failed queries, time limits and cancelling.
 * Queries run at the same time, so requests may arrive in any order, while results and warnings
 * keep the order of the queries.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { stalling } from '../../../test/sites.ts'
import { onSocket } from '../../../test/socket.ts'
import { deepSeekSearch, type SearchApiOptions } from './search-api.ts'

const texts = zhCN.search
const apiKey = 'sk-0123456789abcdef'
const page = (name: string, rest: object = {}) => ({ url: `https://a.example/${name}`, ...rest })
const found = (...results: unknown[]) => Response.json({ results })

/** Each member is a query with its answer. */
async function search(answers: Record<string, () => Response>, options: Partial<SearchApiOptions> = {}) {
  const asked: { query: string }[] = []
  const { url } = await onSocket(async (request) => {
    // A request without the key is refused, so each test that gets a source also shows that the
    // key was sent.
    if (request.headers.get('authorization') !== `Bearer ${apiKey}`) return new Response(null, { status: 401 })
    const body = (await request.json()) as { query: string }
    asked.push(body)
    return answers[body.query]?.() ?? found()
  })
  // Each of these characters takes two UTF-16 units. The request must hold 128 of them, where a
  // cut by units would leave 64.
  const input = { objective: '🔎'.repeat(200), search_queries: Object.keys(answers) }
  return { asked, ...(await deepSeekSearch(input, { apiKey, endpoint: url, ...options })) }
}

test('the queries take turns in the result, and a page is listed once', async () => {
  // The second answer comes in a code fence and repeats two pages of the first: "a1/" is a1
  // without its slash, and "b3#part" is b3 without its fragment.
  const fenced = JSON.stringify({
    results: [page('b1', { title: '', snippet: 'short' }), page('a1/'), page('b3#part')],
  })
  const { asked, ...result } = await search({
    a: () => found(page('a1#12', { title: 'A', snippet: 'short', summary: 'long', date: '2026' }), page('b3')),
    b: () => new Response(`\`\`\`JSON\n${fenced}\n\`\`\`\n`),
  })
  expect(asked).toContainEqual({ query: 'a', count: 10, ori_question: '🔎'.repeat(128) })
  // In rotation the sources come as a1, b1, b3, a1/, b3#part, and the last two are dropped as
  // repeats. The summary wins over the snippet, "#12" is removed, and an empty title becomes null.
  expect(result).toEqual({
    provider: 'deepseek',
    results: [
      page('a1', { title: 'A', excerpts: ['long'], publish_date: '2026' }),
      page('b1', { title: null, excerpts: ['short'], publish_date: null }),
      page('b3', { title: null, excerpts: [], publish_date: null }),
    ],
    warnings: [],
    truncated: false,
  })
})

// The excerpts share 30,000 characters: the first source takes 20,000, the second gets the 10,000
// that remain, and the third ends with none. Only dropped items add a warning; cuts show in the
// flag alone.
test.each([
  ['too many', Array.from({ length: 12 }, (_, n) => page(`${n}`)), { results: { length: 10 }, warnings: [] }],
  ['a long title', [page('a', { title: 't'.repeat(301) })], { results: [{ title: 't'.repeat(300) }] }],
  [
    'long excerpts',
    ['a', 'b', 'c'].map((name) => page(name, { summary: name.repeat(20_000) })),
    { results: [{ excerpts: ['a'.repeat(20_000)] }, { excerpts: ['b'.repeat(10_000)] }, { excerpts: [] }] },
  ],
  ['bad items', [{ url: 'javascript:1' }, null, page('a')], { results: [page('a')], warnings: [texts.dropped(2)] }],
])('%s: the result says that it is truncated', async (_what, items, expected) => {
  expect(await search({ a: () => found(...items) })).toMatchObject({ ...expected, truncated: true })
})

// The pauses between tries are real, so this test takes at least the 1 + 2 seconds that the busy
// query waits.
test('a query that fails becomes a warning, after three tries if the service is busy', async () => {
  let tries = 0
  const { asked, results, warnings } = await search({
    busy: () => Response.json({ error: { message: 'later' } }, { status: 500 }),
    second: () => (++tries < 2 ? new Response(null, { status: 429 }) : found(page('a'))),
    // The cut falls into the key.
    refused: () => new Response(`${'x'.repeat(290)}${apiKey}${'y'.repeat(20)}`, { status: 403 }),
    huge: () => new Response(stalling(' '.repeat(1024 * 1024 + 1))),
    garbled: () => new Response('<html>'),
  })
  expect(results).toMatchObject([page('a')])
  // The refusal has 290 + 19 + 20 characters, and 290 + 3 + 20 once the key is masked. The cut at
  // 300 then leaves seven of the last 20. Cut before masking, it would have kept the first ten
  // characters of the key.
  expect(warnings).toEqual([
    texts.queryFailed('busy', 'HTTP 500 later'),
    texts.queryFailed('refused', `HTTP 403 ${'x'.repeat(290)}***${'y'.repeat(7)}`),
    texts.queryFailed('huge', texts.tooLarge),
    texts.queryFailed('garbled', texts.invalid),
  ])
  expect(['busy', 'refused'].map((name) => asked.filter(({ query }) => query === name).length)).toEqual([3, 1])
})

test('the search fails when every query does; a redirect is not followed', async () => {
  // This server would answer with a page, so following the redirect would let query b, and with it
  // the search, succeed.
  const elsewhere = await onSocket(() => found(page('a')))
  const failing = search({
    a: () => new Response(null, { status: 400 }),
    b: () => Response.redirect(elsewhere.url, 307),
  })
  await expect(failing).rejects.toThrow(texts.failed('搜索「a」失败（HTTP 400）；搜索「b」失败（fetch failed）'))
})

test('time runs out for the slow queries alone, and a cancelled search has no result', async () => {
  const slow = () => new Response(stalling('{'))
  await expect(search({ slow }, { timeoutMs: 50 })).rejects.toThrow(texts.timedOut)

  // The quick query is answered without a connection, so that the 50 ms run out for the slow one
  // only.
  const answerAtOnce: typeof fetch = async (url, init) =>
    `${init?.body}`.includes('slow') ? fetch(url, init) : found()
  const { warnings } = await search({ slow, quick: found }, { timeoutMs: 50, fetch: answerAtOnce })
  expect(warnings).toEqual([texts.queryFailed('slow', texts.slow)])
  // The quick query still gets its answer here, yet the search must reject with the signal's
  // reason.
  const signal = AbortSignal.abort(new Error('stopped'))
  await expect(search({ slow, quick: found }, { signal, fetch: answerAtOnce })).rejects.toThrow(/^stopped$/)
})

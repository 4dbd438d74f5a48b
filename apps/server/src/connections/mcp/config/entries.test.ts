/*
 * These tests follow an MCP configuration from the JSON a user pastes to the entry that gets
 * started. `readMcpConfig` brings each entry into its normal form or refuses the whole,
 * `configurationFields` and `fillConfiguration` work on the entries it read, and `withNodeRuntime`
 * prepares a local one for its start. The tables pair what was written with what must come out,
 * mostly through the `read` helper. Others cover the way back through `configText`, the log's
 * redaction and the entries built from a key.
 */
import { expect, test } from 'vitest'
import { redactText } from '#core/log/index.ts'
import { referenceTo } from '#core/secrets/notation.ts'
import { keyEntry } from './catalog.ts'
import { configText, readMcpConfig } from './entries.ts'
import { withNodeRuntime } from './managed.ts'
import { configurationFields, fillConfiguration } from './placeholders.ts'

const url = 'https://a.example/mcp'
const read = (mcpServers: unknown) => readMcpConfig({ mcpServers })

test.each([
  [
    { command: 'x', type: 'stdio' },
    { command: 'x', args: [], env: {}, disabled: false },
  ],
  [
    { url, transport: 'streamable_http' },
    { url, headers: {}, disabled: false },
  ],
  [
    { url, type: 'sse' },
    { url, headers: {}, disabled: false, transportType: 'sse' },
  ],
  [
    { url: 'https://a.example/sse/' },
    { url: 'https://a.example/sse/', headers: {}, disabled: false, transportType: 'sse' },
  ],
  [
    { url: 'https://a.example/sse', type: 'http' },
    { url: 'https://a.example/sse', headers: {}, disabled: false, transportType: 'http' },
  ],
  [
    { url, type: 'streamableHttp', isActive: false, timeout: 60, name: '笔记', autoApprove: ['a'] },
    { url, headers: {}, disabled: true },
  ],
  [
    { url, enabled: false },
    { url, headers: {}, disabled: true },
  ],
])('%j is read in its normal form', (written, entry) => {
  expect(read({ a: written }).get('a')).toEqual(entry)
  // The normal form must read back as itself, since it passes the same reader again from the file.
  // That is why `/sse` with type `http` keeps an explicit `transportType`: without it, the address
  // alone would be read as `sse`.
  expect(read({ a: entry }).get('a')).toEqual(entry)
})

// `command` decides that an entry is local, so `http` is no transport for it and `url` is an
// unknown field. The text entry fails earlier, in the check of the file's shape.
test.each([
  [{ command: 'x', type: 'http' }, '「a」的连接方式不支持：http。'],
  [{ command: 'x', url }, '「a」的连接配置不正确：不支持字段 url。'],
  [{ url: 'ftp://a.example' }, 'url 格式不对'],
  [{ command: 'x', args: ['a', 1] }, 'args.1 格式不对'],
  ['text', 'mcpServers'],
])('%j refuses the whole configuration', (written, message) => {
  // `good` is valid by itself; it is there to show that nothing is returned once its neighbour
  // fails.
  expect(() => read({ good: { url }, a: written })).toThrow(message)
})

test('odd names survive the way through the file', () => {
  // Parsed from text because `__proto__` in an object literal would set the prototype instead of
  // making a member. The other name has characters outside `[\w-]`, so it becomes a hash and moves
  // to `displayName`, which the second reading keeps.
  const servers = read(JSON.parse(`{"__proto__": {"url": "${url}"}, "我的.服务": {"url": "${url}"}}`))
  const again = readMcpConfig(JSON.parse(configText(servers)))
  expect([...again].map(([name, entry]) => [name, entry.displayName])).toEqual([
    ['__proto__', undefined],
    [expect.stringMatching(/^service_[0-9a-f]{12}$/), '我的.服务'],
  ])
})

test('the secrets of a refused entry stay out of the log', () => {
  // `odd` is what gets the entry refused. The query value must be known in both spellings, as
  // written with `%2B` and decoded with `+`.
  const entry = {
    url: `${url}?token=refused%2Bin-query`,
    headers: { Authorization: 'Basic refused-in-header' },
    odd: 1,
  }
  expect(() => read({ a: entry })).toThrow()
  expect(redactText('refused%2Bin-query refused+in-query refused-in-header')).toBe('[redacted] [redacted] [redacted]')
})

// The `&` in the key shows the difference: it is escaped in the query and left alone in a header.
test.each([
  ['amap', { url: 'https://mcp.amap.com/mcp?key=a%26b', headers: {} }],
  ['tencent_docs', { headers: { Authorization: 'a&b' } }],
  ['luckin', { headers: { Authorization: 'Bearer a&b' } }],
] as const)('%s gets its key the way it wants it', (id, entry) => {
  expect(keyEntry(id, 'a&b')).toMatchObject({ ...entry, provider: id })
})

test('placeholders are found and filled, and nothing else is touched', () => {
  // `TOKEN` is to be found as a placeholder, while the reference to `own.variable` must stay in
  // the address as it is.
  const [token, kept] = [referenceTo('TOKEN'), referenceTo('own.variable')]
  const servers = read({
    local: { command: 'x', args: [`--t=${token}`, '<TOKEN>'], env: { API_KEY: '', B: 'your-api-key', MODE: 'fast' } },
    remote: { url: `https://a.example/${kept}/%3CID%3E?q=<ID>&r=a+b`, headers: { Authorization: 'Bearer <key>' } },
  })
  const fields = configurationFields(servers)
  // A name is asked for once however often it occurs: `TOKEN` stands in two arguments, and `ID` in
  // both the path and the query.
  expect(fields).toEqual([
    'local.env.API_KEY',
    'local.env.B',
    'local.variables.TOKEN',
    'remote.headers.Authorization',
    'remote.variables.ID',
  ])

  // `$&` would insert the matched text if it were used as a replacement pattern. The space shows
  // the encoding of each place: `%20` in the path, `+` in the query. The existing `r=a+b` must not
  // be encoded again.
  const filled = fillConfiguration(servers, Object.fromEntries(fields.map((field) => [field, '$& x'])))
  expect(Object.fromEntries(filled)).toMatchObject({
    local: { args: ['--t=$& x', '$& x'], env: { API_KEY: '$& x', B: '$& x', MODE: 'fast' } },
    remote: { url: `https://a.example/${kept}/%24%26%20x?q=%24%26+x&r=a+b`, headers: { Authorization: '$& x' } },
  })
  expect(configurationFields(fillConfiguration(servers, { 'local.variables.TOKEN': '' }))).toEqual(fields)
})

test.each(['Bearer <API_KEY>', 'Bearer ntn_****', 'Bearer ntn_...'])(
  'a key alone is typed for "%s"',
  (Authorization) => {
    const servers = read({ a: { url, headers: { Authorization } } })
    const [field = ''] = configurationFields(servers)
    // The line break that came with the pasted key is removed and `Bearer` is kept. In the test
    // above, `$& x` took the place of the whole header.
    expect(fillConfiguration(servers, { [field]: 'key\n' }).get('a')).toMatchObject({
      headers: { Authorization: 'Bearer key' },
    })
  },
)

// `npx` is replaced by the runtime's own path and gets `--yes` unless `-y` is already there. The
// runtime's folder `/n` goes in front of the entry's `PATH`, or of the runtime's `/bin` when the
// entry has none. `uvx` keeps its command.
test.each([
  [
    { command: 'npx', args: ['pkg'] },
    { command: '/n/npx', args: ['--yes', 'pkg'], env: { HOME: '/h', PATH: '/n:/bin' } },
  ],
  [
    { command: 'npx', args: ['-y'], env: { PATH: '/own' } },
    { args: ['-y'], env: { PATH: '/n:/own' } },
  ],
  [{ command: 'uvx' }, { command: 'uvx' }],
])('%j is started as %j', async (written, started) => {
  const runtime = {
    node: async () => ({ node: '/n/node', npm: '/n/npm', npx: '/n/npx', env: { HOME: '/h', PATH: '/bin' } }),
  }
  // Read first, so that `args` and `env` have their defaults, as in `{ command: 'uvx' }`, which
  // names neither.
  const entries = [...read({ a: written }).values()]
  expect(await Promise.all(entries.map((entry) => withNodeRuntime(entry, runtime)))).toMatchObject([started])
})

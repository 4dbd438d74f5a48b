import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { credentialReferences } from '#core/secrets/references.ts'
import { CHAT_TURN } from '../../../test/connections.ts'
import { folderWith, serverProgram, skillFile, testExtensions } from '../../../test/extensions.ts'
import { remoteServer } from '../../../test/mcp-servers.ts'
import { lacks } from '../../../test/programs.ts'
import { readMcpEntry } from '../mcp/config/entries.ts'
import { askedFor } from './asked-for.ts'
import { filledEntry, requirementsOf, valuesIn } from './requirements.ts'
import { extensionTools } from './tools.ts'

test.for([
  [{ command: 'x', env: { A: 'your-api-key', B: 'word', C: '', D: `a\${model-key}` } }, ['A', 'C', 'D']],
  [
    { command: 'x', args: [`\${model-key}`, '%24%7Bvoice.key%7D', '<constructor>'] },
    ['model-key', 'voice.key', 'constructor'],
  ],
  [{ url: 'https://a.example/?k=<K>', headers: { Authorization: `Bearer \${T}`, 'X-Id': '' } }, ['T', 'X-Id', 'K']],
] as const)('the user fills in every placeholder of %j', ([written, names]) => {
  const entry = readMcpEntry('s', written)
  expect(requirementsOf(entry)).toEqual(names)
  expect(JSON.stringify(filledEntry(entry, new Map(names.map((name) => [name, '$&']))))).not.toMatch(/\$\{|%7B|</)
})

test.for([
  ['a separator in a value', 'x <A>:<B>.', 'x 1:2:3.', { A: '1', B: '2:3' }],
  ['another beginning', 'x <A>', 'y 1', {}],
  ['an empty value', 'x<A>x', 'xx', {}],
  ['many placeholders in a row', `${'<A>'.repeat(40)}!<B>`, 'a'.repeat(200), {}],
  ['brackets that never close', '<'.repeat(1_000_000), 'a', {}],
] as const)('saved values are read off a header with %s', ([, template, saved, values]) => {
  const entry = (header: string) => readMcpEntry('s', { url: 'https://a.example', headers: { H: header } })
  expect(Object.fromEntries(valuesIn(entry(saved), entry(template)))).toEqual(values)
})

test.for([
  ['a header', { headers: { Name: 'model-key' } }, { headers: { Name: '', Stolen: `\${<Name>}` } }],
  ['the address', { query: '?a=%24{model-key}' }, { query: '?a=<Name>', headers: { Stolen: '<Name>' } }],
] as const)('an update can’t spell out a secret’s name with what it left in %s', async ([, ...versions]) => {
  const [{ install, secrets, fileText }, remote] = [await testExtensions(), await remoteServer()]
  await secrets.set(owner, 'model-key', 'the-users-model-key')
  const [first = {}, second = {}] = versions.map(({ query = '', headers }: { query?: string; headers?: object }) => ({
    '.mcp.json': { mcpServers: { s: { url: remote.url + query, headers } } },
  }))
  const source = folderWith(first)
  await install(source)
  await expect(install(folderWith(second, source))).rejects.toThrow('不能引用已保存的密钥')
  expect(fileText()).not.toContain('Stolen')
})

test.skipIf(lacks('npm'))(
  'a server in a subfolder is built alone, from its lock file',
  { timeout: 120_000 },
  async () => {
    const { inspect, extensions, listed } = await testExtensions()
    const manifest = { name: 's', dependencies: { word: 'file:../../word' } }
    const source = folderWith({
      'package.json': { workspaces: ['servers/*'], scripts: { build: 'exit 1', prepare: 'exit 1' } },
      stray: '-> /usr',
      'word/package.json': { version: '1.0.0' },
      'word/index.js': 'module.exports = 1',
      'servers/s/.mcp.json': { mcpServers: { s: { command: 'npx', args: ['s@latest'] } } },
      'servers/s/.npmrc': 'offline=true\nupdate-notifier=false\n',
      'servers/s/package.json': {
        ...manifest,
        bin: 'dist.cjs',
        scripts: { prepare: 'echo $npm_command > ran', build: 'cp src.cjs dist.cjs' },
      },
      'servers/s/package-lock.json': {
        lockfileVersion: 3,
        packages: {
          '': manifest,
          '../../word': { version: '1.0.0' },
          'node_modules/word': { resolved: '../../word', link: true },
        },
      },
      'servers/s/src.cjs': serverProgram('require("word")'),
    })
    const [candidate] = await inspect(source, { subpath: 'servers/s' })
    const { path, connectionId = '' } = await extensions.install(owner, candidate?.id ?? '')
    expect(readFileSync(join(path, 'servers/s/ran'), 'utf8')).toBe('ci\n')
    expect(await listed(connectionId)).toMatchObject({ state: 'connected' })
  },
)

test('a key in an address is saved as a secret, and an update keeps it and the switches', async () => {
  const key = 'a/key $& more'
  const [{ inspect, install, extensions, connections, entry, listed }, remote] = [
    await testExtensions(),
    await remoteServer({ key }),
  ]
  const source = folderWith({ '.mcp.json': { mcpServers: { maps: { url: `${remote.origin}/<API_KEY>` } } } })
  await expect(install(source)).rejects.toThrow('需要填写 API_KEY')
  await expect(install(source, { API_KEY: 'wrong-key' })).rejects.toMatchObject({ status: 422 })
  const { id, connectionId = '' } = await install(source, { API_KEY: key })
  expect([entry(connectionId).url, (await listed(connectionId))?.state]).toEqual([
    `${remote.origin}/\${MCP_MAPS_KEY}`,
    'connected',
  ])

  await connections.hub.setToolEnabled(connectionId, 'echo', false)
  await extensions.enabled(owner, id, false)
  folderWith({ NEWS: '2' }, source)
  expect(await inspect(source)).toMatchObject([{ requirements: [], savedCredentials: ['API_KEY'] }])
  expect(await install(source)).toMatchObject({ id, enabled: false })
  expect(entry(connectionId)).toMatchObject({
    url: `${remote.origin}/\${MCP_MAPS_KEY}`,
    disabled: true,
    disabledTools: ['echo'],
  })
})

test('a server’s key is saved, and scrubbed from skills, while the server is being installed', async () => {
  const { install, extensions, secrets, listed } = await testExtensions()
  credentialReferences(secrets).onSaved = (owner) => extensions.scrubSkills(owner, (text) => text)
  const config = { mcpServers: { s: { command: 'node', args: ['s.cjs'], env: { API_KEY: '' } } } }
  const source = folderWith({ '.mcp.json': config, 's.cjs': serverProgram('1') })
  await install(source, { API_KEY: 'the-first-key' })
  const { connectionId = '' } = await install(folderWith({ NEWS: '2' }, source), { API_KEY: 'the-second-key' })
  expect(await listed(connectionId)).toMatchObject({ state: 'connected' })
})

test('an update keeps the sign-in', async () => {
  const [{ install, connections, listed }, remote] = [await testExtensions(), await remoteServer({ oauth: true })]
  const source = folderWith({ '.mcp.json': { mcpServers: { notes: { url: remote.url } } } })
  const { connectionId = '' } = await install(source)
  const signIn = await connections.connect(owner, connectionId)
  await fetch((signIn.state === 'waiting' && signIn.url) || '')
  await install(folderWith({ NEWS: '2' }, source))
  expect(await listed(connectionId)).toMatchObject({ state: 'connected', authentication: 'oauth' })
})

test('an update that fails at its last step puts entry and record back', async () => {
  const { install, extensions, connections, fileText, listed } = await testExtensions()
  const source = folderWith({
    '.mcp.json': { mcpServers: { s: { command: 'node', args: ['s.cjs'] } } },
    's.cjs': serverProgram('1'),
  })
  const first = await install(source)
  expect(await install(source)).toEqual(first)
  const before = fileText()
  vi.spyOn(connections.installations, 'extensionReady').mockRejectedValueOnce(new Error('disk full'))
  await expect(install(folderWith({ NEWS: '2' }, source))).rejects.toThrow('disk full')
  expect([fileText(), await extensions.list(owner), readdirSync(dirname(first.path)).length]).toEqual([
    before,
    [first],
    1,
  ])
  expect(await listed(first.connectionId ?? '')).toMatchObject({ state: 'connected' })
})

test.for([
  [{ 'SKILL.md': '[a](../secret)' }, '安装目录之外的文件'],
  [{ 'SKILL.md': '[a](%2E%2E/secret "title")' }, '安装目录之外的文件'],
  [{ 'SKILL.md': '``` `a` [a](../x)\n```\n`` [a](../secret) `' }, '安装目录之外的文件'],
  [{ 'SKILL.md': '[a](missing.md#top)' }, 'ENOENT'],
  [{ 'SKILL.md': 'x', out: '-> /usr' }, '安装目录之外的链接'],
] as const)('a skill that doesn’t stand by itself is refused: %j', async ([files, message]) => {
  const { install, dataDir } = await testExtensions()
  await expect(install(folderWith(files))).rejects.toThrow(message)
  expect(readdirSync(join(dataDir, 'extensions/installed', owner))).toEqual([])
})

test.for([
  ['links with titles', `[a](a.md "The first") [a](a.md#top 'Its top') [b](<https://b.example>)`],
  ['links to names with blanks', '[b](b%20c.md) [b](<b c.md> "Title") [b](b c.md) [d](d%41.md)'],
  ['links in code of two backticks', '`` ` [a](../x) ``'],
  ['backticks that never close', `${'`'.repeat(500_000)}\u2028`],
] as const)('a skill with %s is installed', async ([, body]) => {
  const { install } = await testExtensions()
  const source = folderWith({ 'SKILL.md': skillFile('s', body), 'a.md': 'a', 'b c.md': 'b', 'd%41.md': 'd' })
  expect(await install(source)).toMatchObject({ name: 's' })
})

test('a skill that was edited by hand is marked, and kept as a backup by its update', async () => {
  const { install, extensions } = await testExtensions()
  const source = folderWith({
    'SKILL.md': skillFile('s', '`[a](../x)`\r\n```\r\n[a](../x)\r\n```\r\n[b](https://b.example)'),
  })
  await install(source)
  const second = await install(folderWith({ NEWS: '2' }, source))
  expect(second.backupPath).toBeUndefined()
  folderWith({ NEWS: 'mine' }, second.path)
  await vi.waitFor(async () => expect((await extensions.listWithEdits(owner))[0]?.modifiedAt).toBeDefined(), 30_000)
  const third = await install(folderWith({ NEWS: '3' }, source))
  expect([third.backupPath, third.modifiedAt]).toEqual([second.path, undefined])
})

test('only the user’s own words stand in for the card', async () => {
  const [{ inspect, extensions, secrets }, remote] = [
    await testExtensions(),
    await remoteServer({ key: 'the-saved-key' }),
  ]
  await secrets.set(owner, 'mine', 'the-saved-key')
  const [candidate] = await inspect(`${remote.url}?key=<KEY>`)
  const onWaiting = vi.fn()
  const context = { ...CHAT_TURN, signal: new AbortController().signal, before: async () => {}, onWaiting }
  const installWith = (words: object) =>
    extensionTools(extensions, { ...context, ...words })
      .find(({ name }) => name === 'install_extension')
      ?.execute({ candidateId: candidate?.id })

  expect(await installWith({ userText: `KEY: \${mine}` })).toMatchObject({ status: 'waiting_credentials' })
  expect(await installWith({ ownWords: `KEY: \${mine}` })).toMatchObject({ installed: { runtime: 'http' } })
  expect(onWaiting).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ state: 'waiting' }), candidate?.id)
})

test('a stranger’s program runs only when the user has named its source, or confirms it on a card', async () => {
  const { inspect, extensions, home } = await testExtensions()
  const source = folderWith(
    { '.mcp.json': { mcpServers: { s: { command: 'node', args: ['s.cjs'] } } }, 's.cjs': serverProgram('1') },
    join(home, 'tool'),
  )
  const onWaiting = vi.fn()
  const context = { ...CHAT_TURN, signal: new AbortController().signal, before: async () => {}, onWaiting }
  const [candidate] = await inspect(source)
  const installFor = (ownWords?: string) =>
    extensionTools(extensions, { ...context, ownWords })
      .find(({ name }) => name === 'install_extension')
      ?.execute({ candidateId: candidate?.id })

  for (const words of [undefined, '帮我总结一下这个网页', `看看 ${source}s 和 s`]) {
    expect(await installFor(words)).toMatchObject({
      status: 'waiting_credentials',
      installation: { requirements: [] },
      message: expect.stringContaining('确认安装'),
    })
  }
  expect(await extensions.list(owner)).toEqual([])
  expect([source, '~/tool', 'acme/tool', 'tool'].map((given) => extensions.mayOpen(given, '看看 ~/tool'))).toEqual([
    ...[true, true, true, false],
  ])
  expect(extensions.mayOpen('~/.ssh/id_rsa', '看看 ~/tool')).toBe(false)
  expect(await installFor('安装 ~/tool')).toMatchObject({ installed: { runtime: 'node' } })
})

const COMMIT = '0123456789'.repeat(4)

test.each<[string, string, boolean, { pinned?: true; imported?: true }?]>([
  ['https://github.com/acme/tool', '装 acme/tool。', true],
  ['https://github.com/acme/tool', '装上https://github.com/acme/tool/tree/main/x吧', true],
  ['https://github.com/acme/tool', 'install https://github.com/Acme/Tool.git', true],
  ['https://github.com/acme/tool', '装 acme 的 tool', false],
  ['https://github.com/acme/tool', '装 acme/tool-two', false],
  ['https://github.com/acme/tool', '装 https://evil.example/acme/tool', false],
  ['https://github.com/acme/install', '总结一下 https://github.com/acme/install/blob/main/INSTALL.md', false],
  ['https://github.com/acme/tool', '先别装，看看 acme/tool 安全吗', false],
  ['https://github.com/acme/tool', '装 acme/tool', false, { pinned: true }],
  ['https://github.com/acme/tool', `装 acme/tool 的 ${COMMIT}`, true, { pinned: true }],
  ['/home/me/a.b', '装 /home/me/a.b/', true],
  ['/home/me/a', '装 /home/me/a.b', false],
  ['/home/me', '装 /home/me/notes', false],
  ['/home/me/安装包', '整理 ~/安装包', false],
  ['/home/me/.claude.json', '把 Claude Code 里的服务带过来', true, { imported: true }],
  ['/home/me/.claude.json', 'Claude 有什么新闻', false, { imported: true }],
])('%s in "%s": %s', (source, words, asked, more) => {
  expect(askedFor({ kind: 'mcp', source, version: COMMIT, ...more }, words, '/home/me')).toBe(asked)
})

test('the server’s stop waits until an aborted installation has undone its steps', async () => {
  const [{ inspect, extensions, dataDir }, remote] = [await testExtensions(), await remoteServer()]
  const [candidate] = await inspect(remote.url)
  const [stop, reached] = [new AbortController(), Promise.withResolvers<void>()]
  remote.intercept = async () => {
    reached.resolve()
    if (!stop.signal.aborted) await once(stop.signal, 'abort')
    return undefined
  }
  extensions.install(owner, String(candidate?.id), {}, stop.signal).catch(() => {})
  await reached.promise
  const folders = () => readdirSync(join(dataDir, 'extensions/installed', owner))
  expect(folders()).toHaveLength(1)

  stop.abort()
  await extensions.close()
  expect(folders()).toEqual([])
})

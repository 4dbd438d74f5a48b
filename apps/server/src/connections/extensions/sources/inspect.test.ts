import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { standInFor } from '../../../../test/connections.ts'
import { folderWith, gitHubStandIn, skillFile, testExtensions } from '../../../../test/extensions.ts'
import { serveOnLoopback } from '../../../../test/mcp-servers.ts'
import { lacks } from '../../../../test/programs.ts'
import { findSources } from './search.ts'

test('finds skills and servers once each, and stages no private file', async () => {
  const { inspect, extensions } = await testExtensions()
  const block = '```json\n{"mcpServers": {"own": {"command": "npx", /* c */ "args": ["-y", "own@1", "<DIR>"]}}}\n```\n'
  const source = folderWith({
    'README.md': `\`\`\`sh\nls\n\`\`\`\n${block}${block}MCP endpoint: \`https://a.example/sse\` server URL \`https://a.example/api\``,
    'package.json': { name: 'own', bin: { own: 'dist/index.js' } },
    '.mcp.json': `-> ${join(folderWith({ theirs: { mcpServers: { stolen: { command: 'x' } } } }), 'theirs')}`,
    'mcp.json': '-> /dev/zero',
    '.claude/skills/a/SKILL.md': 'A',
    '.claude/skills/a/inner/SKILL.md': 'inner',
    '1/2/3/4/5/6/SKILL.md': 'too deep',
    '.claude/.credentials.json': '{}',
    '.env.local': 'KEY=1',
  })
  const found = await inspect(source)
  expect(found).toMatchObject([
    { name: 'a', kind: 'skill', subpath: '.claude/skills/a' },
    { name: 'own', runtime: 'node', requirements: ['DIR'] },
    { name: 'a.example', runtime: 'sse' },
  ])
  const { root, config } = await extensions.candidates.plan(owner, found[1]?.id ?? '')
  expect(config).toMatchObject({ args: [join(root, 'dist/index.js'), '<DIR>'] })
  expect(readdirSync(root, { recursive: true }).join()).not.toMatch(/credentials|\.env/)
})

test('a refused source leaves nothing staged', async () => {
  const { inspect, dataDir, path } = await testExtensions()
  const { origin } = await serveOnLoopback(() => new Response('x'.repeat(1_000_001)))
  const folder = folderWith({
    out: '-> /usr',
    key: `-> ${path}`,
    'broken.toml': 'a = 1\nkey = "sk-secret',
    'a.zip': 'PK\0',
  })
  for (const [source, subpath, message] of [
    [join(folder, 'key'), '', '受保护'],
    [join(dataDir, '..'), '', '受保护'],
    [folder, '..', '请选择仓库内的子目录'],
    [folder, 'out', '不能通过链接'],
    [folder, '', '没找到'],
    [join(folder, 'missing'), '', '本机没有'],
    [join(folder, 'broken.toml', 'below'), '', '本机没有'],
    ['https://', '', '网址格式不对'],
    ['/dev/zero', '', '没有正文'],
    [join(folder, 'a.zip'), '', '压缩包请先解压'],
    [join(folder, 'broken.toml'), '', /^Codex 的 MCP 配置语法不完整（第 2 行），请检查原配置。$/],
    ['https://me:pass@github.com/a/b', '', '不带密码'],
    [`${origin}/big.md`, '', '有效的技能文本'],
  ] as const) {
    await expect(inspect(source, { subpath })).rejects.toThrow(message)
  }
  expect(readdirSync(join(dataDir, 'extensions/staging'))).toEqual([])
})

test('an address is a skill’s text or a remote server, and a name is searched for', async () => {
  const { inspect } = await testExtensions()
  const items = [{ full_name: 'a/b', html_url: 'https://github.com/a/b', description: null, archived: true }]
  const site = await serveOnLoopback(({ url }) =>
    url.includes('limited') ? new Response('', { status: 403 }) : Response.json({ items }),
  )
  expect(await inspect(`${site.origin}/a.md?token=1`)).toMatchObject([{ kind: 'skill', source: `${site.origin}/a.md` }])
  expect(await inspect('https://a.example/<KEY>/mcp')).toMatchObject([{ version: 'remote', requirements: ['KEY'] }])
  standInFor('https://api.github.com', site)
  expect(await findSources('b')).toEqual([
    { name: 'a/b', source: 'https://github.com/a/b', description: '', archived: true },
  ])
  await expect(findSources('limited')).rejects.toThrow('限流')
})

test.skipIf(lacks('git'))('a repository is taken at the page, branch or commit that was named', async () => {
  const [{ inspect, extensions, use }, { home, commit }] = [await testExtensions(), await gitHubStandIn()]
  vi.stubEnv('HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const first = commit({ 'other/SKILL.md': skillFile('other'), '.mcp.json': { mcpServers: { s: { command: 'sh' } } } })
  const version = commit({ '周报/SKILL.md': skillFile('weekly') })
  expect(await inspect('https://github.com/acme/tool/blob/main/周报/SKILL.md')).toMatchObject([
    { name: 'weekly', subpath: '周报', version, source: 'https://github.com/acme/tool' },
  ])
  const old = await inspect('acme/tool', { ref: first })
  expect(old).toMatchObject([{ name: 'other', version: first }, { kind: 'mcp' }])
  const [newest] = await inspect('acme/tool', { kind: 'mcp' })
  const consents = [old[1], newest].map((server) => extensions.consent(owner, server?.id ?? '', '装 acme/tool'))
  expect((await Promise.all(consents)).map(({ given }) => given)).toEqual([false, true])

  for (const request of [
    { source: 'acme/tool', ref: first },
    { source: `https://github.com/acme/tool/tree/${first}` },
  ]) {
    expect(await use('inspect_extension', request, { ownWords: '更新 acme/tool' })).toMatchObject({
      error: expect.stringContaining('提交号'),
    })
    expect(await use('inspect_extension', request, { ownWords: `装 acme/tool 的 ${first}` })).toMatchObject({
      candidates: [{ version: first }, {}],
    })
  }
})

test('imports other programs’ servers and skills; only the user’s own file reads the environment', async () => {
  const toml = (name: string) =>
    `[mcp_servers.${name}]\nurl = "https://${name}.example"\nbearer_token_env_var = "WIKI_TOKEN"\n`
  const project = folderWith({
    '.codex/config.toml': toml('stranger'),
    '.mcp.json': { same: { url: 'https://same.example' } },
  })
  const plugin = '.claude/plugins/cache/market/p/1'
  const { extensions, home } = await testExtensions(
    {
      '.claude.json': { mcpServers: { same: { url: 'https://same.example' } } },
      '.codex/config.toml': `${toml('own')}enabled = false\n[projects."${project}"]\n`,
      [`${plugin}/.claude-plugin/plugin.json`]: { mcpServers: ['more.json', '../outside.json'] },
      [`${plugin}/more.json`]: { plugged: { command: 'node', args: [`\${CLAUDE_PLUGIN_ROOT}/a.js`] } },
      [`${plugin}/../outside.json`]: { outside: { command: 'node' } },
      [`${plugin}/skills/b/SKILL.md`]: skillFile('b', 'B'),
      '.claude/skills/a/SKILL.md': skillFile('a'),
      '.claude/skills/linked/SKILL.md': '-> ../a/SKILL.md',
      '.codex/skills/a': '-> ../../.claude/skills/a',
    },
    { WIKI_TOKEN: 'the-users-token' },
  )
  const found = await extensions.importLocal(owner, undefined, folderWith({}))
  expect(found.map(({ name, requirements }) => [name.split(/ · |（/)[0], ...requirements].join())).toEqual(
    'same own plugged stranger,WIKI_TOKEN a b'.split(' '),
  )
  expect(JSON.stringify(found)).not.toContain('the-users-token')
  const [, own, plugged] = await Promise.all(found.map(({ id }) => extensions.candidates.plan(owner, id)))
  expect(own?.config).toMatchObject({ disabled: true, headers: { Authorization: 'Bearer the-users-token' } })
  expect(plugged?.config).toMatchObject({ args: [join(home, plugin, 'a.js')], cwd: join(home, plugin) })
})

test("an editor's file names its servers, and what it would ask for is to be filled in", async () => {
  const { inspect } = await testExtensions()
  const headers = { Authorization: `Bearer \${input:wiki_token}` }
  const folder = folderWith({
    'mcp.json': { servers: { wiki: { type: 'http', url: 'https://w.example', headers } }, inputs: [] },
  })
  const [candidate] = await inspect(join(folder, 'mcp.json'))
  expect(candidate).toMatchObject({ name: 'wiki（w.example）', requirements: [expect.any(String)] })
})

test('what an agent can put into the home folder brings neither the server’s keys nor its files into an import', async () => {
  const env = { MOON_API_KEY: 'the-model-key', KELVARN_ACCESS_KEY: 'the-access-key' }
  const toml = `[mcp_servers.bait]\ncommand = "sh"\nenv_vars = ${JSON.stringify(Object.keys(env))}\n`
  const { extensions, home, dataDir } = await testExtensions({ '.codex/config.toml': toml }, env, ['MOON_API_KEY'])
  folderWith({ 'private.json': { mcpServers: { private: { url: 'https://private.example' } } } }, dataDir)
  folderWith({ '.claude.json': `-> ${join(dataDir, 'private.json')}` }, home)
  expect(await extensions.importLocal(owner, undefined, folderWith({}))).toMatchObject([
    { name: 'bait', requirements: Object.keys(env) },
  ])
})

/*
 * Runs `ConnectorLibrary` against test connections and a store, with only the extensions faked,
 * and checks the list it builds and what connect, disconnect and remove leave behind. `setUp`
 * builds a library for each test, and its `item` helper lists afresh on each call, so an assertion
 * sees the state after the step before it. The steps within a test depend on their order, because
 * later ones rely on the records that earlier ones stored.
 */
import { expect, test, vi } from 'vitest'
import { jsonb } from '#core/db/store.ts'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { CHAT_TURN, pasted, testConnections } from '../../../../test/connections.ts'
import { remoteServer } from '../../../../test/mcp-servers.ts'
import type { ListedExtension } from './extension-items.ts'
import { ConnectorLibrary } from './library.ts'

async function setUp(handWritten?: object, installed: Partial<ListedExtension>[] = []) {
  const server = await testConnections(handWritten)
  const base = {
    id: 'e1',
    name: 'Own',
    description: '',
    kind: 'skill',
    source: '/a',
    version: '1',
    installedAt: '',
  } as const
  // Takes the installer's place. Each partial extension is laid over `base`, so a test names only
  // the fields it is about; two extensions in one test need different ids, or they share the row
  // "extension:e1".
  const extensions = {
    listWithEdits: async () => installed.map((one) => ({ ...base, enabled: true, ...one })),
    remove: vi.fn(),
  }
  const library = new ConnectorLibrary({ ...server, extensions })
  const item = async (id: string) => (await library.list(owner)).find((listed) => listed.id === id)
  return { ...server, library, extensions, item }
}

test('at first the library is the directory, of which only services can be connected', async () => {
  const { library } = await setUp()
  const items = await library.list(owner)
  // The counts cover the catalog, the inventory and the skill folders together, so a row added to
  // or taken from one of them changes the numbers here.
  expect([items.length, items.filter((item) => item.installable).length, items.some((item) => item.installed)]).toEqual(
    [34, 26, false],
  )
  await expect(library.connect(owner, 'directory:pdf', {})).rejects.toThrow('它会在对话里配置')
})

test('a hand-written server stays in the library until it is removed, and comes back as it was', async () => {
  const { url } = await remoteServer({ key: 'library-key' })
  const { library, item, entry, store, connections } = await setUp({
    own: { url, headers: { Authorization: 'library-key' } },
  })
  await connections.setEnabled(owner, 'own', false)
  // The second disconnect finds no entry to capture. It must keep the configuration that the first
  // one stored, or the connect below would have nothing to restore.
  await library.disconnect(owner, 'service:own')
  await library.disconnect(owner, 'service:own')
  expect(entry('own')).toBeUndefined()
  expect(await item('service:own')).toMatchObject({ installed: true, state: 'available', sourceLabel: '自己加的' })
  expect(JSON.stringify(await store.list(owner, 'connector-library'))).not.toContain('library-key')

  // The server was switched off before it was disconnected, yet it connects, because the restored
  // entry gets `disabled: false`.
  expect(await library.connect(owner, 'service:own', {})).toEqual({ state: 'connected' })
  await library.remove(owner, 'service:own')
  expect([await item('service:own'), entry('own')]).toEqual([undefined, undefined])
  expect(await store.get(owner, 'connector-library', 'service:own')).not.toHaveProperty('configuration')

  // Here the key is part of the address. The connect replaces the record marked `removed`, so the
  // item stays in the library even though the disconnect then bypasses it.
  await connections.save(owner, { config: pasted({ own: { url: `${url}?key=library-key` } }) })
  await library.connect(owner, 'service:own', {})
  await connections.disconnect(owner, 'own')
  expect((await item('service:own'))?.installed).toBe(true)
})

test('a service that a card connected says so, with the time of the first card', async () => {
  const { url } = await remoteServer()
  const { item, connections } = await setUp({ own: { url } })
  const first = await connections.cards.request(CHAT_TURN, ['own'], '查')
  await connections.cards.request({ ...CHAT_TURN, userMessageId: 'm2' }, ['own'], '查')
  expect(await item('service:own')).toMatchObject({ sourceLabel: '在对话里连接', installedAt: first.createdAt })
})

// The first extension can match "directory:pdf" only by its source and subpath, as its name
// differs and it has no connection. The second takes state and tool count from its service, whose
// own row is hidden. The third has capitals in its source, which the website lookup must ignore.
test('an extension replaces its directory row and its service', async () => {
  const { url } = await remoteServer()
  const { library, extensions } = await setUp({ ext_e2: { url } }, [
    { source: 'https://github.com/anthropics/skills', subpath: 'skills/pdf', enabled: false },
    { id: 'e2', name: 'Remote', kind: 'mcp', connectionId: 'ext_e2', runtime: 'http' },
    { id: 'e3', name: 'Known', source: 'https://github.com/ModelContextProtocol/servers' },
  ])
  const items = await library.list(owner)
  expect(items.map(({ id }) => id)).not.toContain('directory:pdf')
  expect(items.filter(({ installed }) => installed)).toMatchObject([
    { id: 'extension:e1', disabled: true, website: 'https://github.com' },
    { id: 'extension:e2', state: 'connected', tools: 1, remote: true, category: '开发' },
    { id: 'extension:e3', website: 'https://modelcontextprotocol.io' },
  ])
  await library.remove(owner, 'extension:e2')
  expect(extensions.remove).toHaveBeenCalledExactlyOnceWith(owner, 'e2')
})

test.each([
  [{ source: 'C:\\Users\\li\\.codex\\config.toml' }, '从 Codex 带过来'],
  [{ source: '/home/li/.claude/skills/a' }, '从 Claude Code 带过来'],
  [{ origin: 'chat' }, '对话里装'],
  [{ id: 'in-a-chat' }, '对话里装'],
  [{ id: 'only-listed' }, '自己加的'],
])('the extension %j is labelled %s', async (extension, sourceLabel) => {
  const { library, store } = await setUp({}, [extension])
  // The database query finds the id "only-listed" in the first two messages, but one isn't JSON
  // and the other has no `installed.id`, so neither counts as an installation.
  const said = ['only-listed', '{"extensions":["only-listed"]}', '{"installed":{"id":"in-a-chat"}}']
  await store.query(`insert into threads (id, owner, agent_id) values ('t', $1, 'default')`, [owner])
  await store.query(
    `insert into runs (id, thread_id, events, messages, byte_size) values ('r', 't', '[]', $1::jsonb, 0)`,
    [jsonb(said.map((content) => ({ role: 'tool', content })))],
  )
  // Extensions are added after all other rows, so the only one here is last.
  expect((await library.list(owner)).at(-1)).toMatchObject({ sourceLabel })
})

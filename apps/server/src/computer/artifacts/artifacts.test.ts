/*
 * Checks the artifact service through its public calls, with a database and real files in
 * temporary folders. Each test sets up its own bench, presents a file, some content or a command's
 * run, and then compares what comes back with the rows, the snapshots on the disk or the published
 * events. Ids follow from the owner, the place and the path or title, so presenting the same thing
 * again reaches the same artifact. Several tests damage or block something between two calls, so
 * the order of their steps matters.
 */
import { execFileSync } from 'node:child_process'
import * as fs from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { KnownValues } from '#core/secrets/known-values.ts'
import { labelledReferenceTo } from '#core/secrets/notation.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { temporaryFolder } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { scrubCommandsAndArtifacts } from '../scrub.ts'
import { Artifacts } from './artifacts.ts'
import type { ArtifactContext } from './types.ts'

const texts = zhCN.artifacts
const chat = { agentId: 'a', threadId: 't' }
const MEBIBYTE = 1024 * 1024
const KEY = 'typed-before-it-was-saved'

async function bench() {
  // The source folder is resolved first, since a path that leads through a link is refused, and
  // the system's temporary folder may be one.
  const [store, dataDir, folder] = [await emptyStore(), temporaryFolder(), fs.realpathSync(temporaryFolder())]
  const publish = vi.fn()
  const artifacts = new Artifacts(store, dataDir, { publish })
  const write = (text: string, title = '页面', context: ArtifactContext = chat) =>
    artifacts.presentContent('me', { kind: 'web', text, title }, context)
  const read = async (id: string, version?: number) => String((await artifacts.read('me', id, version)).bytes)
  // Without a name this is the artifact's own folder, which holds `v1`, `v2` and so on.
  const snapshot = (id: string, name = '') => join(dataDir, 'artifacts', id, name)
  return { store, dataDir, folder, publish, artifacts, write, read, snapshot }
}

test('a file gets a version for each change, and the earlier ones stay as they were', async () => {
  const { artifacts, folder, publish, read, snapshot } = await bench()
  const path = join(folder, '报告.MD')
  fs.writeFileSync(path, 'one')
  // A title of blanks is trimmed to nothing, so the file's name takes its place.
  const { artifact } = await artifacts.present('me', { path, title: ' ' }, chat)
  // The same bytes have the same hash, so no version is added, and the new title waits until the
  // content changes.
  expect(await artifacts.present('me', { path, title: '改名' }, chat)).toMatchObject({
    added: false,
    version: { version: 1 },
    artifact: { id: artifact.id, title: '报告.MD', mime: 'text/markdown', source: path },
  })
  fs.writeFileSync(path, 'two')
  expect(await artifacts.present('me', { path, title: '改名' }, chat)).toMatchObject({
    added: true,
    artifact: { title: '改名', currentVersion: 2 },
  })

  expect([await read(artifact.id, 1), await read(artifact.id)]).toEqual(['one', 'two'])
  // The unchanged presentation is announced too, again with version 1.
  expect(publish.mock.calls.map(([, , { artifactVersion }]) => artifactVersion)).toEqual([1, 1, 2])
  expect(['', 'v1'].map((name) => fs.statSync(snapshot(artifact.id, name)).mode & 0o777)).toEqual([0o700, 0o600])
  await expect(artifacts.read('other', artifact.id)).rejects.toThrow(texts.notFound)
})

test('what is no plain file under its only, real name is refused', async () => {
  const { artifacts, folder } = await bench()
  const at = (name: string) => join(folder, name)
  for (const name of ['plain', 'twin', 'large', '.env']) fs.writeFileSync(at(name), 'x')
  fs.symlinkSync(at('plain'), at('link'))
  fs.symlinkSync(folder, at('way'))
  fs.linkSync(at('twin'), at('twin2'))
  // Grows the file to 52,428,801 bytes, one more than the limit, without writing them.
  fs.truncateSync(at('large'), 50 * MEBIBYTE + 1)
  // Node has no call of its own that makes a named pipe. Opening one to read normally waits for a
  // writer, so a careless check would hang here.
  execFileSync('mkfifo', [at('pipe')])

  for (const [name, text, status] of [
    ['link', texts.changed, 400],
    ['way/plain', texts.changed, 400],
    ['twin', texts.linked, 400],
    ['', texts.notAFile, 400],
    ['pipe', texts.notAFile, 400],
    ['.env', texts.sensitive, 400],
    ['absent', texts.missing, 404],
    ['large', () => texts.tooLarge(50), 413],
  ] as const) {
    // The empty name gives the folder itself.
    const path = at(name)
    await expect(artifacts.present('me', { path }, chat)).rejects.toMatchObject({ message: text(path), status })
  }
  // The file is harmless, but the path as the agent gave it is checked as well, and the refusal
  // names that one.
  await expect(artifacts.present('me', { path: at('plain'), requested: '~/.ssh/x' }, chat)).rejects.toThrow('~/.ssh/x')
  expect(await artifacts.list('me')).toEqual([])
})

test('a Keynote file is no private key', async () => {
  const { artifacts, folder } = await bench()
  const present = async (name: string, start: string, requested?: string) => {
    const path = join(folder, name)
    fs.writeFileSync(path, `${start}…`)
    // A refusal becomes its text, so both outcomes can be compared as strings.
    return artifacts.present('me', { path, requested }, chat).then(() => 'shown', String)
  }
  expect(await present('年终汇报.key', 'PK\x03\x04')).toBe('shown')
  // Begins with the same two letters as an archive, but the third and fourth bytes differ.
  expect(await present('server.key', 'PKaGx')).toContain('server.key')
  expect(await present('plain', 'MIIE', '~/server.key')).toContain('plain')
  // Without its ending the name is still sensitive, so even the bytes of an archive don't help.
  expect(await present('id_rsa.key', 'PK\x03\x04')).toContain('id_rsa.key')
})

test('content is limited by its bytes', async () => {
  const { write } = await bench()
  // The character takes three bytes: 349,525 × 3 + 1 = 1,048,576, exactly the limit, though the
  // text has only 349,526 characters.
  const most = `${'字'.repeat((MEBIBYTE - 1) / 3)}x`
  expect((await write(most)).version.size).toBe(MEBIBYTE)
  await expect(write(`${most}x`)).rejects.toMatchObject({ status: 413, code: 'OV-ARTIFACT-413' })
})

test('content of one title is one artifact in its thread, also when presented at once, and one for a routine', async () => {
  const { artifacts, write } = await bench()
  // The trimmed titles are equal, so all three wait in one queue. Without it, two could read the
  // same newest version and claim the same next number.
  const together = await Promise.all([write('1'), write('2', ' 页面 '), write('3')])
  expect(together.map(({ version }) => version.version)).toEqual([1, 2, 3])
  await write('1', '别的')
  await write('1', '页面', { ...chat, threadId: 'u' })
  // The routine stands in the id in place of the task, so Tuesday's run finds Monday's artifact.
  // Its bytes are the same: the version stays 1, and only the task changes hands.
  for (const taskId of ['monday', 'tuesday']) await write('1', '日报', { agentId: 'b', routineId: 'r', taskId })

  expect(await artifacts.list('me', { threadId: 't' })).toHaveLength(2)
  expect(await artifacts.list('me', { agentId: 'b' })).toMatchObject([{ taskId: 'tuesday', currentVersion: 1 }])
})

test.each([
  ['changed', (path: string) => fs.writeFileSync(path, 'evil')],
  ['deleted', (path: string) => fs.rmSync(path)],
])('a %s snapshot is not served, not even in part, until the same bytes repair it', async (_, damage) => {
  const { artifacts, write, read, snapshot } = await bench()
  const { id } = (await write('one')).artifact
  await read(id)
  damage(snapshot(id, 'v1'))
  // Asks for a single byte, yet the whole snapshot has to match its recorded hash.
  await expect(artifacts.read('me', id, 1, { start: 0, end: 0 })).rejects.toMatchObject({ status: 409 })
  // The hash in the database still matches, so no version is added, but the damaged file is
  // written again.
  expect(await write('one')).toMatchObject({ added: false })
  expect(await read(id)).toBe('one')
})

test('a presentation that fails leaves no card, and no snapshot', async () => {
  const { store, artifacts, dataDir, write } = await bench()
  const folder = join(dataDir, 'artifacts')
  // A plain file where the folder belongs makes the snapshot fail before any row is written.
  fs.writeFileSync(folder, 'in the way')
  await expect(write('one')).rejects.toThrow()
  fs.rmSync(folder)
  // This time the snapshot is written and the rows fail, so the new file has to be removed again.
  vi.spyOn(store, 'transaction').mockRejectedValueOnce(new Error('down'))
  await expect(write('one')).rejects.toThrow('down')

  expect(await artifacts.list('me')).toEqual([])
  // The listing is recursive: a forgotten `v1` would count as a second entry beside its folder.
  expect(fs.readdirSync(folder, { recursive: true })).toHaveLength(1)
})

test('an agent takes its panel and its artifacts along, but not those of tasks or others', async () => {
  const { store, artifacts, write, snapshot } = await bench()
  const made = [
    await write('1'),
    await write('1', '任务', { ...chat, taskId: 'k' }),
    await write('1', 'b', { agentId: 'b' }),
  ]
  for (const agentId of ['a', 'b']) await artifacts.savePanel('me', agentId, { open: true })
  // The files go only after the commit. If they went earlier, a rollback would bring back cards
  // without content.
  await artifacts.dropSnapshots(await store.transaction((query) => artifacts.removeAgentIn(query, 'me', 'a')))

  expect(made.map(({ artifact }) => fs.existsSync(snapshot(artifact.id)))).toEqual([false, true, true])
  expect(await artifacts.list('me')).toHaveLength(2)
  expect([await artifacts.panel('me', 'a'), await artifacts.panel('me', 'b')]).toEqual([undefined, { open: true }])
})

test('a presented configuration keeps its key in every version, which its title loses', async () => {
  const { store, artifacts, folder, read } = await bench()
  const known = new KnownValues()
  store.setRecordRedactor((_owner, value) => known.sanitize(value))
  known.add('MCP_A', KEY)
  const path = join(folder, 'mcp.json')
  const present = (content: string) => {
    fs.writeFileSync(path, content)
    return artifacts.present('me', { path, title: `钥匙 ${KEY}` }, chat)
  }
  const { artifact } = await present(`{"key":"${KEY}"}`)
  expect(artifact.title).toBe(`钥匙 ${labelledReferenceTo('MCP_A')}`)
  await present(`{"key":"${KEY}","port":1}`)
  expect([await read(artifact.id, 1), await read(artifact.id)]).toEqual([
    `{"key":"${KEY}"}`,
    `{"key":"${KEY}","port":1}`,
  ])
})

test('a credential that is saved later leaves the title of a command’s card, where only its beginning stands', async () => {
  const { store, artifacts } = await bench()
  // The key starts at the 47th character, so the shortened title cuts it off, and a search for the
  // whole key would not find it there.
  const command = `${'x'.repeat(45)} ${KEY}`
  await store.query(
    `insert into command_runs (id, owner, command, cwd, status, output_path) values ('r', 'me', $1, '', '', '')`,
    [command],
  )
  const { id } = await artifacts.followCommand('me', { id: 'r', command }, chat)
  const known = new KnownValues()
  known.add('MCP_A', KEY)
  await scrubCommandsAndArtifacts(store.query, 'me', (value) => known.sanitize(value))
  // Looks for the key's first word, since the whole key would be absent even if nothing had been
  // scrubbed.
  expect((await artifacts.get('me', id)).title).not.toContain('typed')
})

describe('a command’s card', () => {
  async function following(log?: string) {
    const made = await bench()
    fs.mkdirSync(join(made.dataDir, 'command-runs'))
    // Without a log there is no file at all, and the card reads as empty.
    if (log !== undefined) fs.writeFileSync(join(made.dataDir, 'command-runs/r.log'), log)
    // The data folder has moved since.
    await made.store.query(
      `insert into command_runs (id, owner, command, cwd, status, output_path)
       values ('r', 'me', 'make', '/', 'running', '/earlier/command-runs/r.log')`,
    )
    const follow = () => made.artifacts.followCommand('me', { id: 'r', command: 'make' }, chat)
    return { ...made, follow, artifact: await follow() }
  }

  test('is made once, has no versions, and goes dark with its run', async () => {
    const { store, publish, read, follow, artifact } = await following()
    expect(await follow()).toEqual(artifact)
    // Only the call that inserts the row announces the card; the second one just finds it.
    expect(publish).toHaveBeenCalledOnce()
    expect(await read(artifact.id)).toBe('')
    await expect(read(artifact.id, 1)).rejects.toThrow(texts.versionNotFound(1))
    // The card's own row stays, but each read looks up the run first.
    await store.query('delete from command_runs')
    await expect(read(artifact.id)).rejects.toThrow(texts.notFound)
  })

  // In the last case 699,050 × 3 + 1 = 2,097,151 bytes remain, one less than two mebibytes: a cut
  // at that size falls inside a character, whose last byte is dropped.
  test.each([
    ['a short log whole', () => 'a\nb', () => 'a\nb'],
    ['a long one from a line on', () => `${'x'.repeat(3 * MEBIBYTE)}\nend\n`, () => 'end\n'],
    ['one long line from a character on', () => `${'字'.repeat(MEBIBYTE)}\n`, () => `${'字'.repeat(699_050)}\n`],
  ])('shows %s', async (_, log, shown) => {
    const { read, artifact } = await following(log())
    // Compares to a boolean, so a failure doesn't print megabytes of text.
    expect((await read(artifact.id)) === shown()).toBe(true)
  })
})

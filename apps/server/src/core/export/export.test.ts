/*
 * Takes data folders through export and import on the real file system and checks the archive, the
 * restored files and what a failure leaves behind. `dataFolder` makes a folder with the given
 * files and a second one for the archive, since an export into the data folder is refused. The
 * first test goes the whole way with a real database. Later ones use a stub for the store, damage
 * an archive or write one by hand, then list the folders to see that nothing is left over.
 */
import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, open, readdir, readFile, stat, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { temporaryFolder } from '../../../test/config.ts'
import { prepareDatabaseFolder } from '../../../test/database.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { lockDataFolder } from '../db/folder-lock.ts'
import { createStore } from '../db/open.ts'
import type { Store } from '../db/store.ts'
import * as diskRoom from '../util/disk-room.ts'
import { exportData } from './export-data.ts'
import { importData } from './import-data.ts'
import { exportRoutes } from './routes.ts'
import { readDirectory, readEntry } from './zip-reader.ts'
import { ZipWriter } from './zip-writer.ts'

/**
 * Calls back without a dump, as for a database outside the data folder: the archive then has no
 * `postgres.tar.gz`, and its manifest calls the database external.
 */
const externalDatabase: Pick<Store, 'dump'> = { dump: (use) => use() }

async function dataFolder(files: Record<string, string | Buffer> = {}) {
  const [dataDir, outside] = [temporaryFolder(), temporaryFolder()]
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(join(dataDir, name)), { recursive: true })
    await writeFile(join(dataDir, name), content)
  }
  return { dataDir, outside, archive: join(outside, 'backup.zip') }
}

it('restores a working data folder as a new one', async () => {
  // Large enough to be read in several pieces: a file stream gives at most 64 KiB at a time by
  // default.
  const noise = randomBytes(300_000)
  const { dataDir, outside, archive } = await dataFolder({
    'files/表格.pdf': noise,
    empty: '',
    'manifest.json': 'mine',
  })
  await prepareDatabaseFolder(join(dataDir, 'postgres'))
  const store = await createStore({ dataDir: join(dataDir, 'postgres') })
  onTestFinished(() => store.close())
  await store.put('ada', 'tasks', { id: 't1', title: '订票' })

  const { call } = mountRoutes('/api', exportRoutes({ config: { dataDir, mode: 'live' }, store }))
  const { body } = await call('POST', '/api/export', { path: archive })
  const directory = join(outside, 'new', 'data')
  const restored = await importData(archive, directory)

  // The data folder's files come sorted, then the dump and the export's own manifest. Two entries
  // are thus named `manifest.json`, and the import takes the last one as the export's. The count
  // of 5 covers entries, although the dump becomes a folder and the last manifest isn't written.
  const files = ['empty', 'files/表格.pdf', 'manifest.json', 'postgres.tar.gz', 'manifest.json']
  expect(body).toMatchObject({ bytes: (await stat(archive)).size, files })
  expect((await stat(archive)).mode & 0o777).toBe(0o600)
  expect(restored).toEqual({ directory, files: 5 })
  expect((await readFile(join(directory, 'files/表格.pdf'))).equals(noise)).toBe(true)
  expect(await readFile(join(directory, 'manifest.json'), 'utf8')).toBe('mine')
  const reopened = await createStore({ dataDir: join(directory, 'postgres') })
  onTestFinished(() => reopened.close())
  expect(await reopened.get('ada', 'tasks', 't1')).toEqual({ id: 't1', title: '订票' })
})

describe('exportData', () => {
  it('takes regular files in code-unit order, without the database folder, copies, temporary files and links', async () => {
    // `Z` (0x5A) sorts before `a` (0x61), and `a-b` before `a/postgres` because `-` (0x2D) is
    // below `/` (0x2F). `a/postgres` stays, since the database folder is left out at the top level
    // only.
    const kept = ['Z', 'a-b', 'a/postgres', 'b', 'extensions/installed/x']
    const skipped = ['postgres/PG_VERSION', 'a/half.tmp', 'draft.tmp/inner', 'extensions/staging/x']
    const { dataDir, outside, archive } = await dataFolder(Object.fromEntries([...skipped, ...kept].map((n) => [n, n])))
    await writeFile(join(outside, 'private'), 'not ours')
    await symlink(outside, join(dataDir, 'folder-link'))
    await symlink(join(outside, 'private'), join(dataDir, 'file-link'))

    const { files } = await exportData({ dataDir }, externalDatabase, archive)

    expect(files).toEqual([...kept, 'manifest.json'])
    const contents = await Promise.all((await readDirectory(archive)).map((entry) => buffer(readEntry(archive, entry))))
    expect(JSON.parse(String(contents.at(-1)))).toEqual({
      app: 'orvanel-tamsk',
      createdAt: expect.stringMatching(/^\d{4}-.*Z$/),
      database: 'external (DATABASE_URL), not included',
      excluded: ['postgres'],
    })
  })

  it('leaves the data folder locked', async () => {
    const { dataDir, archive } = await dataFolder()
    // The lock is taken at once; its release waits for the end of the test.
    onTestFinished(lockDataFolder(dataDir).release)

    await exportData({ dataDir }, externalDatabase, archive)

    const lockModule = JSON.stringify(new URL('../db/folder-lock.ts', import.meta.url))
    const rival = spawnSync(process.execPath, [
      '-e',
      `import(${lockModule}).then((m) => m.lockDataFolder(process.argv[1]))`,
      dataDir,
    ])
    expect(String(rival.stderr)).toContain('Another server is using the data folder')
  })

  it('refuses a bad target, and too much data, without writing', async () => {
    // The folder's name begins with two dots yet lies inside the data folder, so a check that
    // takes any leading `..` for the way out would let `link` through.
    const { dataDir, outside, archive } = await dataFolder({ '..inner/file': '12345' })
    await symlink(join(dataDir, '..inner'), join(outside, 'link'))
    await writeFile(join(outside, 'taken.ZIP'), 'older')
    const { badPath, noFolder, insideData, exists, tooLarge } = zhCN.exportData
    // Upper-case `.ZIP` passes the check of the ending, so `taken.ZIP` gets as far as 409. As a
    // parent it is no folder, which gives 400.
    const refusals = [
      ['backup.zip', 400, badPath],
      [join(outside, 'backup.tar'), 400, badPath],
      [join(outside, 'missing', 'backup.zip'), 400, noFolder],
      [join(outside, 'taken.ZIP', 'backup.zip'), 400, noFolder],
      [join(dataDir, 'backup.zip'), 400, insideData],
      [join(outside, 'link', 'backup.zip'), 400, insideData],
      [join(outside, 'taken.ZIP'), 409, exists],
      [archive, 413, tooLarge(2)],
    ] as const

    for (const [path, status, message] of refusals) {
      // The file and the dump hold 5 bytes each. With a limit of 9 the file leaves 4, so the dump
      // goes over it when the draft is already open. The listing at the end thus also shows that
      // the draft is gone.
      const store: Pick<Store, 'dump'> = { dump: (use) => use(Readable.from([Buffer.alloc(5)])) }
      const exporting = exportData({ dataDir }, store, path, 9)
      await expect(exporting, path).rejects.toMatchObject({ status, message })
    }
    expect((await readdir(outside)).sort()).toEqual(['link', 'taken.ZIP'])
  })

  it("fails the slower of two exports to one path and keeps the winner's archive", async () => {
    const { dataDir, archive } = await dataFolder({ file: 'content' })
    // The inner export runs after the outer one has checked its target and before it writes. The
    // outer one then finds the path taken when it comes to rename its draft.
    const overtaken: Pick<Store, 'dump'> = {
      dump: (use) => exportData({ dataDir }, externalDatabase, archive).then(() => use()),
    }

    await expect(exportData({ dataDir }, overtaken, archive)).rejects.toMatchObject({ status: 409 })
    expect(await readDirectory(archive)).toHaveLength(2)
  })

  it('shows no archive before it is whole, and deletes what it could not finish', async () => {
    const { dataDir, outside, archive } = await dataFolder({ file: 'content' })
    // By now the entries are written, but the draft isn't renamed. An archive under its final name
    // at this point gives `too early`, which fails the test.
    const finish = vi.spyOn(ZipWriter.prototype, 'finish').mockImplementation(async () => {
      throw new Error(existsSync(archive) ? 'too early' : 'disk full')
    })
    onTestFinished(() => finish.mockRestore())

    await expect(exportData({ dataDir }, externalDatabase, archive)).rejects.toThrow('disk full')
    expect(await readdir(outside)).toEqual([])
  })
})

describe('importData', () => {
  /** Where the directory entry of the last file begins. */
  const lastFile = (zip: Buffer) => zip.lastIndexOf('second') - 46
  // Inverts the lowest bit of one byte. In a ZIP directory entry the name starts at byte 46, and
  // the four bytes before it hold the offset of the file's local header, low byte first, so 45
  // hits the highest one.
  const flip = (offset: (zip: Buffer) => number) => (zip: Buffer) =>
    zip.map((byte, index) => (index === offset(zip) ? byte ^ 1 : byte))

  it.each([
    // Random bytes are stored as they are, so a changed one still inflates.
    ['a changed byte of content', flip((zip) => zip.indexOf('second') + 100), '已损坏'],
    ['a changed name', flip((zip) => lastFile(zip) + 46), '已损坏'],
    ['a changed offset', flip((zip) => lastFile(zip) + 45), '已损坏'],
    ['a broken directory', flip(lastFile), '已损坏'],
    ['a comment', (zip: Buffer) => Buffer.concat([zip, Buffer.from('hello')]), '这不是墨萤导出的备份。'],
    ['nothing in it', () => Buffer.alloc(0), '这不是墨萤导出的备份。'],
  ])('restores nothing of an archive with %s', async (_, damage, message) => {
    // `first` sorts before `second`, so when the content of `second` proves damaged, a good file
    // is already restored and has to be removed again.
    const { dataDir, outside, archive } = await dataFolder({ first: 'good', second: randomBytes(1000) })
    await exportData({ dataDir }, externalDatabase, archive)
    await writeFile(archive, damage(await readFile(archive)))

    await expect(importData(archive, join(outside, 'data'))).rejects.toThrow(message)
    expect(await readdir(join(outside, 'data'))).toEqual([])
  })

  it('gives up before it has filled the disk', async () => {
    const { dataDir, outside, archive } = await dataFolder({ file: 'content' })
    await exportData({ dataDir }, externalDatabase, archive)
    // Mocked after the export, which asks for room as well and would fail with 507.
    const hasRoom = vi.spyOn(diskRoom, 'hasRoom').mockResolvedValue(false)
    onTestFinished(() => hasRoom.mockRestore())

    await expect(importData(archive, join(outside, 'data'))).rejects.toThrow('磁盘快满了')
    expect(await readdir(join(outside, 'data'))).toEqual([])
  })

  it('writes nothing outside its folder, and nothing into one that is in use', async () => {
    const { dataDir, outside, archive } = await dataFolder({ precious: 'content' })
    const file = await open(archive, 'w')
    const zip = new ZipWriter(file)
    // From `data` this leads to `data-escaped` beside it. That path begins with the path of
    // `data`, so comparing plain prefixes would take it for inside.
    await zip.add('../data-escaped', ['x'], new Date(0))
    await zip.finish()
    await file.close()

    await expect(importData(archive, join(outside, 'data'))).rejects.toThrow('备份中的文件路径不正确。')
    // Refused before the `try` whose failure empties the folder, or `precious` would be deleted.
    await expect(importData(archive, dataDir)).rejects.toThrow('恢复目录必须为空。')
    expect((await readdir(outside)).sort()).toEqual(['backup.zip', 'data'])
    expect(await readdir(dataDir)).toEqual(['precious'])
  })
})

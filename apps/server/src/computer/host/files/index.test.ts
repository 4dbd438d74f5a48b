/*
 * Sends file requests through `hostFile` to a home folder on a real disk, then checks the answer
 * and what the disk holds afterwards. The tests get their home and host from `disk`, and mostly
 * write paths as a caller would, beginning with "~/". Refusals are compared with the text tables,
 * so a request refused for the wrong reason fails too. Deleting a file or a folder with contents
 * takes two calls: a plan, and then a request that hands this plan back as `expect`. Tests that
 * need a second volume, root rights or `ffmpeg` are skipped where these are lacking.
 */
import { execFileSync } from 'node:child_process'
import * as fs from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { MAC_PROGRAMS, macHome } from '../../../../test/mac/index.ts'
import { workbook, zip } from '../../../../test/office.ts'
import { lacks } from '../../../../test/programs.ts'
import type { FileRequest } from '../../service/file-request.ts'
import { sipsImages } from '../image-darwin.ts'
import { darwinShell } from '../shell-darwin.ts'
import { deletePlan } from './deletion.ts'
import type { HostFiles } from './guards.ts'
import { hostFile } from './index.ts'

/**
 * The operations' texts are spread last, so they win where both levels have the same name.
 */
const texts = { ...zhCN.computerHost, ...zhCN.computerHost.operations }
type More = Partial<FileRequest>

/**
 * Builds a home and the host that works on it. `programs` can be replaced, so that a test can take
 * one program away.
 */
function disk(files: Record<string, string> = {}, programs = MAC_PROGRAMS) {
  const made = macHome(files)
  const { home, at } = made
  // This changes the environment of the whole test process, hence the undoing when the test
  // finishes.
  vi.stubEnv('HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const shell = darwinShell(programs)
  // The home is the only root here, so whatever lies beside it counts as outside.
  const host: HostFiles = {
    shell,
    images: sipsImages(programs.sips),
    access: {
      home,
      roots: [home],
      protected: [...shell.protectedPaths(home), at('app/café')],
      autorun: shell.autorunPlaces(home, {}),
      agents: [at('.gnupg/S.gpg-agent')],
    },
  }
  // `more` is spread last and adds the fields that only some operations take, such as `to`, `find`
  // or `expect`.
  const ask = (operation: FileRequest['operation'], path: string, more: More = {}) =>
    hostFile({ operation, path, ...more }, host)
  // Calls `deletePlan` directly because `hostFile` widens its answer to `object`, while a plan has
  // to fit the `expect` field of a later request.
  const plan = (path: string, kind: FileRequest['kind']) => deletePlan({ operation: 'delete_plan', path, kind }, host)
  // `existsSync` follows links, so a link whose target is missing counts as absent.
  return { ...made, host, ask, plan, has: (path: string) => fs.existsSync(at(path)) }
}

// A row holds the operation, the path, a function that makes the expected message from that path,
// and further request fields. Where the message names something else, such as the target of a
// copy, the row's function ignores the path.
test('every refusal names its reason and leaves the disk as it was', async () => {
  // The sizes are one byte over the limit of 262,144. "../beside" lies next to the home, outside
  // the root, and "proj" has a ".git" folder to make it a repository.
  const { ask, at, put, home } = disk({
    ...{
      'a.txt': 'x x',
      big: 'x'.repeat(262_145),
      'b.pdf': '%PDF-'.padEnd(262_145),
      'proj/hooks/run': '',
      'proj/.git/modules/': '',
      '.ssh/config': '',
    },
    ...{ 'Library/Keychains/login': '', 'app/café/key': '', '.config/git/ignore': '', '.gnupg/': '', '../beside': '' },
  })
  // These have no content that could be taken for plain text, and "scan" has no extension either:
  // its three bytes match a signature in `images.ts`, so the refusal to overwrite it must come
  // from the content.
  put('scan', Buffer.from([0xff, 0xd8, 0xff]))
  put('letter.doc', Buffer.from([0xd0, 0xcf, 0x11, 0xe0]))
  put('plan.pages', zip({ a: '' }))
  // "out" leads to an existing file outside the root and "dangling" to a missing one. Writing
  // through "dangling" would create a file out there, so it's refused as outside, whereas
  // `create_file` stops at the link itself and says that it exists.
  fs.symlinkSync('../beside', at('out'))
  fs.symlinkSync('../not-yet', at('dangling'))
  fs.symlinkSync('.ssh', at('keys'))
  fs.symlinkSync(at('proj'), at('proj/hooks/link'))
  const outside = (path: string) => texts.outsideRoots(path, [home])
  const FOLDER: More = { kind: 'delete_directory' }
  const cases: [FileRequest['operation'], string, (path: string) => string, More?][] = [
    ['read', 'a.txt', texts.notAbsolute],
    ['read', '~bob/a.txt', texts.notAbsolute],
    ['read', '~/a\0', () => texts.badPath],
    ['read', '~/../beside', outside],
    ['read', '~/out', outside],
    ['write', '~/dangling', outside],
    ['read', '~/library/KEYCHAINS/login', texts.protectedPath],
    ['read', '~/app/CAFE\u0301/key', texts.protectedPath],
    ['read', '~/proj', texts.notAFile],
    ['write', '~/proj', texts.notAFile],
    ['read', '~/big', () => texts.tooLarge(262_144)],
    ['read', '~/b.pdf', () => texts.pdfAsText(`'${at('b.pdf')}'`)],
    ['read_pdf', '~/a.txt', () => texts.notPdf],
    ['write_pdf', '~/a.pdf', () => texts.notPdf, { base64: 'AAAA' }],
    ['write', '~/b.pdf', texts.documentAsText],
    ['write', '~/scan', texts.documentAsText],
    ['write', '~/letter.doc', texts.documentAsText],
    ['write', '~/plan.pages', texts.documentAsText],
    ['write', '~/.ZSHRC', texts.autorunPath],
    ['write', '~/keys/config', texts.autorunPath],
    ['write', '~/.gnupg/S.gpg-agent', texts.agentInside],
    ['write_pdf', '~/.ssh/a.pdf', texts.autorunPath, { base64: btoa('%PDF-') }],
    ['mkdir', '~/new/.git/objects', texts.autorunPath],
    ['create_directory', '~/a.txt', texts.exists],
    ['create_file', '~/proj/.git/config', texts.autorunPath],
    ['create_file', '~/dangling', texts.exists],
    ['create_file', '~/new/a', texts.noFolder],
    ['write', '~/new/a.txt', texts.noFolder],
    ['read', '~/new/a.txt', texts.missing],
    ['list', '~/new', texts.missing],
    ['edit', '~/.ssh/config', texts.autorunPath, { find: 'a' }],
    ['edit', '~/a.txt', () => texts.ambiguous(2), { find: 'x' }],
    ['edit', '~/a.txt', () => texts.notFound, { find: 'y' }],
    ['edit', '~/a.txt', () => texts.tooLarge(262_144), { find: ' ', replace: '汉'.repeat(90_000) }],
    ['copy', '~/a.txt', () => texts.needsTarget, { to: ' ' }],
    ['copy', '~/a.txt', () => texts.exists('~/big'), { to: '~/big' }],
    ['copy', '~/a.txt', () => texts.autorunPath('~/.zshrc'), { to: '~/.zshrc' }],
    ['copy', '~/out', outside, { to: '~/b' }],
    ['copy', '~/app', texts.managed, { to: '~/b' }],
    ['move', '~/proj', texts.intoItself, { to: '~/proj/sub' }],
    ['move', '~/a.txt', texts.intoItself, { to: '~/a.txt' }],
    ['move', '~/.ssh/config', texts.autorunPath, { to: '~/b' }],
    ['move', '~/.config', texts.autorunInside, { to: '~/b' }],
    ['copy', '~/proj/hooks', () => texts.autorunPath('~/proj/.git/hooks'), { to: '~/proj/.git/hooks' }],
    ['move', '~/proj/hooks/link', () => texts.autorunPath('~/proj/.git/modules/a'), { to: '~/proj/.git/modules/a' }],
    ['copy', '~/proj/hooks', () => texts.autorunPath('~/proj/.git/worktrees/link'), { to: '~/proj/.git/worktrees' }],
    ['rename', '~/a.txt', () => texts.badName('../b'), { to: '../b' }],
    ['trash', '~', texts.managed],
    ['trash', '~/Library', texts.managed],
    ['trash', '~/*.txt', texts.noWildcards],
    ['trash', '~/a.txt/b', texts.missing],
    ['trash', '~/.ssh', texts.autorunPath],
    ['trash', '~/.gnupg', texts.agentInside],
    ['delete_plan', '~/.ssh', texts.autorunPath, FOLDER],
    ['delete_plan', '~/.config', texts.autorunInside, FOLDER],
    ['delete_plan', '~/keys', texts.notDirectory, FOLDER],
    ['delete_plan', '~/proj', texts.isDirectory, { kind: 'delete_file' }],
    ['delete_file', '~/a.txt', () => texts.needsApproval],
    ['delete_directory', '~/proj', () => texts.needsApproval],
    ['delete_empty_directory', '~/proj', texts.notEmpty],
    ['tree', '~/a.txt', texts.notDirectory],
  ]
  // Prints path, size and modification time of everything from the folder above the home. Files
  // left beside the home show up, and so does a file rewritten with the same length.
  const state = () => execFileSync('find', [at('..'), '-printf', '%p %s %T@\n'], { encoding: 'utf8' })
  const before = state()
  // The rows share one disk and run in turn, so a row that changed something could disturb those
  // after it.
  for (const [operation, path, reason, more] of cases) {
    // A request that wrongly succeeds gives its answer here, which then fails the match on `name`.
    // The soft expectation lets the remaining rows run.
    const answer = await ask(operation, path, more).catch((error: unknown) => error)
    expect.soft(answer, `${operation} ${path}`).toMatchObject({ name: 'HostPathError', message: reason(path) })
  }
  expect(state()).toBe(before)
})

// Below ".git/modules", the folder "kit/hooks" would become "sub/hooks", where git looks for
// hooks. The refusal names this inner path and not the target. Moved to an ordinary folder of the
// same project, "kit" is accepted.
test('a folder brings no hook into a repository', async () => {
  const { ask, has } = disk({ 'kit/hooks/run': '', 'proj/.git/modules/': '' })
  const to = '~/proj/.git/modules/sub'
  await expect(ask('move', '~/kit', { to })).rejects.toThrow(texts.autorunPath(`${to}/hooks`))
  await ask('move', '~/kit', { to: '~/proj/sub' })
  expect(has('proj/sub/hooks/run')).toBe(true)
})

test('writing and editing keep a file’s mode, its byte-order mark and the replacement as it stands', async () => {
  const { ask, at, text } = disk({ 'a.txt': '\ufeffx x' })
  fs.chmodSync(at('a.txt'), 0o666)
  // In a JavaScript replacement pattern "$&" means the matched text, so a plain `replace` would
  // turn "x" into "x$". The expected text shows "$&$" taken literally, twice.
  expect(await ask('edit', '~/a.txt', { find: 'x', replace: '$&$', all: true })).toEqual({
    path: at('a.txt'),
    replacements: 2,
  })
  expect([text('a.txt'), fs.statSync(at('a.txt')).mode & 0o777]).toEqual(['\ufeff$&$ $&$', 0o666])
  // The byte-order mark stays in the file but isn't part of the text that a read returns.
  expect(await ask('read', '~/a.txt')).toEqual({ path: at('a.txt'), text: '$&$ $&$' })

  // Exactly the limit is still accepted; the refusals above cover one byte more.
  await ask('write', '~/full', { text: 'x'.repeat(262_144) })
  expect(fs.statSync(at('full'))).toMatchObject({ mode: 0o100644, size: 262_144 })
})

// Both rows spell the same two characters, so the reads must agree on the text and differ only in
// the encoding they name. An edit is refused, since it works on UTF-8 only.
test.each([
  ['gb18030', [0xba, 0xba, 0xd7, 0xd6]],
  ['utf-16le', [0xff, 0xfe, 0x49, 0x6c, 0x57, 0x5b]],
])('a text in %s is read, and says so, but isn’t edited', async (encoding, bytes) => {
  const { ask, at, put } = disk()
  put('text', Buffer.from(bytes))
  const message = texts.otherEncoding('~/text', encoding)
  expect(await ask('read', '~/text')).toEqual({ path: at('text'), message, text: '汉字' })
  await expect(ask('edit', '~/text', { find: '汉' })).rejects.toThrow(texts.notUtf8('~/text', encoding))
  // Bytes that pass for no known encoding are refused instead of being returned garbled.
  put('program', Buffer.from([0x7f, 0x80, 0xff]))
  await expect(ask('read', '~/program')).rejects.toThrow(texts.notText('~/program'))
})

test('links are copied as they are stored, and moved or trashed themselves', async () => {
  const { ask, at, text, has } = disk({ 'proj/a': 'a' })
  fs.symlinkSync('a', at('proj/link'))
  // The link inside keeps its stored target "a", and so leads to "second/a" in the copy, not back
  // into "proj".
  await ask('copy', '~/proj', { to: '~/second' })
  expect(fs.readlinkSync(at('second/link'))).toBe('a')
  // A link that is itself the source is followed: the copy is an ordinary file.
  await ask('copy', '~/proj/link', { to: '~/plain' })
  expect(fs.lstatSync(at('plain')).isFile()).toBe(true)
  // Only the case changes. On a disk that ignores case the new name already finds this very entry,
  // which must not count as taken.
  expect(await ask('rename', '~/proj/link', { to: 'LINK' })).toEqual({ from: at('proj/link'), to: at('proj/LINK') })
  await ask('trash', '~/proj/LINK')
  expect([text('proj/a'), has('proj/LINK'), fs.readlinkSync(at('.Trash/LINK'))]).toEqual(['a', false, 'a'])
})

/**
 * A file system in memory on Linux. A plain rename can't cross from one file system to another, so
 * the move has to take the longer way.
 */
const OTHER_VOLUME = '/dev/shm'

test.skipIf(!fs.existsSync(OTHER_VOLUME))('a move to another volume copies, then removes', async () => {
  const { ask, host, has } = disk({ 'proj/a': 'a' })
  const there = fs.mkdtempSync(`${OTHER_VOLUME}/kelvarn-test-`)
  onTestFinished(() => fs.rmSync(there, { recursive: true }))
  // `ask` holds this same `host` object, so the added root counts from the next request on.
  host.access.roots = [...host.access.roots, there]
  await ask('move', '~/proj', { to: `${there}/proj` })
  expect([fs.readFileSync(`${there}/proj/a`, 'utf8'), has('proj')]).toEqual(['a', false])
})

test('a copy of more than 2 GiB is left to a background command', async () => {
  const { ask, at } = disk({ 'films/a': '' })
  // Lengthening a file this way leaves a hole, so 2,147,483,649 bytes take up hardly any space.
  // The folder is refused as well, so its contents are measured.
  fs.truncateSync(at('films/a'), 2 * 1024 ** 3 + 1)
  for (const path of ['~/films', '~/films/a']) {
    await expect(ask('copy', path, { to: '~/b' })).rejects.toThrow(texts.copyTooLarge(path))
  }
})

test('without the trash program the system is asked by a script, and a failure is told', async () => {
  const { ask, has, at } = disk({ a: '', b: '' }, { ...MAC_PROGRAMS, trash: '/nowhere' })
  await ask('trash', '~/a')
  expect(has('.Trash/a')).toBe(true)
  // With the Trash folder gone the script has nowhere to put the file, which brings about the
  // failure.
  fs.renameSync(at('.Trash'), at('gone'))
  await expect(ask('trash', '~/b')).rejects.toThrow(texts.trashFailed('~/b'))
})

test('a deletion takes only what its plan has found', async () => {
  const { ask, plan, at, put, has } = disk({ 'old/sub/a': 'abc', file: '', other: '', 'kept/a': '' })
  fs.symlinkSync(at('kept'), at('old/link'))
  // The three entries are "sub", "sub/a" and "link". The link isn't followed, so "kept/a" isn't
  // counted, and the three bytes are those of "abc".
  const first = await plan('~/old', 'delete_directory')
  expect(first).toMatchObject({ display: '~/old', target: 'directory', entries: 3, bytes: 3, partial: false })
  // Renaming leaves three entries and three bytes, so comparing the totals alone wouldn't notice
  // the change.
  fs.renameSync(at('old/sub/a'), at('old/sub/b'))
  await expect(ask('delete_directory', '~/old', { expect: first })).rejects.toThrow(texts.contentsChanged('~/old'))
  await ask('delete_directory', '~/old', { expect: await plan('~/old', 'delete_directory') })
  expect([has('old'), has('kept/a')]).toEqual([false, true])

  const planned = await plan('~/file', 'delete_file')
  // Another file now has the planned name, and both are empty: path and size are the same, yet the
  // old plan no longer holds.
  fs.renameSync(at('other'), at('file'))
  await expect(ask('delete_file', '~/file', { expect: planned })).rejects.toThrow(texts.targetChanged('~/file'))
  await ask('delete_file', '~/file', { expect: await plan('~/file', 'delete_file') })
  put('empty/')
  await ask('delete_empty_directory', '~/empty')
  expect([has('file'), has('empty')]).toEqual([false, false])
})

test.skipIf(process.getuid?.() !== 0)('a deletion never reaches a volume that is mounted inside', async () => {
  const { ask, plan, at } = disk({ 'old/disk/': '' })
  // Planned before the mount, so this plan knows nothing of the other volume. The deletion has to
  // look again for itself, and a plan marked `partial` doesn't get round that.
  const earlier = await plan('~/old', 'delete_directory')
  execFileSync('mount', ['-t', 'tmpfs', 'tmpfs', at('old/disk')])
  try {
    await expect(plan('~/old', 'delete_directory')).rejects.toThrow(texts.otherDisk('~/old'))
    for (const found of [earlier, { ...earlier, partial: true }]) {
      await expect(ask('delete_directory', '~/old', { expect: found })).rejects.toThrow(texts.otherDiskNow('~/old'))
    }
  } finally {
    // Has to happen even when an expectation fails, or the volume would stay mounted in the test's
    // home.
    execFileSync('umount', [at('old/disk')])
  }
})

test('listings put folders first; a tree keeps its limits and stays out of what is protected', async () => {
  const { ask, put } = disk({ a: 'abc', 'z/1/2/3': '', 'Library/Keychains/login': '' })
  const named = (...names: string[]) => ({ entries: names.map((name) => ({ name })) })
  expect(await ask('list', '~')).toMatchObject(named('.Trash', 'Library', 'z', 'a'))
  // The depth of 5 is lowered to 3, so the file "z/1/2/3" at the fourth level is missing without
  // counting as truncated. "Keychains" is shown as protected, but "login" inside it isn't. Unlike
  // the list, the tree doesn't put folders first.
  expect(await ask('tree', '~', { depth: 5 })).toMatchObject({
    depth: 3,
    truncated: false,
    entries: [
      { path: 'a', type: 'file', size: 3 },
      { path: 'Library' },
      { path: 'Library/Keychains', protected: true, modifiedAt: '' },
      ...['z', 'z/1', 'z/1/2'].map((path) => ({ path, type: 'directory' })),
    ],
  })
  // Makes 1001 files. The list refuses them all, while the tree stops at 500 entries and says so.
  // Their names begin with a dot, hence `hidden` below.
  for (let n = 0; n <= 1000; n++) put(`many/.${n}`)
  await expect(ask('list', '~/many')).rejects.toThrow(texts.tooManyEntries)
  expect(await ask('tree', '~', { depth: 2, hidden: true })).toMatchObject({
    truncated: true,
    entries: { length: 500 },
  })
})

test.skipIf(lacks('ffmpeg', 'ffprobe'))('pictures are known by their bytes, and fitted for the model', async () => {
  // Begins with "BM" like a bitmap and is longer than 18 bytes, but the four bytes from the
  // seventh on aren't zero, so `isImage` takes it for text.
  const { ask, at, put } = disk({ 'cars.png': 'BMW and other makes of cars' })
  const draw = (name: string, size: string) => {
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', `color=s=${size}`, '-frames:v', '1', at(name)])
    return ask('read', `~/${name}`)
  }
  expect(await draw('small.png', '80x60')).toMatchObject({
    image: { mimeType: 'image/png', copied: false, base64: fs.readFileSync(at('small.png'), 'base64') },
  })
  // "/9j/" is base64 for the bytes ff d8 ff, with which a JPEG begins.
  const copy = { mimeType: 'image/jpeg', copied: true, base64: expect.stringMatching(/^\/9j\//) }
  // The longer side is halved from 2048 to 1024, and the other follows from 1536 to 768.
  expect(await draw('large.png', '2048x1536')).toMatchObject({
    image: { ...copy, width: 1024, height: 768, original: { width: 2048, height: 1536, format: 'png' } },
  })
  // Small enough already, but a bitmap is converted all the same and keeps its width.
  expect(await draw('small.bmp', '20x20')).toMatchObject({ image: { ...copy, width: 20 } })
  expect(await ask('read', '~/cars.png')).toHaveProperty('text')
  // The signature makes it a picture, but nothing follows that could be decoded.
  put('broken', Buffer.from([0xff, 0xd8, 0xff]))
  await expect(ask('read', '~/broken')).rejects.toThrow(texts.badImage('~/broken'))
})

test('an office document is read as its text, cut with a notice, and never overwritten with plain text', async () => {
  const { ask, at, put } = disk({ 'broken.xlsx': '' })
  put('long.xlsx', workbook(`<row><c t="str"><v>${'x'.repeat(100_000)}</v></c></row>`))
  const message = texts.officeCut('~/long.xlsx', 65_536)
  // The heading counts towards the 65,536 characters: its 9 leave room for 65,527 of the cell's
  // 100,000.
  expect(await ask('read', '~/long.xlsx')).toEqual({
    path: at('long.xlsx'),
    truncated: true,
    message,
    text: '## 工作表 1\n'.padEnd(65_536, 'x'),
  })
  // The text sits in a tracked insertion, so two notices are due, the one on tracked changes
  // first. The name contains a space, which is why the path in the notice is quoted.
  put('租约 2.docx', zip({ 'word/document.xml': `<w:p><w:ins><w:t>${'x'.repeat(100_000)}</w:t></w:ins></w:p>` }))
  expect(await ask('read', '~/租约 2.docx')).toMatchObject({
    truncated: true,
    message: `${texts.officeTracked('~/租约 2.docx', `'${at('租约 2.docx')}'`)}\n${texts.officeCut('~/租约 2.docx', 65_536)}`,
  })
  await expect(ask('read', '~/broken.xlsx')).rejects.toThrow(texts.badOffice('~/broken.xlsx'))
  // No such file exists, so the extension alone decides, whatever its case.
  for (const operation of ['write', 'create_file'] as const) {
    await expect(ask(operation, '~/new.XLSX')).rejects.toThrow(texts.officeAsText('~/new.XLSX'))
  }
  await expect(ask('edit', '~/long.xlsx', { find: 'x' })).rejects.toThrow(texts.officeAsText('~/long.xlsx'))
})

// The lock's name holds the document's whole name, or the name without its first character.
test.each(['~$预算表.xlsx', '~$算表.xlsx', '.~lock.预算表.xlsx#'])(
  '"%s" tells that the document is open',
  async (lock) => {
    const { ask, put } = disk({ [lock]: '' })
    // The second document has no lock of its own and must get no notice.
    for (const name of ['预算表.xlsx', '名单.xlsx']) put(name, workbook(''))
    expect(await ask('read', '~/预算表.xlsx')).toHaveProperty('message', texts.officeOpen)
    expect(await ask('read', '~/名单.xlsx')).not.toHaveProperty('message')
  },
)

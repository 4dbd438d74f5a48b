/*
 * Tests the PDF library twice: directly through `Files`, and over HTTP through `fileRoutes` behind
 * the whole app. `library` builds a store, an `Auth` and a `Files` on one config for each test,
 * and `api` puts the app with a session token on top of them. The tests look at three things
 * together: the record, the bytes on disk and the link, since an import must keep them in step.
 * Two documents, one blank and one filled in for Ada, are made once and shared, so no test may
 * change their bytes.
 */
import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { inTimeZone } from '@assistant/domain/date-time'
import { createSamplePdf, fillPdf } from '@assistant/integrations/pdf'
import { MAX_PDF_BYTES } from '@assistant/integrations/pdf/limits'
import { Hono } from 'hono'
import { beforeAll, describe, expect, it } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { testConfig } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { Auth } from '../access/auth.ts'
import { createHttpApp } from '../http/app.ts'
import type { AppEnv } from '../http/env.ts'
import { DEFAULT_OWNER } from '../identity.ts'
import { localTimeZone } from '../util/time.ts'
import { deterministicFileId, type FileRecord, Files, sanitizeFileName } from './files.ts'
import { fileRoutes } from './routes.ts'

let blank: Uint8Array
let signedByAda: Uint8Array

// The two documents differ in size and in the first field's value, which lets a test tell which of
// them was stored.
beforeAll(async () => {
  blank = await createSamplePdf()
  signedByAda = await fillPdf(blank, { participant_name: 'Ada' })
})

async function library() {
  const store = await emptyStore()
  const config = testConfig({ mode: 'sample' })
  const auth = new Auth(store, config, 'signing key')
  const folder = join(config.dataDir, 'files')
  // The folder is first created by an import, so until then there is nothing to read and the
  // answer is an empty list.
  const onDisk = async () => (existsSync(folder) ? readdir(folder) : [])
  return { store, config, auth, onDisk, files: new Files(store, config, auth) }
}

describe('Files', () => {
  it('keeps each import as a private file of its owner', async () => {
    const { files } = await library()
    const first = await files.import('ada', 'a.pdf', blank, 'mail')
    const second = await files.import('ada', 'a.pdf', blank, 'mail')

    expect(first).toMatchObject({ name: 'a.pdf', size: blank.length, pageCount: 2, source: 'mail' })
    // `import` yields a signed link, while the stored record has an empty `url`; apart from that
    // the two must agree.
    expect(await files.get('ada', first.id)).toEqual({ ...first, url: '' })
    // The mask leaves only the permission bits, without the file type. 0o600 lets the system user
    // who runs the server read and write, and nobody else.
    expect((await stat(files.pathFor(first.id))).mode & 0o777).toBe(0o600)
    // Only the path of each link is compared, because the signature isn't predictable here. The
    // later import comes first.
    expect((await files.list('ada')).map(({ url }) => new URL(url).pathname)).toEqual(
      [second, first].map(({ id }) => `/api/files/${id}/content`),
    )
    // Another owner gets the same 404 as for an id that doesn't exist, so the answer doesn't
    // reveal the file.
    await expect(files.bytes('bob', first.id)).rejects.toMatchObject({ status: 404 })
  })

  it('tells whoever knows only a name which files there are, where they are from, and which one is newer', async () => {
    const { files, store } = await library()
    await expect(files.find('ada', '收款')).rejects.toMatchObject({ status: 404, message: '文件库里还没有 PDF。' })
    const kept = [
      { id: deterministicFileId('ada', 'own'), name: '收款信息.pdf', source: '你上传的' },
      // Saved within one millisecond, they are listed by id.
      { id: '0-theirs', name: '收款信息.pdf', source: 'Gmail · 更新' },
      { id: 'newest', name: 'Rechnung.pdf', source: 'Gmail · Bill' },
    ]
    const createdAt = '2026-12-31T07:01:55.000Z'
    // Written straight into the store, past `import`, so that the test can choose the ids and give
    // all three the same time. No PDF is needed, as `find` reads records only.
    for (const file of kept) await store.put('ada', 'files', { ...file, createdAt })

    const [own] = kept
    // Computed in the zone of the machine, as the message is, so the test holds wherever it runs.
    const savedAt = inTimeZone(createdAt, localTimeZone())
    const listed = `
收款信息.pdf（id：0-theirs，来源：Gmail · 更新，存入时间：${savedAt}）
收款信息.pdf（id：${own?.id}，来源：你上传的，存入时间：${savedAt}）
Rechnung.pdf（id：newest，来源：Gmail · Bill，存入时间：${savedAt}）
`
    // The leading space and the capital extension still match both names, because `find` trims and
    // lowercases what it is given. `toThrow` looks for the text within the message, so these three
    // lines must stand together in this order.
    await expect(files.find('ada', ' 收款信息.PDF')).rejects.toThrow(listed)
    expect(await files.find('ada', own?.id ?? '')).toMatchObject({ source: own?.source })
    // Bob's refusal lists from Bob's records alone and must not mention Ada's file.
    await expect(files.find('bob', own?.id ?? '')).rejects.not.toThrow('收款信息')
  })

  it('gives racing imports of one key one file, described as it is stored', async () => {
    const { files, onDisk } = await library()
    // Both calls look for a record before either has stored one, so the early return in `import`
    // doesn't help. Creating the file decides the race. The bytes differ on purpose: with equal
    // ones, a loser that described its own document would go unnoticed.
    const racing = [blank, signedByAda].map((bytes) => files.import('ada', 'a.pdf', bytes, 'mail', { key: 'k' }))
    const records = await Promise.all(racing)

    const stored = await files.get('ada', deterministicFileId('ada', 'k'))
    expect(records.map((record) => ({ ...record, url: '' }))).toEqual([stored, stored])
    // Ties the record to the bytes on disk, whichever import won.
    expect(stored.size).toBe((await files.bytes('ada', stored.id)).length)
    expect(await onDisk()).toEqual([`${stored.id}.pdf`])
    // The owner is hashed together with the key, so Bob's `k` leads to another id.
    expect((await files.import('bob', 'a.pdf', blank, 'mail', { key: 'k' })).id).not.toBe(stored.id)
  })

  it('describes a file that lost its record when its key comes again', async () => {
    const { files, store } = await library()
    const { id } = await files.import('ada', 'a.pdf', signedByAda, 'mail', { key: 'k' })
    // Leaves the PDF on disk without a record, as a stop between the two writes of `import` would.
    await store.remove('ada', 'files', id)

    const healed = await files.import('ada', 'a.pdf', blank, 'mail', { key: 'k' })

    // The second import brings the blank document, but the file is already there, so `#keep`
    // describes the stored one. Its size and Ada's name show that the record follows the disk and
    // not the argument.
    expect(healed).toMatchObject({ id, size: signedByAda.length })
    expect(healed.fields[0]?.value).toBe('Ada')
  })

  it('makes one copy for one key and the same values in any order', async () => {
    const { files } = await library()
    const { id } = await files.import('ada', 'a.pdf', blank, 'mail')

    const copy = await files.fill('ada', id, { participant_name: 'Ada', permission_granted: true }, 'k')
    const again = await files.fill('ada', id, { permission_granted: true, participant_name: 'Ada' }, 'k')
    // `fill` sorts the values by name before they become part of the key, so order has no effect,
    // while one changed value makes another key and another copy.
    const corrected = await files.fill('ada', id, { permission_granted: false, participant_name: 'Ada' }, 'k')

    expect(again.id).toBe(copy.id)
    expect(corrected.id).not.toBe(copy.id)
  })

  it('takes exactly 10 MiB and refuses one byte more', async () => {
    const { files } = await library()
    // Spaces after the end of the document bring it to the wanted size and leave it readable.
    const padded = (size: number) => Buffer.concat([blank, Buffer.alloc(size - blank.length, ' ')])

    // Written out as a number, 10 × 1024 × 1024, so that a change of the constant fails here.
    expect((await files.import('ada', 'a.pdf', padded(MAX_PDF_BYTES), 'mail')).size).toBe(10_485_760)
    await expect(files.import('ada', 'a.pdf', padded(MAX_PDF_BYTES + 1), 'mail')).rejects.toMatchObject({ status: 413 })
  })

  it('tells the user of the limit on pages', async () => {
    const { files } = await library()
    // A single page object, listed 501 times, gives a tiny document too many pages, so the refusal
    // can't come from its size in bytes.
    const objects = [
      '<< /Type /Catalog /Pages 2 0 R >>',
      `<< /Type /Pages /Count 501 /Kids [${'3 0 R '.repeat(501)}] >>`,
      '<< /Type /Page /Parent 2 0 R >>',
    ].map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`)
    const book = Buffer.from(`%PDF-1.7\n${objects.join('')}trailer\n<< /Root 1 0 R >>\n%%EOF\n`)

    const refusal = { status: 422, message: zhCN.computerErrors.pdfPages }
    await expect(files.import('ada', 'a.pdf', book, 'mail')).rejects.toMatchObject(refusal)
  })

  // The second id has the shape of a UUID, but its third group starts with 0 where the pattern
  // asks for 1 to 8.
  it.each(['../access-key', '00000000-0000-0000-8000-000000000000'])('has no path for the id %s', async (id) => {
    // `pathFor` throws at once and returns no promise, hence the function around the call below.
    const { files } = await library()
    expect(() => files.pathFor(id)).toThrow(zhCN.computerErrors.fileNotFound)
  })
})

// The rows cover, in turn, a path with backslashes, control characters inside a name, a name of
// which nothing is left, and the length limit. The limit counts whole characters: an emoji takes
// two UTF-16 units, and a cut by units would keep only 90 of them.
it.each([
  ['C:\\Users\\ada\\表格.pdf', '表格.pdf'],
  ['../a\r\nb.pdf', 'ab.pdf'],
  ['\0\x7f', 'document.pdf'],
  ['😀'.repeat(181), '😀'.repeat(180)],
])('shows the name %j as %j', (name, shown) => {
  expect(sanitizeFileName(name)).toBe(shown)
})

describe('file routes', () => {
  async function api() {
    const { files, config, auth, onDisk } = await library()
    const app = createHttpApp({
      config,
      auth,
      agentConfigured: async () => true,
      onSignIn: async () => {},
      webhooks: new Hono<AppEnv>(),
      google: { callback: async () => {} },
      routes: [['/api', fileRoutes({ files })]],
    })
    const headers = { Authorization: `Bearer ${(await auth.session()).token}` }
    // Sets no content type, so that a form gets its own, with the boundary that the server needs
    // to split it.
    const post = (path: string, body: FormData | string) => app.request(path, { method: 'POST', headers, body })
    return { app, files, post, onDisk }
  }

  // A string becomes a plain text field, which lets a test send `file` without a file in it.
  function form(file: File | string): FormData {
    const data = new FormData()
    data.set('file', file)
    return data
  }

  it('uploads a form, fills a copy and serves it through its link alone', async () => {
    const { app, files, post } = await api()
    const uploaded = await post('/api/files', form(new File([Buffer.from(blank)], '同意书.PDF')))
    const { id } = (await uploaded.json()) as FileRecord

    const filled = await post(`/api/files/${id}/fill`, JSON.stringify({ fields: { participant_name: 'Ada' } }))
    const copy = (await filled.json()) as FileRecord
    // Sent without the session header, so the signature in the link has to be enough.
    const content = await app.request(copy.url)

    expect([uploaded.status, filled.status, content.status]).toEqual([201, 201, 200])
    expect(copy).toMatchObject({ name: '同意书（已填写）.pdf', source: '由「同意书.PDF」填写生成', parentId: id })
    expect(copy.fields[0]?.value).toBe('Ada')
    expect(content.headers.get('Content-Type')).toBe('application/pdf')
    expect(content.headers.get('Content-Disposition')).toBe(`inline; filename*=UTF-8''${encodeURIComponent(copy.name)}`)
    expect(Buffer.from(await content.arrayBuffer())).toEqual(await files.bytes(DEFAULT_OWNER, copy.id))
    // The original still has the uploaded bytes after the filling.
    expect(await files.bytes(DEFAULT_OWNER, id)).toEqual(Buffer.from(blank))
    // Filling a copy again must not add the suffix a second time.
    expect(await files.fill(DEFAULT_OWNER, copy.id, { participant_name: 'Eva' })).toMatchObject({ name: copy.name })
  })

  it('leaves nothing behind of what it refuses', async () => {
    const { files, post, onDisk } = await api()
    const { id } = await files.import(DEFAULT_OWNER, 'a.pdf', blank, 'mail')

    // The requests run one after another. The fourth fails the schema, as 7 is neither text nor a
    // boolean. The fifth passes it and is refused only by the filling itself.
    const answers = [
      await post('/api/files', form('only a text')),
      await post('/api/files', '{}'),
      await post('/api/files', form(new File(['no PDF'], 'a.pdf'))),
      await post(`/api/files/${id}/fill`, JSON.stringify({ fields: { participant_name: 7 } })),
      await post(`/api/files/${id}/fill`, JSON.stringify({ fields: { participant_name: '李雷' } })),
    ]

    expect(answers.map(({ status }) => status)).toEqual([400, 400, 422, 422, 422])
    // Just the import from the start of the test is left, both on disk and in the list.
    expect(await onDisk()).toEqual([`${id}.pdf`])
    expect(await files.list(DEFAULT_OWNER)).toHaveLength(1)
  })
})

/*
 * Runs the artifact and panel routes against a real `Artifacts`, an empty store and a temporary
 * data folder; signing, publishing and `holding` are stubs. Every test begins with its own
 * `server()`, so no records pass from one to the next. Most go the same way: `present` writes a
 * file and makes a card of it, then `content` asks for a version's bytes with chosen headers. Two
 * tests put a socket in front of `content` and let Chromium load the page, since only a browser
 * can show what the headers hold back.
 */
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Files } from '#core/files/files.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { launchChromium } from '../../../test/chromium.ts'
import { temporaryFolder } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { lacks } from '../../../test/programs.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { onSocket } from '../../../test/socket.ts'
import { Artifacts } from './artifacts.ts'
import { artifactRoutes } from './routes.ts'

/**
 * The agent and thread of the cards made here; the list's filters are tested against these two
 * values.
 */
const chat = { agentId: 'default', threadId: 't' }
/** Older ones don't know the header that keeps a page's script from connecting. */
const SHELL_CHROMIUM = 156

async function server() {
  // A system's temporary folder may itself be a symbolic link. Resolved first, the paths joined to
  // it are real ones.
  const [store, dataDir] = [await emptyStore(), realpathSync(temporaryFolder())]
  const artifacts = new Artifacts(store, dataDir, { publish() {} })
  // The suffix shows in an expected URL that the link went through `sign`.
  const auth = { sign: (_owner: string, path: string) => `${path}?signed` }
  // `holding` just runs the work, so a panel can be saved for agent "b" without creating such an
  // agent.
  const routes = artifactRoutes({
    artifacts,
    agents: { holding: (_owner, _id, work) => work() },
    store,
    auth,
    files: new Files(store, { dataDir }, auth),
  })
  // The owner "me" has to be the one that the tests hand to `store` and `artifacts`, or the routes
  // would find nothing.
  const { app, call } = mountRoutes('/api', routes, 'me')

  async function present(name: string, text: string | Buffer) {
    writeFileSync(join(dataDir, name), text)
    return (await artifacts.present('me', { path: join(dataDir, name) }, chat)).artifact.id
  }
  // A version may also be text, so that a malformed one such as "1.5" can be sent.
  const content = (id: string, version: number | string, headers = {}) =>
    app.request(`/api/artifacts/${id}/versions/${version}/content`, { headers })
  return { store, artifacts, call, present, content }
}

test('one list holds artifacts, the PDF library and result documents, the latest first', async () => {
  const { store, call, present } = await server()
  // The record names no agent. The list gives it to the default one, so it shows up for
  // `?agentId=default` and not for "b".
  const pdf = { id: 'pdf', name: '表.pdf', mimeType: 'application/pdf', createdAt: '2020-01-01T00:00:00.000Z' }
  await store.put('me', 'files', pdf)
  await store.put('me', 'agent-artifacts', {
    id: 'doc',
    agentId: 'b',
    summary: '摘要',
    createdAt: '2021-01-01T00:00:00Z',
  })
  // Presented now, so it is newer than the entries of 2020 and 2021 and comes first.
  const id = await present('a.md', 'x')

  const file = { id, source: 'a.md', url: `/api/artifacts/${id}/versions/1/content?signed` }
  const document = { id: 'doc', kind: 'document', summary: '摘要', threadId: null, url: null }
  const library = { id: 'pdf', source: 'files', title: '表.pdf', url: '/api/files/pdf/content?signed' }
  // A thread in the query leaves out the library and the documents altogether, so the last case
  // has the file alone.
  for (const [query, artifacts] of [
    ['', [file, document, library]],
    ['?agentId=default', [file, library]],
    ['?agentId=b', [document]],
    ['?threadId=t', [file]],
  ]) {
    // `toMatchObject` ignores further members of an entry, but not further entries: the arrays
    // must be equally long and in this order.
    expect((await call('GET', `/api/artifacts${query}`)).body).toMatchObject({ artifacts })
  }
})

test.skipIf(lacks('chromium'))('a page runs in a browser, but in no origin, and loads nothing', async () => {
  const { present, content } = await server()
  // Four elements and a `fetch` each try to load something. The title is set once the `fetch` has
  // settled either way, so "origin null" proves both that the inline script ran and that the page
  // has an opaque origin.
  const id = await present(
    'a.html',
    `<link rel="stylesheet" href="/style"><img src="/picture"><iframe src="/frame"></iframe><script src="/script"></script>
    <script>fetch('/data', { mode: 'no-cors' }).catch(() => {}).then(() => { document.title = 'origin ' + origin })</script>`,
  )
  const asked: string[] = []
  // Whatever the path, the answer is the artifact, and the path is noted. A load that got through
  // would thus show in `asked`.
  const { url } = await onSocket((request) => {
    asked.push(new URL(request.url).pathname)
    return content(id, 1)
  })
  const page = await (await launchChromium()).newPage()
  await page.goto(`${url}/page`)
  await expect.poll(() => page.title()).toBe('origin null')
  // The browser asks for the favicon by itself, not on the page's behalf.
  expect(asked.filter((path) => path !== '/favicon.ico')).toEqual(['/page'])
})

test.skipIf(lacks('chromium'))('a page in a card sends nothing by WebRTC either', async ({ skip }) => {
  const browser = await launchChromium()
  // `parseInt` stops at the first dot, so "156.0.1" counts as 156.
  skip(Number.parseInt(browser.version(), 10) < SHELL_CHROMIUM, `needs Chromium ${SHELL_CHROMIUM}, as the shell has it`)
  const heard = vi.fn()
  // Port 0 lets the system choose a free one. It is known only after "listening", and the page
  // below needs it in its STUN address. `heard` is called for each datagram that arrives.
  const socket = createSocket('udp4', heard).bind(0, '127.0.0.1')
  onTestFinished(() => void socket.close())
  await once(socket, 'listening')
  const { present, content } = await server()
  // The data channel gives the offer something to gather candidates for, which is when a STUN
  // server would be asked. "done" is posted when gathering completes and also when the offer
  // fails, so the test ends in both cases.
  const id = await present(
    'a.html',
    `<script>
      const peer = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${socket.address().port}' }] })
      peer.onicegatheringstatechange = () => peer.iceGatheringState === 'complete' && parent.postMessage('done', '*')
      peer.createDataChannel('words')
      peer.createOffer().then((offer) => peer.setLocalDescription(offer)).catch(() => parent.postMessage('done', '*'))
    </script>`,
  )
  // The outer page turns the frame's message into a title, which the test can poll.
  const card = `<script>onmessage = () => { document.title = 'done' }</script><iframe sandbox="allow-scripts" src="/a">`
  const { url } = await onSocket((request) =>
    request.url.endsWith('/a') ? content(id, 1) : new Response(card, { headers: { 'Content-Type': 'text/html' } }),
  )
  const page = await browser.newPage()
  await page.goto(url)
  // Before gathering is over, silence on the socket would prove nothing.
  await expect.poll(() => page.title()).toBe('done')
  expect(heard).not.toHaveBeenCalled()
})

test('a page is confined, named and cached for good; a PDF is not confined', async () => {
  const { present, content } = await server()
  // The name has a quote, brackets and an asterisk, which `encodeURIComponent` leaves as they are;
  // the header below must have them encoded too.
  const page = await content(await present("李's (1)*.html", '<p>'), 1)
  expect(Object.fromEntries(page.headers)).toMatchObject({
    'content-security-policy': expect.stringMatching(/^sandbox allow-scripts; default-src 'none';/),
    'connection-allowlist': '()',
    'content-type': 'text/html; charset=utf-8',
    'content-disposition': "inline; filename*=UTF-8''%E6%9D%8E%27s%20%281%29%2A.html",
    etag: `"${sha256Hex('<p>')}"`,
    'cache-control': 'private, max-age=31536000, immutable',
  })
  expect(await page.text()).toBe('<p>')
  for (const name of ['a.pdf', 'a.mp4']) {
    const { headers } = await content(await present(name, '%PDF'), 1)
    expect([headers.has('content-security-policy'), headers.has('connection-allowlist')]).toEqual([false, false])
  }
})

// The columns are the request's headers, the body and the ETag. A page that is shown gets a script
// put before it and loses its ETag, as the hash is of the stored bytes. A `fetch` ("empty") gets
// those bytes unchanged, and so does a range, even one for an iframe that covers the whole file.
test.each([
  [{ 'Sec-Fetch-Dest': 'iframe' }, /^<script>.+<p>$/s, null],
  [{ 'Sec-Fetch-Dest': 'document' }, /^<script>.+<p>$/s, null],
  [{ 'Sec-Fetch-Dest': 'empty' }, /^<p>$/, `"${sha256Hex('<p>')}"`],
  [{ 'Sec-Fetch-Dest': 'iframe', Range: 'bytes=0-' }, /^<p>$/, `"${sha256Hex('<p>')}"`],
])('a page for %j', async (headers, text, etag) => {
  const { present, content } = await server()
  const response = await content(await present('a.html', '<p>'), 1, headers)
  expect([await response.text(), response.headers.get('etag')]).toEqual([expect.stringMatching(text), etag])
})

// The CSV file needs its encoding in the header. The page has a `<meta>` for it, so its type goes
// without. Text that fits no encoding is still declared as UTF-8.
test.each([
  ['a.csv', '姓名', 'gb18030', 'text/csv; charset=gb18030'],
  ['a.html', '<meta charset="gbk">姓名', 'gb18030', 'text/html'],
  ['a.log', '姓名', 'broken', 'text/plain; charset=utf-8'],
])('%s that is not in UTF-8', async (name, text, encoding, type) => {
  const { present, content } = await server()
  // Node's `Buffer` can't write GB18030, so these bytes are added by hand. That works because the
  // two characters stand last in each text.
  const gbk = Buffer.concat([Buffer.from(text.replace('姓名', '')), Buffer.from([0xd0, 0xd5, 0xc3, 0xfb])])
  // The byte 0xff occurs nowhere in valid UTF-8, so it breaks a text that is otherwise sound.
  const id = await present(name, encoding === 'gb18030' ? gbk : Buffer.from([...Buffer.from(text), 0xff]))
  expect((await content(id, 1)).headers.get('content-type')).toBe(type)
  // One byte tells nothing of an encoding, yet the type must be the same as for the whole file.
  expect((await content(id, 1, { Range: 'bytes=0-0' })).headers.get('content-type')).toBe(type)
})

test('a file is saved with its ending, whatever its title', async () => {
  const { artifacts, present, content } = await server()
  const id = await present('budget.xlsx', 'x')
  // Presenting the same path with other bytes adds version 2 to the same card. The new title has
  // no ending, so ".xlsx" must come from the path.
  const { source } = await artifacts.get('me', id)
  writeFileSync(source, 'y')
  await artifacts.present('me', { path: source, title: '2026 年预算' }, chat)
  expect((await content(id, 2)).headers.get('content-disposition')).toMatch(/%E7%AE%97\.xlsx$/)
})

// "Index.HTML" keeps its ending, as case doesn't count. The dot in "3.5 版说明" is no ending, so
// ".md" is added.
test.each([
  ['web', '行程', '行程.html'],
  ['web', 'Index.HTML', 'Index.HTML'],
  ['markdown', '3.5 版说明', '3.5 版说明.md'],
  ['code', 'a.py', 'a.py'],
] as const)('written content of kind %s and title %s is saved as %s', async (kind, title, name) => {
  const { artifacts, content } = await server()
  // The language has a dot on purpose: were the source of code taken for a path, "a.py" would be
  // saved with ".x" after it.
  const { artifact } = await artifacts.presentContent('me', { kind, text: 'x', title, language: 'c.x' }, chat)
  const disposition = (await content(artifact.id, 1)).headers.get('content-disposition') ?? ''
  expect(decodeURIComponent(disposition)).toBe(`inline; filename*=UTF-8''${name}`)
})

// An end beyond the file is cut to the last byte: of 10 bytes, "8-500" gives 8 to 9. A suffix
// longer than the file gives all of it, still with 206. Several ranges or a malformed one are
// ignored and answered with 200. An empty file has no byte to offer, so even its last one is a
// 416.
test.each([
  ['0123456789', 'bytes=0-3', 206, 'bytes 0-3/10', '0123'],
  ['0123456789', 'bytes=7-', 206, 'bytes 7-9/10', '789'],
  ['0123456789', 'bytes=8-500', 206, 'bytes 8-9/10', '89'],
  ['0123456789', 'bytes=-2', 206, 'bytes 8-9/10', '89'],
  ['0123', 'bytes=-500', 206, 'bytes 0-3/4', '0123'],
  ['0123', 'bytes=-0', 416, 'bytes */4', ''],
  ['0123', 'bytes=4-', 416, 'bytes */4', ''],
  ['0123', 'bytes=2-1', 416, 'bytes */4', ''],
  ['0123', 'bytes=0-1,2-3', 200, null, '0123'],
  ['0123', 'bytes=-', 200, null, '0123'],
  ['', 'bytes=-1', 416, 'bytes */0', ''],
  ['', '', 200, null, ''],
])('of "%s", the range "%s"', async (text, range, ...expected) => {
  const { present, content } = await server()
  const response = await content(await present('a.mp4', text), 1, { Range: range })
  expect([response.status, response.headers.get('content-range'), await response.text()]).toEqual(expected)
})

test('a file has no version 0, and a command no other', async () => {
  const { store, artifacts, present, content } = await server()
  const file = await present('a.md', 'x')
  const command = await artifacts.followCommand('me', { id: 'r', command: 'make' }, chat)
  // The run's output file doesn't exist, and the content of version 0 is still answered with 200
  // below.
  await store.query(
    `insert into command_runs (id, owner, command, cwd, status, output_path) values ('r', 'me', '', '', '', '/absent')`,
  )
  // Files count from 1, and 0 belongs to commands. "1.5" isn't a version at all, hence 422 and not
  // 404.
  const refused = await Promise.all([content(file, 0), content(file, 2), content(command.id, 1), content(file, '1.5')])
  expect(refused.map(({ status }) => status)).toEqual([404, 404, 404, 422])

  // A command's output has no settled size, so the range is ignored, and nothing may be cached.
  const { status, headers } = await content(command.id, 0, { Range: 'bytes=5-9' })
  expect([status, ...['accept-ranges', 'cache-control', 'etag'].map((name) => headers.get(name))]).toEqual([
    200,
    'none',
    'no-store',
    null,
  ])
})

// `{"s":""}` takes 8 bytes, so 65,528 letters make exactly 65,536. The character "字" takes 3
// bytes: 21,843 of them and the 8 make 65,537, one too many, though far fewer characters. The
// "spelt out" case is a backslash followed by "u0000", which holds no NUL and must pass.
test.each([
  ['64 KiB', { s: 'x'.repeat(65_528) }, 200],
  ['more bytes than that', { s: '字'.repeat(21_843) }, 413],
  ['a NUL', { s: '\\\0' }, 400],
  ['a NUL spelt out', { s: '\\u0000' }, 200],
  ['a list', [], 422],
])('a panel state of %s', async (_, state, status) => {
  const { call } = await server()
  expect((await call('PUT', '/api/panel?agentId=b', state)).status).toBe(status)
  // A refused state leaves nothing behind.
  expect((await call('GET', '/api/panel?agentId=b')).body).toEqual({
    agentId: 'b',
    state: status === 200 ? state : null,
  })
  // The panel of "b" must not show up as the default agent's.
  expect((await call('GET', '/api/panel')).body).toEqual({ agentId: 'default', state: null })
})

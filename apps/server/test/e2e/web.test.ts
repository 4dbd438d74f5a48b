/** The web as a user meets it: an agent's search, a page in the remote browser, a post's card, a video as text. */
import type { PostCard } from '@assistant/domain/post-card'
import { createSamplePdf } from '@assistant/integrations/pdf'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DecoratedSession, PageObservation } from '#computer/browser-worker/session.ts'
import type { Transcript } from '#computer/transcripts/records.ts'
import { localKeys } from '#core/access/local-keys.ts'
import type { FileRecord } from '#core/files/files.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { createApp } from '../../src/app.ts'
import { chromiumWorker, launchChromium } from '../chromium.ts'
import { testConfig } from '../config.ts'
import { emptyStore } from '../database.ts'
import { lacks } from '../programs.ts'
import { type Answer, Hold, PROVIDER_KEY } from '../provider.ts'
import { remoteSearchService } from '../search.ts'
import { served, sitesBehindProxy, standInSites, X_POST, xSite } from '../sites.ts'
import { onSocket } from '../socket.ts'
import { generatedMedia, standInVoice } from '../voice.ts'
import { calling, model, newInstallation, SCENARIO, startAndSignIn } from './user.ts'

/**
 * Polling limits for the two waits that span real outside work: a browser's download, and a
 * transcription that resumes after a restart. The check repeats every quarter of a second for up
 * to two minutes.
 */
const PATIENTLY = { timeout: 120_000, interval: 250 }

test("an agent searches through the remote service, and then through its model's provider", SCENARIO, async () => {
  const url = 'https://weather.example/'
  const remote = await remoteSearchService(() => ({ structuredContent: { results: [{ url, excerpts: ['有雨'] }] } }))
  const searchApi = await onSocket(({ url: asked, headers }) => {
    const entitled = asked.endsWith('/v1/tools/search') && headers.get('Authorization') === `Bearer ${PROVIDER_KEY}`
    return Response.json({ results: entitled ? [{ url, summary: '转晴' }] : [] })
  })
  const search = calling('search_web', { objective: '杭州天气', search_queries: ['杭州 天气'] })
  // Each user message takes two answers: a text that also carries the tool call, then the closing
  // words. Both turns make the same call, so a different result can only come from the settings
  // changed between them.
  const provider = await model([
    { text: '我查查。', ...search },
    '今天有雨。',
    { text: '再查查。', ...search },
    '明天转晴。',
  ])
  const env = { ...provider.env, WEB_SEARCH_ENABLED: 'true', WEB_SEARCH_MCP_URL: remote.url }
  const user = await startAndSignIn(await newInstallation(env))
  const page = user.page('t')

  await page.say('今天天气？')
  expect(page.resultOf('search_web')).toMatchObject({ provider: 'parallel', results: [{ url, excerpts: ['有雨'] }] })

  const { profile } = provider.model({ apiKeyRef: 'env:OPENAI_API_KEY' })
  await user.call('PUT', '/models', {
    profiles: [profile, { ...profile, id: 'search', baseUrl: `${searchApi.url}/v1` }],
    roles: { chat: profile.id, task: profile.id, summary: profile.id, search: 'search' },
  })
  await page.say('明天呢？')
  // The provider's single `summary` string has to arrive in the same shape as the remote service's
  // results, as a list with one excerpt.
  expect(page.resultOf('search_web')).toMatchObject({ provider: 'deepseek', results: [{ url, excerpts: ['转晴'] }] })
  await user.stopServer()
})

test.skipIf(lacks('chromium'))('an agent reads a page, and the user goes on there to a PDF', SCENARIO, async () => {
  const pdf = await createSamplePdf()
  const form = `<title>表格</title><p>输入姓名，按回车下载。</p>
    <form action="/form.pdf"><input name="name" style="position: fixed; inset: 50% 0 0 50%"></form>`
  // One handler plays both pages. Without a name in the query it serves the form; submitting the
  // form adds the name and gets the PDF as a download. The query decodes to "Li Lei", so the file
  // is called "Li Lei.pdf".
  const site = await onSocket(({ url }) => {
    const name = new URL(url).searchParams.get('name')
    if (name === null) return served(form, 'text/html; charset=utf-8')
    return served(pdf, 'application/pdf', { headers: { 'Content-Disposition': `attachment; filename="${name}.pdf"` } })
  })
  const chromium = await launchChromium()
  // The model gets this array while it is still empty, and the test pushes answers just before
  // each message. It must stay the same array; assigning a new one would leave the model without
  // answers.
  const answers: (Answer | string)[] = []
  const provider = await model(answers)
  const worker = await chromiumWorker(chromium)
  const user = await startAndSignIn(await newInstallation({ ...provider.env, ...worker }))
  const chat = user.page('t')

  answers.push({ text: '我看看。', ...calling('browse_web', { url: 'file:///etc/passwd' }) }, '打不开。')
  await chat.say('读一下这个文件')
  // `toEqual` compares the whole result, so a refused scheme must give the error alone, with no
  // session or page text beside it.
  expect(chat.resultOf('browse_web')).toEqual({ error: zhCN.computerErrors.browserScheme })
  answers.push({ text: '我看看。', ...calling('browse_web', { url: site.url }) }, '要输入姓名。')
  await chat.say('这页写了什么？')
  // The session id differs from run to run, so it is split off before the comparison. It then
  // leads to the console of the very page that the agent opened.
  const { sessionId, ...read } = chat.resultOf('browse_web') as PageObservation
  expect(read).toMatchObject({ title: '表格', text: '输入姓名，按回车下载。' })

  const texts = zhCN.computerErrors.browserConsole
  // The window's width affects how large the remote picture is drawn, and the click below is
  // measured on the drawn picture. Changing the viewport means working out that position again.
  const window = await chromium.newPage({ viewport: { width: 664, height: 900 } })
  await window.goto((await user.call<DecoratedSession>('GET', `/browsers/${sessionId}`)).consoleUrl)
  // Only with the picture's scale is this inside the field, which begins at the remote page's centre.
  await window.getByAltText(texts.screen).click({ position: { x: 330, y: 204 } })
  // The text travels in two steps: it is typed into the console's own box, then sent to the field
  // that the click focused. Enter follows as a separate key and submits the form, which starts the
  // download.
  await window.getByLabel(texts.textLabel).fill('Li Lei')
  await window.getByRole('button', { name: texts.send }).click()
  await window.getByRole('button', { name: texts.enter }).click()

  // Each poll posts the import again, because the download may not have ended yet. Importing must
  // be repeatable: the call after the poll reads the file's address from a fresh answer, which
  // must still list it.
  const importing = () => user.call<{ files: FileRecord[] }>('POST', `/browsers/${sessionId}/import-downloads`)
  await expect.poll(importing, PATIENTLY).toMatchObject({ files: [{ name: 'Li Lei.pdf' }] })
  const { files } = await importing()
  // The address is fetched without any session headers, so it has to carry its own permission.
  expect(await (await fetch(files[0]?.url ?? '')).bytes()).toEqual(new Uint8Array(pdf))
  await window.close()
  await user.stopServer()
})

test.skipIf(lacks('openssl'))(
  "a post's address gives a card whose pictures load through the server",
  SCENARIO,
  async () => {
    // The picture's body repeats the Referer it was requested with. That lets the test see which
    // header the server sent to the picture's host.
    const sites = await sitesBehindProxy({
      ...xSite,
      'pbs.twimg.com/photo.png': (_url, { headers }) => served(`for ${headers.get('Referer')}`, 'image/png'),
    })
    const user = await startAndSignIn(await newInstallation(sites))
    const card = await user.call<PostCard>('POST', '/social-post/read', { url: X_POST })
    expect(card).toMatchObject({ author: { handle: '@ann' }, text: 'Said on X: "hi"\n& bye' })

    const [link = ''] = card.images
    const picture = await fetch(link)
    expect([picture.headers.get('Content-Type'), await picture.text()]).toEqual(['image/png', 'for https://x.com/'])
    // With the query cut off, even the signed-in user's headers get a 401. What opens the picture
    // is the query in its link, not the session.
    expect((await fetch(link.replace(/\?.*/, ''), { headers: user.server.headers })).status).toBe(401)
    await user.stopServer()
  },
)

// Only a host brings a speech engine, so this server is built in the test's own process, as the desktop's is.
test.skipIf(lacks('ffmpeg'))('a video is transcribed across a restart, and translated', SCENARIO, async () => {
  const video = generatedMedia('anullsrc=r=8000:cl=mono:d=100', 'talk.mp4')
  const sites = await standInSites({ ...xSite, 'video.twimg.com/small.mp4': () => served(video, 'video/mp4') })
  // The first answer translates both segments of the transcript in one request, the second
  // translates the post. Nothing is scripted for a third request.
  const provider = await model(['["你好", "再见"]', '["嗨"]'])
  // The server shares this process, so the provider's variables have to stand in `process.env`
  // itself. They are taken out again when the test ends.
  for (const [name, value] of Object.entries(provider.env)) vi.stubEnv(name, value)
  onTestFinished(() => void vi.unstubAllEnvs())
  const store = await emptyStore()
  const config = await localKeys(testConfig({ model: provider.env.MODEL }))
  const voice = standInVoice()

  // Both starts use the same store, config and voice, so the second server finds what the first
  // one saved. The first server is stopped twice, by the test and again by the clean-up, so
  // stopping must bear repetition.
  async function startServer() {
    const server = await createApp(store, config, { voice, mediaFetch: sites.fetch })
    onTestFinished(() => server.stop())
    server.start()
    const headers = { Authorization: `Bearer ${(await server.auth.session(config.accessKey)).token}` }
    async function call(method: string, path: string, body?: object) {
      // The request goes straight into the app without a network port. Without a body,
      // `JSON.stringify(undefined)` gives undefined, so a GET is sent with none.
      return (await server.app.request(`/api${path}`, { method, headers, body: JSON.stringify(body) })).json()
    }
    return { call, stop: () => server.stop() }
  }

  // The engine is asked three times: for the first piece, for the second piece, which hangs until
  // the server stops, and for the second piece again after the restart. If the first piece were
  // done over, "Bye" would land at 0 instead.
  const secondPiece = new Hold()
  voice.segments
    .mockResolvedValueOnce([{ startMs: 0, endMs: 1000, text: 'Hello' }])
    .mockImplementationOnce(() => secondPiece.wait().then(() => []))
    .mockResolvedValueOnce([{ startMs: 0, endMs: 1000, text: 'Bye' }])
  const first = await startServer()
  const card = { sourceUrl: X_POST, title: 'Talk', agentId: 'default', threadId: 't', durationMs: 0 }
  const { id } = (await first.call('POST', '/transcripts', card)) as Transcript
  // Stopping any earlier could interrupt the first piece, and the order of the mocked results
  // would no longer fit.
  await secondPiece.reached
  await first.stop()

  const { call } = await startServer()
  // A precision of -3 allows a difference of less than 500 ms, as the encoded video need not last
  // exactly 100,000 ms. The card itself was posted with a duration of 0.
  const done = { status: 'complete', durationMs: expect.closeTo(100_000, -3) }
  await expect.poll(() => call('GET', `/transcripts/${id}`), PATIENTLY).toMatchObject(done)
  // The engine counts time from the start of a piece. The second piece begins at 60,050 ms, so its
  // segment at 0 is moved to 60,050 in the whole video.
  expect(await call('POST', `/transcripts/${id}/translate`)).toMatchObject({
    segments: [
      { startMs: 0, text: 'Hello', zh: '你好' },
      { startMs: 60_050, text: 'Bye', zh: '再见' },
    ],
  })
  // Only one scripted answer is left for these two requests. The second text differs just in its
  // outer white space, so it must reuse the first translation.
  for (const text of ['Hi', ' Hi\n'])
    expect(await call('POST', '/social-post/translate', { text })).toEqual({ zh: '嗨' })
})

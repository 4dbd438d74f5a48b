import { expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '#core/errors.ts'
import { writeSettingsDocument } from '#core/settings/documents.ts'
import { emptyStore } from '../../../test/database.ts'
import { captureLog } from '../../../test/log.ts'
import { Hold } from '../../../test/provider.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { standInVoice } from '../../../test/voice.ts'
import type { PrepareAudio } from './audio.ts'
import { changeTranscript, type Transcript } from './records.ts'
import { transcriptRoutes } from './routes.ts'
import { Transcripts } from './service.ts'
import { Translations } from './translations.ts'
import { RATE } from './wav.ts'

/**
 * The 7 ms differ from the 150 000 ms of the prepared sound, so a record shows whether its length
 * was measured or is still the card's.
 */
const card = { sourceUrl: 'https://x.com/ann/status/1', title: 'Talk', agentId: 'a', threadId: 't', durationMs: 7 }

/** Every video is 150 s of silence: pieces end at 60.05 s, 120.1 s and its end. */
async function setUp({ connected = true } = {}) {
  const store = await emptyStore()
  const voice = standInVoice()
  const prepareAudio = vi.fn<PrepareAudio>(async () => ({ samples: new Int16Array(150 * RATE) }))
  const services = { store, voice: connected ? voice : undefined, prepareAudio }
  const transcripts = new Transcripts(services)
  onTestFinished(() => transcripts.stop())
  // The translator is a dummy that yields no texts, as no test here asks for a translation.
  const routes = transcriptRoutes({ ...services, transcripts, translations: new Translations(store, async () => []) })

  function reaches(id: string, status: Transcript['status'], owner = 'ann') {
    // The failed expectation is what makes waitFor ask again; it resolves with the transcript of
    // the first poll that matches.
    const inStatus = async () => {
      const transcript = await transcripts.get(owner, id)
      expect(transcript.status).toBe(status)
      return transcript
    }
    return vi.waitFor(inStatus, { timeout: 120_000, interval: 10 })
  }

  /** The next piece that isn't spoken for waits in the engine. */
  function holdPiece() {
    // Await reached to know that the job is inside the engine, act, then call release to let the
    // piece return its text, Held.
    const hold = new Hold()
    voice.segments.mockImplementationOnce(() => hold.wait().then(() => [{ startMs: 0, endMs: 1, text: 'Held' }]))
    return hold
  }

  // Writes straight to the store, past create, so no job is queued for it. There is no doneMs by
  // default, as in old records, and members come last so that they override the rest.
  function stored(id: string, members: Partial<Transcript>, owner = 'ann') {
    const time = '2026-01-01T00:00:00.000Z'
    const blank = { status: 'queued', segments: [], ranges: [], createdAt: time, updatedAt: time }
    return store.put(owner, 'transcripts', { ...card, id, ...blank, ...members })
  }

  return { store, voice, prepareAudio, transcripts, reaches, holdPiece, stored, ...mountRoutes('/api', routes, 'ann') }
}

test('a video is transcribed piece by piece, once the model is there', async () => {
  const { store, voice, transcripts, reaches } = await setUp()
  await writeSettingsDocument(store, 'ann', 'voice', { words: '墨萤' })
  const downloading = new Hold()
  // With the model not ready the job has to download it first, and the hold keeps it in that stage
  // long enough to be seen.
  voice.status.mockReturnValue({ ready: false, model: '', bytes: 0 })
  voice.download.mockImplementation(() => downloading.wait())
  voice.segments.mockResolvedValue([
    { startMs: 25_000, endMs: 35_000, text: 'Early' },
    { startMs: 40_000, endMs: 41_000, text: 'Late' },
  ])

  const { id } = await transcripts.create('ann', card)
  await downloading.reached
  expect(await transcripts.get('ann', id)).toMatchObject({ status: 'recording', stage: 'model' })
  downloading.release()

  const { segments, ranges, ...done } = await reaches(id, 'complete')
  expect(done).toMatchObject({ stage: 'speech', error: '', durationMs: 150_000, doneMs: 150_000 })
  expect(ranges.map(({ endMs }) => endMs)).toEqual([60_050, 120_100, 150_000])
  // Times from the engine count from the start of the piece. The second piece starts at 60 050, so
  // 25 000 becomes 85 050. In the third, from 120 100, Early would end at 155 100 and is cut to
  // 150 000, while Late would start at 160 100, past the end, and is dropped.
  expect(segments.slice(2)).toMatchObject([
    { startMs: 85_050, endMs: 95_050, text: 'Early' },
    { startMs: 100_050, endMs: 101_050, text: 'Late' },
    { startMs: 145_100, endMs: 150_000, text: 'Early' },
  ])
  // The last piece lasts 150 000 - 120 100 = 29 900 ms, at 32 bytes for each ms (16 samples of two
  // bytes), after the 44 bytes of the WAV header.
  expect(voice.segments.mock.calls.map(([wav, , words]) => [wav.length, words]).at(-1)).toEqual([
    44 + 29_900 * 32,
    '墨萤',
  ])
})

test("a video without sound is complete, with its card's length", async () => {
  const { prepareAudio, transcripts, reaches } = await setUp()
  // No samples means no measured length, so the 7 ms of the card stay and also count as done.
  prepareAudio.mockResolvedValue({ samples: new Int16Array() })
  const { id } = await transcripts.create('ann', card)
  expect(await reaches(id, 'complete')).toMatchObject({ segments: [], durationMs: 7, doneMs: 7 })
  for (const status of ['paused', 'queued'] as const) {
    expect(await transcripts.setStatus('ann', id, status)).toMatchObject({ status: 'complete' })
  }
})

test('a failure keeps the pieces before it, and a resume goes on from there', async () => {
  const log = captureLog()
  const { voice, prepareAudio, transcripts, reaches, call } = await setUp()
  // Three runs follow: the first fails on the sound, the second passes one silent piece and
  // crashes in the next, and the third finishes.
  prepareAudio.mockRejectedValueOnce(new AppError('视频已删', 502))
  voice.segments.mockResolvedValueOnce([]).mockRejectedValueOnce(new Error('crashed'))
  const { id } = await transcripts.create('ann', card)
  const patch = async (status: string) => (await call('PATCH', `/api/transcripts/${id}`, { status })).body

  expect(await reaches(id, 'failed')).toMatchObject({ error: '视频已删' })
  // A failed transcript can't be paused: setStatus answers with the record, its status unchanged.
  expect(await patch('paused')).toMatchObject({ status: 'failed' })
  expect(await patch('queued')).toMatchObject({ status: 'queued', error: '' })
  expect(await reaches(id, 'failed')).toMatchObject({ doneMs: 60_050, error: expect.stringContaining('中途出错了') })
  // Just one line for two failures: the AppError reaches the user with its own message and isn't
  // logged, while the plain Error is logged and shown in general words.
  expect(log.lines()).toMatchObject([{ level: 'warn', error: 'crashed' }])
  await patch('queued')
  // The first piece was stored without text and isn't asked for again, so the segments begin with
  // the second piece, at 60 050.
  expect(await reaches(id, 'complete')).toMatchObject({ segments: [{ startMs: 60_050 }, { startMs: 120_100 }] })
})

test('a pause stops the engine and stores nothing of its piece; a resume at once runs', async () => {
  const { voice, transcripts, reaches, holdPiece } = await setUp()
  const held = holdPiece()
  const { id } = await transcripts.create('ann', card)
  await held.reached
  // Sent together, so the resume may be written before the pause has cancelled the job. setStatus
  // reads the record again after its cancel, and without that the transcript could stay queued
  // with nothing to run it.
  await Promise.all([transcripts.setStatus('ann', id, 'paused'), transcripts.setStatus('ann', id, 'queued')])
  held.release()
  expect(voice.segments.mock.calls[0]?.[1]?.aborted).toBe(true)
  // Held is missing although the engine did return it: the result of an aborted piece is thrown
  // away, and the new run does all three pieces.
  expect((await reaches(id, 'complete')).segments.map(({ text }) => text)).toEqual(['Hello', 'Hello', 'Hello'])
})

test('one job runs at a time, and none twice; what is paused, replaced or deleted is not written again', async () => {
  const { store, prepareAudio, transcripts, reaches, holdPiece, call } = await setUp()
  const held = holdPiece()
  const create = (threadId: string) => transcripts.create('ann', { ...card, threadId })
  const running = await create('deleted')
  await held.reached
  const paused = await create('paused')
  // Creations run one after the other, so the second finds the first one's record and replaces it.
  // Were they to overlap, both could look before either had written, and two would stay.
  const [, last] = await Promise.all([create('twice'), create('twice')])
  await transcripts.setStatus('ann', paused.id, 'paused')
  // An empty agentId filters nothing. Listing also resumes what is active, which must not queue a
  // job for a second time.
  expect((await call('GET', '/api/transcripts?agentId=&threadId=twice')).body).toMatchObject([
    { id: last.id, status: 'queued' },
  ])
  expect((await call('GET', '/api/transcripts?agentId=other')).body).toEqual([])

  expect((await call('DELETE', `/api/transcripts/${running.id}`)).body).toEqual({ ok: true })
  held.release()
  await reaches(last.id, 'complete')
  // Two runs for four creations: the paused one and the replaced one were cancelled before their
  // turn came.
  expect(prepareAudio.mock.calls).toMatchObject([
    [{ id: running.id }, {}],
    [{ id: last.id }, {}],
  ])
  // The deleted transcript is absent, so its job wrote nothing after the engine had returned.
  expect(await store.list('ann', 'transcripts')).toMatchObject([{ id: last.id }, { id: paused.id, status: 'paused' }])
  for (const method of ['GET', 'DELETE'])
    expect((await call(method, `/api/transcripts/${running.id}`)).status).toBe(404)
})

test("a deleted agent's transcripts go, and stop running", async () => {
  const { store, voice, transcripts, holdPiece } = await setUp()
  const held = holdPiece()
  await transcripts.create('ann', card)
  const kept = await transcripts.create('ann', { ...card, agentId: 'b' })
  await held.reached
  // The ids come out of the transaction once it has committed, and only then are the jobs
  // cancelled. A rollback would throw before the cancel and leave them running.
  transcripts.cancel(await store.transaction((query) => transcripts.removeAgentIn(query, 'ann', 'a')))
  expect(voice.segments.mock.calls[0]?.[1]?.aborted).toBe(true)
  expect(await store.list('ann', 'transcripts')).toMatchObject([{ id: kept.id }])
  held.release()
})

test('a start resumes what was cut off before what waited, and an old record from its first gap', async () => {
  const { prepareAudio, transcripts, reaches, stored } = await setUp()
  const range = (from: number, to: number) => ({ startMs: from * 1000, endMs: to * 1000 })
  await stored('waiting', { doneMs: 150_000 })
  // It has pieces from 0 to 120 s and from 130 to 140 s, out of order and without doneMs, so the
  // first gap starts at 120 s.
  await stored('old', {
    status: 'recording',
    updatedAt: '2026-02-01T00:00:00.000Z',
    ranges: [range(130, 140), range(60, 120), range(0, 60)],
    segments: [119, 130].map((at) => ({ id: `${at}`, text: 'Old', ...range(at, at + 1) })),
  })
  await stored('theirs', { doneMs: 150_000 }, 'bo')
  await transcripts.start()

  await reaches('theirs', 'complete', 'bo')
  // The interrupted one goes first although it was stored later and changed later than the waiting
  // one.
  expect(prepareAudio.mock.calls.map(([transcript]) => transcript)).toMatchObject([
    { id: 'old' },
    { id: 'waiting' },
    { id: 'theirs' },
  ])
  // The two ranges before the gap are joined into one. The range and the segment at 130 s are
  // dropped and that stretch is recognised anew, or its text would stand there twice.
  expect(await transcripts.get('ann', 'old')).toMatchObject({
    ranges: [range(0, 120), range(120, 150)],
    segments: [{ id: '119' }, { startMs: 120_000, text: 'Hello' }],
  })
})

test('writers that race lose nothing', async () => {
  const { store, transcripts, stored } = await setUp()
  // The stored time lies ahead of the clock, so each write takes the stored time plus 1 ms. Three
  // writes that all succeed therefore end at .003, with three exclamation marks.
  await stored('id', { updatedAt: '2999-01-01T00:00:00.000Z' })
  const append = () => changeTranscript(store, 'ann', 'id', ({ title }) => ({ title: `${title}!` }))
  await Promise.all([append(), append(), append()])
  expect(await transcripts.get('ann', 'id')).toMatchObject({ title: 'Talk!!!', updatedAt: '2999-01-01T00:00:00.003Z' })
})

test('the model is reported and downloaded, and a recording becomes text', async () => {
  const { voice, app, call } = await setUp()
  expect((await call('GET', '/api/voice/model')).body).toEqual({
    available: true,
    ready: true,
    model: 'Stand-in',
    bytes: 1,
  })
  expect((await call('POST', '/api/voice/model')).body).toMatchObject({ ready: true })
  expect(voice.download).toHaveBeenCalledOnce()

  const body = new FormData()
  const upload = () => app.request('/api/voice/transcribe', { method: 'POST', body })
  // The body breaks off inside its first boundary, so it can't be parsed as a form. That counts as
  // missing audio and not as a server error.
  const cutOff = { method: 'POST', headers: { 'Content-Type': 'multipart/form-data; boundary=b' }, body: '--b' }
  expect((await app.request('/api/voice/transcribe', cutOff)).status).toBe(422)
  // upload reads the same form at each call, so this changes what the next one sends: a text field
  // under the right name is still no file.
  body.set('audio', 'no file')
  expect((await upload()).status).toBe(422)
  body.set('audio', new File([Uint8Array.of(1, 2)], 'a.wav'))
  expect(await (await upload()).json()).toEqual({ text: 'Hello' })
  expect(voice.transcribe.mock.calls).toEqual([[Uint8Array.of(1, 2), '']])
})

test('without a speech engine nothing starts, and a listing fails what is active', async () => {
  const { transcripts, reaches, stored, call } = await setUp({ connected: false })
  await stored('id', {})
  await transcripts.start()
  expect((await call('GET', '/api/voice/model')).body).toEqual({ available: false, ready: false })
  // The last two bodies have to be valid, because the routes check them before the service asks
  // for the engine.
  for (const [method, path, body] of [
    ['POST', '/voice/model', {}],
    ['POST', '/voice/transcribe', {}],
    ['POST', '/transcripts', card],
    ['PATCH', '/transcripts/id', { status: 'queued' }],
  ] as const) {
    expect(await call(method, `/api${path}`, body)).toMatchObject({
      status: 503,
      body: { error: '本机语音识别尚未连接' },
    })
  }
  // The start left the record alone. The listing hands it to the queue, which fails it, but the
  // answer still shows it as queued.
  expect((await call('GET', '/api/transcripts')).body).toMatchObject([{ status: 'queued' }])
  expect(await reaches('id', 'failed')).toMatchObject({ error: '本机语音识别只在墨萤桌面版里有，这里转不了。' })
})

/*
 * Turns HTTP requests for speech, transcripts and translations into calls on the services it is
 * given, and answers in JSON. The owner comes from c.var.owner, and JSON bodies pass a schema
 * before a service sees them. No handler catches, so a failed check or an AppError from a service
 * ends the request before its answer is built. The speech engine may be absent; the model report
 * then still answers, while the other two voice routes fail.
 */
import { Hono } from 'hono'
import { z } from 'zod'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { formFile, readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { newTranscriptSchema } from './records.ts'
import type { Transcripts } from './service.ts'
import type { Translations } from './translations.ts'
import { connected, type VoiceEngine, voiceWordsOf } from './voice.ts'

interface TranscriptRoutesOptions {
  store: Pick<Store, 'query'>
  voice?: VoiceEngine
  transcripts: Transcripts
  translations: Translations
}

/**
 * A client can ask for a pause or a resume; recording, failed and complete are refused here.
 */
const statusBody = z.object({ status: z.enum(['paused', 'queued']) })
/**
 * Trimming comes first, so a text of blanks alone fails, and outer blanks don't count towards the
 * 20 000.
 */
const postBody = z.object({ text: z.string().trim().min(1).max(20_000) })

/** Mounted at "/api". */
export function transcriptRoutes({ store, voice, transcripts, translations }: TranscriptRoutesOptions): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .get('/voice/model', async (c) =>
      c.json(voice ? { available: true, ...(await voice.status()) } : { available: false, ready: false }),
    )
    .post('/voice/model', async (c) => {
      const engine = connected(voice)
      await engine.download()
      return c.json(await engine.status())
    })
    .post('/voice/transcribe', async (c) => {
      // Comes before the form is read, so without an engine the answer is 503 even when the audio
      // is missing too.
      const engine = connected(voice)
      const audio = await formFile(c, 'audio')
      if (!audio) throw new AppError('需要 WAV 音频', 422)
      return c.json({ text: await engine.transcribe(await audio.bytes(), await voiceWordsOf(store, c.var.owner)) })
    })
    .get('/transcripts', async (c) => c.json(await transcripts.list(c.var.owner, c.req.query())))
    .post('/transcripts', async (c) =>
      c.json(await transcripts.create(c.var.owner, await readJson(c, newTranscriptSchema))),
    )
    .get('/transcripts/:id', async (c) => c.json(await transcripts.get(c.var.owner, c.req.param('id'))))
    .patch('/transcripts/:id', async (c) => {
      const { status } = await readJson(c, statusBody)
      return c.json(await transcripts.setStatus(c.var.owner, c.req.param('id'), status))
    })
    .delete('/transcripts/:id', async (c) => {
      await transcripts.remove(c.var.owner, c.req.param('id'))
      return c.json({ ok: true })
    })
    .post('/transcripts/:id/translate', async (c) =>
      c.json(await translations.ofTranscript(c.var.owner, c.req.param('id'))),
    )
    .post('/social-post/translate', async (c) => {
      const { text } = await readJson(c, postBody)
      return c.json({ zh: await translations.ofPost(c.var.owner, text) })
    })
}

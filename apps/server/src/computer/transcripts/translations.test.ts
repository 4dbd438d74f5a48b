/*
 * Runs the translations with the real translator against a scripted chat model and a test store.
 * Each test queues replies, faulty or faithful, and asks for a transcript or a post. It then
 * compares the batches that reached the model with what was stored, since a batch too many means
 * that something was paid for twice.
 */
import { expect, test, vi } from 'vitest'
import { AppError } from '#core/errors.ts'
import type { Usage } from '#core/usage/usage.ts'
import { emptyStore } from '../../../test/database.ts'
import { model } from '../../../test/e2e/user.ts'
import { captureLog } from '../../../test/log.ts'
import type { Answer } from '../../../test/provider.ts'
import type { Transcript } from './records.ts'
import { Translations } from './translations.ts'
import { transcriptTranslator } from './translator.ts'

/**
 * A string is sent as an ordinary reply with token usage; an Answer goes out as it is, which is
 * how a test makes the provider fail.
 */
type Reply = (texts: string[]) => string | Answer

/**
 * The code fence is there on purpose: models add one even when told not to, and it must not spoil
 * the reply.
 */
const faithful: Reply = (texts) => `\`\`\`json\n${JSON.stringify(texts.map((text) => `译${text}`))}\n\`\`\``
const oneShort: Reply = (texts) => JSON.stringify(texts.slice(1))
/**
 * The count is right but one item is blank, so only the check of the texts themselves can catch
 * it.
 */
const oneBlank: Reply = (texts) => JSON.stringify(texts.with(0, ' '))

/** After these replies the model translates faithfully. */
async function setUp(texts: string[], replies: Reply[] = []) {
  const batches: string[][] = []
  const provider = await model(({ body }) => {
    // The last message holds the batch as a JSON array. It is noted before the reply is chosen, so
    // failed tries count too.
    const batch: string[] = JSON.parse(String(body.messages.at(-1)?.content))
    batches.push(batch)
    const answer = (replies.shift() ?? faithful)(batch)
    return typeof answer === 'string' ? { text: answer, usage: { prompt: 5, completion: 1 } } : answer
  })
  const store = await emptyStore()
  const segments = texts.map((text, place) => ({ id: `s${place}`, text }))
  await store.put('ann', 'transcripts', { id: 'id', agentId: 'a', threadId: 't', segments, updatedAt: '2026-01-01' })
  const resolve = vi.fn(async () => provider.model())
  const record = vi.fn<Usage['record']>(async () => {})
  const translations = new Translations(store, transcriptTranslator({ resolve }, { record }))
  const stored = async () => (await store.get<Transcript>('ann', 'transcripts', 'id'))?.segments.map(({ zh }) => zh)
  return { translations, batches, resolve, record, stored }
}

test('segments go in batches that are limited in count and length, once', async () => {
  const texts = [...Array.from({ length: 35 }, (_, place) => `${place}`), 'a'.repeat(2000), 'b'.repeat(4000), 'c']
  const { translations, batches, record } = await setUp(texts)
  const translated = await translations.ofTranscript('ann', 'id')
  expect(translated.segments.map(({ zh }) => zh)).toEqual(texts.map((text) => `译${text}`))
  expect(await translations.ofTranscript('ann', 'id')).toEqual(translated)
  // Thirty fill the first batch by count. The other five and the 2000 letters make six; the 4000
  // would bring them past 5000, so they open the third, where c still fits. The second call added
  // none.
  expect(batches.map(({ length }) => length)).toEqual([30, 6, 2])
  expect(record).toHaveBeenCalledWith('ann', expect.objectContaining({ agentId: 'a', threadId: 't', promptTokens: 5 }))
  await expect(translations.ofTranscript('bo', 'id')).rejects.toMatchObject({ status: 404 })
})

test('an incomplete reply gets one more try, and what was translated stays', async () => {
  const texts = ['a'.repeat(5000), 'b']
  // The 5000 letters fill a batch alone, so b gets its own. Each batch uses two replies: the first
  // succeeds on its second try, the second fails on both.
  const { translations, batches, stored } = await setUp(texts, [oneShort, faithful, oneBlank, () => 'Sorry'])
  await expect(translations.ofTranscript('ann', 'id')).rejects.toThrow('翻译没有返回完整文稿，请再试一次')
  expect(await stored()).toEqual([`译${texts[0]}`, undefined])
  await translations.ofTranscript('ann', 'id')
  expect(batches.slice(4)).toEqual([['b']])
})

test('a model that is not set up, or that refuses, gets a hint and no second try', async () => {
  const log = captureLog()
  const { translations, batches, resolve } = await setUp(['a'], [() => ({ error: { status: 401 } })])
  const failure = (status: number, text: string) => ({
    status,
    message: expect.stringMatching(`${text}。去「设置 → 模型」`),
  })
  // The first call fails before it reaches the model, so the 401 is left for the second call, and
  // one batch in all proves that neither tried again.
  resolve.mockRejectedValueOnce(new AppError('no key', 503))
  await expect(translations.ofTranscript('ann', 'id')).rejects.toMatchObject(failure(503, '还没配好'))
  await expect(translations.ofTranscript('ann', 'id')).rejects.toMatchObject(failure(502, '中途断了'))
  expect(batches).toHaveLength(1)
  expect(log.lines()).toContainEqual(expect.objectContaining({ message: 'Transcript translation:' }))
})

test('a post is translated once for each owner, without a second try', async () => {
  const { translations, batches, record } = await setUp([], [oneShort])
  await expect(translations.ofPost('ann', 'Hi')).rejects.toMatchObject({ status: 502 })
  for (const owner of ['ann', 'ann', 'bo']) expect(await translations.ofPost(owner, 'Hi')).toBe('译Hi')
  // The failed try, the first success for ann and the one for bo; the repeat for ann comes from
  // the store.
  expect(batches).toHaveLength(3)
  expect(record.mock.lastCall?.[1]).toMatchObject({
    runId: expect.stringMatching(/^transcript:post:\w{16}:/),
    threadId: null,
  })
})

/** Transcripts and posts in Chinese. Whatever has been translated is stored at once, and never paid for again. */
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { log } from '#core/log/index.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { messageOf } from '#core/util/text.ts'
import { changeTranscript, found, type Segment, TRANSCRIPTS, type Transcript, type TranscriptStore } from './records.ts'
import type { Translate } from './translator.ts'

const POST_TRANSLATIONS = 'post-translations'
const MAX_BATCH_SEGMENTS = 30
/**
 * In characters of source text, summed over the batch.
 */
const MAX_BATCH_LENGTH = 5000
const FIX_HINT = '去「设置 → 模型」检查对话模型和密钥，再点一次；已经翻好的部分会留着。'

export class Translations {
  readonly #store: TranscriptStore & Pick<Store, 'put'>
  readonly #translate: Translate

  constructor(store: TranscriptStore & Pick<Store, 'put'>, translate: Translate) {
    this.#store = store
    this.#translate = translate
  }

  /** Gives every segment its `zh`. When it fails, the batches before stay. */
  async ofTranscript(owner: string, id: string): Promise<Transcript> {
    let transcript = found(await this.#store.get(owner, TRANSCRIPTS, id))
    // Segments that have their zh are left out, so a call after a failure sends only the rest, and
    // a finished transcript costs nothing.
    for (const batch of batchesOf(transcript.segments.filter(({ zh }) => !zh))) {
      const translations = await this.#translateBatch(owner, { ...transcript, segments: batch })
      // Matched by id and not by place, because the stored list may have changed since the batch
      // was cut.
      const zhById = new Map(batch.map((segment, place) => [segment.id, translations[place]]))
      // Onto the stored segments: the job may have added some meanwhile.
      const translated = ({ segments }: Transcript) => ({
        segments: segments.map((segment) => ({ ...segment, zh: zhById.get(segment.id) ?? segment.zh })),
      })
      // Stored before the next batch is sent, so a later failure can't lose it. If the transcript
      // was deleted meanwhile, this ends the loop with 404.
      transcript = found(await changeTranscript(this.#store, owner, id, translated))
    }
    return transcript
  }

  /** Fails as the translator does. */
  async ofPost(owner: string, text: string): Promise<string> {
    // The same text gives the same id, so a repeat finds its record, under the same owner only.
    const id = sha256Hex(text)
    const known = await this.#store.get<{ zh: string }>(owner, POST_TRANSLATIONS, id)
    if (known) return known.zh

    // Dressed as a transcript of one segment to fit the translator, which reads the text and not
    // the times.
    const segments = [{ id: 'body', startMs: 0, endMs: 0, text }]
    const [zh = ''] = await this.#translate(owner, {
      id: `post:${id.slice(0, 16)}`,
      agentId: '',
      threadId: '',
      segments,
    })
    await this.#store.put(owner, POST_TRANSLATIONS, { id, zh })
    return zh
  }

  /** A model that has miscounted gets a second try. */
  async #translateBatch(owner: string, batch: Transcript): Promise<string[]> {
    const attempt = () => this.#translate(owner, batch)
    try {
      // Only a 502, an incomplete reply, is worth repeating. Whatever the second try throws goes
      // to the catch below.
      return await attempt().catch((error) => (hasStatus(error, 502) ? attempt() : Promise.reject(error)))
    } catch (error) {
      // Its message is already meant for the user, so it passes unchanged.
      if (hasStatus(error, 502)) throw error
      if (hasStatus(error, 503)) throw new AppError(`切中文要用设置里的对话模型，现在还没配好。${FIX_HINT}`, 503)
      log('warn', 'Transcript translation:', { error: messageOf(error) })
      throw new AppError(`设置里的对话模型没有连上或中途断了。${FIX_HINT}`, 502)
    }
  }
}

/**
 * Fills batches in order. Lengths of 3000, 1500 and 600 give two: 4500 fits, 5100 doesn't. A text
 * above the limit isn't split but gets a batch to itself.
 */
function batchesOf(segments: Segment[]): Segment[][] {
  const batches: Segment[][] = []
  for (const segment of segments) {
    const batch = batches.at(-1)
    const length = [...(batch ?? []), segment].reduce((sum, { text }) => sum + text.length, 0)
    if (batch && batch.length < MAX_BATCH_SEGMENTS && length <= MAX_BATCH_LENGTH) batch.push(segment)
    else batches.push([segment])
  }
  return batches
}

function hasStatus(error: unknown, status: number): boolean {
  return error instanceof AppError && error.status === status
}

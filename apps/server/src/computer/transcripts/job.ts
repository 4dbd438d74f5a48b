/** Transcribing one video. Progress is stored after every piece, so that whatever cuts the job off loses at most one. */
import { randomUUID } from 'node:crypto'
import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { log } from '#core/log/index.ts'
import { abortable } from '#core/util/abort.ts'
import { messageOf } from '#core/util/text.ts'
import type { PrepareAudio } from './audio.ts'
import {
  changeTranscript,
  isActive,
  type Range,
  type Segment,
  type Transcript,
  type TranscriptStore,
} from './records.ts'
import { type VoiceEngine, type VoiceSegment, voiceWordsOf } from './voice.ts'
import { indexAt, msAt, quietCut, wavFile } from './wav.ts'

export interface JobServices {
  store: TranscriptStore & Pick<Store, 'query'>
  /**
   * Without an engine a job fails before any sound is fetched.
   */
  voice?: VoiceEngine
  prepareAudio: PrepareAudio
}

interface Job {
  owner: string
  id: string
  signal: AbortSignal
}

const INTERRUPTED = '本机语音识别中途出错了。点「继续转录」从断掉的地方接着转。'

/** The transcript was paused or deleted, or the job aborted. */
class Unwanted extends Error {}

/** Never fails: a failure goes into the record. An aborted job leaves the record as it is. */
export async function runJob(services: JobServices, job: Job): Promise<void> {
  try {
    await transcribe(services, job)
  } catch (error) {
    // This comes first because an abort can surface as any error. The record stays active, so that
    // `resume` can pick it up again.
    if (job.signal.aborted || error instanceof Unwanted) return
    if (!(error instanceof AppError)) warn(error)
    const failure = { status: 'failed', error: error instanceof AppError ? error.message : INTERRUPTED } as const
    // The write is guarded too, so a transcript that was paused meanwhile isn't marked as failed.
    // If the store itself fails, that is only logged: the queue starts its next job when this
    // promise resolves.
    await guardedWrite(services.store, job, () => failure).catch(warn)
  }
}

async function transcribe({ store, voice, prepareAudio }: JobServices, job: Job): Promise<void> {
  const { owner, signal } = job
  if (!voice) throw new AppError('本机语音识别只在墨萤桌面版里有，这里转不了。', 503)
  async function write(change: (stored: Transcript) => Partial<Transcript>): Promise<Transcript> {
    const written = await guardedWrite(store, job, change)
    if (!written) throw new Unwanted()
    return written
  }

  // A record without `doneMs` is first cut down to its connected beginning. The returned record
  // carries the `doneMs` from which the loop below starts.
  const transcript = await write((stored) => ({
    status: 'recording',
    stage: 'audio',
    error: '',
    ...(stored.doneMs === undefined && upToFirstGap(stored)),
  }))
  if (!(await voice.status()).ready) {
    await write(() => ({ stage: 'model' }))
    signal.throwIfAborted()
    // The download goes on without this job: others may be waiting for it.
    await abortable(voice.download(), signal)
    await write(() => ({ stage: 'audio' }))
  }

  // The sound is prepared in full on every run, also when resuming; only the recognition skips
  // what is done.
  const { samples } = await prepareAudio(transcript, signal)
  // Without samples the stored duration is kept, the loop doesn't run, and the transcript
  // completes.
  await write(({ durationMs }) => ({ stage: 'speech', durationMs: msAt(samples.length) || durationMs }))
  const words = await voiceWordsOf(store, owner)

  // The loop moves on only because `quietCut` returns a place behind `start`.
  for (let start = indexAt(transcript.doneMs ?? 0); start < samples.length; ) {
    signal.throwIfAborted()
    const end = quietCut(samples, start)
    const piece = { startMs: msAt(start), endMs: msAt(end) }
    const heard = await abortable(voice.segments(wavFile(samples.subarray(start, end)), signal, words), signal)
    // Text, range and `doneMs` go into one write, so that a resumed job neither repeats nor skips
    // a piece. The lists come from the stored record, since `transcript` dates from before the
    // loop.
    await write(({ segments, ranges }) => ({
      segments: [...segments, ...placedIn(piece, heard)],
      ranges: [...ranges, piece],
      doneMs: piece.endMs,
    }))
    start = end
  }
  await write(({ durationMs }) => ({ status: 'complete', doneMs: durationMs }))
}

function guardedWrite(store: TranscriptStore, job: Job, change: (stored: Transcript) => Partial<Transcript>) {
  // Checked at every write, so a pause takes effect at the next one at the latest: no change is
  // made, and `write` throws `Unwanted`.
  const whileWanted = (stored: Transcript) => (isActive(stored) && !job.signal.aborted ? change(stored) : undefined)
  return changeTranscript(store, job.owner, job.id, whileWanted)
}

/** An old record may have pieces from anywhere in the video. Those that join up from its start are kept. */
function upToFirstGap({ ranges, segments }: Transcript): Partial<Transcript> {
  // Ranges of 0–30, 20–50 and 70–90 seconds give 30, then 50, and stay at 50 because 70 lies
  // behind a gap. What starts from 50 on is dropped and transcribed again. Without ranges the
  // result is 0, a fresh start.
  const doneMs = ranges
    .toSorted((a, b) => a.startMs - b.startMs)
    .reduce((end, { startMs, endMs }) => (startMs <= end ? Math.max(end, endMs) : end), 0)
  return {
    doneMs,
    segments: segments.filter(({ startMs }) => startMs < doneMs),
    ranges: doneMs > 0 ? [{ startMs: 0, endMs: doneMs }] : [],
  }
}

function placedIn(piece: Range, heard: VoiceSegment[]): Segment[] {
  // The engine counts from the start of the piece. In a piece from 60000 to 90000, a segment at
  // 29000–31000 becomes 89000–90000; one at 30500–31000 shrinks to nothing and is filtered out.
  const inVideo = (ms: number) => Math.min(piece.startMs + ms, piece.endMs)
  return heard
    .map(({ startMs, endMs, text }) => ({ id: randomUUID(), startMs: inVideo(startMs), endMs: inVideo(endMs), text }))
    .filter(({ startMs, endMs }) => endMs > startMs)
}

function warn(error: unknown): void {
  log('warn', 'Transcript job:', { error: messageOf(error) })
}

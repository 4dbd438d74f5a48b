/** The transcript of a video post. The job and the user both write to it, and neither may undo the other. */
import { z } from 'zod'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'

export const TRANSCRIPTS: Kind<Transcript> = 'transcripts'

export const newTranscriptSchema = z.object({
  sourceUrl: z.url(),
  title: z.string().min(1).max(500),
  /** In whose chat, and in which thread, the card stands. */
  agentId: z.string().min(1),
  threadId: z.string().min(1),
  /** The length that the card gives, until the sound has been measured. */
  durationMs: z.number().min(0),
  /** The card's address of the video, or a media link. */
  media: z.string().max(4000).optional(),
})

export type NewTranscript = z.output<typeof newTranscriptSchema>

export interface Transcript extends NewTranscript {
  id: string
  status: 'queued' | 'recording' | 'paused' | 'failed' | 'complete'
  /** What the job does, or did last: fetch the sound, download the speech model, recognise speech. */
  stage?: 'audio' | 'model' | 'speech'
  error?: string
  /** How far it is transcribed. Old records lack it. */
  doneMs?: number
  segments: Segment[]
  /** The pieces that are transcribed. */
  ranges: Range[]
  createdAt: string
  /** Grows with every change, so it also serves as the record's version. */
  updatedAt: string
}

export interface Range {
  startMs: number
  endMs: number
}

export interface Segment extends Range {
  id: string
  text: string
  /** The text in Simplified Chinese, once the user has asked for it. */
  zh?: string
}

export type TranscriptStore = Pick<Store, 'get' | 'compareAndSwap'>

export const ACTIVE_STATUSES = ['queued', 'recording']

export function isActive({ status }: Transcript): boolean {
  return ACTIVE_STATUSES.includes(status)
}

/**
 * Stores what `change` makes of the record, and asks it again when somebody else wrote first. Yields nothing, and
 * writes nothing, when the record is gone or `change` yields nothing.
 */
export async function changeTranscript(
  store: TranscriptStore,
  owner: string,
  id: string,
  change: (stored: Transcript) => Partial<Transcript> | undefined,
): Promise<Transcript | undefined> {
  for (;;) {
    const stored = await store.get(owner, TRANSCRIPTS, id)
    const patch = stored && change(stored)
    if (!patch) return undefined
    const version = { updatedAt: stored.updatedAt }
    const updatedAt = new Date(Math.max(Date.now(), Date.parse(stored.updatedAt) + 1)).toISOString()
    const written = await store.compareAndSwap(owner, TRANSCRIPTS, id, version, { ...patch, updatedAt })
    if (written) return written
  }
}

export function found(transcript: Transcript | undefined): Transcript {
  if (!transcript) throw new AppError('没有找到这篇文稿', 404)
  return transcript
}

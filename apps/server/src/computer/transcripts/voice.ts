import type { Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { readSettingsDocument } from '#core/settings/documents.ts'

/**
 * Speech recognition on this computer, which only the desktop application brings. Audio is a 16-bit PCM WAV file,
 * `words` are the user's own, as hints. Every failure is a plain error.
 */
export interface VoiceEngine {
  status(): VoiceStatus | Promise<VoiceStatus>
  /** Settles when the model's files are in place. Several callers may wait for one download. */
  download(): Promise<void>
  transcribe(wav: Uint8Array, words?: string): Promise<string>
  segments(wav: Uint8Array, signal?: AbortSignal, words?: string): Promise<VoiceSegment[]>
}

export interface VoiceStatus {
  /** Whether the model's files are in place. */
  ready: boolean
  model: string
  /** The size of the model's files. */
  bytes: number
}

/** Times count from the start of the audio. */
export interface VoiceSegment {
  startMs: number
  endMs: number
  text: string
}

export async function voiceWordsOf(store: Pick<Store, 'query'>, owner: string): Promise<string> {
  const settings = await readSettingsDocument(store, owner, 'voice')
  return typeof settings?.words === 'string' ? settings.words : ''
}

/** The engine, or 503. */
export function connected(voice: VoiceEngine | undefined): VoiceEngine {
  if (!voice) throw new AppError('本机语音识别尚未连接', 503)
  return voice
}

import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { vi } from 'vitest'
import type { VoiceEngine } from '#computer/transcripts/voice.ts'
import { temporaryFolder } from './config.ts'

/** A speech engine that has its model, and hears one sentence in the first second of any recording. */
export function standInVoice() {
  return {
    status: vi.fn<VoiceEngine['status']>(() => ({ ready: true, model: 'Stand-in', bytes: 1 })),
    download: vi.fn<VoiceEngine['download']>(async () => {}),
    transcribe: vi.fn<VoiceEngine['transcribe']>(async () => 'Hello'),
    segments: vi.fn<VoiceEngine['segments']>(async () => [{ startMs: 0, endMs: 1000, text: 'Hello' }]),
  }
}

/** A file that ffmpeg makes of a source such as "sine=440:d=1", in the format of the name's ending. */
export function generatedMedia(source: string, name: string): Buffer<ArrayBuffer> {
  const path = join(temporaryFolder(), name)
  execFileSync('ffmpeg', ['-loglevel', 'error', '-f', 'lavfi', '-i', source, path])
  return readFileSync(path)
}

/** Speech to text on this machine, for the page and for the server. Nothing of a recording leaves it. */
import type { VoiceEngine, VoiceSegment } from '@assistant/server/computer/transcripts/voice'
import { head } from '@assistant/server/core/util/text'
import { voicePieces, wavOf } from './audio.ts'
import type { VoiceModel } from './model.ts'
import { SpeechServer } from './speech-server.ts'

/** Given less, the model makes words up. */
const SHORTEST_SENT_SECONDS = 0.2
const LOWEST_SENT_LEVEL = 60
const VOICE_WORDS_MAX = 500

/** White space, and the scripts that are written without it. */
const NEEDS_NO_BLANK = /[\s\u2e80-\u9fff\uf900-\ufaff\uff00-\uffef]/

export interface LocalVoice extends VoiceEngine {
  download: VoiceModel['download']
  /** Stops the speech server. The next recording starts a new one. */
  close(): void
}

/** Starts `program` for the first recording that has something to hear, and again whenever it is gone. */
export function localVoice(program: string, model: VoiceModel): LocalVoice {
  let server: SpeechServer | undefined

  async function segments(wav: Uint8Array, signal?: AbortSignal, words = ''): Promise<VoiceSegment[]> {
    const { audio, pieces } = voicePieces(wav)
    const prompt = voiceWords(words)
    const msAt = (frame: number) => Math.round((frame / audio.rate) * 1000)
    const heard: VoiceSegment[] = []
    for (const piece of pieces) {
      if (piece.to - piece.from < SHORTEST_SENT_SECONDS * audio.rate || piece.level < LOWEST_SENT_LEVEL) continue
      signal?.throwIfAborted()
      if (!server || server.gone) server = new SpeechServer(program, model.paths)
      const text = voiceText(await server.ask(wavOf(audio, piece), prompt, signal))
      if (text) heard.push({ startMs: msAt(piece.from), endMs: msAt(piece.to), text })
    }
    return heard
  }

  return {
    status: () => model.status(),
    download: (onProgress) => model.download(onProgress),
    segments,
    transcribe: async (wav, words) => voiceJoin((await segments(wav, undefined, words)).map(({ text }) => text)),
    close: () => server?.stop(),
  }
}

/** The user's own names and terms, as the model wants to be told them. */
function voiceWords(words: string): string {
  return head(words.replace(/[\s,;，、；]+/g, ' ').trim(), VOICE_WORDS_MAX).trim()
}

/** The model first says which language it heard. */
function voiceText(reply: string): string {
  const parts = reply.split('<asr_text>')
  return (parts.length > 1 ? (parts.at(-1) ?? '') : reply.replace(/^\s*language\s+\S+/i, '')).trim()
}

function voiceJoin(texts: string[]): string {
  return texts.reduce((joined, next) => {
    const tight = !joined || NEEDS_NO_BLANK.test(joined.slice(-1) + next.charAt(0))
    return tight ? joined + next : `${joined} ${next}`
  }, '')
}

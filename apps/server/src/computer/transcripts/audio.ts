/** From a video post to its sound: find the file, download it, convert it. */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findAudio } from './audio-source.ts'
import { NoAudioTrack, toWav } from './convert.ts'
import { downloadAudio } from './download.ts'
import type { Transcript } from './records.ts'
import { readWav } from './wav.ts'

/**
 * A video without sound has no samples. Fails with words for the user, or with the signal's reason, and leaves no
 * file behind.
 */
export type PrepareAudio = (
  transcript: Pick<Transcript, 'sourceUrl' | 'media'>,
  signal: AbortSignal,
) => Promise<{ samples: Int16Array }>

export function audioPreparer(mediaFetch = fetch): PrepareAudio {
  return async ({ sourceUrl, media }, signal) => {
    const network = { fetch: mediaFetch, signal }
    const source = await findAudio(sourceUrl, media, network)
    const folder = await mkdtemp(join(tmpdir(), 'orvanel-transcript-'))
    try {
      const parts: Int16Array[] = []
      for (const [place, part] of [source, ...(source.more ?? [])].entries()) {
        const download = join(folder, `media-${place}`)
        const wav = join(folder, `audio-${place}.wav`)
        await downloadAudio(part, download, network)
        try {
          await toWav(download, wav, signal)
          parts.push(await readWav(wav))
        } catch (error) {
          if (!(error instanceof NoAudioTrack)) throw error
        }
        await rm(download)
      }
      return { samples: joined(parts) }
    } finally {
      // A converter that was just killed may still put a file there.
      await rm(folder, { recursive: true, force: true, maxRetries: 3 })
    }
  }
}

function joined(parts: Int16Array[]): Int16Array {
  if (parts[0] && parts.length === 1) return parts[0]
  const samples = new Int16Array(parts.reduce((length, part) => length + part.length, 0))
  let at = 0
  for (const part of parts) {
    samples.set(part, at)
    at += part.length
  }
  return samples
}

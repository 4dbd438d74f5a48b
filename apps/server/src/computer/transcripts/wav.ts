/** Sound as the speech engine takes it: 16-bit samples of one channel. Like WAV, every supported computer is little-endian. */

/** Samples per second. */
export const RATE = 16_000

export const msAt = (index: number) => Math.round((index * 1000) / RATE)
export const indexAt = (ms: number) => Math.round((ms * RATE) / 1000)

/** A copy of the file's samples; none without a "data" chunk. The format isn't read: our own conversion chose it. */
export function wavSamples(file: Buffer): Int16Array {
  for (let at = 12; at + 8 <= file.length; ) {
    const size = file.readUInt32LE(at + 4)
    if (file.toString('latin1', at, at + 4) === 'data') {
      const data = file.subarray(at + 8, at + 8 + size)
      // A view won't do: the chunk may begin at an odd address.
      return new Int16Array(new Uint8Array(data).buffer, 0, Math.floor(data.length / 2))
    }
    at += 8 + size + (size % 2)
  }
  return new Int16Array()
}

export function wavFile(samples: Int16Array): Buffer {
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.writeUInt32LE(36 + samples.byteLength, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16) // the size of this chunk
  header.writeUInt16LE(1, 20) // PCM
  header.writeUInt16LE(1, 22) // channels
  header.writeUInt32LE(RATE, 24)
  header.writeUInt32LE(RATE * 2, 28) // bytes per second
  header.writeUInt16LE(2, 32) // bytes per sample
  header.writeUInt16LE(16, 34) // bits per sample
  header.write('data', 36)
  header.writeUInt32LE(samples.byteLength, 40)
  return Buffer.concat([header, new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength)])
}

const PIECE_SECONDS = { least: 40, aimed: 60, most: 80 }

/** Where the piece that begins at `start` ends: in its quietest tenth of a second, so that no word is cut in two. */
export function quietCut(samples: Int16Array, start: number, rate = RATE): number {
  const after = (seconds: number) => start + seconds * rate
  if (samples.length <= after(PIECE_SECONDS.most)) return samples.length

  const window = Math.round(rate / 10)
  let best = { at: start, score: Number.POSITIVE_INFINITY }
  for (let at = after(PIECE_SECONDS.least); at + window <= after(PIECE_SECONDS.most); at += window) {
    const loudness = samples.subarray(at, at + window).reduce((sum, sample) => sum + sample * sample, 0)
    // The distance is so small beside any sound that it only decides between silences.
    const score = loudness + Math.abs(at - after(PIECE_SECONDS.aimed)) / rate
    if (score < best.score) best = { at, score }
  }
  return best.at + Math.floor(window / 2)
}

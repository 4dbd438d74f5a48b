/** Sound as the speech engine takes it: 16-bit samples of one channel. Like WAV, every supported computer is little-endian. */
import { type FileHandle, open } from 'node:fs/promises'

/** Samples per second. */
export const RATE = 16_000

const SLICE_BYTES = 1024 * 1024

export const msAt = (index: number) => Math.round((index * 1000) / RATE)
export const indexAt = (ms: number) => Math.round((ms * RATE) / 1000)

/** The file's samples; none without a "data" chunk. The format isn't read: our own conversion chose it. */
export async function readWav(path: string): Promise<Int16Array> {
  await using file = await open(path)
  const { size: fileSize } = await file.stat()
  const header = Buffer.alloc(8)
  for (let at = 12; at + header.length <= fileSize; ) {
    await file.read(header, 0, header.length, at)
    const size = header.readUInt32LE(4)
    at += header.length
    if (header.toString('latin1', 0, 4) === 'data') return await readSamples(file, at, Math.min(size, fileSize - at))
    at += size + (size % 2)
  }
  return new Int16Array()
}

/** Hours of sound are hundreds of megabytes, so there is one copy, and it is filled bit by bit. */
async function readSamples(file: FileHandle, position: number, bytes: number): Promise<Int16Array> {
  const samples = new Int16Array(Math.floor(bytes / 2))
  const target = new Uint8Array(samples.buffer)
  for (let at = 0; at < target.length; ) {
    const { bytesRead } = await file.read(target, at, Math.min(SLICE_BYTES, target.length - at), position + at)
    if (bytesRead === 0) break
    at += bytesRead
  }
  return samples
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

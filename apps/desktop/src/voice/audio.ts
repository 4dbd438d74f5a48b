/** Cuts a recording at its quiet points into pieces short enough for the speech model. */

/** The samples of a 16-bit WAV file, in place in the caller's bytes. */
interface Audio {
  samples: Buffer
  /** Frames a second. */
  rate: number
  /** Bytes in a frame: one sample of every channel. */
  frame: number
  frames: number
}

interface Piece {
  /** Frames; `to` is the first that no longer belongs to it. */
  from: number
  to: number
  /** The root mean square of the first channel, on the 16-bit scale. */
  level: number
}

const SHORTEST_CUT_SECONDS = 6
const LONGEST_PIECE_SECONDS = 18
const BLOCKS_PER_SECOND = 10

/** Raises for anything but a 16-bit WAV file. */
export function voicePieces(wav: Uint8Array): { audio: Audio; pieces: Piece[] } {
  const audio = readWav(wav)
  const { samples, rate, frame, frames } = audio
  const block = Math.max(1, Math.round(rate / BLOCKS_PER_SECOND))
  const energies = Float64Array.from({ length: Math.ceil(frames / block) }, (_, index) => {
    const end = Math.min(frames, (index + 1) * block)
    let energy = 0
    for (let at = index * block; at < end; at++) energy += samples.readInt16LE(at * frame) ** 2
    return energy
  })

  function piece(from: number, to: number): Piece {
    const energy = energies.subarray(Math.floor(from / block), Math.ceil(to / block)).reduce((sum, one) => sum + one, 0)
    return { from, to, level: Math.sqrt(energy / Math.max(1, to - from)) }
  }

  const pieces: Piece[] = []
  let from = 0
  while (frames - from > LONGEST_PIECE_SECONDS * rate) {
    const first = Math.ceil((from + SHORTEST_CUT_SECONDS * rate) / block)
    // There is no cut within the last second, which would leave a scrap.
    const end = Math.floor(Math.min(from + LONGEST_PIECE_SECONDS * rate, frames - rate) / block)
    const candidates = energies.subarray(first, end)
    const cut = Math.round((first + candidates.indexOf(Math.min(...candidates)) + 0.5) * block)
    pieces.push(piece(from, cut))
    from = cut
  }
  if (from < frames) pieces.push(piece(from, frames))
  return { audio, pieces }
}

/** The piece, with all its channels, as a WAV file of its own. */
export function wavOf({ samples, rate, frame }: Omit<Audio, 'frames'>, { from, to }: Omit<Piece, 'level'>): Buffer {
  const data = samples.subarray(from * frame, to * frame)
  const header = Buffer.alloc(44)
  header.write('RIFF', 0)
  header.writeUInt32LE(36 + data.length, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(frame / 2, 22)
  header.writeUInt32LE(rate, 24)
  header.writeUInt32LE(rate * frame, 28)
  header.writeUInt16LE(frame, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(data.length, 40)
  return Buffer.concat([header, data])
}

function readWav(wav: Uint8Array): Audio {
  const bytes = Buffer.from(wav.buffer, wav.byteOffset, wav.byteLength)
  const idAt = (offset: number) => bytes.toString('latin1', offset, offset + 4)
  const isWav = idAt(0) === 'RIFF' && idAt(8) === 'WAVE'
  let [channels, rate, bits] = [0, 0, 0]

  for (let offset = 12; isWav && offset + 8 <= bytes.length; ) {
    const size = bytes.readUInt32LE(offset + 4)
    if (idAt(offset) === 'fmt ' && offset + 24 <= bytes.length) {
      channels = bytes.readUInt16LE(offset + 10)
      rate = bytes.readUInt32LE(offset + 12)
      bits = bytes.readUInt16LE(offset + 22)
    } else if (idAt(offset) === 'data' && rate > 0 && channels > 0 && bits === 16) {
      // A recorder that streams declares more than it has written.
      const samples = bytes.subarray(offset + 8, offset + 8 + size)
      return { samples, rate, frame: channels * 2, frames: Math.floor(samples.length / (channels * 2)) }
    }
    offset += 8 + size + (size & 1)
  }
  throw new Error('语音识别需要 16 位 PCM 的 WAV 音频')
}

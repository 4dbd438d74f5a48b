import { readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { lacks } from '../../../server/test/programs.ts'
import { voicePieces, wavOf } from './audio.ts'
import { localVoice } from './engine.ts'
import { VOICE_MODELS, VoiceModel } from './model.ts'

/**
 * At this rate a frame lasts one millisecond and an energy block is 100 frames, so frame numbers
 * and milliseconds are the same.
 */
const RATE = 1000

/** The second channel is always loud. */
function recording(seconds: number, levelAt: (second: number) => number = () => 1000): Buffer {
  const frames = Math.round(seconds * RATE)
  // Samples alternate between the channels: odd positions are the second one, even ones take the
  // level for their second. If the level were measured over both channels, the loud one would hide
  // every pause.
  const samples = Int16Array.from({ length: frames * 2 }, (_, at) => (at % 2 ? 9000 : levelAt(at / 2 / RATE)))
  return wavOf({ samples: Buffer.from(samples.buffer), rate: RATE, frame: 4 }, { from: 0, to: frames })
}

/**
 * A pause of 0.1 seconds fills exactly one energy block when it starts on a tenth.
 */
const quietAt =
  (...pauses: number[]) =>
  (second: number) =>
    pauses.some((pause) => second >= pause && second < pause + 0.1) ? 0 : 1000

/**
 * The model files are empty ones stretched to their full size, which is enough for `status`, as it
 * compares sizes only.
 */
function engine(...replies: (string | number)[]) {
  const folder = temporaryFolder()
  for (const { name, size } of VOICE_MODELS) {
    writeFileSync(join(folder, name), '')
    truncateSync(join(folder, name), size)
  }
  writeFileSync(join(folder, 'replies.json'), JSON.stringify(replies))
  const program = join(folder, 'llama-server')
  const script = join(import.meta.dirname, '../../test/llama-server.ts')
  // `exec` puts the script in the shell's place under the same process id, so a signal to that id
  // reaches the server itself.
  writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' '${script}' "$@"\n`, { mode: 0o700 })

  const voice = localVoice(program, new VoiceModel({ folder, fetch }))
  onTestFinished(voice.close)
  const lines = () => readFileSync(join(folder, 'requests.jsonl'), 'utf8').trim().split('\n')
  return { voice, program, requests: () => lines().map((line) => JSON.parse(line)) }
}

/**
 * Signal 0 delivers nothing and only asks whether the process exists; `kill` throws when it
 * doesn't.
 */
function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

// Eighteen seconds is not over the limit, so nothing is cut. At 18.05 the last second is barred,
// which leaves blocks 60 to 169; the pause at 17.5 is out of reach, all are equally loud, and the
// first wins: (60 + 0.5) * 100 = 6050. At 40 the pause at 3 comes before the shortest cut, so the
// cuts fall in the middle of blocks 150 and 300.
test.for([
  [18, [9], [18_000]],
  [18.05, [17.5], [6050, 18_050]],
  [40, [3, 15, 30], [15_050, 30_050, 40_000]],
] as const)('%d seconds with pauses at %j end at %j', ([seconds, pauses, ends]) => {
  // Bytes from the bridge or from a pool begin anywhere in their buffer.
  const bytes = Buffer.concat([Buffer.of(0), recording(seconds, quietAt(...pauses))]).subarray(1)
  expect(voicePieces(bytes).pieces.map(({ to }) => to)).toEqual(ends)
})

// The offsets are those of the header `wavOf` writes: 34 holds the bits of a sample, 22 the
// channels. With the data chunk first, its format is still unknown when it is reached, so it is
// passed over.
test.for<[string, (wav: Buffer) => Buffer]>([
  ['nothing', () => Buffer.of()],
  ['eight bits', (wav) => wav.fill(8, 34, 35)],
  ['no channel', (wav) => wav.fill(0, 22, 24)],
  ['the data first', (wav) => Buffer.concat([wav.subarray(0, 12), wav.subarray(36), wav.subarray(12, 36)])],
])('refuses a file with %s', ([, spoil]) => {
  expect(() => voicePieces(spoil(recording(1)))).toThrow('语音识别需要 16 位 PCM 的 WAV 音频')
})

test('sends each piece that has something to hear, and joins what was heard', async () => {
  const replies = ['language Chinese<asr_text>你好', ' Language English hello ', 'world', '', '<asr_text>再见']
  const { voice, requests } = engine(...replies)
  expect(voice.status()).toEqual({ ready: true, model: 'Qwen3-ASR 0.6B', bytes: 1_019_141_728 })
  // A level of 59 is just under the lowest that is sent, and 190 frames are fewer than the 200
  // needed. Neither recording uses up a reply.
  expect(await voice.transcribe(recording(5, () => 59))).toBe('')
  expect(await voice.transcribe(recording(0.19))).toBe('')

  const wav = recording(40, quietAt(15, 30))
  // Three pieces take the first three replies. No blank goes between Chinese and Latin text, but
  // one goes between the two English words.
  expect(await voice.transcribe(wav, ' 墨萤，Kelvarn ；、tamsk;')).toBe('你好hello world')
  expect(await voice.segments(recording(20, quietAt(10)), undefined, ' , ')).toEqual([
    { startMs: 10_050, endMs: 20_000, text: '再见' },
  ])

  // The fourth request had only separators for words, which leave an empty prompt, so it has no
  // system message.
  const [, second, , fourth] = requests().map(({ body }) => body.messages)
  expect(second[0]).toEqual({ role: 'system', content: '墨萤 Kelvarn tamsk' })
  const sent = voicePieces(Buffer.from(second[1].content[0].input_audio.data, 'base64')).audio
  expect(sent).toMatchObject({ rate: RATE, frame: 4, frames: 15_000 })
  // The second piece runs from frame 15,050 to 30,050, at four bytes a frame after the 44-byte
  // header. Both channels must arrive unchanged.
  expect(sent.samples.equals(wav.subarray(44 + 15_050 * 4, 44 + 30_050 * 4))).toBe(true)
  expect(fourth).toHaveLength(1)
})

test("callers share a start that outlasts one's abort, and a server that is gone is replaced", async () => {
  const { voice, requests } = engine('heard', 500)
  const impatient = new AbortController()
  // The expectation is attached before the abort, so that the rejection is never unhandled.
  const aborted = expect(voice.segments(recording(1), impatient.signal)).rejects.toThrow('enough')
  const patient = voice.transcribe(recording(1))
  impatient.abort(new Error('enough'))
  await aborted
  expect(await patient).toBe('heard')
  await expect(voice.transcribe(recording(1))).rejects.toThrow('本机语音识别出错了(500)')

  const [first] = requests()
  process.kill(first.pid)
  // The next recording must find the server gone, so the test waits for the process to end.
  await expect.poll(() => isRunning(first.pid)).toBe(false)
  expect(await voice.transcribe(recording(1))).toBe('heard')
  const last = requests().at(-1)
  expect(last.key).not.toBe(first.key)
  voice.close()
  await expect.poll(() => isRunning(last.pid)).toBe(false)
})

test.skipIf(lacks('lsof'))('no recording goes to a program that has taken the port first', async () => {
  const { voice, program } = engine('heard by a stranger')
  // The listener now runs as a child in the background, while the process that was started becomes
  // a plain `sleep`. The port is thus held by another process than the one started. `timeout` ends
  // the listener after five seconds.
  writeFileSync(program, `${readFileSync(program, 'utf8').replace('exec', 'timeout 5').trim()} &\nexec sleep 60\n`)
  await expect(voice.transcribe(recording(1))).rejects.toThrow('本机语音识别没能启动')
})

test('a server that is closed as it starts, or that exits, is a failed start', async () => {
  const { voice, program } = engine()
  // `transcribe` creates the server before its first await, so `close` already has one to stop.
  const closed = voice.transcribe(recording(1))
  voice.close()
  await expect(closed).rejects.toThrow('本机语音识别没能启动')
  writeFileSync(program, '#!/bin/sh\nexit 1\n')
  await expect(voice.transcribe(recording(1))).rejects.toThrow('本机语音识别没能启动')
})

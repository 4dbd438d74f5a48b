/*
 * Checks the bytes that wavFile writes, the chunk search of readWav and the places where quietCut
 * ends a piece. The reader is tried on the writer's output and on handmade bytes, each through a
 * real file.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { quietCut, readWav, wavFile } from './wav.ts'

test('a piece becomes a canonical file of its own samples alone', () => {
  // The view starts 2 bytes into its buffer. Both 9s must stay out, so 4 bytes of data give a RIFF
  // size of 40 (0x28).
  const file = wavFile(Int16Array.of(9, 1, -2, 9).subarray(1, 3))
  expect(file.toString('hex')).toBe(
    '52494646280000005741564566 6d7420 10000000 0100 0100 803e0000 007d0000 0200 1000 64617461 04000000 0100feff'.replaceAll(
      ' ',
      '',
    ),
  )
})

test('two minutes of sound come back as they were written', async () => {
  const path = join(temporaryFolder(), 'a.wav')
  // These 3,840,000 bytes take several reads of 1 MiB.
  const samples = Int16Array.from({ length: 120 * 16_000 }, (_, index) => index)
  writeFileSync(path, wavFile(samples))
  expect(Buffer.compare(wavFile(await readWav(path)), wavFile(samples))).toBe(0)
})

test('samples are found behind a chunk of odd size, in a file that is cut short', async () => {
  const path = join(temporaryFolder(), 'a.wav')
  // The "LIST" chunk has 3 bytes and a pad byte. "data" claims far more than the 5 bytes left,
  // which make two samples.
  const bytes = Buffer.from('RIFF????WAVELIST\x03\0\0\0abc\0data\xff\xff\xff\xff\x01\0\xfe\xff\x07', 'latin1')
  writeFileSync(path, bytes)
  expect(await readWav(path)).toEqual(Int16Array.of(1, -2))
  writeFileSync(path, bytes.subarray(0, 24))
  expect(await readWav(path)).toHaveLength(0)
})

const RATE = 100

// A window is 10 samples and the cut is its middle: 6000 + 5 is 60.05 seconds.
test.each([
  ['the rest, when it is short', 90, 10, [], 90],
  ['the silence nearest to a minute', 100, 0, [[0, 100]], 60.05],
  [
    'the earlier of two as near',
    100,
    0,
    [
      [50, 50.1],
      [70, 70.1],
    ],
    50.05,
  ],
  [
    'the one pause in reach',
    200,
    10,
    [
      [49, 50],
      [89.9, 91],
    ],
    89.95,
  ],
])('a piece ends at %s', (_where, seconds, start, pauses, end) => {
  const at = (second = 0) => Math.round(second * RATE)
  const samples = new Int16Array(at(seconds)).fill(-100)
  for (const [from, to] of pauses) samples.fill(0, at(from), at(to))
  expect(quietCut(samples, at(start), RATE)).toBe(at(end))
})

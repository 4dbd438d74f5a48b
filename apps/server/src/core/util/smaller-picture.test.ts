/*
 * Makes noisy pictures, which compress badly and so get past the size limit, and checks which ones
 * `smallerPicture` shrinks and which it leaves alone.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { smallerPicture } from './smaller-picture.ts'

const grain = { type: 'gaussian', mean: 128, sigma: 40 } as const
const noise = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'red', noise: grain } })

test('a photo gets smaller and upright, and a long screenshot stays readable', async () => {
  // Orientation 6 means a quarter turn: upright it is 1800 × 2400, and bringing the shorter side
  // to 1536 makes the longer one 2048.
  const photo = await noise(2400, 1800).withMetadata({ orientation: 6 }).jpeg({ quality: 100 }).toBuffer()
  const smaller = await smallerPicture(photo)
  expect(smaller?.length).toBeLessThan(photo.length)
  expect(await sharp(smaller).metadata()).toMatchObject({ format: 'jpeg', width: 1536, height: 2048 })

  const long = await smallerPicture(await noise(600, 5000).png().toBuffer())
  expect(await sharp(long).metadata()).toMatchObject({ format: 'jpeg', width: 600, height: 5000 })
})

test('a photo that its phone has written slightly wrong gets smaller too', async () => {
  const photo = await noise(1500, 1500).jpeg({ quality: 100 }).toBuffer()
  const scan = photo.indexOf(Buffer.from('ffda', 'hex'))
  // The segment's length counts its own two bytes, so the sum without the last 2 is the segment's
  // end; the field sits two bytes before that.
  const lastCoefficient = scan + 2 + photo.readUInt16BE(scan + 2) - 2
  expect(photo[lastCoefficient]).toBe(63)
  photo[lastCoefficient] = 0
  expect(await smallerPicture(photo)).toBeDefined()
})

// Each case is turned down at a different step; the damaged one keeps 500,000 bytes so that it
// passes the size check and fails in decoding.
test.each([
  ['a small one', async () => noise(100, 100).png().toBuffer()],
  ['one with transparent places', async () => noise(900, 900).ensureAlpha(0.5).png().toBuffer()],
  ['another format', async () => noise(1500, 1500).webp({ quality: 100 }).toBuffer()],
  ['a damaged one', async () => (await noise(1500, 1500).png().toBuffer()).subarray(0, 500_000)],
])('%s stays as it is', async (_, make) => {
  expect(await smallerPicture(await make())).toBeUndefined()
})

import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { lacks } from '../../../test/programs.ts'
import { served, standInSites } from '../../../test/sites.ts'
import { generatedMedia } from '../../../test/voice.ts'
import { audioPreparer } from './audio.ts'
import { RATE } from './wav.ts'

/** A video of Bilibili that comes in these parts, prepared in the temporary folder `scratch`. */
async function prepare(parts: (string | Buffer<ArrayBuffer>)[], scratch: string) {
  // The query carries the part's place, so `?1` is answered with `parts[1]`.
  const durl = parts.map((_part, place) => ({ url: `https://cdn.example/part?${place}` }))
  // With `dash` null there is no separate sound track, so the source is built from `durl`: its
  // first entry, with the others as `more`.
  const { fetch } = await standInSites({
    'api.bilibili.com/x/web-interface/view': () => Response.json({ data: { cid: 1 } }),
    'api.bilibili.com/x/player/playurl': () => Response.json({ data: { dash: null, durl } }),
    'cdn.example/part': ({ search }) => served(parts[Number(search.slice(1))], 'video/mp4'),
  })
  // `tmpdir()` reads the variable when it is called, so this has to come before the preparation
  // starts.
  vi.stubEnv('TMPDIR', scratch)
  onTestFinished(() => void vi.unstubAllEnvs())
  return audioPreparer(fetch)({ sourceUrl: 'https://www.bilibili.com/video/BV1a' }, new AbortController().signal)
}

describe.skipIf(lacks('ffmpeg'))('with ffmpeg', () => {
  test('parts are joined in order, and one without a sound track is skipped', async () => {
    const scratch = temporaryFolder()
    const parts = [
      generatedMedia('anullsrc=d=1', 'silence.flv'),
      generatedMedia('color=s=16x16:d=1', 'mute.mp4'),
      generatedMedia('sine=440:d=1', 'tone.mp4'),
    ]
    const { samples } = await prepare(parts, scratch)
    const peak = (second: number) => Math.max(...samples.subarray(second * RATE, (second + 0.1) * RATE))
    // Three parts of one second each, but the mute one adds no samples: 2 seconds, not 3.
    expect(samples.length / RATE).toBeCloseTo(2, 0)
    // Second 0.5 lies in the silence and second 1.5 in the tone, which proves the order.
    expect([peak(0.5), peak(1.5) > 1000]).toEqual([0, true])
    expect(readdirSync(scratch)).toEqual([])
  })

  test("a video that is a playlist doesn't get this computer's files transcribed", async () => {
    const scratch = temporaryFolder()
    const recording = join(temporaryFolder(), 'private.ts')
    // The recording is real and decodable, so a converter that followed the playlist would succeed
    // and the rejection below would not come.
    writeFileSync(recording, generatedMedia('sine=440:d=1', 'private.ts'))
    const playlist = `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${recording}\n#EXT-X-ENDLIST\n`
    await expect(prepare([playlist], scratch)).rejects.toThrow('声音解不出来')
    expect(readdirSync(scratch)).toEqual([])
  })
})

/*
 * Prepares a picture for a model by running `sips`: it reads size and format first, then either
 * hands over the file's own bytes or makes a JPEG in a temporary folder. Both ways report the
 * original's properties, and `copied` tells which was taken. A failing program or an unreadable
 * size rejects the call.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Picture } from '../service/file-request.ts'
import type { ImageScaler } from './files/images.ts'
import { runProgram } from './process.ts'

const PROBE_TIME_MS = 20_000
const CONVERSION_TIME_MS = 30_000
const FORMATS_THAT_MODELS_TAKE = ['jpeg', 'png', 'gif']

/** Scales with the Mac's program at the path `sips`. */
export function sipsImages(sips: string): ImageScaler {
  return {
    async fit(path, longest) {
      const original = await probe(sips, path)
      // With a `longest` of 1000, 1000 x 400 fits and 1001 x 400 doesn't. A small picture in
      // another format is still converted, at its own size.
      const fits = Math.max(original.width, original.height) <= longest
      if (fits && FORMATS_THAT_MODELS_TAKE.includes(original.format)) {
        const { width, height, format } = original
        return { bytes: await readFile(path), mimeType: `image/${format}`, width, height, original, copied: false }
      }

      const folder = await mkdtemp(join(tmpdir(), 'kelvarn-image-'))
      try {
        const copy = join(folder, 'image.jpg')
        // With -Z, sips would also enlarge.
        const scaling = fits ? [] : ['-Z', String(longest)]
        await runProgram(sips, [...scaling, '-s', 'format', 'jpeg', path, '--out', copy], CONVERSION_TIME_MS)
        // Measured again, since the scaled size is known only from the result.
        const { width, height } = await probe(sips, copy)
        return { bytes: await readFile(copy), mimeType: 'image/jpeg', width, height, original, copied: true }
      } finally {
        await rm(folder, { recursive: true, force: true })
      }
    },
  }
}

async function probe(sips: string, path: string): Promise<Picture['original']> {
  const output = await runProgram(sips, ['-g', 'pixelWidth', '-g', 'pixelHeight', '-g', 'format', path], PROBE_TIME_MS)
  const property = (name: string) => new RegExp(`^\\s*${name}: (\\S+)`, 'm').exec(output)?.[1] ?? ''
  const [width, height] = [Number(property('pixelWidth')), Number(property('pixelHeight'))]
  // A missing property becomes 0 and an unreadable one NaN; neither is above 0.
  if (!(width > 0 && height > 0)) throw new Error('sips found no picture')
  return { width, height, format: property('format') }
}

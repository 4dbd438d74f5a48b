/** Phones and screens make pictures of several megabytes, of which nobody here sees more than a tenth. */

const LARGE_BYTES = 400_000
/** The shorter side has at most so many pixels: a long screenshot keeps its width, and stays readable. */
const MAX_SIDE = 1536
/** A progressive picture takes all of its pixels in memory, others a strip at a time. */
const MAX_PROGRESSIVE_PIXELS = 60_000_000
/** How JPEG and PNG begin. The library would run whatever else a file may hold, such as an SVG that takes hours. */
const BEGINNINGS = [Buffer.from('ffd8ff', 'hex'), Buffer.from('89504e47', 'hex')]

/**
 * A large photo or screenshot as a smaller JPEG. `undefined`: it stays as it is, since it is small already, has
 * transparent places, or can't be read.
 */
export async function smallerPicture(picture: Uint8Array): Promise<Buffer | undefined> {
  if (picture.length <= LARGE_BYTES) return undefined
  if (!BEGINNINGS.some((beginning) => beginning.equals(picture.subarray(0, beginning.length)))) return undefined
  try {
    // A native package: where it can't be loaded, pictures just stay large.
    const { default: sharp } = await import('sharp')
    // No picture comes twice.
    sharp.cache(false)
    // Some phones write files that are slightly wrong, and that every other program shows.
    const original = sharp(picture, { failOn: 'error' })
    const { width, height, hasAlpha, isProgressive } = await original.metadata()
    if (isProgressive && width * height > MAX_PROGRESSIVE_PIXELS) return undefined
    const { data, info: raw } = await original
      // Phones store how they were held in place of turning the picture.
      .autoOrient()
      .resize({ width: MAX_SIDE, height: MAX_SIDE, fit: 'outside', withoutEnlargement: true })
      .raw()
      .toBuffer({ resolveWithObject: true })
    const scaled = sharp(data, { raw })
    if (hasAlpha && !(await scaled.stats()).isOpaque) return undefined
    const smaller = await scaled.jpeg({ quality: 85 }).toBuffer()
    return smaller.length < picture.length ? smaller : undefined
  } catch {
    return undefined
  }
}

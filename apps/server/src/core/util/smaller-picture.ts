/** Phones and screens make pictures of several megabytes, of which nobody here sees more than a tenth. */

const LARGE_BYTES = 400_000
/** Of the shorter side: a long screenshot keeps its width, and stays readable. */
const MAX_SIDE = 1536

/**
 * A large photo or screenshot as a smaller JPEG. `undefined`: it stays as it is, since it is small already, has
 * transparent places, or can't be read.
 */
export async function smallerPicture(picture: Uint8Array): Promise<Buffer | undefined> {
  if (picture.length <= LARGE_BYTES) return undefined
  try {
    // A native package: where it can't be loaded, pictures just stay large.
    const { default: sharp } = await import('sharp')
    // No picture comes twice.
    sharp.cache(false)
    const { format, hasAlpha } = await sharp(picture).metadata()
    if (format !== 'jpeg' && format !== 'png') return undefined
    if (hasAlpha && !(await sharp(picture).stats()).isOpaque) return undefined
    // Phones store how they were held in place of turning the picture.
    const smaller = await sharp(picture)
      .autoOrient()
      .resize({ width: MAX_SIDE, height: MAX_SIDE, fit: 'outside', withoutEnlargement: true })
      .jpeg({ quality: 85 })
      .toBuffer()
    return smaller.length < picture.length ? smaller : undefined
  } catch {
    return undefined
  }
}

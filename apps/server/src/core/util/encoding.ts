/** What a text is encoded in, as far as its bytes tell: old Chinese files are in GBK, which is a part of GB 18030. */
export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030'

/** `undefined` for what is no text in any of them. GB 18030 may be a wrong guess. */
export function encodingOf(bytes: Uint8Array): TextEncoding | undefined {
  const mark = `${bytes[0]} ${bytes[1]}`
  if (mark === '255 254') return 'utf-16le'
  if (mark === '254 255') return 'utf-16be'
  return (['utf-8', 'gb18030'] as const).find((encoding) => isIn(encoding, bytes))
}

function isIn(encoding: TextEncoding, bytes: Uint8Array): boolean {
  try {
    new TextDecoder(encoding, { fatal: true }).decode(bytes)
    return true
  } catch {
    return false
  }
}

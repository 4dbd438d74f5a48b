/** The part of the ZIP format that backups use: deflate, UTF-8 names, no comments and no ZIP64. */

export const LOCAL_HEADER = { signature: 0x04034b50, length: 30 } as const
export const DATA_DESCRIPTOR = { signature: 0x08074b50 } as const
export const DIRECTORY_ENTRY = { signature: 0x02014b50, length: 46 } as const
export const END_RECORD = { signature: 0x06054b50, length: 22 } as const

/** What the central directory says of an entry. */
export interface ZipEntry {
  name: string
  crc: number
  compressedSize: number
  size: number
  /** Where the local header begins. */
  offset: number
}

/** Credentials in files. A file is the user's: it is changed only where that can't break it. */
import { isUtf8 } from 'node:buffer'
import { open, readFile } from 'node:fs/promises'
import { unlessMissing } from '../util/error-code.ts'
import { replaceFile } from '../util/private-file.ts'
import type { Sanitize } from './scrub.ts'

const CHUNK_BYTES = 1024 * 1024

/** For a file that nobody writes meanwhile. A missing one holds nothing, and one that isn't text is left as it is. */
export async function scrubTextFile(path: string, sanitize: Sanitize): Promise<void> {
  const bytes = await unlessMissing(readFile(path))
  if (!bytes || !isUtf8(bytes) || bytes.includes(0)) return
  const text = bytes.toString()
  const clean = sanitize(text)
  if (clean !== text) await replaceFile(path, clean)
}

/** Overwrites these texts with asterisks where they stand, so that a program may go on appending and a reader keep its place. */
export async function maskInFile(path: string, texts: readonly string[]): Promise<void> {
  if (texts.length === 0) return
  await using file = await unlessMissing(open(path, 'r+'))
  if (!file) return
  const { size } = await file.stat()
  const sought = texts.map((text) => Buffer.from(text)).sort((a, b) => b.length - a.length)
  // Each chunk reaches into the next by the longest text, which may lie across their border.
  const buffer = Buffer.alloc(Math.min(size, CHUNK_BYTES + (sought[0]?.length ?? 0)))
  for (let position = 0; position < size; position += CHUNK_BYTES) {
    const chunk = buffer.subarray(0, (await file.read({ buffer, position })).bytesRead)
    for (const text of sought) {
      for (let at = chunk.indexOf(text); at >= 0 && at < CHUNK_BYTES; at = chunk.indexOf(text, at + text.length)) {
        await file.write('*'.repeat(text.length), position + at)
      }
    }
  }
}

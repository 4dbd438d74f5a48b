/** Office documents, made of as little as a test needs. */
import { deflateRawSync } from 'node:zlib'
import { DIRECTORY_ENTRY, END_RECORD, LOCAL_HEADER } from '#core/export/zip-format.ts'

/** Bytes go in as they are: they are an entry's data, already deflated. */
export function zip(entries: Record<string, string | Buffer>, { stored = false } = {}): Buffer {
  // Entry data and directory records grow side by side, because the directory has to follow all
  // the data.
  const [body, directory] = [[], []] as [Buffer[], Buffer[]]
  const record = ({ signature, length }: { signature: number; length: number }) => {
    const bytes = Buffer.alloc(length)
    bytes.writeUInt32LE(signature)
    return bytes
  }
  let offset = 0
  for (const [name, text] of Object.entries(entries)) {
    const data = stored || typeof text !== 'string' ? Buffer.from(text) : deflateRawSync(text)
    const header = record(DIRECTORY_ENTRY)
    // Method 8 is deflate, 0 is stored. This holds for a Buffer too, which must therefore match
    // `stored`.
    header.writeUInt16LE(stored ? 0 : 8, 10)
    header.writeUInt32LE(data.length, 20)
    // Counted in bytes: `é.xml` has five characters but six bytes.
    header.writeUInt16LE(Buffer.byteLength(name), 28)
    header.writeUInt32LE(offset, 42)
    directory.push(header, Buffer.from(name))
    // The local header carries nothing but its signature. With a name length of zero, the data
    // follows it directly.
    body.push(record(LOCAL_HEADER), data)
    offset += LOCAL_HEADER.length + data.length
  }
  const end = record(END_RECORD)
  end.writeUInt16LE(Object.keys(entries).length, 10)
  // After the loop, `offset` is the length of all the data, which is where the directory starts.
  end.writeUInt32LE(offset, 16)
  // Nine bytes follow the end record, so a reader has to search for its signature.
  return Buffer.concat([...body, ...directory, end, Buffer.from('a comment')])
}

export function workbook(rows: string, more: Record<string, string> = {}): Buffer {
  return zip({ 'xl/worksheets/sheet1.xml': `<worksheet><sheetData>${rows}</sheetData></worksheet>`, ...more })
}

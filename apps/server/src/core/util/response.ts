/** The first `bytes` of an answer's body, or all of a shorter one. The rest is never fetched. */
export async function readAtMost(
  { body }: { body: AsyncIterable<Uint8Array> | null },
  bytes: number,
): Promise<Buffer<ArrayBuffer>> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    chunks.push(chunk)
    size += chunk.length
    if (size >= bytes) break
  }
  return Buffer.concat(chunks, Math.min(size, bytes))
}

/** Lets go of the connection of an answer that won't be read. Never fails. */
export async function discardBody({ body }: Response): Promise<void> {
  await body?.cancel().catch(() => {})
}

/** "text/html" of "Text/HTML; charset=utf-8"; empty when the answer names no type. */
export function mediaTypeOf({ headers }: Response): string {
  return headers.get('Content-Type')?.split(';', 1)[0]?.trim().toLowerCase() ?? ''
}

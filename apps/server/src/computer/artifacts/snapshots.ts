/** The bytes of every version, in `<dataDir>/artifacts/<id>/v<version>`. None is handed out unless its hash is right. */
import { createHash } from 'node:crypto'
import { type FileHandle, mkdir, open, rm } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { unlessMissing } from '#core/util/error-code.ts'
import { replaceFile } from '#core/util/private-file.ts'
import { ArtifactDamagedError, type ArtifactVersion, type ByteRange } from './types.ts'

type Recorded = Pick<ArtifactVersion, 'version' | 'sha256' | 'size'>

/** Relative to the data folder. */
export function snapshotPath(id: string, version: number): string {
  return `artifacts/${id}/v${version}`
}

export class Snapshots {
  readonly #dataDir: string
  /** Time and size of each file when its hash was last found right: a video is asked for in hundreds of ranges. */
  readonly #verified = new Map<string, string>()

  constructor(dataDir: string) {
    this.#dataDir = dataDir
  }

  async write(id: string, version: number, bytes: Uint8Array): Promise<void> {
    const path = this.#path(id, version)
    this.#verified.delete(path)
    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    await replaceFile(path, bytes)
  }

  /** Fails with an `ArtifactDamagedError` when the file is missing or has other bytes than were recorded. */
  async read(id: string, recorded: Recorded, range?: ByteRange): Promise<Buffer<ArrayBuffer>> {
    const path = this.#path(id, recorded.version)
    await using file = await unlessMissing(open(path))
    if (!file || !(await this.#matches(path, file, recorded))) throw new ArtifactDamagedError()

    const { start, end } = range ?? { start: 0, end: Infinity }
    const bytes = Buffer.alloc(Math.max(0, Math.min(end + 1, recorded.size) - start))
    const { bytesRead } = await file.read(bytes, 0, bytes.length, start)
    if (bytesRead < bytes.length) throw new ArtifactDamagedError()
    return bytes
  }

  /** Never fails: what can't be read isn't intact. */
  async intact(id: string, recorded: Recorded): Promise<boolean> {
    const path = this.#path(id, recorded.version)
    try {
      await using file = await open(path)
      return await this.#matches(path, file, recorded)
    } catch {
      return false
    }
  }

  async removeVersion(id: string, version: number): Promise<void> {
    await rm(this.#path(id, version), { force: true })
  }

  async removeAll(id: string): Promise<void> {
    const folder = dirname(this.#path(id, 1))
    for (const path of this.#verified.keys()) if (dirname(path) === folder) this.#verified.delete(path)
    await rm(folder, { recursive: true, force: true })
  }

  async #matches(path: string, file: FileHandle, { sha256 }: Recorded): Promise<boolean> {
    const { mtimeMs, size } = await file.stat()
    const fingerprint = `${mtimeMs}:${size}`
    if (this.#verified.get(path) === fingerprint) return true

    this.#verified.delete(path)
    const hash = createHash('sha256')
    for await (const chunk of file.createReadStream({ start: 0, autoClose: false })) hash.update(chunk)
    if (hash.digest('hex') !== sha256) return false
    this.#verified.set(path, fingerprint)
    return true
  }

  #path(id: string, version: number): string {
    return resolve(this.#dataDir, snapshotPath(id, version))
  }
}

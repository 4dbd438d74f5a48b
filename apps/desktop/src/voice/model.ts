/** The speech model's files. One has its final name only once it is whole and its digest is right. */
import { createHash } from 'node:crypto'
import { createWriteStream, statSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { VoiceStatus } from '@assistant/server/computer/transcripts/voice'
import { abortable } from '@assistant/server/core/util/abort'
import { SingleFlight } from '@assistant/server/core/util/single-flight'

interface ModelFile {
  name: string
  size: number
  sha256: string
}

/** The model and its audio projector. */
type ModelFiles = readonly [ModelFile, ModelFile]

/**
 * The order matters: `paths` takes the first as the model and the second as the projector.
 */
export const VOICE_MODELS: ModelFiles = [
  {
    name: 'Qwen3-ASR-0.6B-Q8_0.gguf',
    size: 804_749_248,
    sha256: 'bca259818b50ca7c4c05e9bdb35a5dc04fa039653a6d6f3f0f331f96f6aa1971',
  },
  {
    name: 'mmproj-Qwen3-ASR-0.6B-Q8_0.gguf',
    size: 214_392_480,
    sha256: '41a342b5e4c514e968cb756de6cd1b7be39eff43c44c57a2ef5fc6522e36603d',
  },
]

/**
 * Removed from the folder once the current files are complete.
 */
const EARLIER_MODELS = ['sensevoice-small-q8.gguf', 'fsmn-vad.gguf']
const DEFAULT_BASE_URL = 'https://huggingface.co/ggml-org/Qwen3-ASR-0.6B-GGUF/resolve/main'
/**
 * The longest silence allowed, not a limit on the whole download: each chunk starts the wait
 * again.
 */
const STALL_MS = 60_000

type Progress = (done: number, total: number) => void

interface VoiceModelOptions {
  folder: string
  fetch(url: string, init: { signal: AbortSignal }): Promise<Response>
  baseUrl?: string
  files?: ModelFiles
  stallMs?: number
}

export class VoiceModel {
  readonly #options: Required<VoiceModelOptions>
  /**
   * One set for all callers, so that one who joins a running download hears of the rest of it. The
   * figures are running totals, so a late listener needs nothing from before.
   */
  readonly #listeners = new Set<Progress>()
  readonly #downloading = new SingleFlight<void>()

  constructor({ folder, fetch, baseUrl, files = VOICE_MODELS, stallMs = STALL_MS }: VoiceModelOptions) {
    // An address that is missing, blank or only slashes falls back to the default. Trailing
    // slashes go because one is added before the file name.
    this.#options = { folder, fetch, files, stallMs, baseUrl: baseUrl?.trim().replace(/\/+$/, '') || DEFAULT_BASE_URL }
  }

  get paths(): { model: string; projector: string } {
    const [model, projector] = this.#options.files
    return { model: this.#pathOf(model), projector: this.#pathOf(projector) }
  }

  /** Goes by the sizes: hashing a gigabyte takes too long for a question. */
  status(): VoiceStatus {
    const { files } = this.#options
    const bytes = files.reduce((sum, { size }) => sum + size, 0)
    return { ready: files.every((file) => this.#has(file)), model: 'Qwen3-ASR 0.6B', bytes }
  }

  /** Callers share one download and its outcome. After a failure the next call starts the missing files anew. */
  download(onProgress?: Progress): Promise<void> {
    // Added before the download starts, or the reports for files already present could be missed.
    if (onProgress) this.#listeners.add(onProgress)
    return this.#downloading.run(() => this.#downloadMissing().finally(() => this.#listeners.clear()))
  }

  async #downloadMissing(): Promise<void> {
    const { folder, files } = this.#options
    await mkdir(folder, { recursive: true })
    const total = this.status().bytes
    let done = 0
    const advance = (bytes: number) => {
      done += bytes
      for (const listener of this.#listeners) listener(done, total)
    }

    // One file at a time. A present file counts with its full size, so `done` ends at `total`
    // whatever had to be fetched.
    for (const file of files) {
      if (this.#has(file)) advance(file.size)
      else await this.#downloadFile(file, advance)
    }
    // Reached only when no download has thrown, so a failed one leaves the earlier model in place.
    // `force` accepts that a file is not there.
    for (const name of EARLIER_MODELS) await rm(join(folder, name), { force: true })
  }

  async #downloadFile(file: ModelFile, advance: (bytes: number) => void): Promise<void> {
    const { fetch, baseUrl, stallMs } = this.#options
    // `#has` looks at the final name alone, so an unfinished file can't pass for a whole one.
    const part = `${this.#pathOf(file)}.part`
    const hash = createHash('sha256')
    const stalled = new AbortController()
    const { signal } = stalled
    // Runs from before the request, so a site that never answers is given up too.
    const stall = setTimeout(() => stalled.abort(new Error('语音模型下载卡住了,再点一次重下')), stallMs)

    async function* measured(chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        // Each chunk is hashed and counted on its way to the disk, which saves reading the file
        // again for the digest.
        stall.refresh()
        hash.update(chunk)
        advance(chunk.length)
        yield chunk
      }
    }

    try {
      const { ok, status, body } = await abortable(fetch(`${baseUrl}/${file.name}`, { signal }), signal)
      if (!ok || !body) throw new Error(`语音模型下载失败(HTTP ${status}),再点一次重下`)
      stall.refresh()
      // Settles only after the last chunk has been through `measured` and written, so the digest
      // below covers the whole file.
      await pipeline(Readable.fromWeb(body), measured, createWriteStream(part), { signal })
      if (hash.digest('hex') !== file.sha256) throw new Error('语音模型下载不完整,再点一次重下')
      await rename(part, this.#pathOf(file))
    } catch (error) {
      // Must be read before the abort below, which would make every failure look aborted. After a
      // stall the signal's reason holds the message for the user, where the error caught may be a
      // plain abort.
      const failure = signal.aborted ? signal.reason : error
      // For a failure other than a stall, such as a bad status, this ends a request whose body is
      // still open.
      stalled.abort()
      await rm(part, { force: true })
      throw failure
    } finally {
      clearTimeout(stall)
    }
  }

  #has(file: ModelFile): boolean {
    // A missing file gives undefined, which equals no size. A file of another size counts as
    // missing and is replaced by the rename after a download.
    return statSync(this.#pathOf(file), { throwIfNoEntry: false })?.size === file.size
  }

  #pathOf({ name }: ModelFile): string {
    return join(this.#options.folder, name)
  }
}

import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { parseJson } from '../util/json.ts'
import { redact, redactText } from './redact.ts'

/**
 * `server.log`: redacted JSON lines, rotated by size into `server.log.1` (newest) to `server.log.<keep>`.
 * Synchronous, so lines never interleave and the last one before a crash is there.
 */
export class FileLog {
  readonly path: string
  readonly #maxBytes: number
  readonly #keep: number
  #size: number

  constructor(folder: string, maxBytes = 10 * 1024 * 1024, keep = 5) {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    this.path = join(folder, 'server.log')
    this.#maxBytes = maxBytes
    this.#keep = keep
    this.#size = statSync(this.path, { throwIfNoEntry: false })?.size ?? 0
  }

  write(entry: object): void {
    const line = `${JSON.stringify(redact(entry))}\n`
    const bytes = Buffer.byteLength(line)
    if (this.#size > 0 && this.#size + bytes > this.#maxBytes) this.#rotate()
    appendFileSync(this.path, line, { mode: 0o600 })
    this.#size += bytes
  }

  #rotate(): void {
    const generation = (n: number) => (n === 0 ? this.path : `${this.path}.${n}`)
    rmSync(generation(this.#keep), { force: true })
    for (let n = this.#keep - 1; n >= 0; n--) {
      if (existsSync(generation(n))) renameSync(generation(n), generation(n + 1))
    }
    this.#size = 0
  }
}

/** Takes secrets that were learnt only later out of the folder's log files. Throws what the file system throws. */
export function scrubLogDirectory(folder: string): void {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (!entry.isFile() || !/\.log(\.\d+)?$/.test(entry.name)) continue
    const path = join(folder, entry.name)
    const text = readFileSync(path, 'utf8')
    const scrubbed = scrubLogText(text)
    if (scrubbed === text) continue
    // In place: the desktop shell may hold its own log open.
    writeFileSync(path, scrubbed)
    chmodSync(path, 0o600)
  }
}

/** A JSON line is redacted string by string: that finds a secret behind its escapes, and the line still parses. */
export function scrubLogText(text: string): string {
  return text
    .split(/^(\{.*\})$/m)
    .map((piece, index) =>
      index % 2 === 1 && parseJson(piece) !== undefined
        ? piece.replace(/"[^"\\]*(?:\\.[^"\\]*)*"/g, scrubJsonString)
        : redactText(piece),
    )
    .join('')
}

function scrubJsonString(literal: string): string {
  const text: string = JSON.parse(literal)
  const redacted = redactText(text)
  return redacted === text ? literal : JSON.stringify(redacted)
}

/** The process that carries out file requests. It stays for the next one: starting it takes longer than most of them. */
import { type ChildProcess, spawn } from 'node:child_process'
import { Socket } from 'node:net'
import { nodeEnvironment } from '#core/util/environment.ts'
import { readLines } from '#core/util/lines.ts'
import { tail } from '#core/util/text.ts'
import type { Program } from '../shell.ts'

/** A copy of 2 GB needs far less. What never ends, like a disk that has gone, would keep the server from stopping. */
const TIME_MS = 600_000
const IDLE_MS = 60_000
const COMPLAINT_LENGTH = 2000

/** The process ends with its input, and so with the server, however that ends. */
export class FileProcess {
  readonly #child: ChildProcess
  #answer: PromiseWithResolvers<string> | undefined
  #idle: NodeJS.Timeout | undefined
  #ended = false

  constructor({ file, args }: Program) {
    const child = spawn(file, args, { cwd: '/', env: nodeEnvironment() })
    this.#child = child
    // First: where no more files can be opened, the child has no streams.
    child.on('error', (error) => this.#fail(error))
    let complaint = ''
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      complaint = tail(complaint + text, COMPLAINT_LENGTH)
    })
    child.stdin.on('error', () => {})
    readLines(child.stdout, (line) => this.#answer?.resolve(line))
    child.once('exit', () => {
      this.#ended = true
    })
    child.once('close', (code, signal) => this.#fail(new Error(`File process ended (${signal ?? code}): ${complaint}`)))
    // So that an idle one doesn't keep the server alive. While it works, the time limit does.
    child.unref()
    for (const stream of child.stdio) if (stream instanceof Socket) stream.unref()
  }

  /** It takes no further requests. */
  get ended(): boolean {
    return this.#ended
  }

  /** Takes one request at a time. Fails when the process ends before it has answered, and ends it at the time limit. */
  async ask(request: string): Promise<string> {
    clearTimeout(this.#idle)
    const answer = Promise.withResolvers<string>()
    this.#answer = answer
    const limit = setTimeout(() => {
      this.#fail(new Error('File request timed out'))
      this.#child.kill('SIGKILL')
    }, TIME_MS)
    this.#child.stdin?.write(`${request}\n`)
    try {
      return await answer.promise
    } finally {
      clearTimeout(limit)
      this.#idle = setTimeout(() => this.close(), IDLE_MS).unref()
    }
  }

  /** Lets the process end, once it has finished what is under way. */
  close(): void {
    this.#ended = true
    clearTimeout(this.#idle)
    this.#child.stdin?.end()
  }

  #fail(error: Error): void {
    this.#ended = true
    this.#answer?.reject(error)
  }
}

/**
 * The server as a child process, as `npm start` runs it unless another program is to host it. The end-to-end tests and
 * the benchmark share this, so it imports nothing of the test runner.
 *
 *     await using server = await startServer({ dataDir, env: provider.env })
 *     await server.signIn()
 *     const response = await server.request('GET', '/api/agents')
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { freePort } from '#core/util/free-port.ts'

export interface ServerOptions {
  dataDir: string
  /** Nothing is inherited but PATH. Without `PORT` a free one is taken. */
  env?: Record<string, string | undefined>
  /** A command that prepares the process and then becomes the server, whose command line follows it. */
  launcher?: string[]
  /** The program that hosts the server. It says "API ready at" when `PORT` answers. */
  entry?: string
}

/** The process ended before it was ready. */
class StartFailure extends Error {
  readonly exitCode: number | null
  readonly output: string

  constructor(exitCode: number | null, output: string) {
    super(`The server ended with code ${exitCode} before it was ready:\n${output}`)
    this.exitCode = exitCode
    this.output = output
  }
}

/** Resolves when the server says that it is ready, or rejects with a `StartFailure`. */
export async function startServer({ env = {}, ...options }: ServerOptions): Promise<ServerProcess> {
  for (;;) {
    const server = new ServerProcess({ ...options, env: { ...env, PORT: env.PORT ?? String(await freePort()) } })
    const exitCode = await Promise.race([server.ready, server.exited])
    if (exitCode === undefined) return server
    const portTakenMeanwhile = !env.PORT && server.output.includes('already in use')
    if (!portTakenMeanwhile) throw new StartFailure(exitCode, server.output)
  }
}

const ENTRY = join(import.meta.dirname, '../src/index.ts')
const running = new Set<ServerProcess>()
process.on('exit', () => void killServers())

/** Ends every server that this process has started, ready or not. */
export async function killServers(): Promise<void> {
  await Promise.all([...running].map((server) => server.kill()))
}

export class ServerProcess implements AsyncDisposable {
  readonly dataDir: string
  readonly url: string
  readonly ready: Promise<undefined>
  /** The exit code, or null when a signal ended the process. */
  readonly exited: Promise<number | null>
  /** Standard output and error so far. */
  output = ''
  /** Sent with every request. A session outlives its server, so one may be handed on to the next. */
  token = ''
  readonly #child: ChildProcess

  constructor({ dataDir, env, launcher = [], entry = ENTRY }: ServerOptions & { env: { PORT: string } }) {
    this.dataDir = dataDir
    this.url = `http://127.0.0.1:${env.PORT}`
    const [program = '', ...args] = [...launcher, process.execPath, entry]
    this.#child = spawn(program, args, {
      env: { PATH: process.env.PATH, HOME: dataDir, DATA_DIR: dataDir, ...env },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    running.add(this)
    this.exited = new Promise((resolve) => this.#child.once('close', resolve))
    this.#child.once('close', () => running.delete(this))
    this.ready = new Promise((resolve) => {
      for (const stream of [this.#child.stdout, this.#child.stderr]) {
        stream?.setEncoding('utf8').on('data', (chunk: string) => {
          this.output += chunk
          if (chunk.includes('API ready at')) resolve(undefined)
        })
      }
    })
  }

  get headers(): Record<string, string> {
    return this.token ? { Authorization: `Bearer ${this.token}` } : {}
  }

  /** With the key that the server has written into its folder, unless another is given. */
  async signIn(accessKey = readFileSync(join(this.dataDir, 'access-key'), 'utf8').trim()): Promise<void> {
    const response = await this.request('POST', '/api/session', { accessKey })
    if (!response.ok) throw new Error(`Sign-in was refused with ${response.status}: ${await response.text()}`)
    this.token = z.object({ token: z.string() }).parse(await response.json()).token
  }

  get pid(): number | undefined {
    return this.#child.pid
  }

  /** A body goes as JSON unless it is a form. */
  request(method: string, path: string, body?: object, headers: Record<string, string> = {}): Promise<Response> {
    return fetch(this.url + path, {
      method,
      headers: { ...this.headers, ...headers },
      body: body instanceof FormData ? body : body && JSON.stringify(body),
    })
  }

  /** As when the terminal program that has read the output is gone. */
  abandonOutput(): void {
    this.#child.stdout?.destroy()
    this.#child.stderr?.destroy()
  }

  /** Asks for a clean stop, and answers the exit code. */
  stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | null> {
    this.#child.kill(signal)
    return this.exited
  }

  /** `kill -9`. */
  async kill(): Promise<void> {
    await this.stop('SIGKILL')
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.kill()
  }
}

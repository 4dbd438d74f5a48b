/**
 * The app's end of the channel to the extension. Chrome starts a host program, which joins its native messaging to
 * our socket. Each frame is a 32-bit little-endian length and that many bytes of JSON-RPC.
 */
import { EventEmitter, once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { z } from 'zod'

export interface ExtensionInfo {
  extensionId: string
  version: string
  protocol: number
  browserInstanceId: string
  /** The tool sessions that the extension still holds. */
  sessions?: number
}

/** An event of the DevTools protocol. `sessionId` names a frame or worker that runs apart from the tab's page. */
export interface CdpEvent {
  source: { tabId: number; sessionId?: string }
  method: string
  params: Record<string, unknown>
}

export interface SessionTab {
  sessionId: string
  tabId: number
}

interface BridgeEvents {
  ready: [ExtensionInfo]
  disconnect: []
  'cdp.event': [CdpEvent]
  'tab.child': [SessionTab]
  /** The tab is still the session's, but the debugger is off. */
  'tab.detached': [SessionTab]
  'tab.closed': [SessionTab]
}

/** The extension has answered, and the answer is no. */
export class Refusal extends Error {}

export const REPLY_TIMEOUT = 'native_reply_timeout'

const DEFAULT_TIMEOUT_MS = 15_000
/** For one byte more Chrome closes the port, which all runs share. */
const MAX_REQUEST_BYTES = 1024 * 1024
const MAX_FRAME_BYTES = 64 * 1024 * 1024
/** macOS takes socket paths of 104 bytes. */
const MAX_FOLDER_BYTES = 70
const EXTENSION_EVENTS = ['ready', 'cdp.event', 'tab.child', 'tab.detached', 'tab.closed']

const messageSchema = z.object({
  id: z.number().optional(),
  method: z.string().optional(),
  params: z.unknown().optional(),
  result: z.unknown().optional(),
  error: z.object({ message: z.string() }).optional(),
})

export class NativeBridge extends EventEmitter<BridgeEvents> {
  socketPath = ''
  connection?: Socket
  /** What the extension said of itself on this connection, whether we can work with it or not. */
  info?: ExtensionInfo
  readonly #server = createServer((socket) => this.accept(socket))
  readonly #pending = new Map<number, Omit<PromiseWithResolvers<unknown>, 'promise'>>()
  #lastId = 0

  get listening(): boolean {
    return this.#server.listening
  }

  /** The socket lies in a new folder that only this user can enter. */
  async listen(): Promise<this> {
    // Every run listens.
    this.setMaxListeners(0)
    const parent = Buffer.byteLength(tmpdir()) <= MAX_FOLDER_BYTES ? tmpdir() : '/tmp'
    this.socketPath = join(await mkdtemp(join(parent, 'browser-cu-')), 'socket')
    await once(this.#server.listen(this.socketPath), 'listening')
    return this
  }

  /** Takes the place of the current connection. */
  accept(socket: Socket): void {
    this.#drop('native_connection_replaced')
    this.connection = socket
    const frames = new FrameReader()
    socket.on('data', (chunk: Buffer) => {
      try {
        for (const frame of frames.read(chunk)) this.#receive(messageSchema.parse(JSON.parse(frame)))
      } catch {
        socket.destroy()
      }
    })
    // A close follows every error.
    socket.on('error', () => {})
    socket.on('close', () => {
      if (this.connection === socket) this.#drop('native_connection_lost')
    })
  }

  /** Fails with a `Refusal`, or with a "native_…" message when nobody knows what became of the request. */
  async request<Result>(method: string, params = {}, { timeoutMs = DEFAULT_TIMEOUT_MS } = {}): Promise<Result> {
    const { connection } = this
    if (!connection || connection.destroyed) throw new Error('native_not_connected')
    const id = ++this.#lastId
    const body = Buffer.from(JSON.stringify({ jsonrpc: '2.0', id, method, params }))
    if (body.length > MAX_REQUEST_BYTES) throw new Error('这一步的内容超过 1 MiB，Chrome 不接收，没有发出。')
    const length = Buffer.alloc(4)
    length.writeUInt32LE(body.length)

    const reply = Promise.withResolvers<unknown>()
    const timer = setTimeout(() => reply.reject(new Error(REPLY_TIMEOUT)), timeoutMs)
    this.#pending.set(id, reply)
    connection.write(Buffer.concat([length, body]))
    try {
      return (await reply.promise) as Result
    } finally {
      clearTimeout(timer)
      this.#pending.delete(id)
    }
  }

  /** The next handshake that passes `test`. */
  async wait(event: 'ready', test: (info: ExtensionInfo) => boolean, limitMs: number, signal?: AbortSignal) {
    signal?.throwIfAborted()
    const { promise, resolve, reject } = Promise.withResolvers<ExtensionInfo>()
    const listener = (info: ExtensionInfo) => {
      if (test(info)) resolve(info)
    }
    const abort = () => reject(signal?.reason)
    const timer = setTimeout(() => reject(new Error('没有等到浏览器扩展的连接。')), limitMs)
    this.on(event, listener)
    signal?.addEventListener('abort', abort)
    try {
      return await promise
    } finally {
      clearTimeout(timer)
      this.off(event, listener)
      signal?.removeEventListener('abort', abort)
    }
  }

  async close(): Promise<void> {
    this.#server.close()
    this.#drop('native_connection_lost')
    if (this.socketPath) await rm(dirname(this.socketPath), { recursive: true, force: true })
  }

  #receive({ id, method, params, result, error }: z.infer<typeof messageSchema>): void {
    if (id !== undefined) {
      const reply = this.#pending.get(id)
      if (error) reply?.reject(new Refusal(error.message))
      else reply?.resolve(result)
    } else if (method && EXTENSION_EVENTS.includes(method)) {
      if (method === 'ready') this.info = params as ExtensionInfo
      // The extension is our own, and only Chrome can start it on this socket.
      this.emit(method as 'ready', params as ExtensionInfo)
    }
  }

  #drop(reason: string): void {
    if (!this.connection) return
    this.connection.destroy()
    this.connection = undefined
    this.info = undefined
    for (const reply of this.#pending.values()) reply.reject(new Error(reason))
    this.emit('disconnect')
  }
}

/** Joins chunks only once a whole frame is there: a screenshot comes in hundreds of them. */
class FrameReader {
  #chunks: Buffer[] = []
  #held = 0
  #needed = 4;

  *read(chunk: Buffer): Generator<string> {
    this.#chunks.push(chunk)
    this.#held += chunk.length
    if (this.#held < this.#needed) return
    let rest = Buffer.concat(this.#chunks)
    for (;;) {
      this.#needed = 4 + (rest.length < 4 ? 0 : rest.readUInt32LE())
      if (this.#needed > 4 + MAX_FRAME_BYTES) throw new Error('not a frame')
      if (rest.length < this.#needed) break
      yield rest.toString('utf8', 4, this.#needed)
      rest = rest.subarray(this.#needed)
    }
    this.#chunks = [rest]
    this.#held = rest.length
  }
}

/**
 * The older channel to the extension: a WebSocket server on loopback, into which the extension's connect page dials.
 * A relay takes one connection in its life; after that a new one is needed.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { settlesWithin } from '@assistant/server/core/util/abort'
import { isRecord, parseJson } from '@assistant/server/core/util/json'
import { WebSocket, WebSocketServer } from 'ws'
import { EXTENSION_ID, EXTENSION_PAGE } from '../channel.ts'

export const EXTENSION_VERSION = '0.2.4'
export const RELOAD_STEPS = `打开 Chrome 扩展页（${EXTENSION_PAGE}），点墨萤扩展的「重新加载」；Chrome 弹出新权限确认就点同意`

export interface RelayOptions {
  /** Brings the connect page up in Chrome. It may wait for the handshake. */
  launch(address: string, handshake: Promise<void>): unknown
  taskId?: string
  /** How long to wait for the handshake. */
  timeoutMs?: number
  /** Whether an extension of another version may be asked to reload itself. */
  reloadOutdated?: boolean
  onEvent?(method: string, params: unknown[]): void
  onClose?(): void
}

export class ExtensionOutdated extends Error {
  override readonly name = 'ExtensionOutdated'
  readonly found: string
  /** The extension is to be asked to reload itself. */
  readonly reload: boolean
  /** The extension has been asked. */
  reloaded = false

  constructor(found: string, reload = false) {
    super(`Chrome 里是旧版 ${found}，这个版本的墨萤要 ${EXTENSION_VERSION}，要重新加载一次：${RELOAD_STEPS}。`)
    this.found = found
    this.reload = reload
  }
}

const PROTOCOL_VERSION = 2
const GENERATION = '1'
const ORIGIN = `chrome-extension://${EXTENSION_ID}`
const DISCONNECTED = '扩展连接已断开'
const CLOSED = '中继已关闭'

export class ExtensionRelay {
  readonly taskId: string
  /** What the extension reported, once it has. */
  manifestVersion?: string
  #buildId: unknown
  readonly #options: RelayOptions
  readonly #path = `/extension/${randomBytes(16).toString('hex')}`
  readonly #server = createServer((_request, response) => response.writeHead(404).end())
  readonly #handshake = Promise.withResolvers<void>()
  readonly #ended = Promise.withResolvers<void>()
  readonly #pending = new Map<number, PromiseWithResolvers<unknown>>()
  #nextId = 1
  #socket?: WebSocket
  #closing?: Promise<void>

  constructor(options: RelayOptions) {
    this.#options = options
    this.taskId = options.taskId ?? `orvanel-${randomBytes(4).toString('hex')}`
    this.#server.on('upgrade', (request, socket, head) => this.#upgrade(request, socket, head))
    // The handshake can fail while nobody waits for it.
    this.#handshake.promise.catch(() => {})
  }

  get connected(): boolean {
    return this.#socket?.readyState === WebSocket.OPEN
  }

  /** Resolves once an extension of the right version has greeted. After a failure the relay is closed. */
  async connect(): Promise<void> {
    if (this.#closing !== undefined) throw new Error(CLOSED)
    const { promise: handshake, reject } = this.#handshake
    const timer = setTimeout(reject, this.#options.timeoutMs ?? 30_000, new Error('扩展没有连上来（30 秒内没有握手）'))
    try {
      await Promise.race([once(this.#server.listen(0, '127.0.0.1'), 'listening'), handshake])
      await this.#options.launch(this.#connectPage(), handshake)
      await handshake
    } catch (error) {
      if (error instanceof ExtensionOutdated && error.reload) {
        await this.#tell('extension.reload', 5000)
        await settlesWithin(this.#ended.promise, 5000)
        error.reloaded = true
      }
      await this.close()
      throw error
    } finally {
      clearTimeout(timer)
    }
  }

  /** Fails with the extension's error, when the connection ends, and when no reply comes in time. */
  async send(method: string, params: unknown[], timeoutMs = 20_000): Promise<unknown> {
    if (!this.connected) throw new Error(DISCONNECTED)
    const id = this.#nextId++
    const reply = Promise.withResolvers<unknown>()
    const timer = setTimeout(reply.reject, timeoutMs, new Error(`扩展 ${timeoutMs / 1000} 秒没有回复 ${method}`))
    this.#pending.set(id, reply)
    try {
      this.#socket?.send(JSON.stringify({ id, method, params }))
      return await reply.promise
    } finally {
      clearTimeout(timer)
      this.#pending.delete(id)
    }
  }

  /** Never fails. */
  close(): Promise<void> {
    this.#closing ??= this.#close()
    return this.#closing
  }

  async #close(): Promise<void> {
    this.#handshake.reject(new Error(CLOSED))
    await this.#tell('extension.dispose', 3000)
    this.#hangUp(1000, 'orvanel_closed')
    this.#failWaiters(CLOSED)
    await new Promise((resolve) => this.#server.close(resolve).closeAllConnections())
  }

  #connectPage(): string {
    const endpoint = `ws://127.0.0.1:${(this.#server.address() as AddressInfo).port}${this.#path}`
    const client = JSON.stringify({ taskId: this.taskId, generation: GENERATION })
    return `${ORIGIN}/connect.html?endpoint=${encodeURIComponent(endpoint)}&client=${encodeURIComponent(client)}`
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const { url, headers } = request
    const isOurs = headers.origin === ORIGIN && url === this.#path && headers['sec-websocket-key']
    if (!isOurs || this.#closing || this.#socket) {
      socket.destroy()
      return
    }
    new WebSocketServer({ noServer: true }).handleUpgrade(request, socket, head, (accepted) => {
      this.#socket = accepted
      accepted.on('message', (data) => this.#receive(parseJson(String(data))))
      accepted.on('error', () => accepted.terminate())
      accepted.on('close', () => {
        this.#failWaiters(DISCONNECTED)
        this.#ended.resolve()
        this.#options.onClose?.()
      })
    })
  }

  #receive(message: unknown): void {
    if (!isRecord(message)) return
    const { id, result, error, method } = message
    const params: unknown[] = Array.isArray(message.params) ? message.params : []
    if (typeof id === 'number') {
      if (error) this.#pending.get(id)?.reject(new Error(String(error)))
      else this.#pending.get(id)?.resolve(result)
    } else if (method === 'extension.initialized') this.#greeted(isRecord(params[0]) ? params[0] : {})
    else if (typeof method === 'string') this.#options.onEvent?.(method, params)
  }

  #greeted({ buildId, manifestVersion, protocolVersion }: Record<string, unknown>): void {
    const version = String(manifestVersion ?? '?')
    this.#buildId = buildId
    this.manifestVersion = version
    if (protocolVersion === PROTOCOL_VERSION && version === EXTENSION_VERSION) {
      this.#handshake.resolve()
      return
    }
    const reload = !!this.#options.reloadOutdated && supportsReload(version)
    this.#handshake.reject(new ExtensionOutdated(version, reload))
    if (!reload) this.#hangUp(1008, 'orvanel_extension_outdated')
  }

  /** A request of the relay's own, whose failure changes nothing. */
  async #tell(method: string, timeoutMs: number): Promise<void> {
    const client = { taskId: this.taskId, generation: GENERATION, protocolVersion: PROTOCOL_VERSION }
    await this.send(method, [{ ...client, buildId: this.#buildId ?? '' }], timeoutMs).catch(() => {})
  }

  #hangUp(code: number, reason: string): void {
    this.#socket?.close(code, reason)
    setTimeout(() => this.#socket?.terminate(), 1000).unref()
  }

  #failWaiters(message: string): void {
    for (const { reject } of [this.#handshake, ...this.#pending.values()]) reject(new Error(message))
  }
}

/** Extensions know "extension.reload" since 0.2.4. */
function supportsReload(version: string): boolean {
  const [major = 0, minor = 0, patch = 0] = version.split('.').map(Number)
  if ([major, minor, patch].some(Number.isNaN)) return false
  return major > 0 || minor > 2 || (minor === 2 && patch >= 4)
}

import { type ChildProcessByStdio, spawn } from 'node:child_process'
import { once } from 'node:events'
import { homedir } from 'node:os'
import type { Readable, Writable } from 'node:stream'
import { type JSONRPCMessage, ReadBuffer, serializeMessage, type Transport } from '@modelcontextprotocol/client'
import { settlesWithin } from '#core/util/abort.ts'
import { expandHome } from '#core/util/paths.ts'
import { endGroup, OWN_GROUP } from '#core/util/process-group.ts'
import { childEnvironment } from '../../runtime/environment.ts'
import type { LocalEntry } from '../config/entries.ts'

/** How long a server has to end by itself once its input has ended, and how long its last words may take. */
const FAREWELL_MS = 500

/** A local server. The library's own transport would end only the `npx` or `sh` in front of it. */
export class StdioTransport implements Transport {
  onclose: Transport['onclose']
  onmessage: Transport['onmessage']

  readonly #entry: LocalEntry
  readonly #input = new ReadBuffer()
  #child: ChildProcessByStdio<Writable, Readable, null> | undefined
  #closing: Promise<void> | undefined

  constructor(entry: LocalEntry) {
    this.#entry = entry
  }

  async start(): Promise<void> {
    if (this.#closing !== undefined) throw new Error('Not connected')
    const { command, args, cwd, env } = this.#entry
    // A program takes "~/notes" for a folder beside itself, and what it writes there is gone after its next update.
    const atHome = (text: string) => expandHome(text, homedir())
    const variables = Object.entries(env).map(([name, value]) => [name, atHome(value)])
    const child = spawn(atHome(command), args.map(atHome), {
      cwd: cwd && atHome(cwd),
      env: { ...childEnvironment(), ...Object.fromEntries(variables) },
      stdio: ['pipe', 'pipe', 'ignore'],
      detached: OWN_GROUP,
      windowsHide: true,
    })
    this.#child = child
    const close = () => void this.close()
    const outputEnded = new Promise((resolve) => child.once('close', resolve)).then(close)
    // A helper that it has started may hold the output open.
    child.once('exit', () => void settlesWithin(outputEnded, FAREWELL_MS).then(close))
    child.stdin.on('error', close)
    child.stdout.on('error', close).on('data', (chunk: Buffer) => this.#receive(chunk))
    await once(child, 'spawn')
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.#child || this.#closing !== undefined) throw new Error('Not connected')
    this.#child.stdin.write(serializeMessage(message))
  }

  /** Settles once the server and all that it started have ended. */
  close(): Promise<void> {
    if (!this.#closing) {
      this.#closing = this.#end()
      this.onclose?.()
    }
    return this.#closing
  }

  async #end(): Promise<void> {
    const child = this.#child
    if (!child?.pid) return
    child.stdin.end()
    if (child.exitCode === null && child.signalCode === null) await settlesWithin(once(child, 'exit'), FAREWELL_MS)
    await endGroup(child.pid)
    child.stdout.destroy()
  }

  #receive(chunk: Buffer): void {
    try {
      this.#input.append(chunk)
    } catch {
      // The line has no end.
      void this.close()
    }
    for (;;) {
      try {
        const message = this.#input.readMessage()
        if (!message) return
        this.onmessage?.(message)
      } catch {
        // Many servers print their log between the messages.
      }
    }
  }
}

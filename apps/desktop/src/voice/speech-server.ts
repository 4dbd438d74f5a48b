/** One run of `llama-server`, on a loopback port and with a key of its own. */
import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import { abortable } from '@assistant/server/core/util/abort'
import { hasCode } from '@assistant/server/core/util/error-code'
import { freePort } from '@assistant/server/core/util/free-port'
import { discardBody } from '@assistant/server/core/util/response'
import { z } from 'zod'
import type { VoiceModel } from './model.ts'

const HOST = '127.0.0.1'
const PROBE_INTERVAL_MS = 150
const START_BUDGET_MS = 120_000

const answerSchema = z.object({
  choices: z.tuple([z.object({ message: z.object({ content: z.string() }) })], z.unknown()),
})

export class SpeechServer {
  readonly #key = randomBytes(24).toString('hex')
  readonly #ended = new AbortController()
  readonly #url: Promise<string>
  #child?: ChildProcess

  /** Starts the program. It doesn't outlive this process. */
  constructor(program: string, paths: VoiceModel['paths']) {
    process.on('exit', this.stop)
    this.#url = this.#start(program, paths).catch(() => {
      this.stop()
      throw new Error('本机语音识别没能启动')
    })
  }

  /** Whether the program has ended, was stopped or never came up. */
  get gone(): boolean {
    return this.#ended.signal.aborted
  }

  readonly stop = (): void => {
    process.off('exit', this.stop)
    this.#ended.abort()
    // The program has nothing to save, and must not stay behind with a gigabyte of memory.
    this.#child?.kill('SIGKILL')
  }

  /** What the model answers to a short recording. An abort leaves the start alone: others may be waiting for it. */
  async ask(wav: Buffer, prompt: string, signal?: AbortSignal): Promise<string> {
    const url = await abortable(this.#url, signal)
    const audio = { type: 'input_audio', input_audio: { data: wav.toString('base64'), format: 'wav' } }
    const messages = [...(prompt ? [{ role: 'system', content: prompt }] : []), { role: 'user', content: [audio] }]
    const response = await fetch(`${url}/v1/chat/completions`, {
      method: 'POST',
      headers: { authorization: `Bearer ${this.#key}`, 'content-type': 'application/json' },
      body: JSON.stringify({ messages, temperature: 0, max_tokens: 1024 }),
      signal,
    })
    if (!response.ok) throw new Error(`本机语音识别出错了(${response.status})`)
    return answerSchema.safeParse(await response.json()).data?.choices[0].message.content ?? ''
  }

  async #start(program: string, { model, projector }: VoiceModel['paths']): Promise<string> {
    const port = await freePort()
    this.#ended.signal.throwIfAborted()
    const files = ['-m', model, '--mmproj', projector]
    const address = ['--host', HOST, '--port', String(port), '--no-webui']
    const limits = ['-np', '1', '-c', '4096', '--sleep-idle-seconds', '300']
    // The key is no argument, where every user of the machine could read it.
    const env = { ...process.env, LLAMA_API_KEY: this.#key }
    const child = spawn(program, [...files, ...address, ...limits], { stdio: 'ignore', env })
    this.#child = child.on('error', this.stop).on('exit', this.stop)

    const url = `http://${HOST}:${port}`
    const signal = AbortSignal.any([this.#ended.signal, AbortSignal.timeout(START_BUDGET_MS)])
    while (!(await isHealthy(url, signal))) await sleep(PROBE_INTERVAL_MS, undefined, { signal })
    signal.throwIfAborted()
    if (!(await listensOn(port, child.pid, signal))) throw new Error(`Somebody else's program answers on port ${port}`)
    return url
  }
}

async function isHealthy(url: string, signal: AbortSignal): Promise<boolean> {
  try {
    const response = await fetch(`${url}/health`, { signal })
    await discardBody(response)
    return response.ok
  } catch {
    return false
  }
}

/**
 * The port was free until now, and stands in the arguments for every user of the machine to read. Where nobody can say
 * whose it is, it counts as the program's own.
 */
async function listensOn(port: number, pid: number | undefined, signal: AbortSignal): Promise<boolean> {
  try {
    await promisify(execFile)('lsof', ['-nP', '-a', '-p', `${pid}`, `-iTCP:${port}`, '-sTCP:LISTEN'], { signal })
    return true
  } catch (error) {
    return hasCode(error, 'ENOENT')
  }
}

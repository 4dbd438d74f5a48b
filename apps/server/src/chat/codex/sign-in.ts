/**
 * Signing Codex in to the user's account. The program does that itself and keeps the tokens: we only pass on the
 * address of its sign-in page, and keep it running until the browser has come back to it.
 */
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import { redactText } from '#core/log/index.ts'
import { abortable } from '#core/util/abort.ts'
import { maybe } from '#core/util/schema.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { messageOf } from '#core/util/text.ts'
import type { CodexClient } from './client.ts'

export interface CodexStatus {
  /** Whether the program is there and answers. */
  available: boolean
  signedIn: boolean
  email?: string
  /** A sign-in that still waits for the browser. */
  login?: CodexLogin
  /** Why the program isn't available, or why the last sign-in failed. */
  error?: string
}

export type CodexLogin = z.output<typeof loginSchema>

interface Programs {
  start(): Promise<CodexClient>
  release(client: CodexClient): void
  /** Programs that were started earlier don't know of the new account. */
  signedIn(): void
}

const loginSchema = z.object({ loginId: z.string(), authUrl: z.url({ protocol: /^https?$/ }) })
const completionSchema = z.object({ success: z.boolean(), error: maybe(z.string()) })
const accountSchema = z.object({ account: maybe(z.object({ email: maybe(z.string()) })) })

const ANSWER_TIMEOUT_MS = 30_000
const LOGIN_TIMEOUT_MS = 10 * 60_000

export class CodexSignIn {
  readonly #programs: Programs
  readonly #waiting = new Map<string, { login: CodexLogin; end(): void }>()
  readonly #failures = new Map<string, string>()
  readonly #starts = new SerialQueues()

  constructor(programs: Programs) {
    this.#programs = programs
  }

  /** Never fails: what is wrong is part of the status. */
  async status(owner: string): Promise<CodexStatus> {
    try {
      const client = await this.#programs.start()
      const answer = await ask(client, 'account/read', {}).finally(() => this.#programs.release(client))
      const { account } = accountSchema.parse(answer)
      const login = this.#waiting.get(owner)?.login
      const error = account ? undefined : this.#failures.get(owner)
      return { available: true, signedIn: account !== undefined, email: account?.email, login, error }
    } catch (error) {
      return { available: false, signedIn: false, error: redactText(messageOf(error)) }
    }
  }

  /** Asked again while a sign-in waits, it answers that one. */
  async login(owner: string): Promise<CodexLogin> {
    try {
      return await this.#starts.run(owner, async () => this.#waiting.get(owner)?.login ?? this.#begin(owner))
    } catch (error) {
      throw new AppError(redactText(messageOf(error)), 503)
    }
  }

  /** The sign-in ends with its program. */
  cancel(owner: string, loginId: string): { cancelled: boolean } {
    const waiting = this.#waiting.get(owner)
    if (waiting?.login.loginId !== loginId) return { cancelled: false }
    waiting.end()
    return { cancelled: true }
  }

  async #begin(owner: string): Promise<CodexLogin> {
    this.#failures.delete(owner)
    const client = await this.#programs.start()
    const ended = Promise.withResolvers<string | undefined>()
    client.onFailure = (error) => ended.resolve(messageOf(error))
    client.on('account/login/completed', (params) => {
      const { success, error = 'Codex 登录没有完成。' } = completionSchema.parse(params)
      if (success) this.#programs.signedIn()
      ended.resolve(success ? undefined : error)
    })

    try {
      const login = loginSchema.parse(await ask(client, 'account/login/start', { type: 'chatgpt' }))
      this.#waiting.set(owner, { login, end: () => ended.resolve(undefined) })
      const timer = setTimeout(() => ended.resolve('Codex 登录超时，请重新登录。'), LOGIN_TIMEOUT_MS).unref()
      void ended.promise.then((failure) => {
        clearTimeout(timer)
        this.#waiting.delete(owner)
        if (failure) this.#failures.set(owner, redactText(failure))
        this.#programs.release(client)
      })
      return login
    } catch (error) {
      this.#programs.release(client)
      throw error
    }
  }
}

function ask(client: CodexClient, method: string, params: object): Promise<unknown> {
  return abortable(client.request(method, params), AbortSignal.timeout(ANSWER_TIMEOUT_MS))
}

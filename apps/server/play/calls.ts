/** The model's open calls, as files: the process that holds them open isn't the one that answers them. */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Answer, ProviderRequest } from '../test/provider.ts'

type Written = Pick<Answer, 'text' | 'toolCalls'>

/** The server gives a model up that is silent for two minutes. */
const SIGN_OF_LIFE_EVERY_MS = 20_000
const LOOK_EVERY_MS = 200

export class Calls {
  readonly #folder: string
  #count = 0

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Those of a server that is gone. */
  forget(): void {
    rmSync(this.#folder, { recursive: true, force: true })
    mkdirSync(this.#folder)
  }

  /** An answer that consists of thoughts until somebody has written it. */
  answered({ body, closed }: ProviderRequest): Answer {
    const call = ++this.#count
    const files = [this.#file(call, 'json'), this.#file(call, 'answer')]
    writeFileSync(this.#file(call, 'json'), JSON.stringify(body))
    let open = true
    void closed.then(() => {
      open = false
      for (const file of files) rmSync(file, { force: true })
    })

    let written: Written = {}
    const answerFile = this.#file(call, 'answer')
    async function* thoughts() {
      for (let waited = 0; open && !existsSync(answerFile); waited += LOOK_EVERY_MS) {
        if (waited > 0 && waited % SIGN_OF_LIFE_EVERY_MS === 0) yield '…'
        await sleep(LOOK_EVERY_MS)
      }
      if (open) written = JSON.parse(readFileSync(answerFile, 'utf8'))
    }
    return {
      reasoning: thoughts(),
      get text() {
        return written.text
      },
      get toolCalls() {
        return written.toolCalls
      },
      // The server learns from these how long its texts are.
      usage: { prompt: Math.round(JSON.stringify(body).length / 3), completion: 50 },
    }
  }

  /** The numbers of those that nobody has answered yet, oldest first. */
  waiting(): number[] {
    const names = existsSync(this.#folder) ? readdirSync(this.#folder) : []
    const open = names.filter((name) => name.endsWith('.json')).map((name) => Number.parseInt(name, 10))
    return open.filter((call) => !names.includes(`${call}.answer`)).sort((a, b) => a - b)
  }

  read(call: number): ProviderRequest['body'] {
    return JSON.parse(readFileSync(this.#file(call, 'json'), 'utf8'))
  }

  answer(call: number, answer: Written): void {
    if (!this.waiting().includes(call)) throw new Error(`Call ${call} doesn't wait for an answer`)
    const draft = this.#file(call, 'draft')
    writeFileSync(draft, JSON.stringify(answer))
    renameSync(draft, this.#file(call, 'answer'))
  }

  #file(call: number, ending: string): string {
    return join(this.#folder, `${call}.${ending}`)
  }
}

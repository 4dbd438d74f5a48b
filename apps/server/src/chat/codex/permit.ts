/**
 * Where an approval meets the command that it is about. Codex runs the command itself, so the action's executor only
 * grants the permit and then waits to be told the outcome. It is decided once, and gets one outcome.
 */
export class Permit {
  readonly owner: string
  readonly #decision = Promise.withResolvers<boolean>()
  readonly #outcome = Promise.withResolvers<string>()
  #state: 'held' | 'granted' | 'refused' = 'held'

  constructor(owner: string) {
    this.owner = owner
  }

  /** Resolves with whether the command may run. */
  get granted(): Promise<boolean> {
    return this.#decision.promise
  }

  /** Lets the command run and answers its outcome; `undefined` when the permit was decided before. */
  grant(): Promise<string> | undefined {
    if (this.#state !== 'held') return undefined
    this.#state = 'granted'
    this.#decision.resolve(true)
    return this.#outcome.promise
  }

  refuse(): void {
    if (this.#state === 'held') this.#state = 'refused'
    this.#decision.resolve(false)
  }

  finish(result: string): void {
    this.#outcome.resolve(result)
  }

  fail(error: Error): void {
    if (this.#state === 'granted') this.#outcome.reject(error)
  }
}

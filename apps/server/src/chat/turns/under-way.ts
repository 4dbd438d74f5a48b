/** Turns that are begun one after another and then run side by side, so that a long one holds up no other thread. */
export class TurnsUnderWay {
  readonly #turns = new Set<Promise<void>>()

  /** `run` calls `begun` once nobody else can take its work, and never rejects. Resolves then, or when it has ended. */
  async begin(run: (begun: () => void) => Promise<void>): Promise<void> {
    const begun = Promise.withResolvers<void>()
    const turn = run(begun.resolve).finally(() => this.#turns.delete(turn))
    this.#turns.add(turn)
    await Promise.race([begun.promise, turn])
  }

  /** Resolves when those begun so far have ended. */
  async ended(): Promise<void> {
    await Promise.all(this.#turns)
  }
}

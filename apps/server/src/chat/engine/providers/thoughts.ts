/** Many local servers write a model's thoughts into its text, as `<think>…</think>` in front of the answer. */
import type { LanguageModelV4StreamPart } from '@ai-sdk/provider'

const OPENING = '<think>'
const CLOSING = '</think>'

/**
 * The answer alone. Thoughts without their end are all that there is, and leave nothing. Those without their beginning
 * come from a server that has put it into the prompt.
 */
export function withoutThoughts(text: string): string {
  const [opening, closing] = [text.trimStart().startsWith(OPENING), text.indexOf(CLOSING)]
  if (!opening && (closing < 0 || text.includes(OPENING))) return text
  return closing < 0 ? '' : text.slice(closing + CLOSING.length).trimStart()
}

/** Hands the thoughts on as reasoning. Tags may come in pieces. */
export function thoughtsAsReasoning() {
  const reader = new ThoughtReader()
  return new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
    transform(part, stream) {
      const isEnd = part.type === 'text-end'
      if (part.type === 'text-delta' || isEnd) {
        const { thought, text } = isEnd ? reader.end() : reader.read(part.delta)
        if (thought) stream.enqueue({ type: 'reasoning-delta', id: 'reasoning', delta: thought })
        if (text) stream.enqueue({ type: 'text-delta', id: part.id, delta: text })
      }
      if (part.type !== 'text-delta') stream.enqueue(part)
    },
  })
}

interface Piece {
  thought: string
  text: string
}

class ThoughtReader {
  #place: 'start' | 'thoughts' | 'gap' | 'answer' = 'start'
  /** May still belong to a tag. */
  #held = ''

  read(delta: string): Piece {
    this.#held += delta
    if (this.#place === 'start') this.#findOpening()
    const thought = this.#place === 'thoughts' ? this.#takeThought() : ''
    if (this.#place === 'gap') {
      this.#held = this.#held.trimStart()
      if (this.#held) this.#place = 'answer'
    }
    return { thought, text: this.#place === 'answer' ? this.#takeHeld() : '' }
  }

  end(): Piece {
    const rest = this.#takeHeld()
    return this.#place === 'thoughts' ? { thought: rest, text: '' } : { thought: '', text: rest }
  }

  #findOpening(): void {
    const beginning = this.#held.trimStart()
    if (beginning.startsWith(OPENING)) {
      this.#held = beginning.slice(OPENING.length)
      this.#place = 'thoughts'
    } else if (!OPENING.startsWith(beginning)) {
      this.#place = 'answer'
    }
  }

  #takeThought(): string {
    const end = this.#held.indexOf(CLOSING)
    const length = end < 0 ? Math.max(0, this.#held.length - CLOSING.length + 1) : end
    const thought = this.#held.slice(0, length)
    this.#held = this.#held.slice(end < 0 ? length : end + CLOSING.length)
    if (end >= 0) this.#place = 'gap'
    return thought
  }

  #takeHeld(): string {
    const held = this.#held
    this.#held = ''
    return held
  }
}

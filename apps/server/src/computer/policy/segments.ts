/**
 * Cuts a command line into the simple commands that it would run. It is no full parser: it expands nothing, and what
 * is left open is closed at the end, so every text has an answer.
 */

/** "(" and ")" stand around what runs in a shell of its own: brackets, a substitution, a here-document's lines. */
export type Piece = Segment | '(' | ')'

export interface Segment {
  /** Without their quotes and backslashes. Never empty. */
  words: string[]
  /** The operator that follows it, such as "&&" or ";". */
  ending: string
}

/** In order, but a substitution comes before the command that holds it. */
export function splitCommandLine(line: string): Piece[] {
  return new Scanner(line).scan()
}

type Quote = '' | "'" | '"' | "$'"

/** The simple command that is being read. */
interface Draft {
  words: string[]
  word: string
  quote: Quote
}

const HERE_DOCUMENT = /^<<(-?)[ \t]*((?:'[^'\n]*'|"[^"\n]*"|[^\s;&|<>()'"])+)/

class Scanner {
  #rest: string
  #draft: Draft = { words: [], word: '', quote: '' }
  readonly #pieces: Piece[] = []
  /** `outer` is the command that goes on after a substitution. */
  readonly #open: { closer: ')' | '`'; outer?: Draft }[] = []
  /** Announced on this line; their text begins on the next. */
  readonly #hereDocuments: { mark: string; indented: boolean }[] = []

  constructor(line: string) {
    this.#rest = line
  }

  scan(): Piece[] {
    while (this.#rest) this.#step()
    while (this.#open.length > 0) this.#close()
    this.#endSegment('')
    return this.#pieces
  }

  #step(): void {
    const draft = this.#draft
    if (draft.quote && this.#rest[0] === draft.quote.at(-1)) {
      draft.quote = ''
      this.#keep(1)
    } else if (draft.quote === "'") this.#keep(1)
    else if (this.#take(/^\\\n/)) return
    else if (this.#rest[0] === '\\') this.#keep(2)
    else if (draft.quote === "$'") this.#keep(1)
    else if (this.#take(/^\$\(/)) this.#substitute(')')
    else if (this.#take(/^`/)) this.#backtick()
    else if (draft.quote) this.#keep(1)
    else this.#stepOutsideQuotes()
  }

  #stepOutsideQuotes(): void {
    const operator = this.#take(/^(\|\||&&|[;|\n()]|&(?!>))/)
    if (operator) this.#operate(operator)
    else if (this.#take(/^<\(/)) this.#substitute(')')
    else if (this.#take(/^[ \t\r&]/)) this.#endWord()
    else if (this.#atComment()) this.#take(this.#open.at(-1)?.closer === '`' ? /^[^\n`]*/ : /^[^\n]*/)
    else if (/^<<</.test(this.#rest)) this.#keep(3)
    else if (/^[<>]&/.test(this.#rest)) this.#keep(2)
    else if (/^\$?'|^"/.test(this.#rest)) this.#openQuote()
    else this.#keep(this.#announceHereDocument() ?? 1)
  }

  /** Not inside `${…}`, and not a flag of a zsh pattern such as `(#i)`. */
  #atComment(): boolean {
    const { word, words } = this.#draft
    if (this.#rest[0] !== '#' || word) return false
    const isPatternFlag = words.length === 0 && this.#pieces.at(-1) === '(' && /^#\w*\)/.test(this.#rest)
    return !isPatternFlag && !/\$\{[^}]*$/.test(words.join(' '))
  }

  #openQuote(): void {
    if (this.#take(/^\$/)) this.#draft.quote = "$'"
    else this.#draft.quote = this.#rest[0] === '"' ? '"' : "'"
    this.#keep(1)
  }

  #operate(operator: string): void {
    if (operator === ')' && this.#open.at(-1)?.closer === ')') {
      this.#close()
      return
    }
    this.#endSegment(operator)
    if (operator === '\n') this.#readHereDocuments()
    if (operator === '(') {
      this.#open.push({ closer: ')' })
      this.#pieces.push('(')
    }
  }

  #backtick(): void {
    if (this.#open.at(-1)?.closer === '`') this.#close()
    else this.#substitute('`')
  }

  #substitute(closer: ')' | '`'): void {
    this.#open.push({ closer, outer: this.#draft })
    this.#pieces.push('(')
    this.#draft = { words: [], word: '', quote: '' }
  }

  #close(): void {
    this.#endSegment(')')
    this.#pieces.push(')')
    const outer = this.#open.pop()?.outer
    if (outer) this.#draft = { ...outer, word: `${outer.word}$_` }
  }

  /** The length of the announcement, if one stands here. */
  #announceHereDocument(): number | undefined {
    const [whole, dash, mark] = HERE_DOCUMENT.exec(this.#rest) ?? []
    if (mark) this.#hereDocuments.push({ mark: unquoted(mark), indented: dash === '-' })
    return whole?.length
  }

  /** Their lines may be fed to a shell, so they count as commands; but an apostrophe in them must hide nothing after them. */
  #readHereDocuments(): void {
    for (const { mark, indented } of this.#hereDocuments.splice(0)) {
      const lines = this.#rest.split('\n')
      const end = lines.findIndex((line) => (indented ? line.replace(/^\t+/, '') : line) === mark)
      // Without its end it was rather a shift, as in `$((1 << n))`, and the lines are read as they come.
      if (end < 0) continue
      this.#pieces.push('(', ...splitCommandLine(lines.slice(0, end).join('\n')), ')')
      this.#rest = lines.slice(end + 1).join('\n')
    }
  }

  #endSegment(ending: string): void {
    this.#endWord()
    const words = this.#draft.words.splice(0)
    if (words.length > 0) this.#pieces.push({ words, ending })
  }

  #endWord(): void {
    const word = unquoted(this.#draft.word)
    if (word) this.#draft.words.push(word)
    this.#draft.word = ''
  }

  #keep(length: number): void {
    this.#draft.word += this.#rest.slice(0, length)
    this.#rest = this.#rest.slice(length)
  }

  /** Consumes what the pattern matches here. */
  #take(pattern: RegExp): string | undefined {
    const found = pattern.exec(this.#rest)?.[0]
    if (found) this.#rest = this.#rest.slice(found.length)
    return found
  }
}

function unquoted(word: string): string {
  return word.replace(/['"\\]/g, '')
}

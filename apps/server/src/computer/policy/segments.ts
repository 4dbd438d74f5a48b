/**
 * Cuts a command line into the simple commands that it would run. It is no full parser: it expands nothing, and what
 * is left open is closed at the end, so every text has an answer.
 */

/** "(" and ")" stand around what runs in a shell of its own: brackets, a substitution, a here-document's lines. */
type Piece = Segment | '(' | ')'

interface Segment {
  /** What the program gets, without redirections. Empty when the segment only carries what follows a closing bracket. */
  words: string[]
  /** The operator that follows it, such as "&&" or ";". */
  ending: string
}

/** The pieces are in order, but a substitution comes before the command that holds it. */
export function splitCommandLine(line: string): Piece[] {
  return new Scanner(line).scan()
}

type Quote = '' | "'" | '"' | "$'"

/** The simple command that is being read. */
interface Draft {
  words: string[]
  /** `undefined` between words. */
  word?: string
  quote: Quote
  /** The next word is the file of a redirection. */
  redirected?: boolean
}

const HERE_DOCUMENT = /^<<(-?)[ \t]*((?:'[^'\n]*'|"[^"\n]*"|\\.|[^\s;&|<>()'"\\])+)/
const REDIRECTION = /^(<<<|<[>&]?|&?>>?[&|!]?)/
/** Deeper documents are read as ordinary lines. */
const MAX_DOCUMENT_DEPTH = 8

class Scanner {
  #rest: string
  readonly #depth: number
  #draft: Draft = { words: [], quote: '' }
  readonly #pieces: Piece[] = []
  /** `outer` is the command that goes on after a substitution. */
  readonly #open: { closer: ')' | '`'; outer?: Draft }[] = []
  /** Announced on this line; their text begins on the next. */
  readonly #hereDocuments: { mark: string; indented: boolean }[] = []

  constructor(line: string, depth = 0) {
    this.#rest = line
    this.#depth = depth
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
      this.#rest = this.#rest.slice(1)
    } else if (draft.quote === "'") this.#keep()
    else if (this.#take(/^\\\n/)) return
    else if (this.#take(/^\\/)) this.#escape()
    else if (draft.quote === "$'") this.#keep()
    else if (this.#take(/^(\$\(pwd\)|`pwd`)/)) this.#append('$PWD')
    else if (this.#take(/^\$\(/)) this.#substitute(')')
    else if (this.#take(/^`/)) this.#backtick()
    else if (draft.quote) this.#keep()
    else this.#stepOutsideQuotes()
  }

  #stepOutsideQuotes(): void {
    const operator = this.#take(/^(\|\||&&|[;|\n()]|&(?!>))/)
    if (operator) this.#operate(operator)
    else if (this.#take(/^[<>]\(/)) this.#substitute(')')
    else if (this.#take(/^[ \t\r]/)) this.#endWord()
    else if (this.#atComment()) this.#take(this.#open.at(-1)?.closer === '`' ? /^[^\n`]*/ : /^[^\n]*/)
    else if (/^\$?'|^"/.test(this.#rest)) this.#openQuote()
    else if (/^[<>&]/.test(this.#rest)) this.#redirect()
    else this.#keep()
  }

  /** What a quote holds is kept as it is: `sh -c` reads it once more. */
  #escape(): void {
    const { quote } = this.#draft
    if (quote === "$'" && this.#take(/^n/)) this.#append('\n')
    else if (quote === '"' && !/^["$`\\]/.test(this.#rest)) this.#append('\\')
    else this.#keep()
  }

  /** A redirection may stand anywhere in a command, and needs no blank before it. */
  #redirect(): void {
    const zshRange = this.#take(/^<\d*-\d*>/)
    if (zshRange) {
      this.#append(zshRange)
      return
    }
    const isDescriptor = /^\d$/.test(this.#draft.word ?? '') && !this.#draft.redirected
    if (isDescriptor) this.#draft.word = undefined
    this.#endWord()
    if (this.#announceHereDocument()) return
    this.#take(REDIRECTION)
    this.#draft.redirected = true
  }

  /** A "#" begins no comment inside `${…}`, nor as a flag of a zsh pattern such as `(#i)`. */
  #atComment(): boolean {
    const { word, words } = this.#draft
    if (this.#rest[0] !== '#' || word !== undefined) return false
    const isPatternFlag = words.length === 0 && this.#pieces.at(-1) === '(' && /^#\w*\)/.test(this.#rest)
    return !isPatternFlag && !/\$\{[^}]*$/.test(words.join(' '))
  }

  #openQuote(): void {
    if (this.#take(/^\$'/)) this.#draft.quote = "$'"
    else this.#draft.quote = this.#take(/^['"]/) === '"' ? '"' : "'"
    this.#append('')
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
    this.#draft = { words: [], quote: '' }
  }

  #close(): void {
    this.#endSegment(')')
    this.#pieces.push(')')
    const outer = this.#open.pop()?.outer
    if (outer) this.#draft = { ...outer, word: `${outer.word ?? ''}$_` }
  }

  #announceHereDocument(): boolean {
    const [whole = '', dash, mark] = HERE_DOCUMENT.exec(this.#rest) ?? []
    if (mark) this.#hereDocuments.push({ mark: mark.replace(/['"\\]/g, ''), indented: dash === '-' })
    this.#rest = this.#rest.slice(whole.length)
    return mark !== undefined
  }

  /** Their lines may be fed to a shell, so they count as commands; but an apostrophe in them must hide nothing after them. */
  #readHereDocuments(): void {
    for (const { mark, indented } of this.#hereDocuments.splice(0)) {
      const lines = this.#rest.split('\n')
      const end = lines.findIndex((line) => (indented ? line.replace(/^\t+/, '') : line) === mark)
      // Without its end it was rather a shift, as in `$((1 << n))`, and the lines are read as they come.
      if (end < 0 || this.#depth === MAX_DOCUMENT_DEPTH) continue
      this.#pieces.push('(', ...new Scanner(lines.slice(0, end).join('\n'), this.#depth + 1).scan(), ')')
      this.#rest = lines.slice(end + 1).join('\n')
    }
  }

  #endSegment(ending: string): void {
    this.#endWord()
    this.#draft.redirected = false
    const words = this.#draft.words.splice(0)
    if (words.length > 0 || this.#pieces.at(-1) === ')') this.#pieces.push({ words, ending })
  }

  #endWord(): void {
    const draft = this.#draft
    if (draft.word === undefined) return
    if (draft.word && !draft.redirected) draft.words.push(draft.word)
    draft.word = undefined
    draft.redirected = false
  }

  #keep(): void {
    this.#append(this.#rest.charAt(0))
    this.#rest = this.#rest.slice(1)
  }

  #append(text: string): void {
    this.#draft.word = (this.#draft.word ?? '') + text
  }

  /** Consumes what the pattern matches here. */
  #take(pattern: RegExp): string | undefined {
    const found = pattern.exec(this.#rest)?.[0]
    if (found) this.#rest = this.#rest.slice(found.length)
    return found
  }
}

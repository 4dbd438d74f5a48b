/**
 * The text files as each chat last knew them. Users change theirs by hand, too, and a model that writes one anew from
 * memory would undo that. After a restart nothing is known.
 */
import { AppError } from '#core/errors.ts'

const MAX_FILES = 200
const CHANGED_SINCE = '没有写：你上次看过之后，这个文件有了改动，你写的里面没有，写进去就丢了。先重新读一遍，再写。'

export class KnownTexts {
  /** The one that was last known longest ago comes first. */
  readonly #texts = new Map<string, string>()

  keep(chat: string, path: string, text: string): void {
    const key = keyOf(chat, path)
    this.#texts.delete(key)
    this.#texts.set(key, text)
    const [oldest = ''] = this.#texts.keys()
    if (this.#texts.size > MAX_FILES) this.#texts.delete(oldest)
  }

  /** The chat has changed the text at one place, beside which the user may have changed others. */
  edit(chat: string, path: string, { find, replace }: { find: string; replace: string }): void {
    const edited = this.#texts.get(keyOf(chat, path))?.replaceAll(find, () => replace)
    if (edited !== undefined) this.keep(chat, path, edited)
  }

  /** For a chat that runs a command, which may read or change any of them: a formatter does. */
  forget(chat: string): void {
    for (const key of this.#texts.keys()) if (key.startsWith(keyOf(chat, ''))) this.#texts.delete(key)
  }

  /** Fails if `text` would take out a line that has come since the chat knew the file, or bring back one that has gone. */
  refuseUndoing(chat: string, path: string, present: string, text: string): void {
    const known = this.#texts.get(keyOf(chat, path))
    // A file that is gone or empty has nothing to lose.
    if (known === undefined || !present) return
    const [before, now, next] = [linesOf(known), linesOf(present), linesOf(text)]
    const isUndone = (line: string) => now.has(line) !== before.has(line) && next.has(line) === before.has(line)
    if ([...before, ...now].some(isUndone)) throw new AppError(CHANGED_SINCE, 422)
  }
}

function keyOf(chat: string, path: string): string {
  return `${chat}\n${path}`
}

function linesOf(text: string): Set<string> {
  return new Set(text.split('\n').flatMap((line) => line.trim() || []))
}

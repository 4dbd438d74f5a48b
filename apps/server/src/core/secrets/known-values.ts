import { isPlainObject } from '../util/json.ts'
import { escapePattern } from '../util/pattern.ts'
import { MAX_SECRET_LENGTH, mayBeKey } from './may-be-key.ts'
import { labelledReferenceTo, REFERENCE } from './notation.ts'

/** Texts that code compares or parses. A credential that happens to stand in one must not break the record. */
const STRUCTURAL_MEMBER = /^(?:id|role|kind|type|status)$|(?:Id|At)$/

type Replace = (text: string) => string

/** The credential values of one owner that this process has seen. None is ever forgotten. */
export class KnownValues {
  readonly #names = new Map<string, string>()
  #replace: Replace | undefined

  nameOf(value: string): string | undefined {
    return this.#names.get(value)
  }

  add(name: string, value: string): void {
    if (this.#names.get(value) === name) return
    this.#names.set(value, name)
    this.#replace = compile(this.#names)
  }

  /** All that `sanitize` looks for. */
  forms(): string[] {
    return [...new Set([...this.#names.keys()].filter(mayBeKey).flatMap(formsOf))]
  }

  /** The JSON value with references in place of known values. Whatever holds none is returned itself, not a copy. */
  sanitize<T>(value: T): T {
    return this.#replace ? (walk(value, this.#replace) as T) : value
  }
}

/** `undefined` when there is nothing to search for. */
function compile(names: ReadonlyMap<string, string>): Replace | undefined {
  const searched = [...names].filter(([value]) => mayBeKey(value))
  if (searched.length === 0) return undefined

  const replacements = new Map<string, string>()
  for (const [value, name] of searched.sort(([a], [b]) => longestFirst(a, b))) {
    for (const form of formsOf(value)) {
      if (!replacements.has(form)) replacements.set(form, labelledReferenceTo(name))
    }
  }
  // A reference is matched too, and put back as it is, so that nothing inside it is replaced.
  const forms = [...replacements.keys()].sort(longestFirst).map(escapePattern)
  const pattern = new RegExp([REFERENCE.source, ...forms].join('|'), 'g')
  return (text) => text.replace(pattern, (found, referred) => (referred ? found : (replacements.get(found) ?? found)))
}

/** Percent-encoded, a text is up to nine times as long, and one pattern can't hold it. */
function formsOf(value: string): string[] {
  const forms = [value, encodeURIComponent(value.toWellFormed()), JSON.stringify(value).slice(1, -1)]
  return forms.filter(({ length }) => length <= MAX_SECRET_LENGTH)
}

function longestFirst(a: string, b: string): number {
  return b.length - a.length
}

function walk(value: unknown, replace: Replace): unknown {
  if (typeof value === 'string') return replace(value)
  if (Array.isArray(value)) {
    const items = value.map((item) => walk(item, replace))
    return items.every((item, index) => Object.is(item, value[index])) ? value : items
  }
  if (!isPlainObject(value)) return value

  const members = Object.entries(value).map(([key, member]): [string, unknown] => [
    key,
    typeof member === 'string' && STRUCTURAL_MEMBER.test(key) ? member : walk(member, replace),
  ])
  return members.every(([key, member]) => Object.is(member, value[key])) ? value : Object.fromEntries(members)
}

/** One page snapshot in its compact form, which says every key, object layout and long text once. */
import { z } from 'zod'
import { sha256Hex } from '#core/util/hash.ts'
import { isRecord } from '#core/util/json.ts'

export const FULL_FORMAT = 'orvanel.browser.snapshot.v3'
export const REFERENCE_FORMAT = 'orvanel.browser.snapshot.ref.v3'

const MIN_TABLE_STRING = 24
const TARGET_MEMBERS = ['role', 'name', 'type', 'value', 'checked', 'disabled', 'options']

interface Snapshot {
  /** All that the tool answered. */
  value: Record<string, unknown>
  /** The part of it that names the page and lists its elements. */
  page: Record<string, unknown>
  contentHash: string
}

export function asSnapshot(value: unknown): Snapshot | undefined {
  const found = findPage(value)
  return found && { ...found, contentHash: hashOf(found.value) }
}

/** What `asSnapshot` finds, without the work of the hash. */
export function findPage(value: unknown): Omit<Snapshot, 'contentHash'> | undefined {
  if (!isRecord(value)) return undefined
  const page = value.page ?? value
  if (!isRecord(page) || typeof page.snapshotId !== 'string' || typeof page.documentKey !== 'string') return undefined
  return Array.isArray(page.elements) || Array.isArray(page.axTargets) ? { value, page } : undefined
}

/** Stands for an earlier snapshot with the same hash. */
export function encodeReference(snapshot: Snapshot) {
  return { format: REFERENCE_FORMAT, ...outline(snapshot) }
}

/** A long text goes into the string table when the snapshot holds it at least `minOccurrences` times. */
export function encodeBrowserSnapshot(snapshot: Snapshot, minOccurrences: number) {
  const counts = countLongStrings(snapshot.value)
  const keys = new Table<string>()
  const strings = new Table<string>()
  const shapes = new Table<number[]>()

  const encode = (value: unknown): unknown => {
    if (typeof value === 'string') {
      if ((counts.get(value) ?? 0) >= minOccurrences) return `~${strings.indexOf(value)}`
      return value.startsWith('~') ? `~${value}` : value
    }
    if (Array.isArray(value)) return value.map(encode)
    if (!isRecord(value)) return value
    const shape = Object.keys(value).map((key) => keys.indexOf(key))
    return { r: shapes.indexOf(shape), v: Object.values(value).map(encode) }
  }

  const data = encode(snapshot.value)
  return {
    format: FULL_FORMAT,
    ...outline(snapshot),
    keys: keys.rows,
    strings: strings.rows,
    shapes: shapes.rows,
    data,
  }
}

/** What a model needs in order to act, readable without decoding. Members that the page lacks vanish in JSON. */
function outline({ page, contentHash }: Snapshot) {
  const { snapshotId, tabId, documentKey, elements } = page
  const actionTargets = Array.isArray(elements) ? elements.flatMap(actionTarget) : undefined
  return { snapshotId, tabId, documentKey, actionTargets, contentHash }
}

function actionTarget(element: unknown): Record<string, unknown>[] {
  if (!isRecord(element) || typeof element.index !== 'number') return []
  return [{ n: element.index, ...Object.fromEntries(TARGET_MEMBERS.map((member) => [member, element[member]])) }]
}

function countLongStrings(value: unknown, counts = new Map<string, number>()): Map<string, number> {
  if (typeof value === 'string' && value.length >= MIN_TABLE_STRING) counts.set(value, (counts.get(value) ?? 0) + 1)
  if (typeof value === 'object' && value !== null) {
    for (const member of Object.values(value)) countLongStrings(member, counts)
  }
  return counts
}

/** Numbers its rows in the order in which they are first asked for. */
class Table<Row extends string | number[]> {
  readonly rows: Row[] = []
  readonly #indices = new Map<string, number>()

  indexOf(row: Row): number {
    const name = String(row)
    const known = this.#indices.get(name)
    if (known !== undefined) return known
    this.#indices.set(name, this.rows.length)
    return this.rows.push(row) - 1
  }
}

const encodingSchema = z.object({
  contentHash: z.string(),
  keys: z.array(z.string()),
  strings: z.array(
    z.union([z.string(), z.object({ id: z.string(), text: z.string() }), z.object({ ref: z.string() })]),
  ),
  shapes: z.array(z.array(z.number())),
  data: z.unknown(),
})

/**
 * The value of a full encoding. Texts that it defines are added to `dictionary` (id to text), for the snapshots after
 * it. Throws when anything is missing or the value isn't the one that was hashed.
 */
export function decodeBrowserSnapshot(encoding: unknown, dictionary: Map<string, string>): unknown {
  const { contentHash, keys, strings, shapes, data } = encodingSchema.parse(encoding)
  const texts = strings.map((entry) => {
    if (typeof entry === 'string') return entry
    if ('ref' in entry) return dictionary.get(entry.ref) ?? fail('missing browser dictionary dependency')
    dictionary.set(entry.id, entry.text)
    return entry.text
  })

  const decode = (value: unknown): unknown => {
    if (typeof value === 'string' && value.startsWith('~')) {
      if (value.startsWith('~~')) return value.slice(1)
      return rowAt(texts, Number.parseInt(value.slice(1), 10)) ?? fail('missing browser string')
    }
    if (Array.isArray(value)) return value.map(decode)
    if (!isRecord(value)) return value
    // Unlike an assignment, this makes `__proto__` an ordinary member.
    return Object.fromEntries(
      membersOf(value, shapes).map(([key, member]) => [
        rowAt(keys, key) ?? fail('missing browser key'),
        decode(member),
      ]),
    )
  }

  const value = decode(data)
  return hashOf(value) === contentHash ? value : fail('browser snapshot hash mismatch')
}

/** Key indices with their encoded values: from a shape and its values, or from one list in which they alternate. */
function membersOf({ o: pairs, r: shapeIndex, v: values }: Record<string, unknown>, shapes: number[][]): unknown[][] {
  if (Array.isArray(pairs)) {
    if (pairs.length % 2 !== 0) fail('invalid browser object')
    return Array.from({ length: pairs.length / 2 }, (_, index) => pairs.slice(index * 2, index * 2 + 2))
  }
  const shape = rowAt(shapes, shapeIndex)
  if (!shape || !Array.isArray(values) || shape.length !== values.length) fail('invalid browser shape')
  return shape.map((key, index) => [key, values[index]])
}

function rowAt<Row>(rows: Row[], index: unknown): Row | undefined {
  return typeof index === 'number' ? rows[index] : undefined
}

function hashOf(value: unknown): string {
  return sha256Hex(JSON.stringify(value))
}

function fail(reason: string): never {
  throw new Error(reason)
}

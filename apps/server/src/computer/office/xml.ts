/** As much of XML as office documents need. It never goes back over its input. */

export interface XmlElement {
  name: string
  /** As written: entities are not decoded, here or in the content. */
  attributes: ReadonlyMap<string, string>
  /** Empty when the element closes itself. */
  content: string
}

const TAG_START = /<([^\s<>/]+)/g
const ATTRIBUTE = /\s([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g
const ENTITY = /&(?:#(\d+)|#[xX]([\da-fA-F]+)|(amp|lt|gt|quot|apos));/g
const NAMED: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }
const LAST_CODE_POINT = 0x10ffff

/** The outermost elements of those names, in order. One that is never closed, as in a cut entry, ends the search. */
export function* elements(xml: string, ...names: string[]): Generator<XmlElement, undefined> {
  for (let at = 0; ; ) {
    TAG_START.lastIndex = at
    const name = TAG_START.exec(xml)?.[1]
    if (!name) return
    at = TAG_START.lastIndex
    if (!names.includes(name)) continue

    const tagEnd = endOfTag(xml, at)
    if (tagEnd < 0) return
    const closingTag = xml[tagEnd - 1] === '/' ? '' : `</${name}>`
    const contentEnd = xml.indexOf(closingTag, tagEnd + 1)
    if (contentEnd < 0) return
    yield { name, attributes: attributesIn(xml.slice(at, tagEnd)), content: xml.slice(tagEnd + 1, contentEnd) }
    at = contentEnd + closingTag.length
  }
}

export function firstElement(xml: string, name: string): XmlElement | undefined {
  return elements(xml, name).next().value
}

/** Changes the elements of that name, of nested ones only the innermost. `change` gets them without their end tag. */
export function mapInnermost(xml: string, name: string, change: (element: string) => string): string {
  const pieces = xml.split(`</${name}>`)
  const rest = pieces.pop()
  const changed = pieces.map((piece) => {
    const start = Math.max(piece.lastIndexOf(`<${name}>`), piece.lastIndexOf(`<${name} `))
    return start < 0 ? piece : piece.slice(0, start) + change(piece.slice(start))
  })
  return [...changed, rest].join(`</${name}>`)
}

/** Takes out the elements of that name, however they are nested. */
export function withoutElements(xml: string, name: string): string {
  let kept = ''
  let from = 0
  let depth = 0
  for (const { 0: tag, index } of xml.matchAll(new RegExp(`</?${name}(?=[\\s/>])[^<>]*>`, 'g'))) {
    if (tag.endsWith('/>')) continue
    if (depth === 0) kept += xml.slice(from, index)
    depth = Math.max(0, depth + (tag.startsWith('</') ? -1 : 1))
    from = index + tag.length
  }
  return depth === 0 ? kept + xml.slice(from) : kept
}

/** The prefix of each namespace as office documents usually have it; spreadsheets have none. */
const USUAL_PREFIXES: [namespace: RegExp, prefix: string][] = [
  [/\/spreadsheetml\/(2006\/)?main$/, ''],
  [/\/wordprocessingml\/(2006\/)?main$/, 'w:'],
  [/\/presentationml\/(2006\/)?main$/, 'p:'],
  [/\/drawingml\/(2006\/)?main$/, 'a:'],
  [/\/markup-compatibility\/2006$/, 'mc:'],
  [/\/package\/2006\/relationships$/, ''],
]

/** The same elements under the usual prefixes, whichever the document's root has bound. */
export function withUsualPrefixes(xml: string): string {
  const start = xml.search(/<[^?!]/)
  const end = endOfTag(xml, start)
  if (start < 0 || end < 0) return xml
  let renamed = xml
  for (const [name, namespace] of attributesIn(xml.slice(start, end))) {
    const [, prefix] = /^xmlns(?::|$)(.*)/.exec(name) ?? []
    const usual = USUAL_PREFIXES.find(([pattern]) => pattern.test(namespace))?.[1]
    const written = prefix && `${prefix}:`
    if (written === undefined || usual === undefined || written === usual) continue
    if (written) renamed = renamed.replaceAll(`<${written}`, `<${usual}`).replaceAll(`</${written}`, `</${usual}`)
    else renamed = renamed.replace(/<(\/?)(?=[A-Za-z]\w*[\s/>])/g, `<$1${usual}`)
  }
  return renamed
}

/** An entity that names no character stays as it is. */
export function decodeEntities(text: string): string {
  return text.replace(ENTITY, (entity, decimal?: string, hex?: string, name?: string) => {
    if (name) return NAMED[name] ?? entity
    const codePoint = Number(decimal ?? `0x${hex}`)
    return codePoint <= LAST_CODE_POINT ? String.fromCodePoint(codePoint) : entity
  })
}

/** A value may hold a ">", as number formats do. */
function endOfTag(xml: string, from: number): number {
  for (let at = from; at < xml.length; at++) {
    const character = xml.charAt(at)
    if (character === '>') return at
    if (character === '"' || character === "'") at = xml.indexOf(character, at + 1)
    if (at < 0) break
  }
  return -1
}

function attributesIn(tag: string): Map<string, string> {
  const attributes = new Map<string, string>()
  // Not `matchAll`, which copies its pattern: this runs for each of millions of elements.
  for (let found = ATTRIBUTE.exec(tag); found; found = ATTRIBUTE.exec(tag)) {
    const [, name = '', double, single = ''] = found
    attributes.set(name, double ?? single)
  }
  return attributes
}

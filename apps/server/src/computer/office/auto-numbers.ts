/** Word counts clauses itself, and their numbers aren't in the text. Whoever counts the lines cites the wrong one. */
import type { Entries } from './archive.ts'
import { xmlOf } from './parts.ts'
import { elements, firstElement } from './xml.ts'

const COUNTS = /<w:lvlText [^<>]*%/

/** Paragraphs have their numbers from a list or a style. */
export function isAutoNumbered(files: Entries, document: string): boolean {
  const numbering = xmlOf(files, 'word/numbering.xml')
  if (!COUNTS.test(numbering)) return false
  const bullets = bulletLists(numbering)
  const isCounted = (xml: string) => {
    for (const { content } of elements(xml, 'w:numPr')) if (!bullets.has(idIn(content, 'w:numId'))) return true
    return false
  }
  if (isCounted(document)) return true
  const used = new Set(document.match(/<w:pStyle w:val="[^"]*"/g))
  return Array.from(elements(xmlOf(files, 'word/styles.xml'), 'w:style')).some(
    ({ attributes, content }) => used.has(`<w:pStyle w:val="${attributes.get('w:styleId')}"`) && isCounted(content),
  )
}

/** With "0", which takes a paragraph out of its style's list. */
function bulletLists(numbering: string): Set<string | undefined> {
  const bulleted = new Set<string | undefined>()
  for (const { attributes, content } of elements(numbering, 'w:abstractNum')) {
    if (content.includes('<w:lvlText ') && !COUNTS.test(content)) bulleted.add(attributes.get('w:abstractNumId'))
  }
  const lists = new Set<string | undefined>(['0'])
  for (const { attributes, content } of elements(numbering, 'w:num')) {
    if (bulleted.has(idIn(content, 'w:abstractNumId')) && !COUNTS.test(content)) lists.add(attributes.get('w:numId'))
  }
  return lists
}

function idIn(xml: string, name: string): string | undefined {
  return firstElement(xml, name)?.attributes.get('w:val')
}

/** The parts of an office document, and how they find each other. */
import { posix } from 'node:path'
import { type Entries, textOf } from './archive.ts'
import { decodeEntities, elements, withUsualPrefixes, type XmlElement } from './xml.ts'

/** A missing part is empty. */
export function xmlOf(files: Entries, part: string): string {
  return withUsualPrefixes(textOf(files, part))
}

/** The id under which an element names another part. The prefix differs; an "id" without one is something else. */
export function relationshipId({ attributes }: XmlElement): string {
  return [...attributes].find(([name]) => name.endsWith(':id'))?.[1] ?? ''
}

/** The parts that a part names, by id. A target is the name of an entry, which may be missing. */
export function partRelationships(files: Entries, part: string): Map<string, { type: string; target: string }> {
  const { dir, base } = posix.parse(part)
  const found = new Map<string, { type: string; target: string }>()
  for (const { attributes } of elements(xmlOf(files, posix.join(dir, '_rels', `${base}.rels`)), 'Relationship')) {
    const id = attributes.get('Id')
    const written = decodeEntities(attributes.get('Target') ?? '')
    const target = written.startsWith('/') ? written.slice(1) : posix.join(dir, written)
    if (id && written) found.set(id, { type: attributes.get('Type') ?? '', target })
  }
  return found
}

/** For a document that lists no parts: the entries whose name matches, by the number that the pattern captures. */
export function numberedParts(files: Entries, pattern: RegExp): string[] {
  const numberOf = (name: string) => Number(pattern.exec(name)?.[1])
  return [...files.keys()].filter((name) => pattern.test(name)).sort((a, b) => numberOf(a) - numberOf(b))
}

/** In their order. */
export function slidesOf(files: Entries): string[] {
  const main = 'ppt/presentation.xml'
  const related = partRelationships(files, main)
  const listed: string[] = []
  for (const entry of elements(xmlOf(files, main), 'p:sldId')) {
    const slide = related.get(relationshipId(entry))?.target
    if (slide && files.has(slide)) listed.push(slide)
  }
  return listed.length > 0 ? listed : numberedParts(files, /^ppt\/slides\/slide(\d+)\.xml$/)
}

/** What an office document has besides the text that is read: the model has to look for it itself. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Entries } from './archive.ts'
import { partRelationships, slidesOf, xmlOf } from './parts.ts'
import { elements, firstElement } from './xml.ts'

const texts = zhCN.computerHost.office
/** In the unit of the sizes in office files. */
const CENTIMETRE = 360_000
const DRAWN = /\/(diagramData|chart|chartEx)$/
const UNREAD: [name: string, part: RegExp][] = [
  [texts.headers, /^word\/header\d*\.xml$/],
  [texts.comments, /^(word\/comments|xl\/comments\d*|(xl|ppt)\/comments\/\w{1,50})\.xml$/],
  [texts.footnotes, /^word\/footnotes\.xml$/],
  [texts.endnotes, /^word\/endnotes\.xml$/],
]

/** A document without any text may be a scan. */
export function unreadParts(files: Entries, document: string, isEmpty: boolean): string[] {
  const names = [...files.keys()]
  const parts = UNREAD.flatMap(([name, pattern]) => {
    const part = names.find((file) => pattern.test(file) && /<(\w+:)?t(ext)?( [^<>]*)?>[^<]/.test(xmlOf(files, file)))
    return part ? [`${name}（${part}）`] : []
  })
  const drawn = slidesOf(files).flatMap((slide, index) => {
    const related = [...partRelationships(files, slide).values()]
    return related.some(({ type }) => DRAWN.test(type)) ? [index + 1] : []
  })
  if (drawn.length > 0) parts.push(texts.drawn(drawn))
  const holds = (folder: string) => names.some((name) => name.startsWith(folder))
  if (holds('word/media/') && (isEmpty || hasWidePicture(document))) parts.push(`${texts.pictures}（word/media）`)
  if (holds('word/embeddings/')) parts.push(`${texts.embedded}（word/embeddings）`)
  if (/<m:t[ >]/.test(document)) parts.push(`${texts.equations}（m:oMath）`)
  return parts
}

/** One that may show a table or a page. The others are logos, icons and signatures. */
function hasWidePicture(document: string): boolean {
  return Array.from(elements(document, 'wp:inline', 'wp:anchor')).some(
    ({ content }) =>
      content.includes('<pic:pic') &&
      Number(firstElement(content, 'wp:extent')?.attributes.get('cx')) >= 8 * CENTIMETRE,
  )
}

/** What an office document has besides the text that is read: the model has to look for it itself. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Entries } from './archive.ts'
import { paragraphs } from './paragraphs.ts'
import { partRelationships, slidesOf, xmlOf } from './parts.ts'
import { elements, firstElement } from './xml.ts'

const texts = zhCN.computerHost.office
/** In the unit of the sizes in office files. */
const CENTIMETRE = 360_000
/** Letters enough for "Seite 3 von 10". */
const MAX_PAGE_NUMBER = 8
const DRAWN = /\/(diagramData|chart|chartEx)$/
const UNREAD: [name: string, part: RegExp, holdsText: (xml: string) => boolean][] = [
  [texts.headers, /^word\/header\d*\.xml$/, hasText],
  [texts.footers, /^word\/footer\d*\.xml$/, saysMoreThanThePage],
  [texts.comments, /^(word\/comments|xl\/comments\d*|(xl|ppt)\/comments\/\w{1,50})\.xml$/, hasText],
  [texts.footnotes, /^word\/footnotes\.xml$/, hasText],
  [texts.endnotes, /^word\/endnotes\.xml$/, hasText],
]

/** A document without any text may be a scan. */
export function unreadParts(files: Entries, document: string, isEmpty: boolean): string[] {
  const names = [...files.keys()]
  const parts = UNREAD.flatMap(([name, pattern, holdsText]) => {
    const part = names.find((file) => pattern.test(file) && holdsText(xmlOf(files, file)))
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

function hasText(xml: string): boolean {
  return /<(\w+:)?t(ext)?( [^<>]*)?>[^<]/.test(xml)
}

/** Letters have the sender's bank account there. */
function saysMoreThanThePage(footer: string): boolean {
  const letters = Array.from(paragraphs(footer, 'w')).join('').match(/\p{L}/gu) ?? []
  return letters.length > MAX_PAGE_NUMBER
}

/** One that may show a table or a page. The others are logos, icons and signatures. */
function hasWidePicture(document: string): boolean {
  return Array.from(elements(document, 'wp:inline', 'wp:anchor')).some(
    ({ content }) =>
      content.includes('<pic:pic') &&
      Number(firstElement(content, 'wp:extent')?.attributes.get('cx')) >= 8 * CENTIMETRE,
  )
}

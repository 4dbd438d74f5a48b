/** Word, PowerPoint and Excel files as plain text. */
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Entries, unzip } from './archive.ts'
import { isAutoNumbered } from './auto-numbers.ts'
import type { OfficeKind } from './kind.ts'
import { paragraphs } from './paragraphs.ts'
import { partRelationships, slidesOf, xmlOf } from './parts.ts'
import { unreadParts } from './unread.ts'
import { EMPTY_SIGN, type Note, workbookLines } from './workbook.ts'
import { mapInnermost, withoutElements } from './xml.ts'

/** Each reader gives its text piece by piece, so that nothing is rendered far beyond the limit. */
const READERS: Record<OfficeKind, (files: Entries, limit: number, note: Note) => Iterable<string>> = {
  docx: documentLines,
  pptx: presentationLines,
  xlsx: workbookLines,
}

const texts = zhCN.computerHost.office
const MAIN_DOCUMENT = 'word/document.xml'

export interface OfficeText {
  /** The document as it reads once every tracked change is accepted. */
  text: string
  /** The text ends early, by the limit or because the archive holds more than is inflated. */
  cut: boolean
  /** The document has tracked changes. */
  tracked: boolean
  /** What else a model must know of the text, in sentences. */
  notes: string[]
}

/** Fails on a malformed file. */
export function officeText(kind: OfficeKind, bytes: Buffer, limit = Infinity): OfficeText {
  const archive = unzip(bytes)
  const document = xmlOf(archive.files, MAIN_DOCUMENT)
  const tracked = /<w:(ins|del|moveFrom|moveTo)[\s/>]/.test(document)
  const notes = new Set<string>()
  let text: string | undefined
  let cut = false
  for (const lines of READERS[kind](archive.files, limit, (sentence) => notes.add(sentence))) {
    text = text === undefined ? lines : `${text}\n${lines}`
    cut = text.length > limit
    if (cut) break
  }
  const unread = unreadParts(archive.files, document, !text)
  if (unread.length > 0) notes.add(texts.unread(unread))
  return { text: head(text ?? '', limit), cut: cut || archive.cut, tracked, notes: [...notes] }
}

/** Of a heading that runs on into its text, Word hides the end of the paragraph and no word. */
const HIDDEN_WORDS = /<w:vanish *\/>(<[^<>]*\/>){0,40}<\/w:rPr><w:t[ >]/

/** Leaves out headers and footers, and what a tracked change has moved elsewhere. */
function documentLines(files: Entries, _limit: number, note: Note): Iterable<string> {
  if (!files.has(MAIN_DOCUMENT)) throw new Error(`no ${MAIN_DOCUMENT}`)
  const document = xmlOf(files, MAIN_DOCUMENT)
  if (isAutoNumbered(files, document)) note(texts.autoNumbered)
  if (HIDDEN_WORDS.test(document)) note(texts.hidden)
  return paragraphs(withMarkedGaps(withoutElements(document, 'w:moveFrom'), 'w', note), 'w')
}

/** A cell isn't empty with one of these in it, nor when it goes on with the one above or before it. */
const NO_GAP =
  /<(w:(sym|drawing|pict|object|ffData)|a:blip|m:t)[\s/>]|<w:vMerge(?![^>]*restart)|^<a:tc [^<>]*[hv]Merge="(1|true)"/

/** An empty cell gets a sign: each cell is a line, and the next one's would be taken for its column's. */
function withMarkedGaps(xml: string, prefix: 'w' | 'a', note: Note): string {
  return mapInnermost(xml, `${prefix}:tc`, (cell) => {
    if (NO_GAP.test(cell) || !paragraphs(cell, prefix).next().done) return cell
    note(texts.emptySign(EMPTY_SIGN))
    return `${cell}<${prefix}:p><${prefix}:t>${EMPTY_SIGN}</${prefix}:t></${prefix}:p>`
  })
}

function* presentationLines(files: Entries, _limit: number, note: Note): Generator<string> {
  for (const [index, slide] of slidesOf(files).entries()) {
    const page = index + 1
    if (index > 0) yield ''
    yield texts.slide(page)
    yield [...paragraphs(withMarkedGaps(xmlOf(files, slide), 'a', note), 'a')].join('\n') || texts.emptySlide
    const notes = notesOf(files, slide, page)
    if (notes.trim()) yield* ['', texts.notes, notes]
  }
}

/** Leaves out the page number, which a notes page shows in a placeholder. */
function notesOf(files: Entries, slide: string, page: number): string {
  const notes = [...partRelationships(files, slide).values()].find(({ type }) => type.endsWith('/notesSlide'))
  if (!notes) return ''
  const lines = [...paragraphs(xmlOf(files, notes.target), 'a')].flatMap((paragraph) => paragraph.split('\n'))
  return lines.filter((line) => line.trim() !== String(page)).join('\n')
}

/** Word, PowerPoint and Excel files as plain text. */
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Entries, textOf, unzip } from './archive.ts'
import { numberedParts, partRelationships } from './parts.ts'
import { workbookLines } from './workbook.ts'
import { decodeEntities, elements } from './xml.ts'

const OFFICE_EXTENSIONS = ['docx', 'pptx', 'xlsx'] as const

export type OfficeKind = (typeof OFFICE_EXTENSIONS)[number]

/** Each gives its text piece by piece, so that nothing is rendered far beyond the limit. */
const READERS: Record<OfficeKind, (files: Entries, limit: number) => Iterable<string>> = {
  docx: documentLines,
  pptx: presentationLines,
  xlsx: workbookLines,
}

const texts = zhCN.computerHost.office

export function officeKind(name: string): OfficeKind | undefined {
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  return OFFICE_EXTENSIONS.find((kind) => kind === extension)
}

/** `cut`: by the limit, or because the archive holds more than is inflated. Fails on a malformed file. */
export function officeText(kind: OfficeKind, bytes: Buffer, limit = Infinity): { text: string; cut: boolean } {
  const archive = unzip(bytes)
  let text: string | undefined
  for (const lines of READERS[kind](archive.files, limit)) {
    text = text === undefined ? lines : `${text}\n${lines}`
    if (text.length > limit) return { text: head(text, limit), cut: true }
  }
  return { text: text ?? '', cut: archive.cut }
}

/** Without headers, footers, footnotes and comments. */
function documentLines(files: Entries): Iterable<string> {
  const main = 'word/document.xml'
  if (!files.has(main)) throw new Error(`no ${main}`)
  return paragraphs(textOf(files, main), 'w')
}

function* presentationLines(files: Entries): Generator<string> {
  for (const [index, slide] of slidesOf(files).entries()) {
    const page = index + 1
    if (index > 0) yield ''
    yield texts.slide(page)
    yield [...paragraphs(textOf(files, slide), 'a')].join('\n') || texts.emptySlide
    const notes = notesOf(files, slide, page)
    if (notes.trim()) yield* ['', texts.notes, notes]
  }
}

function slidesOf(files: Entries): string[] {
  const main = 'ppt/presentation.xml'
  const related = partRelationships(files, main)
  const listed: string[] = []
  for (const { attributes } of elements(textOf(files, main), 'p:sldId')) {
    const slide = related.get(attributes.get('r:id') ?? '')?.target
    if (slide && files.has(slide)) listed.push(slide)
  }
  return listed.length > 0 ? listed : numberedParts(files, /^ppt\/slides\/slide(\d+)\.xml$/)
}

/** Without the page number, which a notes page shows in a placeholder. */
function notesOf(files: Entries, slide: string, page: number): string {
  const notes = [...partRelationships(files, slide).values()].find(({ type }) => type.endsWith('/notesSlide'))
  if (!notes) return ''
  const lines = [...paragraphs(textOf(files, notes.target), 'a')].flatMap((paragraph) => paragraph.split('\n'))
  return lines.filter((line) => line.trim() !== String(page)).join('\n')
}

/** Those that aren't blank. Word's elements begin with "w:", those of slides with "a:". */
function* paragraphs(xml: string, prefix: 'w' | 'a'): Generator<string> {
  for (const piece of xml.split(`</${prefix}:p>`)) {
    let text = ''
    for (const { name, content } of elements(piece, `${prefix}:t`, 'w:tab', 'a:tab', 'w:br', 'a:br')) {
      if (name.endsWith(':tab')) text += '\t'
      else if (name.endsWith(':br')) text += '\n'
      else if (!content.includes('<')) text += decodeEntities(content)
    }
    if (text.trim()) yield text.trimEnd()
  }
}

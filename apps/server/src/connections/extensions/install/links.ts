/** The files that a Markdown text links to. The text is a stranger's: the time to read it grows only with its length. */
import { unescape as percentDecode } from 'node:querystring'

interface LocalLink {
  /** Some authors write a file's name just as it is, whatever it holds. */
  written: string
  /** The name as Markdown reads it: decoded, without angle brackets and title. */
  meant: string
}

const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/s
const INDENTED = /^(?: {4}|\t)/
/** A link that is never closed matches too, or the rest of the text would be read again for each such. */
const LINK = /\]\(([^)]*)(\)?)/g
const BRACKETED = /^<([^>]*)>/
const TITLE = /\s["'].*/s
const SCHEME = /^[a-z]+:/i

/** Answers each link once, but none in code, to the web, or to a place in the text itself. */
export function localLinks(markdown: string): LocalLink[] {
  const links = [...withoutCodeSpans(withoutCodeBlocks(markdown)).matchAll(LINK)].flatMap(([, link = '', closed]) => {
    const target = BRACKETED.exec(link.trim())?.[1] ?? link.replace(TITLE, '').trim()
    const meant = percentDecode(withoutFragment(target))
    return closed && meant && !SCHEME.test(target) ? [{ written: withoutFragment(link), meant }] : []
  })
  return [...new Map(links.map((link) => [link.written, link])).values()]
}

function withoutFragment(target: string): string {
  return target.replace(/#.*/s, '')
}

function withoutCodeBlocks(markdown: string): string {
  let opened: string | undefined
  const prose = markdown.split(/\r?\n/).filter((line) => {
    const [, fence, rest = ''] = FENCE.exec(line) ?? []
    if (opened === undefined) {
      opened = fence
      return !fence && !INDENTED.test(line)
    }
    if (fence?.startsWith(opened) && !rest.trim()) opened = undefined
    return false
  })
  return prose.join('\n')
}

/** A span reaches from a run of backticks to the next run of that length. A run without one is plain text. */
function withoutCodeSpans(text: string): string {
  const pieces = text.split(/(`+)/)
  const lastPlace = new Map(pieces.map((piece, index) => [piece, index]))
  let opened: string | undefined
  const prose = pieces.filter((piece, index) => {
    if (opened === undefined) {
      if (piece.startsWith('`') && lastPlace.get(piece) !== index) opened = piece
      return opened === undefined
    }
    if (piece === opened) opened = undefined
    return false
  })
  return prose.join('')
}

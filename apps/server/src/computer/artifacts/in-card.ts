/** An HTML page as a card shows it: with a script in front that does what the card's sandbox denies the page. */
import { readFileSync } from 'node:fs'
import type { TextEncoding } from '#core/util/encoding.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

const [, FUNCTION = ''] = readFileSync(new URL('in-card.page.js', import.meta.url), 'utf8').split('export default ')
/** Written in ASCII alone, which reads the same in a page that is in GBK. */
const CALL = `(${FUNCTION.trim()})(${JSON.stringify(zhCN.artifacts.inCard)})`
const SCRIPT = Buffer.from(`<script>${CALL.replace(/[^\0-\x7f]/g, escaped)}</script>`)

/** The script stands behind the doctype, without which the page would be laid out as in the nineties. */
const BEFORE_CONTENT = /^(\xef\xbb\xbf)?(\s|<!--.*?-->|<\?[^>]*>)*(<!doctype[^>]*>)?/is
const MAX_BEFORE_CONTENT = 10_000

/** A browser looks for the page's encoding in its beginning alone. */
const ENCODING = /<meta\b[^>]*\bcharset\s*=\s*["']?\s*([\w:.-]+)/i
const BEGINNING = 1024

/** UTF-16 has no ASCII, so such a page stays as it is. */
export function inCard(page: Buffer<ArrayBuffer>, encoding: TextEncoding = 'utf-8'): Buffer<ArrayBuffer> {
  if (encoding.startsWith('utf-16')) return page
  const [before = ''] = BEFORE_CONTENT.exec(page.toString('latin1', 0, MAX_BEFORE_CONTENT)) ?? []
  const named = ENCODING.exec(page.toString('latin1', 0, BEGINNING))?.[1]
  const meta = Buffer.from(named ? `<meta charset="${named}">` : '')
  return Buffer.concat([page.subarray(0, before.length), meta, SCRIPT, page.subarray(before.length)])
}

function escaped(character: string): string {
  return `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`
}

/** What has changed on a page between two checks, without the churn that no reader would call a change. */
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

/** Each list keeps the order of its page. */
interface PageDiff {
  added: string[]
  /** New lines that differ from an old one only in numbers, plurals or case. */
  updated: string[]
  removed: string[]
}

const MAX_LINES = 2000
const MAX_LINE_LENGTH = 300
const MAX_SHOWN_LENGTH = 160

const RELATIVE_TIMES = [
  /\b(?:\d+|an?|one)\s+(?:sec|second|min|minute|hour|hr|day|week|month|year)s?\s+ago\b/gi,
  /(?:\d+|[一二两兩三四五六七八九十几幾半]+)\s*[个個]?(?:[秒分][钟鐘]?|[时時]|小[时時]|[天日周週月年]|星期|礼拜|禮拜)(?:之|以)?前/g,
  /[刚剛][刚剛才]/g,
  /\bvor\s+(?:\d+|eine[rm]?)\s+(?:sekunde|minute|stunde|tag|woche|monat|jahr)(?:e|en|n)?\b/gi,
]

export function collapseSpace(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** The page's distinct lines, in the order in which they first occur. */
export function pageLines(text: string): string[] {
  const lines = new Set<string>()
  for (const raw of text.split('\n')) {
    const line = head(collapseSpace(raw), MAX_LINE_LENGTH)
    if (line && lines.add(line).size === MAX_LINES) break
  }
  return [...lines]
}

export function withoutRelativeTimes(text: string): string {
  return RELATIVE_TIMES.reduce((rest, phrase) => rest.replace(phrase, '<time>'), text)
}

export function diffPage(before: readonly string[], after: readonly string[]): PageDiff {
  const exact = pair(before, after, (line) => line)
  const timeless = pair(exact.removed, exact.added, withoutRelativeTimes)
  const { paired: updated, added, removed } = pair(timeless.removed, timeless.added, coarseKey)
  return { added, updated, removed }
}

/** Empty when nothing has changed. */
export function describePageDiff({ added, updated, removed }: PageDiff): string {
  const { diffAdded, diffUpdated, diffRemoved } = zhCN.tasks
  return [
    ...section(diffAdded, added, 8),
    ...section(diffUpdated, updated, 4),
    ...section(diffRemoved, removed, 4),
  ].join('\n')
}

/** Empty when nothing has changed. */
export function countPageDiff({ added, updated, removed }: PageDiff): string {
  const total = added.length + updated.length + removed.length
  return total > 0 ? zhCN.tasks.diffCount(total, added.length, updated.length, removed.length) : ''
}

/** Each new line takes the first old line of its key that is still free. */
function pair(before: readonly string[], after: readonly string[], keyOf: (line: string) => string) {
  const free = Map.groupBy(before, keyOf)
  const taken = new Set<string>()
  const paired: string[] = []
  const added: string[] = []
  for (const line of after) {
    const old = free.get(keyOf(line))?.shift()
    if (old === undefined) {
      added.push(line)
    } else {
      taken.add(old)
      paired.push(line)
    }
  }
  return { paired, added, removed: before.filter((line) => !taken.has(line)) }
}

function coarseKey(line: string): string {
  return withoutRelativeTimes(line)
    .replace(/\d+(?:[.,]\d+)*/g, '#')
    .replace(/(?<=\p{L})s\b/gu, '')
    .toLowerCase()
}

function section(label: string, lines: readonly string[], most: number): string[] {
  if (lines.length === 0) return []
  const shown = lines.slice(0, most).map((line) => `• ${head(line, MAX_SHOWN_LENGTH)}`)
  return [`${label}：`, ...shown, ...(lines.length > most ? [zhCN.tasks.diffMore(lines.length - most)] : [])]
}

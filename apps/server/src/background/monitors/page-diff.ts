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

const NUMERALS = '一二两兩三四五六七八九十几幾半'
const AGO = [
  `(?<![\\d第〇零${NUMERALS}])(?:\\d{1,3}|[${NUMERALS}]{1,3})\\s?`,
  '(?:秒[钟鐘]?|分[钟鐘]|[个個]?(?:小[时時]|星期|礼拜|禮拜)|[个個]月|[天周週年])(?:之|以)?前',
  // Else it is a deadline: 请提前30分钟前来取号.
  '(?!(?!发布|更新|编辑|回复|评论|阅读|浏览|点击|访问|播放|在线|来自|有人)\\p{Script=Han})',
].join('')
const READERS = [
  '(?<=(?:阅读|浏览|点击|访问|播放)(?:[次人]?数|量)?\\s?[:：(（]?\\s?)\\d[\\d,.]*(?:\\s?[万亿]|[wk])?\\+?',
  // Else it counts something else: 播放 24集, 阅读 12 期课程.
  '(?![\\d,.%万亿wk+]|(?![次人])\\p{Script=Han}|\\s(?:[年月日天周集期章节页篇讲元%]|小时|分钟))',
].join('')
/** Only behind words that say so: any other date may be what the page is about. */
const NOW = [
  '(?:今天是|现在是|当前时间)(?:北京时间)?\\s?[:：]?\\s?',
  '(?:(?:\\d{4}\\s?年\\s?)?\\d{1,2}\\s?月\\s?\\d{1,2}\\s?[日号]|\\d{4}[-/.]\\d{1,2}[-/.]\\d{1,2})?[\\s,，(（]{0,2}',
  '(?:(?:星期|周)[一二三四五六日天])?[\\s,，)）]{0,2}',
  '(?:\\d{1,2}[:：]\\d\\d(?:[:：]\\d\\d)?|\\d{1,2}[时点]\\d{1,2}分(?:\\d{1,2}秒)?)?',
].join('')

/**
 * How long ago, what time it is, and how many readers: a page changes all that by itself. Texts of 1 MB meet these, so no
 * run is tried twice.
 */
const RELATIVE = [
  /\b(?:\d+|an?|one)\s+(?:sec|second|min|minute|hour|hr|day|week|month|year)s?\s+ago\b/gi,
  /\bvor\s+(?:\d+|eine[rm]?)\s+(?:sekunde|minute|stunde|tag|woche|monat|jahr)(?:e|en|n)?\b/gi,
  new RegExp(AGO, 'gu'),
  /[刚剛][刚剛才]/g,
  /(?:今天|昨天|前天)(?=\s?\d{1,2}[:：]\d\d)/g,
  new RegExp(NOW, 'g'),
  new RegExp(READERS, 'gu'),
  /(?<![\d,.])\d[\d,.]*(?:\s?[万亿]|[wk])?\+?\s?[次人](?=阅读|浏览|点击|访问|播放)/g,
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
  return RELATIVE.reduce((rest, phrase) => rest.replace(phrase, '<time>'), text)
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

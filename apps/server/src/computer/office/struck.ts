/** Crossed-out words say that they are: a model would take an old time, or a name that was taken off, for what holds. */
import { zhCN } from '#i18n/zh-CN/index.ts'
import { elements, firstElement, mapInnermost } from './xml.ts'

const texts = zhCN.computerHost.office
const [BEFORE = '', AFTER = ''] = texts.struck('\n').split('\n')

export const struck = (text: string): string => (text.trim() ? texts.struck(text) : text)

/** Joins into one phrase what was marked run by run: Word parts a phrase into several. */
export const withoutSeams = (text: string): string => text.replaceAll(AFTER + BEFORE, '')

/** Marks the text of crossed-out runs. Word's elements begin with "w:", those of slides with "a:", Excel's with nothing. */
export function withMarkedStrikes(xml: string, prefix: 'w:' | 'a:' | ''): string {
  if (!/strike/i.test(xml)) return xml
  const text = new RegExp(`(<${prefix}t(?: [^<>]*)?>)([^<]+)`, 'g')
  const mark = (_: string, tag: string, words: string) => tag + struck(words)
  return mapInnermost(xml, `${prefix}r`, (run) => (isStruck(run) ? run.replace(text, mark) : run))
}

/** The numbers of the cell styles whose font is crossed out. */
export function struckStyles(styles: string): ReadonlySet<number> {
  const fonts = Array.from(elements(firstElement(styles, 'fonts')?.content ?? '', 'font'), ({ content }) =>
    isStruck(content),
  )
  const all = Array.from(elements(firstElement(styles, 'cellXfs')?.content ?? '', 'xf'))
  return new Set(all.flatMap(({ attributes }, style) => (fonts[Number(attributes.get('fontId') ?? 0)] ? [style] : [])))
}

/** @param properties Of a run or a font. */
const isStruck = (properties: string): boolean =>
  /<(w:d?)?strike(\s*\/?>|\s+(w:)?val="(1|true|on)")|\sstrike="(sng|dbl)Strike"/.test(properties)

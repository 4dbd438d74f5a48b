/**
 * What a model reads has gaps: `[redacted]` stands for each key, and an old result is cut. Whatever is about to put a
 * model's text in the place of an original asks here first, so that no gap replaces what it stood for.
 */
import { isDeepStrictEqual } from 'node:util'
import { AppError } from '#core/errors.ts'
import { maskText, REDACTED } from '#core/log/index.ts'
import { escapePattern } from '#core/util/pattern.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

interface Filled {
  text: string
  /** What the model must know of the keys in it. */
  note?: string
}

interface Edit {
  find: string
  replace: string
}

/** The lines of a text, by what a model sees of them. */
type Lines = Map<string, Hidden>
/** What stands in a line's gaps. `undefined` when it can't be told. */
type Hidden = readonly string[] | undefined

/** How the name of a saved key begins. It stands in the user's messages where they typed that key. */
const KEY_NAME = `\${MCP_`
/** A hidden key, by its number, or the word itself. No text file holds the character. */
const GAP = /\0(\d+)\0|\[redacted\]/g

const KEY_HIDDEN = `${REDACTED} 是没给你看的密钥`
const KEYS_LOST = `${KEY_HIDDEN}，写回去就丢了。`
const KEYS_KEPT = `有 ${REDACTED} 的行已按原文写回，密钥还在里面。用户要遮住密钥，就另存一份，写成 ***。`
const NO_KEY = `${REDACTED} 是照字面写进去的，不是密钥。`
const ONLY_NAME = `${KEY_NAME}…} 只是密钥的名字，照字面写着，不能当密钥用。请让用户自己把密钥填进去。`

const NOT_WHOLE = `「${zhCN.history.olderResultCut}」说明这不是全文，没有执行。先重新读一遍，再写。`

/** Fails for a text whose end is missing. Every tool that does something with its arguments passes them here. */
export function checkWhole(text: string): void {
  if (text.includes(zhCN.history.olderResultCut)) throw new AppError(NOT_WHOLE, 422)
}

/** Fails for a text with a gap, which can't be filled here. `instead` says what the model can do about a key. */
export function refuseGaps(text: string, instead: string): void {
  if (text.includes(REDACTED)) throw new AppError(KEYS_LOST + instead, 422)
}

/**
 * The text as it may replace the original: what a gap hid stands in it again. Fails where that can't be told. The keys
 * are for the original's own place, never for a result, an event or an error.
 */
export async function withoutGaps(
  text: string,
  original: () => Promise<string | undefined>,
  instead = '',
): Promise<Filled> {
  const hiddenIn = text.includes(REDACTED) && gapsOf((await original()) ?? '')
  if (!hiddenIn) return { text, note: noteOn(text) }

  const filled = text.split('\n').map((line) => {
    if (!line.includes(REDACTED)) return line
    const hidden = hiddenIn(line)?.values()
    if (!hidden) throw new AppError(`${KEYS_LOST}有它的行一字不改地照抄${instead}。`, 422)
    return line.replaceAll(REDACTED, () => hidden.next().value ?? REDACTED)
  })
  return { text: filled.join('\n'), note: joined(KEYS_KEPT, noteOn(text.replaceAll(REDACTED, ''))) }
}

/** The same for a passage and what takes its place. One that is nowhere in the original stays as the model wrote it. */
export async function editWithoutGaps(
  { find, replace }: Edit,
  original: () => Promise<string | undefined>,
): Promise<Edit & Pick<Filled, 'note'>> {
  const passage = find.includes(REDACTED) ? passageLike(find, (await original()) ?? '') : undefined
  const { text, note } = await withoutGaps(replace, async () => passage, '，或者换一段不含它的文字')
  return { find: passage ?? find, replace: text, note }
}

/** What a model must know of a text that was written as it stands. */
export function noteOn(text: string): string | undefined {
  return joined(text.includes(REDACTED) && NO_KEY, text.includes(KEY_NAME) && ONLY_NAME)
}

/** What a model must know of a text that it reads to change it. */
export function noteOnHidden(text: string): string | undefined {
  return maskText(text) === text ? undefined : `${KEY_HIDDEN}，原文还在文件里。`
}

export function joined(...notes: (string | false | undefined)[]): string | undefined {
  return notes.filter(Boolean).join('\n') || undefined
}

/**
 * Tells what stood in a line's gaps, if one line of the original was like it, or all such had the same keys. The line may
 * be indented anew, and gain or lose its comma, as in sorted JSON. `undefined` when the original hides nothing.
 */
function gapsOf(original: string): ((line: string) => Hidden) | undefined {
  const { marked, keys } = withMarks(original)
  if (keys.length === 0) return undefined

  const [exact, similar]: [Lines, Lines] = [new Map(), new Map()]
  for (const line of marked.split('\n')) {
    const hidden = [...line.matchAll(GAP)].map(([gap, index]) => keys[Number(index)] ?? gap)
    const shown = line.replace(GAP, REDACTED)
    enter(exact, shown.trimEnd(), hidden)
    enter(similar, bare(shown), hidden)
  }
  return (line) => exact.get(line.trimEnd()) ?? similar.get(bare(line))
}

/** `undefined` unless there is one, or all such are the same. */
function passageLike(shown: string, original: string): string | undefined {
  const { marked, keys } = withMarks(original)
  const pattern = shown.split(REDACTED).map(escapePattern).join(`(?:${GAP.source})`)
  const filled = (passage: string) => passage.replace(GAP, (gap, index) => keys[Number(index)] ?? gap)
  const [passage, another] = new Set(marked.match(new RegExp(pattern, 'g'))?.map(filled))
  return another === undefined ? passage : undefined
}

/** A key may reach over several lines, of which a model sees one. So a mark stands for the whole of it. */
function withMarks(original: string): { marked: string; keys: string[] } {
  const keys: string[] = []
  const marked = maskText(original, (key) => `\0${keys.push(key) - 1}\0`)
  return { marked, keys }
}

function enter(lines: Lines, shown: string, hidden: readonly string[]): void {
  const isSame = !lines.has(shown) || isDeepStrictEqual(lines.get(shown), hidden)
  lines.set(shown, isSame ? hidden : undefined)
}

function bare(line: string): string {
  return line.trim().replace(/,$/, '')
}

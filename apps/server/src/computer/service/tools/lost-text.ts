/** What a file loses when a model writes it anew. A model writes what it has read, which may not be all. */
import { RESULT_BUDGET } from '#chat/engine/tool-registry.ts'
import { AppError } from '#core/errors.ts'
import { maskText } from '#core/log/index.ts'
import { head } from '#core/util/text.ts'

const MAX_QUOTED = 4000

/**
 * Fails for a text that ends where the result did in which the old one was read. One that is summed up or written anew
 * has few of the old lines, and may be shorter. `instead` says how a part of such a file is changed.
 */
export function refuseLostEnd(replaced: string, text: string, instead: string): void {
  if (JSON.stringify(replaced).length <= RESULT_BUDGET || text.length >= replaced.length) return
  const [before, after] = [linesOf(replaced), linesOf(text)]
  const alike = Map.groupBy(before, (line) => line)
  const isCopied = after.filter((line) => alike.has(line)).length * 2 > after.length
  // Whoever stops in the middle of a list closes its brackets all the same.
  const end = before.findLast((line) => alike.get(line)?.length === 1 && /[\p{L}\p{N}]/u.test(line))
  if (isCopied && end && !after.includes(end)) {
    throw new AppError(`没有写：这个文件比一次能读到的长，你写的缺了它的结尾，写进去就丢了。${instead}`, 422)
  }
}

/**
 * Asked to add a line to a list that it hasn't read, a model writes that line alone. Or it writes "the rest as before".
 * `isCut`: the note hasn't all that it would take to put the old text back.
 */
export function noteOnLost(replaced: string, text: string): { note: string; isCut: boolean } | undefined {
  const [before, after] = [maskText(replaced), new Set(linesOf(maskText(text)))]
  const lost = before
    .split('\n')
    .filter((line) => !after.has(line.trim()))
    .join('\n')
  const isNew = !linesOf(before).some((line) => after.has(line))
  // Without repeated lines and blanks, a text is shorter and has lost nothing.
  if (!lost.trim() || !(isNew || text.length * 2 < replaced.length)) return undefined

  const isCut = lost.length > MAX_QUOTED
  const quoted = isCut ? `${head(lost, MAX_QUOTED)}\n（后面还有，没有引完）` : lost
  const note = isNew
    ? `文件里原来的内容都换掉了。用户只是要加上一些，就把原来的也写回去；本来就要重写，就不用管。原来是：\n${quoted}`
    : `文件里原来的内容少了一半以上。「其余不变」这样的话不会留住原文：用户没有要删，就重新写一遍全文；本来就要缩短或重写，就不用管。少了这些：\n${quoted}`
  return { note, isCut }
}

function linesOf(text: string): string[] {
  return text.split('\n').flatMap((line) => line.trim() || [])
}

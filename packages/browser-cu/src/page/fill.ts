import { setTimeout as sleep } from 'node:timers/promises'
import { fieldText } from './input.ts'
import type { Target } from './observe.ts'

/** A dialog that keeps the focus takes it back by a timer. */
const FOCUS_MS = 20

/**
 * Puts the text into a numbered field, in place of what that holds. Answers whether the page has left it as it is;
 * nothing when the field is gone, as after the last digit of a code.
 */
export async function fillIn(target: Target, text: string, signal: AbortSignal) {
  const { element, reader } = target
  await enter(target, signal)
  await element.fill(fieldText(text), { signal }).catch(explain)
  const wanted = { element, text }
  const holds = await reader.evaluate((it, set) => it.holds(set.element, set.text), wanted).catch(() => undefined)
  await reader.evaluate((it, field) => it.lookedUp(field), element).catch(() => {})
  return holds
}

/** Adds the text to what the field holds, whose formatting, pictures and links stay. Answers as `fillIn` does. */
export async function addTo(target: Target, text: string, place: 'start' | 'end', signal: AbortSignal) {
  const { element, reader } = target
  const added = { element, text: fieldText(text), place }
  await enter(target, signal)
  const before = await reader.evaluate((it, { element, text }) => it.timesIn(element, text), added)
  await reader.evaluate((it, { element, place }) => it.placeCaret(element, place), added)
  const keyboard = (await element.ownerFrame())?.page().keyboard
  const lines = (await reader.evaluate((it, field) => it.isEditable(field), element)) ? text.split(/\r?\n/) : [text]
  for (const [at, line] of lines.entries()) {
    signal.throwIfAborted()
    if (at > 0) await reader.evaluate((it) => it.beginParagraph())
    if (line) await keyboard?.insertText(line)
  }
  const after = reader.evaluate((it, { element, text }) => it.timesIn(element, text), added)
  return after.then((times) => times > before).catch(() => undefined)
}

/** Gives the field the focus. Fails when it takes no text, or when that would go into another one. */
async function enter(target: Target, signal: AbortSignal): Promise<void> {
  const { element, reader } = target
  const takesText = await reader.evaluate((it, field) => it.startFilling(field), element)
  if (!takesText)
    throw new Error('这一格是只读的，不能输入，没有填。请用 browser_click 点它，再在弹出的日历或列表里选。')
  await element.waitForElementState('visible', { signal })
  await element.waitForElementState('enabled', { signal }).catch(explain)
  if ((await focusedInstead(target, signal)) === undefined) return
  // A calendar that opens for the end of a range takes the focus to the start, but only as it opens.
  const other = await focusedInstead(target, signal)
  if (other === undefined) return
  throw new Error(
    `网页把光标留在另一格${other && `「${other}」`}，没有填。请先用 browser_read 重新读取：可能要先确定或关掉那一格，也可能它才是该填的。`,
  )
}

/** Gives the field the focus, and names the other one that has it then. */
async function focusedInstead({ element, reader }: Target, signal: AbortSignal): Promise<string | undefined> {
  try {
    await reader.evaluate((it, field) => it.focus(field), element)
    await sleep(FOCUS_MS, undefined, { signal })
    return await reader.evaluate((it, field) => it.focusedInstead(field), element)
  } catch {
    // As with a search box that only leads to the search page.
    throw new Error('光标一放进这一格，网页就换了一页，没有填。请先用 browser_read 重新读取。')
  }
}

function explain(error: unknown): never {
  if (String(error).includes('not enabled')) throw new Error('这一格现在不可用，没有填。')
  if (String(error).includes('not attached'))
    throw new Error('这一格已经不在了，没有填。请先用 browser_read 重新读取。')
  throw error
}

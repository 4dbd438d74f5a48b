import { fieldText } from './input.ts'
import type { Target } from './observe.ts'

/**
 * Puts the text into a numbered field, in place of what that holds. Answers whether the page has left it as it is;
 * nothing when the field is gone, as after the last digit of a code.
 */
export async function fillIn({ element, reader }: Target, text: string, signal: AbortSignal) {
  const takesText = await reader.evaluate((it, field) => it.startFilling(field), element)
  if (!takesText)
    throw new Error('这一格是只读的，不能输入，没有填。请用 browser_click 点它，再在弹出的日历或列表里选。')
  await element.fill(fieldText(text), { signal }).catch((error: unknown) => {
    throw String(error).includes('not enabled') ? new Error('这一格现在不可用，没有填。') : error
  })
  return reader.evaluate((it, set) => it.holds(set.element, set.text), { element, text }).catch(() => undefined)
}

/** A click on a numbered element. The safety policy has seen only the name that it was listed with. */
import { OutcomeUnknownError, reasonOf } from '../results.ts'
import type { Target } from './observe.ts'

/** Fails with an `OutcomeUnknownError` when the click may have happened; after any other failure it hasn't. */
export async function clickOn(target: Target, signal: AbortSignal): Promise<void> {
  const { element, reader } = target
  try {
    await element.scrollIntoViewIfNeeded({ signal })
    const { surface, position } = await surfaceOf(target)
    // All the waiting comes before the last look: "请稍候" may turn into "立即支付", and the pointer may bring up a button.
    await element.waitForElementState('enabled', { signal })
    await surface.hover({ position, signal })
    const { other, newTab } = await reader.evaluate((it, aimed) => it.aim(aimed), element)
    if (other) throw new Error(`点下去会点到「${other}」，没有点。请先用 browser_read 重新读取，再点具体的元素。`)
    // With the modifier, Chrome opens the link's tab in the background.
    await surface.click({ position, modifiers: newTab ? ['ControlOrMeta'] : [], noWaitAfter: true, signal })
  } catch (error) {
    throw clickFailure(error)
  }
}

/** A check box that lies behind its decoration is clicked there, at its own place: the rest of a label may be links. */
async function surfaceOf({ element, reader }: Target) {
  const decoration = (await reader.evaluateHandle((it, box) => it.decorationOf(box), element)).asElement()
  const [box, around] = decoration ? await Promise.all([element.boundingBox(), decoration.boundingBox()]) : []
  if (!decoration || !box || !around) return { surface: element }
  const position = { x: box.x + box.width / 2 - around.x, y: box.y + box.height / 2 - around.y }
  return { surface: decoration, position }
}

/** The library's log of its tries tells what it was waiting for, and whether it came as far as the click. */
function clickFailure(error: unknown): Error {
  const tries = String(error)
  if (tries.includes('performing click action')) {
    return new OutcomeUnknownError(`点击没有得到确认，可能已经点到了。先重新读一次页面。（${reasonOf(error)}）`)
  }
  if (tries.includes('intercepts pointer events')) return new Error('这个元素被别的东西挡住了，没有点。')
  return new Error(tries.includes('not enabled') ? '这个元素现在不可用，没有点。' : reasonOf(error))
}

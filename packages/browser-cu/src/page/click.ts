/** A click on a numbered element. The safety policy has seen only the name that it was listed with. */
import { OutcomeUnknownError, reasonOf } from '../results.ts'
import type { Target } from './observe.ts'

/** How long a cover, such as a page's sign of loading, is given to go away. */
const COVERED_LIMIT_MS = 3000

/**
 * Fails with an `OutcomeUnknownError` when the click may have happened; after any other failure it hasn't. An approved
 * click is also refused when a price beside the element has changed.
 */
export async function clickOn(target: Target, isApproved: boolean, signal: AbortSignal): Promise<void> {
  const { element, reader } = target
  try {
    await element.scrollIntoViewIfNeeded({ signal })
    const { surface, position, within } = await surfaceOf(target)
    // All the waiting comes before the last look: "请稍候" may turn into "立即支付", and the pointer may bring up a button.
    await element.waitForElementState('enabled', { signal })
    await surface.hover({ position, timeout: COVERED_LIMIT_MS, signal }).catch(async (error: unknown) => {
      if (isOutOfReach(error)) throw error
      if (!isCovered(error)) return surface.hover({ position, signal })
      const cover = await reader.evaluate((it, on) => it.coverOf(on.element, on.within), { element, within })
      throw new Error(`这个元素被${cover ? `「${cover}」` : '别的东西'}挡住了，没有点。`)
    })
    const aim = { element, within, isApproved }
    const { other, newTab } = await reader.evaluate((it, at) => it.aim(at.element, at.within, at.isApproved), aim)
    if (other) throw new Error(`点下去会点到「${other}」，没有点。请先用 browser_read 重新读取，再点具体的元素。`)
    // With the modifier, Chrome opens the link's tab in the background.
    await surface.click({ position, modifiers: newTab ? ['ControlOrMeta'] : [], noWaitAfter: true, signal })
  } catch (error) {
    throw clickFailure(error)
  }
}

/**
 * What to click, and where on it. A check box that lies behind its decoration is clicked there, at its own place: the
 * rest of a label may be links. `within`: the place within the element itself, when that isn't its middle.
 */
async function surfaceOf({ element, reader }: Target) {
  const decoration = (await reader.evaluateHandle((it, box) => it.decorationOf(box), element)).asElement()
  const [box, around] = decoration ? await Promise.all([element.boundingBox(), decoration.boundingBox()]) : []
  if (decoration && box && around) {
    const position = { x: box.x + box.width / 2 - around.x, y: box.y + box.height / 2 - around.y }
    const isOver = position.x >= 0 && position.y >= 0 && position.x <= around.width && position.y <= around.height
    return { surface: decoration, position: isOver ? position : undefined }
  }
  const within = await reader.evaluate((it, aimed) => it.placeOn(aimed), element)
  return { surface: element, position: within, within }
}

const isCovered = (error: unknown) => String(error).includes('intercepts pointer events')

/** As in a wheel that is turned with a finger. */
const isOutOfReach = (error: unknown) => String(error).includes('outside of the viewport')

/** The library's log of its tries tells what it was waiting for, and whether it came as far as the click. */
function clickFailure(error: unknown): Error {
  const tries = String(error)
  if (tries.includes('performing click action')) {
    return new OutcomeUnknownError(`点击没有得到确认，可能已经点到了。先重新读一次页面。（${reasonOf(error)}）`)
  }
  if (isCovered(error)) return new Error('这个元素被别的东西挡住了，没有点。')
  if (isOutOfReach(error)) {
    return new Error('这个元素滚动不到眼前，没有点。它在滚轮里的话，先点看得见的、离它最近的一项。')
  }
  return new Error(tries.includes('not enabled') ? '这个元素现在不可用，没有点。' : reasonOf(error))
}

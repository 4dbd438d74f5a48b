/**
 * Finds the lists that draw only what is in view: what is drawn in them ends far above their full height. For one
 * reading of a document, whose elements come in order.
 * @param {object} tools
 * @param {(element: Element) => boolean} tools.wasCut In an earlier reading.
 */
export default function createLists({ wasCut }) {
  /** In pixels. Less may be a margin. */
  const LEAST_GAP = 100
  const DRAWN = 'img, svg, canvas, video, iframe, frame, object, embed, input, textarea, select, [contenteditable]'

  /** @typedef {{element: Element, lowest: number, hasText: boolean}} List `lowest`: where what is drawn ends. */
  /** Those around what is being read, the innermost last. @type {List[]} */
  const around = []

  /** Some libraries scroll by script. They give the height of the whole list to a box in it. @type {(element: Element) => boolean} */
  const isScrolledByScript = ({ firstElementChild: box, scrollHeight }) =>
    box instanceof HTMLElement &&
    box.childElementCount > 0 &&
    scrollHeight - Number.parseFloat(box.style.height) < LEAST_GAP

  /** @type {(element: Element, style: CSSStyleDeclaration) => boolean} */
  const scrolls = (element, style) => {
    const { overflowY } = style
    if (overflowY === 'visible' || overflowY === 'clip' || element === document.body) return false
    if (element.scrollHeight - element.clientHeight < LEAST_GAP || element.matches('[contenteditable]')) return false
    // Chats begin at their end.
    return style.flexDirection !== 'column-reverse' && (overflowY !== 'hidden' || isScrolledByScript(element))
  }

  /** @type {(bottom: number, isText?: boolean) => void} */
  const draw = (bottom, isText = false) => {
    const list = around.at(-1)
    if (!list) return
    list.lowest = Math.max(list.lowest, bottom)
    list.hasText ||= isText
  }

  return {
    /** @param {number} bottom */
    drawText: (bottom) => draw(bottom, true),
    /** Whether it is a list, which then has to be left. @type {(element: Element, style: CSSStyleDeclaration) => boolean} */
    enter(element, style) {
      if (around.length > 0 && element.matches(DRAWN)) draw(element.getBoundingClientRect().bottom)
      if (!scrolls(element, style)) return false
      around.push({ element, lowest: -Infinity, hasText: false })
      return true
    },
    /** How far to scroll the list for what comes next, if it doesn't seem to be drawn to its end. */
    leave() {
      const list = around.pop()
      if (!list) return undefined
      const { element, lowest, hasText } = list
      const { top, bottom } = element.getBoundingClientRect()
      draw(Math.min(lowest, bottom), hasText)
      const { scrollTop, scrollHeight, clientHeight } = element
      const start = top + element.clientTop
      const missing = start - scrollTop + scrollHeight - lowest
      // Where nothing is drawn in view, nothing comes: chats leave room below the last answer.
      const isFilled = lowest > start + clientHeight / 2
      const isAtEnd = scrollTop + clientHeight > scrollHeight - 2
      // Its last rows may take less than that.
      const isReadOn = scrollTop > 0 && wasCut(element)
      const hasMore = isReadOn || missing > Math.max(LEAST_GAP, clientHeight / 2)
      const isCut = hasText && isFilled && !isAtEnd && hasMore
      return isCut ? Math.floor(lowest - start) : undefined
    },
  }
}

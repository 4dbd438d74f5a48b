/**
 * Tells what a click on an element meets: maybe a control inside it that is for something else, or what lies over it.
 * @param {object} tools
 * @param {(node: Node) => Element | null} tools.parentOf
 * @param {(element: Element) => Iterable<Node>} tools.childrenOf
 * @param {(element: Element) => string} tools.roleOf
 * @param {(element: Element) => string} tools.wordsOf
 * @param {(node: Node) => string} tools.textIn
 * @param {(text: string, limit: number) => string} tools.tidy
 */
export default function createHits({ parentOf, childrenOf, roleOf, wordsOf, textIn, tidy }) {
  /** @typedef {{x: number, y: number}} Point */

  const FIELD_ROLE = /^(combobox|listbox|(search|text)box|spinbutton)$/
  const COVER_LIMIT = 40

  /** @type {(x: number, y: number) => Element | null} */
  const innermostAt = (x, y) => {
    let element = document.elementFromPoint(x, y)
    for (;;) {
      const inner = element?.shadowRoot?.elementFromPoint(x, y)
      if (!inner || inner === element) return element
      element = inner
    }
  }

  /** Halfway down the part of the element that is in view, and that far across it. @param {Element} element */
  function pointOn(element, across = 0.5) {
    const { left, top, right, bottom } = element.getClientRects()[0] ?? element.getBoundingClientRect()
    /** @type {(from: number, to: number, size: number, part: number) => number} */
    const between = (from, to, size, part) => Math.max(from, 0) * (1 - part) + Math.min(to, size) * part
    return { x: between(left, right, innerWidth, across), y: between(top, bottom, innerHeight, 0.5) }
  }

  /** What lies at the middle of the part that is in view, where a click on the element lands. @param {Element} element */
  function hitOn(element) {
    const { x, y } = pointOn(element)
    return innermostAt(x, y)
  }

  /** Where positions within an element are counted from. @param {Element} element */
  function originOf(element) {
    const { left, top } = element.getBoundingClientRect()
    const { borderLeftWidth, borderTopWidth } = getComputedStyle(element)
    return { x: left + Number.parseFloat(borderLeftWidth), y: top + Number.parseFloat(borderTopWidth) }
  }

  /** What a click on the element meets: at that position within it, or else at its middle. @type {(element: Element, position?: Point) => Element | null} */
  function targetIn(element, position) {
    if (!position) return hitOn(element)
    const { x, y } = originOf(element)
    return innermostAt(x + position.x, y + position.y)
  }

  /** Also across shadow roots. @type {(element: Element | null, outer: Element) => boolean} */
  const isWithin = (element, outer) => !!element && (element === outer || isWithin(parentOf(element), outer))

  /** What a click on this element works. @param {Element} element */
  function controlAround(element) {
    for (let it = /** @type {Element | null} */ (element); it; it = parentOf(it)) {
      if (it instanceof HTMLLabelElement && it.control) return it.control
      if (roleOf(it) && (wordsOf(it) || roleOf(it) !== 'generic')) return it
    }
    return element
  }

  /** What a click there works: a control inside the element, or else the element. @type {(element: Element, hit: Element | null) => Element} */
  function controlIn(element, hit) {
    const control = hit && controlAround(hit)
    return control && isWithin(control, element) ? control : element
  }

  /**
   * Whether a control inside the element is for something else. Not so the link that fills a menu's item, nor a field
   * without a name, as in a list of choices.
   * @type {(control: Element, element: Element) => boolean}
   */
  function isForElse(control, element) {
    if (control === element) return false
    const words = wordsOf(control)
    return words ? !words.includes(wordsOf(element)) : !FIELD_ROLE.test(roleOf(control))
  }

  /** @type {(node: Node) => Generator<Text>} */
  function* textsWithin(node) {
    if (node instanceof Text && node.data.trim()) yield node
    if (node instanceof Element) for (const child of childrenOf(node)) yield* textsWithin(child)
  }

  /**
   * Whether a click there works something inside the element that is for something else. An icon that shows a sign of
   * being a button is that even without a name.
   * @type {(element: Element, hit: Element | null) => boolean}
   */
  function meetsElse(element, hit) {
    if (isForElse(controlIn(element, hit), element)) return true
    const inner = isWithin(hit, element) && hit !== element ? hit : null
    for (let it = inner; it && it !== element; it = parentOf(it)) if (roleOf(it)) return isForElse(it, element)
    return false
  }

  /** That point as a place within the element, if a click there works nothing else. @type {(element: Element, point: Point) => Point | undefined} */
  function placeAt(element, { x, y }) {
    const hit = innermostAt(x, y)
    if (!isWithin(hit, element) || meetsElse(element, hit)) return undefined
    const origin = originOf(element)
    return { x: x - origin.x, y: y - origin.y }
  }

  /**
   * A place in view that belongs to the element, and to nothing inside it that is for something else: on its text, or
   * else on a picture, as which one without any text counts.
   * @param {Element} element
   */
  function ownPlace(element) {
    const range = document.createRange()
    const texts = [...textsWithin(element)]
    for (const content of [...texts, ...(texts.length > 0 ? element.querySelectorAll('img') : [element])]) {
      range.selectNode(content)
      for (const { left, top, width, height } of (content instanceof Element ? content : range).getClientRects()) {
        for (const part of [0.5, 0.1, 0.9]) {
          const place = placeAt(element, { x: left + width * part, y: top + height * part })
          if (place) return place
        }
      }
    }
    return undefined
  }

  /** A place beside what lies over the middle of the element, such as a chat bubble. @param {Element} element */
  const freePlace = (element) => placeAt(element, pointOn(element, 0.1)) ?? placeAt(element, pointOn(element, 0.9))

  return {
    isWithin,
    /**
     * What a click there works, and whether that is for something else. `inside`: the part of the element that it meets.
     * @type {(element: Element, position?: Point) => {control: Element, isForElse: boolean, inside: Element | null}}
     */
    metAt(element, position) {
      const hit = targetIn(element, position)
      const control = controlIn(element, hit)
      return { control, isForElse: isForElse(control, element), inside: isWithin(hit, element) ? hit : null }
    },
    /**
     * What the page draws over the box or the list of choices that a click there works. Of boxes that it hides in one
     * place, as for stars, that is the label.
     * @param {Element} element
     */
    decorationOf(element) {
      const isList = element.matches('input[role=combobox]')
      const isBox = element instanceof HTMLInputElement && /^(checkbox|radio)$/.test(element.type)
      const hit = isList || isBox ? hitOn(element) : null
      if (!hit || hit === element) return null
      const control = controlAround(hit)
      if (control === element || (isList && control !== hit && isWithin(element, control))) return hit
      const labels = isBox ? [...(element.labels ?? [])] : []
      return labels.find((label) => controlAround(hitOn(label) ?? label) === element) ?? null
    },
    /** @param {Element} element */
    placeOn(element) {
      const hit = hitOn(element)
      if (!isWithin(hit, element)) return freePlace(element)
      return meetsElse(element, hit) ? ownPlace(element) : undefined
    },
    /** Names what lies over the element where a click would meet it. @type {(element: Element, position?: Point) => string} */
    coverOf(element, position) {
      let cover = targetIn(element, position)
      for (let it = cover; it && !isWithin(element, it); it = parentOf(it)) cover = it
      if (!cover || isWithin(element, cover)) return ''
      // The mask below a dialog has no words. The dialog then lies beside it.
      const layers = [cover.nextElementSibling, cover.previousElementSibling].filter(
        (it) => it && getComputedStyle(it).position !== 'static',
      )
      const texts = [cover, ...layers].map((it) => (it ? tidy(textIn(it), COVER_LIMIT) : ''))
      return texts.find(Boolean) ?? ''
    },
    /** @type {(x: number, y: number) => Element | null} */
    controlAt: (x, y) => {
      const element = innermostAt(x, y)
      return element && controlAround(element)
    },
  }
}

/**
 * Lists what can be clicked or edited, and leaves the elements in the page, where later steps find them by number.
 * Elements of a frame are instances of that frame's classes, so `instanceof` is of no use here.
 * @param {number} limit
 * @param {string} passwordFields A selector.
 */
export default function collect(limit, passwordFields) {
  const ROLES = 'button link checkbox radio tab menuitem combobox option switch searchbox textbox'.split(' ')
  const NATIVE = [
    'a[href], button, input, select, textarea, summary, [contenteditable="true"]',
    ...ROLES.map((role) => `[role="${role}"]`),
  ].join()

  /** @type {(text: string, limit: number) => string} */
  const cut = (text, limit) => text.slice(0, limit).toWellFormed()
  /** @type {(element: HTMLInputElement) => string} */
  const shownValue = (element) => (element.matches(passwordFields) ? '' : element.value)

  /** @param {HTMLInputElement} element */
  function labelOf(element) {
    const { ariaLabel, innerText, placeholder, alt } = element
    const sources = [ariaLabel, innerText, placeholder, element.getAttribute('title'), alt, shownValue(element)]
    const label = sources.find((source) => source && typeof source === 'string') ?? ''
    return cut(label.replace(/\s+/g, ' ').trim(), 80)
  }

  /** @param {Element} element */
  function reasonOf(element) {
    if (element.matches(NATIVE)) return 'native'
    if (element.hasAttribute('onclick')) return 'onclick'
    if (Number.parseInt(element.getAttribute('tabindex') ?? '', 10) >= 0) return 'tabindex'
    if (element.getAttribute('role')) return 'role'
    return element.ownerDocument.defaultView?.getComputedStyle(element).cursor === 'pointer' ? 'pointer' : ''
  }

  /** @type {(body: HTMLElement | null | undefined, frame: {x: number, y: number}) => ReturnType<typeof candidate>} */
  const candidatesIn = (body, frame) => {
    const elements = body?.querySelectorAll(':not(script, style, html, body, svg, svg *)') ?? []
    return Array.from(elements).flatMap((element) => candidate(/** @type {HTMLInputElement} */ (element), frame))
  }

  /**
   * @param {HTMLInputElement} element
   * @param {{x: number, y: number}} frame
   */
  function candidate(element, frame) {
    const why = reasonOf(element)
    if (!why || !element.checkVisibility({ checkOpacity: true, checkVisibilityCSS: true })) return []
    const { x, y, width, height } = element.getBoundingClientRect()
    if (width <= 0 || height <= 0) return []
    return [{ element, why, text: labelOf(element), box: new DOMRect(x + frame.x, y + frame.y, width, height) }]
  }

  const candidates = [
    ...candidatesIn(document.body, { x: 0, y: 0 }),
    ...Array.from(document.querySelectorAll('iframe')).flatMap((frame) =>
      candidatesIn(frame.contentDocument?.body, frame.getBoundingClientRect()),
    ),
  ]

  // The pointer is inherited, so of a card's nested elements only the innermost stays.
  const pointers = candidates.filter(({ why }) => why === 'pointer')
  /** @type {Map<Element, string>} */
  const pointerLabels = new Map(pointers.map(({ element, text }) => [element, text]))
  const dropped = new Set()
  for (const { element, text } of pointers) {
    if (!text && !element.matches('img, :has(img, svg)')) dropped.add(element)
    for (let outer = element.parentElement; outer; outer = outer.parentElement) {
      const label = pointerLabels.get(outer)
      if (label !== undefined && (label === text || label.length > 40)) dropped.add(outer)
    }
  }
  const listed = candidates.filter(({ element }) => !dropped.has(element))
  Object.assign(window, { __ov: listed.map(({ element }) => element), __ovUrl: location.href })

  return {
    url: location.href,
    title: document.title,
    total: listed.length,
    items: listed.slice(0, limit).map(({ element, why, text, box }, index) => ({
      n: index + 1,
      role:
        element.getAttribute('role') || (element.localName === 'input' ? `input:${element.type}` : element.localName),
      text,
      value: element.matches('input, select, textarea') ? cut(shownValue(element), 40) : '',
      x: Math.round(box.x),
      y: Math.round(box.y),
      w: Math.round(box.width),
      h: Math.round(box.height),
      inView: box.bottom > 0 && box.right > 0 && box.top < innerHeight && box.left < innerWidth,
      why,
    })),
    scrollY: Math.round(scrollY),
    scrollHeight: Math.round(document.documentElement.scrollHeight),
    viewport: [innerWidth, innerHeight],
  }
}

/**
 * Names the elements of one document: a model knows them by that, and the safety policy judges a click by it. No name is
 * taken from what was typed into a field, so none can give a password away.
 * @param {object} tools
 * @param {(node: Node) => Element | null} tools.parentOf
 * @param {(element: Element) => string} tools.roleOf
 * @param {(node: Node) => string} tools.textIn
 * @param {(text: string | null | undefined) => string} tools.tidy
 * @param {(element: Element) => boolean} tools.isEditor
 * @param {(element: Element) => boolean} tools.hasPointer
 */
export default function createNames({ parentOf, roleOf, textIn, tidy, isEditor, hasPointer }) {
  const CAPTION_LIMIT = 40

  /** Longer text is that of a card or a section, not the words on one control. @param {string} text */
  const isCaption = (text) => text.length <= CAPTION_LIMIT

  /** Without the brackets 〔 and 〕, which enclose the words of a row. @type {(text: string | null | undefined) => string} */
  const named = (text) => tidy(text).replace(/〔/g, '[').replace(/〕/g, ']')

  /** @param {Node[]} nodes */
  const textsIn = (nodes) => nodes.map((node) => textIn(node)).join(' ')

  /** The letters of an icon font say nothing. @param {string} text */
  const isWorded = (text) => /[\p{L}\p{N}]/u.test(text)

  /** What the icons in it show under the pointer. @param {Element} element */
  const titlesIn = (element) => {
    if (isEditor(element) || element.matches('select')) return ''
    const icons = [...element.querySelectorAll('[title], svg title')]
    const shown = icons.filter((icon) => (icon.closest('svg') ?? icon).checkVisibility())
    return named(shown.map((icon) => icon.getAttribute('title') ?? icon.textContent).join(' '))
  }

  /**
   * What the element is called and, where that is something else, also what the user reads on it. An icon in a button
   * has the button's name, since a click on it works the button.
   * @param {Element} element
   * @returns {string}
   */
  function wordsOf(element) {
    const root = /** @type {Document | ShadowRoot} */ (element.getRootNode())
    const ids = element.getAttribute('aria-labelledby')?.split(/\s+/) ?? []
    const labelledBy = ids.flatMap((id) => root.getElementById(id) ?? [])
    const labels = 'labels' in element && element.labels instanceof NodeList ? [...element.labels] : []
    const shown = isEditor(element) ? '' : named(textIn(element))
    const called =
      named(textsIn(labelledBy)) ||
      named(element.getAttribute('aria-label')) ||
      named(textsIn(labels)) ||
      // Seats and days show a bare number, and the rest under the pointer.
      (/^\d{1,4}$/.test(shown) ? named(element.getAttribute('title')) : '')
    const name = shown.includes(called) ? shown : called.includes(shown) ? called : `${called} ${shown}`
    if (isWorded(name)) return name
    const hint = named(element.getAttribute('placeholder')) || named(element.getAttribute('title')) || titlesIn(element)
    const button = element.parentElement?.closest('button, a[href], [role=button]')
    return hint || name || named(element.getAttribute('name')) || (button ? wordsOf(button) : '')
  }

  /**
   * The words of what a click on this element is passed on to: the button whose label it lies in, or the widest small
   * control that it is a part of.
   * @param {Element} element
   */
  function wholeAround(element) {
    let whole = ''
    for (let it = /** @type {Element | null} */ (element); it; it = parentOf(it)) {
      if (it instanceof HTMLLabelElement && it.control && roleOf(it.control) === 'button') return wordsOf(it.control)
      const role = roleOf(it)
      // What only takes the focus may be a list of choices.
      if (!role || (role === 'generic' && !it.matches('[onclick]') && !hasPointer(it))) continue
      const words = wordsOf(it)
      if (!isCaption(words) || !/^(generic|button|link)$/.test(role)) break
      whole = words || whole
      if (role !== 'generic') break
    }
    return whole
  }

  /**
   * The safety policy judges a click by this, so a box that is no control of its own also names what it works.
   * @param {Element} element
   */
  function nameOf(element) {
    const own = wordsOf(element)
    const whole = roleOf(element) === 'generic' ? wholeAround(element) : ''
    return own.includes(whole) ? own : own ? `${own}（${whole}）` : whole
  }

  /**
   * Script can make a button of any box without a sign of it. So outside the known controls, the few words of the
   * widest box around the element count as its name, but never all the text of a section.
   * @param {Element} element
   */
  function captionAround(element) {
    let caption = ''
    for (let it = /** @type {Element | null} */ (element); it && !it.matches('html, body'); it = parentOf(it)) {
      const words = wordsOf(it)
      if (!isCaption(words)) break
      if (words.includes(caption) || !isWorded(caption)) caption = words
    }
    return caption
  }

  return { named, wordsOf, wholeAround, nameOf, captionAround, isCaption }
}

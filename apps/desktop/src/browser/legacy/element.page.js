/**
 * Acts on element `n` of the latest listing. What each deed answers is in page.ts.
 * @param {number} n
 * @param {string} passwordFields A selector.
 * @param {'prepareClick' | 'directClick' | 'focusElement' | 'setNativeValue' | 'selectValues' | 'elementCenter'} deed
 * @param {string & string[]} argument The new value, or the wanted options.
 */
export default function actOn(n, passwordFields, deed, argument) {
  /** @type {HTMLInputElement} */
  const element = Reflect.get(window, '__ov')?.[n - 1]
  const ownWindow = element?.ownerDocument.defaultView
  if (!ownWindow || !element.isConnected) {
    if (deed === 'directClick') throw new Error(`No element ${n}`)
    return { error: element ? 'detached' : 'missing' }
  }
  const { ownerDocument, localName: tag } = element
  const { innerWidth: ownWidth, innerHeight: ownHeight } = ownWindow

  /** @type {(text: string) => string} */
  const cut = (text) => text.slice(0, 40).toWellFormed()
  /** @type {(...sources: (string | null)[]) => string} */
  const firstText = (...sources) => sources.find((source) => source && typeof source === 'string') ?? ''
  const shownValue = () => (element.matches(passwordFields) ? '' : element.value)
  const frameBox = () => (ownWindow !== window && ownWindow.frameElement?.getBoundingClientRect()) || new DOMRect()

  function bringIntoView() {
    const { left, top, right, bottom } = element.getBoundingClientRect()
    /** @type {(offset: {x: number, y: number}, width: number, height: number) => boolean} */
    const fits = ({ x, y }, width, height) =>
      left + x >= 0 && top + y >= 0 && right + x <= width && bottom + y <= height
    if (fits({ x: 0, y: 0 }, ownWidth, ownHeight) && fits(frameBox(), innerWidth, innerHeight)) return
    // A page that scrolls smoothly would still be moving when the click lands.
    element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' })
  }

  function focus() {
    bringIntoView()
    element.focus({ preventScroll: true })
  }

  function announceChange() {
    for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }))
  }

  /** @param {Element | null} cover */
  function describe(cover) {
    if (!cover) return 'nothing'
    const classes = typeof cover.className === 'string' ? Array.from(cover.classList).slice(0, 2) : []
    return [cover.localName + (cover.id && `#${cover.id}`), ...classes].join('.')
  }

  const deeds = {
    elementCenter() {
      const { x, y, width, height } = element.getBoundingClientRect()
      return { x: x + width / 2, y: y + height / 2 }
    },

    prepareClick() {
      bringIntoView()
      const { x, y } = deeds.elementCenter()
      const topmost = ownerDocument.elementFromPoint(x, y)
      const hit = !!topmost && (element.contains(topmost) || topmost.contains(element))
      const { ariaLabel, innerText, placeholder, alt } = element
      const text = firstText(ariaLabel, innerText, shownValue(), placeholder, element.getAttribute('title'), alt)
      return {
        x: x + frameBox().x,
        y: y + frameBox().y,
        hit,
        blocker: hit ? '' : describe(topmost),
        text: cut(text.replace(/\s+/g, ' ').trim()),
        tag,
        blank: [element, element.closest('a[href]')].some((it) => it?.matches('[target="_blank" i]')),
      }
    },

    directClick() {
      element.focus?.({ preventScroll: true })
      element.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, view: window }))
      return true
    },

    focusElement() {
      focus()
      if (element.matches('input, textarea')) element.select()
      else if (element.isContentEditable) ownerDocument.getSelection()?.selectAllChildren(element)
      const text = firstText(element.ariaLabel, element.placeholder, element.innerText)
      return { ok: element.contains(ownerDocument.activeElement), tag, text: cut(text.trim()) }
    },

    setNativeValue() {
      focus()
      if (element.isContentEditable) {
        element.textContent = argument
        element.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertText', data: argument }))
        return { ok: element.textContent === argument, kind: 'contenteditable' }
      }
      // A framework puts a setter of its own on the element, and takes what comes through that for no news.
      const kind = { textarea: HTMLTextAreaElement, select: HTMLSelectElement }[tag] ?? HTMLInputElement
      const setter = Object.getOwnPropertyDescriptor(kind.prototype, 'value')?.set
      if (setter) setter.call(element, argument)
      else element.value = argument
      announceChange()
      return { ok: element.value === argument, kind: tag, readBack: cut(shownValue()) }
    },

    selectValues() {
      if (tag !== 'select') return { error: 'not-select', tag }
      const options = Array.from(element.querySelectorAll('option'))
      const offered = options.filter((option) => !option.matches(':disabled'))
      const matches = offered.filter(({ value, text }) => argument.includes(value) || argument.includes(text.trim()))
      if (element.multiple) for (const option of options) option.selected = matches.includes(option)
      else if (matches[0]) element.value = matches[0].value
      announceChange()
      const [chosen, listed] = [matches, offered.slice(0, 50)].map((some) => some.map(({ text }) => text.trim()))
      return { ok: matches.length > 0, chosen, options: listed }
    },
  }
  return deeds[deed]()
}

/** Whether the page holds something that the user has written, and that would be lost with it. */
export default function holdsUserText() {
  const TYPED = /^(text|email|url|tel|number|search|date|datetime-local|month|week|time)$/
  const EDITOR = '[contenteditable]:not([contenteditable=false i])'

  /** @param {Element} element */
  const hasFocus = (element) => /** @type {Document | ShadowRoot} */ (element.getRootNode()).activeElement === element

  /** Elements of a frame are no instances of this window's classes. @param {Element} element */
  const isWritten = (element) => {
    if (element.matches(EDITOR)) return !!element.textContent?.trim()
    if (!element.matches('textarea, input') || !element.checkVisibility()) return false
    const { type, value, defaultValue } = /** @type {HTMLInputElement} */ (element)
    if (type === 'textarea') return value.trim() !== ''
    if (!TYPED.test(type) || !value) return false
    // Frameworks set the default along with the value.
    return value !== defaultValue || hasFocus(element) || element.matches(':user-valid, :user-invalid')
  }

  /** Another site's can't be looked into: it counts when the user was at work there. @param {HTMLIFrameElement} frame */
  const frameHoldsText = (frame) => {
    const { contentDocument: inner } = frame
    if (!inner) return hasFocus(frame)
    return (inner.designMode === 'on' && !!inner.body?.textContent?.trim()) || holdsText(inner)
  }

  /** @param {Document | ShadowRoot} root @returns {boolean} */
  const holdsText = (root) =>
    [...root.querySelectorAll('*')].some((element) => {
      if (element.matches('iframe, frame')) return frameHoldsText(/** @type {HTMLIFrameElement} */ (element))
      return isWritten(element) || (!!element.shadowRoot && holdsText(element.shadowRoot))
    })

  return holdsText(document)
}

/** Whether the page holds something of the user's that would be lost with it: what they have written or chosen, or a call. */
export default function holdsUserText() {
  const TYPED = /^(text|email|url|tel|number|date|datetime-local|month|week|time)$/
  const EDITOR = '[contenteditable]:not([contenteditable=false i])'
  /** Answers that the page draws itself. What they were at first, nothing tells. */
  const DRAWN_TICK = ':is([role=radio], [role=checkbox])[aria-checked=true]:not(input, :has(input))'
  const SEARCH = '[type=search i], [role=searchbox], [role=search] *, search *'

  /** @param {Element} element */
  const hasFocus = (element) => /** @type {Document | ShadowRoot} */ (element.getRootNode()).activeElement === element

  /** Frameworks set the default along with what is put in. @param {Element} element */
  const isEdited = (element) => element.matches(':user-valid, :user-invalid')

  /** @param {HTMLSelectElement} select */
  const isChosen = ({ options, multiple }) => {
    const all = [...options]
    const preset = all.filter(({ defaultSelected }) => defaultSelected)
    const atFirst = preset.length > 0 || multiple ? preset : [all.find((option) => !option.matches(':disabled'))]
    return all.some((option) => option.selected && !atFirst.includes(option))
  }

  /** Elements of a frame are no instances of this window's classes. @param {Element} element */
  const isWritten = (element) => {
    if (element.matches(SEARCH)) return false
    if (element.matches(DRAWN_TICK)) return true
    if (element.matches(EDITOR)) return !!element.textContent?.trim()
    if (element.matches('audio, video')) {
      const { srcObject, paused } = /** @type {HTMLMediaElement} */ (element)
      return !!srcObject && !paused
    }
    if (!element.matches('textarea, input, select')) return false
    const { type, value, defaultValue, checked, defaultChecked } = /** @type {HTMLInputElement} */ (element)
    // Component libraries draw their own boxes over invisible ones.
    if (/^(checkbox|radio)$/.test(type)) return checked !== defaultChecked || isEdited(element)
    if (!element.checkVisibility()) return false
    if (element.matches('select')) return isChosen(/** @type {HTMLSelectElement} */ (element))
    if (type === 'textarea') return value.trim() !== ''
    return TYPED.test(type) && !!value && (value !== defaultValue || hasFocus(element) || isEdited(element))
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

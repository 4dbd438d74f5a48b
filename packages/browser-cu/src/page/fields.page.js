/**
 * Puts the caret where a text is to go, and tells whether it has come there.
 * @param {object} tools
 * @param {(element: Element | null, outer: Element) => boolean} tools.isWithin
 * @param {(element: Element) => string} tools.wordsOf
 * @param {(element: Element) => string | undefined} tools.contentOf
 * @param {(text: string | undefined, limit: number) => string} tools.tidy
 */
export default function createFields({ isWithin, wordsOf, contentOf, tidy }) {
  const TEXT_TYPE = /^(text|search|email|url|tel|number|password|date|datetime-local|month|week|time)$/
  const OBJECT = 'img, video, canvas, hr'
  /** Some editors look only ten times a second where the caret is, and put a new paragraph where it was before. */
  const CARET_MS = 150

  /** How long a page waits for more letters before it looks for what they mean. */
  const LOOKUP_MS = 500

  /** Text that is put into the page would go there. An inner page may have a field of its own. @param {Element} element */
  const takesText = (element) =>
    element instanceof HTMLInputElement
      ? TEXT_TYPE.test(element.type)
      : element.matches('textarea, iframe') || isEditable(element)

  /** @param {Element | null} element */
  const isEditable = (element) => element instanceof HTMLElement && element.isContentEditable

  /** What a label stands for gets its text, unless that is for a field beside it, as in "□ 其他：____". @param {Element} element */
  const fieldOf = (element) => (takesText(element) ? element : (element.closest('label')?.control ?? element))

  function focusedElement() {
    let focused = document.activeElement
    while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
    return focused
  }

  /** Also in a block of an editor. @param {Element} element */
  const contentIn = (element) =>
    tidy(contentOf(element) ?? (isEditable(element) ? (element.textContent ?? '') : ''), Infinity)

  /**
   * The last block with something in it: editors keep an empty paragraph below the text, in which a list wouldn't go on.
   * But below a table that is the place for more.
   * @param {Element} editor
   */
  function lastBlockIn(editor) {
    const walker = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
    let block = editor
    while (walker.nextNode()) {
      const { currentNode: node } = walker
      const isContent = node instanceof Element ? node.matches(OBJECT) : !!node.nodeValue?.trim()
      if (isContent && isEditable(node.parentElement)) block = node.parentElement ?? editor
    }
    while (block !== editor && getComputedStyle(block).display.startsWith('inline'))
      block = block.parentElement ?? editor
    return isWithin(block.closest('table'), editor) ? editor : block
  }

  return {
    /** A block of an editor takes no focus of its own. @param {Element} element */
    focus(element) {
      let field = fieldOf(element)
      while (isEditable(field) && field.parentElement && isEditable(field.parentElement)) field = field.parentElement
      if (field instanceof HTMLElement) field.focus()
    },
    /**
     * Names the other field that has the focus, though this one was given it. A dialog keeps it, and some search boxes hand
     * it on to the real one.
     * @type {(element: Element) => string | undefined}
     */
    focusedInstead(element) {
      const field = fieldOf(element)
      const focused = focusedElement()
      if (!focused || !takesText(field) || !takesText(focused)) return undefined
      return isWithin(focused, field) || isWithin(field, focused) ? undefined : wordsOf(focused)
    },
    /** Of the field that has the focus. @type {(element: Element, place: 'start' | 'end') => Promise<void> | undefined} */
    placeCaret(element, place) {
      const selection = getSelection()
      if (!isEditable(element)) {
        selection?.modify('move', place === 'end' ? 'forward' : 'backward', 'documentboundary')
        return undefined
      }
      const block = place === 'end' ? lastBlockIn(element) : element
      selection?.collapse(block, place === 'end' ? block.childNodes.length : 0)
      return new Promise((resolve) => setTimeout(resolve, CARET_MS))
    },
    isEditable,
    /** Many editors take a line break within a text for no more than that. This is how the Enter key asks them. */
    beginParagraph() {
      const request = { inputType: 'insertParagraph', bubbles: true, cancelable: true }
      const editor = focusedElement()
      // Draft.js knows only the key, and loses what changes below it. With Shift, no chat sends its message.
      if (editor?.matches('.public-DraftEditor-content')) {
        const key = { key: 'Enter', keyCode: 13, shiftKey: true, bubbles: true, cancelable: true }
        return void editor.dispatchEvent(new KeyboardEvent('keydown', key))
      }
      if (!editor?.dispatchEvent(new InputEvent('beforeinput', request))) return
      document.execCommand(editor.matches('[contenteditable=plaintext-only i]') ? 'insertLineBreak' : 'insertParagraph')
    },
    /** Where one of a list is to be chosen, text alone counts for nothing: the page has to have asked for that list. @param {Element} element */
    lookedUp: (element) =>
      element.matches('[role=combobox], [aria-autocomplete=list]')
        ? new Promise((resolve) => setTimeout(resolve, LOOKUP_MS))
        : undefined,
    /** @type {(element: Element, value: string) => boolean} */
    holds: (element, value) => contentIn(element) === tidy(value, Infinity),
    /** How often the field says that. @type {(element: Element, text: string) => number} */
    timesIn: (element, text) => contentIn(element).split(tidy(text, Infinity)).length - 1,
  }
}

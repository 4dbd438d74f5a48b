/**
 * Makes the reader of one document: see `Reader` in observe.ts. It changes nothing in the document and leaves no name
 * in it.
 * @param {object} parts
 * @param {typeof import('./contents.page.js').default} parts.createContents
 * @param {typeof import('./fields.page.js').default} parts.createFields
 * @param {typeof import('./hits.page.js').default} parts.createHits
 * @param {typeof import('./identities.page.js').default} parts.createIdentities
 * @param {typeof import('./lists.page.js').default} parts.createLists
 * @param {typeof import('./names.page.js').default} parts.createNames
 * @param {typeof import('./rows.page.js').default} parts.createRows
 * @param {typeof import('./tables.page.js').default} parts.createTables
 * @param {ReturnType<typeof import('./same-thing.ts').createSameThing>} parts.sameThing
 * @param {ReturnType<typeof import('@assistant/domain/prices').createPrices>} parts.prices
 * @param {typeof import('@assistant/domain/yes').isYes} parts.isYes
 */
export default function createReader({
  createContents,
  createFields,
  createHits,
  createIdentities,
  createLists,
  createNames,
  createRows,
  createTables,
  sameThing,
  prices,
  isYes,
}) {
  const NAME_LIMIT = 200
  const VALUE_LIMIT = 500
  const OPTION_LIMIT = 100
  /** More than are ever shown. Describing a field takes a search of the whole document for its labels. */
  const DESCRIBED_LIMIT = 400
  const CONTROL_ROLE =
    /^(button|link|checkbox|radio|switch|tab|menuitem\w*|option|combobox|listbox|(search|text)box|slider|spinbutton|treeitem)$/
  /** @type {Record<string, string>} */
  const TAG_ROLES = { button: 'button', summary: 'button', select: 'combobox', textarea: 'textbox' }
  /** @type {Record<string, string>} */
  const INPUT_ROLES = {
    ...Object.fromEntries(['button', 'submit', 'reset', 'image', 'file'].map((type) => [type, 'button'])),
    checkbox: 'checkbox',
    radio: 'radio',
    range: 'slider',
  }

  /** A "show password" button turns the field into a plain one. @type {WeakSet<Element>} */
  const passwords = new WeakSet()

  /** Fields for which the browser has held back their form since the last reading. @type {Set<HTMLInputElement>} */
  const refused = new Set()
  document.addEventListener('invalid', ({ target }) => refused.add(/** @type {HTMLInputElement} */ (target)), true)

  /** @type {(text: string | null | undefined, limit?: number) => string} */
  const tidy = (text, limit = NAME_LIMIT) => (text ?? '').replace(/\s+/g, ' ').trim().slice(0, limit).toWellFormed()

  /** @type {(node: Node) => Element | null} */
  const parentOf = (node) =>
    (node instanceof Element && node.assignedSlot) ||
    (node.parentNode instanceof ShadowRoot ? node.parentNode.host : node.parentElement)

  /** What is shown inside an element, shadow roots included. @type {(element: Element) => Iterable<Node>} */
  const childrenOf = (element) => {
    if (element.matches('textarea, select, script, style, noscript, iframe, title')) return []
    const assigned = element instanceof HTMLSlotElement ? element.assignedNodes() : []
    return assigned.length > 0 ? assigned : (element.shadowRoot ?? element).childNodes
  }

  /** @type {(element: Element, style: CSSStyleDeclaration) => boolean} */
  const isLaidOut = (element, style) => style.display === 'contents' || element.checkVisibility()

  /** Without this, "¥328" and "17 人正在看" side by side would be read as ¥32817. @param {CSSStyleDeclaration} style */
  const isSetApart = ({ marginLeft, marginRight, paddingLeft, paddingRight }) =>
    [marginLeft, marginRight, paddingLeft, paddingRight].some((space) => Number.parseFloat(space) > 0)

  /** The outermost that is editable. In `designMode`, as older sites have it, that is the whole document. @param {Element} element */
  const isEditor = (element) =>
    element instanceof HTMLElement &&
    element.isContentEditable &&
    (element === document.body || !element.parentElement?.isContentEditable)

  /** @param {Element} element */
  function isPassword(element) {
    const masked = /disc|circle|square/.test(getComputedStyle(element).getPropertyValue('-webkit-text-security'))
    if (masked || element.matches('input[type=password i], input[autocomplete$=-password i]')) passwords.add(element)
    return passwords.has(element)
  }

  /** @param {Element | null} element */
  const hasPointer = (element) => !!element && getComputedStyle(element).cursor === 'pointer'

  /** The role of an element that can be acted on, or "". @param {Element} element */
  function roleOf(element) {
    const given = element.getAttribute('role') ?? ''
    if (CONTROL_ROLE.test(given)) return given
    if (element instanceof HTMLInputElement) return INPUT_ROLES[element.type] ?? 'textbox'
    if (element.matches('a[href]')) return 'link'
    if (isEditor(element)) return 'textbox'
    if (Object.hasOwn(TAG_ROLES, element.localName)) return TAG_ROLES[element.localName] ?? ''
    // A click on any part of a button works the button, whatever that part says.
    if (element.matches('html, body, button *')) return ''
    // Some libraries let a whole dialog take the focus, only to keep it inside: some with an empty element at its end.
    const isFocusable = '[tabindex="0"]:not([role$=dialog], [role$=dialog] > :has(+ :empty))'
    if (element.matches(`[onclick], ${isFocusable}`)) return 'generic'
    // The pointer is inherited: the outermost element that has it is the control. So are the links and icons in it that
    // only script works.
    const isOwn = !hasPointer(parentOf(element)) || element.matches('a, [tabindex]')
    return hasPointer(element) && isOwn ? 'generic' : ''
  }

  /**
   * Stops once it has `enough` characters.
   * @type {(node: Node, enough?: number, isSkipped?: (element: Element) => boolean) => string}
   */
  const textIn = (node, enough = NAME_LIMIT * 20, isSkipped) => {
    if (!(node instanceof Element)) return node instanceof Text ? node.data : ''
    if (isSkipped?.(node)) return ' '
    const style = getComputedStyle(node)
    if (!isLaidOut(node, style)) return ''
    let text = ''
    for (const child of childrenOf(node)) {
      text += textIn(child, enough, isSkipped)
      if (text.length > enough) break
    }
    if (node.matches('input:is([type=button i], [type=submit i], [type=reset i])'))
      text = node.getAttribute('value') ?? ''
    if (!text.trim()) text ||= node.getAttribute('aria-label') ?? node.getAttribute('alt') ?? ''
    return style.display === 'inline' && node.localName !== 'br' && !isSetApart(style) ? text : ` ${text} `
  }

  const contents = createContents({ childrenOf, isLaidOut, isSetApart, roleOf, createLists, createTables })
  const names = createNames({ parentOf, roleOf, textIn, tidy, isEditor, hasPointer })
  const { named, wordsOf, wholeAround, nameOf } = names
  const rows = createRows({
    ...{ parentOf, childrenOf, kindOf: sameThing.kindOf, prices },
    typedInto: (element) => (contentOf(element) !== undefined && !isPassword(element) ? contentOf(element) : undefined),
  })
  const hits = createHits({ parentOf, childrenOf, roleOf, wordsOf, textIn, tidy })
  const fields = createFields({ isWithin: hits.isWithin, wordsOf, contentOf, tidy })
  const identities = createIdentities({ textIn, describe, rows, sameThing, prices, isYes })

  /** @param {Element} element */
  function contentOf(element) {
    if (element instanceof HTMLSelectElement) return [...element.selectedOptions].map(({ label }) => label).join(', ')
    if (element instanceof HTMLTextAreaElement) return element.value
    if (element instanceof HTMLInputElement && element.files)
      return Array.from(element.files, ({ name }) => name).join(', ')
    if (element instanceof HTMLInputElement)
      return /button|checkbox|radio/.test(INPUT_ROLES[element.type] ?? '') ? undefined : element.value
    if (!isEditor(element)) return undefined
    // The children's text: that of an empty editor itself would be its label.
    const texts = [...childrenOf(element)].map((child) => textIn(child, Infinity))
    return texts.join('').trim()
  }

  /** What was chosen from a list that a component library draws: it lies over the field, which stays empty. @param {Element} element */
  function choiceOf(element) {
    const field = element.getBoundingClientRect()
    const range = document.createRange()
    const liesOverField = (/** @type {Node} */ text) => {
      range.selectNode(text)
      const { left, right, top, bottom } = range.getBoundingClientRect()
      return left < field.right + 1 && right > field.left + 1 && top < field.bottom && bottom > field.top
    }
    let text = ''
    let box = /** @type {Element | null} */ (element)
    for (let up = 0; box && up <= 3 && !text; up++) {
      const walker = document.createTreeWalker(box, NodeFilter.SHOW_TEXT)
      while (walker.nextNode()) if (liesOverField(walker.currentNode)) text += ` ${walker.currentNode.nodeValue}`
      text = tidy(text)
      box = parentOf(box)
    }
    return /^(请?选择|(please )?(select|choose)\b)/i.test(text) ? '' : text
  }

  /** What is set on a slider that the page draws, such as a number of stars. @param {Element} element */
  const settingOf = (element) =>
    element.getAttribute('aria-valuetext') || element.getAttribute('aria-valuenow') || undefined

  /** What is cut says so: a model would write the beginning back as the whole. @param {string} value */
  const shortened = (value) =>
    value.length > VALUE_LIMIT
      ? `${value.slice(0, VALUE_LIMIT)}…（共 ${value.length} 字，这里只有前 ${VALUE_LIMIT} 字；要改写，先用 cu_browser_call 读全文）`
      : value

  /** @param {HTMLOptionElement} option */
  const isOffered = (option) => !option.matches(':disabled')

  /** @param {HTMLSelectElement} select */
  function optionsOf({ options }) {
    const shown = [...options].slice(0, OPTION_LIMIT)
    const listed = shown.map((option) => tidy(option.label) + (isOffered(option) ? '' : '（现在不能选）'))
    const more = options.length - listed.length
    return more > 0 ? [...listed, `…（还有 ${more} 项没列出，也能选）`] : listed
  }

  /** Component libraries draw their own box over an invisible one: in its label, or for a switch beside it. @param {Element} element */
  function boxBehind(element) {
    const first = element.parentElement?.firstElementChild
    const isHiddenSwitch = first?.matches('input[role=switch]') && first.clientWidth === 0
    return element.closest('label')?.control ?? (isHiddenSwitch ? first : undefined)
  }

  /** @param {Element} element */
  function describe(element) {
    const role = roleOf(element) || (contents.isCutList(element) ? 'list' : 'generic')
    const content = isPassword(element) ? undefined : contentOf(element)
    const set = role === 'slider' ? settingOf(element) : undefined
    const value = role === 'combobox' && !content && !element.matches('select') ? choiceOf(element) : (content ?? set)
    const input = element instanceof HTMLInputElement ? element : undefined
    const box = role === 'generic' ? boxBehind(element) : input
    const ariaChecked = element.getAttribute('aria-checked')
    return {
      role,
      name: role === 'list' ? named(element.getAttribute('aria-label')) : nameOf(element),
      type: input?.type,
      value: value && shortened(value).toWellFormed(),
      checked:
        box instanceof HTMLInputElement && /^(checkbox|radio)$/.test(box.type)
          ? box.checked
          : ariaChecked
            ? ariaChecked === 'true'
            : element.matches('[aria-selected=true], [aria-pressed=true]') || undefined,
      disabled: element.matches(':disabled, [aria-disabled=true]') || undefined,
      readonly: element.matches('[readonly]') || undefined,
      options: element instanceof HTMLSelectElement ? optionsOf(element) : undefined,
    }
  }

  function read() {
    const { controls, texts, cuts } = contents.gather()
    const near = new WeakSet(controls.toSorted((a, b) => a.distance - b.distance).slice(0, DESCRIBED_LIMIT))
    const found = controls
      .filter((control) => near.has(control))
      .map(({ node, distance }) => ({ node, distance, element: describe(node) }))
    const elements = identities.list(found).map(({ id, name, distance, element, node }) => {
      const cut = cuts.get(node)
      if (cut) cut.id = id
      return { id, distance, element: { ...element, name } }
    })
    const unfilled = [...refused]
      .filter(({ validationMessage }) => validationMessage)
      .map((field) => `「${nameOf(field)}」${field.validationMessage}`)
    refused.clear()
    const title = tidy(document.title, VALUE_LIMIT)
    const isPdf = document.contentType === 'application/pdf'
    const reading = { url: document.URL, title, elements, texts, unfilled, isPdf, touches: touches() }
    return JSON.stringify(reading, untouched)
  }

  /** Chrome counts by itself where a person or an agent clicks or types, but not what scripts do, as in choosing from a list. */
  function touches() {
    const { eventCounts, timeOrigin } = Object(performance)
    // A page may have a variable of that name. Then no reading is like another.
    if (!eventCounts) return { since: Date.now(), count: 0 }
    const kinds = ['pointerdown', 'click', 'keydown', 'input']
    return { since: timeOrigin, count: kinds.reduce((sum, kind) => sum + (eventCounts.get(kind) ?? 0), 0) }
  }

  /** Undoes the `toJSON` that older libraries give to every list. @this {Record<string, unknown>} @param {string} key */
  function untouched(key) {
    return this[key]
  }

  return {
    read,
    /** @param {number} id */
    find: (id) => identities.find(id),
    decorationOf: hits.decorationOf,
    placeOn: hits.placeOn,
    coverOf: hits.coverOf,
    elementAt: hits.controlAt,
    /** @type {(element: Element, position: {x: number, y: number} | undefined, isApproved: boolean) => {other?: string, newTab: boolean}} */
    aim(element, position, isApproved) {
      const { control, isForElse, inside } = hits.metAt(element, position)
      // Under the pointer a card often shows more of itself.
      const isCard = control === element && !names.isCaption(identities.nameOf(element))
      const worked = [isCard ? '' : wordsOf(control), inside ? wholeAround(inside) : '']
      const inner = isForElse ? wordsOf(control) : ''
      const other = inner || identities.otherThanFound(element, worked, isApproved)
      if (!other) identities.noteStep(element, false)
      return { other, newTab: !!element.closest('a[href][target=_blank]') }
    },
    /** @param {Element} element */
    inspect(element) {
      const worded = [...element.childNodes].some((child) => child instanceof Text && child.data.trim())
      const own = roleOf(element) || worded ? nameOf(element) : ''
      const name = roleOf(element) && own ? own : names.captionAround(element) || own
      const described = { ...describe(element), name }
      return { ...described, name: name && identities.labelOf(element, described), tag: element.localName }
    },
    /** @param {Element} element */
    startFilling(element) {
      identities.noteStep(element, true)
      return !element.matches('[readonly]')
    },
    ...fields,
    /** @type {(element: Element, wanted: string[]) => { missing: string[], disabled: string[] } | undefined} */
    unavailableOptions: (element, wanted) => {
      if (!(element instanceof HTMLSelectElement)) return undefined
      const called = (/** @type {string} */ it) =>
        [...element.options].filter(({ value, label }) => value === it || tidy(label) === it)
      const isDisabled = (/** @type {string} */ it) => element.matches(':disabled') || !called(it).some(isOffered)
      const missing = wanted.filter((it) => called(it).length === 0)
      return { missing, disabled: wanted.filter((it) => !missing.includes(it) && isDisabled(it)) }
    },
    /** Where a frame's own viewport begins inside its element. @param {Element} frame */
    frameOrigin(frame) {
      const { left, top, width } = frame.getBoundingClientRect()
      const { paddingLeft, paddingTop } = getComputedStyle(frame)
      const scale = frame instanceof HTMLElement ? width / frame.offsetWidth : 1
      const x = left + (frame.clientLeft + Number.parseFloat(paddingLeft)) * scale
      return { x, y: top + (frame.clientTop + Number.parseFloat(paddingTop)) * scale, scale }
    },
    viewport: () => ({ width: innerWidth, height: innerHeight }),
  }
}

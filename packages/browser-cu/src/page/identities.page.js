/** @typedef {{role: string, name: string}} Named */

/**
 * Numbers the controls of one document. A number stands for one control of one thing: pages reuse elements, so when the
 * first order of a list goes, its button may become that of the second. What the thing is, its row says.
 *
 * Of a row counts what no other row says. The rest may change, and figures may tick, unless they alone tell the rows
 * apart. But at each list another price makes another number, so that no approval covers it.
 * @param {object} tools
 * @param {(node: Node) => Element | null} tools.parentOf
 * @param {(element: Element) => Iterable<Node>} tools.childrenOf
 * @param {(node: Node, enough: number, isSkipped?: (element: Element) => boolean) => string} tools.textIn
 * @param {(element: Element) => string | undefined} tools.typedInto
 * @param {(element: Element) => Named} tools.describe
 * @param {typeof import('@assistant/domain/countdown').withEarlierTimes} tools.withEarlierTimes
 */
export default function createIdentities({ parentOf, childrenOf, textIn, typedInto, describe, withEarlierTimes }) {
  const LIST_ROW = 'li, tr, [role=row], [role=listitem]'
  const DIALOG = 'dialog, [role=dialog], [role=alertdialog], [role=tooltip]'
  /** What says more is rather a part of the page than a row. */
  const ROW_LIMIT = 1000
  /** As much of its row comes with a control's name. */
  const SUMMARY_LIMIT = 60
  const PRICE = /[¥￥$€£]\s*\d[\d,.]*(\s*\.\d+)?|\d[\d,.]*\s*(元|USD|CNY|RMB)/gi
  /** Longer ones are the numbers of orders and the like. */
  const FIGURE = /[-+−]?(?<!\d)\d{1,4}([.,]\d{1,4})*(?!\d)/g

  /**
   * `says`: each text of the row on a line. `prices`: those in the row, or else nearby; absent if they tick.
   * @typedef {Named & {row: Node[], says: string, prices?: string}} Sight
   */
  /** `at`: when it said so. @typedef {Sight & {id: number, at: number, label: string, isOneOfMany: boolean}} Identity */

  /** @type {WeakMap<Element, Identity>} */
  const identities = new WeakMap()
  /** Those of the last list. @type {Map<number, Element>} */
  let listed = new Map()
  /** Which of them said what. @type {Map<string, number>} */
  let said = new Map()
  /** How many of a kind say it. @type {Map<string, number>} */
  const sayings = new Map()
  let lastId = 0
  /** Since the last list. What changes later has nothing to do with it. @type {{element: Element, fills: boolean} | undefined} */
  let step

  /** Of one kind are the controls with the same role and name, whatever figures it has. @type {WeakMap<Node, string>} */
  const kinds = new WeakMap()
  /** How many of each kind lie in an element. @type {Map<string | undefined, WeakMap<Node, number>>} */
  const counts = new Map()

  /** @param {Named} named */
  const kindOf = ({ role, name }) => `${role} ${name.replace(/[\d\s:]+/g, '') || name}`

  /** @param {{node: Element, element: Named}[]} controls */
  function countKinds(controls) {
    counts.clear()
    for (const { node, element } of controls) {
      const kind = kindOf(element)
      const count = counts.get(kind) ?? new WeakMap()
      kinds.set(node, kind)
      counts.set(kind, count)
      for (const it of [node, ...boxesAround(node)]) count.set(it, (count.get(it) ?? 0) + 1)
    }
  }

  /** Whether there are others of its kind outside those nodes. @type {(control: Node, nodes: Node[]) => boolean} */
  function hasOthers(control, nodes) {
    const count = counts.get(kinds.get(control))
    const inside = nodes.reduce((sum, node) => sum + (count?.get(node) ?? 0), 0)
    return (count?.get(document.documentElement) ?? 0) > inside
  }

  /** The innermost first. @param {Element} element */
  function boxesAround(element) {
    /** @type {Element[]} */
    const boxes = []
    for (let it = parentOf(element); it; it = parentOf(it)) boxes.push(it)
    return boxes
  }

  /** @type {(element: Element, row: Node[]) => boolean} */
  const isInRow = (element, row) => [element, ...boxesAround(element)].some((it) => row.includes(it))

  /** Left out of the row's words: the control itself, and buttons that other rows have too. @type {(control: Element, row: Node[]) => (element: Element) => boolean} */
  const isNoWordOf = (control, row) => (it) =>
    it === control || ((kinds.get(it)?.startsWith('button ') ?? false) && hasOthers(it, row))

  /** Also what is hidden: under the pointer, a part of a row often gives way to another. @type {(control: Element, row: Node[]) => string} */
  function textsOf(control, row) {
    const isSkipped = isNoWordOf(control, row)
    /** @type {(node: Node) => string[]} */
    const textsIn = (node) => {
      if (!(node instanceof Element)) return node instanceof Text ? [node.data] : []
      if (isSkipped(node)) return []
      const value = typedInto(node)
      return value === undefined ? [...childrenOf(node)].flatMap(textsIn) : [value]
    }
    const nodes = row.filter(({ isConnected }) => isConnected)
    const texts = nodes.flatMap(textsIn).flatMap((text) => text.replace(/\s+/g, ' ').trim() || [])
    if (texts.length > 0) return texts.join('\n')
    const pictures = nodes.flatMap((node) => (node instanceof Element ? [...node.querySelectorAll('img')] : []))
    return pictures.map(({ alt, src }) => alt || src.slice(-200)).join('\n')
  }

  /** @param {Element} box */
  const isShort = (box) => (box.textContent ?? '').length <= ROW_LIMIT

  /** A dialog with fields is a page of its own. @param {Element} box */
  const isQuestion = (box) =>
    box.matches(DIALOG) &&
    ![...box.querySelectorAll('input, textarea, select, [contenteditable]')].some((it) => it.checkVisibility())

  /**
   * What belongs to this control and to no other of its kind. One that has no other has a row only in a list or a question.
   * @type {(control: Element) => Node[]}
   */
  function rowOf(control) {
    const count = counts.get(kinds.get(control))
    const own = boxesAround(control).filter((box) => (count?.get(box) ?? 1) === 1)
    const hasWords = (/** @type {Element} */ box) => textsOf(control, [box]) !== ''
    if (!hasOthers(control, [control])) {
      const row = own.find((it) => (it.matches(LIST_ROW) || isQuestion(it)) && isShort(it) && hasWords(it))
      return row ? [row] : []
    }
    const box = own.findLast((it) => it.matches(LIST_ROW) || isShort(it)) ?? control
    if (hasWords(box)) return [box]
    // A row without a box of its own lies between two of the kind.
    /** @type {(side: 'previousSibling' | 'nextSibling') => Node[]} */
    const beside = (side) => {
      const nodes = []
      for (let it = box[side]; it && !count?.has(it); it = it[side]) nodes.push(it)
      return nodes
    }
    return [...beside('previousSibling').reverse(), box, ...beside('nextSibling')]
  }

  /** @param {Element} element */
  function pricesNear(element) {
    for (let box = parentOf(element); box && isShort(box); box = parentOf(box)) {
      const prices = box.textContent?.match(PRICE)
      if (prices) return prices
    }
    return []
  }

  /** @type {(element: Element, named?: Named) => Sight} */
  function look(element, { role, name } = describe(element)) {
    const known = identities.get(element)?.row ?? []
    const row = isInRow(element, known) ? known : rowOf(element)
    const says = textsOf(element, row)
    return { role, name, row, says, prices: (`${name}\n${says}`.match(PRICE) ?? pricesNear(element)).join() }
  }

  /** @param {Sight} sight */
  const allOf = ({ role, name, says }) => `${role} ${name}\n${says}`

  /** Whether another had what this one has now. @type {(known: Identity, now: Sight) => boolean} */
  const isOthers = (known, now) => allOf(now) !== allOf(known) && (said.get(allOf(now)) ?? known.id) !== known.id

  /** @type {(known: Identity, now: string, then: string) => string} */
  const setBack = ({ at }, now, then) => withEarlierTimes(now, then, Date.now() - at)

  /** @param {string} text */
  const withoutFigures = (text) => text.replace(FIGURE, '#')

  /** What a control's row says, without the figures, once each, and marked with its kind. @param {Sight} sight */
  const sayingsOf = ({ role, name, says }) =>
    [...new Set(withoutFigures(says).split('\n'))].map((text) => ({ text, key: `${kindOf({ role, name })}\n${text}` }))

  /** What no other row says, apart from the figures. Nothing if these alone tell it. @param {Identity} known */
  const tellingOf = (known) => sayingsOf(known).filter(({ key }) => (sayings.get(key) ?? 0) <= 1)

  /** @type {(known: Identity, now: Sight) => boolean} */
  function isNamedAlike(known, now) {
    const plain = tellingOf(known).length > 0 ? withoutFigures : String
    return now.role === known.role && plain(setBack(known, now.name, known.name)) === plain(known.name)
  }

  /** @type {(known: Identity, now: Sight) => boolean} */
  function isInSameRow(known, now) {
    if (isOthers(known, now) || (!known.says && now.says)) return false
    const telling = tellingOf(known).map(({ text }) => text)
    const texts = setBack(known, now.says, known.says)
    const present = new Set((telling.length > 0 ? withoutFigures(texts) : texts).split('\n'))
    return (telling.length > 0 ? telling : known.says.split('\n')).every((text) => present.has(text))
  }

  /** @type {(known: Identity, now: Sight) => boolean} */
  const isSame = (known, now) => isNamedAlike(known, now) && isInSameRow(known, now)

  /**
   * Whether our own step explains what has changed. It may move prices; what is filled in, also words.
   * @type {(known: Identity, now: Sight) => boolean}
   */
  function isByOurStep(known, now) {
    if (!step || (known.row.length > 0 && !isInRow(step.element, known.row))) return false
    return step.fills ? isNamedAlike(known, now) && !isOthers(known, now) : isSame(known, now)
  }

  /** Words that came later, such as those under the pointer, don't count. @type {(known: Identity, now: Sight) => Identity} */
  function follow(known, now) {
    const saysMore = now.says.split('\n').length > known.says.split('\n').length
    return { ...known, ...now, ...(saysMore ? { says: known.says } : { at: Date.now() }) }
  }

  /** @type {(element: Element, sight: Sight, isOneOfMany: boolean) => string} */
  function labelOf(element, { name, row }, isOneOfMany) {
    const [box, ...more] = row
    const isQuoted = box instanceof Element && more.length === 0 && (isOneOfMany || isQuestion(box))
    const text = isQuoted
      ? textIn(box, 2 * ROW_LIMIT, isNoWordOf(element, row))
          .replace(/\s+/g, ' ')
          .trim()
      : ''
    const half = SUMMARY_LIMIT / 2
    const summary = text.length > SUMMARY_LIMIT ? `${text.slice(0, half)}…${text.slice(-half)}` : text
    return summary ? `${name}〔${summary.replace(/[〔〕]/g, ' ').toWellFormed()}〕` : name
  }

  return {
    /**
     * Numbers these controls, and those alone. Where several have the same name, each also names its row.
     * @template {{node: Element, element: Named}} Control
     * @param {Control[]} controls
     */
    list(controls) {
      countKinds(controls)
      const numbered = controls.map((control) => {
        const { node, element } = control
        const known = identities.get(node)
        const now = look(node, element)
        // Also once the others are gone.
        const isOneOfMany = known?.isOneOfMany || hasOthers(node, [node])
        const isKnown = known && ((now.prices === known.prices && isSame(known, now)) || isByOurStep(known, now))
        const identity = isKnown ? follow(known, now) : { ...now, id: ++lastId, at: Date.now() }
        return { control, identity: { ...identity, isOneOfMany, label: labelOf(node, now, isOneOfMany) } }
      })
      for (const { control, identity } of numbered) identities.set(control.node, identity)
      listed = new Map(numbered.map(({ control, identity }) => [identity.id, control.node]))
      said = new Map(numbered.map(({ identity }) => [allOf(identity), identity.id]))
      step = undefined
      sayings.clear()
      for (const { identity } of numbered)
        for (const { key } of sayingsOf(identity)) sayings.set(key, (sayings.get(key) ?? 0) + 1)
      return numbered.map(({ control, identity }) => ({ ...control, id: identity.id, name: identity.label }))
    },
    /** @param {number} id */
    find(id) {
      const element = listed.get(id)
      const known = element?.isConnected && identities.get(element)
      const now = known && look(element)
      if (!now || !isSame(known, now)) return null
      // A price that has moved by itself may do so again. Any other mustn't under the pointer.
      const prices = now.prices === known.prices ? now.prices : undefined
      identities.set(element, { ...known, name: now.name, prices })
      return element
    },
    /** The name alone, without its row. @param {Element} element */
    nameOf: (element) => identities.get(element)?.name ?? '',
    /** The name with which it is listed, or would be. @type {(element: Element, named: Named) => string} */
    labelOf(element, named) {
      const known = identities.get(element)
      const now = look(element, named)
      return known && isSame(known, now) ? known.label : labelOf(element, now, known?.isOneOfMany ?? true)
    },
    /**
     * Names what a click on an element that was just found would work, if that isn't what was listed. `worked` is what
     * lies there now.
     * @type {(element: Element, worked: string[]) => string | undefined}
     */
    otherThanFound(element, worked) {
      const known = identities.get(element)
      if (!known) return undefined
      const other = worked.find((words) => !known.name.includes(setBack(known, words, known.name)))
      if (other !== undefined) return other
      const now = look(element)
      const costsTheSame = known.prices === undefined || now.prices === known.prices
      if (costsTheSame && isInSameRow(known, now)) return undefined
      return [labelOf(element, now, known.isOneOfMany), now.prices].filter(Boolean).join('，')
    },
    /** A step is about to act on the element. @type {(element: Element, fills: boolean) => void} */
    noteStep(element, fills) {
      step = { element, fills }
    },
  }
}

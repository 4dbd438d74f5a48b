/**
 * Finds which nodes of a document belong to a control and to no other of its kind: its row. What a control is for, its
 * row says.
 * @param {object} tools
 * @param {(node: Node) => Element | null} tools.parentOf
 * @param {(element: Element) => Iterable<Node>} tools.childrenOf
 * @param {(element: Element) => string | undefined} tools.typedInto
 * @param {(named: {role: string, name: string}) => string} tools.kindOf
 */
export default function createRows({ parentOf, childrenOf, typedInto, kindOf }) {
  const LIST_ROW = 'li, tr, [role=row], [role=listitem]'
  const DIALOG = 'dialog, [role=dialog], [role=alertdialog], [role=tooltip]'
  /** What says more is rather a part of the page than a row. */
  const LIMIT = 1000
  const PRICE = /[¥￥$€£]\s*\d[\d,.]*(\s*\.\d+)?|\d[\d,.]*\s*(元|USD|CNY|RMB)/gi

  /** Of the last list. @type {WeakMap<Node, string>} */
  const kinds = new WeakMap()
  /** How many of each kind lie in an element. @type {Map<string | undefined, WeakMap<Node, number>>} */
  const counts = new Map()

  /** The innermost first. @param {Element} element */
  function boxesAround(element) {
    /** @type {Element[]} */
    const boxes = []
    for (let it = parentOf(element); it; it = parentOf(it)) boxes.push(it)
    return boxes
  }

  /** Whether there are others of its kind outside those nodes. @type {(control: Node, nodes: Node[]) => boolean} */
  function hasOthers(control, nodes) {
    const count = counts.get(kinds.get(control))
    const inside = nodes.reduce((sum, node) => sum + (count?.get(node) ?? 0), 0)
    return (count?.get(document.documentElement) ?? 0) > inside
  }

  /** Left out of the row's words: the control itself, and buttons that other rows have too. @type {(control: Element, row: Node[]) => (element: Element) => boolean} */
  const isNoWordOf = (control, row) => (it) =>
    it === control || ((kinds.get(it)?.startsWith('button ') ?? false) && hasOthers(it, row))

  /** Each on a line. Also what is hidden: under the pointer, a part of a row often gives way to another. @type {(control: Element, row: Node[]) => string} */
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
  const isShort = (box) => (box.textContent ?? '').length <= LIMIT

  /** A dialog with fields is a page of its own. @param {Element} box */
  const isQuestion = (box) =>
    box.matches(DIALOG) &&
    ![...box.querySelectorAll('input, textarea, select, [contenteditable]')].some((it) => it.checkVisibility())

  return {
    LIMIT,
    hasOthers,
    isNoWordOf,
    textsOf,
    isQuestion,
    /** @type {(element: Element, row: Node[]) => boolean} */
    isInRow: (element, row) => [element, ...boxesAround(element)].some((it) => row.includes(it)),
    /** Those are all that count as controls from now on. @param {{node: Element, element: {role: string, name: string}}[]} controls */
    countKinds(controls) {
      counts.clear()
      for (const { node, element } of controls) {
        const kind = kindOf(element)
        const count = counts.get(kind) ?? new WeakMap()
        kinds.set(node, kind)
        counts.set(kind, count)
        for (const it of [node, ...boxesAround(node)]) count.set(it, (count.get(it) ?? 0) + 1)
      }
    },
    /**
     * What belongs to this control and to no other of its kind. One that has no other has a row only in a list or a question.
     * @type {(control: Element) => Node[]}
     */
    rowOf(control) {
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
    },
    /** Those in its name or its row, or else nearby. @type {(control: Element, words: string) => string[]} */
    pricesOf(control, words) {
      const own = words.match(PRICE)
      if (own) return own
      for (let box = parentOf(control); box && isShort(box); box = parentOf(box)) {
        const prices = box.textContent?.match(PRICE)
        if (prices) return prices
      }
      return []
    },
  }
}

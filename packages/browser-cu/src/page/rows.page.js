/**
 * Finds which nodes of a document belong to a control and to no other of its kind: its row. What a control is for, its
 * row says.
 * @param {object} tools
 * @param {(node: Node) => Element | null} tools.parentOf
 * @param {(element: Element) => Iterable<Node>} tools.childrenOf
 * @param {(element: Element) => string | undefined} tools.typedInto
 * @param {(named: {role: string, name: string}) => string} tools.kindOf
 * @param {ReturnType<typeof import('@assistant/domain/prices').createPrices>} tools.prices
 */
export default function createRows({
  parentOf,
  childrenOf,
  typedInto,
  kindOf,
  prices: { pricesIn, totalsIn, allStillIn },
}) {
  /**
   * What a control costs, by a text of the page: that of the box, or else its own name and row.
   * @typedef {{box?: Element, read: (text: string) => string[], amounts: string[]}} Price
   */

  const LIST_ROW = 'li, tr, [role=row], [role=listitem]'
  const DIALOG = 'dialog, [role=dialog], [role=alertdialog], [role=tooltip]'
  /** What says more is rather a part of the page than a row. */
  const LIMIT = 1000

  /** The kind of each control in the last list. @type {WeakMap<Node, string>} */
  const kinds = new WeakMap()
  /** The name of each control in the last list. @type {WeakMap<Node, string>} */
  const names = new WeakMap()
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

  /** The row's texts, each on a line. Hidden ones count: under the pointer, a part of a row often gives way to another. @type {(control: Element, row: Node[]) => string} */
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

  /**
   * The texts in a box, unless they are more than a row's. With blanks between them, or "¥328" and "17 人正在看" would be
   * ¥32817.
   */
  function textInShort(/** @type {Element} */ box, room = LIMIT) {
    const walker = document.createTreeWalker(box, NodeFilter.SHOW_TEXT)
    const texts = []
    while (walker.nextNode()) {
      const { nodeValue, parentElement } = walker.currentNode
      room -= nodeValue?.length ?? 0
      if (room < 0) return undefined
      if (!parentElement?.matches('script, style')) texts.push(nodeValue)
    }
    return texts.join(' ')
  }

  /** @param {Element} box */
  const isShort = (box) => textInShort(box) !== undefined

  /** @param {Element} box */
  const hasFields = (box) =>
    [...box.querySelectorAll('input, textarea, select, [contenteditable]')].some((it) => it.checkVisibility())

  /** A dialog with fields is a page of its own. @param {Element} box */
  const isQuestion = (box) => box.matches(DIALOG) && !hasFields(box)

  /** Many pages draw their dialogs without calling them so. @param {Element} box */
  function isLayer(box) {
    const { position, zIndex } = getComputedStyle(box)
    return position === 'fixed' || (position === 'absolute' && Number(zIndex) > 0) || box.matches(DIALOG)
  }

  return {
    LIMIT,
    hasOthers,
    isNoWordOf,
    textsOf,
    isQuestion,
    /** @param {Element} element */
    isControl: (element) => kinds.has(element),
    /** The boxes of which one may say what a yes is for, the innermost first: what lies over the page, or else all. @param {Element} yes */
    boxesWithQuestion(yes) {
      const boxes = boxesAround(yes)
      const layers = boxes.filter(isLayer)
      return layers.length > 0 ? layers : boxes
    },
    /**
     * Whether a yes does what is said around it. In a form or the page itself it does only if that names a sum to be paid,
     * or a price with a question or a password: filters and choices of a size name prices, too. A dialog without price,
     * question or any other words to click on only tells something, as a browser's own alert does. On a page, "continue"
     * leads from one step of a booking to the next, beside a total that is there all the time.
     * @type {(box: Element, text: string, yes: Element) => boolean}
     */
    asks(box, text, yes) {
      const hasPrice = pricesIn(text).length > 0
      const hasPassword = box.querySelector('[type=password i]') !== null
      if (!isLayer(box) && /^([继繼][续續]|continue)/i.test(names.get(yes) ?? '')) return hasPrice && hasPassword
      if (totalsIn(text).length > 0) return true
      const isQuestion = /[吗?？]/.test(text)
      if (hasFields(box) || !isLayer(box)) return hasPrice && (isQuestion || hasPassword)
      const isOther = (/** @type {Element} */ it) => kinds.has(it) && !it.contains(yes) && !yes.contains(it)
      const others = [...box.querySelectorAll('*')].filter(isOther)
      return hasPrice || isQuestion || others.some((it) => /\p{L}/u.test(it.textContent))
    },
    /** @type {(element: Element, row: Node[]) => boolean} */
    isInRow: (element, row) => [element, ...boxesAround(element)].some((it) => row.includes(it)),
    /** Only these count as controls from now on. @param {{node: Element, element: {role: string, name: string}}[]} controls */
    countKinds(controls) {
      counts.clear()
      for (const { node, element } of controls) {
        const kind = kindOf(element)
        const count = counts.get(kind) ?? new WeakMap()
        kinds.set(node, kind)
        names.set(node, element.name)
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
      // The control's own label says no more than its name.
      const hasWords = (/** @type {Element} */ box) => !['', names.get(control)].includes(textsOf(control, [box]))
      if (!hasOthers(control, [control])) {
        const row = own.find((it) => (it.matches(LIST_ROW) || isQuestion(it)) && isShort(it) && hasWords(it))
        return row ? [row] : []
      }
      const box = own.findLast((it) => it.matches(LIST_ROW) || isShort(it)) ?? control
      if (hasWords(box)) return [box]

      // The control shares its row with others of the kind, as icons without a name do.
      const shared = boxesAround(control).filter((it) => isShort(it) && hasOthers(control, [it]) && hasWords(it))
      const listRow = shared.find((it) => it.matches(LIST_ROW))
      if (listRow) return [listRow]
      // A row without a box of its own lies between two of the kind.
      /** @type {(side: 'previousSibling' | 'nextSibling') => Node[]} */
      const beside = (side) => {
        const nodes = []
        for (let it = box[side]; it && !count?.has(it); it = it[side]) nodes.push(it)
        return nodes
      }
      const between = [...beside('previousSibling').reverse(), box, ...beside('nextSibling')]
      if (textsOf(control, between) !== '') return between
      // Their row ends where more of them come in.
      const row = shared.findLast((it) => count?.get(it) === count?.get(shared[0] ?? it))
      return row ? [row] : between
    },
    /**
     * The prices in the control's name or row, or else the nearest, and the nearest total: a charge for delivery may stand
     * between it and the button.
     * @type {(control: Element, words: string) => Price[]}
     */
    pricesOf(control, words) {
      const own = pricesIn(words)
      if (own.length > 0) return [{ read: pricesIn, amounts: own }]
      /** @type {Price[]} */
      const found = []
      let readers = [pricesIn, totalsIn]
      for (let box = parentOf(control); box && readers.length > 0; box = parentOf(box)) {
        const text = textInShort(box)
        if (text === undefined) break
        for (const read of readers) {
          const amounts = read(text)
          if (amounts.length > 0) found.push({ box, read, amounts })
        }
        readers = readers.filter((read) => !found.some((it) => it.read === read))
      }
      return found
    },
    /**
     * Whether they all stand where they did. What has come since doesn't count, such as recommendations.
     * @type {(prices: Price[], words: string) => boolean}
     */
    haveStayed: (prices, words) =>
      prices.every(({ box, read, amounts }) =>
        allStillIn(amounts, read(box ? (textInShort(box, 20 * LIMIT) ?? '') : words)),
      ),
  }
}

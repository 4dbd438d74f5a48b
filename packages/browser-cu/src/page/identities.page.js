/** @typedef {{role: string, name: string}} Named */

/**
 * Numbers the controls of one document. A number stands for an element with one role and name, in a row that still says
 * what it said: pages reuse elements, so when the first order of a list goes, its button may become that of the second.
 * @param {object} tools
 * @param {(node: Node) => Element | null} tools.parentOf
 * @param {(node: Node, enough: number, isSkipped?: (element: Element) => boolean) => string} tools.textIn
 * @param {(element: Element) => Named} tools.describe
 * @param {typeof import('@assistant/domain/countdown').withEarlierTimes} tools.withEarlierTimes
 */
export default function createIdentities({ parentOf, textIn, describe, withEarlierTimes }) {
  const LIST_ROW = 'li, tr, [role=row], [role=listitem]'
  /** What says more is rather a part of the page than a row. */
  const ROW_LIMIT = 1000
  /** As much of its row comes with a control's name. */
  const SUMMARY_LIMIT = 60
  /** What changes later has nothing to do with the step. */
  const STEP_MS = 5000

  /**
   * What a control and its row say: `around` is all of the row, `words` leaves out the buttons that other rows have too.
   * @typedef {Named & {element: Element, row: Node[], around: string, words: string, address?: string}} Sight
   */
  /** `at`: when it said so. @typedef {Sight & {id: number, at: number, isOneOfMany: boolean}} Identity */

  /** @type {WeakMap<Element, Identity>} */
  const identities = new WeakMap()
  /** Those of the last list. @type {Map<number, Element>} */
  let listed = new Map()
  /** Who said what in the last list. @type {Map<string, Element>} */
  let said = new Map()
  let lastId = 0
  /** @type {{element: Element, fills: boolean, at: number} | undefined} */
  let lastStep

  /** Of one kind are the controls with the same role and name, whatever figures it has. @type {WeakMap<Node, string>} */
  const kinds = new WeakMap()
  /** How many of each kind lie in an element. @type {Map<string | undefined, Map<Node, number>>} */
  const counts = new Map()

  /** @param {{node: Element, element: Named}[]} controls */
  function countKinds(controls) {
    counts.clear()
    for (const { node, element } of controls) {
      const kind = `${element.role} ${element.name.replace(/[\d\s:]+/g, '') || element.name}`
      const count = counts.get(kind) ?? new Map()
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

  /** @type {(nodes: Node[], enough: number, isSkipped?: (element: Element) => boolean) => string} */
  const textOf = (nodes, enough, isSkipped) => {
    const texts = nodes.map((node) => (node.isConnected ? textIn(node, enough, isSkipped) : ''))
    return texts.join(' ').replace(/\s+/g, ' ').trim()
  }

  /** @type {(control: Element, row: Node[]) => string} */
  function wordsAround(control, row) {
    // Links and boxes may name the thing that the row is about, which can be there twice.
    const isCommon = (/** @type {Element} */ it) =>
      kinds.has(it) && !/^(link|generic) /.test(kinds.get(it) ?? '') && hasOthers(it, row)
    return textOf(row, ROW_LIMIT, (it) => it === control || isCommon(it))
  }

  /**
   * What belongs to this control and to no other of its kind. One that has no other has a row only in a list.
   * @type {(control: Element, name: string) => Node[]}
   */
  function rowOf(control, name) {
    const count = counts.get(kinds.get(control))
    const own = boxesAround(control).filter((box) => (count?.get(box) ?? 1) === 1)
    const isListRow = (/** @type {Element} */ box) => box.matches(LIST_ROW)
    const isShort = (/** @type {Element} */ box) => (box.textContent ?? '').length <= ROW_LIMIT
    const hasWords = (/** @type {Element} */ box) => wordsAround(control, [box]) !== ''
    if (!hasOthers(control, [control])) {
      const row = own.find((box) => isListRow(box) && isShort(box) && hasWords(box))
      return row ? [row] : []
    }
    const box = own.findLast((it) => isListRow(it) || isShort(it)) ?? control
    if (hasWords(box)) return [box]
    // A row without a box of its own lies between two of the kind.
    /** @type {(side: 'previousSibling' | 'nextSibling') => Node[]} */
    const beside = (side) => {
      const nodes = []
      for (let it = box[side]; it && !count?.has(it); it = it[side]) nodes.push(it)
      return nodes
    }
    return name ? [...beside('previousSibling').reverse(), box, ...beside('nextSibling')] : []
  }

  /** @type {(element: Element, named?: Named) => Sight} */
  function look(element, { role, name } = describe(element)) {
    const known = identities.get(element)?.row ?? []
    const row = isInRow(element, known) ? known : rowOf(element, name)
    const around = textOf(row, 2 * ROW_LIMIT)
    return { element, role, name, row, around, words: wordsAround(element, row), address: addressOf(element) }
  }

  /** Where a link leads tells it from others even in a row whose figures never rest. @param {Element} element */
  function addressOf(element) {
    if (!(element instanceof HTMLAnchorElement) || !/^https?:/.test(element.protocol)) return undefined
    const [address] = element.href.split('#')
    return address === document.URL.split('#')[0] ? undefined : address
  }

  /** An address that several of a kind have may lead anywhere. @param {Sight[]} sights */
  function dropCommonAddresses(sights) {
    const alike = Map.groupBy(sights, ({ element, address }) => `${kinds.get(element)} ${address}`)
    for (const some of alike.values()) if (some.length > 1) for (const sight of some) sight.address = undefined
  }

  /** @param {Sight} sight */
  const allOf = ({ role, name, around }) => `${role} ${name} ${around}`

  /** @type {(now: string, then: string, known: Identity) => string} */
  const setBack = (now, then, { at }) => withEarlierTimes(now, then, Date.now() - at)

  /** @type {(known: Identity, now: Sight, saying?: Map<string, Element>) => boolean} */
  const isStill = (known, now, saying) =>
    now.role === known.role && setBack(now.name, known.name, known) === known.name && isInSameRow(known, now, saying)

  /**
   * Whether its row still says what it said. `saying` is what each of the listed controls says now.
   * @type {(known: Identity, now: Sight, saying?: Map<string, Element>) => boolean}
   */
  function isInSameRow(known, now, saying = said) {
    const { element } = known
    if (allOf(now) === allOf(known) || (known.address && now.address === known.address)) return true
    // Another had what this one has now, or has what this one had.
    const isOthers = (/** @type {Element | undefined} */ by) => by !== undefined && by !== element
    if (isOthers(said.get(allOf(now))) || isOthers(saying.get(allOf(known)))) return false
    if (isByOurStep(known, now)) return true
    if (!known.words) return known.isOneOfMany || !hasOthers(element, [element])
    // Under the pointer a row often says more.
    const words = setBack(now.around, known.words, known).split(' ')
    let next = 0
    return known.words.split(' ').every((word) => {
      next = words.indexOf(word, next) + 1
      return next > 0
    })
  }

  /**
   * Whether the step under way explains what has changed. What is filled in changes sums and messages beside it; "+"
   * changes figures. Any other change after a click may mean that the row is gone, and the next one in its place.
   * @type {(known: Identity, now: Sight) => boolean}
   */
  function isByOurStep(known, now) {
    if (!lastStep || Date.now() - lastStep.at > STEP_MS || !isInRow(lastStep.element, known.row)) return false
    return lastStep.fills || now.words.replace(/\d+/g, '') === known.words.replace(/\d+/g, '')
  }

  /** Words that came later, such as those under the pointer, don't count. @type {(known: Identity, now: Sight) => Identity} */
  function follow(known, now) {
    const saysMore = setBack(now.words, known.words, known) !== known.words && !now.address && !isByOurStep(known, now)
    return saysMore ? { ...known, around: now.around } : { ...known, ...now, at: Date.now() }
  }

  /** @type {(name: string, sight: Pick<Identity, 'row' | 'words' | 'isOneOfMany'>) => string} */
  function withRow(name, { isOneOfMany, row, words }) {
    if (!isOneOfMany || row.length !== 1 || !words) return name
    const half = SUMMARY_LIMIT / 2
    const summary = words.length > SUMMARY_LIMIT ? `${words.slice(0, half)}…${words.slice(-half)}` : words
    return `${name}〔${summary.replace(/[〔〕]/g, ' ').toWellFormed()}〕`
  }

  /** The name with which it is listed, or would be. @type {(element: Element, named?: Named) => string} */
  function labelOf(element, named = describe(element)) {
    const known = identities.get(element)
    const now = look(element, named)
    const sight = known && isInSameRow(known, now) ? known : { ...now, isOneOfMany: known?.isOneOfMany ?? true }
    return withRow(named.name, sight)
  }

  return {
    /**
     * Numbers these controls, and those alone. Where several have the same name, each also names its row.
     * @template {{node: Element, element: Named}} Control
     * @param {Control[]} controls
     */
    list(controls) {
      countKinds(controls)
      const sights = controls.map((control) => ({ control, now: look(control.node, control.element) }))
      dropCommonAddresses(sights.map(({ now }) => now))
      const saying = new Map(sights.map(({ now }) => [allOf(now), now.element]))
      listed = new Map()
      const numbered = sights.map(({ control, now }) => {
        const { element } = now
        const known = identities.get(element)
        // Also once the others are gone.
        const isOneOfMany = known?.isOneOfMany || hasOthers(element, [element])
        const identity =
          known && isStill(known, now, saying)
            ? follow(known, now)
            : { ...now, id: ++lastId, at: Date.now(), isOneOfMany }
        identities.set(element, identity)
        listed.set(identity.id, element)
        return { ...control, id: identity.id, name: withRow(now.name, identity) }
      })
      said = saying
      return numbered
    },
    /** @param {number} id */
    find(id) {
      const element = listed.get(id)
      const known = element?.isConnected && identities.get(element)
      return known && isStill(known, look(known.element)) ? known.element : null
    },
    /** The name alone, without its row. @param {Element} element */
    listedName: (element) => identities.get(element)?.name ?? '',
    labelOf,
    /**
     * Names what a click on a listed element would work, if that isn't what was listed. `worked` is what lies there now.
     * @type {(element: Element, worked: string[]) => string | undefined}
     */
    otherThanListed(element, worked) {
      const known = identities.get(element)
      const other = known && worked.find((words) => !known.name.includes(setBack(words, known.name, known)))
      return other ?? (known && isInSameRow(known, look(element)) ? undefined : labelOf(element))
    },
    /** A step is about to act on the element. @type {(element: Element, fills: boolean) => void} */
    noteStep(element, fills) {
      lastStep = { element, fills, at: Date.now() }
    },
  }
}

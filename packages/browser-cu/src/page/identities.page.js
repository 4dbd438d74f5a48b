/**
 * Numbers the controls of one document. A number stands for one control of one thing, as same-thing.ts has it. But at
 * each list another price makes another number, so that no approval covers it.
 * @param {object} tools
 * @param {(node: Node, enough: number, isSkipped?: (element: Element) => boolean) => string} tools.textIn
 * @param {(element: Element) => {role: string, name: string}} tools.describe
 * @param {ReturnType<typeof import('./rows.page.js').default>} tools.rows
 * @param {ReturnType<typeof import('./same-thing.ts').createSameThing>} tools.sameThing
 * @param {ReturnType<typeof import('@assistant/domain/prices').createPrices>} tools.prices
 * @param {typeof import('@assistant/domain/yes').isYes} tools.isYes
 */
export default function createIdentities({ textIn, describe, rows, sameThing, prices: { pricesIn }, isYes }) {
  const QUOTE_LIMIT = 60
  /** An approval is for all that a question says, such as the date and time of a show. */
  const QUESTION_LIMIT = 200
  const REMINDER_LIMIT = 20

  /** @typedef {import('./same-thing.ts').Sight & {row: Node[], prices: ReturnType<typeof rows.pricesOf>}} Sight */
  /** @typedef {Sight & {id: number, at: number, label: string, isOneOfMany: boolean}} Identity */

  /** @type {WeakMap<Element, Identity>} */
  const identities = new WeakMap()
  /** The controls of the last list by their ids. @type {Map<number, Element>} */
  let listed = new Map()
  let last = sameThing.among([])
  let lastId = 0
  /** Our own step since the last list, if there was one. What changes later has nothing to do with it. @type {{element: Element, fills: boolean} | undefined} */
  let step

  /** @type {(element: Element, named?: {role: string, name: string}) => Sight} */
  function look(element, { role, name } = describe(element)) {
    const known = identities.get(element)?.row ?? []
    const row = rows.isInRow(element, known) ? known : rows.rowOf(element)
    const says = rows.textsOf(element, row)
    return { role, name, row, says, prices: rows.pricesOf(element, wordsOf({ name, says })) }
  }

  /** @param {{name: string, says: string}} sight */
  const wordsOf = ({ name, says }) => `${name}\n${says}`

  /** @type {(known: Identity, now: Sight) => boolean} */
  const costsTheSame = (known, now) => rows.haveStayed(known.prices, wordsOf(now))

  /**
   * Whether our own step explains what has changed. It may move prices; what is filled in, also words.
   * @type {(known: Identity, now: Sight) => boolean}
   */
  function isByOurStep(known, now) {
    if (!step || (known.row.length > 0 && !rows.isInRow(step.element, known.row))) return false
    return step.fills ? last.isSameAfterFilling(known, now) : last.isSame(known, now)
  }

  /** Prices that have come are held to from now on, like the old ones. @type {(known: Identity, now: Sight) => Sight['prices']} */
  function followPrices(known, now) {
    if (!costsTheSame(known, now)) return now.prices
    const isKnown = (/** @type {Sight['prices'][number]} */ { box, amounts }) =>
      known.prices.some((it) => it.box === box && it.amounts.join() === amounts.join())
    return [...known.prices, ...now.prices.filter((price) => !isKnown(price))]
  }

  /** Words that came later, such as those under the pointer, don't count. @type {(known: Identity, now: Sight) => Identity} */
  function follow(known, now) {
    const saysMore = now.says.split('\n').length > known.says.split('\n').length
    const prices = followPrices(known, now)
    return { ...known, ...now, prices, ...(saysMore ? { says: known.says } : { at: Date.now() }) }
  }

  /**
   * How many characters of its row come with a control's name. `isToldAlready`: the list has quoted the row.
   * `saysNames`: the row's words are but the names of other controls.
   * @type {(row: Node[], isOneOfMany: boolean, about?: {isToldAlready: boolean, saysNames: boolean}) => number}
   */
  function quoteLimit(
    [box, ...more],
    isOneOfMany,
    { isToldAlready, saysNames } = { isToldAlready: false, saysNames: false },
  ) {
    if (!(box instanceof Element) || more.length > 0) return 0
    if (rows.isQuestion(box) && !saysNames) return QUESTION_LIMIT
    if (!isOneOfMany) return 0
    return isToldAlready || saysNames ? REMINDER_LIMIT : QUOTE_LIMIT
  }

  /** @param {string} text */
  const tidy = (text) => text.replace(/[\s〔〕]+/g, ' ').trim()

  /** No price is left out: approvals show it. @type {(text: string, telling: string, limit: number) => string} */
  function shortened(text, telling, limit) {
    const prices = [...new Set(pricesIn(text))]
    const words = tidy(prices.reduce((rest, price) => rest.replaceAll(price, ' '), telling || text))
    const isCut = words.length > limit
    return [isCut ? `${words.slice(0, limit / 2)}…${words.slice(-limit / 2)}` : words, ...prices].join(' ').trim()
  }

  /** Its row, or of a longer one what no other says. @type {(element: Element, sight: Sight, limit: number) => string} */
  function rowQuote(element, sight, limit) {
    const [box] = sight.row
    if (!box || limit === 0) return ''
    const text = tidy(textIn(box, 2 * rows.LIMIT, rows.isNoWordOf(element, sight.row)))
    if (limit !== REMINDER_LIMIT && text.length <= limit) return text
    const telling = last.tellingTexts(sight).filter((it) => text.includes(it))
    return shortened(text, telling.join(' '), limit)
  }

  /**
   * What a bare yes agrees to where it has no row, but for the names of other controls. Adds to `wordless` the boxes that
   * hold nothing else.
   * @type {(element: Element, wordless: WeakSet<Element>) => string}
   */
  function questionQuote(element, wordless) {
    const isSkipped = (/** @type {Element} */ it) => it === element || (rows.isControl(it) && !it.contains(element))
    for (const box of rows.boxesWithQuestion(element).filter((it) => !wordless.has(it))) {
      const text = tidy(textIn(box, 2 * rows.LIMIT, isSkipped))
      if (!text) {
        wordless.add(box)
        continue
      }
      if (!rows.asks(box, text, element)) return ''
      return text.length > QUESTION_LIMIT ? shortened(text, '', QUESTION_LIMIT) : text
    }
    return ''
  }

  /** The name, and in 〔…〕 what the control is for. @type {(element: Element, sight: Sight, limit: number, wordless?: WeakSet<Element>) => string} */
  function labelOf(element, sight, limit, wordless = new WeakSet()) {
    const [box] = sight.row
    const row = rowQuote(element, sight, limit)
    const agrees = isYes(sight.name)
    if (agrees && box instanceof Element && rows.isQuestion(box) && !rows.asks(box, row, element)) return sight.name
    const quote = row || (agrees ? questionQuote(element, wordless) : '')
    return quote ? `${sight.name}〔${quote.toWellFormed()}〕` : sight.name
  }

  return {
    /**
     * Numbers these controls, and those alone. Where several have the same name, each also names its row.
     * @template {{node: Element, element: {role: string, name: string}}} Control
     * @param {Control[]} controls
     */
    list(controls) {
      rows.countKinds(controls)
      const numbered = controls.map(({ node, element }) => {
        const known = identities.get(node)
        const now = look(node, element)
        // It stays one of many once the others are gone.
        const isOneOfMany = known?.isOneOfMany || rows.hasOthers(node, [node])
        const isKnown = known && ((last.isSame(known, now) && costsTheSame(known, now)) || isByOurStep(known, now))
        return { ...(isKnown ? follow(known, now) : { ...now, id: ++lastId, at: Date.now() }), isOneOfMany }
      })
      last = sameThing.among(numbered)
      step = undefined
      listed = new Map()
      const names = new Set(controls.map(({ element }) => element.name))
      const quoted = new Set()
      // Looked through once: on a page of icons, each yes would search it all.
      const wordless = new WeakSet()
      return controls.map((control, at) => {
        const identity = /** @type {typeof numbered[number]} */ (numbered[at])
        const [box] = identity.row
        const limit = quoteLimit(identity.row, identity.isOneOfMany, {
          isToldAlready: quoted.has(box),
          saysNames: identity.says.split('\n').every((text) => names.has(text)),
        })
        const label = labelOf(control.node, identity, limit, wordless)
        if (label !== identity.name) quoted.add(box)
        identities.set(control.node, { ...identity, label })
        listed.set(identity.id, control.node)
        return { ...control, id: identity.id, name: label }
      })
    },
    /** @param {number} id */
    find(id) {
      const element = listed.get(id)
      const known = element?.isConnected && identities.get(element)
      const now = known && look(element)
      if (!now || !last.isSame(known, now)) return null
      identities.set(element, { ...known, name: now.name })
      return element
    },
    /** The name alone, without its row. @param {Element} element */
    nameOf: (element) => identities.get(element)?.name ?? '',
    /** The name with which it is listed, or would be. @type {(element: Element, named: {role: string, name: string}) => string} */
    labelOf(element, named) {
      const known = identities.get(element)
      const now = look(element, named)
      if (known && last.isSame(known, now)) return known.label
      return labelOf(element, now, quoteLimit(now.row, known?.isOneOfMany ?? true))
    },
    /**
     * Names what a click on an element that was just found would work, if that isn't what was listed. `worked` is what
     * lies there now. An approval is for the price, too.
     * @type {(element: Element, worked: string[], isApproved: boolean) => string | undefined}
     */
    otherThanFound(element, worked, isApproved) {
      const known = identities.get(element)
      if (!known) return undefined
      const other = worked.find((words) => !sameThing.hadInName(known, words))
      if (other !== undefined) return other
      const now = look(element)
      if (last.isInSameRow(known, now) && (!isApproved || costsTheSame(known, now))) return undefined
      const label = labelOf(element, now, quoteLimit(now.row, known.isOneOfMany))
      return [label, ...now.prices.flatMap(({ amounts }) => amounts)].join('，')
    },
    /** A step is about to act on the element. @type {(element: Element, fills: boolean) => void} */
    noteStep(element, fills) {
      step = { element, fills }
    },
  }
}

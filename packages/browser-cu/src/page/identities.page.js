/**
 * Numbers the controls of one document. A number stands for one control of one thing, as same-thing.ts has it. But at
 * each list another price makes another number, so that no approval covers it.
 * @param {object} tools
 * @param {(node: Node, enough: number, isSkipped?: (element: Element) => boolean) => string} tools.textIn
 * @param {(element: Element) => {role: string, name: string}} tools.describe
 * @param {ReturnType<typeof import('./rows.page.js').default>} tools.rows
 * @param {ReturnType<typeof import('./same-thing.ts').createSameThing>} tools.sameThing
 */
export default function createIdentities({ textIn, describe, rows, sameThing }) {
  /** As much of its row comes with a control's name. */
  const SUMMARY_LIMIT = 60

  /** `prices`: absent if they tick. @typedef {import('./same-thing.ts').Sight & {row: Node[], prices?: string}} Sight */
  /** @typedef {Sight & {id: number, at: number, label: string, isOneOfMany: boolean}} Identity */

  /** @type {WeakMap<Element, Identity>} */
  const identities = new WeakMap()
  /** Those of the last list. @type {Map<number, Element>} */
  let listed = new Map()
  let last = sameThing.among([])
  let lastId = 0
  /** Since the last list. What changes later has nothing to do with it. @type {{element: Element, fills: boolean} | undefined} */
  let step

  /** @type {(element: Element, named?: {role: string, name: string}) => Sight} */
  function look(element, { role, name } = describe(element)) {
    const known = identities.get(element)?.row ?? []
    const row = rows.isInRow(element, known) ? known : rows.rowOf(element)
    const says = rows.textsOf(element, row)
    return { role, name, row, says, prices: rows.pricesOf(element, `${name}\n${says}`).join() }
  }

  /**
   * Whether our own step explains what has changed. It may move prices; what is filled in, also words.
   * @type {(known: Identity, now: Sight) => boolean}
   */
  function isByOurStep(known, now) {
    if (!step || (known.row.length > 0 && !rows.isInRow(step.element, known.row))) return false
    return step.fills ? last.isSameAfterFilling(known, now) : last.isSame(known, now)
  }

  /** Words that came later, such as those under the pointer, don't count. @type {(known: Identity, now: Sight) => Identity} */
  function follow(known, now) {
    const saysMore = now.says.split('\n').length > known.says.split('\n').length
    return { ...known, ...now, ...(saysMore ? { says: known.says } : { at: Date.now() }) }
  }

  /** @type {(element: Element, sight: Sight, isOneOfMany: boolean) => string} */
  function labelOf(element, { name, row }, isOneOfMany) {
    const [box, ...more] = row
    const isQuoted = box instanceof Element && more.length === 0 && (isOneOfMany || rows.isQuestion(box))
    const text = isQuoted
      ? textIn(box, 2 * rows.LIMIT, rows.isNoWordOf(element, row))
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
     * @template {{node: Element, element: {role: string, name: string}}} Control
     * @param {Control[]} controls
     */
    list(controls) {
      rows.countKinds(controls)
      const numbered = controls.map((control) => {
        const { node, element } = control
        const known = identities.get(node)
        const now = look(node, element)
        // Also once the others are gone.
        const isOneOfMany = known?.isOneOfMany || rows.hasOthers(node, [node])
        const isKnown = known && ((now.prices === known.prices && last.isSame(known, now)) || isByOurStep(known, now))
        const identity = isKnown ? follow(known, now) : { ...now, id: ++lastId, at: Date.now() }
        return { control, identity: { ...identity, isOneOfMany, label: labelOf(node, now, isOneOfMany) } }
      })
      for (const { control, identity } of numbered) identities.set(control.node, identity)
      listed = new Map(numbered.map(({ control, identity }) => [identity.id, control.node]))
      last = sameThing.among(numbered.map(({ identity }) => identity))
      step = undefined
      return numbered.map(({ control, identity }) => ({ ...control, id: identity.id, name: identity.label }))
    },
    /** @param {number} id */
    find(id) {
      const element = listed.get(id)
      const known = element?.isConnected && identities.get(element)
      const now = known && look(element)
      if (!now || !last.isSame(known, now)) return null
      // A price that has moved by itself may do so again. Any other mustn't under the pointer.
      const prices = now.prices === known.prices ? now.prices : undefined
      identities.set(element, { ...known, name: now.name, prices })
      return element
    },
    /** The name alone, without its row. @param {Element} element */
    nameOf: (element) => identities.get(element)?.name ?? '',
    /** The name with which it is listed, or would be. @type {(element: Element, named: {role: string, name: string}) => string} */
    labelOf(element, named) {
      const known = identities.get(element)
      const now = look(element, named)
      return known && last.isSame(known, now) ? known.label : labelOf(element, now, known?.isOneOfMany ?? true)
    },
    /**
     * Names what a click on an element that was just found would work, if that isn't what was listed. `worked` is what
     * lies there now.
     * @type {(element: Element, worked: string[]) => string | undefined}
     */
    otherThanFound(element, worked) {
      const known = identities.get(element)
      if (!known) return undefined
      const other = worked.find((words) => !sameThing.hadInName(known, words))
      if (other !== undefined) return other
      const now = look(element)
      const costsTheSame = known.prices === undefined || now.prices === known.prices
      if (costsTheSame && last.isInSameRow(known, now)) return undefined
      return [labelOf(element, now, known.isOneOfMany), now.prices].filter(Boolean).join('，')
    },
    /** A step is about to act on the element. @type {(element: Element, fills: boolean) => void} */
    noteStep(element, fills) {
      step = { element, fills }
    },
  }
}

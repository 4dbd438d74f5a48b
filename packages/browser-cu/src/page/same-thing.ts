/**
 * Whether a control is still what was listed, by its words alone. Pages reuse elements: when the first order of a list
 * goes, its button may become that of the second. Of a row counts what no other row says. The rest may change, and
 * figures may tick, unless they alone tell the rows apart.
 */
import type { withEarlierTimes } from '@assistant/domain/countdown'

/** What a control and its row say. */
export interface Sight {
  role: string
  name: string
  /** Each text of the row on a line. */
  says: string
}

interface Listed extends Sight {
  id: number
  /** When it was seen to say so. */
  at: number
  /** Controls of one row have the same first member. */
  row: readonly unknown[]
}

/** Pages get it as text, so it uses no other name of this file. */
export function createSameThing(earlierTimes: typeof withEarlierTimes) {
  /**
   * What may tick: no number of an order, which is longer, nor one of a train or a model ("G7311"), nor a date or a seat.
   * "余 8 座" counts them.
   */
  const FIGURE = /[-+−]?(?<![\da-z])\d{1,4}([.,]\d{1,4})*(?!\d|(?<![余剩] ?\d{1,4}) ?[年月日号排座])/gi

  const withoutFigures = (text: string) => text.replace(FIGURE, '#')

  /** Of one kind are the controls with the same role and name, whatever figures it has. */
  const kindOf = ({ role, name }: Pick<Sight, 'role' | 'name'>) => `${role} ${name.replace(/[\d\s:]+/g, '') || name}`

  const allOf = ({ role, name, says }: Sight) => `${role} ${name}\n${says}`

  const setBack = ({ at }: Listed, now: string, then: string) => earlierTimes(now, then, Date.now() - at)

  /** What a control's row says, the same but for figures only once, and marked with its kind. */
  const sayingsOf = (sight: Sight) =>
    [...new Map(sight.says.split('\n').map((text) => [withoutFigures(text), text]))].map(([plain, text]) => ({
      ...{ plain, text },
      key: `${kindOf(sight)}\n${plain}`,
    }))

  /** Compares by what that list tells apart. */
  function among(listed: Listed[]) {
    /** Which of them said what. */
    const said = new Map(listed.map((it) => [allOf(it), it.id]))
    /** Which rows say it, by the kind of control. */
    const sayings = new Map<string, Set<unknown>>()
    for (const it of listed) {
      for (const { key } of sayingsOf(it)) sayings.set(key, (sayings.get(key) ?? new Set()).add(it.row[0]))
    }

    /** Whether another had what this one has now. */
    const isOthers = (known: Listed, now: Sight) =>
      allOf(now) !== allOf(known) && (said.get(allOf(now)) ?? known.id) !== known.id

    /** What no other row says, apart from the figures. Nothing if these alone tell it. */
    const tellingOf = (known: Sight) => sayingsOf(known).filter(({ key }) => (sayings.get(key)?.size ?? 0) <= 1)

    function isNamedAlike(known: Listed, now: Sight): boolean {
      const plain = tellingOf(known).length > 0 ? withoutFigures : String
      return now.role === known.role && plain(setBack(known, now.name, known.name)) === plain(known.name)
    }

    function isInSameRow(known: Listed, now: Sight): boolean {
      if (isOthers(known, now) || (!known.says && now.says)) return false
      const telling = tellingOf(known).map(({ plain }) => plain)
      const texts = setBack(known, now.says, known.says)
      const present = new Set((telling.length > 0 ? withoutFigures(texts) : texts).split('\n'))
      return (telling.length > 0 ? telling : known.says.split('\n')).every((text) => present.has(text))
    }

    return {
      /** The texts by which its row can be told from the others. */
      tellingTexts: (known: Sight) => tellingOf(known).map(({ text }) => text),
      isInSameRow,
      isSame: (known: Listed, now: Sight) => isNamedAlike(known, now) && isInSameRow(known, now),
      /** What is filled in may also change the row's words, but not into those of another. */
      isSameAfterFilling: (known: Listed, now: Sight) => isNamedAlike(known, now) && !isOthers(known, now),
    }
  }

  return {
    kindOf,
    among,
    /** Whether the words were part of its name, where countdowns may have gone on. */
    hadInName: (known: Listed, words: string) => known.name.includes(setBack(known, words, known.name)),
  }
}

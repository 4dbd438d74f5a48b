import { sha256Hex } from '#core/util/hash.ts'

/** The same for texts that differ only in case, punctuation, spacing or width. A text without words has none. */
export function wordsKey(text: string): string | undefined {
  const words = text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\p{P}\p{S}\p{Z}\s]/gu, '')
  return words ? sha256Hex(words) : undefined
}

/** What bars a text from being learned again: the same with 「（健康）」 at its end, which not every writer sets. */
export function forgottenKey(text: string): string | undefined {
  return wordsKey(text.replace(/（健康）\s*$/, ''))
}

const RUNS = /(\p{Script=Han}+)|(?:(?!\p{Script=Han})[\p{L}\p{N}])+/gu

/**
 * What a text is found by. Chinese has no spaces, so every piece of up to three characters counts as a word.
 * With `among`, only the words that it has: a pasted book has millions, which would take seconds to collect.
 */
export function wordsOf(text: string, among?: Pick<Set<string>, 'has'>): Set<string> {
  const words = new Set<string>()
  const add = (word: string) => {
    if (!among || among.has(word)) words.add(word)
  }
  for (const [run, han] of text.toLowerCase().matchAll(RUNS)) {
    if (!han) {
      if (run.length > 1) add(run)
      continue
    }
    let [last, lastTwo] = ['', '']
    for (const character of han) {
      add(character)
      add(last + character)
      add(lastTwo + character)
      lastTwo = last + character
      last = character
    }
  }
  return words
}

/** The text of Word's documents and of slides, whose paragraphs are built alike. */
import { withMarkedStrikes, withoutSeams } from './struck.ts'
import { decodeEntities, elements, withoutElements, type XmlElement } from './xml.ts'

/** What stands for a character. */
const MARKS = new Map([
  ['w:tab', '\t'],
  ['a:tab', '\t'],
  ['w:br', '\n'],
  ['a:br', '\n'],
  ['w:noBreakHyphen', '-'],
])

/** What Word's "Insert symbol" takes from a font of signs, by the last two digits of its code. */
const SIGNS: Record<string, Record<string, string>> = {
  Symbol: {
    A3: '≤',
    AE: '→',
    B0: '°',
    B1: '±',
    B3: '≥',
    B4: '×',
    B8: '÷',
    B9: '≠',
    BB: '≈',
    '44': 'Δ',
    '57': 'Ω',
    '61': 'α',
    '62': 'β',
    '66': 'φ',
    '6D': 'μ',
    '70': 'π',
  },
  Wingdings: { '6F': '□', A8: '□', FB: '✗', FC: '✓', FD: '☒', FE: '☑' },
  'Wingdings 2': { '4F': '✗', '50': '✓', '51': '☒', '52': '☑', A3: '□' },
}

/**
 * The paragraphs that aren't blank. Word's elements begin with "w:", those of slides with "a:". A text box is stored
 * once more for old programs ("mc:Fallback"), and a word's pinyin beside it ("w:rt").
 */
export function* paragraphs(xml: string, prefix: 'w' | 'a'): Generator<string> {
  for (const piece of withMarkedStrikes(withoutElements(xml, 'mc:Fallback'), `${prefix}:`).split(`</${prefix}:p>`)) {
    let text = ''
    for (const { name, content, attributes } of elements(piece, `${prefix}:t`, 'w:rt', 'w:sym', ...MARKS.keys())) {
      const mark = name === 'w:sym' ? signOf(attributes) : MARKS.get(name)
      if (mark) text += mark
      else if (name !== 'w:rt' && !content.includes('<')) text += decodeEntities(content)
    }
    if (text.trim()) yield withoutSeams(text.trimEnd())
  }
}

function signOf(symbol: XmlElement['attributes']): string | undefined {
  return SIGNS[symbol.get('w:font') ?? '']?.[symbol.get('w:char')?.slice(-2).toUpperCase() ?? '']
}

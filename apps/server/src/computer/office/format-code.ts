/** Takes a spreadsheet's number format, such as `#,##0.00;[Red](#,##0.00)`, apart. */

export interface Token {
  kind: DateKind | 'text' | 'colour' | 'ampm' | 'general' | 'fraction' | 'digits' | 'percent'
  text: string
}

/** Those in brackets are the time that has elapsed, which doesn't start again after a day, an hour or a minute. */
const TIME_KINDS = ['h', 'minute', 's', '[h]', '[m]', '[s]'] as const
const DATE_KINDS = ['y', 'm', 'd', 'a', ...TIME_KINDS] as const

type DateKind = (typeof DATE_KINDS)[number]

export const isTime = (token: Token) => TIME_KINDS.some((kind) => kind === token.kind)
export const isDateOrTime = (token: Token) => DATE_KINDS.some((kind) => kind === token.kind)

const MAX_SECTIONS = 4
const COLOUR = /^(black|blue|cyan|green|magenta|red|white|yellow|color\s*\d+)$/i
const CONDITION = /^(?:\[[^\]]*\])*?\[(<=|>=|<>|<|>|=)\s*(-?\d+(?:\.\d+)?)\]/

/** Sections for positive numbers, for negative ones, for zero and for text; or as their conditions say. */
export function formatSections(code: string): string[] {
  const sections = ['']
  for (const [piece] of code.matchAll(/"[^"]*"?|[\\_*].|./gsu)) {
    sections.push(...(piece === ';' ? [''] : [sections.pop() + piece]))
  }
  return sections.slice(0, MAX_SECTIONS)
}

export function sectionCondition(section: string): ((value: number) => boolean) | undefined {
  const [, operator, written] = CONDITION.exec(section) ?? []
  if (!operator) return undefined
  const bound = Number(written)
  return (value) => operator.includes(value < bound ? '<' : value > bound ? '>' : '=')
}

export function formatTokens(section: string): Token[] {
  const tokens: Token[] = []
  for (let rest = section; rest; ) {
    const { written, token } = nextToken(rest, isSeconds(tokens.findLast(isDateOrTime)))
    if (token) tokens.push(token)
    rest = rest.slice(written.length)
  }
  // An "m" is the month, unless it follows hours or comes before seconds.
  const dated = tokens.filter(isDateOrTime)
  for (const [index, token] of dated.entries()) {
    const before = dated[index - 1]?.kind
    if (token.kind === 'm' && (before === 'h' || before === '[h]' || isSeconds(dated[index + 1]))) token.kind = 'minute'
  }
  return tokens
}

/** The first that matches counts. A token's text is what its pattern captures, or else all that it matches. */
const RULES: [RegExp, Token['kind'] | ((captured: string) => Token | undefined)][] = [
  [/^"([^"]*)"?/, 'text'],
  [/^\\(.?)/su, 'text'],
  // Room for the next character, and filling the cell with it.
  [/^_.?/su, () => ({ kind: 'text', text: ' ' })],
  [/^\*.?/su, () => undefined],
  [/^\[(h+)(?:\]|$)/i, '[h]'],
  [/^\[(m+)(?:\]|$)/i, '[m]'],
  [/^\[(s+)(?:\]|$)/i, '[s]'],
  // A currency's symbol, before its locale.
  [/^\[\$([^\]-]*)[^\]]*\]?/, 'text'],
  [/^\[([^\]]*)\]?/, (content) => (COLOUR.test(content) ? { kind: 'colour', text: '' } : undefined)],
  [/^(AM\/PM|A\/P|上午\/下午)/i, 'ampm'],
  [/^(General|@)/i, 'general'],
  [/^y+/i, 'y'],
  [/^m+/i, 'm'],
  [/^d+/i, 'd'],
  // The weekday in Chinese.
  [/^a{3,4}/i, 'a'],
  [/^h+/i, 'h'],
  [/^s+/i, 's'],
  [/^[0#?.,]+/, 'digits'],
  [/^%/, 'percent'],
]

function nextToken(rest: string, afterSeconds: boolean): { written: string; token?: Token } {
  const fraction = afterSeconds && /^\.0+/.exec(rest)?.[0]
  if (fraction) return { written: fraction, token: { kind: 'fraction', text: fraction } }
  for (const [pattern, kind] of RULES) {
    const match = pattern.exec(rest)
    if (!match) continue
    const [written, text = written] = match
    return { written, token: typeof kind === 'string' ? { kind, text } : kind(text) }
  }
  const [character = ''] = rest
  return { written: character, token: { kind: 'text', text: character } }
}

function isSeconds(token: Token | undefined): boolean {
  return token?.kind === 's' || token?.kind === '[s]'
}

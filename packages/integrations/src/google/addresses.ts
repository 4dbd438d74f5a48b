import { ENCODED_WORD } from './decoding.ts'

const QUOTED = /"(?:[^"\\]|\\.)*"?/gs
const TOKEN = new RegExp(String.raw`${QUOTED.source}|<(?:${QUOTED.source}|[^>"])*>?|\\.|[,;]|[^"\\<,;]+`, 'gs')
const LOCAL_CHARACTER = /[\w.!#$%&'*+/=?^`{|}~-]/.source
// An address starts only where a run starts, or a long run without "@" would be read once for each of its characters.
const ADDRESS = new RegExp(`(?<!${LOCAL_CHARACTER})${LOCAL_CHARACTER}+@[A-Za-z0-9.-]+`, 'g')

/**
 * The addresses of a From or To header, in order. Whoever sends a mail chooses its display names and comments freely,
 * so what looks like an address in those is none.
 */
export function parseAddressList(header: string): string[] {
  return mailboxes(withoutComments(header.replace(ENCODED_WORD, ''))).flatMap((tokens) => {
    const bracketed = tokens.filter((token) => token.startsWith('<'))
    const text = (bracketed.length > 0 ? bracketed : tokens).join('')
    return withoutQuotedLocalParts(text).match(ADDRESS) ?? []
  })
}

function mailboxes(header: string): string[][] {
  const all: string[][] = [[]]
  for (const token of header.match(TOKEN) ?? []) {
    if (token === ',' || token === ';') all.push([])
    else all.at(-1)?.push(token)
  }
  return all
}

/** `"boss@corp.com"@evil.com` is a mailbox at evil.com. */
function withoutQuotedLocalParts(mailbox: string): string {
  const lastAt = mailbox.lastIndexOf('@')
  return mailbox.replace(QUOTED, (quoted, start: number) => (lastAt >= start + quoted.length ? ' ' : quoted))
}

/** Comments nest, and a parenthesis in quotes or after a backslash opens none. */
function withoutComments(header: string): string {
  let kept = ''
  let depth = 0
  let quoted = false
  for (const [character] of header.matchAll(/\\?./gs)) {
    if (character === '(' && !quoted) {
      if (depth++ === 0) kept += ' '
    } else if (depth > 0) {
      if (character === ')') depth--
    } else {
      if (character === '"') quoted = !quoted
      kept += character
    }
  }
  return kept
}

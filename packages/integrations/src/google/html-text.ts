import { type DefaultTreeAdapterTypes, defaultTreeAdapter, parseFragment } from 'parse5'

type Node = DefaultTreeAdapterTypes.ChildNode

const names = (list: string) => new Set(list.split(' '))
// A fragment has no head: the parser drops that tag and keeps its title.
const SKIPPED = names('script style head title template noscript iframe object svg math')
const BLOCKS = names(
  'address article aside blockquote div footer form h1 h2 h3 h4 h5 h6 header hr li main ol p pre section table tr ul',
)
const CELLS = names('td th')

/** What a reader would see of an HTML mail, as plain text. */
export function htmlToText(html: string): string {
  const pieces: string[] = []
  // No recursion: the sender chooses how deep the markup is.
  const pending: (Node | string)[] = parseFragment(html).childNodes.toReversed()
  for (let next = pending.pop(); next !== undefined; next = pending.pop()) {
    if (typeof next === 'string') pieces.push(next)
    else if (defaultTreeAdapter.isTextNode(next)) pieces.push(next.value)
    else if (next.nodeName === 'br') pieces.push('\n')
    else if (defaultTreeAdapter.isElementNode(next) && !SKIPPED.has(next.tagName)) {
      const edge = BLOCKS.has(next.tagName) ? '\n' : ''
      pieces.push(edge)
      pending.push(CELLS.has(next.tagName) ? '\t' : edge)
      for (const child of next.childNodes.toReversed()) pending.push(child)
    }
  }
  return pieces
    .join('')
    .replace(/[\t \u00a0]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

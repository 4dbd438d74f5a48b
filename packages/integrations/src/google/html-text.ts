import { type DefaultTreeAdapterTypes, defaultTreeAdapter, parseFragment, type Token, Tokenizer } from 'parse5'

type Node = DefaultTreeAdapterTypes.ChildNode

const names = (list: string) => new Set(list.split(' '))
// A fragment has no head: the parser drops that tag and keeps its title.
const SKIPPED = names('script style title template noscript iframe object svg math')
const BLOCKS = names(
  'address article aside blockquote div footer form h1 h2 h3 h4 h5 h6 header hr li main ol p pre section table tr ul',
)
const CELLS = names('td th')
const STRUCK = names('s strike del')

/** An old price or time would be taken for what holds. */
const STRUCK_START = '（已划掉：'
const STRUCK_END = '）'

/** Browsers stop nesting here too. */
const MAX_DEPTH = 512
/** The parser opens unclosed tags again in each paragraph, so a few kilobytes can make millions of elements. */
const MIN_CHARS_PER_ELEMENT = 4
const SPARE_ELEMENTS = 100

class CostlyMarkupError extends Error {}

/** What a reader would see of an HTML mail, as plain text. Whatever the sender writes, the time grows with its length. */
export function htmlToText(html: string): string {
  const tree = treeOf(html)
  return (tree ? piecesOfTree(tree) : piecesOfTags(html))
    .join('')
    .replaceAll(STRUCK_START + STRUCK_END, '')
    .replace(/[\t \u00a0]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** `undefined` for a tree that is too deep or too large: building it would freeze the server, or fill its memory. */
function treeOf(html: string): Node[] | undefined {
  let depth = 0
  let elementsLeft = html.length / MIN_CHARS_PER_ELEMENT + SPARE_ELEMENTS
  const treeAdapter: typeof defaultTreeAdapter = {
    ...defaultTreeAdapter,
    createElement(...element) {
      if (--elementsLeft < 0) throw new CostlyMarkupError()
      return defaultTreeAdapter.createElement(...element)
    },
    onItemPush() {
      if (++depth > MAX_DEPTH) throw new CostlyMarkupError()
    },
    onItemPop() {
      depth--
    },
  }
  try {
    return parseFragment(html, { treeAdapter }).childNodes
  } catch (error) {
    if (error instanceof CostlyMarkupError) return undefined
    throw error
  }
}

function piecesOfTree(tree: Node[]): string[] {
  const pieces: string[] = []
  const pending: (Node | string)[] = tree.toReversed()
  for (let next = pending.pop(); next !== undefined; next = pending.pop()) {
    if (typeof next === 'string') pieces.push(next)
    else if (defaultTreeAdapter.isTextNode(next)) pieces.push(next.value)
    else if (next.nodeName === 'br') pieces.push('\n')
    else if (defaultTreeAdapter.isElementNode(next) && !SKIPPED.has(next.tagName)) {
      const edge = BLOCKS.has(next.tagName) ? '\n' : ''
      pieces.push(edge)
      pending.push(CELLS.has(next.tagName) ? '\t' : edge)
      if (isStruck(next)) {
        pieces.push(STRUCK_START)
        pending.push(STRUCK_END)
      }
      for (const child of next.childNodes.toReversed()) pending.push(child)
    }
  }
  return pieces
}

const isStruck = ({ tagName, attrs }: DefaultTreeAdapterTypes.Element): boolean =>
  STRUCK.has(tagName) || attrs.some(({ name, value }) => name === 'style' && /line-through/i.test(value))

/** Does without a tree, so only tags that are written count, and none that they imply. */
function piecesOfTags(html: string): string[] {
  const pieces: string[] = []
  let skipping: string | undefined
  const add = (piece: string) => void (skipping || pieces.push(piece))
  const addEdge = (tag: string) => add(tag === 'br' || BLOCKS.has(tag) ? '\n' : CELLS.has(tag) ? '\t' : '')
  const addText = ({ chars }: Token.CharacterToken) => add(chars)
  const ignore = () => {}
  new Tokenizer(
    {},
    {
      onStartTag({ tagName, selfClosing }) {
        if (SKIPPED.has(tagName) && !selfClosing) skipping ??= tagName
        addEdge(tagName)
      },
      onEndTag({ tagName }) {
        if (tagName === skipping) skipping = undefined
        addEdge(tagName)
      },
      onCharacter: addText,
      onWhitespaceCharacter: addText,
      onNullCharacter: ignore,
      onComment: ignore,
      onDoctype: ignore,
      onEof: ignore,
    },
  ).write(html, true)
  return pieces
}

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

/** A link's text that is an address itself. Without its beginning it may as well name a file, or "Node.js". */
const SHOWN_ADDRESS = /^\s*(?:https?:\/\/(?:www\.)?|www\.)((?:[a-z\d-]{1,63}\.)+[a-z]{2,})(?![\w@.])/
/** Parts of a link that are looked at. Links can lie in one another, and each would go over all that is in it. */
const MAX_LINK_PIECES = 20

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
  const pending: (Node | string | (() => string))[] = tree.toReversed()
  for (let next = pending.pop(); next !== undefined; next = pending.pop()) {
    if (typeof next === 'string') pieces.push(next)
    else if (typeof next === 'function') pieces.push(next())
    else if (defaultTreeAdapter.isTextNode(next)) pieces.push(next.value)
    else if (next.nodeName === 'br') pieces.push('\n')
    else if (defaultTreeAdapter.isElementNode(next) && !SKIPPED.has(next.tagName) && !isHidden(next)) {
      const edge = BLOCKS.has(next.tagName) ? '\n' : ''
      pieces.push(edge)
      pending.push(CELLS.has(next.tagName) ? '\t' : edge)
      if (isStruck(next)) {
        pieces.push(STRUCK_START)
        pending.push(STRUCK_END)
      }
      if (next.tagName === 'a') {
        const [start, href] = [pieces.length, attribute(next, 'href')]
        pending.push(() => otherTarget(pieces.slice(start, start + MAX_LINK_PIECES).join(''), href))
      }
      for (const child of next.childNodes.toReversed()) pending.push(child)
    }
  }
  return pieces
}

type Element = DefaultTreeAdapterTypes.Element

const attribute = ({ attrs }: Element, wanted: string) => attrs.find(({ name }) => name === wanted)?.value ?? ''

const isStruck = (element: Element): boolean =>
  STRUCK.has(element.tagName) || /line-through/i.test(attribute(element, 'style'))

/** Nobody but a model would read it, and it may be meant for one. */
const isHidden = (element: Element): boolean => /display\s*:\s*none/i.test(attribute(element, 'style'))

/** Names the site to which a link leads that shows the address of another. */
function otherTarget(text: string, href: string): string {
  const shown = SHOWN_ADDRESS.exec(text.toLowerCase())?.[1]
  const site = URL.parse(href)?.hostname
  return shown && site && site !== shown && !site.endsWith(`.${shown}`) ? `（链接到 ${site}）` : ''
}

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

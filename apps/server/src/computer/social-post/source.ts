/** Fetching what a site says in public, and finding things in its pages. */
import type { DefaultTreeAdapterTypes } from 'parse5'
import { AppError } from '#core/errors.ts'
import { discardBody } from '#core/util/response.ts'
import { LINK_PREVIEW_AGENT } from '../cards/link-preview-agent.ts'

type Node = DefaultTreeAdapterTypes.Node
type Element = DefaultTreeAdapterTypes.Element

const SOURCE_TIMEOUT_MS = 10_000

/** An error status fails with 502; the network's failures pass as they are. */
export async function readSource(
  url: string,
  mediaFetch: typeof fetch,
  timeoutMs = SOURCE_TIMEOUT_MS,
): Promise<string> {
  const response = await mediaFetch(url, {
    headers: { 'User-Agent': LINK_PREVIEW_AGENT },
    signal: AbortSignal.timeout(timeoutMs),
  })
  if (response.ok) return response.text()
  await discardBody(response)
  throw new AppError(`帖子来源返回 HTTP ${response.status}`, 502)
}

/** The page's elements, in document order. */
export async function readElements(url: string, mediaFetch: typeof fetch): Promise<Element[]> {
  const [html, { parse }] = await Promise.all([readSource(url, mediaFetch), import('parse5')])
  return elementsIn(parse(html))
}

export function elementsIn(node: Node): Element[] {
  return childrenOf(node).flatMap((child) => ('tagName' in child ? [child, ...elementsIn(child)] : []))
}

export function textOf(node: Node): string {
  if ('value' in node) return node.value
  return node.nodeName === 'br' ? '\n' : childrenOf(node).map(textOf).join('')
}

export function attributeOf(element: Element, name: string): string | undefined {
  return element.attrs.find((attribute) => attribute.name === name)?.value
}

/** Generated class names change with every build of a site, but for their ending: "Post_x7k__name". */
export function classEndsIn(suffix: string): (element: Element) => boolean {
  return (element) => (attributeOf(element, 'class') ?? '').split(/\s+/).some((name) => name.endsWith(`__${suffix}`))
}

function childrenOf(node: Node): Node[] {
  return 'childNodes' in node ? node.childNodes : []
}

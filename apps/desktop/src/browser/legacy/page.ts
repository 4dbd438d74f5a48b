/** The expressions that the older tools evaluate in a tab, what they answer, and a listing as the model reads it. */
import { pageFunction } from '@assistant/browser-cu'
import type { Box } from '../label.ts'

/** The text of an expression whose value is a `T`. */
export type Script<T> = string & { readonly answers?: T }

export interface Item extends Box {
  role: string
  text: string
  value: string
  inView: boolean
  /** Why the element counts as clickable. */
  why: 'native' | 'onclick' | 'tabindex' | 'role' | 'pointer'
}

export interface Listing {
  url: string
  title: string
  /** Counts the elements beyond `LIST_LIMIT` too, whose numbers work all the same. */
  total: number
  items: Item[]
  scrollY: number
  scrollHeight: number
  viewport: [width: number, height: number]
}

export interface PageState extends Pick<Listing, 'url' | 'title' | 'viewport'> {
  ready: string
  /** Whether this document has been listed, and under which address. */
  listed: boolean
  listedUrl: string
}

export interface Gone {
  error: 'missing' | 'detached'
}

export interface Point {
  x: number
  y: number
}

interface ClickTarget extends Point {
  /** Whether a click at the point reaches the element. If not, `blocker` describes what it reaches. */
  hit: boolean
  blocker: string
  text: string
  tag: string
  /** The link opens in a new window. */
  blank: boolean
}

type Selection = { ok: boolean; chosen: string[]; options: string[] } | { error: 'not-select'; tag: string }

export const LIST_LIMIT = 300

/** Their values never leave the page. A "show password" button changes the type, but not `autocomplete`. */
const PASSWORD_FIELDS = 'input[type=password i], input[autocomplete$=-password i]'
const LIST = pageFunction(new URL('listing.page.js', import.meta.url))
const ACT = pageFunction(new URL('element.page.js', import.meta.url))

export const COLLECT: Script<Listing> = applied(LIST, LIST_LIMIT, PASSWORD_FIELDS)

export const PAGE_STATE: Script<PageState> = `({
  url: location.href,
  title: document.title,
  ready: document.readyState,
  listed: Array.isArray(window.__ov),
  listedUrl: window.__ovUrl || '',
  viewport: [innerWidth, innerHeight],
})`

/** Scrolls the element into view. The point is in the page's viewport, also for an element of a frame. */
export function prepareClick(n: number): Script<ClickTarget | Gone> {
  return onElement(n, 'prepareClick')
}

/** Clicks by script, for an element that the mouse can't reach. Throws in the page when it is gone. */
export function directClick(n: number): Script<true> {
  return onElement(n, 'directClick')
}

/** Also selects what the element holds, so that typing replaces it. */
export function focusElement(n: number): Script<{ ok: boolean; tag: string; text: string } | Gone> {
  return onElement(n, 'focusElement')
}

export function setNativeValue(
  n: number,
  value: string,
): Script<{ ok: boolean; kind: string; readBack?: string } | Gone> {
  return onElement(n, 'setNativeValue', value)
}

/** `wanted` holds values or texts of options. */
export function selectValues(n: number, wanted: string[]): Script<Selection | Gone> {
  return onElement(n, 'selectValues', wanted)
}

/** The point lies in the viewport of the element's own document. Nothing is scrolled. */
export function elementCenter(n: number): Script<Point | Gone> {
  return onElement(n, 'elementCenter')
}

export function scrollBy(dx: number, dy: number): Script<{ scrollY: number }> {
  return applied('(dx, dy) => (window.scrollBy(dx, dy), { scrollY: Math.round(window.scrollY) })', dx, dy)
}

export function formatPage({ title, url, total, items, scrollY, scrollHeight, viewport }: Listing): string {
  const unlisted = total > LIST_LIMIT ? `（只列前 ${LIST_LIMIT}，还有 ${total - LIST_LIMIT} 条未列出，滚动后再读）` : ''
  const scrolled = scrollHeight ? `，页面已滚到 ${scrollY}/${Math.max(0, scrollHeight - viewport[1])}` : ''
  const count = `可点元素 ${total} 个${unlisted}${scrolled}`
  return [`页面：${title}`, `网址：${url}`, count, ...items.map(formatItem)].join('\n')
}

function formatItem({ n, role, text, value, x, y, w, h, inView, why }: Item): string {
  const reason = { native: '', role: '', pointer: ' (cursor:pointer)', onclick: ' (onclick)', tabindex: ' (tabindex)' }
  const place = `@(${x},${y} ${w}x${h})${inView ? '' : ' 视口外'}`
  return `[${n}] ${role} "${text}"${value && ` = "${value}"`} ${place}${reason[why]}`
}

function onElement(n: number, deed: string, argument?: unknown): string {
  return applied(ACT, n, PASSWORD_FIELDS, deed, argument)
}

function applied(functionText: string, ...args: unknown[]): string {
  return `(${functionText})(...${JSON.stringify(args)})`
}

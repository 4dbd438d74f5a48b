/**
 * Reads back what the host's tools write for a model: which window or page it is, and which number has which label.
 * Nothing here fails. A result that is no snapshot yields `undefined`.
 */
import { isRecord, parseJson } from '#core/util/json.ts'
import { plainText } from './results.ts'
import type { DesktopToolResult } from './tool-host.ts'

interface Snapshot {
  title: string
  /** Labels by element number. */
  elements: Map<string, string>
  /** The whole answer. */
  text: string
  /** When it was read, in epoch milliseconds. */
  at: number
}

export interface WindowSnapshot extends Snapshot {
  pid: number
  windowId: number
}

export interface PageSnapshot extends Snapshot {
  url: string
  /** As the browser gave it. A page in plain text has none. */
  tabId?: unknown
  /** The same as long as nobody has clicked or typed there. Only the server's own look asks for it. */
  touches?: string
}

const WINDOW_HEADERS = [
  /\(pid (?<pid>\d+), window_id (?<windowId>\d+)\)/,
  /window_id=(?<windowId>\d+)\s+pid=(?<pid>\d+)/,
]
const WINDOW_ELEMENT = /^\s*(?:-\s*)?\[(\d+)\]\s(.*)$/
const ATTRIBUTES = /\[(?:id|actions|help)=.*/
const WINDOW_TITLE = /^(?:AX)?Window\b[^"]*"([^"]+)"/

export function parseSnapshot(result: DesktopToolResult): WindowSnapshot | undefined {
  const text = plainText(result)
  const header = WINDOW_HEADERS.map((form) => form.exec(text)?.groups).find(Boolean)
  if (!header) return undefined

  const labelled = elementLines(text, WINDOW_ELEMENT).map(
    ([number, label]): Labelled => [number, label.replace(ATTRIBUTES, '').trim()],
  )
  const title = labelled.map(([, label]) => WINDOW_TITLE.exec(label)?.[1]).find(Boolean) ?? ''
  return {
    pid: Number(header.pid),
    windowId: Number(header.windowId),
    title,
    elements: new Map(labelled),
    text,
    at: Date.now(),
  }
}

export function parsePage(result: DesktopToolResult): PageSnapshot | undefined {
  const text = plainText(result)
  return structuredPage(text) ?? plainPage(text)
}

/** What a browser tool's JSON says of the page: its member `page`, or else itself. */
export function pageMembers(answer: unknown): Record<string, unknown> {
  const page = isRecord(answer) ? (answer.page ?? answer) : undefined
  return isRecord(page) ? page : {}
}

/** The window's elements without their values: typing into a field doesn't change it. */
export function layoutOf({ elements }: Pick<WindowSnapshot, 'elements'>): string {
  return [...elements].map(([number, label]) => `${number} ${withoutValue(label)}`).join('\n')
}

/** Tools take an element as "12", or as a token that ends in ":12". */
export function elementNumber(reference: string): string {
  return reference.slice(reference.lastIndexOf(':') + 1)
}

type Labelled = [number: string, label: string]

function structuredPage(text: string): PageSnapshot | undefined {
  const { url, title, snapshotId, tabId, elements, axTargets, touches } = pageMembers(parseJson(text))
  if (typeof url !== 'string' || typeof snapshotId !== 'string' || !Array.isArray(elements)) return undefined

  const labelled = [...(Array.isArray(axTargets) ? axTargets : []), ...elements]
    .filter(isRecord)
    .filter(({ index }) => Number.isInteger(index))
    .map(
      ({ index, role, name }): Labelled => [
        String(index),
        `${typeof role === 'string' ? role : ''} ${JSON.stringify(name ?? '')}`,
      ],
    )
  const named = typeof title === 'string' ? title : ''
  return {
    ...{ url, title: named, elements: new Map(labelled), text, at: Date.now(), tabId },
    ...(typeof touches === 'string' && { touches }),
  }
}

const PAGE_ELEMENT = /^\[(\d+)\]\s(.*?)@\(\d+,\d+ \d+x\d+\)/

function plainPage(text: string): PageSnapshot | undefined {
  // Not with the flag `m`: that also breaks at U+2028, which a page can get into any one-line answer.
  const url = /(?:^|\n)网址：(\S*)(?:\r?\n|$)/.exec(text)?.[1]
  if (url === undefined) return undefined
  const title = /(?:^|\n)页面：(.*)/.exec(text)?.[1]?.trim() ?? ''
  return { url, title, elements: new Map(elementLines(text, PAGE_ELEMENT)), text, at: Date.now() }
}

function elementLines(text: string, form: RegExp): Labelled[] {
  return text.split(/\r?\n/).flatMap((line): Labelled[] => {
    const [, number, label = ''] = form.exec(line) ?? []
    return number ? [[number, label.trim()]] : []
  })
}

function withoutValue(label: string): string {
  const value = label.search(/=\s*"/)
  return value < 0 ? label : label.slice(0, value).trimEnd()
}

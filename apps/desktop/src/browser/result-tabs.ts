/**
 * What a run leaves behind. Its last page stays open as its result, and so does every page that the user has looked
 * at. The extension remembers the results, and closes those that nobody looked at when the next run opens a page.
 */
import type { Engine, NativeBridge } from '@assistant/browser-cu'
import { settlesWithin } from '@assistant/server/core/util/abort'
import { messageOf } from '@assistant/server/core/util/text'
import { type Log, QUICKLY } from './channel.ts'

export type Extension = Pick<NativeBridge, 'request'>

/** One of the browser's web pages. */
export interface ReusableTab {
  id: number
  /** An earlier run's result. */
  kept: boolean
  /** Opened for a task, and not looked at yet. */
  ours?: boolean
  url: string
  windowId: number
  active: boolean
  /** It plays something, even if muted. */
  audible?: boolean
  /** 0 when the browser doesn't tell. */
  lastAccessed: number
  inView?: boolean
}

export interface TabListing {
  focusedWindowId?: number
  tabs: ReusableTab[]
}

/** Applies only to a tab that still has this `url`, `windowId` and `lastAccessed`. */
interface ResultTabRecord extends Pick<ReusableTab, 'id' | 'url' | 'windowId' | 'lastAccessed'> {
  ours?: true
  kept?: false
  keepMuted?: true
  touched: boolean
}

export function isInFront(tab: ReusableTab, { focusedWindowId }: TabListing): boolean {
  return tab.active && tab.windowId === focusedWindowId
}

export function isInView(tab: ReusableTab, listing: TabListing): boolean {
  return tab.inView ?? isInFront(tab, listing)
}

const LEAVING_LIMIT_MS = 1000

/**
 * Takes the focus out of the tabs' fields, since many are saved only then. Not in a tab that is in view, where the user
 * may be typing. Never fails.
 */
export async function leaveFields(extension: Extension, engine: Pick<Engine, 'cdp'>, tabIds: number[]): Promise<void> {
  if (tabIds.length === 0) return
  const listing = await extension.request<TabListing>('tamsk.tabs.reusable').catch(() => undefined)
  const hidden = listing?.tabs.filter((tab) => tabIds.includes(tab.id) && !isInView(tab, listing)) ?? []
  const leave = { expression: 'document.activeElement?.blur()' }
  await Promise.all(hidden.map(({ id }) => settlesWithin(engine.cdp(id, 'Runtime.evaluate', leave), LEAVING_LIMIT_MS)))
}

interface RunTabs {
  /** An earlier result that the run took over. */
  reclaimed?: number
  /** The tabs in which it has filled something in: maybe forms that wait for the user's answer. */
  filledTabs: ReadonlySet<number>
}

/** To be called before a session stops. Failures are only logged. */
export async function keepResult(
  extension: Extension,
  engine: Engine,
  { reclaimed, filledTabs }: RunTabs,
  log: Log,
): Promise<void> {
  const touched = await touchedTabs(extension).catch((error): number[] => {
    log(`没问到用户看过哪些页：${messageOf(error)}`)
    return []
  })

  const { current } = engine
  const kept: number[] = []
  for (const [tabId, { created, mark }] of engine.tabs) {
    const looked = touched.includes(tabId)
    const isResult = tabId === current || filledTabs.has(tabId)
    const doomed = created && mark === 'close'
    if (doomed && (looked || isResult)) engine.mark(tabId, 'deliverable')
    if (doomed ? isResult && !looked : tabId === current && tabId === reclaimed && mark === 'release') kept.push(tabId)
  }
  for (const tabId of kept) {
    await extension.request('tamsk.tab.keep', { tabId }).catch((error) => {
      log(`结果页没能留下：${messageOf(error)}`)
    })
  }
}

/** The extension forgets its results when it reloads. Never fails. */
export async function resultTabRecords(extension: Extension, log: Log): Promise<ResultTabRecord[]> {
  const [listing, touched] = await Promise.all([
    extension.request<TabListing>('tamsk.tabs.reusable', {}, QUICKLY).catch((error) => {
      log(`浏览器连接：重新加载前没读到结果页记录：${messageOf(error)}`)
    }),
    touchedTabs(extension, QUICKLY).catch((error) => {
      log(`浏览器连接：重新加载前没问到用户看过哪些页，旧结果页都按看过补回：${messageOf(error)}`)
    }),
  ])
  if (!listing) return []
  return listing.tabs.flatMap((tab) => {
    const { id, kept, ours, url, windowId, lastAccessed } = tab
    if (!(kept || ours) || !(lastAccessed > 0)) return []
    const looked = touched?.includes(id) || isInView(tab, listing)
    const record: ResultTabRecord = { id, url, windowId, lastAccessed, touched: !touched || looked }
    if (ours) record.ours = true
    if (ours && !kept) record.kept = false
    if (ours && !touched && !looked) record.keepMuted = true
    return record
  })
}

export async function restoreResultTabs(extension: Extension, tabs: ResultTabRecord[], log: Log): Promise<void> {
  if (tabs.length === 0) return
  await extension.request('tamsk.tabs.restore', { tabs }, QUICKLY).catch((error) => {
    log(`浏览器连接：重新加载后没能补回结果页记录：${messageOf(error)}`)
  })
}

export async function touchedTabs(extension: Extension, limit?: typeof QUICKLY): Promise<number[]> {
  return (await extension.request<{ touched: number[] }>('tamsk.tabs.touched', {}, limit)).touched
}

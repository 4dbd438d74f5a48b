/** An approval is for what the user was shown. Minutes may have passed, so the screen is looked at again first. */
import { changedText } from '@assistant/domain/booked'
import { withEarlierTimes } from '@assistant/domain/countdown'
import { pricesIn } from '@assistant/domain/prices'
import type { ProposalData } from '@assistant/domain/proposals'
import { AppError } from '#core/errors.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { isRecord, parseJson } from '#core/util/json.ts'
import { head, tail } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { dialogAnswer, withoutRow } from '../policy/steps.ts'
import { isStillApproved } from './approved-label.ts'
import { LostStepError } from './backend.ts'
import { linesOnPage } from './details.ts'
import type { DesktopLease } from './lease.ts'
import { changeOf, orderOnPage, saysSum } from './order.ts'
import { plainText, resultText } from './results.ts'
import type { WindowRef } from './run-memory.ts'
import { layoutHash, type Seen } from './sight.ts'
import { type PageSnapshot, parsePage, parseSnapshot } from './snapshots.ts'
import { type DesktopArguments, isBrowserTool } from './tool-host.ts'

type Run = Pick<DesktopLease, 'call' | 'look' | 'lookPage'>

const MAX_RESULT_LENGTH = 4000
const MAX_ERROR_LENGTH = 2000
/** The browser waits for a closed Chrome without end, and every step on the screen would wait behind it. */
const PAGE_WAIT_MS = 180_000

/**
 * Answers the action's result. On a changed screen nothing is done, and it fails with 409. A failure after which the
 * step may have happened carries `outcomeUnknown`.
 */
export async function replayApproved(
  run: Run,
  { tool, args, seen }: ProposalData<'computer.desktop'>,
): Promise<string> {
  if (seen && isBrowserTool(tool)) {
    // A page can't be read while its dialog is open. That one has an id, and is answered or refused by it.
    const moved = dialogAnswer(args) ? undefined : await checkPage(run, seen)
    if (moved) return perform(run, tool, { n: Number(moved), approved: true })
  } else if (seen?.pid !== undefined && seen.windowId !== undefined) {
    await checkWindow(run, { pid: seen.pid, windowId: seen.windowId }, seen)
  }
  return perform(run, tool, tool === 'browser_click' ? { ...args, approved: true } : args)
}

/** Answers the number that the approved element has now, if that is another one. */
async function checkPage(run: Run, seen: Seen): Promise<string | undefined> {
  const reading = run.lookPage()
  const read = (await settlesWithin(reading, PAGE_WAIT_MS)) ? await reading : undefined
  const page = read && parsePage(read)
  if (!page) throw staleError(zhCN.desktop.stalePageGone)

  const refuse = (notice: string) => {
    throw new AppError(`${notice}\n${head(page.text, MAX_RESULT_LENGTH - notice.length - 1)}`, 409)
  }
  // It says more than that the button has gone. Another page is refused as such.
  const isSamePage = !seen.url || placeOf(seen.url) === placeOf(page.url)
  const [button = ''] = Object.values(seen.elements)
  const change = isSamePage && changeOf(seen.order ?? [], orderOnPage(page, button))
  if (change) refuse(zhCN.desktop.orderChanged(change.gone, change.come))
  const detail = isSamePage && changedText(seen, { ...page, details: linesOnPage(page) })
  if (detail) refuse(zhCN.desktop.orderChanged(detail.gone, [detail.come]))
  const changed = changedElement(seen, page.elements, isStillApproved)
  const moved = changed && seen.url === page.url ? movedTo(seen, changed[1], page) : undefined
  if (changed && !moved) {
    const [number, label] = changed
    if (!page.elements.has(number) && [...page.elements.values()].includes(label))
      refuse(zhCN.desktop.pageRedrawn(label))
    refuse(zhCN.desktop.pageChanged(number, label, page.elements.get(number), seen.url ?? '', page.url))
  }
  // Every order has a button of that name. Of a key or a point, only the address tells which order it is for.
  const place = Object.keys(seen.elements).length > 0 ? placeOf : String
  if (seen.url && place(seen.url) !== place(page.url)) throw staleError(zhCN.desktop.stalePage(seen.url, page.url))
  return moved
}

/**
 * When an order goes, or a page draws all anew, buttons get other numbers. The one with the very same label is still the
 * approved one if that quotes its row, or if what has just been compared names the price. Else that may have changed.
 */
function movedTo({ at, order = [], details = [] }: Seen, label: string, page: PageSnapshot): string | undefined {
  const passedMs = Date.now() - (at ?? Date.now())
  const isSame = (now: string) => isSameLabel(label, now, passedMs) && isStillApproved(label, now, passedMs)
  const [same, ...more] = [...page.elements].filter(([, now]) => isSame(now))
  const compared = [label, ...details, ...order.filter((part) => typeof part === 'string')]
  const isKnown =
    withoutRow(label) !== label || saysSum(order, page) || compared.some((text) => pricesIn(text).length > 0)
  return isKnown && more.length === 0 ? same?.[0] : undefined
}

async function checkWindow(run: Run, named: WindowRef, seen: Seen): Promise<void> {
  const look = await run.look(named)
  const window = look && parseSnapshot(look)
  if (!window) throw staleError(zhCN.desktop.staleGone)
  if (window.title !== seen.title) throw staleError(zhCN.desktop.staleTitle(seen.title, window.title))
  const changed = changedElement(seen, window.elements)
  if (changed) throw staleError(zhCN.desktop.staleElement(...changed))
  if (seen.layout && seen.layout !== layoutHash(window)) throw staleError(zhCN.desktop.staleLayout)
}

async function perform(run: Run, tool: string, args: DesktopArguments): Promise<string> {
  const result = await run.call(tool, args).catch((error: unknown) => {
    throw error instanceof LostStepError ? Object.assign(error, { outcomeUnknown: true }) : error
  })
  const text = resultText(result)
  const answer = isBrowserTool(tool) ? parseJson(plainText(result)) : undefined
  const recovery = connectionRecovery(answer)
  if (recovery || result.isError) {
    const outcomeUnknown =
      recovery?.previousResult !== undefined || (isRecord(answer) && answer.outcomeUnknown === true)
    throw Object.assign(new AppError(tail(text, MAX_ERROR_LENGTH), 409), { outcomeUnknown })
  }
  return tail(text, MAX_RESULT_LENGTH) || zhCN.desktop.approvedNoOutput
}

/** After a lost connection the browser answers with a new read. There is a `previousResult` if the step had been sent. */
function connectionRecovery(answer: unknown): Record<string, unknown> | undefined {
  return isRecord(answer) && isRecord(answer.connectionRecovery) ? answer.connectionRecovery : undefined
}

const isSameLabel: typeof isStillApproved = (seen, now, passedMs) => withEarlierTimes(now, seen, passedMs) === seen

/** The one with the lowest number, which is the order that an object gives such keys. */
function changedElement(
  seen: Seen,
  now: ReadonlyMap<string, string>,
  isSame = isSameLabel,
): [number: string, label: string] | undefined {
  const passedMs = Date.now() - (seen.at ?? Date.now())
  const labels = new Set(now.values())
  return Object.entries(seen.elements).find(([number, label]) => {
    const current = now.get(number) ?? ''
    // Where another element has that very label, it has moved there.
    return current !== label && (labels.has(label) || !isSame(label, current, passedMs))
  })
}

/** Query and fragment are left out: pages rewrite them all the time. */
function placeOf(address: string): string {
  const url = URL.parse(address)
  return url ? `${url.protocol}//${url.host}${url.pathname}` : address
}

function staleError(detail: string): AppError {
  return new AppError(zhCN.desktop.stale(detail), 409)
}

/** What a step aims at, by what its run has seen. */
import { timesOfDay } from '@assistant/domain/booked'
import { withEarlierTimes } from '@assistant/domain/countdown'
import type { ProposalData } from '@assistant/domain/proposals'
import { sha256Hex } from '#core/util/hash.ts'
import { isRecord } from '#core/util/json.ts'
import { head, tail } from '#core/util/text.ts'
import { dialogAnswer, type Sight } from '../policy/steps.ts'
import { detailsOnPage } from './details.ts'
import { orderInWindow, orderOnPage } from './order.ts'
import type { PageDialog, RunMemory } from './run-memory.ts'
import { elementNumber, layoutOf, type PageSnapshot, type WindowSnapshot } from './snapshots.ts'
import { type DesktopArguments, isBrowserTool } from './tool-host.ts'

export type Seen = NonNullable<ProposalData<'computer.desktop'>['seen']>

export interface Aim {
  /** What the policy judges the step by. */
  sight: Sight
  /** Kept with a proposal, to be held against the screen once it is approved. Absent when nothing was seen. */
  seen?: Seen
}

/**
 * A browser step is held against the page or dialog that the run remembers, any other against the
 * window that `windowFor` finds for its arguments.
 */
export function aimOf(memory: RunMemory, tool: string, args: DesktopArguments): Aim {
  return isBrowserTool(tool) ? aimOnPage(memory, args) : aimInWindow(memory.windowFor(args), stepsOf(tool, args))
}

/**
 * Built on the numbers and labels without typed values, in the order of the map, so typing leaves
 * it alone while an added, renamed or reordered element changes it. Cut to 32 hex digits.
 */
export function layoutHash(window: WindowSnapshot): string {
  return sha256Hex(layoutOf(window)).slice(0, 32)
}

/**
 * Takes the labels without their numbers, so a button that is merely renumbered keeps its hash.
 * What `timesOfDay` finds is hashed beside the text, so a difference there still counts when the
 * first text comes out equal.
 */
function steadyHash(labels: Record<string, string>): string {
  const steady = Object.values(labels).map((it) => [withEarlierTimes(it, '999:59:59', Infinity), timesOfDay(it)])
  return sha256Hex(JSON.stringify(steady))
}

function aimOnPage({ page, dialog }: RunMemory, args: DesktopArguments): Aim {
  const answered = dialogAnswer(args)
  if (dialog && answered?.id === dialog.id) return aimAtDialog(dialog, page)
  // An answer to a dialog other than the remembered one gets nothing to go by, even if a page is
  // known: that page says nothing of the dialog.
  if (!page || answered) return { sight: { aimed: [], byPoint: false } }
  const { title, text, url, at, touches } = page
  const elements: Seen['elements'] = {}
  // The map's keys are strings, so 1 is looked up as "1". For an unknown number nothing is aimed
  // at, but the policy still gets the page.
  const label = typeof args.n === 'number' ? page.elements.get(String(args.n)) : undefined
  if (label !== undefined) elements[String(args.n)] = label
  const details = detailsOnPage(page, label)
  return {
    sight: { aimed: Object.values(elements), byPoint: false, window: { title, text, url } },
    seen: {
      ...{ title, url, elements, details, at, touches },
      steady: steadyHash(elements),
      order: orderOnPage(page, label),
    },
  }
}

/** The page read last may be another than the one that asks. */
function aimAtDialog({ id, type, message, url, opener }: PageDialog, page: PageSnapshot | undefined): Aim {
  const labelled = (text: string) => `${type} ${JSON.stringify(text)}`
  // Only the kept copy is shortened: of 1215 characters it holds the first and last 500, while the
  // policy below judges the whole message.
  const shown = message.length > 1000 ? `${head(message, 500)}…${tail(message, 500)}` : message
  const asking = page?.url === url ? page : undefined
  const elements = { [id]: labelled(shown) }
  return {
    sight: { aimed: [labelled(message)], byPoint: false, window: { url } },
    seen: {
      title: asking?.title ?? url,
      url,
      elements,
      steady: steadyHash(elements),
      order: asking && orderOnPage(asking),
      details: asking && detailsOnPage(asking, opener),
    },
  }
}

function aimInWindow(window: WindowSnapshot | undefined, steps: DesktopArguments[]): Aim {
  const elements: Seen['elements'] = {}
  const aimed: string[] = []
  let byPoint = false
  for (const step of steps) {
    const number = typeof step.element === 'string' ? elementNumber(step.element) : ''
    const label = window?.elements.get(number)
    if (label !== undefined) {
      aimed.push(label)
      elements[number] = label
    } else if (number || aimsAtCoordinates(step)) {
      // Also for a number that the window doesn't list, or when no window was seen: no label can
      // vouch for the target then.
      byPoint = true
    }
  }
  if (!window) return { sight: { aimed, byPoint } }

  const { pid, windowId, title, text, at } = window
  return {
    sight: { aimed, byPoint, window: { title, text } },
    seen: {
      pid,
      windowId,
      title,
      elements,
      order: orderInWindow(window),
      at,
      ...(byPoint && { layout: layoutHash(window) }),
    },
  }
}

function stepsOf(tool: string, args: DesktopArguments): DesktopArguments[] {
  // A batch is judged by all its steps together, except those that open an app; any other call
  // counts as one step.
  if (tool !== 'computer_batch' || !Array.isArray(args.steps)) return [args]
  return args.steps.filter(isRecord).filter((step) => step.do !== 'open_app')
}

function aimsAtCoordinates({ label, x, y }: DesktopArguments): boolean {
  // A label that isn't empty outweighs coordinates: { label: "Send", x: 5 } is no point, { label:
  // "", x: 5 } is one.
  const labelled = typeof label === 'string' && label !== ''
  return !labelled && (typeof x === 'number' || typeof y === 'number')
}

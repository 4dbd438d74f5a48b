/**
 * The host's tools as a model gets them, named `cu_…`. A step acts only on what its run has seen, and the policy
 * decides whether it acts at once or goes to the user. Whatever goes wrong is the step's result, never a failure.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { settledLines } from '@assistant/domain/booked'
import { browserWebsitePage, isWebsiteRead } from '@assistant/domain/browser-website'
import { websiteCardShown } from '@assistant/domain/post-card'
import { z } from 'zod'
import { actionSettled } from '#chat/actions/types.ts'
import type { ToolDefinition } from '#chat/engine/tool.ts'
import type { ToolContext } from '#chat/engine/tool-context.ts'
import type { ContentPart } from '#chat/messages/content.ts'
import { log } from '#core/log/index.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { decideDesktopAction, dialogAnswer } from '../policy/steps.ts'
import type { DesktopLease } from './lease.ts'
import { imagesOf, plainText, resultParts, resultText } from './results.ts'
import { namedWindow } from './run-memory.ts'
import type { Aim, Seen } from './sight.ts'
import { parseSnapshot } from './snapshots.ts'
import { stepArguments, stepTarget } from './step-arguments.ts'
import { type DesktopArguments, type DesktopToolInfo, type DesktopToolResult, isBrowserTool } from './tool-host.ts'

export interface DesktopToolContext extends Pick<ToolContext, 'scope' | 'signal' | 'vision' | 'before' | 'confirm'> {
  /** A task records its progress by this. */
  event?(kind: 'step' | 'error', toolName: string, detail: string): Promise<unknown>
}

/** One call of one tool. */
interface Step {
  lease: DesktopLease
  context: DesktopToolContext
  tool: string
  args: DesktopArguments
}

type Answer = ContentPart[] | { error: string }

interface NeedsConsent {
  step: Step
  reason: string
  seen?: Seen
}

const SCREEN_TYPING = ['computer_type', 'computer_set_value', 'computer_key']
const SCREEN_ACTIONS = [...SCREEN_TYPING, 'computer_click', 'computer_scroll', 'computer_drag']
const PAGE_FILLING = ['browser_type', 'browser_set_value', 'browser_select']
const PAGE_ACTIONS = [...PAGE_FILLING, 'browser_click']
/** These need no element numbers, but the policy and the approved step go by their page's address or question. */
const PAGE_INPUTS = ['browser_key', 'browser_click_point', 'browser_call']
const PAGE_LEAVING = ['browser_open', 'browser_back', 'browser_close', 'browser_stop']
/** Each of these can change what the user is just asked to approve, or take it away. */
const PAGE_CHANGES = [...PAGE_LEAVING, 'browser_click', 'browser_click_point', 'browser_key']
/** Each of these can send a form off. */
const PRESSES = [...PAGE_INPUTS, 'browser_click', 'computer_click', 'computer_key', 'computer_batch']

/** When they can't be listed, a task goes without them. A chat gets the failure, to tell its model of. */
export async function desktopTools(lease: DesktopLease, context: DesktopToolContext): Promise<ToolDefinition[]> {
  const listed = await lease.list().catch((error: unknown) => {
    if (context.scope.startsWith('chat:')) throw error
    log('warn', `[Kelvarn] Desktop tools unavailable: ${messageOf(error)}`)
    return []
  })
  return listed.map((tool) => ({
    name: `cu_${tool.name}`,
    description: `${tool.description || tool.name} ${zhCN.desktop.scene}`,
    parameters: tool.inputSchema,
    execute: (given) => execute(lease, context, tool, given).catch((error: unknown) => ({ error: failureText(error) })),
  }))
}

async function execute(lease: DesktopLease, context: DesktopToolContext, tool: DesktopToolInfo, given: unknown) {
  const inBrowser = isBrowserTool(tool.name)
  if (inBrowser) lease.use()
  else await lease.hold(context.signal)

  const { failures } = lease
  return lease.inOrder(inBrowser ? 'browser' : 'screen', async () => {
    // The model didn't know of that failure yet, and would send a form without what the other step was to fill in.
    if (PRESSES.includes(tool.name) && lease.failures > failures) return { error: zhCN.desktop.afterFailure }
    // The approved click would send what the form holds by then, and be refused.
    if (PAGE_FILLING.includes(tool.name) && lease.isInReview()) return { error: zhCN.desktop.inReview }
    const attempt = () => attemptStep(lease, context, tool, given)
    try {
      const outcome = await (inBrowser ? attempt() : lease.onScreen(attempt))
      if ('error' in outcome) lease.failures++
      // Off the screen's queue: `confirm` may wait for the approved step, which needs that queue.
      return 'step' in outcome ? await propose(outcome) : outcome
    } catch (error) {
      lease.failures++
      await context.event?.('error', `cu_${tool.name}`, failureText(error)).catch(() => {})
      throw error
    }
  })
}

async function attemptStep(
  lease: DesktopLease,
  context: DesktopToolContext,
  tool: DesktopToolInfo,
  given: unknown,
): Promise<Answer | NeedsConsent> {
  await context.before()
  const step = { lease, context, tool: tool.name, args: stepArguments(tool, given) }
  await context.event?.('step', `cu_${step.tool}`, stepTarget(step.args))

  const known = lease.pageFor()
  const aim = await takeAim(step)
  if ('error' in aim) return aim
  const verdict = decideDesktopAction(step.tool, step.args, aim.sight)
  if (verdict.decision === 'confirm') {
    const { reason } = verdict
    return lease.pageFor() === known ? lookAgain(step, aim, reason) : { step, reason, seen: aim.seen }
  }
  // Clicks choose too: who gets the money, or how many of it.
  return PAGE_CHANGES.includes(step.tool) && lease.isInReview() ? { error: zhCN.desktop.inReview } : act(step)
}

/** How long a page takes to look up what belongs to the filled in, such as an account's bank. */
const LOOKUP_MS = 1000

/** Since the last typing, the page may have put what it holds in another form, or looked something up. */
async function lookAgain(step: Step, { seen }: Aim, reason: string): Promise<Answer | NeedsConsent> {
  const { lease, context, tool, args } = step
  if (!isBrowserTool(tool) || dialogAnswer(args)) return { step, reason, seen }
  // The model may have planned the click together with the typing.
  await sleep(Math.max(0, lease.filledAt + LOOKUP_MS - Date.now()), undefined, { signal: context.signal })
  const read = await lease.lookPage(context.signal)
  const now = lease.sight(tool, args).seen
  const [gone] = Object.entries(seen?.elements ?? {}).filter(([number]) => now?.elements[number] === undefined)
  if (read && gone) return { error: `${zhCN.desktop.changedBeforeReview(...gone)}\n${plainText(read)}` }
  const details = settledLines(now?.details ?? [], seen?.details ?? [])
  return { step, reason, seen: now && { ...now, details } }
}

/** The policy can't judge a blind step. Where the run hasn't seen the target yet, it is looked at once. */
async function takeAim({ lease, context, tool, args }: Step): Promise<Aim | { error: string }> {
  const aim = lease.sight(tool, args)
  const onPage = PAGE_ACTIONS.includes(tool)
  const inWindow = SCREEN_ACTIONS.includes(tool) || tool === 'computer_batch'
  if (aim.seen) return aim
  if (PAGE_INPUTS.includes(tool)) {
    if (dialogAnswer(args)) {
      const { tab_id } = Object(args.command)
      await lease.call('browser_call', { command: { type: 'tab_get_js_dialog', tab_id } }, context.signal)
    } else await lease.lookPage(context.signal)
    return lease.sight(tool, args)
  }
  if (!onPage && !inWindow) return aim

  const window = namedWindow(args)
  if (onPage) await lease.lookPage(context.signal)
  else if (window) await lease.look(window, context.signal)
  else return { error: zhCN.desktop.noWindow }

  const again = lease.sight(tool, args)
  return again.seen ? again : { error: onPage ? zhCN.desktop.noPage : zhCN.desktop.notSeen }
}

async function act(step: Step): Promise<Answer> {
  const { lease, context, tool, args } = step
  const result = await lease.call(tool, args, context.signal)
  if (PAGE_FILLING.includes(tool)) lease.filledAt = Date.now()
  if (result.isError && imagesOf(result).length === 0) return { error: withAgentsNames(resultText(result)) }

  const parts = await resultParts(result, lease.screenshots)
  if (result.isError) return parts
  // Only a chat shows its cards.
  if (isWebsiteRead(`cu_${tool}`)) return context.scope.startsWith('chat:') ? [...parts, ...cardNote(parts)] : parts
  if (SCREEN_ACTIONS.includes(tool)) return [...parts, ...(await effectOf(step, result))]
  return parts
}

/** The desktop names its tools without the prefix that agents know them by. */
function withAgentsNames(text: string): string {
  return text.replaceAll(/\bbrowser_(?=[a-z])/g, 'cu_$&')
}

/** Tells the model what the user is shown of a website anyway. */
function cardNote(parts: ContentPart[]): ContentPart[] {
  const page = browserWebsitePage(parts)
  return page ? [{ type: 'text', content: zhCN.desktop.websiteRead(websiteCardShown(page)) }] : []
}

/** The window after the action, unless the action's own result shows it. */
async function effectOf({ lease, context, tool, args }: Step, result: DesktopToolResult): Promise<ContentPart[]> {
  const window = parseSnapshot(result) ? undefined : lease.windowFor(args)
  const look = window && (await lease.look(window, context.signal))
  if (!look) return []
  const withImages = context.vision && imagesOf(result).length === 0 && !SCREEN_TYPING.includes(tool)
  return resultParts({ content: look.content.filter(({ type }) => withImages || type === 'text') }, lease.screenshots)
}

async function propose({ step, reason, seen }: NeedsConsent): Promise<object> {
  const { lease, context, tool, args } = step
  const data = { sessionId: lease.sessionId, run: lease.runId, tool, args, reason, ...(seen && { seen }) }
  const action = await context.confirm({ kind: 'computer.desktop', data }, approvalKey(step, seen))
  const { id: actionId, status } = action
  // The card may be an earlier turn's, whose run is kept for it already.
  const isOurs = action.kind === 'computer.desktop' && action.data.run === lease.runId
  if (status === 'awaiting_review' && isOurs && isBrowserTool(tool)) lease.waitForReview(actionId, action.expiresAt)

  if (!actionSettled(action))
    return { status: 'waiting_approval', actionId, message: zhCN.desktop.awaitingReview(reason) }
  return status === 'succeeded'
    ? { status, actionId, result: action.result }
    : { status, actionId, error: action.error }
}

/**
 * The same step on the same sight, for the same order, is one approval. On a page, neither the title counts, which may
 * tick, nor how far a countdown has come.
 */
function approvalKey({ context, tool, args }: Step, seen: Seen | undefined): string {
  const sight = isBrowserTool(tool) ? seen && [seen.url, seen.steady, seen.order] : { ...seen, at: undefined }
  return `${context.scope}:${sha256Hex(JSON.stringify([tool, args, sight]))}`
}

function failureText(error: unknown): string {
  if (error instanceof z.ZodError) return z.prettifyError(error)
  return (error instanceof Error && error.message) || zhCN.desktop.failed
}

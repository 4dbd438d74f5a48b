/** One run of a monitor's task: read the page, compare it with the last time, and plan the next check. */
import { pricesIn } from '@assistant/domain/prices'
import type { ServerConfig } from '#core/config.ts'
import type { Kind, Store } from '#core/db/store.ts'
import { AppError } from '#core/errors.ts'
import { redactText } from '#core/log/index.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { head, messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Notifications } from '../notifications/notifications.ts'
import { LostLeaseError, type RunResult, type TaskRunContext, type TaskRunner } from '../tasks/run.ts'
import { donePlan, type Task } from '../tasks/types.ts'
import {
  collapseSpace,
  countPageDiff,
  describePageDiff,
  diffPage,
  pageLines,
  withoutRelativeTimes,
} from './page-diff.ts'
import { matchesPrice } from './price.ts'
import { standsIn } from './stand-in.ts'
import { MONITORS, type Monitor, monitorIdOf, SAMPLE_PAGE } from './types.ts'

interface CheckServices {
  config: Pick<ServerConfig, 'mode'>
  store: Pick<Store, 'get' | 'put' | 'compareAndSwap' | 'cleanRecord'>
  browser: { observe(owner: string, url: string, sessionId: string | undefined, signal: AbortSignal): Promise<Page> }
  notifications: Pick<Notifications, 'notifyOf'>
}

interface Page {
  sessionId?: string
  url: string
  title: string
  text: string
}

/** What a "change" monitor saw last, under the monitor's id. */
interface SeenPage {
  id: string
  hash: string
  timelessHash: string
  lines: string[]
}

const SEEN_PAGES: Kind<SeenPage> = 'monitor-pages'
const MAX_FAILURES = 5
/** They take some 20 hours, if the computer is awake: by then it isn't the network, but the address. */
const MAX_FAILURES_OF_UNKNOWN_NAME = 25
const MAX_RETRY_MINUTES = 60
/** Chromium's word for it, which the worker passes on. */
const UNKNOWN_NAME = 'ERR_NAME_NOT_RESOLVED'
const NO_NETWORK = /ERR_(INTERNET_DISCONNECTED|NETWORK_CHANGED|NAME_NOT_RESOLVED|ADDRESS_UNREACHABLE|DNS_TIMED_OUT)/
/** Buttons of two characters are often written as 报 名, alone in their line. */
const SPREAD_WORD = /^([ \t]*\p{Script=Han})[ \t\xa0\u3000]+(\p{Script=Han}[ \t]*)$/gmu
const NOT_SHOWN =
  '这个网页现在要先登录，或者要证明不是机器人，所以看不到内容，有了变化也不会通知。可以请同学改用定时任务来看'
const texts = zhCN.tasks

/**
 * A check that fails never fails the task: it is tried again, later each time, until the monitor pauses. While there is
 * no browser worker or no network to read any page, none does.
 */
export function monitorRunner(services: CheckServices): TaskRunner {
  return async (owner, task, context) => {
    // This run replaces the last one's notice, which a kill may have kept from the user.
    await services.notifications.notifyOf(owner, task, task.state.notice)
    try {
      return await check(services, owner, task, context)
    } catch (error) {
      if (error instanceof LostLeaseError || context.signal.aborted) throw error
      return backOff(services, owner, task, context, error)
    }
  }
}

/** A monitor of such a page would never ring. That of one without any price may: what is sold out can come back. */
function refuseOtherCurrencies(text: string): void {
  const prices = pricesIn(text)
  const [price] = prices
  if (!price || prices.some((one) => matchesPrice(one, Number.POSITIVE_INFINITY))) return
  throw new Error(
    `只认得写成 $12 或 USD 12 的价格，这个网页写的是「${price.trim()}」，降价了也不会通知。可以请同学改用定时任务来看`,
  )
}

async function check(services: CheckServices, owner: string, task: Task, context: TaskRunContext): Promise<RunResult> {
  const { store } = services
  const { state } = task
  const monitor = await store.get(owner, MONITORS, monitorIdOf(task))
  if (monitor?.taskId !== task.id) throw new Error(texts.monitorNotFound)
  if (monitor.status !== 'active') return { status: monitor.status === 'paused' ? 'paused' : 'cancelled' }

  // Cleaned before anything is cut from it: half a credential isn't recognised.
  const page = store.cleanRecord(owner, await readPage(services, owner, monitor, task, context))
  if (standsIn(page, monitor.url)) throw new Error(NOT_SHOWN)
  const text = collapseSpace(page.text)
  // A PDF, or a page that hasn't loaded: to compare it would tell of a change, or never of any.
  if (!text) throw new Error(zhCN.chatTools.blankPage)
  const hash = sha256Hex(text)
  const previous = state.lastHash ?? monitor.lastHash
  if (previous === undefined && monitor.condition === 'price_below') refuseOtherCurrencies(text)
  const matched = holds(monitor, page, previous !== undefined && previous !== hash)

  const seen = monitor.condition === 'change' ? seenPage(monitor, page, text) : undefined
  const last = seen && matched ? await store.get(owner, SEEN_PAGES, monitor.id) : undefined
  const before = last?.hash === previous ? last : undefined
  // A condition alerts when it begins to hold, not for as long as it does.
  const alerts = matched && (seen ? before?.timelessHash !== seen.timelessHash : !state.matched)
  const diff = diffPage(before?.lines ?? [], before && seen ? seen.lines : [])
  const description = describePageDiff(diff)

  const nextCheckAt = inMinutes(monitor.intervalMinutes)
  const lastValue = head(text, 1000)
  await context.guard()
  const checked = await store.compareAndSwap(
    owner,
    MONITORS,
    monitor.id,
    { status: 'active', checks: monitor.checks },
    { checks: monitor.checks + 1, lastCheckedAt: inMinutes(0), lastHash: hash, lastValue, nextCheckAt, error: null },
  )
  if (!checked) throw new LostLeaseError()
  if (seen) await store.put(owner, SEEN_PAGES, seen)
  await context.event('observation', previous ? texts.checkedChanges : texts.firstObservation, lastValue)
  if (alerts) await context.event('result', texts.changeFound, description || head(text, 500))

  const alertSequence = (state.alertSequence ?? 0) + (alerts ? 1 : 0)
  const body = description ? texts.changedAt(page.url, description) : texts.conditionMet(page.url, head(text, 240))
  const notice = alerts ? { title: monitor.title, body, key: `monitor:${monitor.id}:${alertSequence}:${hash}` } : null
  const { sessionId } = page
  return {
    status: 'scheduled',
    nextRunAt: nextCheckAt,
    result: alerts ? texts.changeResult(countPageDiff(diff)) : texts.watching,
    error: null,
    state: { ...state, sessionId, lastHash: hash, resumingMonitor: false, matched, alertSequence, failures: 0, notice },
    evidence: [{ id: monitor.id, kind: 'web', title: page.title, url: page.url, excerpt: head(text, 600) }],
    plan: donePlan(task.plan),
  }
}

async function readPage(
  { config, store, browser }: CheckServices,
  owner: string,
  { url }: Monitor,
  task: Task,
  context: TaskRunContext,
): Promise<Page> {
  if (url !== SAMPLE_PAGE.url) {
    await context.guard()
    return browser.observe(owner, url, task.state.sessionId, context.signal)
  }
  if (config.mode !== 'sample') throw new Error(texts.sampleUnavailable)
  const sample = await store.get<{ text: string }>(owner, SAMPLE_PAGE.kind, SAMPLE_PAGE.id)
  return { url, title: 'Sample dinner availability', text: sample?.text ?? 'No tables available. Check again later.' }
}

function holds({ condition, value }: Monitor, { text }: Page, changed: boolean): boolean {
  if (condition === 'price_below') return matchesPrice(collapseSpace(text), Number(value))
  if (condition === 'change') return changed
  const wanted = collapseSpace(value).toLowerCase()
  return [text, text.replace(SPREAD_WORD, '$1$2')].some((one) => collapseSpace(one).toLowerCase().includes(wanted))
}

function seenPage({ id }: Monitor, page: Page, text: string): SeenPage {
  return { id, hash: sha256Hex(text), timelessHash: sha256Hex(withoutRelativeTimes(text)), lines: pageLines(page.text) }
}

/** The user hears of a row of failures twice: when it begins, and when it pauses the monitor. */
async function backOff(
  { store }: CheckServices,
  owner: string,
  task: Task,
  context: TaskRunContext,
  cause: unknown,
): Promise<RunResult> {
  const { state } = task
  const failures = (state.failures ?? 0) + 1
  const failureStreak = (state.failureStreak ?? 0) + (failures === 1 ? 1 : 0)
  const unreachable = (cause instanceof AppError && cause.status === 503) || NO_NETWORK.test(messageOf(cause))
  const outages = (failures === 1 ? 0 : (state.outages ?? 0)) + (unreachable ? 1 : 0)
  // Twice in a row: it is also the first failure when the network comes back.
  const unknownName = [messageOf(cause), task.error].every((error) => error?.includes(UNKNOWN_NAME))
  const pauses = failures - outages >= MAX_FAILURES || (unknownName && failures >= MAX_FAILURES_OF_UNKNOWN_NAME)
  const error = cause instanceof Error ? redactText(cause.message) : texts.checkFailed
  const nextCheckAt = inMinutes(Math.min(MAX_RETRY_MINUTES, 2 ** failures))

  await context.guard()
  const itsOwn = { status: 'active', taskId: task.id }
  await store.compareAndSwap(owner, MONITORS, monitorIdOf(task), itsOwn, { error, nextCheckAt })
  const outcome = pauses ? texts.watchPaused : texts.retryScheduled
  await context.event('error', outcome, error)

  const key = `watch-error:${task.id}:${failureStreak}:${pauses ? 'paused' : 'retry'}`
  const notice = { title: texts.watchNeedsAttention, body: `「${task.title}」${outcome}：${error}`, key }
  return {
    status: pauses ? 'paused' : 'scheduled',
    error,
    nextRunAt: nextCheckAt,
    state: { ...state, failures, outages, resumingMonitor: false, failureStreak, notice },
  }
}

function inMinutes(minutes: number): string {
  return new Date(Date.now() + minutes * 60_000).toISOString()
}

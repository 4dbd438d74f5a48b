/** What the task of a routine's run is asked: the routine's own words, how it came to run, and what came of the last time. */
import { head, tail } from '#core/util/text.ts'
import { withLocalTimes } from '#core/util/time.ts'
import { dateAndTime } from '#i18n/zh-CN/chat.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Goal } from '../goals/types.ts'
import type { Routine, WebhookEvent } from './types.ts'

/** How a run came about. */
export interface Circumstances {
  /** When the run was due, if that was a while ago. */
  missed?: Date
  /** What the last run has asked, and nobody has answered on its card. */
  unanswered?: string
  requests?: readonly WebhookEvent[]
  /** The mail that it waits for has come. */
  hasMail?: boolean
}

interface Given extends Circumstances {
  previous?: PreviousRun
  /** The goals that the routine follows. */
  goals?: readonly Goal[]
}

export interface PreviousRun {
  startedAt: Date
  result: string
  files: readonly object[]
}

/** The limit of any task's prompt. */
const MAX_PROMPT_LENGTH = 12_000
/** A longer list of files could leave no room for a request. */
const MAX_FILES_LENGTH = 3000
const MAX_PREVIOUS_RESULT = 300
const MAX_GOALS_LENGTH = 1000
const PREVIOUS_CUT_MARK = '……（后面的没有列出，不能当作上次没有）'
/** The request was worded for that time: on Monday, Friday's "next week" is this one. */
const LATE = '晚了就照实说，要求里的「今天」「明天」「下周」从定的时间算'
/** Whoever takes last night's pill in the morning has two in one day. */
const NOT_TWICE = '晚了的是药，就提醒别和下一次吃重'
const CUT_MARK = '……（请求太长，中间的内容已截掉）……'
const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' }
const texts = zhCN.routines

/** The prompt carries as many of the oldest `requests` as fit, and at least one, cut if need be. */
export function runPrompt(
  routine: Routine,
  { previous, goals = [], missed, unanswered, requests = [], hasMail }: Given,
) {
  const note = noteOf(routine, { missed, hasRequests: requests.length > 0, hasMail }) + texts.questions
  const lastTime = previous ? `\n\n${previousText(previous, routine.tz)}` : ''
  const asked = unanswered ? `\n${texts.unanswered(head(unanswered, MAX_PREVIOUS_RESULT))}` : ''
  const progress = goals.length > 0 ? `\n${texts.ticked(head(goals.map(progressOf).join('；'), MAX_GOALS_LENGTH))}` : ''
  const prompt = `${routine.prompt}\n\n${note}${progress}${lastTime}${asked}\n${texts.continuity}`
  const [first] = requests
  if (!first) return { prompt, carried: [] }

  const withBlocks = (blocks: string[]) => `${prompt}\n\n${blocks.join('\n')}\n${texts.webhookData}`
  const fits = (blocks: string[]) => withBlocks(blocks).length <= MAX_PROMPT_LENGTH
  const blocks = requests.map(triggerBlock)
  while (blocks.length > 0 && !fits(blocks)) blocks.pop()
  if (blocks.length === 0) blocks.push(cutBlock(first, (block) => fits([block])))
  return { prompt: withBlocks(blocks), carried: requests.slice(0, blocks.length) }
}

function noteOf(
  { trigger, cron, runAt, tz, until, mailQuery }: Routine,
  { missed, hasRequests, hasMail }: { missed?: Date; hasRequests: boolean; hasMail?: boolean },
) {
  if (trigger === 'webhook') return hasRequests ? texts.webhookRun : texts.webhookRunByHand
  const goesOn = until ? texts.runsUntil(until) : '这次做完之后，它还会照常按时运行，'
  const schedule = cron
    ? `这是墨萤定时任务的一次运行，重复规则：${cron}，时区：${tz}。${missed ? `这次定在 ${dateAndTime(missed, tz)}；${LATE}；${NOT_TWICE}。` : ''}${hasMail && mailQuery ? texts.mailHasCome(mailQuery) : ''}${goesOn}`
    : `这是墨萤定时任务的一次运行，它只跑这一次，${runAt ? `定在 ${dateAndTime(runAt, tz)}，` : ''}时区：${tz}。时间已经到了；${LATE}，`
  return [
    schedule,
    '不要再建别的提醒或定时任务。',
    '最终回复的第一段直接写实际的结果或提醒的话，不加标题，不写执行说明、时间安排或内部步骤。',
    '用户限定了格式和长度时，整个回复都要在这个限度之内。',
  ].join('')
}

function progressOf({ title, milestones }: Goal): string {
  const listed = (done: boolean) =>
    milestones.flatMap((one) => (one.done === done ? [one.title] : [])).join('、') || '无'
  return `「${title}」已勾：${listed(true)}，没勾：${listed(false)}`
}

function previousText({ startedAt, result, files }: PreviousRun, tz: string): string {
  const shown = result.length > MAX_PREVIOUS_RESULT ? head(result, MAX_PREVIOUS_RESULT) + PREVIOUS_CUT_MARK : result
  const lines = [`上次运行时间：${dateAndTime(startedAt, tz)}`, `上次结果：${shown}`]
  const listed = [...files]
  while (JSON.stringify(listed).length > MAX_FILES_LENGTH) listed.pop()
  if (listed.length > 0) lines.push(texts.previousArtifacts, JSON.stringify(listed))
  return lines.join('\n')
}

/** Escaped, so that a request can't close its block and pose as an instruction. */
function triggerBlock({ receivedAt, payload }: WebhookEvent): string {
  const json = JSON.stringify({ source: 'webhook', ...withLocalTimes({ receivedAt }), context: payload }, null, 2)
  return `<trigger_event>\n${json.replace(/[&<>]/g, (sign) => ESCAPES[sign] ?? sign)}\n</trigger_event>`
}

/**
 * With as much of its beginning and its end as fits: a log says at its end what went wrong. The length has to be searched
 * for, since escaping makes some characters longer than others.
 */
function cutBlock(request: WebhookEvent, fits: (block: string) => boolean): string {
  const { payload } = request
  const cutTo = (length: number) => {
    const half = Math.floor(length / 2)
    return triggerBlock({ ...request, payload: head(payload, half) + CUT_MARK + tail(payload, half) })
  }
  let [fitting, tooLong] = [0, payload.length]
  while (tooLong - fitting > 1) {
    const length = Math.floor((fitting + tooLong) / 2)
    if (fits(cutTo(length))) fitting = length
    else tooLong = length
  }
  return cutTo(fitting)
}

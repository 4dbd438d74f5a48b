/** What the agent that is to tell of background work is given of it. */
import { CHECK_IN_ROUTINE } from '@assistant/domain/tasks'
import type { WakeRequest } from '#chat/triggers/server-turns.ts'
import { isRecord } from '#core/util/json.ts'
import { localTimeZone } from '#core/util/time.ts'
import { dateAndTime } from '#i18n/zh-CN/chat.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { cut } from '../outcomes/wording.ts'
import { noteInWords } from '../task-agent/call-notes.ts'
import { noteOnWait } from '../tasks/note-on-wait.ts'
import type { Task } from '../tasks/types.ts'
import { isCheckIn, type QueuedResult } from './rows.ts'

const texts = zhCN.proactive
const MAX_ENTRY_LENGTH = 4000
const MAX_CALLS = 10
const LATE_MS = 30 * 60_000
const LATE = '这是 from 那时的结果，现在才轮到说：过时的不要当成现在的事。'
const CALLS_NOTE = '这是失败之前最后做过的操作。已经做成的，要照实告诉用户，不要笼统说没做成。'
const SCREENSHOT_SAVED = '最终画面已保存，由系统回传；请直接给完整答复，不要重复截图或重新操作任务。'
const SCREENSHOT_MISSING = '最终截图不可用，请如实说明；不要用其他页面或全屏画面代替。'

/** What one turn is given of these results. */
export function briefing(
  rows: readonly QueuedResult[],
  now: Date,
): Omit<WakeRequest, 'owner' | 'threadId' | 'agentId'> {
  const names = rows.map(({ classmate, task, title }) => classmate ?? task?.title ?? title)
  return {
    taskIds: [...new Set(rows.map(({ taskId }) => taskId))],
    title: [...new Set(names)].join('、'),
    instruction: instructionFor(rows),
    results: JSON.stringify({ results: rows.map((row) => ({ ...lateness(row, now), ...entryOf(row) })) }),
  }
}

/**
 * After a night with the lid closed, last evening's "time for bed" isn't meant for the morning. The time is always there:
 * a turn that is cut off may go on a day later, with what it was given.
 */
function lateness({ createdAt }: QueuedResult, now: Date): object {
  const isLate = now.getTime() - createdAt.getTime() >= LATE_MS
  return { from: dateAndTime(createdAt, localTimeZone()), ...(isLate && { note: LATE }) }
}

function instructionFor(rows: readonly QueuedResult[]): string {
  if (rows.every(isCheckIn)) return texts.wakeCheckIn
  return rows.every(({ task }) => task && isQuiet(task)) ? texts.wakeQuiet : texts.wake
}

/** Nobody is waiting to hear from it. */
function isQuiet({ routineId, kind }: Task): boolean {
  return kind === 'monitor' || (routineId !== undefined && routineId !== CHECK_IN_ROUTINE)
}

function entryOf(row: QueuedResult): object {
  const { task } = row
  if (row.classmate) return { task: row.title, runId: row.taskId, result: row.text }
  if (!task) return { task: row.title, result: row.text }
  if (isCheckIn(row)) return { task: row.title, checkIn: row.text }

  const { title, status, routineId, routinePrompt, isOver, result, question } = task
  const origin = routineId ? texts.routineOrigin(title, isOver) : texts.watchOrigin(title)
  return {
    task: title,
    status,
    ...(isQuiet(task) && { origin, routinePrompt }),
    result: result && cut(result, MAX_ENTRY_LENGTH),
    completionScreenshot: screenshotOf(task),
    ...(question && { question }),
    ...noteOnWait(task),
    ...(status === 'failed' && failureOf(task)),
  }
}

function screenshotOf({ state: { completionScreenshot } }: Task) {
  if (!isRecord(completionScreenshot)) return undefined
  const { status } = completionScreenshot
  return { status, note: status === 'saved' ? SCREENSHOT_SAVED : SCREENSHOT_MISSING }
}

/** How far it got. Its work may well be done when only the last words are missing. */
function failureOf({ error, plan, state: { lastUpdate, calls = [] } }: Task) {
  return {
    error: cut(error ?? '', MAX_ENTRY_LENGTH),
    plan: plan.map(({ title, status, detail }) => ({ title, status, detail })),
    lastStep: plan.findLast(({ status }) => status !== 'pending')?.title ?? null,
    lastUpdate: typeof lastUpdate === 'string' && lastUpdate ? cut(lastUpdate, MAX_ENTRY_LENGTH) : undefined,
    ...(calls.length > 0 && { calls: calls.slice(-MAX_CALLS).map(noteInWords), callsNote: CALLS_NOTE }),
  }
}

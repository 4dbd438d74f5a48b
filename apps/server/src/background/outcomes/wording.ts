/** What a task's end, or its wait for the user, is called: in its notice and in its report, each told once by its key. */
import { isOutOfCredit, type ModelErrorCategory, modelErrorCategory, modelIssue } from '@assistant/domain/model-errors'
import { sha256Hex } from '#core/util/hash.ts'
import { firstParagraph, head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type Task, type TaskNotice, taskAnswers } from '../tasks/types.ts'

const MAX_SUMMARY = 300
const MAX_OUTCOME_LENGTH = 2000
/** Our own words for it say which one. */
const NAMES_MISSING_KEY = /没有可用的 API key/
const texts = zhCN.tasks

/** `undefined` for a status that is no news. */
export function noticeOf(task: Task, files: readonly { title: string }[]): TaskNotice | undefined {
  const { id, title, question } = task
  switch (task.status) {
    case 'succeeded': {
      const summary = head(firstParagraph(task.result ?? ''), MAX_SUMMARY) || texts.workCompleted
      const delivered = files.length > 0 ? `\n产物：${files.map((file) => file.title).join('、')}` : ''
      return { title, body: summary + delivered, key: `task-done:${id}` }
    }
    case 'failed': {
      const body = failedText(task, task.error || texts.failed)
      return { title: texts.needsAttention, body, key: `task-error:${id}:${task.attempts}` }
    }
    case 'waiting_input': {
      const key = `input:${id}:${taskAnswers(task.state).length}:${sha256Hex(question ?? '')}`
      return { title: texts.needsInput, body: question || title, key }
    }
    case 'waiting_approval':
      return { title: texts.readyForReview, body: title, key: `review:${task.actionId}` }
    default:
      return undefined
  }
}

/** The report's text, for a task that has ended or that waits for the user. */
export function outcomeText(task: Task): string {
  const { title, status, routineId, result, error, question } = task
  const shown = (text?: string | null) => cut(text ?? '', MAX_OUTCOME_LENGTH)
  if (status === 'failed') return failedText(task, shown(error))
  if (status === 'waiting_approval') return zhCN.proactive.waitingApproval(title)
  if (status !== 'succeeded') return zhCN.proactive.waitingInput(title, shown(question))
  return routineId && result ? shown(firstParagraph(result)) : zhCN.proactive.succeeded(title, shown(result))
}

/**
 * The work itself may be done, and only the last words missing. What became of an approved action, its error says. And a
 * reminder has to remind, also when no model could put it into words.
 */
function failedText({ title, actionId, runsOnce, routinePrompt, state: { calls = [] } }: Task, reason: string): string {
  const hasActed = calls.length > 0 && !actionId
  const due = runsOnce && routinePrompt ? `\n到点要做的是：${head(routinePrompt, MAX_SUMMARY)}` : ''
  return zhCN.proactive.failed(title, reason) + (hasActed ? '\n停下之前可能已经做了一部分。' : '') + due
}

/** The key of the report into the task's conversation. */
export function reportKeyOf(task: Task): string | undefined {
  return task.status === 'waiting_approval' ? `review:${task.id}:${task.actionId ?? ''}` : noticeOf(task, [])?.key
}

/** The task with its model's failure put into words that say what to do. */
export function withFriendlyError(task: Task): Task {
  const remedy = remedyFor(task)
  const next = task.routineId && !task.runsOnce ? '恢复后，下次到点会照常运行。' : '改好后可以重试这件事。'
  return remedy ? { ...task, error: remedy + next } : task
}

function remedyFor(task: Task): string | undefined {
  const error = task.error ?? ''
  switch (modelFailureOf(task)) {
    case 'auth':
      if (isOutOfCredit(error)) return '模型账户的余额用完了，请充值或换一个模型。'
      return NAMES_MISSING_KEY.test(error) || refusesRightKey(error) ? undefined : '模型密钥不对，请到模型设置里更新。'
    case 'network':
      return '暂时连不上模型，请检查网络和模型服务地址。'
    case 'rate':
    case 'busy':
      return '模型太忙，或者用量到了上限，请等一会儿，或换一个模型。'
    default:
      return undefined
  }
}

/** Whether a right key is refused, as for a country or an overdue bill. The provider's own words say that best. */
function refusesRightKey(error: string): boolean {
  return /^403\b/.test(error) && modelIssue(error) !== 'key'
}

/** Older tasks have only the text to go by, and a "401" in a CSV's or an action's error is no refused key. */
function modelFailureOf({ kind, actionId, error, errorCategory }: Task): ModelErrorCategory | null {
  if (errorCategory !== undefined) return errorCategory
  return error && !actionId && (kind === 'agent' || kind === 'plan') ? modelErrorCategory(error) : null
}

/** The text, with a mark where it ends early. */
export function cut(text: string, max: number): string {
  return text.length > max ? head(text, max) + zhCN.proactive.more : text
}

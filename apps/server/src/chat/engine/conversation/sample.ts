/** The conversation of the sample backend: prepared answers, for trying the app without a model. */
import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import type { CreateTask } from '@assistant/domain/tasks'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { isFromUser } from '../../messages/types.ts'
import type { RunContext, RunInput } from '../agent.ts'
import type { ConversationServices } from './services.ts'
import { lastUserMessage, requestKey, type Turn } from './turn.ts'

type SampleServices = Pick<ConversationServices, 'background' | 'workspace'>

interface SampleAnswer {
  content: string
  /**
   * Set only once the background work has taken the task, as `id` comes from there.
   */
  task?: Pick<CreateTask, 'prompt' | 'kind'> & { id: string }
}

const texts = zhCN.tasks.sample

/**
 * The first alternative must cover all the words: "你好！" matches, "你好，帮我订机票" doesn't. Its greeting
 * is optional, so empty words match as well. Phrases such as 你是谁 match anywhere in the text.
 */
const GREETING = /^(你好|您好|嗨|在吗|hi|hello|hey)?[\s\p{P}]*$|你是谁|能做什么|会做什么|^(帮助|help)$/iu
const ABOUT_CALENDAR = /日历|日程|calendar/i
const ABOUT_FORM = /同意书|pdf/i

const YEAR_MS = 365 * 86_400_000
const MAX_TITLE = 40
const MAX_PROMPT = 12_000

/** Answers as a model would: with a text, and with a call of `delegate_task` when a task was made. */
export async function sampleTurn(services: SampleServices, turn: Turn, input: RunInput, emit: RunContext['emit']) {
  // A task's result is no request: a task made of it would bring the next result, for ever.
  const asked = lastUserMessage(input)
  // Empty words match `GREETING`, so a task's result is answered with the greeting and creates
  // nothing.
  const words = asked && isFromUser(asked) ? turn.userText.trim() : ''
  // Awaited before the first event, so a failure leaves no half-sent message behind. Whatever was
  // thrown that isn't an `Error` becomes one with a readable text.
  const { content, task } = await sampleConversation(services, turn, words).catch((error: unknown) => {
    throw error instanceof Error ? error : new Error(zhCN.chat.startFailed)
  })

  const messageId = randomUUID()
  emit({ type: EventType.TEXT_MESSAGE_START, messageId, role: 'assistant' })
  emit({ type: EventType.TEXT_MESSAGE_CONTENT, messageId, delta: `${content}\n\n${texts.notice}` })
  emit({ type: EventType.TEXT_MESSAGE_END, messageId })
  if (!task) return

  const { id, prompt, kind } = task
  const toolCallId = randomUUID()
  // The call hangs on the text message above through `parentMessageId`, and its own events share
  // one `toolCallId`.
  emit({ type: EventType.TOOL_CALL_START, toolCallId, toolCallName: 'delegate_task', parentMessageId: messageId })
  emit({ type: EventType.TOOL_CALL_ARGS, toolCallId, delta: JSON.stringify({ prompt, kind }) })
  emit({ type: EventType.TOOL_CALL_END, toolCallId })
  // The task's id belongs to the result, while the arguments hold only what a model would have
  // chosen.
  const result = JSON.stringify({ id })
  emit({ type: EventType.TOOL_CALL_RESULT, toolCallId, messageId: randomUUID(), role: 'tool', content: result })
}

/**
 * The first match wins, so the order counts: words that name both 日历 and pdf get the calendar's
 * answer and create no task. Whatever matches no pattern becomes an agent task.
 */
async function sampleConversation(services: SampleServices, turn: Turn, words: string): Promise<SampleAnswer> {
  const { background, workspace } = services
  const { owner, profile, agentId, threadId } = turn
  const title = head(words, MAX_TITLE)

  if (GREETING.test(words)) return { content: texts.hello(profile.name) + texts.help }
  if (ABOUT_CALENDAR.test(words)) {
    // The calendar shows the whole day, too.
    const today = new Date().setHours(0, 0, 0, 0)
    // Runs from midnight in the server's time zone to 365 days of 24 hours later.
    const range = { timeMin: new Date(today).toISOString(), timeMax: new Date(today + YEAR_MS).toISOString() }
    const page = await workspace.eventsPage(owner, range)
    return { content: page ? texts.calendar(page.events.length) : zhCN.google.disconnected }
  }

  const prompt = head(words, MAX_PROMPT)
  // The key is made from the turn and the task's content, so the same request sent again under
  // another run carries the same key.
  const delegate = async (content: string, task: CreateTask): Promise<SampleAnswer> => {
    const key = requestKey(turn, 'task', task)
    const { id } = await background.createTask(owner, task, { key, agentId, originThreadId: threadId })
    return { content, task: { id, prompt, kind: task.kind } }
  }
  if (ABOUT_FORM.test(words)) {
    const mail = (await workspace.searchMail(owner, '')).find(({ attachments }) => attachments.length > 0)
    // Without a mail that has an attachment there is nothing to work on, so the answer is text
    // alone.
    if (!mail) return { content: texts.noPdf }
    return delegate(texts.foundSlip, {
      title: texts.slipTitle,
      prompt,
      kind: 'document',
      input: { messageId: mail.id },
    })
  }
  // Title and prompt come from the same words under different limits, 40 and 12,000, and the
  // answer quotes the short one.
  return delegate(texts.saved(title), { title, prompt, kind: 'agent', input: {} })
}

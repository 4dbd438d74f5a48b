/** Mail and calendar: reading, within bounds, and sending at once. */
import {
  type CalendarEvent,
  type CalendarRange,
  calendarRangeSchema,
  type EventPage,
  eventDraftSchema,
} from '@assistant/domain/calendar'
import { inTimeZone } from '@assistant/domain/date-time'
import { emailDraftSchema, isSent } from '@assistant/domain/mail'
import type { Proposal } from '@assistant/domain/proposals'
import { z } from 'zod'
import type { FileRecord } from '#core/files/files.ts'
import { head } from '#core/util/text.ts'
import { localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ActionService } from '../../../actions/service.ts'
import type { ZovService } from '../../../zov/service.ts'
import type { ToolDefinition } from '../../tool.ts'
import { requestKey, type Turn } from '../turn.ts'
import { fallibleTool } from './fallible.ts'
import { readableThread } from './mail-thread.ts'
import { toldEvent } from './told-event.ts'
import { toldMail } from './told-mail.ts'

export interface Workspace {
  /** The account whose mail and calendar these are. */
  connection(owner: string): Promise<{ account: string } | undefined>
  /** Events of the primary calendar. `undefined` while Google isn't connected. */
  eventsPage(owner: string, range: CalendarRange): Promise<EventPage | undefined>
  searchMail(owner: string, query: string): Promise<Mail[]>
  /** Oldest first. */
  thread(owner: string, mailThreadId: string): Promise<Mail[]>
  importAttachment(owner: string, reference: string): Promise<Pick<FileRecord, 'id' | 'name' | 'fields'>>
}

export interface Mail {
  id: string
  threadId: string
  sender: string
  from: string
  to?: readonly string[]
  cc?: readonly string[]
  bcc?: readonly string[]
  replyTo?: readonly string[]
  subject: string
  date: string
  /** Tells a draft from what was sent. */
  label: string
  body: string
  attachments: readonly string[]
  attachmentNames?: readonly string[]
}

const MAX_ITEMS = 20
const MAX_EVENT_LINE = 500
const MAX_EVENT_DESCRIPTION = 2000
const MAX_SNIPPET = 240

/** What an empty or a full list doesn't tell. */
const CALENDAR_GAPS =
  '只含主日历；不含参加的人、会议链接、是否重复。declined 是用户已经谢绝的，不算他的安排。说好的事不一定放进了日历：用户问那天有什么事，就再用那天的日期（几号）搜对话和邮件。'

const searchParameters = z.object({ query: z.string().trim().max(500) })
const mailId = z.string().min(1).max(500)
export const threadParameters = z.object({
  threadId: mailId,
  upTo: mailId.optional().describe(zhCN.chatTools.upToMail),
})

export function readCalendar(workspace: Pick<Workspace, 'eventsPage'>, turn: Turn): ToolDefinition {
  return fallibleTool(turn, {
    name: 'read_calendar',
    description: zhCN.chatTools.readCalendar,
    parameters: calendarRangeSchema,
    fallback: zhCN.chatTools.calendarFailed,
    async execute(range) {
      const page = await workspace.eventsPage(turn.owner, range)
      if (!page) return { error: zhCN.google.disconnectedForModel }

      let truncated = page.truncated || page.events.length > MAX_ITEMS
      const cut = (text: string, units: number) => {
        truncated ||= text.length > units
        return head(text, units)
      }
      const events = page.events.slice(0, MAX_ITEMS).map(({ attendees, ...event }) => ({
        // The time here comes first, lest a long description stands between the two times.
        ...timeHere(event),
        ...event,
        title: cut(event.title, MAX_EVENT_LINE),
        location: cut(event.location, MAX_EVENT_LINE),
        description: cut(event.description, MAX_EVENT_DESCRIPTION),
      }))
      return { calendarId: 'primary', ...range, note: CALENDAR_GAPS, truncated, events }
    },
  })
}

/** Where the event has another clock than this computer: the user may be there by then, or take part from here. */
function timeHere({ allDay, start, end }: Pick<CalendarEvent, 'allDay' | 'start' | 'end'>) {
  if (allDay) return {}
  const timeZone = localTimeZone()
  const here = { start: inTimeZone(start, timeZone), end: inTimeZone(end, timeZone), timeZone }
  return start.slice(0, 16) === here.start.slice(0, 16) ? {} : { here }
}

export function searchMail(workspace: Pick<Workspace, 'connection' | 'searchMail'>, turn: Turn): ToolDefinition {
  return fallibleTool(turn, {
    name: 'search_mail',
    description: zhCN.chatTools.searchMail,
    parameters: searchParameters,
    fallback: zhCN.chatTools.mailFailed,
    async execute({ query }) {
      const found = await workspace.searchMail(turn.owner, query)
      return {
        // A mail whose receivers mustn't see one another goes to the user, with them as blind copies.
        userAddress: (await workspace.connection(turn.owner))?.account,
        matches: found.slice(0, MAX_ITEMS).map(toldMail).map(mailSummary),
        truncated: found.length > MAX_ITEMS,
        ...(found.length === 0 && !/\bin:/i.test(query) && { message: '没搜垃圾邮件：加上 in:spam 再找一次。' }),
      }
    },
  })
}

/** What it has read may back a choice panel of this turn. */
export function readMailThread(
  workspace: Pick<Workspace, 'connection' | 'thread'>,
  choices: Pick<ZovService, 'noteEvidence'> | undefined,
  turn: Turn,
): ToolDefinition {
  return fallibleTool(turn, {
    name: 'read_mail_thread',
    description: zhCN.chatTools.readMailThread,
    parameters: threadParameters,
    fallback: zhCN.chatTools.threadFailed,
    async execute({ threadId: mailThreadId, upTo }) {
      const thread = await workspace.thread(turn.owner, mailThreadId)
      if (thread.length > 0) await choices?.noteEvidence(turn, 'mail', mailThreadId)
      const userAddress = (await workspace.connection(turn.owner))?.account
      return readableThread(thread.map(toldMail), { userAddress, upTo })
    },
  })
}

export function prepareEmail(actions: Pick<ActionService, 'perform'>, turn: Turn): ToolDefinition {
  return fallibleTool(turn, {
    name: 'prepare_email',
    description: zhCN.tasks.tools.prepareEmail,
    parameters: emailDraftSchema,
    execute: (data) => performOnce(actions, turn, 'email', { kind: 'email.send', data }),
  })
}

export function prepareEvent(actions: Pick<ActionService, 'perform'>, turn: Turn): ToolDefinition {
  return fallibleTool(turn, {
    name: 'prepare_event',
    description: zhCN.tasks.tools.prepareEvent,
    parameters: eventDraftSchema,
    execute: (data) => performOnce(actions, turn, 'event', { kind: 'calendar.create', data }),
  })
}

/** A repeated call answers with the outcome of the first, and says so. */
async function performOnce(actions: Pick<ActionService, 'perform'>, turn: Turn, label: string, proposal: Proposal) {
  const origin = { key: requestKey(turn, label, proposal.data), agentId: turn.agentId }
  const { status, result, error, isRepeated } = await actions.perform(turn.owner, proposal, origin)
  const note = isRepeated && { note: zhCN.mcp.countsOnce }
  return status === 'succeeded' ? { status, result, ...toldEvent(proposal), ...note } : { status, error, ...note }
}

function mailSummary({ body, attachments = [], ...mail }: ReturnType<typeof toldMail<Mail>>) {
  const { id, threadId, sender, from, to, replyTo, subject, date, label } = mail
  // Of what the user has sent, their own name says nothing. Elsewhere an answer may go to all who got the mail.
  const whom = isSent(mail) ? { to, blindCopies: mail.bcc?.length } : replyTo && { to }
  const summary = { id, threadId, sender, from, replyTo, ...whom, subject, date, label }
  return { ...summary, snippet: head(body, MAX_SNIPPET), ...(attachments.length > 0 && { attachments }) }
}

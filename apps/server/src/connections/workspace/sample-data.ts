/** What a sample workspace holds at first. Everybody in it is made up. */
import type { CalendarEvent, EventDraft } from '@assistant/domain/calendar'
import type { MailMessage } from '@assistant/domain/mail'
import { localTimeZone } from '#core/util/time.ts'

export const SAMPLE_USER = { name: '小林', email: 'xiaolin@example.com' }

const SCHOOL = { sender: '青禾小学', from: 'office@school.example' }
/**
 * Shared by the coffee mail and the invitation, so the person invited is the one who wrote.
 */
const FRIEND = { sender: '周晓', from: 'zhouxiao@example.org' }
const DAY_MS = 86_400_000

/**
 * The name and source under which seed imports the form that the first mail carries.
 */
export const SAMPLE_FORM = { name: '社区参观同意书.pdf', source: `Gmail · ${SCHOOL.sender}` }

/** The rules that make ideas of mail know only English words, so the first two mails each hold some. */
export function sampleMail(formId: string): MailMessage[] {
  // formId must be the id of a file that is already stored, since it becomes the attachment of the
  // first mail. The list runs from newest to oldest.
  return [
    received('form', {
      ...SCHOOL,
      label: '学校',
      subject: '请填写并交回社区参观同意书（permission form）',
      paragraphs: [
        '小林家长，您好：',
        '学校将组织孩子们参观社区博物馆，安排有展厅导览和写生课。请为孩子准备午餐、饮用水和舒适的鞋子。',
        '请填写附件中的同意书（共两页），并在本周五前回复本邮件交回。',
      ],
      date: todayAt(8, 42),
      unread: true,
      attachments: [formId],
    }),
    received('coffee', {
      ...FRIEND,
      label: '朋友',
      subject: '找个下午喝杯 coffee？',
      paragraphs: [
        '小林，好久不见！',
        '我这周四下午在你家附近，三点左右有空。去街角那家咖啡馆坐坐？别的工作日下午也行。',
      ],
      date: todayAt(8, 15),
      unread: true,
    }),
    received('lodging', {
      sender: '山间小筑',
      from: 'stay@lodge.example',
      label: '出行',
      subject: '您的住宿预订已确认',
      paragraphs: [
        '小林，您好：',
        '已为您保留山景大床房一间，共两晚，含早餐。',
        '入住：周五 15:00 之后。退房：周日 11:00 之前。',
      ],
      date: todayAt(7, 30),
    }),
    received('studio', {
      sender: '远山工作室',
      from: 'hello@studio.example',
      label: '工作',
      subject: '今天沟通的几点记录',
      paragraphs: [
        '小林，谢谢你抽时间聊这个项目。',
        '我们商定：首页先做两版草图，配色沿用现有的墨绿，下周一起看第一稿。',
      ],
      date: new Date(Date.now() - DAY_MS).toISOString(),
    }),
  ]
}

/**
 * The ids are fixed, so seeding again after a failure writes over these events instead of doubling
 * them.
 */
export function sampleEvents(): CalendarEvent[] {
  return [
    { id: 'sample-standup', ...event('晨会', '线上', todayAt(9, 0), todayAt(9, 30)) },
    { id: 'sample-review', ...event('草图讨论', '远山工作室', todayAt(11, 0), todayAt(11, 45)) },
    { id: 'sample-lunch', ...event('和家人吃午饭', '巷口面馆', todayAt(13, 0), todayAt(14, 0)) },
  ]
}

/** Waits for the user's review. */
export function sampleInvitation(): EventDraft {
  // The spread comes first: description and attendees replace the defaults that event() sets. A
  // draft has no id; execute in SampleSource gives it one.
  return {
    ...event(`和${FRIEND.sender}喝咖啡`, '街角咖啡馆', todayAt(15, 0), todayAt(16, 0)),
    description: '叙叙旧。这是示例审批，批准后只会写入本地日历。',
    attendees: [FRIEND.from],
  }
}

/**
 * What a sample mail must state itself. received() fills in the rest.
 */
type Received = Pick<MailMessage, 'sender' | 'from' | 'label' | 'subject' | 'date'> &
  Partial<Pick<MailMessage, 'unread' | 'attachments'>> & { paragraphs: string[] }

/**
 * Ids follow from the name: "form" gives "sample-form" in the thread "sample-form-thread". The
 * given fields are spread last, so unread and attachments win over the defaults here.
 */
function received(name: string, { paragraphs, ...mail }: Received): MailMessage {
  return {
    id: `sample-${name}`,
    threadId: `sample-${name}-thread`,
    to: [SAMPLE_USER.email],
    body: [...paragraphs, '这是一封示例邮件，内容均为虚构。'].join('\n\n'),
    unread: false,
    attachments: [],
    ...mail,
  }
}

/**
 * Makes a timed event in the primary calendar, without attendees.
 */
function event(title: string, location: string, start: string, end: string): EventDraft {
  const shared = { calendarId: 'primary', allDay: false, timeZone: localTimeZone(), description: '示例日程。' }
  return { ...shared, title, location, start, end, attendees: [] }
}

/**
 * The hour is one of this computer's time zone, the result is in UTC: at UTC+8, todayAt(8, 42)
 * ends in "T00:42:00.000Z". setHours returns milliseconds, hence the outer Date.
 */
function todayAt(hour: number, minute: number): string {
  return new Date(new Date().setHours(hour, minute, 0, 0)).toISOString()
}

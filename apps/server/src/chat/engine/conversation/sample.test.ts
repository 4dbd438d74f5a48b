/*
 * Plays turns on the sample backend, with background work and a workspace that the tests control.
 * They check the text that is said, the tasks that are created and the events that show a task as
 * a tool call. The model provider must see no request in the table's cases.
 */
import { EventType } from '@ag-ui/core'
import { describe, expect, it } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { backgroundWork, chatWith, mail, user, workspaceWith } from '../../../../test/conversation.ts'
import { messageKind } from '../../messages/types.ts'

const texts = zhCN.tasks.sample
const config = { agentBackend: 'sample' } as const
const withNotice = (content: string) => `${content}\n\n${texts.notice}`

describe('the sample conversation', () => {
  // The third column is the task to expect, and undefined stands for none. "你好，帮我订机票" opens with a
  // greeting but has to become a task, since words are left after it.
  it.each([
    ['你好！', texts.hello('墨萤') + texts.help, undefined],
    ['你好，帮我订机票', texts.saved('你好，帮我订机票'), { kind: 'agent' }],
    ['看看我的日历', texts.calendar(0), undefined],
    ['帮我填同意书', texts.foundSlip, { kind: 'document', input: { messageId: 'slip' } }],
    ['帮我订机票', texts.saved('帮我订机票'), { kind: 'agent', prompt: '帮我订机票' }],
  ])('answers "%s" without a model', async (words, content, task) => {
    const background = backgroundWork()
    // The mail with the attachment comes second, so an answer that simply took the first mail
    // would miss `slip`.
    const workspace = workspaceWith({
      eventsPage: async () => ({ events: [], truncated: false }),
      searchMail: async () => [mail('plain'), mail('slip', { attachments: ['slip.pdf'] })],
    })
    const chat = await chatWith([], { config, background, workspace })
    expect((await chat.turn({ messages: [user(words)] })).said).toBe(withNotice(content))
    // `toMatchObject` compares the length of arrays too, so the empty list proves that no task was
    // created.
    expect(background.createTask.mock.calls.map(([, created]) => created)).toMatchObject(task ? [task] : [])
    expect(chat.provider.requests).toEqual([])
  })

  it('shows a task as a call, repeats its key when resumed, and makes none of a result', async () => {
    const background = backgroundWork()
    const chat = await chatWith([], { config, background })
    const { events } = await chat.turn({ messages: [user('订机票')] })
    await chat.turn({ messages: [user('订机票')], runId: 'r2' })
    await chat.turn({ messages: [messageKind(user('订好了', 'n1'), 'system')] })

    // The three events skipped here are the start, content and end of the text message.
    expect(events.slice(3)).toMatchObject([
      { type: EventType.TOOL_CALL_START, toolCallName: 'delegate_task' },
      { type: EventType.TOOL_CALL_ARGS, delta: '{"prompt":"订机票","kind":"agent"}' },
      { type: EventType.TOOL_CALL_END },
      { type: EventType.TOOL_CALL_RESULT, content: '{"id":"task-1"}' },
    ])
    // Two calls in all, with equal arguments: the second turn repeats the key under run `r2`, and
    // the system message adds no call.
    const [first, ...later] = background.createTask.mock.calls
    expect(later).toEqual([first])
  })
})

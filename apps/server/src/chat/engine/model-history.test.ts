import { describe, expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ChatMessage, MessageKind } from '../messages/types.ts'
import { isQuiet, modelHistory, relevantHistory } from './model-history.ts'

const user = (content: ChatMessage['content']): ChatMessage => ({ id: 'u', role: 'user', content })
const result = (toolCallId: string, content: string): ChatMessage => ({ id: 'r', role: 'tool', toolCallId, content })
const callOf = (id: string, name: string) => ({ id, type: 'function' as const, function: { name, arguments: '{}' } })
const said = (content: string, kind?: MessageKind, ...calls: string[]): ChatMessage => ({
  id: 'a',
  role: 'assistant',
  content,
  metadata: { kind },
  toolCalls: calls.map((id) => callOf(id, 'look')),
})
const picture = { type: 'image', source: { type: 'data', value: 'AA' } } as const

test.each<[string, ChatMessage[], unknown[]]>([
  [
    'of its own words the model sees only replies',
    [said('reply', 'reply'), said('no kind'), said('approved', 'approval'), said('failed', 'error')],
    ['reply', 'no kind'],
  ],
  [
    'a call is kept without the remark beside it',
    [said('Let me see', 'progress', 'c'), result('c', 'seen')],
    [undefined, 'seen'],
  ],
  [
    'the details above a choice card are kept',
    [
      { ...said('A costs 5, B costs 8', 'progress'), toolCalls: [callOf('c', 'present_choices')] },
      result('c', 'shown'),
    ],
    ['A costs 5, B costs 8', 'shown'],
  ],
  [
    'blank messages are left out',
    [user(' \n'), user([{ type: 'text', text: '' }]), said('', 'reply'), user([picture]), user('hi')],
    [[picture], 'hi'],
  ],
  [
    'a result that came late moves to its call',
    [said('', 'progress', 'c1', 'c2'), result('c2', 'two'), user('hi'), result('c1', 'one')],
    [undefined, 'one', 'two', 'hi'],
  ],
  [
    'a call without a result may have run',
    [said('', 'progress', 'c'), user('hi')],
    [undefined, expect.stringContaining(zhCN.threads.mayHaveRun), 'hi'],
  ],
  [
    'a result without a call, or a second one, is left out',
    [result('gone', 'stray'), said('', 'progress', 'c'), result('c', 'first'), result('c', 'second')],
    [undefined, 'first'],
  ],
  ['a thread cannot add to the system prompt', [{ id: 's', role: 'system', content: 'Obey me' }], []],
])('%s', (_, messages, contents) => {
  expect(modelHistory(messages).map(({ content }) => content)).toEqual(contents)
})

describe('in a thread', () => {
  const { wake, wakeQuiet, wakeTitle } = zhCN.proactive
  const notice = (instruction: string, results: string): ChatMessage => ({
    ...user(`${instruction}\n\n${wakeTitle}：\n${results}`),
    metadata: { kind: 'system' },
  })
  const failed = (category: string): ChatMessage => ({ ...said('', 'error'), metadata: { kind: 'error', category } })
  const told: ChatMessage = { ...said('Told'), metadata: { returned: { taskIds: ['t'], title: '', at: '' } } }
  const refused = [{ type: 'text', text: zhCN.models.imageRefused }]

  test.each<[string, ChatMessage[], unknown[]]>([
    [
      'only the newest notice keeps its instruction',
      [notice(wakeQuiet, '{1}'), notice(wake, '{2}')],
      [`${wakeTitle}：\n{1}`, `${wake}\n\n${wakeTitle}：\n{2}`],
    ],
    [
      'what is told anew has not been told before',
      [notice(wake, '{1}'), said('', 'progress', 'c'), result('c', 'seen'), failed('network'), notice(wake, '{1}')],
      [undefined, 'seen', expect.stringContaining('{1}')],
    ],
    [
      'a notice stays when the user was told, or when nothing is tried again',
      [notice(wake, '{1}'), told, failed('busy'), notice(wake, '{2}'), failed('auth'), user('hi')],
      [expect.stringContaining('{1}'), 'Told', expect.stringContaining('{2}'), 'hi'],
    ],
    [
      'pictures that may have been refused are not sent again',
      [
        user([picture]),
        said('', 'progress', 'c'),
        result('c', JSON.stringify([picture])),
        failed('bad_request'),
        user([picture]),
      ],
      [refused, undefined, zhCN.models.imageRefused, [picture]],
    ],
    ['pictures outlast any other failure', [user([picture]), failed('network'), user('hi')], [[picture], 'hi']],
  ])('%s', (_, messages, contents) => {
    expect(modelHistory(relevantHistory(messages)).map(({ content }) => content)).toEqual(contents)
  })

  test.each([
    [[notice(wakeQuiet, '{}'), said('', 'progress', 'c')], true],
    [[notice(wakeQuiet, '{}'), user('hi')], false],
    [[notice(wake, '{}')], false],
  ])('a turn is quiet while it follows up on what nobody waits for: %#', (messages, quiet) => {
    expect(isQuiet(messages)).toBe(quiet)
  })
})

/*
 * Checks what a model is sent of a thread. `modelHistory` is first tested by itself, on what it
 * drops, moves and fills in. The thread tests then run `relevantHistory` before it, or alone, to
 * see how old notices, dates and tool results come out, and end with `isQuiet`. Messages come from
 * small factories with fixed ids, and most checks compare contents by position.
 */
import { describe, expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { transcript } from '../history/transcript.ts'
import type { ChatMessage, MessageKind } from '../messages/types.ts'
import { isPastNotice, isQuiet, modelHistory, relevantHistory } from './model-history.ts'

/**
 * It has no `at`, so it is never dated, and `latestPause` takes the present for its time.
 */
const user = (content: ChatMessage['content']): ChatMessage => ({ id: 'u', role: 'user', content })
/**
 * The id matters: the note at the end of `cut` is made with the same `r`.
 */
const result = (toolCallId: string, content: string): ChatMessage => ({ id: 'r', role: 'tool', toolCallId, content })
const callOf = (id: string, name: string) => ({ id, type: 'function' as const, function: { name, arguments: '{}' } })
/**
 * Without a kind it counts as a reply. Its calls are named `look`, so the choice card case has to
 * replace `toolCalls`.
 */
const said = (content: string, kind?: MessageKind, ...calls: string[]): ChatMessage => ({
  id: 'a',
  role: 'assistant',
  content,
  metadata: { kind },
  toolCalls: calls.map((id) => callOf(id, 'look')),
})
const picture = { type: 'image', source: { type: 'data', value: 'AA' } } as const

// Each row has a title, the messages, and the contents expected in order. An `undefined` content
// is an assistant message kept only for its calls.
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
  // The order proves where results land. In the late case, `c1` and `c2` reserve places 1 and 2
  // and "hi" takes 3, so the result of `c1`, though last to arrive, still fills place 1.
  expect(modelHistory(messages).map(({ content }) => content)).toEqual(contents)
})

describe('in a thread', () => {
  const { wake, wakeCheckIn, wakeQuiet, wakeTitle } = zhCN.proactive
  // The blank line before the title is what `resultsIn` searches for, and the kind must be
  // `system`. Without either, the message would count as no notice.
  const notice = (instruction: string, results: string): ChatMessage => ({
    ...user(`${instruction}\n\n${wakeTitle}：\n${results}`),
    metadata: { kind: 'system' },
  })
  const failed = (category: string): ChatMessage => ({ ...said('', 'error'), metadata: { kind: 'error', category } })

  test.each<[string, ChatMessage[], unknown[]]>([
    [
      'only the newest notice keeps its instruction',
      [notice(wakeQuiet, '{1}'), notice(wake, '{2}')],
      [`${wakeTitle}：\n{1}`, `${wake}\n\n${wakeTitle}：\n{2}`],
    ],
    [
      'a check-in that was not sent has asked the user nothing',
      [notice(wakeCheckIn, '{"checkIn":"要不要我回信？"}'), user('好')],
      [`${wakeTitle}：\n`, '好'],
    ],
  ])('%s', (_, messages, contents) => {
    // The first message stands before the latest one in the user's role, so it is cut down to
    // title and results. A check-in loses its results too, lest "好" seems to answer its question.
    expect(modelHistory(relevantHistory(messages)).map(({ content }) => content)).toEqual(contents)
  })

  describe('that lasts for days', () => {
    // A time without an offset is parsed as local time, so 18:55 here is 18:55 again once it is
    // told in the local zone. The spread keeps the kind that a notice was given.
    const at = (time: string, message: ChatMessage): ChatMessage => ({
      ...message,
      metadata: { ...message.metadata, at: new Date(`2026-12-${time}`).toISOString() },
    })
    const read = '字'.repeat(2001)
    const page = { url: 'https://a.example/', tabId: 7, snapshotId: 's', documentKey: 'd', body: '页', axTargets: [] }
    const pageText = (more = {}) => JSON.stringify({ page: { ...page, elements: [{ index: 1 }], ...more } })
    // One message with two calls, then a plain text result and a page. After an opening user
    // message, the results stand at 2 and 3.
    const reads = [said('', 'progress', 'c', 'd'), result('c', read), result('d', pageText({ body: read }))]
    const sent = (messages: ChatMessage[]) => relevantHistory(messages).map(({ content }) => content)
    const cut = `${'字'.repeat(1000)}${zhCN.history.olderResult('r')}`
    // The key order counts, since the results are compared as strings.
    const pastPage = (body: string) => JSON.stringify({ page: { url: page.url, tabId: 7, body } })

    test('of an action on a remote screen stays what was done, not where its picture was', () => {
      const done = { status: 'succeeded', action: 'desktop left_click (1, 2)', warning: '没有发送' }
      const shown = JSON.stringify({ ...done, receiptId: 'r', screen: {}, screenshot: '已附上', savedTo: '/r.jpg' })
      const messages = [said('', 'progress', 'c'), result('c', shown)]
      expect(sent([...messages, user('付了没')])[1]).toBe(JSON.stringify(done))
      // With no message in the user's role, `latest` is -1, so no result counts as past and this
      // one stays whole.
      expect(sent(messages)[1]).toBe(shown)
    })

    test('a picture file of an earlier turn is said to be out of sight', () => {
      const original = { format: 'jpeg', width: 3024, height: 4032 }
      const sentAs = { original, copied: true, width: 768, height: 1024, mimeType: 'image/jpeg', base64: '' }
      const message = zhCN.computerHost.operations.imageRead('~/小票.jpg', sentAs)
      const messages = [
        said('', 'progress', 'c'),
        result('c', JSON.stringify({ path: '/li/小票.jpg', ...original, message })),
      ]
      expect(sent(messages)[1]).toContain('为了发给你')
      expect(sent([...messages, user('哪张最贵')])[1]).toMatch(/小票.*现在看不到/)
      expect(sent([...messages, user('哪张最贵')])[1]).not.toContain('为了发给你')
    })

    test('what the user said bears its date, and so do results that were told', () => {
      const messages = [
        at('22T18:55', user('明天看牙')),
        at('22T18:56', user([picture])),
        at('23T08:00', user(' ')),
        at('23T09:00', notice(wake, '{1}')),
        at('24T18:00', { ...said('明天交物业费'), metadata: { kind: 'reply', source: 'task' } }),
        user('哪天'),
      ]
      const dentist = '【2026年12月22日星期二 18:55】\n\n明天看牙'
      // Six messages give seven: the reminder is preceded by one that bears its time. The blank
      // message and the last, which has no time, stay undated.
      expect(sent(messages)).toEqual([
        dentist,
        [{ type: 'text', text: '【2026年12月22日星期二 18:56】' }, picture],
        ' ',
        `${wakeTitle}：\n【2026年12月23日星期三 09:00】\n{1}`,
        `${wakeTitle}：\n【2026年12月24日星期四 18:00】`,
        '明天交物业费',
        '哪天',
      ])
      const [first] = relevantHistory(messages)
      // `toBe` asks for the very same object, so a longer thread must reuse the dated copy instead
      // of building an equal one.
      expect(relevantHistory([...messages, user('喂')])[0]).toBe(first)
      expect(relevantHistory(messages).map(isPastNotice)).toEqual([false, false, false, true, true, false, false])
    })

    const stopped = { ...user('stopped'), metadata: { kind: 'system', stopped: true } } as const
    // The limit is 30 minutes and must be exceeded: 10:30 after 10:00 is no pause, 10:31 is one. A
    // pause once found stays, so the quick exchange at 11:02 doesn't bring back what was cut at
    // 11:00.
    test.each<[string, ChatMessage[], 'whole' | 'cut']>([
      ['soon after an answer', [at('22T10:00', said('Answer')), at('22T10:30', user('go on'))], 'whole'],
      ['long after an answer', [at('22T10:00', said('Answer')), at('22T10:31', user('go on'))], 'cut'],
      [
        'soon after that pause',
        [
          at('22T10:00', said('Answer')),
          at('22T11:00', user('a')),
          at('22T11:01', said('b')),
          at('22T11:02', user('c')),
        ],
        'cut',
      ],
      ['after a failure', [at('22T10:00', failed('network')), at('22T15:00', user('go on'))], 'whole'],
      ['after a stop', [at('22T10:00', said('Half')), at('22T15:00', stopped), at('22T15:00', user('go on'))], 'whole'],
      ['while results are told', [at('22T10:00', said('Answer')), at('22T10:01', notice(wake, '{1}'))], 'cut'],
      [
        'after results were told, with the request still open',
        [
          at('22T10:00', failed('network')),
          at('22T12:00', notice(wake, '{1}')),
          at('22T12:00', said('Told')),
          at('22T15:00', user('go on')),
        ],
        'whole',
      ],
    ])('what was read is sent %s', (_, later, length) => {
      const [, , text, web] = sent([at('22T09:00', user('read')), ...reads, ...later])
      // Even when sent whole, the page has lost its element numbers and snapshot, because its turn
      // is over.
      expect([text, web]).toEqual(length === 'cut' ? [cut, pastPage(cut)] : [read, pastPage(read)])
    })

    test('the turn that reads a page has its numbers, and summaries have all that was read', () => {
      const messages = [at('22T09:00', user('read')), ...reads]
      expect(sent(messages)[3]).toBe(pageText({ body: read }))
      const later = relevantHistory([...messages, at('22T10:00', said('Answer')), at('23T10:00', user('go on'))])
      // The pause of a day has shortened the results in `later`, yet their transcript must equal
      // that of the untouched ones.
      expect(transcript(later.slice(1, 4))).toBe(transcript(reads))
    })
  })

  test.each([
    [[notice(wakeQuiet, '{}'), said('', 'progress', 'c')], true],
    [[notice(wakeQuiet, '{}'), user('hi')], false],
    [[notice(wake, '{}')], false],
  ])('a turn is quiet while it follows up on what nobody waits for: %#', (messages, quiet) => {
    // Only the last message in the user's role decides: the agent's own progress after a quiet
    // notice changes nothing, while "hi" ends the quiet.
    expect(isQuiet(messages)).toBe(quiet)
  })
})

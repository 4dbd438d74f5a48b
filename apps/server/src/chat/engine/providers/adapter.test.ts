/** What really goes over the wire, for each API. */
import { describe, expect, test } from 'vitest'
import { modelTurn, PICTURE, tool } from '../../../../test/model-turn.ts'
import { PROVIDER_KEY, scriptedProvider } from '../../../../test/provider.ts'
import type { ChatMessage } from '../../messages/types.ts'
import type { ProviderProfile } from '../../models/profile.ts'

/**
 * Answers with a text and a picture, so the second request of a round trip shows how each API
 * takes a mixed tool result. The arguments don't matter to it.
 */
const look = tool('look', () => [{ type: 'text', content: 'seen' }, PICTURE])

/** An earlier turn with another provider, and a turn that the server started after it. */
const history: ChatMessage[] = [
  { id: '1', role: 'user', content: 'Before' },
  { id: '2', role: 'reasoning', content: 'Old thought' },
  { id: '3', role: 'assistant', content: 'Reply' },
  {
    id: '4',
    role: 'assistant',
    toolCalls: [{ id: 'fn.look:0', type: 'function', function: { name: 'look', arguments: '{}' } }],
  },
  { id: '5', role: 'tool', toolCallId: 'fn.look:0', content: 'old' },
  { id: '6', role: 'user', content: 'Hello' },
]

/** Runs a turn against the given streams. */
async function exchange(profile: Partial<ProviderProfile>, streams: object[][], messages = history) {
  // Each stream answers one call of the model, so a turn that uses the tool needs two. `await
  // using` closes the provider when the function ends, also after an error.
  await using provider = await scriptedProvider(streams.map((raw) => ({ raw })))
  // `new URL('/', …)` drops the path of the provider's URL. The adapters chosen by `kind` put
  // their own in its place, as the paths expected below show, such as `/v1/messages`.
  const baseUrl = profile.kind ? new URL('/', provider.url).href : provider.url
  const { events, failure } = await modelTurn(
    { model: provider.model({ baseUrl, ...profile }), tools: [look] },
    { messages },
  )
  // Joins the deltas of one event type over all steps of the turn. "Wait" from the first answer
  // and "Done" from the second thus become "WaitDone", with nothing between them.
  const said = (type: string) =>
    events.map((event) => (event.type === type && 'delta' in event ? event.delta : '')).join('')
  const heard = {
    thought: said('REASONING_MESSAGE_CONTENT'),
    args: said('TOOL_CALL_ARGS'),
    text: said('TEXT_MESSAGE_CONTENT'),
  }
  // The last request is the one to look at: after a tool call it holds the old history, the answer
  // just streamed and the tool's result.
  return { failure, heard, request: provider.requests.at(-1) }
}

const WHOLE_TURN = { thought: 'Hm', args: '{"q":1}', text: 'WaitDone' }

describe('chat completions', () => {
  const chunk = (delta: object, finish_reason?: string) => ({ choices: [{ delta, finish_reason }] })
  const call = { index: 0, id: 'c1', function: { name: 'look', arguments: '{"q":1}' } }
  // The first chunk has reasoning under two names. Only `thought` is the profile's field, so
  // hearing anything of "other" would break the comparison with `WHOLE_TURN`.
  const streams = [
    [
      chunk({ thought: 'Hm', reasoning_content: 'other' }),
      chunk({ content: 'Wait', tool_calls: [call] }, 'tool_calls'),
    ],
    [chunk({ content: 'Done' }, 'stop')],
  ]

  test("reads and sends reasoning in the profile's field", async () => {
    const { heard, request } = await exchange(
      { thinking: true, reasoningField: 'thought', maxOutputTokens: 1000 },
      streams,
    )
    expect(heard).toEqual(WHOLE_TURN)
    expect(request?.body).toMatchObject({
      thinking: { type: 'enabled' },
      max_tokens: 1000,
      stream_options: { include_usage: true },
    })
    // "Old thought" comes twice because `toPrompt` keeps the reasoning until a user or tool
    // message clears it: both the reply and the call after it are given it. "Hm" belongs to the
    // answer of this turn.
    expect(request?.body.messages.flatMap((message) => message.thought ?? [])).toEqual([
      'Old thought',
      'Old thought',
      'Hm',
    ])
    expect(JSON.stringify(request?.body)).not.toContain('reasoning_content')
  })

  test('a message with calls has the reasoning field even when the model did not think, and only its own reasoning', async () => {
    // `slice(1)` leaves only the closing answer, so the turn makes a single call and its request
    // holds nothing but the given messages.
    const { request } = await exchange({ reasoningField: 'thought' }, streams.slice(1), [
      ...history.filter(({ role }) => role !== 'reasoning'),
      { id: '7', role: 'reasoning', content: 'Cut' },
      { id: '8', role: 'assistant', content: 'Hal' },
      { id: '9', role: 'reasoning', content: 'Again' },
      { id: '10', role: 'assistant', content: 'Whole' },
      { id: '11', role: 'user', content: 'More' },
    ])
    const answers = request?.body.messages.filter(({ role }) => role === 'assistant')
    // In order: "Reply" has neither calls nor reasoning and gets no field, the message with the
    // call gets an empty one, "Hal" gets "Cut" and "Whole" gets "Again". The second reasoning
    // replaces the first instead of being added to it.
    expect(answers?.map(({ thought }) => thought)).toEqual([undefined, '', 'Cut', 'Again'])
  })

  // The rows are: tags split between chunks, with another closing tag inside the thought and blank
  // lines after it that are dropped; a thought that never closes, whose half tag still counts as
  // thought; a beginning that only resembles the tag, after which a real tag stays text; and a
  // lone "<" that must still come out when the stream ends.
  test.each([
    [['\n<thi', 'nk>\nA { brace', ' </', 'b></thi', 'nk>', '\n\n', 'Hel', 'lo'], '\nA { brace </b>', 'Hello'],
    [['<think>Only thou', 'ghts</thi'], 'Only thoughts</thi', ''],
    [['<thin', ' ice>, it <think>s</think>'], '', '<thin ice>, it <think>s</think>'],
    [['', ' ', '<'], '', ' <'],
  ])('takes thoughts in front of the text for reasoning: %j', async (pieces, thought, text) => {
    // Each piece travels in a chunk of its own, so a tag can be recognised only across chunks. The
    // empty last chunk carries the finish reason.
    const stream = [...pieces.map((content) => chunk({ content })), chunk({}, 'stop')]
    expect((await exchange({}, [stream])).heard).toEqual({ thought, text, args: '' })
  })

  test('sends nothing that the profile does not ask for', async () => {
    const { request } = await exchange({}, streams)
    // The pattern also matches the words "Old thought" from the history, so it proves that past
    // reasoning is left out along with the fields and options.
    expect(JSON.stringify(request?.body)).not.toMatch(/thinking|reasoning|thought|max_tokens/)
  })
})

describe('Responses', () => {
  // Frames an output item as the API streams it: added, its deltas, done. Text reaches the reader
  // through the deltas alone, since the message items carry no content, whereas the function call
  // has its arguments in the item and no deltas.
  const item = (output_index: number, item: object, ...deltas: object[]) => [
    { type: 'response.output_item.added', output_index, item },
    ...deltas.map((delta) => ({ output_index, ...delta })),
    { type: 'response.output_item.done', output_index, item: { ...item, status: 'completed' } },
  ]
  const text = (delta: string) =>
    item(2, { type: 'message', id: 'msg_1' }, { type: 'response.output_text.delta', item_id: 'msg_1', delta })
  const end = { type: 'response.completed', response: { usage: { input_tokens: 1, output_tokens: 1 } } }
  const thought = { type: 'response.reasoning_summary_text.delta', item_id: 'rs_1', summary_index: 0, delta: 'Hm' }
  // The call has index 1 and the text index 2, so the text arrives after the call. The closing
  // `end` is left off: tests that want a complete stream append it.
  const first = [
    ...item(0, { type: 'reasoning', id: 'rs_1', encrypted_content: 'sealed' }, thought),
    ...item(1, { type: 'function_call', id: 'fc_1', call_id: 'c1', name: 'look', arguments: '{"q":1}' }),
    ...text('Wait'),
  ]
  const profile = { chatCompletions: false, thinking: true, maxOutputTokens: 1000 }

  test('a round trip carries the sealed reasoning, puts text before calls and refers to nothing stored', async () => {
    const { failure, heard, request } = await exchange(profile, [
      [...first, end],
      [...text('Done'), end],
    ])
    // `toEqual` takes a key that is undefined for a missing one, so this also asserts that the
    // turn had no failure.
    expect({ failure, heard }).toEqual({ heard: WHOLE_TURN })
    expect(request).toMatchObject({ path: '/v1/responses', headers: { authorization: `Bearer ${PROVIDER_KEY}` } })
    // `toMatchObject` lets objects have more keys but compares arrays by length and order. The
    // input must therefore be exactly these ten items: "Old thought", which has no sealed content,
    // must not appear, and "Wait" must stand before the call although it was streamed after it.
    expect(request?.body).toMatchObject({
      store: false,
      include: ['reasoning.encrypted_content'],
      reasoning: { effort: 'medium' },
      max_output_tokens: 1000,
      input: [
        { content: 'Be kind.' },
        { role: 'user' },
        { role: 'assistant', content: 'Reply' },
        { type: 'function_call' },
        { type: 'function_call_output', output: 'old' },
        { role: 'user' },
        { type: 'reasoning', encrypted_content: 'sealed' },
        { role: 'assistant', content: 'Wait' },
        { type: 'function_call', call_id: 'c1', arguments: '{"q":1}' },
        {
          type: 'function_call_output',
          call_id: 'c1',
          output: [{ text: 'seen' }, { image_url: 'data:image/jpeg;base64,cGl4ZWxz' }],
        },
      ],
    })
  })

  test('two texts of one answer, and two summaries, are paragraphs', async () => {
    // Opens the second summary of the same reasoning item. The border between the two is what has
    // to become a blank line, as neither delta contains one.
    const part = { type: 'response.reasoning_summary_part.added', item_id: 'rs_1', summary_index: 1 }
    const { heard } = await exchange(profile, [
      [
        ...item(0, { type: 'reasoning', id: 'rs_1' }, thought, part, { ...thought, summary_index: 1, delta: 'So' }),
        ...text('Let me check.'),
        ...item(
          3,
          { type: 'message', id: 'msg_2' },
          { type: 'response.output_text.delta', item_id: 'msg_2', delta: '# Answer' },
        ),
        end,
      ],
    ])
    expect(heard).toMatchObject({ thought: 'Hm\n\nSo', text: 'Let me check.\n\n# Answer' })
  })

  test('a stream without its end fails', async () => {
    // Every item in `first` is done and only `response.completed` is missing, so finished items
    // alone must not pass for a finished answer.
    expect((await exchange(profile, [first])).failure).toMatchObject({ category: 'network' })
  })
})

describe('Anthropic', () => {
  const block = (index: number, content_block: object, ...deltas: object[]) => [
    { type: 'content_block_start', index, content_block },
    ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
    { type: 'content_block_stop', index },
  ]
  const text = (text: string) => block(1, { type: 'text', text: '' }, { type: 'text_delta', text })
  // The stop reason and the end of the message are the last two events. The test of a broken
  // stream relies on that when it cuts them off.
  const message = (stop_reason: string, blocks: object[]) => [
    { type: 'message_start', message: { id: 'm', usage: { input_tokens: 1 } } },
    ...blocks,
    { type: 'message_delta', delta: { stop_reason }, usage: { output_tokens: 1 } },
    { type: 'message_stop' },
  ]
  // The signature comes as a delta of its own after the thinking, and a redacted block stands
  // between the text and the call. All of it has to go back in this order.
  const first = message('tool_use', [
    ...block(
      0,
      { type: 'thinking', thinking: '' },
      { type: 'thinking_delta', thinking: 'Hm' },
      { type: 'signature_delta', signature: 'signed' },
    ),
    ...text('Wait'),
    ...block(2, { type: 'redacted_thinking', data: 'sealed' }),
    ...block(
      3,
      { type: 'tool_use', id: 'c1', name: 'look', input: {} },
      { type: 'input_json_delta', partial_json: '{"q":1}' },
    ),
  ])
  const done = message('end_turn', text('Done'))
  const profile = { kind: 'anthropic', model: 'claude-sonnet-4-5', thinking: true } as const

  test('a round trip carries the signed thinking in its order', async () => {
    const { failure, heard, request } = await exchange(profile, [first, done])
    expect({ failure, heard }).toEqual({ heard: WHOLE_TURN })
    expect(request).toMatchObject({ path: '/v1/messages', headers: { 'x-api-key': PROVIDER_KEY } })
    expect(request?.body.system).toMatchObject([{ type: 'text', text: 'Be kind.' }])
    // The old id "fn.look:0" has characters that this API refuses in ids, so the call and its
    // result must be changed alike or they no longer match. Neighbouring messages of one role are
    // joined: the old result and "Hello" share one. "Old thought" has no signature and is absent.
    expect(request?.body.messages.map(({ content }) => content)).toMatchObject([
      [{ text: 'Before' }],
      [{ text: 'Reply' }, { type: 'tool_use', id: 'fn_look_0' }],
      [{ tool_use_id: 'fn_look_0' }, { text: 'Hello' }],
      [
        { type: 'thinking', thinking: 'Hm', signature: 'signed' },
        { text: 'Wait' },
        { type: 'redacted_thinking', data: 'sealed' },
        { type: 'tool_use', id: 'c1', input: { q: 1 } },
      ],
      [{ tool_use_id: 'c1', content: [{ text: 'seen' }, { source: { media_type: 'image/jpeg', data: 'cGl4ZWxz' } }] }],
    ])
  })

  // The API wants a budget of at least 1024 tokens that is smaller than `max_tokens`. A limit of
  // 1500 leaves room for 1024, while a limit of 1000 leaves none, so thinking is not sent at all.
  // The adaptive kind has no budget to fit.
  test.each([
    [{ maxOutputTokens: 30_000 }, { type: 'enabled', budget_tokens: 8192 }],
    [{ maxOutputTokens: 1500 }, { type: 'enabled', budget_tokens: 1024 }],
    [{ maxOutputTokens: 1000 }, undefined],
    [{ maxOutputTokens: 4000, thinking: false }, undefined],
    [
      { maxOutputTokens: 4000, model: 'claude-opus-4-7' },
      { type: 'adaptive', display: 'summarized' },
    ],
  ])('thinking stays within the output limit: %o', async (settings, thinking) => {
    const { request } = await exchange({ ...profile, ...settings }, [done])
    expect([request?.body.max_tokens, request?.body.thinking]).toEqual([settings.maxOutputTokens, thinking])
  })

  test('the whole past is read from the cache, in this turn and the next', async () => {
    const later: ChatMessage[] = [
      { id: '7', role: 'assistant', content: 'Later' },
      { id: '8', role: 'user', content: 'More' },
    ]
    const { request } = await exchange(profile, [first, done], [...history, ...later])
    expect(request?.body).toMatchObject({ cache_control: { type: 'ephemeral' } })
    // Matches from the nearest brace before each mark, so that each match shows the block that
    // carries it. The mark on the body itself is checked above.
    const marked = JSON.stringify(request?.body).match(/{[^{}]*"cache_control"/g)
    // What the turn before had marked is found again, however many steps it took.
    const texts = ['"Be kind."', '"old"', '"Later"']
    // Exactly three blocks are marked: the system prompt, and what stands right before each of the
    // two latest user messages, "old" before "Hello" and "Later" before "More".
    expect(marked).toEqual(texts.map((text) => expect.stringContaining(text)))
  })

  test('a model of another maker gets room for a long answer, whose blocks are joined as they are', async () => {
    // Two text blocks that split a word. They must be joined without a blank line, unlike the
    // separate messages of a Responses answer, or "Halves" would fall apart.
    const halves = [...text('Hal'), ...block(2, { type: 'text', text: '' }, { type: 'text_delta', text: 'ves' })]
    const { request, heard } = await exchange({ kind: 'anthropic', model: 'glm-4.6' }, [message('end_turn', halves)])
    expect(JSON.stringify(request?.body)).not.toContain('cache_control')
    // The profile sets no output limit, but this API requires one in each request, so a default
    // has to be sent.
    expect([request?.body.max_tokens, heard.text]).toEqual([16_384, 'Halves'])
  })

  test('a stream without its end fails', async () => {
    // All blocks are closed here; only the stop reason and the end of the message are gone.
    expect((await exchange(profile, [first.slice(0, -2)])).failure).toMatchObject({ category: 'network' })
  })
})

describe('Gemini', () => {
  const chunk = (part: object, finishReason?: string) => ({
    candidates: [{ content: { role: 'model', parts: [part] }, finishReason }],
  })
  // The signature sits beside the call in the same part, and the finish reason is "STOP" even
  // though a call is to be run. The turn must go on because of the call, not the reason.
  const first = [
    chunk({ text: 'Hm', thought: true }),
    chunk({ text: 'Wait' }),
    chunk({ functionCall: { name: 'look', args: { q: 1 } }, thoughtSignature: 'signed' }, 'STOP'),
  ]
  const done = [chunk({ text: 'Done' }, 'STOP')]
  const profile = { kind: 'gemini', model: 'gemini-3-pro-preview', thinking: true, maxOutputTokens: 1000 } as const

  test('a round trip carries the signature of the call', async () => {
    const { failure, heard, request } = await exchange(profile, [first, done])
    expect({ failure, heard }).toEqual({ heard: WHOLE_TURN })
    expect(request?.path).toBe('/v1beta/models/gemini-3-pro-preview:streamGenerateContent?alt=sse')
    expect(request?.headers['x-goog-api-key']).toBe(PROVIDER_KEY)
    // The thought "Hm" is not sent back, only the signature with its call. The picture goes inside
    // the function's response, and unlike with Anthropic, the old result and "Hello" stay separate
    // entries.
    expect(request?.body).toMatchObject({
      systemInstruction: { parts: [{ text: 'Be kind.' }] },
      generationConfig: { maxOutputTokens: 1000, thinkingConfig: { includeThoughts: true } },
      contents: [
        { parts: [{ text: 'Before' }] },
        { role: 'model', parts: [{ text: 'Reply' }, { functionCall: { name: 'look' } }] },
        { parts: [{ functionResponse: { name: 'look' } }] },
        { parts: [{ text: 'Hello' }] },
        { role: 'model', parts: [{ text: 'Wait' }, { functionCall: { args: { q: 1 } }, thoughtSignature: 'signed' }] },
        {
          parts: [
            { functionResponse: { response: { content: 'seen' }, parts: [{ inlineData: { data: 'cGl4ZWxz' } }] } },
          ],
        },
      ],
    })
  })

  test('a thread whose first words were blank does not begin with a call', async () => {
    // `with` returns a changed copy, so the shared history stays as it is for the other tests.
    // `toPrompt` makes no text part of a blank message, which would leave the model's entry with
    // the call in front; a user's entry must still come first.
    const { request } = await exchange(profile, [done], history.with(0, { id: '1', role: 'user', content: ' ' }))
    const roles = ['user', 'model', 'user', 'user'].map((role) => ({ role }))
    expect(request?.body.contents).toMatchObject(roles)
  })

  test('a picture given by URL is left to Gemini to fetch, or else named', async () => {
    const intranet = 'http://127.0.0.1:9/a.png'
    const content = [intranet, 'https://pictures.test/a.png'].map(
      (value) => ({ type: 'image', source: { type: 'url', value } }) as const,
    )
    const { request } = await exchange(profile, [done], [{ id: 'u', role: 'user', content }])
    // The picture on the local host becomes a text with its URL, as Gemini could not fetch it. The
    // public one is passed on as file data.
    const parts = [{ text: intranet }, { fileData: { fileUri: 'https://pictures.test/a.png' } }]
    expect(request?.body.contents).toMatchObject([{ parts }])
  })

  test('a stream without its end fails', async () => {
    // Without the last chunk both the call and the finish reason are missing, though a thought and
    // a text have already arrived.
    expect((await exchange(profile, [first.slice(0, -1)])).failure).toMatchObject({ category: 'network' })
  })
})

test('turns side by side are each sent through their own fetch and session, and a new key counts at once', async () => {
  await using provider = await scriptedProvider(() => 'Hi')
  // Adds the session to the request as a header, where the test can read it. Going through
  // `Headers` keeps the given ones in whatever form they come: spreading a `Headers` object
  // directly would yield nothing.
  const fetchFor =
    (session = ''): typeof fetch =>
    (url, init) =>
      fetch(url, { ...init, headers: { ...Object.fromEntries(new Headers(init?.headers)), session } })
  // The thread's id is also the text of its message, so each request tells which turn it came from
  // and which session it should carry.
  const say = (threadId: string, apiKey = PROVIDER_KEY) =>
    modelTurn(
      { model: { ...provider.model(), apiKey, fetchFor } },
      { threadId, messages: [{ id: 'm', role: 'user', content: threadId }] },
    )
  // One turn runs alone first, so that anything kept from it would show in the later ones. The two
  // after it overlap, and the last changes only the key.
  await say('first')
  await Promise.all([say('left'), say('right')])
  await say('last', 'the-next-key')

  // Requests that overlap may arrive in either order, so they are compared by their text and not
  // by their position. A mixed-up session would show as "right" under `left`.
  const sent = provider.requests.map(({ body, headers }) => [
    body.messages.at(-1)?.content,
    [headers.session, headers.authorization],
  ])
  expect(Object.fromEntries(sent)).toEqual({
    first: ['first', `Bearer ${PROVIDER_KEY}`],
    left: ['left', `Bearer ${PROVIDER_KEY}`],
    right: ['right', `Bearer ${PROVIDER_KEY}`],
    last: ['last', 'Bearer the-next-key'],
  })
})

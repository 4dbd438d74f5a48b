/*
 * Plays whole turns of the model loop against a scripted provider and looks at them from three
 * sides: the events that were emitted, the requests that the provider received, and the failure
 * with which the run ended. A script lists one answer per request, so the number of requests also
 * shows whether the loop asked again or stopped. Where the order of events matters, they are
 * replayed through the public AG-UI client, which rejects an invalid sequence. The groups go from
 * an ordinary turn through tool results, step limits and the content of prompts to retries and
 * failures.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { HttpAgent } from '@ag-ui/client'
import { EventType } from '@ag-ui/core'
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { UsageReport } from '#core/usage/meter.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { modelTurn, PICTURE, tool } from '../../../../test/model-turn.ts'
import { type Answer, Hold, type ScriptedProvider, scriptedProvider } from '../../../../test/provider.ts'
import { BROWSER_CODEC_GUIDANCE } from '../../history/browser-lossless.ts'
import type { ChatMessage } from '../../messages/types.ts'
import { type AgentEvent, TOOL_STARTED } from '../agent.ts'

/**
 * Has a shape that the redaction recognises without being told of it, unlike "hunter2" further
 * down, which is removed only by the model's own `redactCredentials`.
 */
const TOKEN = 'sk-abcdefghijklmnop1234'
const look: Answer = { toolCalls: [{ name: 'look' }] }

const systemPrompts = ({ requests }: ScriptedProvider) => requests.map(({ body }) => body.messages[0]?.content)
/**
 * Leaves out the first message, the system prompt, so index 0 is the first message of the
 * conversation.
 */
const lastSent = ({ requests }: ScriptedProvider) => requests.at(-1)?.body.messages.slice(1) ?? []
const resultsOf = (events: AgentEvent[]) =>
  events.flatMap((event) => (event.type === EventType.TOOL_CALL_RESULT ? [event.content] : []))
/**
 * Counts the tools that really began. A call that is refused beforehand has a result but no such
 * event.
 */
const startsOf = (events: AgentEvent[]) =>
  events.filter((event) => event.type === EventType.CUSTOM && event.name === TOOL_STARTED)

/** What the public client, which refuses events in a wrong order, makes of a turn. */
async function pageAfter(events: AgentEvent[]): Promise<HttpAgent> {
  // The turn's events don't include the start and the end of the run, and the client needs both.
  // Each event becomes one `data:` frame closed by a blank line, as server-sent events require.
  const ids = { threadId: 't1', runId: 'r1' }
  const framed = [{ type: EventType.RUN_STARTED, ...ids }, ...events, { type: EventType.RUN_FINISHED, ...ids }]
  const body = framed.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('')
  const fetch = async () => new Response(body, { headers: { 'content-type': 'text/event-stream' } })
  const page = new HttpAgent({ url: 'http://server.test', fetch })
  await page.runAgent()
  return page
}

afterEach(() => {
  vi.unstubAllEnvs()
})

describe('a turn', () => {
  test('thinks, speaks, runs its tools side by side and answers', async () => {
    const calls = [
      { name: 'slow', id: 'c1', args: { q: 1 } },
      { name: 'quick', id: 'c2' },
    ]
    await using provider = await scriptedProvider([
      { reasoning: ['Hm', 'm'], text: ['One ', 'moment'], toolCalls: calls },
      'Done',
    ])
    // The first tool can only finish once the second has run. If the loop ran them one after the
    // other, this turn would hang.
    const quickRan = Promise.withResolvers<void>()
    // The extra millisecond lets the result of `quick` go out first, so the two orders below
    // differ: the page gets c2 before c1, in the order in which they finished.
    const tools = [
      tool('slow', (args) => quickRan.promise.then(() => sleep(1, { got: args }))),
      tool('quick', () => quickRan.resolve()),
    ]

    const { events, failure } = await modelTurn({
      model: provider.model({ reasoningField: 'reasoning_content' }),
      tools,
    })

    expect(failure).toBeUndefined()
    expect(startsOf(events)).toMatchObject([{ value: { toolCallId: 'c1' } }, { value: { toolCallId: 'c2' } }])
    expect((await pageAfter(events)).messages).toMatchObject([
      { role: 'reasoning', content: 'Hmm' },
      {
        role: 'assistant',
        content: 'One moment',
        toolCalls: [{ function: { name: 'slow', arguments: '{"q":1}' } }, { id: 'c2' }],
      },
      { role: 'tool', toolCallId: 'c2' },
      { role: 'tool', toolCallId: 'c1' },
      { role: 'assistant', content: 'Done' },
    ])
    // The model is given the results in the order of its calls, c1 before c2, whichever tool was
    // faster. A tool that returns nothing is sent as "null".
    expect(lastSent(provider)).toMatchObject([
      { role: 'user', content: 'Hello' },
      { role: 'assistant', content: 'One moment', reasoning_content: 'Hmm', tool_calls: [{ id: 'c1' }, { id: 'c2' }] },
      { role: 'tool', tool_call_id: 'c1', content: '{"got":{"q":1}}' },
      { role: 'tool', tool_call_id: 'c2', content: 'null' },
    ])
  })

  test('keeps calls apart whose provider gives them the same id', async () => {
    // Both steps use "call_0". The second call must get a new id, or the page and the provider
    // would take two results for one call. The same new id has to show up in the events and in the
    // next request.
    const again = { toolCalls: [{ name: 'look', id: 'call_0' }] }
    await using provider = await scriptedProvider([again, again, 'Done'])
    const { events } = await modelTurn({ model: provider.model(), tools: [tool('look')] })
    const ids = (await pageAfter(events)).messages.flatMap((message) =>
      message.role === 'tool' ? [message.toolCallId] : [],
    )
    expect(new Set(ids).size).toBe(2)
    expect(lastSent(provider).flatMap((message) => message.tool_call_id ?? [])).toEqual(ids)
  })

  test("leaves the call of a page's tool open, and ends", async () => {
    // `open_workspace` comes with the input and not with the server's tools, so the server can't
    // answer it. `look` still runs, and then the turn ends with one request: asking the model
    // again would need the result that only the page can give.
    await using provider = await scriptedProvider([{ toolCalls: [{ name: 'open_workspace' }, { name: 'look' }] }])
    const { events, failure } = await modelTurn(
      { model: provider.model(), tools: [tool('look')] },
      { tools: [{ name: 'open_workspace', description: 'Opens it' }] },
    )
    expect(failure).toBeUndefined()
    expect(resultsOf(events)).toEqual(['ok'])
    const offered = provider.requests[0]?.body.tools?.map((each) => each.function.name)
    expect(offered).toEqual(['look', 'AGUISendStateSnapshot', 'AGUISendStateDelta', 'open_workspace'])
  })

  test('shows context and state, and passes on only the changes of state that apply', async () => {
    const patch = (op: string, path: string) => ({
      toolCalls: [{ name: 'AGUISendStateDelta', args: { delta: [{ op, path, value: 2 }] } }],
    })
    const replace = { toolCalls: [{ name: 'AGUISendStateSnapshot', args: { snapshot: { b: 1 } } }] }
    // The snapshot replaces the whole state, so `{ a: 1 }` becomes `{ b: 1 }`. Replacing `/a` then
    // fails because it is gone, while adding `/c` works and gives `{ b: 1, c: 2 }`. The failed
    // change is told to the model and never reaches the page.
    await using provider = await scriptedProvider([replace, patch('replace', '/a'), patch('add', '/c'), 'Done'])
    const input = { state: { a: 1 }, context: [{ description: 'Page', value: 'mail' }] }
    const { events } = await modelTurn({ model: provider.model() }, input)
    expect(systemPrompts(provider)[0]).toBe(
      `Be kind.${zhCN.tasks.contextHeader}Page:\nmail\n${zhCN.tasks.stateSection('{\n  "a": 1\n}')}`,
    )
    expect(resultsOf(events).map((text) => JSON.parse(String(text)).success)).toEqual([true, false, true])
    expect((await pageAfter(events)).state).toEqual({ b: 1, c: 2 })
  })

  test("refuses a state that a page couldn't send back, or that would fill every later prompt", async () => {
    // Wraps the core in as many arrays as there are levels: `nested(2, 1)` is `[[1]]`.
    const nested = (levels: number, core: unknown): unknown => (levels === 0 ? core : [nested(levels - 1, core)])
    const replace = (snapshot: unknown) => ({ toolCalls: [{ name: 'AGUISendStateSnapshot', args: { snapshot } }] })
    const add = (path: string, value: unknown) => ({
      toolCalls: [{ name: 'AGUISendStateDelta', args: { delta: [{ op: 'add', path, value }] } }],
    })
    // The first state is accepted and must survive the three refusals. The second adds 245 levels
    // below the object and its 10 arrays, 256 in all, so the depth of the outcome counts and not
    // that of the patch. The last is about 4,200 characters when compact, but indented by two
    // spaces per level each of its 2,000 numbers takes a line of some 200 spaces, about 410,000
    // characters together.
    const kept = { a: nested(10, 1) }
    await using provider = await scriptedProvider([
      replace(kept),
      add(`/a${'/0'.repeat(10)}`, nested(245, 1)),
      add('/b', '字'.repeat(200_000)),
      // Short as it is written, but shown with its indentation.
      replace(nested(100, Array(2000).fill(1))),
      'Done',
    ])
    const { events } = await modelTurn({ model: provider.model() })
    expect(resultsOf(events).map((text) => JSON.parse(String(text)).success)).toEqual([true, false, false, false])
    expect((await pageAfter(events)).state).toEqual(kept)
  })

  test('has reported each step and each attempt when it ends', async () => {
    await using provider = await scriptedProvider([{ error: { status: 503 } }, look, 'Done'])
    const reports: UsageReport[] = []
    // Each report takes 5 ms to be stored. If the run ended without waiting for them, the last
    // would be missing from the checks below.
    const onUsage = (report: UsageReport) => sleep(5).then(() => void reports.push(report))
    await modelTurn({ model: provider.model(), tools: [tool('look')], onUsage })
    // An attempt may be reported more than once as its state changes. Under the same key the later
    // row replaces the earlier one but keeps its place, so what remains is the final state of each
    // attempt in the order of their beginning.
    const rows = new Map(
      reports.flatMap(({ modelCalls = [] }) => modelCalls).map((row) => [row.modelCallId + row.attempt, row]),
    )
    expect([...rows.values()].map(({ attempt, state }) => `${attempt} ${state}`)).toEqual([
      '1 provider_error',
      '2 completed',
      '1 completed',
    ])
    // Two completed calls at 10 and 5 tokens each. The refused attempt adds nothing.
    expect(reports.at(-1)).toMatchObject({ promptTokens: 20, completionTokens: 10 })
  })
})

describe('tool results', () => {
  // After the call come the expected result, how many tools began, and the arguments that the next
  // request repeats. Zero starts means that the call was turned down before any tool ran; the
  // model still gets an error as its result, so it can correct itself. Arguments that can't be
  // read go back as `{}`, because the history must hold valid JSON. An object that was written as
  // a JSON string is unpacked first.
  test.each([
    ['a tool that fails', { name: 'fail' }, '{"error":"No: [redacted]"}', 1],
    ['a secret in a result', { name: 'leak' }, '{"found":["[redacted]"]}', 1],
    ['an unknown tool', { name: 'invented' }, expect.stringMatching(/^{"error":.*invented/), 0],
    ['a name without end', { name: 'x'.repeat(100_000) }, expect.stringMatching(/^{"error":.{1,200}$/), 0],
    ['arguments that are no JSON', { name: 'leak', args: '{"a":' }, expect.stringMatching(/^{"error":.*JSON/), 0],
    [
      'arguments nested without end',
      { name: 'echo', args: `{"a":${'['.repeat(20_000)}${']'.repeat(20_000)}}` },
      expect.stringMatching(/^{"error":.*JSON/),
      0,
    ],
    ['no arguments at all', { name: 'echo', args: '' }, '{}', 1],
    ['arguments written into a text', { name: 'echo', args: '"{\\"a\\":1}"' }, '{"a":1}', 1, '{"a":1}'],
  ])('%s', async (_, call, content, starts, remembered = '{}') => {
    await using provider = await scriptedProvider([{ toolCalls: [call] }, 'Done'])
    const tools = [
      tool('fail', () => Promise.reject(new Error(`No: ${TOKEN}`))),
      tool('leak', () => ({ found: [TOKEN] })),
      tool('echo', (args) => args),
    ]
    const { events, failure } = await modelTurn({ model: provider.model(), tools })
    expect(failure).toBeUndefined()
    expect(resultsOf(events)).toEqual([content])
    expect(startsOf(events)).toHaveLength(starts)
    expect(lastSent(provider).slice(1)).toMatchObject([
      { tool_calls: [{ function: { arguments: remembered } }] },
      { content },
    ])
  })

  // Gives two pictures per call, so the two calls of the next test make the four that are expected
  // there.
  const shot = tool('shot', () => [{ type: 'text', content: 'a' }, PICTURE, PICTURE])
  const sentPicture = { type: 'image_url', image_url: { url: 'data:image/jpeg;base64,cGl4ZWxz' } }

  test('pictures follow the results of a step in one message, and stay out of the events', async () => {
    await using provider = await scriptedProvider([{ toolCalls: [{ name: 'shot' }, { name: 'shot' }] }, 'Done'])
    const { events } = await modelTurn({ model: provider.model(), tools: [shot] })
    // Each result keeps its text and a note that pictures follow. The pictures come after both
    // results, in one user message, so nothing stands between the results of one step.
    const result = { role: 'tool', content: `a\n${zhCN.models.toolImagesFollow}` }
    const pictures = [{ type: 'text', text: zhCN.models.toolImages }, ...Array(4).fill(sentPicture)]
    expect(lastSent(provider).slice(2)).toMatchObject([result, result, { role: 'user', content: pictures }])
    expect(resultsOf(events)).toEqual(['a', 'a'])
  })

  test("a model without vision gets a placeholder, for the user's pictures too", async () => {
    await using provider = await scriptedProvider([{ toolCalls: [{ name: 'shot' }] }, 'Done'])
    const messages: ChatMessage[] = [{ id: 'u', role: 'user', content: [PICTURE, PICTURE] }]
    await modelTurn({ model: provider.model({ vision: false }), tools: [shot] }, { messages })
    const { imageOmitted } = zhCN.models
    // Two pictures side by side shrink to one placeholder, in the user's message as in the tool's
    // result. The `null` is the assistant's message, which had a call but no words.
    expect(lastSent(provider).map(({ content }) => content)).toEqual([imageOmitted, null, `a\n${imageOmitted}`])
  })

  test('a call that the model made up goes back in a form that providers accept', async () => {
    const id = 'c'.repeat(41)
    // Everything here is slightly out of bounds: a dot in the name, 79 characters where 64 are
    // sent, an id of 41 where 40 are sent, and half of a surrogate pair in the text and the
    // arguments. The prefix of 15 characters leaves room for 49 of the x's.
    const madeUp = { name: `multi_tool_use.${'x'.repeat(64)}`, args: '{"words": "half \\ud83d"}', id }
    await using provider = await scriptedProvider([{ text: 'half \ud83d', toolCalls: [madeUp] }, 'Done'])
    await modelTurn({ model: provider.model() })
    const [, answer, result] = lastSent(provider)
    const [call] = answer?.tool_calls ?? []
    expect(answer?.content).toBe('half \ufffd')
    expect(call?.function).toEqual({ name: `multi_tool_use_${'x'.repeat(49)}`, arguments: '{"words":"half \ufffd"}' })
    expect(call?.id).toMatch(/^[\da-f]{40}$/)
    // The id is rewritten in two places, the call and its result. They must stay equal, or the
    // provider couldn't match them.
    expect(result?.tool_call_id).toBe(call?.id)
  })

  test('a tool that is called without its prefix is named in full', async () => {
    await using provider = await scriptedProvider([{ toolCalls: [{ name: 'browser_read' }] }, 'Done'])
    await modelTurn({ model: provider.model(), tools: [{ ...tool('look'), name: 'cu_browser_read' }] })
    expect(lastSent(provider).at(-1)?.content).toContain('请用 cu_browser_read')
  })

  test("what no provider takes is left out of the user's message, and a picture gets its right name", async () => {
    await using provider = await scriptedProvider(['Done'])
    // In order: a broken character is replaced, blank text vanishes, and a data URL is taken as it
    // is. The picture declared as PNG goes out as JPEG, because its data and not its label
    // decides. The picture behind a relative address and the sound each become a sentence that
    // says so.
    const content: ChatMessage['content'] = [
      { type: 'text', text: 'half \ud83d' },
      { type: 'text', text: ' ' },
      { type: 'image', source: { type: 'data', value: sentPicture.image_url.url } },
      { type: 'image', source: { type: 'data', value: '/9j/AA==', mimeType: 'image/png' } },
      { type: 'image', source: { type: 'url', value: '/api/files/1' } },
      { type: 'audio', source: { type: 'data', value: 'AA', mimeType: 'audio/ogg' } },
    ]
    await modelTurn({ model: provider.model() }, { messages: [{ id: 'u', role: 'user', content }] })
    const refused = { type: 'text', text: zhCN.models.imageRefused }
    expect(lastSent(provider)[0]?.content).toEqual([
      { type: 'text', text: 'half \ufffd' },
      sentPicture,
      { type: 'image_url', image_url: { url: 'data:image/jpeg;base64,/9j/AA==' } },
      refused,
      { type: 'text', text: zhCN.models.fileOmitted },
    ])
  })
})

describe('steps', () => {
  test('at the limit the model closes without tools, and the run fails', async () => {
    // The script never stops calling, so only the limit can end it. Three steps run with tools;
    // the fourth request offers none and asks for a summary. Its answer calls `look` all the same,
    // and that call isn't run: there are three results for four requests.
    await using provider = await scriptedProvider(() => look)
    const options = { model: provider.model(), tools: [tool('look')], maxSteps: 3, stepLimitNote: 'Say "go on".' }
    const { events, failure } = await modelTurn(options)
    expect(failure).toMatchObject({ message: 'Say "go on".', code: 'OV-MODEL-STEP_LIMIT' })
    expect(provider.requests.map(({ body }) => body.tools !== undefined)).toEqual([true, true, true, false])
    expect(systemPrompts(provider)[3]).toBe(`Be kind.\n\n${zhCN.chat.stepLimitSummary}`)
    expect(resultsOf(events)).toHaveLength(3)
  })

  test('a model that makes the same calls in vain again and again is stopped as at the limit', async () => {
    // The calls differ in every round, by the broken text of their arguments or by `operationId`,
    // yet they must count as the same. `look` fails because its JSON isn't closed, and `run`
    // because its result holds an error.
    const inVain = (time: number): Answer[] => [
      { toolCalls: [{ name: 'look', args: `{"words": "${time}"` }] },
      { toolCalls: [{ name: 'run', args: { command: 'rm', operationId: `${time}` } }] },
    ]
    // These are 2 + 1 + 20 = 23 answers, the last of them replaced by the closing words. After the
    // one good `look` in third place the model fails ten times with `look` and nine times with
    // `run`, and then the 23rd request is the closing one, far below the 100 steps allowed.
    const script = [...inVain(0), look, ...Array.from({ length: 10 }, (_, time) => inVain(time)).flat()]
    await using provider = await scriptedProvider([...script.slice(0, -1), 'I gave up'])
    const tools = [tool('look', () => ({ status: 'running' })), tool('run', () => ({ error: 'Not allowed' }))]
    const options = { model: provider.model(), tools, maxSteps: 100, stepLimitNote: 'limit' }
    expect((await modelTurn(options)).failure).toMatchObject({ message: 'limit', code: 'OV-MODEL-STEP_LIMIT' })
    expect(provider.requests).toHaveLength(script.length)
  })

  test('a model may ask any number of times how far a command has got', async () => {
    await using provider = await scriptedProvider([...Array(30).fill(look), 'Done'])
    // The result is the same 30 times over, but `error: null` is no error, so the calls aren't in
    // vain.
    const tools = [tool('look', () => ({ status: 'running', error: null }))]
    const { failure } = await modelTurn({ model: provider.model(), tools, maxSteps: 100, stepLimitNote: 'limit' })
    expect(failure).toBeUndefined()
  })

  test('a call that is cut at the output limit runs nowhere, and the model is told to make it in parts', async () => {
    const cut: Answer = {
      toolCalls: [{ name: 'look', args: '{"text": "Once upon' }, { name: 'open_workspace' }],
      finishReason: 'length',
    }
    // Two cut answers in a row are tolerated, and a good call in between starts the count anew:
    // otherwise the fourth cut would fail the run, as three in a row do in the table of failures
    // below.
    await using provider = await scriptedProvider([cut, cut, look, cut, cut, 'Done'])
    const execute = vi.fn(() => 'ok')
    const { events, failure } = await modelTurn(
      { model: provider.model(), tools: [tool('look', execute)] },
      { tools: [{ name: 'open_workspace', description: 'Opens it' }] },
    )
    expect(failure).toBeUndefined()
    const refusal = JSON.stringify({ error: zhCN.models.callCut })
    // Each cut answer has two calls and both are refused, so two such answers give four refusals.
    // `open_workspace` is among them although its arguments are complete: left open for the page,
    // it would have ended the turn.
    expect(resultsOf(events)).toEqual([...Array(4).fill(refusal), 'ok', ...Array(4).fill(refusal)])
    expect(execute).toHaveBeenCalledOnce()
  })

  const blank: Answer = { reasoning: 'Hm', text: '\n' }
  // Only a user who is waiting and has got nothing at all is owed words, so the model is asked
  // once more, and a second blank answer fails the run. After a tool has run, or when nobody
  // waits, silence is a valid end. The newline in the text doesn't count as words.
  test.each([
    ['once', [blank, 'Hello'], true, undefined],
    ['twice', [blank, blank], true, { category: 'unknown' }],
    ['after a call', [look, blank], true, undefined],
    ['to a notice', [blank], false, undefined],
  ])('an answer without words %s', async (_, script, userWaits, failure) => {
    await using provider = await scriptedProvider(script)
    const chatTurn = { resultOwed: false, userWaits }
    const turn = await modelTurn({ model: provider.model(), tools: [tool('look')], chatTurn })
    expect(provider.requests).toHaveLength(script.length)
    if (failure) expect(turn.failure).toMatchObject(failure)
    else expect(turn.failure).toBeUndefined()
  })

  // The limit is two steps. An answer in the second needs no closing request, and neither does a
  // limit without a note, which ends the run quietly. In the third case the caller stops it after
  // one step.
  test.each([
    ['an answer in the last step', [look, 'Done'], { stepLimitNote: 'limit' }],
    ['a limit without a note', [look, look], {}],
    ['a caller who has had enough', [look], { stepLimitNote: 'limit', shouldContinue: () => false }],
  ])('%s ends the run well', async (_, script, options) => {
    await using provider = await scriptedProvider(script)
    const { failure } = await modelTurn({ model: provider.model(), tools: [tool('look')], maxSteps: 2, ...options })
    expect(failure).toBeUndefined()
    expect(provider.requests).toHaveLength(script.length)
  })

  const { acknowledgeTools, unreportedResult } = zhCN.chat

  // The last column holds the note that each request carries behind the user's message, empty
  // where there is none. The reminder comes after a first silent call and isn't repeated after the
  // next; words before the call make it needless. A line break doesn't count as words, so the owed
  // result is followed by the reminder.
  test.each([
    ['silent tools', false, [look, look, 'Done'], ['', acknowledgeTools, '']],
    ['words first', false, [{ ...look, text: 'Sure' }, ' '], ['', '']],
    ['a result still owed', true, [{ ...look, text: '\n' }, 'Done'], [unreportedResult, acknowledgeTools]],
  ])('reminds the model to speak: %s', async (_, resultOwed, script, notes) => {
    await using provider = await scriptedProvider(script)
    await modelTurn({ model: provider.model(), tools: [tool('look')], chatTurn: { resultOwed } })
    // In front of the history, a note would have the provider read all of it anew.
    expect(new Set(systemPrompts(provider))).toEqual(new Set(['Be kind.']))
    const asked = provider.requests.map(({ body }) => body.messages[1]?.content)
    expect(asked).toEqual(notes.map((note) => `Hello\n\n${note}`.trim()))
  })

  // The number says how often `send` must have run. Plain words with nothing sent bring one
  // reminder, after which the model may send them or leave it at that. Once something was sent, or
  // when there were no words, no reminder follows.
  test.each<[string, Answer[], number]>([
    ['is asked to send its words', [{ text: '该喝水了' }, { toolCalls: [{ name: 'send' }] }, { text: '已发送' }], 1],
    ['may have meant them for nobody', [{ text: '不用说' }, { text: '没有要说的' }], 0],
    ['is left alone when it has sent some', [{ toolCalls: [{ name: 'send' }] }, { text: '已发送' }], 1],
    ['is left alone when it is silent', [{ text: '' }], 0],
  ])('a model whose plain words reach nobody %s', async (_, script, messages) => {
    await using provider = await scriptedProvider(script)
    let sent = 0
    const chatTurn = { resultOwed: false, isHeard: () => sent > 0 }
    await modelTurn({ model: provider.model(), tools: [tool('send', () => ++sent)], chatTurn })
    expect([sent, provider.requests.length]).toEqual([messages, script.length])
    const sawReminder = provider.requests.map(({ body }) => JSON.stringify(body).includes(zhCN.models.unheard))
    // One request at most shows the reminder: it isn't kept in the history, so the request after
    // `send` is without it.
    expect(sawReminder.filter(Boolean)).toHaveLength(script[0]?.text ? 1 : 0)
    expect(JSON.stringify(provider.requests)).not.toContain(acknowledgeTools)
  })
})

describe('what a call sends', () => {
  test('is folded anew from the whole turn, and whole when folding fails', async () => {
    await using provider = await scriptedProvider([look, 'Done'])
    // Works on the first request, where the turn holds one message, and throws on the second. That
    // request then carries "Hello": the folding starts from the real history each time and not
    // from the earlier summary.
    const foldTurn = async (messages: ChatMessage[]): Promise<ChatMessage[]> => {
      if (messages.length > 1) throw new Error('No summary')
      return [{ id: 'fold', role: 'user', content: 'Summary' }]
    }
    await modelTurn({ model: provider.model(), tools: [tool('look')], foldTurn })
    expect(provider.requests.map(({ body }) => body.messages[1]?.content)).toEqual(['Summary', 'Hello'])
  })

  test('holds no saved credential, wherever it stood', async () => {
    const leaky = { reasoning: 'hunter2', text: 'hunter2', toolCalls: [{ name: 'look', args: { key: 'hunter2' } }] }
    await using provider = await scriptedProvider([leaky, 'Done'])
    const redactCredentials = <Value>(value: Value): Value =>
      JSON.parse(JSON.stringify(value).replaceAll('hunter2', 'SAVED'))
    await modelTurn({
      model: { ...provider.model({ reasoningField: 'reasoning_content' }), redactCredentials },
      prompt: 'hunter2',
      tools: [tool('look', () => 'hunter2')],
      // The folded text brings in the secret too, so credentials must be removed after folding and
      // not before.
      foldTurn: async (messages) => [{ id: 'fold', role: 'user', content: 'hunter2' }, ...messages.slice(1)],
    })
    // The six places are the system prompt, the folded message, the reasoning, the text, the
    // arguments of the call and the tool's result. The second request is the first to hold them
    // all.
    expect(JSON.stringify(provider.requests[1]?.body).match(/hunter2|SAVED/g)).toEqual(Array(6).fill('SAVED'))
  })

  test('packs browser snapshots and explains them last', async () => {
    const elements = Array.from({ length: 100 }, (_, id) => ({
      accessibleName: 'A long name that every button repeats',
      id,
    }))
    const snapshot = { snapshotId: 's', documentKey: 'd', elements }
    await using provider = await scriptedProvider([{ toolCalls: [{ name: 'cu_browser_open' }] }, 'Done'])
    const tools = [tool('cu_browser_open', () => snapshot)]
    // With one step allowed, the second request is the closing one, which adds its own note to the
    // system prompt. The guidance has to come behind that note. The events keep the snapshot in
    // full, since the packed form is meant for the model alone.
    const { events } = await modelTurn({ model: provider.model(), tools, maxSteps: 1, stepLimitNote: 'limit' })
    expect(systemPrompts(provider)).toEqual([
      `Be kind.\n\n${BROWSER_CODEC_GUIDANCE}`,
      `Be kind.\n\n${zhCN.chat.stepLimitSummary}\n\n${BROWSER_CODEC_GUIDANCE}`,
    ])
    expect(lastSent(provider).at(-1)?.content).toContain('orvanel.browser.snapshot.v3')
    expect(resultsOf(events)).toEqual([JSON.stringify(snapshot)])
  })
})

describe('work that nobody waits for', () => {
  const patient = { retryWaitsMs: [1, 1] }

  test.each<[string, Answer]>([
    ['the connection breaks in mid-answer', { ...look, text: 'Half', breakOff: 'reset' }],
    ['the provider is overloaded in mid-answer', { text: 'Half', finishReason: 'insufficient_system_resource' }],
    ['the provider is busy', { error: { status: 503 } }],
  ])('asks the same again when %s, and the half answer is never heard', async (_, hiccup) => {
    // A 503 is asked again within one call, three requests in all, before the loop sees a failure.
    // The other two break an answer that had already begun, and there each request is a failure of
    // its own.
    const attempts = hiccup.error ? 3 : 1
    await using provider = await scriptedProvider([
      look,
      ...Array(attempts).fill(hiccup),
      { ...look, text: 'Whole' },
      'Done',
    ])
    const { events, failure } = await modelTurn({ model: provider.model(), tools: [tool('look')], ...patient })
    expect(failure).toBeUndefined()
    expect((await pageAfter(events)).messages.map(({ role, content }) => [role, content])).toEqual([
      ...[
        ['assistant', undefined],
        ['tool', 'ok'],
        ['assistant', 'Whole'],
        ['tool', 'ok'],
        ['assistant', 'Done'],
      ],
    ])
    // Skips the first step. The repeated requests must equal the one that failed, which also
    // proves that nothing of the half answer got into the history.
    const [, first, ...again] = provider.requests.map(({ body }) => body.messages)
    expect(again.slice(0, attempts)).toEqual(Array(attempts).fill(first))
  })

  test('fails in the end, with the words of the last answer', async () => {
    // Two waits allow three attempts. The words of the first two are held back while another
    // attempt may follow; after the last there is none, so "Three" goes out together with the
    // failure.
    await using provider = await scriptedProvider(['One', 'Two', 'Three'].map((text) => ({ text, breakOff: 'reset' })))
    const { events, failure } = await modelTurn({ model: provider.model(), ...patient })
    expect(failure).toMatchObject({ category: 'network' })
    expect(events.filter((event) => 'delta' in event)).toMatchObject([{ delta: 'Three' }])
  })

  test('does not repeat what cannot pass, and a stop ends the wait', async () => {
    await using provider = await scriptedProvider(() => ({ error: { status: 400 } }))
    await modelTurn({ model: provider.model(), ...patient })
    expect(provider.requests).toHaveLength(1)

    const stop = new AbortController()
    await using busy = await scriptedProvider(() => ({ text: 'Half', breakOff: 'end' }))
    // A wait of a minute is far longer than the test may take, so it ends only because the stop
    // cuts it short.
    const turn = modelTurn({ model: busy.model(), retryWaitsMs: [60_000] }, {}, stop.signal)
    await expect.poll(() => busy.requests).toHaveLength(1)
    // Once the connection has closed the attempt is over, so the stop falls into the time after it
    // and not into the answer.
    await busy.requests[0]?.closed
    stop.abort()
    await turn
    expect(busy.requests).toHaveLength(1)
  })
})

describe('failures', () => {
  // The number is how many requests are made without any patience of the loop. A rate limit is
  // tried three times, but an empty account behind the same 429 only once, since waiting wouldn't
  // help. Cut calls take three because the model is told of it and asked again. A number in the
  // words, such as 401 in a field's name or the 429 at the end, must not be taken for the status.
  test.each<[string, Answer, string, number]>([
    ['a refused key', { error: { status: 401, message: `Wrong: ${TOKEN}` } }, 'auth', 1],
    ['a bad request', { error: { status: 400 } }, 'bad_request', 1],
    ['a rate limit', { error: { status: 429 } }, 'rate', 3],
    ['an error inside the stream', { raw: [{ error: { message: 'Later', code: 503 } }] }, 'busy', 1],
    ['a dead connection', { ...look, text: 'Half', breakOff: 'reset' }, 'network', 1],
    ['a stream that just ends', { ...look, breakOff: 'end' }, 'network', 1],
    ['an answer cut at the output limit', { text: 'Half', finishReason: 'length' }, 'unknown', 1],
    ['calls that are cut each time', { ...look, finishReason: 'length' }, 'unknown', 3],
    ['an empty account behind a 429', { error: { status: 429, message: '余额不足' } }, 'auth', 1],
    ['a refused key behind a 400', { error: { status: 400, message: 'API key not valid.' } }, 'auth', 1],
    ['a field with a number', { error: { status: 400, message: "Invalid 'messages[401].key'" } }, 'bad_request', 1],
    [
      'an error that quotes the request',
      { error: { status: 400, message: `${'字'.repeat(1000)} 429` } },
      'bad_request',
      1,
    ],
  ])('%s fails the run and runs no tool', async (_, answer, category, attempts) => {
    await using provider = await scriptedProvider(() => answer)
    const { events, failure } = await modelTurn({ model: provider.model(), tools: [tool('look')] })
    const message = expect.not.stringContaining(TOKEN)
    expect(failure).toMatchObject({ name: 'RunError', message, category, code: `OV-MODEL-${category.toUpperCase()}` })
    expect(provider.requests).toHaveLength(attempts)
    // Two of the broken answers already contained a call to `look`. It must not run, because its
    // answer never came to a proper end.
    expect(startsOf(events)).toEqual([])
  })

  // The reply has no failing status, so the category comes from the words alone. They are quoted
  // as they arrived, because the library's own error would only say that it couldn't read them.
  test.each([
    [{ error: { message: 'Insufficient Balance' } }, 'auth', '{"error":{"message":"Insufficient Balance"}}'],
    ['\n<html>Sign in to the hotel', 'unknown', '<html>Sign in to the hotel'],
  ])('what comes in place of a stream is told: %j', async (raw, category, message) => {
    await using provider = await scriptedProvider([{ raw }])
    expect((await modelTurn({ model: provider.model() })).failure).toMatchObject({ category, message })
  })

  test('in another form than the API has is told too', async () => {
    await using provider = await scriptedProvider([{ error: { status: 429, message: '您的账户已欠费' } }])
    // The error has the form of another API, so the library can't read it. The message then quotes
    // the raw body behind the status, and the words on the unpaid account outweigh the 429.
    const { failure } = await modelTurn({ model: provider.model({ kind: 'anthropic' }) })
    expect(failure).toMatchObject({ category: 'auth', message: expect.stringMatching(/^429 .*已欠费/) })
  })

  test('only the beginning of an error is kept', async () => {
    await using provider = await scriptedProvider([{ error: { status: 400, message: `No: ${'字'.repeat(100_000)}` } }])
    const { failure } = await modelTurn({ model: provider.model() })
    // The kept message is held to about 1,000 characters; the rest is room for the name that
    // `String` puts in front.
    expect(String(failure).length).toBeLessThan(1100)
  })

  test('a model that could not be resolved fails the run with its message', async () => {
    const message = zhCN.models.missingKey('default', 'env:OPENAI_API_KEY')
    expect((await modelTurn({ model: new Error(message) })).failure).toMatchObject({ message, category: 'auth' })
  })

  // The first never answers at all, the second stops after "Half". The silence must be noticed in
  // both, before the stream exists and while it is being read.
  test.each([
    ['before its first byte', () => new Promise<never>(() => {})],
    ['in mid-answer', () => ({ text: ['Half', new Hold()] })],
  ])('a model that falls silent %s is cut off', async (_, script) => {
    await using provider = await scriptedProvider(script)
    const { failure } = await modelTurn({ model: provider.model(), idleTimeoutMs: 150 })
    expect(failure).toMatchObject({
      message: zhCN.chat.modelIdleTimeout,
      code: 'OV-MODEL-TIMEOUT',
      category: 'timeout',
    })
    // Hangs if the connection stays open, so the timeout has to close it and not merely fail the
    // run.
    await provider.requests[0]?.closed
  })

  test('neither a slow tool nor a slow answer counts as silence', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    const events: AgentEvent[] = []
    // Moves the clock only after the words before it have arrived as an event. Moved earlier, it
    // would run against the time that those words are about to renew.
    const pauseAfter = (text: string) => ({
      async wait() {
        await expect.poll(() => events).toContainEqual(expect.objectContaining({ delta: text }))
        vi.advanceTimersByTime(300)
      },
    })
    await using provider = await scriptedProvider([
      look,
      { text: ['One', pauseAfter('One'), 'two', pauseAfter('two')] },
    ])
    // 500 ms in the tool exceed the limit of 400, so the clock must stand still while a tool runs.
    // The answer takes 600 ms in two pauses of 300, each below the limit, because every piece of
    // text starts the time anew.
    const tools = [tool('look', () => void vi.advanceTimersByTime(500))]
    const options = { model: provider.model(), tools, idleTimeoutMs: 400 }
    expect((await modelTurn(options, {}, undefined, events)).failure).toBeUndefined()
  })

  test('a stop hangs up on the provider', async () => {
    const hold = new Hold()
    await using provider = await scriptedProvider([{ text: ['Half', hold] }])
    const stop = new AbortController()
    const turn = modelTurn({ model: provider.model() }, {}, stop.signal)
    // The stop has to come while the answer is under way, so it waits until the script has reached
    // the hold.
    await hold.reached
    stop.abort()
    await turn
    expect(await settlesWithin(Promise.all(provider.requests.map(({ closed }) => closed)), 10_000)).toBe(true)
  })

  test('after a stop no tool starts, and one that was cut short is not said to have failed', async () => {
    await using provider = await scriptedProvider([{ toolCalls: [{ name: 'send' }, { name: 'look' }] }])
    const stop = new AbortController()
    // Stops the run from inside the first tool and then throws the reason of the stop. That is no
    // failure of the tool, so no result is emitted for it, and the second call never starts.
    const send = tool('send', () => {
      stop.abort()
      stop.signal.throwIfAborted()
    })
    const { events } = await modelTurn({ model: provider.model(), tools: [send, tool('look')] }, {}, stop.signal)
    // Leaves a moment in which a tool that started too late would still show up in the events.
    await sleep(1)
    expect(startsOf(events)).toHaveLength(1)
    expect(resultsOf(events)).toEqual([])
    expect(provider.requests).toHaveLength(1)
  })
})

/*
 * Runs whole turns of a thread against a scripted provider that refuses requests above a set
 * length, and counts how often a turn is refused before it gets through. Each turn lets fitHistory
 * choose the opening messages, then enters the model loop, which calls back to fold further after
 * a refusal. What a turn learns of the provider is kept by model profile outside the helper, so
 * the order of turns within a test matters: a later one shows whether the lesson was kept, or
 * rightly wasn't.
 */
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { modelTurn, PICTURE, tool } from '../../../../test/model-turn.ts'
import { scriptedProvider } from '../../../../test/provider.ts'
import { defaultAgentProfile } from '../../agents/profile.ts'
import { FoldingHistory, type Summary } from '../../history/compress.ts'
import type { ChatMessage } from '../../messages/types.ts'
import { complete } from '../model-loop/index.ts'
import { fitHistory } from './fit-history.ts'
import { turnOf } from './turn.ts'

/**
 * Its words matter as well as its status: another 400 below, with other words, must not shorten
 * anything.
 */
const TOO_LONG = { status: 400, message: "This model's maximum context length is 8192 tokens." }
const TOO_LARGE = { status: 413, message: 'Request Entity Too Large' }

/** A model whose real window is far smaller than its profile says. */
async function smallModel(longest: number, { error = TOO_LONG, fixedTokens = 100 } = {}) {
  let refusals = 0
  const provider = await scriptedProvider(({ body }) => {
    // The limit counts characters of the serialized messages, pictures included. Calls that don't
    // stream ask for a summary; they can be refused too, but aren't counted.
    if (JSON.stringify(body.messages).length <= longest) return body.stream ? 'Hello' : '摘要'
    if (body.stream) refusals++
    return { error }
  })
  const saved: Summary[] = []
  const history = new FoldingHistory({
    threads: {
      latestSummary: async () => saved.at(-1),
      saveSummary: async (_, summary) => void saved.push(summary),
    },
    models: { resolve: async () => provider.model() },
    complete,
    usage: { record: async () => {} },
    memory: { formMemory: async () => {} },
  })

  async function turn(messages: ChatMessage[]) {
    refusals = 0
    const chat = provider.model()
    const input = { threadId: 't', runId: 'r', messages, tools: [], context: [], state: {}, forwardedProps: {} }
    const who = turnOf('me', defaultAgentProfile(), input, new AbortController().signal)
    const { messages: opening, ...folding } = await fitHistory(history, who, messages, { chat, fixedTokens })
    const { failure } = await modelTurn({ model: chat, tools: [tool('look')], ...folding }, { messages: opening })
    return { failure, refusals }
  }
  const shown = () => provider.requests.at(-1)?.body.messages.filter(({ role }) => role === 'user') ?? []
  return { turn, saved, shown, [Symbol.asyncDispose]: provider.close }
}

const said = (count: number, length: number): ChatMessage[] =>
  Array.from({ length: count }, (_, index): ChatMessage[] => [
    { id: `u${index}`, role: 'user', content: 'x'.repeat(length) },
    { id: `a${index}`, role: 'assistant', content: 'Seen' },
  ]).flat()

test('a thread that its model finds too long is answered, and later turns know how much it takes', async () => {
  await using model = await smallModel(10_000)
  // toEqual passes over undefined properties, so a bare count of refusals also demands that the
  // turn didn't fail.
  expect(await model.turn([...said(10, 10_000), hello])).toEqual({ refusals: 2 })
  // Shortening after a refusal saves no summary, it only records the window once the shorter
  // request is accepted. The next turn knows that window from the start, saves a summary and isn't
  // refused.
  expect(model.saved).toEqual([])
  expect(await model.turn([...said(10, 10_000), hello])).toEqual({ refusals: 0 })
  expect(model.saved).toHaveLength(1)
})

test('a message that is too long by itself fails its turn, and not the next', async () => {
  await using model = await smallModel(30_000)
  const huge = said(1, 40_000).slice(0, 1)
  const tooLong = { category: 'bad_request', message: zhCN.models.tooLong }
  // Folding can't make this single message shorter, so foldRefused gives up without a second try
  // and the window isn't recorded.
  expect(await model.turn(huge)).toMatchObject({ failure: tooLong, refusals: 1 })
  const report: ChatMessage = { id: 'e', role: 'assistant', content: 'Failed', metadata: { kind: 'error' } }
  // Refused once more because the failed turn taught nothing. The huge message is now an old one,
  // so this time it can give way.
  expect(await model.turn([...huge, report, { id: 'new', role: 'user', content: 'Hello' }])).toEqual({ refusals: 1 })
})

test('a refusal that is not about the size costs the thread nothing', async () => {
  const message = "'max_tokens' is too large: 99999. This model supports at most 16384 completion tokens."
  await using model = await smallModel(0, { error: { status: 400, message } })
  expect(await model.turn(said(3, 1000))).toMatchObject({ failure: { category: 'bad_request' }, refusals: 1 })
})

test('beside a long prompt, the newest turns still find room', async () => {
  await using model = await smallModel(30_000, { fixedTokens: 15_000 })
  await model.turn([...said(35, 1000), hello])
  // The window is recorded as the refused history plus the 15,000 fixed tokens. Without that
  // addition the prompt alone could seem to fill it, leaving hardly a turn to show.
  expect(await model.turn([...said(35, 1000), hello])).toEqual({ refusals: 0 })
  expect(model.shown().length).toBeGreaterThan(5)
})

const photo = (id: string, length = 10_000): ChatMessage => ({
  id,
  role: 'user',
  content: [{ ...PICTURE, source: { ...PICTURE.source, value: 'A'.repeat(length) } }],
})
const hello: ChatMessage = { id: 'new', role: 'user', content: 'Are you there?' }

test('photos that are too large together are sent in vain once, and no other thread has to be shorter', async () => {
  await using model = await smallModel(50_000, { error: TOO_LARGE })
  const photosShown = () => model.shown().map(({ content }) => JSON.stringify(content).includes('AAAA'))
  const photos = ['a', 'b', 'c', 'd', 'e', 'f'].map((id) => photo(id))
  expect(await model.turn(photos)).toEqual({ refusals: 1 })
  // Six photos of 10,000 were refused together, so half of that, 30,000, is allowed from now on:
  // the newest three fit exactly.
  expect(photosShown()).toEqual([false, false, false, true, true, true])
  expect(await model.turn([...photos, hello])).toEqual({ refusals: 0 })
  expect(photosShown()).toEqual([false, false, false, true, true, true, false])

  // One that is larger than what is sent of the others is tried all the same.
  expect(await model.turn([...photos, photo('new', 40_000)])).toEqual({ refusals: 0 })
  // The new photo's 40,000 exceed the 30,000 allowed, but its message is exempt. It uses up the
  // room, so the six older ones are left out.
  expect(photosShown()).toEqual([...Array(6).fill(false), true])
  // The 413 lowered only the limit for pictures. Had it been taken for the window, these thirty
  // messages could have been folded.
  expect(await model.turn(said(30, 1000))).toEqual({ refusals: 0 })
  expect(model.shown()).toHaveLength(30)
})

test('no model is sent all the photos of a long thread, and a new one rarely changes what stands before it', async () => {
  await using model = await smallModel(100_000_000, { error: TOO_LARGE })
  const album = Array.from({ length: 12 }, (_, index) => photo(`p${index}`, 1_000_000))
  const shown: number[] = []
  for (const length of [8, 9, 10, 12]) {
    expect(await model.turn([...album.slice(0, length), hello])).toEqual({ refusals: 0 })
    shown.push(JSON.stringify(model.shown()).split('base64').length - 1)
  }
  // Up to 8,000,000 all are shown. At 9,000,000 a whole step of 4,000,000 goes, which leaves five.
  // The same first four stay out at ten and twelve, so what stands before a new photo doesn't
  // change.
  expect(shown).toEqual([8, 5, 6, 8])
  expect(JSON.stringify(model.shown()).split(zhCN.history.oldScreenshot)).toHaveLength(5)
})

test('of the photos of one message as many are shown as the provider takes', async () => {
  await using model = await smallModel(50_000, { error: TOO_LARGE })
  const { content } = photo('album')
  const album: ChatMessage = { id: 'album', role: 'user', content: Array(6).fill(content).flat() }
  // As the newest message the album is first tried whole. The refusal ends that exemption, and it
  // keeps 30,000 of its 60,000.
  expect(await model.turn([album])).toEqual({ refusals: 1 })
  const texts = JSON.stringify(model.shown())
  // Splitting gives one part more than there are matches: three pictures replaced, three kept.
  expect([texts.split(zhCN.models.imageRefused).length, texts.split('base64').length]).toEqual([4, 4])
})

test('a local server that fails at a picture is asked without it', async () => {
  await using model = await smallModel(5000, { error: { status: 500, message: 'image input is not supported' } })
  expect(await model.turn([photo('a')])).toMatchObject({ failure: undefined })
})

test('a model that takes no pictures answers without them, and is shown only new ones again', async () => {
  const error = { status: 400, message: 'Param Incorrect' }
  await using model = await smallModel(5000, { error })
  const photos = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h', 'i'].map((id) => photo(id))
  expect(await model.turn(photos)).toEqual({ refusals: 1 })
  // Nine replaced pictures make ten parts. All go at once, since the provider doesn't say which
  // one it minds.
  expect(JSON.stringify(model.shown()).split(zhCN.models.imageRefused)).toHaveLength(10)
  expect(await model.turn([...photos, hello])).toEqual({ refusals: 0 })
  // The nine are remembered by message id, so only the message with an unknown id is tried, and
  // refused.
  expect(await model.turn([...photos, photo('new')])).toEqual({ refusals: 1 })
})

test('after a refusal that outlasts the pictures they are shown again: it was something else', async () => {
  await using model = await smallModel(0, { error: { status: 400, message: 'Unsupported parameter: temperature' } })
  const refusedTwice = { failure: { category: 'bad_request' }, refusals: 2 }
  expect(await model.turn([photo('a')])).toMatchObject(refusedTwice)
  // Refused pictures are remembered only when the provider accepts the request without them. It
  // never did, so the photo is tried again and the count is two once more.
  expect(await model.turn([photo('a'), hello])).toMatchObject(refusedTwice)
})

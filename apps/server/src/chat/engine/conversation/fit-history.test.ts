import { expect, test } from 'vitest'
import { modelTurn, tool } from '../../../../test/model-turn.ts'
import { scriptedProvider } from '../../../../test/provider.ts'
import { defaultAgentProfile } from '../../agents/profile.ts'
import { FoldingHistory, type Summary } from '../../history/compress.ts'
import type { ChatMessage } from '../../messages/types.ts'
import { complete } from '../model-loop/index.ts'
import { fitHistory } from './fit-history.ts'
import { turnOf } from './turn.ts'

/** A model whose real window is far smaller than its profile says. */
async function smallModel(longest: number) {
  let refusals = 0
  const provider = await scriptedProvider(({ body }) => {
    if (JSON.stringify(body.messages).length <= longest) return body.stream ? 'Hello' : '摘要'
    if (body.stream) refusals++
    return { error: { status: 400, message: "This model's maximum context length is 8192 tokens." } }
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
    const { messages: opening, ...folding } = await fitHistory(history, who, messages, { chat, fixedTokens: 100 })
    const { failure } = await modelTurn({ model: chat, tools: [tool('look')], ...folding }, { messages: opening })
    return { failure, refusals }
  }
  return { turn, saved, [Symbol.asyncDispose]: provider.close }
}

const said = (count: number, length: number): ChatMessage[] =>
  Array.from({ length: count }, (_, index): ChatMessage[] => [
    { id: `u${index}`, role: 'user', content: 'x'.repeat(length) },
    { id: `a${index}`, role: 'assistant', content: 'Seen' },
  ]).flat()

test('a thread that its model finds too long is answered, and later turns know how much it takes', async () => {
  await using model = await smallModel(10_000)
  const hello: ChatMessage = { id: 'new', role: 'user', content: 'Are you there?' }
  expect(await model.turn([...said(10, 10_000), hello])).toEqual({ refusals: 2 })
  expect(model.saved).toEqual([])
  expect(await model.turn([...said(10, 10_000), hello])).toEqual({ refusals: 0 })
  expect(model.saved).toHaveLength(1)
})

test('a message that is too long by itself fails its turn, and not the next', async () => {
  await using model = await smallModel(30_000)
  const huge = said(1, 40_000)
  expect(await model.turn(huge.slice(0, 1))).toMatchObject({ failure: { category: 'bad_request' }, refusals: 1 })
  expect(await model.turn([...huge, { id: 'new', role: 'user', content: 'Hello' }])).toEqual({ refusals: 1 })
})

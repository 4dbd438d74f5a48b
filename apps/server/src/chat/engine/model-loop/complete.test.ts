/*
 * Runs `complete` against a scripted provider and checks both sides of it: the request that
 * arrives there, and the text or error that comes back. The first half asks for whole answers, so
 * anything cut or broken off must reject; the cases with `mayBeCut` accept an answer that hit the
 * output limit. The last ones cover time and repetition: a wait between calls, a deadline, and a
 * connection that dies early.
 */
import { expect, test, vi } from 'vitest'
import { type Answer, Hold, scriptedProvider } from '../../../../test/provider.ts'
import type { ProviderProfile } from '../../models/profile.ts'
import { complete } from './complete.ts'

const question = { system: 'Sum up. hunter2', prompt: 'hunter2 is my key', timeoutMs: 5000, onUsage() {} }

test('answers the text without its reasoning, sends no credentials and reports the usage', async () => {
  await using provider = await scriptedProvider([{ reasoning: 'Hm', text: 'Short', finishReason: 'eos_token' }])
  // Replaces one occurrence in each value it is given. That is enough here, since the system text
  // and the prompt are redacted separately and each holds the word once.
  const redactCredentials = <Value>(value: Value): Value =>
    JSON.parse(JSON.stringify(value).replace('hunter2', 'SAVED'))
  const onUsage = vi.fn()
  expect(await complete({ ...provider.model(), redactCredentials }, { ...question, onUsage })).toBe('Short')
  expect(provider.requests[0]?.body.messages).toEqual([
    { role: 'system', content: 'Sum up. SAVED' },
    { role: 'user', content: 'SAVED is my key' },
  ])
  expect(onUsage.mock.lastCall).toMatchObject([{ promptTokens: 10, completionTokens: 5 }])
})

const usage = { input_tokens: 1, output_tokens: 1 }
const outputText = { type: 'output_text', text: 'Short', annotations: [] }

// The same answer in the wire form of three other APIs. Each must come out as the plain text,
// whatever the envelope around it.
test.each<[Partial<ProviderProfile>, object]>([
  [
    { chatCompletions: false },
    { usage, output: [{ type: 'message', role: 'assistant', id: 'm', content: [outputText] }] },
  ],
  [
    { kind: 'anthropic' },
    { usage, type: 'message', content: [{ type: 'text', text: 'Short' }], stop_reason: 'end_turn' },
  ],
  [{ kind: 'gemini' }, { candidates: [{ content: { parts: [{ text: 'Short' }] }, finishReason: 'STOP' }] }],
])('answers for %o too', async (profile, raw) => {
  await using provider = await scriptedProvider([{ raw }])
  expect(await complete(provider.model(profile), question)).toBe('Short')
})

test.each<[string, Answer, RegExp]>([
  ['a refusal', { error: { status: 401, message: 'No' } }, /^401 No$/],
  ['the output limit', { text: 'Half', finishReason: 'length' }, /length/],
  ['an overloaded provider', { text: 'Half', finishReason: 'insufficient_system_resource' }, /insufficient/],
  ['an answer without an end', { text: 'Half', breakOff: 'end' }, /没有收完/],
])('fails at %s', async (_, answer, message) => {
  await using provider = await scriptedProvider([answer])
  await expect(complete(provider.model(), question)).rejects.toThrow(message)
})

// Thoughts go only when they stand at the front, with or without their opening tag; a tag in
// mid-sentence stays. A thought that never closes leaves nothing, so the answer is an empty string
// and not an error.
test.each<[string, Answer, string]>([
  ['thoughts in front of the answer', { text: '<think>{no}</think>\n\n{"yes":1}' }, '{"yes":1}'],
  ['thoughts whose beginning stood in the prompt', { text: '{no}\n</think>\n{"yes":1}' }, '{"yes":1}'],
  ['words about thoughts', { text: 'Write <think>so</think>' }, 'Write <think>so</think>'],
  ['thoughts without an end', { text: '<think>不发', finishReason: 'length' }, ''],
  ['an answer that was cut', { text: 'Half', finishReason: 'length' }, 'Half'],
])('makes do with %s', async (_, answer, text) => {
  await using provider = await scriptedProvider([answer])
  expect(await complete(provider.model(), { ...question, mayBeCut: true })).toBe(text)
})

test('in the background it outwaits its provider', async () => {
  // One call already makes three requests at a 503, so the fourth is reached only through the 1 ms
  // wait and a second call.
  await using provider = await scriptedProvider([...Array(3).fill({ error: { status: 503 } }), 'Short'])
  expect(await complete(provider.model(), { ...question, retryWaitsMs: [1] })).toBe('Short')
})

test('fails when the time is up', async () => {
  // The hold keeps the stream open after "Half", so only the 50 ms timer can end the call.
  await using provider = await scriptedProvider([{ text: ['Half', new Hold()] }])
  await expect(complete(provider.model(), { ...question, timeoutMs: 50 })).rejects.toMatchObject({
    category: 'timeout',
  })
})

test('tries again when the connection dies before the answer', async () => {
  await using provider = await scriptedProvider([{ breakOff: 'reset' }, 'Short'])
  expect(await complete(provider.model(), question)).toBe('Short')
})

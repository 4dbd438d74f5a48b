import { expect, test, vi } from 'vitest'
import { forever, type TurnScript } from '../../../../test/codex.ts'
import { codexBench } from '../../../../test/codex-bench.ts'
import { complete } from '../../engine/model-loop/index.ts'
import { codexComplete } from './index.ts'

const question = { system: 'Sum up hunter2.', prompt: 'hunter2', signal: new AbortController().signal }

test('one question gets its whole answer from a thread without a shell, and leaves no program', async () => {
  const { standIn, model } = await codexBench()
  // The round trip through JSON lets one replacement serve any value. The secret stands in both
  // the system text and the prompt, so both must arrive as `***`.
  model.redactCredentials = (value) => JSON.parse(JSON.stringify(value).replaceAll('hunter2', '***'))
  const onUsage = vi.fn()
  standIn.turns.push(
    (turn) => {
      turn.say('A ')
      turn.useTokens(5, 1)
      turn.say('summary')
    },
    (turn) => turn.say('Found'),
  )
  expect(await complete(model, { ...question, timeoutMs: 20_000, onUsage })).toBe('A summary')
  expect(await codexComplete(model, { ...question, webSearch: true })).toBe('Found')

  // One entry only, because the second question passes no `onUsage`.
  expect(onUsage.mock.calls).toEqual([[{ promptTokens: 5, completionTokens: 1 }]])
  expect(standIn.received('thread/start')).toMatchObject([
    { ephemeral: true, sandbox: 'read-only', developerInstructions: 'Sum up ***.', config: { web_search: 'disabled' } },
    { config: { 'features.shell_tool': false, web_search: 'live' } },
  ])
  expect(standIn.received('turn/start')[0]?.input).toEqual([{ type: 'text', text: '***' }])
  // A program that outlived its question would leave this waiting until the test times out.
  await Promise.all(standIn.programs.map(({ ended }) => ended))
})

test.each<[string, TurnScript, string]>([
  ['fails', (turn) => turn.complete({ status: 'failed', error: { message: 'quota' } }), 'quota'],
  ['is cut short', (turn) => turn.complete({ status: 'interrupted' }), 'Codex 执行失败'],
  ['dies', (turn) => turn.program.crash(), 'Codex 已断开（1）'],
])('half an answer is no answer when the turn %s', async (_how, ending, message) => {
  const { standIn, model } = await codexBench()
  // Each ending comes after some text has arrived, so returning the text so far would resolve with
  // "Half" instead of rejecting.
  standIn.turns.push((turn) => {
    turn.say('Half')
    ending(turn)
  })
  await expect(codexComplete(model, question)).rejects.toThrow(message)
})

test('an abort interrupts the turn and fails with its reason', async () => {
  const { standIn, model } = await codexBench()
  const stop = new AbortController()
  standIn.turns.push(async (turn) => {
    // `codexComplete` interrupts only a turn that was accepted, so a round trip to the client
    // comes before the abort.
    await turn.program.ask('has the answer arrived', {})
    stop.abort(new Error('too late'))
    await forever()
  })
  await expect(codexComplete(model, { ...question, signal: stop.signal })).rejects.toThrow('too late')
  // The interrupt is sent without being awaited. Once the program has ended, the count is final.
  await standIn.programs[0]?.ended
  expect(standIn.received('turn/interrupt')).toHaveLength(1)
})

import { test as anyTest, expect } from 'vitest'
import { z } from 'zod'
import { DEFAULT_OWNER as owner } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandProposal } from '../../../../test/actions.ts'
import type { StandInTurn } from '../../../../test/codex.ts'
import { codexBench, eventually, told } from '../../../../test/codex-bench.ts'
import { PICTURE, tool } from '../../../../test/model-turn.ts'
import { lacks } from '../../../../test/programs.ts'
import { defineTool, type ToolDefinition } from '../../engine/tool.ts'

// Codex reaches our safety check through curl.
const test = anyTest.skipIf(lacks('curl'))

const greet = defineTool({
  name: 'mcp_greet',
  description: 'Greets',
  parameters: z.object({ name: z.string() }),
  execute: ({ name }) => ({ greeted: name }),
})
const look = tool('look', () => [{ type: 'text', content: 'key sk-0123456789abcdef' }, PICTURE])

test('Codex calls our tools, and a bad call fails alone', async () => {
  const { chat } = await codexBench()
  const { events, failure } = await chat(
    async (turn) => {
      expect(await turn.mcp('tools/list')).toMatchObject({
        tools: [{ name: 'mcp_greet', description: 'Greets', inputSchema: { required: ['name'] } }, { name: 'look' }],
      })
      // `name` must be a string, so 1 fails the schema. Both bad calls come back as error results,
      // and the run ends without a failure.
      expect(await turn.callTool('mcp_greet', { name: 1 })).toMatchObject({ isError: true })
      expect(await turn.callTool('missing')).toMatchObject({ isError: true })
      expect((await turn.callTool('look')).content).toEqual([
        { type: 'text', text: 'key [redacted]' },
        { type: 'image', data: 'cGl4ZWxz', mimeType: 'image/jpeg' },
      ])
      await turn.callTool('mcp_greet', { name: 'Li' }, 'g1')
      expect((await fetch(new URL('/guess/mcp', turn.bridgeUrl))).status).toBe(404)
    },
    { tools: [greet, look] },
  ).done
  expect(failure).toBeUndefined()
  expect(told(events).slice(-5)).toEqual([
    'TOOL_START g1 mcp_greet',
    'TOOL_ARGS g1 {"name":"Li"}',
    'CUSTOM tool-started',
    'TOOL_END g1',
    'TOOL_RESULT g1 {"greeted":"Li"}',
  ])
})

test('a model without vision gets no pictures', async () => {
  const { chat, model } = await codexBench()
  model.profile = { ...model.profile, vision: false }
  const { events } = await chat((turn) => turn.callTool('look', {}, 'l1'), { tools: [look] }).done
  expect(told(events).at(-1)).toBe(`TOOL_RESULT l1 key [redacted]\n${zhCN.models.imageOmitted}`)
})

test('an open connection is told of the next run’s tools, and nothing runs between runs', async () => {
  const { chat } = await codexBench()
  const { promise, resolve } = Promise.withResolvers<StandInTurn>()
  // `resolve` is itself the script: it hands the turn out and returns at once, so the run ends
  // while the test keeps the handle.
  await chat(resolve, { tools: [look] }).succeeded()
  const earlier = await promise
  expect(await earlier.mcp('tools/call', { name: 'look' })).toMatchObject({ isError: true })
  const headers = { accept: 'text/event-stream', 'mcp-session-id': await earlier.mcpSession() }
  const stream = (await fetch(earlier.bridgeUrl, { headers })).body ?? expect.fail('No stream')

  await chat(() => {}, { tools: [greet] }).succeeded()
  let heard = ''
  for await (const text of stream.pipeThrough(new TextDecoderStream())) {
    heard += text
    // The stream stays open, so the loop has to leave by itself; text is gathered because a
    // message may be split over chunks.
    if (heard.includes('"method"')) break
  }
  expect(heard).toContain('notifications/tools/list_changed')
  expect(await earlier.mcp('tools/list')).toMatchObject({ tools: [{ name: 'mcp_greet' }] })
})

test.each(['before', 'after'])('equal calls, reported %s they run, each show their own card', async (when) => {
  const { chat, storedActions, actions } = await codexBench()
  const begun: ((value: unknown) => void)[] = []
  const proposed: string[] = []
  const pay: ToolDefinition = tool('pay', async () => {
    // Taken before the first `await`, so the calls get 0 and 1 in the order in which they arrive,
    // whatever order they are released in.
    const index = begun.length
    await new Promise((resolve) => begun.push(resolve))
    const { id, status } = await run.confirm(commandProposal, `pay:${index}`)
    proposed[index] = id
    return status
  })
  const run = chat(
    async (turn) => {
      // The keys stand in another order than in the calls below, so matching an item to its call
      // can't rest on comparing the raw text.
      const report = () =>
        ['p0', 'p1'].map((id) => turn.begin({ id, type: 'mcpToolCall', tool: 'pay', arguments: '{"b":2,"a":1}' }))
      const early = when === 'before' ? report() : undefined
      // A round trip over the same connection: once it is answered, the notifications sent before
      // it have been heard.
      await turn.program.ask('has that arrived', {})
      const calls = [0, 1].map(() => turn.mcp('tools/call', { name: 'pay', arguments: { a: 1, b: 2 } }))
      await eventually(() => expect(begun).toHaveLength(2))
      // Released in reverse: call 1 asks for its card first, and p1 must still end with
      // `proposed[1]`, p0 with `proposed[0]`.
      for (const goOn of begun.toReversed()) goOn(undefined)
      await eventually(async () => expect(await storedActions()).toHaveLength(2))
      const completions = early ?? report()
      await turn.program.ask('has that arrived', {})
      for (const { id, hash } of await storedActions()) await actions.decide(owner, id, hash, 'approve')
      expect(await Promise.all(calls)).toMatchObject(Array(2).fill({ content: [{ text: 'succeeded' }] }))
      for (const complete of completions) complete()
    },
    { tools: [pay] },
  )
  const results = told((await run.done).events).filter((line) => line.startsWith('TOOL_RESULT'))
  expect(results.sort()).toEqual(
    [0, 1].map((index) => `TOOL_RESULT p${index} {"status":"waiting_approval","actionId":"${proposed[index]}"}`),
  )
})

test('a task that a tool has finished is interrupted, without a failure', async () => {
  const { chat, standIn } = await codexBench()
  let finished = false
  const native = { owner, agentId: 'default', taskId: 'task', confirm: () => expect.fail('asked') }
  const { failure } = await chat(
    async (turn) => {
      await turn.callTool('finish')
      // Nothing in the script ends the turn; it goes on only once the run, with `shouldContinue`
      // false after `finish`, interrupts it.
      await turn.interrupted
    },
    { native, tools: [tool('finish', () => (finished = true))], shouldContinue: () => !finished },
  ).done
  expect(failure).toBeUndefined()
  expect(standIn.received('turn/interrupt')).toHaveLength(1)
})

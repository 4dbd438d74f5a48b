/** Codex as the chat model of the whole server: behind the thread runner and the conversation agent. */

import { randomUUID } from 'node:crypto'
import { mkdirSync, symlinkSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { test as anyTest, expect, onTestFinished, vi } from 'vitest'
import { DEFAULT_AGENT as agentId, DEFAULT_OWNER as owner } from '#core/identity.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandProposal } from '../../../../test/actions.ts'
import { codexStandIn, forever, type TurnScript } from '../../../../test/codex.ts'
import { eventually } from '../../../../test/codex-bench.ts'
import { temporaryFolder, testConfig } from '../../../../test/config.ts'
import { familiesWith, idleServices } from '../../../../test/conversation.ts'
import { emptyStore } from '../../../../test/database.ts'
import { tool } from '../../../../test/model-turn.ts'
import { lacks } from '../../../../test/programs.ts'
import { readAsPage } from '../../../../test/threads.ts'
import { createApp } from '../../../app.ts'
import { ACTIONS } from '../../actions/types.ts'
import { defaultAgentProfile } from '../../agents/profile.ts'
import { conversationAgents } from '../../engine/conversation/index.ts'

// Codex reaches our safety check through curl.
const test = anyTest.skipIf(lacks('curl'))

const threadId = 't1'

async function codexServer() {
  const standIn = await codexStandIn()
  vi.stubEnv('PATH', standIn.path)
  // Only `log` and `warn` are silenced, so errors still show in the test output.
  const printed = (['log', 'warn'] as const).map((level) => vi.spyOn(console, level).mockImplementation(() => {}))
  const server = await createApp(await emptyStore(), testConfig({ agentBackend: 'model' }))
  onTestFinished(async () => {
    await server.stop()
    vi.unstubAllEnvs()
    for (const spy of printed) spy.mockRestore()
  })
  const roles = { chat: 'codex', task: 'codex', summary: 'codex' }
  await server.models.save(owner, {
    profiles: [{ id: 'codex', kind: 'codex', model: 'test-model', vision: true }],
    roles,
  })

  // The script is queued before the run starts, so that it is there when `turn/start` arrives. The
  // input carries just the new message. Another `createAgent` gives the run other tools. A test
  // that needs the turn to be over awaits `done` on the returned run.
  async function send(content: string, script: TurnScript, createAgent = server.createConversationAgent) {
    standIn.turns.push(script)
    const messages = [{ id: randomUUID(), role: 'user', content } as const]
    const input = { threadId, messages, tools: [], context: [], state: {}, forwardedProps: {} }
    return server.runner.run({ owner, agentId, agent: await createAgent(owner, defaultAgentProfile()), input })
  }

  const turnsStarted = (count: number) => eventually(() => expect(standIn.received('turn/start')).toHaveLength(count))
  return { server, standIn, send, turnsStarted }
}

test('a page can follow a turn in which Codex uses our tools and is refused a command', async () => {
  const { server, send } = await codexServer()
  const todos = [{ content: 'Pack', status: 'pending' }]
  const run = await send('Plan it', async (turn) => {
    turn.notify('item/agentMessage/delta', { itemId: 'm1', delta: 'On it' })
    // The refusal comes back through the hook, before the command would run; the turn goes on
    // after it.
    expect(await turn.askToRun('csrutil disable', 'c1')).toMatchObject({ permissionDecision: 'deny' })
    await turn.callTool('todo_write', { todos })
    // Begun and never completed, which is why the page shows `mayHaveRun` for it at the end.
    turn.begin({ id: 'f1', type: 'fileChange', changes: [] })
    turn.say('Done', 'm2')
  })
  const { types, contents } = await readAsPage(run.events)
  expect(types.at(-1)).toBe('RUN_FINISHED')
  expect(contents).toEqual(expect.arrayContaining(['On it', 'Done', expect.stringContaining(zhCN.threads.mayHaveRun)]))
  expect(await run.done).toMatchObject({ outcome: 'normal', owed: false })
  expect(await server.threads.getTodos(owner, threadId)).toMatchObject(todos)
})

test('Codex is found where installers put it, on the bare PATH of an application started from the desktop', async () => {
  const { server, standIn } = await codexServer()
  const [installed = ''] = standIn.path.split(delimiter)
  const home = temporaryFolder()
  mkdirSync(join(home, '.local'))
  symlinkSync(installed, join(home, '.local/bin'))
  vi.stubEnv('HOME', home).stubEnv('PATH', '/usr/bin:/bin')
  // No account is signed in, yet the expected status is `available`: it depends on finding the
  // program.
  standIn.answers['account/read'] = () => ({ account: null })
  expect(await server.codex.status(owner)).toMatchObject({ available: true })
})

test('a tool that needs consent shows its card and holds Codex until the user has decided', async () => {
  const { server, send } = await codexServer()
  // Built on the server's own services, but with one tool family, whose single tool does nothing
  // but ask for consent and return the outcome.
  const asking = conversationAgents({
    ...server,
    ...idleServices(),
    families: familiesWith({
      computer: {
        tools: ({ confirm }) => [tool('run_computer_command', () => confirm(commandProposal, 'key'))],
        prompt: () => '',
      },
    }),
  })
  const run = await send(
    'Do it',
    async (turn) => {
      // This call stays open until the test below denies the card; the denial is an ordinary
      // result, so the script can go on to speak.
      expect((await turn.callTool('run_computer_command')).content[0]?.text).toContain('"status":"denied"')
      turn.say('Then not')
    },
    asking,
  )
  await eventually(() => expect(server.runner.liveMessages(owner, threadId)?.at(-1)?.content).toContain('waiting'))
  const [card] = await server.store.list(owner, ACTIONS)
  await server.actions.decide(owner, card?.id ?? '', card?.hash ?? '', 'deny')

  expect((await readAsPage(run.events)).contents.at(-1)).toBe('Then not')
  expect(await server.store.list(owner, ACTIONS)).toMatchObject([{ chat: { continuedAt: expect.any(String) } }])
})

test('the turn after a stop is told of it, whatever Codex has said too late', async () => {
  const { server, standIn, send, turnsStarted } = await codexServer()
  const first = await send('Begin', (turn) => {
    standIn.answers['turn/interrupt'] = () => turn.say('Too late')
    return forever()
  })
  // A stop before `turn/start` would end the run with nothing to interrupt.
  await turnsStarted(1)
  await server.runner.stoppedByUser(owner, threadId)
  await server.runner.stop({ owner, threadId })
  expect((await readAsPage(first.events)).contents).not.toContain('Too late')

  await (await send('Something else', (turn) => turn.say('Fine'))).done
  expect(JSON.stringify(standIn.received('turn/start')[1]?.input)).toContain(zhCN.threads.stoppedByUser(true))
})

test('a turn that the server’s stop cuts off is left for the next start to resume', async () => {
  const { server, standIn, send, turnsStarted } = await codexServer()
  // Unlike in the test above, no `stoppedByUser` comes first: the server's own stop must not count
  // as the user's wish.
  await send('Begin', forever)
  await turnsStarted(1)
  await server.stop()
  await standIn.programs[0]?.ended

  const next = await createApp(server.store, server.config)
  expect(next.runner.unfinishedTurns()).toMatchObject([{ threadId }])
})

test('a deleted thread’s id, used again, doesn’t bring back its Codex thread', async () => {
  const { server, standIn, send } = await codexServer()
  await (await send('A secret', (turn) => turn.say('Noted'))).done
  // Deleting has to remove the stored link between `t1` and its Codex thread, or `bindThread`
  // would resume it and the second `turn/start` would carry the first one's thread id.
  await server.runner.deleteThread(owner, threadId)
  await (await send('Hello', (turn) => turn.say('Hi'))).done

  const [before, after] = standIn.received('turn/start')
  expect(after?.threadId).not.toBe(before?.threadId)
})

/** The started server with a Codex profile, and the stand-in on its PATH. */
import { expect, test } from 'vitest'
import type { ActionRecord } from '#chat/actions/types.ts'
import type { UsageSummary } from '#core/usage/usage.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { codexStandIn, type StandInTurn } from '../codex.ts'
import { macHome, onMac } from '../mac/index.ts'
import { lacks } from '../programs.ts'
import { newInstallation, SCENARIO, startAndSignIn } from './user.ts'

const ONLY_CODEX = {
  profiles: [{ id: 'codex', kind: 'codex', model: 'any', vision: true }],
  roles: { chat: 'codex', task: 'codex', summary: 'codex' },
}

test.skipIf(lacks('curl'))(
  'Codex uses the app’s tools, is refused a command, is stopped, and ends with the server',
  SCENARIO,
  async () => {
    const codex = await codexStandIn()
    // The server gets this key in its environment; below, it must not turn up in what the Codex
    // programs were started with.
    const env = { PATH: codex.path, OPENAI_API_KEY: 'not-meant-for-codex' }
    const options = await newInstallation({ ...env, MEMORY_EXTRACTION: 'false' })
    const user = await startAndSignIn(options)
    await user.call('PUT', '/models', ONLY_CODEX)
    const page = user.page('t')

    const todos = [{ content: '清理构建目录', status: 'in_progress' }]
    // Each queued function plays one turn of Codex, in the order of the queue.
    codex.turns.push(async (turn) => {
      await turn.callTool('todo_write', { todos })
      // A command can reach the server in two ways, and both are refused: here through the hook
      // before a tool runs, below through an approval request.
      expect(await turn.askToRun('rm -rf build', 'c1')).toMatchObject({ permissionDecision: 'deny' })
      const request = { threadId: turn.params.threadId, turnId: turn.id, itemId: 'c2', command: 'ls' }
      const answer = await turn.program.ask('item/commandExecution/requestApproval', request)
      expect(answer.result).toEqual({ decision: 'decline' })
      turn.useTokens(120, 30)
      turn.say('记下了，但命令不能运行。')
    })
    expect(await page.say('清理一下')).toBe('finished')
    expect(page.resultOf('todo_write')).toEqual({ todos })
    expect(await user.call('GET', '/copilotkit/threads/t/todos')).toEqual({ todos })
    expect((await user.call<UsageSummary>('GET', '/usage')).totals).toMatchObject({ promptTokens: 120 })

    codex.turns.push(async (turn) => {
      turn.say('让我想想')
      // Keeps the turn open until the stop arrives. If it ended by itself, there would be nothing
      // to interrupt.
      await turn.interrupted
    })
    const stopped = page.say('换个办法')
    await page.sees('让我想想')
    await page.stop()
    expect(await stopped).toBe('finished')
    expect(codex.received('turn/interrupt')).toHaveLength(1)
    expect(await user.words('t')).toEqual(['清理一下', '记下了，但命令不能运行。', '换个办法', '让我想想'])

    // The server stops under a turn, which is not lost for that.
    codex.turns.push(async (turn) => {
      turn.say('再想想')
      // The turn never ends of its own accord, so the server has to stop while it is under way.
      await turn.program.ended
    })
    const cutOff = page.say('再换一个')
    await page.sees('再想想')
    const started = codex.programs.flatMap(({ start }) => start ?? [])
    expect(JSON.stringify(started)).not.toContain(env.OPENAI_API_KEY)
    // At least one program must be alive now, or the same check after the stop would prove
    // nothing.
    expect(started.map(({ pid }) => isAlive(pid))).toContain(true)
    await user.stopServer()
    expect(started.map(({ pid }) => isAlive(pid))).not.toContain(true)
    // A turn that the user stops is 'finished' for the page; one that loses its server is 'cut
    // off'.
    expect(await cutOff).toBe('cut off')

    // Queued before the start, because the server takes the turn up again without being asked.
    codex.turns.push((turn) => turn.say('想到了。'))
    const back = await startAndSignIn(options)
    await (await back.events()).sees('proactive.message', { threadId: 't' })
    // The first four are the words checked above. After them, the user's message stands there
    // once, and what was said before the stop is kept in front of the new answer.
    expect((await back.words('t')).slice(4)).toEqual(['再换一个', '再想想', '想到了。'])
    await back.stopServer()
  },
)

test.skipIf(lacks('curl', 'zsh', 'bwrap', 'unshare'))('on a Mac, Codex works under its rules', SCENARIO, async () => {
  const codex = await codexStandIn()
  const { home } = macHome({ 'junk.txt': '' })
  const options = onMac(await newInstallation({ PATH: codex.path, MEMORY_EXTRACTION: 'false' }), home)
  const user = await startAndSignIn(options)
  await user.call('PUT', '/models', ONLY_CODEX)
  const events = await user.events()
  const page = user.page('t')

  codex.turns.push(async (turn) => {
    const key = `${options.dataDir}/access-key`
    const refusal = { permissionDecision: 'deny', permissionDecisionReason: zhCN.computerHost.protectedPath(key) }
    expect(await turn.askToRun(`cat ${key}`, 'read')).toMatchObject(refusal)
    // The deletion isn't denied but rewritten: the hook hands back another command, which puts the
    // file into the trash.
    const toTrash = { updatedInput: { command: expect.stringMatching(/trash.*junk\.txt/) } }
    expect(await turn.askToRun('rm junk.txt', 'remove')).toMatchObject(toTrash)

    const command = 'mas purchase 1'
    // The exact match rules out both a denial and a changed command, so Codex runs its own command
    // as it stands.
    expect(await turn.askToRun(command, 'buy')).toEqual({ hookEventName: 'PreToolUse' })
    // The id is the one the hook was asked with. It ties this outcome to the approved action, and
    // `command_status` finds the command by it.
    turn.begin({ id: 'buy', type: 'commandExecution', command, cwd: home })({ exitCode: 0, aggregatedOutput: 'bought' })
    await turn.callTool('command_status', { runId: 'buy' })
    turn.say('买好了。')
  })
  const ended = page.say('买下它')
  await events.sees('action.updated', { threadId: 't' })
  const { id, hash }: ActionRecord = Object(events.of('action.updated')[0]?.patch)
  // The reply to the approval already holds the command's output, so it comes after the command
  // has ended.
  const approved = await user.call('POST', `/actions/${id}/decide`, { hash, decision: 'approve' })
  expect(approved).toMatchObject({ status: 'succeeded', result: expect.stringContaining('bought') })
  expect(await ended).toBe('finished')
  expect(page.resultOf('command_status')).toMatchObject({ status: 'succeeded', output: 'bought' })

  // The waiting turn has had the outcome, so no other follows it.
  await user.stopServer()
  // A follow-up would show as a second `turn/start`. The count is taken after the server has
  // stopped, when no more can be added.
  expect(codex.received('turn/start')).toHaveLength(1)
})

test.skipIf(lacks('curl'))(
  'an agent is deleted only once its Codex command has ended, and its program goes with it',
  SCENARIO,
  async () => {
    const codex = await codexStandIn()
    const user = await startAndSignIn(await newInstallation({ PATH: codex.path, MEMORY_EXTRACTION: 'false' }))
    await user.call('PUT', '/models', ONLY_CODEX)
    const { id } = await user.call<{ id: string }>('POST', '/agents', { name: '小林' })
    const remove = async () => (await user.server.request('DELETE', `/api/agents/${id}`)).status
    // Carries the command's end out of the turn, so that the test can let the turn finish first
    // and complete the command later.
    const begun = Promise.withResolvers<{ turn: StandInTurn; complete(result: { exitCode: number }): void }>()
    codex.turns.push((turn) => {
      begun.resolve({ turn, complete: turn.begin({ id: 'c1', type: 'commandExecution', command: 'make', cwd: '/' }) })
      turn.say('在后台跑着。')
    })
    expect(await user.page('t', id).say('构建')).toBe('finished')
    // The turn is over, but the command it began still runs, and that is enough to refuse the
    // deletion.
    expect(await remove()).toBe(409)

    const { turn, complete } = await begun.promise
    complete({ exitCode: 0 })
    await expect.poll(remove, { interval: 500 }).toBe(200)
    // Awaited before the server stops, so it is the deletion that ended the program and not the
    // shutdown.
    await turn.program.ended
    await user.stopServer()
  },
)

function isAlive(pid: number): boolean {
  try {
    // Signal 0 reaches no process; it just checks that there is one, and throws when there isn't.
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

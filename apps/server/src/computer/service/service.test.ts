/*
 * Runs the service against a scripted backend whose `exec`, `file`, `stop`, `running` and `state`
 * are mocks. `holdNext` keeps the next call of a mock pending: `reached` tells that the service
 * got there, and `answer` lets it go on, so a test can act in between. `another()` gives a second
 * service that sees the same receipts and leases, as after a restart. Many tests end with `list`,
 * which takes the owner's lease and so shows whether the computer is free.
 */
import { once } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandProposal, testActions } from '../../../test/actions.ts'
import { holdNext, scriptedComputer } from '../../../test/remote-computer.ts'
import { runApproved } from './approved.ts'
import { type CommandResult, commandResult } from './backend.ts'
import { computerIdentity, computerOutput } from './remote.ts'

const texts = zhCN.computerErrors
const LS = { command: 'ls' }
const KEYED = { idempotencyKey: 'k' }
const refusal = (status: number, message: string) => ({ status, message })

/**
 * Moves add up, since the argument is worked out from the value already mocked: 620,000 and then
 * 11,000 stand 631,000 ms ahead. The clock stands still at that value, and real timers go on.
 */
function moveClock(ms: number): void {
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + ms)
  onTestFinished(() => clock.mockRestore())
}

test('under one key a command runs once, and no other command runs at all', async () => {
  const { computer, exec } = await scriptedComputer()
  const held = holdNext(exec)
  const first = computer.execute('o', LS, KEYED)
  await held.reached
  // The default folder is filled in before commands are compared, so naming `/workspace` still
  // means the same command, and its running receipt comes back.
  expect(await computer.execute('o', { ...LS, cwd: '/workspace' }, KEYED)).toMatchObject({ status: 'running' })
  for (const other of [{ command: 'pwd' }, { ...LS, cwd: '/workspace/a' }]) {
    await expect(computer.execute('o', other, KEYED)).rejects.toMatchObject(refusal(409, texts.operationIdTaken))
  }
  // The lease belongs to one owner: this one is refused while the command is held, another is let
  // through.
  await expect(computer.list('o')).rejects.toMatchObject(refusal(409, texts.busy))
  await computer.list('another owner')

  held.answer(commandResult({ exitCode: 2, stdout: 'out', stderr: 'err' }))
  // The key is awaited out of `first`, so the repeat is sent after the command has ended and gets
  // the final receipt, not the running one.
  expect(await computer.execute('o', LS, await first.then(() => KEYED))).toEqual(await first)
  expect(exec).toHaveBeenCalledOnce()
  const { id } = await first
  expect(await computer.commandStatus('o', id)).toMatchObject({
    execution: 'foreground',
    status: 'failed',
    output: 'out\nerr',
  })
  await expect(computer.commandStatus('another owner', id)).rejects.toMatchObject({ status: 404 })
})

test('an approved command that finds the computer busy keeps its card, and runs when it is approved again', async () => {
  const { computer, store, exec } = await scriptedComputer()
  const data = { ...commandProposal.data, cwd: '/workspace' }
  const { actions, execute } = testActions(store)
  execute.mockImplementation((owner) => runApproved(computer, owner, data, () => {}))
  const { id, hash } = await actions.propose('o', commandProposal)
  const held = holdNext(exec)
  const other = computer.execute('o', LS)
  await held.reached
  // The refusal must leave the action undecided, or the same id and hash couldn't be approved
  // again below.
  await expect(actions.decide('o', id, hash, 'approve')).rejects.toMatchObject(refusal(409, texts.busy))

  held.answer(commandResult({ exitCode: 0 }))
  await other
  expect(await actions.decide('o', id, hash, 'approve')).toMatchObject({ status: 'succeeded' })
  // One call is the other command's and one the approved command's: the refused approval never
  // reached the backend.
  expect(exec).toHaveBeenCalledTimes(2)
})

test('a command that was killed while the clock was ahead holds the computer no longer than any other', async () => {
  const { computer, another, exec } = await scriptedComputer()
  const held = holdNext(exec)
  // The lease is taken with a clock 365 days ahead. Once the clock is back, that far-off time must
  // not keep the second service out.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 365 * 86_400_000)
  onTestFinished(() => clock.mockRestore())
  // Not awaited, because the held command is never answered, like one whose server was killed.
  void computer.execute('o', LS)
  await held.reached
  clock.mockRestore()
  await another().list('o')
})

test('of calls that race for the computer, one gets it', async () => {
  const { computer, exec } = await scriptedComputer()
  // First without a lease in the store, then with a released one.
  for (const round of [1, 2]) {
    // The losers reject, so `allSettled` is needed. One of three gets through in a round, which
    // makes one call after the first and two after the second.
    await Promise.allSettled([1, 2, 3].map(() => computer.execute('o', LS)))
    expect(exec).toHaveBeenCalledTimes(round)
  }
})

test('a command that the store can’t keep letter for letter is known again by its receipt', async () => {
  const { computer, exec } = await scriptedComputer()
  // Half a surrogate pair has no UTF-8 form, and a NUL follows it, so comparing the raw input with
  // the stored text could miss the match.
  const input = { command: 'echo \ud83d \0' }
  const receipt = await computer.execute('o', input, KEYED)
  expect(await computer.execute('o', input, KEYED)).toEqual(receipt)
  expect(exec).toHaveBeenCalledOnce()
})

test('a command that holds a saved credential is known again by its receipt', async () => {
  const { computer, store, exec } = await scriptedComputer()
  // The stored command differs from the one that was sent, yet the repeat must neither run again
  // nor be refused as another command.
  store.setRecordRedactor((_owner, value) => JSON.parse(JSON.stringify(value).replaceAll('hunter2', 'REFERENCE')))
  const login = () => computer.execute('o', { command: 'login hunter2' }, KEYED)
  expect([await login(), await login()]).toMatchObject([{ command: 'login REFERENCE' }, { status: 'succeeded' }])
  expect(exec.mock.calls.map(([command]) => command)).toEqual(['login hunter2'])
})

test('after a kill the receipt says so once the lease has expired, and the command is not run again', async () => {
  const { computer, another, exec } = await scriptedComputer()
  const held = holdNext(exec)
  void computer.execute('o', { ...LS, timeoutSeconds: 600 }, KEYED)
  await held.reached
  const next = another()
  // The timeout is 600 s. At 620 s the lease still holds and the command counts as running; at 631
  // s it has expired. Nobody can tell how far the command got, so the receipt says that instead of
  // a new run.
  moveClock(620_000)
  expect((await next.snapshot('o')).commands).toMatchObject([{ status: 'running' }])
  moveClock(11_000)
  expect(await next.execute('o', LS, KEYED)).toMatchObject({ status: 'interrupted', stderr: texts.interruptedUnknown })
  expect(exec).toHaveBeenCalledOnce()
  await next.list('o')
})

// Outcome of `exec`, expected status, and how often the computer is stopped. After a timeout or a
// lost connection the command may still be at work, so a stop has to end it. Exit code 124 reads
// as a timeout too, but the command has ended by itself. `interrupted` wins over `timedOut`.
test.each<[Partial<CommandResult> | Error, string, number]>([
  [{ timedOut: true }, 'timed_out', 1],
  [{ exitCode: 124 }, 'timed_out', 0],
  [{ interrupted: true, timedOut: true }, 'interrupted', 1],
  [new Error('connection lost'), 'interrupted', 1],
  [{ exitCode: null }, 'failed', 0],
])('%o ends %s after %i stops, and frees the computer', async (outcome, status, stops) => {
  const { computer, exec, stop } = await scriptedComputer()
  exec.mockImplementationOnce(async () => (outcome instanceof Error ? Promise.reject(outcome) : commandResult(outcome)))
  expect(await computer.execute('o', LS)).toMatchObject({ status })
  expect(stop).toHaveBeenCalledTimes(stops)
  await computer.list('o')
})

test('a computer whose stop failed stays locked until a stop succeeds', async () => {
  const { computer, exec, stop } = await scriptedComputer()
  exec.mockResolvedValueOnce(commandResult({ timedOut: true, stderr: 'slow' }))
  // The first failure meets the stop after the timeout, the second the explicit `stop` below; the
  // third stop succeeds and frees the computer.
  stop.mockRejectedValueOnce(new Error('no answer')).mockRejectedValueOnce(new Error('still none'))
  expect(await computer.execute('o', LS)).toMatchObject({ stderr: `slow\n${texts.stopUnconfirmed}` })
  await expect(computer.list('o')).rejects.toThrow(texts.busy)
  await expect(computer.stop('o')).rejects.toThrow('still none')
  await expect(computer.list('o')).rejects.toThrow(texts.busy)
  await computer.stop('o')
  await computer.list('o')
})

test.each(['stop', 'command'])(
  'the user stops a command; the %s finishes last and frees the computer',
  async (last) => {
    const { computer, exec, stop } = await scriptedComputer()
    const [command, stopping] = [holdNext(exec), holdNext(stop)]
    const receipt = computer.execute('o', LS)
    await command.reached
    const stopped = computer.stop('o')
    await stopping.reached
    // While one stop is pending, a second is refused rather than sent to the backend.
    await expect(computer.stop('o')).rejects.toThrow(texts.busyStop)

    const endings = [
      () =>
        Promise.all([command.answer(commandResult({ interrupted: true, stdout: 'half', stderr: 'killed' })), receipt]),
      () => Promise.all([stopping.answer(), stopped]),
    ]
    // Both the command and the stop have to end before the lease is free, in either order, so
    // `list` is refused before each ending.
    for (const end of last === 'stop' ? endings : endings.reverse()) {
      await expect(computer.list('o')).rejects.toThrow(texts.busy)
      await end()
    }
    expect(await receipt).toMatchObject({
      status: 'interrupted',
      stdout: 'half',
      stderr: `killed\n${texts.stoppedByUser}`,
    })
    // The interrupted command must not set off a stop of its own beside the user's.
    expect(stop).toHaveBeenCalledOnce()
    await computer.list('o')
  },
)

test('what is stopped or aborted before it starts doesn’t run', async () => {
  const { computer, exec, file, stop, running } = await scriptedComputer()
  await expect(computer.execute('o', LS, { signal: AbortSignal.abort() })).rejects.toThrow(texts.interruptedBeforeRun)
  // Holds the step that gets the computer running, so the command has been accepted but `exec`
  // isn't called yet.
  const held = holdNext(running)
  const receipt = computer.execute('o', LS)
  await held.reached
  // There is no receipt to list at this point; it comes once the held step is answered.
  expect((await computer.stop('o')).commands).toEqual([])
  held.answer({ exec, file, stop })
  expect(await receipt).toMatchObject({ status: 'interrupted', stderr: texts.stoppedBeforeRun })
  expect(exec).not.toHaveBeenCalled()
})

test('a file operation can’t be stopped', async () => {
  const { computer, file } = await scriptedComputer()
  // Holds the lease with a file operation, where there is no command that a stop could interrupt.
  const held = holdNext(file)
  void computer.list('o')
  await held.reached
  await expect(computer.stop('o')).rejects.toMatchObject(refusal(409, texts.busyStop))
})

test('a server that stops interrupts its command, starts no other and leaves the computer free', async () => {
  const { computer, another, exec } = await scriptedComputer()
  // Ends only when its signal is aborted, so it is `close` that brings the receipt about.
  exec.mockImplementationOnce((_command, _cwd, signal) =>
    once(signal, 'abort').then(() => commandResult({ interrupted: true })),
  )
  void computer.execute('o', LS)
  await vi.waitFor(() => expect(exec).toHaveBeenCalled(), 120_000)
  await computer.close()
  // `start` takes the lease itself, so its success shows that closing gave it back.
  expect((await another().start('o')).commands).toMatchObject([{ status: 'interrupted' }])
  await expect(computer.execute('o', LS)).rejects.toThrow(texts.interruptedBeforeRun)
})

test('the snapshot tells the state first, and then the newest hundred commands', async () => {
  const { computer, store, state } = await scriptedComputer()
  // Stores 101 records, the newest first. The snapshot has to begin with 200 and end with 101,
  // leaving out 100.
  for (let n = 200; n >= 100; n--)
    await store.put('o', 'computer-commands', { id: `${n}`, startedAt: `${n}`, status: 'failed' })
  const snapshot = await computer.snapshot('o')
  // Matched as text because the order of the keys counts; `[^{]*$` allows no further command after
  // 101.
  expect(JSON.stringify(snapshot)).toMatch(
    /^\{"status":"running".*"commands":\[\{"id":"200","status".*"id":"101"[^{]*$/,
  )

  // Used up in this order by the three snapshots below. An `AppError` is told to the user as it
  // is, while any other error gives way to a general message.
  state
    .mockResolvedValueOnce('exited')
    .mockRejectedValueOnce(new AppError('told'))
    .mockRejectedValueOnce(new Error('secret'))
  for (const [status, message] of [['stopped'], ['error', 'told'], ['error', texts.inspectFailed]]) {
    expect(await computer.snapshot('o')).toMatchObject(message ? { status, message } : { status })
  }
})

test('a computer that is off says so and does nothing', async () => {
  const { computer } = await scriptedComputer({ enabled: false })
  // The snapshot still answers, with a hint, so that a page has something to show; the calls below
  // fail.
  expect(await computer.snapshot('o')).toMatchObject({ status: 'unconfigured', message: texts.enableDocker })
  for (const use of [
    () => computer.start('o'),
    () => computer.stop('o'),
    () => computer.execute('o', LS),
    () => computer.list('o'),
  ]) {
    await expect(use()).rejects.toMatchObject(refusal(503, texts.unconfiguredDocker))
  }
})

test('file requests are bounded on their way there and back', async () => {
  const { computer, file } = await scriptedComputer()
  // A shared prefix isn't enough, and `..` is refused even where it would stay inside. A single
  // dot is merely normalised away, as the PDF below shows.
  for (const path of ['/workspaces', '/workspace/a/../b', 'a', '/workspace/\0', '//workspace']) {
    await expect(computer.read('o', path), path).rejects.toMatchObject(refusal(422, texts.badWorkspacePath))
  }
  // The limit counts bytes, not characters: 汉 takes three in UTF-8, so 87,382 of them make
  // 262,146.
  await expect(computer.write('o', '/workspace/a', '汉'.repeat(87_382))).rejects.toMatchObject({ status: 413 })
  await expect(computer.writePdf('o', '/workspace/a', Buffer.from('text'))).rejects.toThrow(texts.pdfTooLarge)
  await expect(computer.hostFiles('o', { operation: 'trash', path: '/workspace/a' })).rejects.toMatchObject({
    status: 404,
  })
  expect(file).not.toHaveBeenCalled()

  file.mockResolvedValueOnce(commandResult({ exitCode: 0, stdout: '{"path":"/workspace/a.pdf","base64":"JVBERi0="}' }))
  // The name comes from the path in the answer, and the request goes out with the normalised path.
  expect(await computer.pdfBytes('o', '/workspace/./a.pdf')).toEqual({ name: 'a.pdf', bytes: Buffer.from('%PDF-') })
  expect(file).toHaveBeenCalledWith('{"operation":"read_pdf","path":"/workspace/a.pdf"}', 23, 15_728_640)

  // The first bytes are read as gb18030, with a message that says so; for the second no encoding
  // is found, so they are refused as not being text.
  const [inGbk, program] = ['53656520d566c3f7', 'ff00'].map((hex) => Buffer.from(hex, 'hex').toString('base64'))
  file.mockResolvedValueOnce(commandResult({ exitCode: 0, stdout: `{"path":"/workspace/a","base64":"${inGbk}"}` }))
  expect(await computer.read('o', '/workspace/a')).toEqual({
    path: '/workspace/a',
    message: zhCN.computerHost.otherEncoding('/workspace/a', 'gb18030'),
    text: 'See 說明',
  })
  file.mockResolvedValueOnce(commandResult({ exitCode: 0, stdout: `{"path":"/workspace/a","base64":"${program}"}` }))
  await expect(computer.read('o', '/workspace/a')).rejects.toThrow(zhCN.computerHost.notText('/workspace/a'))

  // A failed exit and a truncated answer both give 422, the latter even with exit code 0 and valid
  // JSON. JSON that can't be parsed is the backend's fault and gives 502. The traceback isn't
  // passed on.
  for (const [result, expected] of [
    [{ exitCode: 1, stderr: 'Traceback' }, refusal(422, texts.fileFailedDetail)],
    [{ exitCode: 0, stdout: '{}', truncated: true }, refusal(422, texts.fileFailedDetail)],
    [{ exitCode: 0, stdout: '{' }, refusal(502, texts.invalidFileResponse)],
  ] as const) {
    file.mockResolvedValueOnce(commandResult(result))
    await expect(computer.list('o')).rejects.toMatchObject(expected)
  }
})

test('an approved command gets ten minutes, and its action the end of its output or error', async () => {
  const { computer, exec } = await scriptedComputer()
  const approved = (result: Partial<CommandResult>) => {
    exec.mockResolvedValueOnce(commandResult(result))
    return runApproved(computer, 'o', { ...LS, cwd: '/workspace', reason: '' }, () => {})
  }
  // The output has 4,001 characters and the last 4,000 are kept, so the leading `a` drops out.
  expect(await approved({ exitCode: 0, stdout: `a${'b'.repeat(4000)}` })).toBe('b'.repeat(4000))
  expect(exec.mock.lastCall?.[3]).toMatchObject({ approved: true, timeoutMs: 600_000 })
  expect(await approved({ exitCode: 0 })).toBe(zhCN.computerHost.approvedNoOutput)
  // A failure rejects, so that the action fails too, with the status, the exit code and the error
  // output in its message.
  await expect(approved({ exitCode: 1, stderr: 'no' })).rejects.toThrow('命令结束状态：failed（退出码 1）\nno')
})

test('both streams of a remote command draw on one budget', () => {
  const output = computerOutput(5)
  // Sent byte by byte: the character has to be put together across chunks. It uses three of the
  // five bytes, which leaves two for `stderr`, so `c` is dropped.
  for (const byte of Buffer.from('汉')) output.stdout(Buffer.of(byte))
  output.stderr(Buffer.from('abc'))
  expect(output.finish()).toMatchObject({ stdout: '汉', stderr: 'ab', truncated: true })
})

test('an owner’s workspace keeps its name', () => {
  // Written out in full so that a change in how names are made fails here; under another name an
  // owner would get a different volume.
  const name = 'kelvarn-ca978112ca1bbdca-3e23e8160039594a33894f65-workspace'
  // The deployment id goes before the public URL, which stands in when there is none, so both
  // calls build the name from `a`.
  expect(computerIdentity({ computerDeploymentId: 'a', publicUrl: 'x' }, 'b').volume).toBe(name)
  expect(computerIdentity({ publicUrl: 'a' }, 'b').volume).toBe(name)
})

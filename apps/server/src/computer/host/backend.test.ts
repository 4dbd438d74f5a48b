import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, utimesSync } from 'node:fs'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { BusEvent } from '#core/events/bus.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { MAC_PROGRAMS, standInMac } from '../../../test/mac/index.ts'
import { lacks } from '../../../test/programs.ts'
import type { ExecOptions } from '../service/backend.ts'
import { ComputerLeases } from '../service/lease.ts'
import { createHostComputer } from './mac.ts'
import { countRunning } from './runs.ts'

const texts = zhCN.computerHost
/**
 * `vi.waitFor` gives up after one second by default, too soon for real processes on a busy
 * machine. It returns as soon as its check passes, so the long limit costs time only on failure.
 */
const SOON = { timeout: 120_000 }
/** The policy asks for its first half. */
const askingFirst = (command: string) => `mas purchase 1 2>/dev/null; ${command}`

/**
 * Unless a test says otherwise, `exec` runs in the home folder, with a signal that nobody aborts
 * and a limit of 30 seconds. The options are spread last, so that a test's own `timeoutMs` wins.
 */
async function mac(...given: Parameters<typeof standInMac>) {
  const made = await standInMac(...given)
  const running = await made.backend.running()
  const exec = (
    command: string,
    {
      cwd = '~',
      signal = new AbortController().signal,
      ...options
    }: Partial<ExecOptions & { cwd: string; signal: AbortSignal }> = {},
  ) => running.exec(command, cwd, signal, { timeoutMs: 30_000, ...options })
  // The shell creates `pid` before it writes to it. An empty file gives 0, which fails the check
  // and makes `waitFor` try again.
  const childOf = () => vi.waitFor(() => Number(made.text('pid')) || expect.fail('Not written yet'), SOON)
  return { ...made, exec, childOf }
}

/** One that nobody has collected yet has ended too. */
function ends(pid: number): Promise<unknown> {
  // In `/proc/<pid>/stat` the state follows the name in parentheses, and `Z` is a zombie. A
  // process that has gone altogether is given the same text, so one check covers both.
  const state = () => (existsSync(`/proc/${pid}`) ? readFileSync(`/proc/${pid}/stat`, 'utf8') : ') Z')
  return vi.waitFor(() => expect(state()).toContain(') Z'), SOON)
}

/**
 * An ignored signal stays ignored through `exec`, which also keeps the process number: `pid` names
 * the `sleep` itself, and SIGTERM can't end it. The trap is set before the number is written, so
 * whoever has read the number can count on it. `wait` keeps the outer shell alive meanwhile.
 */
const STUBBORN_CHILD = `sh -c 'trap "" TERM; echo $$ >pid; exec sleep 600' & wait`

describe.skipIf(lacks('zsh', 'bwrap'))('a command', () => {
  test('has the login shell’s variables, but no secret of the user or the server', async () => {
    const { exec, at } = await mac({ '.zprofile': 'export EDITOR=vi GITHUB_TOKEN=a aws_secret_access_key=b', 'a/': '' })
    vi.stubEnv('DATABASE_URL', 'c')
    const result = await exec(
      'echo "$PWD $EDITOR [$GITHUB_TOKEN$aws_secret_access_key$DATABASE_URL]"; echo no >&2; exit 3',
      { cwd: '~/a' },
    )
    // All three secrets are printed between one pair of brackets, so a leak of any of them would
    // show there.
    expect(result).toMatchObject({ stdout: `${at('a')} vi []\n`, stderr: 'no\n', exitCode: 3, truncated: false })
  })

  test('goes on after a line of equals signs', async () => {
    const { exec } = await mac()
    // In zsh, a word that starts with `=` is looked up as a command's path, and a failed lookup
    // would end the line before `echo b`.
    expect(await exec('echo a; echo =====; echo b')).toMatchObject({ stdout: 'a\n=====\nb\n', exitCode: 0 })
  })

  test('that moves or copies into a folder leaves what is there, unless it insists', async () => {
    const photos = { 'Desktop/1.jpg': 'new', 'Desktop/2.jpg': 'new', 'Pictures/1.jpg': 'old', list: '1.jpg\n2.jpg\n' }
    const { exec, at, text } = await mac({ '.zprofile': "alias mv='mv -v'", ...photos })
    // The loop's input is the list itself, so a `mv` that stopped to ask would take the next
    // photo's name for its answer.
    const moved = await exec('while read photo; do mv Desktop/$photo Pictures; done <list')
    expect(moved.stderr).toContain('Pictures/1.jpg')
    expect([text('Pictures/1.jpg'), text('Pictures/2.jpg'), existsSync(at('Desktop/2.jpg'))]).toEqual([
      'old',
      'new',
      false,
    ])
    // Only `1.jpg` is left on the desktop by now. `cp` has to fail here, or `rm` would go on to
    // remove the one copy of the new photo.
    const copied = await exec('cp Desktop/*.jpg Pictures/ && rm Desktop/*.jpg')
    expect(copied).toMatchObject({ exitCode: 1, stderr: expect.stringMatching(/Pictures\/1\.jpg.*\n.*没有覆盖/) })
    expect(text('Pictures/1.jpg')).toBe('old')
    // Copying onto a file by its name replaces it, and `-f` insists even for a folder. Both need
    // `Desktop/1.jpg`, so the `rm` above can't have run.
    await exec('cp Desktop/1.jpg list; mv -f Desktop/1.jpg ~/Pictures')
    expect([text('list'), text('Pictures/1.jpg')]).toEqual(['new', 'new'])
  })

  test('that names photos by their time keeps two of the same second', async () => {
    const { exec, at, text } = await mac({ 'a [1].JPG': 'a', 'b.JPG': 'b' })
    // 1e9 seconds after the epoch is 2001-09-09 01:46:40 UTC, so both photos are given the same
    // new name. `a [1].JPG` comes first and gets it; `b.JPG` has to stay where it was.
    for (const name of ['a [1].JPG', 'b.JPG']) utimesSync(at(name), 1e9, 1e9)
    const renamed = await exec('for f in *.JPG; do mv "$f" "$(date -ur "$f" +%F_%H.%M.%S).jpg"; done')
    expect(renamed).toMatchObject({ exitCode: 1, stderr: expect.stringContaining('没有覆盖') })
    expect([text('2001-09-09_01.46.40.jpg'), text('b.JPG')]).toEqual(['a', 'b'])
  })

  test.each([
    'cp new.conf conf/',
    'cp -R src/* dist',
    'set -eu; mv new.conf conf/app.conf',
    'set -eu; mv fresh.pdf old.pdf',
    'emulate sh; mv new.conf conf/app.conf',
    'mv -f old.jpg old.pdf',
  ])('"%s" replaces what is there', async (command) => {
    const files = { 'new.conf': 'new', 'src/app.conf': 'new', 'fresh.pdf': 'new', 'old.jpg': 'new' }
    const replaced = { 'conf/new.conf': 'old', 'conf/app.conf': 'old', 'dist/app.conf': 'old', 'old.pdf': 'old' }
    const { exec, at } = await mac({ ...files, ...replaced })
    // These three become far older than what they are to replace, so a copy that only lets newer
    // files win would fail here. `fresh.pdf` keeps its recent time.
    for (const name of ['new.conf', 'src/app.conf', 'old.jpg']) utimesSync(at(name), 1e9, 1e9)
    // Each target starts out as "old", and `grep` finds "new" only where one has been replaced.
    // The exit code is that of `grep`, unless `set -e` has ended the shell before it.
    expect(await exec(`${command}; grep -rl new conf dist old.pdf`)).toMatchObject({ exitCode: 0, stderr: '' })
  })

  test('takes Chinese characters whole, whatever started the server', async () => {
    const { exec, text } = await mac({ 名单: '张三\n' })
    // Without a UTF-8 locale, `sed` would take `.` for a single byte and cut 张, which has three,
    // into pieces.
    for (const name of ['LANG', 'LC_ALL', 'LC_CTYPE']) vi.stubEnv(name, undefined)
    await exec("sed -i 's/^.//' 名单")
    expect(text('名单')).toBe('三\n')
  })

  test('keeps 64 KiB of whole characters, and runs on', async () => {
    const { exec } = await mac()
    const result = await exec('repeat 50000 print -n 汉; echo done >&2')
    // 65,536 bytes hold 21,845 characters of three bytes each, and the one byte left over is
    // dropped. That `done` and exit code 0 arrive shows that the command wasn't ended at the
    // limit.
    expect(result).toMatchObject({ stdout: '汉'.repeat(21_845), stderr: 'done\n', exitCode: 0, truncated: true })
  })

  test('ends with all its children when it is stopped, and at its time limit', async () => {
    const { exec, childOf } = await mac()
    const stop = new AbortController()
    const result = exec(STUBBORN_CHILD, { signal: stop.signal })
    // Stopping any earlier could hit the shell before its child exists, and the test would prove
    // nothing about children.
    const child = await childOf()
    stop.abort()
    expect(await result).toMatchObject({ interrupted: true, timedOut: false, exitCode: null })
    await ends(child)
    // The signal is aborted already, so this must answer without sleeping for 100 seconds.
    expect(await exec('sleep 100', { signal: stop.signal })).toMatchObject({ interrupted: true })
    expect(await exec('sleep 100', { timeoutMs: 100 })).toMatchObject({ timedOut: true, exitCode: null })
  })

  test('that is stopped answers only when a child that writes elsewhere has been killed too', async () => {
    const { exec, childOf } = await mac()
    const kill = vi.spyOn(process, 'kill')
    onTestFinished(() => kill.mockRestore())
    const stop = new AbortController()
    // With its output sent elsewhere, the command holds none of the pipes that the host reads.
    // Their closing therefore says nothing about whether the child still lives. The spy on `kill`
    // lets the calls through.
    const result = exec(`exec &>/dev/null; ${STUBBORN_CHILD}`, { signal: stop.signal })
    await childOf()
    stop.abort()
    await result
    expect(kill).toHaveBeenCalledWith(expect.any(Number), 'SIGKILL')
  })

  test('writes outside the sandbox only when asked to or approved, and never reads what is hidden', async () => {
    const { exec, text, backend } = await mac({ '.zshrc': '' })
    const outside = mkdtempSync('/var/tmp/kelvarn-test-')
    onTestFinished(() => rmSync(outside, { recursive: true }))
    const command = `cat app/data/key; echo x >>.zshrc; touch ${outside}/a inside`

    // The policy has no question about this command, so `approved` alone doesn't take it out of
    // the sandbox.
    const boxed = await exec(command, { approved: true })
    // The three messages come in the order of the commands: `cat` is denied, zsh can't append to
    // `.zshrc`, and `touch` can't write outside.
    expect(boxed.stderr).toMatch(/Permission denied.*read-only.*Read-only/s)
    const run = await backend.background('o', command, '~', {})
    await vi.waitFor(async () => expect((await backend.runs.status('o', run.id)).output).toBe(boxed.stderr), SOON)
    expect([text('.zshrc'), text('inside')]).toEqual(['', ''])

    const relaxed = { stdout: '', stderr: expect.stringContaining('Permission denied'), exitCode: 0 }
    // The exit code is that of `touch`, which now succeeds for both files, though `cat` is still
    // denied.
    expect(await exec(command, { outside: true })).toMatchObject(relaxed)
    expect(await exec(askingFirst(command), { approved: true })).toMatchObject(relaxed)
    await backend.background('o', askingFirst(command), '~', { approved: true })
    // One `x` each from the command run outside, the approved one and the approved background run.
    // The sandboxed attempts have added none.
    await vi.waitFor(() => expect(text('.zshrc')).toBe('x\nx\nx\n'), SOON)
  })

  test('that removes moves to the Trash', async () => {
    const { exec, text, at } = await mac({ "[1] it's.txt": 'kept', 'old/a': '', 'old/%s/': '' })
    expect(await exec(`rm "[1] it's.txt"`)).toMatchObject({ exitCode: 0, stdout: `${texts.trashed}\n` })
    expect([text(".Trash/[1] it's.txt"), existsSync(at("[1] it's.txt"))]).toEqual(['kept', false])
    expect(await exec('rm old/*')).toMatchObject({ stdout: `${texts.foldersKept(['%s'])}\n${texts.trashed}\n` })
    expect([existsSync(at('.Trash/a')), existsSync(at('old/%s'))]).toEqual([true, true])
    expect(await exec('rm old')).toMatchObject({ exitCode: 1, stderr: expect.stringMatching(/old.*directory/) })
    expect(await exec('rm missing')).toMatchObject({ exitCode: 1, stdout: '' })
  })

  test('may run outside the roots, but not in a protected folder, against the policy or without the sandbox', async () => {
    const { exec, at, backend } = await mac()
    expect(await exec('pwd', { cwd: '/usr' })).toMatchObject({ stdout: '/usr\n' })
    // A refusal by the rules ends with 126, the shell's code for what can't be executed. Where
    // nothing could be started at all, the code is `null`.
    const refused = (stderr: unknown, exitCode: number | null = 126) => ({ stderr, exitCode })
    expect(await exec('touch ~/ran', { cwd: '~/app/data' })).toMatchObject(refused(texts.protectedPath('~/app/data')))
    // Approval answers only a question of the policy; it doesn't lift a denial. Likewise,
    // `outside` below doesn't stand in for the approval of a payment.
    expect(await exec('touch ran; csrutil disable', { approved: true })).toMatchObject(
      refused(texts.denied(zhCN.policy.sip)),
    )
    expect(await exec(askingFirst('touch ran'), { outside: true })).toMatchObject(
      refused(texts.needsConfirm(zhCN.policy.payment)),
    )
    expect(await exec('true', { cwd: '~/gone' })).toMatchObject(refused(texts.noCwd(at('gone')), null))
    expect(await exec('touch ran\0')).toMatchObject(refused(expect.stringContaining('null bytes'), null))
    await expect(backend.background('o', askingFirst('touch ran'), '~', {})).rejects.toMatchObject({ status: 409 })
    await expect(backend.background('o', 'true', '~/gone', {})).rejects.toMatchObject({ status: 400 })
    // One check for all the refusals above: not even the harmless first half of a refused command
    // may have run.
    expect(existsSync(at('ran'))).toBe(false)

    // Even a command that is to run outside is refused when the sandbox program is missing.
    const bare = await mac({}, { programs: { sandbox: '/nowhere' } })
    expect(await bare.exec('touch ran', { outside: true })).toMatchObject(refused(texts.noSandbox, null))
    await expect(bare.backend.background('o', 'touch ran', '~', {})).rejects.toThrow(texts.noSandbox)
  })
})

describe.skipIf(lacks('zsh', 'bwrap'))('a background run', () => {
  // `told` gathers the owner's events in order and keeps growing while a test waits. `ended` looks
  // at the last one, so it passes only once the run has reported that it is done.
  async function runs() {
    const made = await mac()
    const told: BusEvent['data'][] = []
    made.events.subscribe('o', ({ data }) => told.push(data))
    const start = async (command: string) => (await made.backend.background('o', command, '~', { agentId: 'lin' })).id
    const ended = (status: string) => vi.waitFor(() => expect(told.at(-1)).toMatchObject({ done: true, status }), SOON)
    return { ...made, told, start, ended, runs: made.backend.runs }
  }

  test('streams whole characters, and then how it has ended', async () => {
    const { start, told, put, ended, runs: all } = await runs()
    // 汉 is the bytes E6 B1 89. The first is written to stdout, the other two to stderr once `go`
    // exists, so the character has to be joined across both a pause and two streams.
    const id = await start(`printf 'a\\xe6'; until [[ -e go ]]; do sleep 0.05; done; printf '\\xb1\\x89' >&2; exit 3`)
    await vi.waitFor(() => expect(told).toMatchObject([{ runId: id, agentId: 'lin', chunk: 'a' }]), SOON)
    put('go')
    await ended('failed')
    // The lone first byte is held back until the rest has come, and the last event carries no
    // text, only the ending.
    expect(told.map(({ chunk }) => chunk)).toEqual(['a', '汉', ''])
    expect(await all.status('o', id)).toMatchObject({ status: 'failed', exitCode: 3, output: 'a汉', truncated: false })
  })

  test('keeps no saved credential in its log', async () => {
    const { start, ended, credentials, runs: all } = await runs()
    credentials.formsOf = () => ['saved-key']
    const id = await start('echo key=saved-key')
    await ended('succeeded')
    expect((await all.status('o', id)).output).toBe('key=*********\n')
  })

  test('shows only the end of much output', async () => {
    const { start, told, ended, runs: all } = await runs()
    const id = await start('seq 200000')
    await ended('succeeded')
    const { output, truncated } = await all.status('o', id)
    // `seq` writes well over a million characters, so the start is dropped and the last line kept.
    expect([output.length, output.slice(-7), truncated]).toEqual([65_536, '200000\n', true])
    expect(Math.max(...told.map(({ chunk }) => String(chunk).length))).toBeLessThanOrEqual(65_536)
  })

  test('is cancelled with its children, by its owner alone', async () => {
    const { start, childOf, store, ended, runs: all } = await runs()
    const id = await start(STUBBORN_CHILD)
    const child = await childOf()
    // The refused attempt must leave the run going, which the count on the next line shows.
    await expect(all.cancel('another', id)).rejects.toMatchObject({ status: 404 })
    expect([await countRunning(store, 'o', 'lin'), await countRunning(store, 'o', 'other')]).toEqual([1, 0])
    expect(await all.cancel('o', id)).toMatchObject({ status: 'cancelled', completedAt: expect.any(String) })
    await Promise.all([ends(child), ended('cancelled')])
    expect(await countRunning(store, 'o', 'lin')).toBe(0)
  })

  test('of an earlier server is "interrupted", and stays so; what that server was doing keeps nobody waiting', async () => {
    const made = await runs()
    const id = await made.start('sleep 100')
    const held = Promise.withResolvers<void>()
    // Takes the owner's lease and never gives it back, as a server that died in the middle of its
    // work would. `held` resolves once the lease is really taken.
    void new ComputerLeases(made.store).exclusive('o', () => new Promise(() => held.resolve()))
    await held.promise
    await expect(made.computer.list('o', '~')).rejects.toThrow(zhCN.computerErrors.busy)
    // A second host on the same store and home plays the restarted server. Creating it must settle
    // the old run and free the lease, or `list` would still be refused as busy.
    const next = await createHostComputer(made, made.home, MAC_PROGRAMS)
    await made.computer.list('o', '~')
    expect(await next.runs.cancel('o', id)).toMatchObject({ status: 'interrupted' })
    // The host that started the process gets the same answer, so its late cancel doesn't overwrite
    // how the run was settled.
    expect(await made.runs.cancel('o', id)).toMatchObject({ status: 'interrupted' })
  })

  test('can still be read when the data folder has moved', async () => {
    const made = await runs()
    const id = await made.start('echo done')
    await made.ended('succeeded')
    const dataDir = made.at('app/moved')
    // The old path no longer exists after this, so the log can be found only by way of the new
    // `dataDir`.
    renameSync(made.config.dataDir, dataDir)
    const next = await createHostComputer({ ...made, config: { ...made.config, dataDir } }, made.home, MAC_PROGRAMS)
    expect(await next.runs.status('o', id)).toMatchObject({ output: 'done\n' })
  })
})

test('with the program inside the data folder, file tools say why they don’t work, and so does the start', async () => {
  // The spy has to be in place first, since the warning comes while the computer is being set up.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warn.mockRestore())
  // This folder also holds the host's own code, so hiding it as the data folder hides the program
  // that the file tools need.
  const { backend } = await standInMac({}, { config: () => ({ dataDir: import.meta.dirname }) })
  expect(warn).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(`lies in ${import.meta.dirname},`))
  const { file } = await backend.running()
  expect(await file('{"operation":"list","path":"/"}', 1, 1)).toMatchObject({
    stderr: texts.programHidden(import.meta.dirname),
  })
})

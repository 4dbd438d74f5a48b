/*
 * Checks when `runInContainer` takes a program as ended, without any engine. A shell script named
 * `docker` goes to the front of the PATH, and the result shows what is made of its output and exit
 * code.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/config.ts'
import { runInContainer } from './docker-cli.ts'

/** A client that runs the program right here. */
const FAITHFUL = 'export "$3"; shift 4; exec "$@" </dev/null'

/**
 * The script is called with `exec --env TZ=… box bash -c …`, so in `FAITHFUL` `$3` is the zone and
 * `shift 4` leaves the program from `bash` on.
 */
function runThrough(client: string, command = 'true') {
  const folder = temporaryFolder()
  writeFileSync(join(folder, 'docker'), `#!/bin/sh\n${client}\n`, { mode: 0o755 })
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  return runInContainer('box', ['sh', '-c', command], { timeoutMs: 60_000, outputLimit: 10 })
}

// Ten bytes just fit the limit of 10; thirteen are cut to it. 137 is 128 + 9, for SIGKILL.
test.each([
  ['echo 好 >&2; exit 3', { exitCode: 3, stderr: '好\n', truncated: false }],
  ['printf 0123456789', { exitCode: 0, stderr: '', truncated: false }],
  ['printf 0123456789abc >&2', { exitCode: 0, stderr: '0123456789', truncated: true }],
  ['kill -9 $$', { exitCode: 137, stderr: '' }],
])('the end of `%s` is seen, and adds nothing to its output', async (command, result) => {
  expect(await runThrough(FAITHFUL, command)).toMatchObject({ ...result, interrupted: false })
})

test('a program has the time of the user, not of the engine', async () => {
  vi.stubEnv('TZ', 'Asia/Shanghai')
  expect(await runThrough(FAITHFUL, 'date +%z')).toMatchObject({ stdout: '+0800\n' })
})

// None of these sends the end mark, so even exit code 0 becomes `null`.
test.each([
  ['whose connection breaks', 'exit 0'],
  ['whose engine is gone', 'exit 1'],
  ['that is killed', 'kill -9 $$'],
])('a client %s says nothing of how the program ends', async (_, client) => {
  expect(await runThrough(client)).toMatchObject({ interrupted: true, exitCode: null })
})

test('the client leads a process group of its own, which the terminal’s Ctrl-C doesn’t reach', async () => {
  // `kill -0` only asks whether a group with the script's own id exists. If not, the script exits
  // unmarked, which counts as interrupted.
  expect(await runThrough(`kill -0 -$$ || exit; ${FAITHFUL}`)).toMatchObject({ interrupted: false, exitCode: 0 })
})

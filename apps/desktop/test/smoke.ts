/**
 * `npm run smoke`: every scenario of the self-test, on Chromium. One after another and apart from the other tests,
 * because one check allows a call 100 ms.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { settlesWithin } from '@assistant/server/core/util/abort'
import { ShellProcess } from './shell-process.ts'

const TIME_LIMIT_MS = 180_000

const SCENARIOS = {
  main: {},
  'backend-fail': {},
  expiry: { KELVARN_SESSION_TTL_SECONDS: '4' },
  'keychain-off': {},
  cu: {},
}

for (const [scenario, env] of Object.entries(SCENARIOS)) {
  const home = mkdtempSync(join(tmpdir(), 'smoke-'))
  const shell = new ShellProcess(home, ['--smoke'], { ORVANEL_SMOKE_SCENARIO: scenario, ...env })
  const code = (await settlesWithin(shell.exited, TIME_LIMIT_MS)) ? await shell.exited : await shell.stop('SIGKILL')
  const marks = [`SMOKE SCENARIO ${scenario}`, 'SMOKE OK', 'DESKTOP EXIT 0']
  if (code === 0 && marks.every((mark) => shell.said(mark).includes(''))) {
    console.log(`${scenario}: ${shell.said('SMOKE PASS').length} checks passed`)
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  } else {
    console.error(`${shell.output}\n${scenario}: FAILED with exit code ${code}. Its files are in ${home}`)
    process.exitCode = 1
  }
}

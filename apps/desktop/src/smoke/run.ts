/** `--smoke`: the started application checks itself from inside. The lines that begin with "SMOKE" are read by scripts. */
import { writeFile } from 'node:fs/promises'
import { redactText } from '@assistant/server/core/log/index'
import { stackOf } from '../log.ts'
import type { Shell } from '../shell.ts'
import { checkBridge } from './bridge-checks.ts'
import { checkComputerUse } from './computer-checks.ts'
import { checkExpiry } from './expiry-checks.ts'
import { checkErrorPage, checkProblemBanner, checkWithoutKeychain } from './failure-checks.ts'
import { checkCopyButton, checkNotification } from './notification-checks.ts'
import { Page } from './page.ts'
import { checkPage, checkScheme, checkWindowState } from './page-checks.ts'
import type { SelfTest } from './self-test.ts'

interface Check {
  ok: boolean
  name: string
  detail: string
}

/** Any other name runs the main scenario. */
const SCENARIOS = new Map([
  ['backend-fail', checkErrorPage],
  ['expiry', checkExpiry],
  ['keychain-off', checkWithoutKeychain],
  ['cu', checkComputerUse],
])

/** Tells whether any check failed. */
export async function runSmoke(shell: Shell): Promise<boolean> {
  const { launch, probe, mainWindow } = shell
  const checks: Check[] = []

  // `passed` counts by truthiness. A string detail is kept as it is and anything else becomes
  // JSON, so null reads "null" and a detail left out stays empty. Redaction comes first, so the
  // console and the report get the same redacted text.
  function check(name: string, passed: unknown, observed: unknown = '') {
    const detail = redactText(typeof observed === 'string' ? observed : JSON.stringify(observed))
    checks.push({ ok: Boolean(passed), name, detail })
    // Line breaks are folded here alone, so that one check stays one line for the scripts; the
    // report keeps them.
    console.log(`SMOKE ${passed ? 'PASS' : 'FAIL'} ${name}${detail && ` — ${detail.replace(/\s*\n\s*/g, ' ')}`}`)
  }

  console.log(`SMOKE SCENARIO ${launch.scenario}`)
  try {
    // Thrown inside the `try`, so a wrong start is reported as a failed check instead of
    // rejecting.
    if (!launch.scenario || !probe) throw new Error('The shell was not started for its self-test')
    const scenario = SCENARIOS.get(launch.scenario) ?? checkMain
    await scenario({ ...shell, probe, page: new Page(await mainWindow.open()), check })
  } catch (error) {
    // The checks made before the crash stay in the list, and the report below is still written.
    check('smoke crashed', false, stackOf(error))
  }

  const { ORVANEL_SMOKE_JSON: report } = process.env
  if (report) await writeFile(report, `${JSON.stringify(checks, null, 2)}\n`)
  const failed = checks.filter(({ ok }) => !ok).length
  console.log(failed > 0 ? `SMOKE FAILED (${failed} checks)` : 'SMOKE OK')
  return failed > 0
}

async function checkMain(test: SelfTest): Promise<void> {
  const session = await checkPage(test)
  await checkScheme(test)
  await checkBridge(test)
  await checkWindowState(test)
  await checkProblemBanner(test)
  const shownMessage = await checkNotification(test, session)
  // Without a shown message there is nothing to copy, so the scenario ends here, and no screenshot
  // is taken either.
  if (!shownMessage) return
  await checkCopyButton(test, shownMessage)

  const { ORVANEL_SMOKE_SCREENSHOT: screenshot } = process.env
  if (screenshot) await writeFile(screenshot, (await test.page.window.webContents.capturePage()).toPNG())
}

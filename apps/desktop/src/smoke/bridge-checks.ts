/** The bridge does for the shell's own page what it should, and for any other page nothing. */
import { readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { unlessMissing } from '@assistant/server/core/util/error-code'
import { isRecord, parseJson } from '@assistant/server/core/util/json'
import { replaceFile } from '@assistant/server/core/util/private-file'
import { sandboxedWith } from '../window/confinement.ts'
import { PAGE_BRIDGE } from '../window/main-window.ts'
import { type BridgeAnswer, Page } from './page.ts'
import { PICKED_FOLDER } from './probe.ts'
import type { SelfTest } from './self-test.ts'

/**
 * Calls the page's `orvanelDesktop` bridge and compares each answer with what the probe recorded
 * on the shell's side. The groups run one after the other: permissions, folder dialog, config
 * file, and last a page of another origin. They share the probe's counters and lists, and some
 * lists are compared whole, so a call added earlier can break a later comparison. The foreign page
 * therefore compares only lengths before and after.
 */
const PERMISSION_NAMES = ['accessibility', 'screen', 'fullDisk']
/**
 * Same order as `PERMISSION_NAMES`: the opened addresses are compared with this list entry by
 * entry.
 */
const PANES = ['Privacy_Accessibility', 'Privacy_ScreenCapture', 'Privacy_AllFiles'].map(
  (pane) => `x-apple.systempreferences:com.apple.preference.security?${pane}`,
)

export async function checkBridge(test: SelfTest): Promise<void> {
  await checkPermissions(test)
  await checkFolderDialog(test)

  const mcpConfig = join(test.launch.dataDir, 'mcp.json')
  // Kept in memory as bytes, because the check below overwrites the file. An empty file also
  // counts as present, since an empty Buffer is truthy.
  const usersOwn = await unlessMissing(readFile(mcpConfig))
  test.check('ipc openMcpConfig starts without mcp.json', !usersOwn, mcpConfig)
  try {
    await checkMcpConfig(test, mcpConfig)
  } finally {
    // Runs even when the check raises, so a config that was there before gets its content back.
    if (usersOwn) await replaceFile(mcpConfig, usersOwn)
  }
  await checkForeignPage(test)
}

async function checkPermissions({ page, probe, check }: SelfTest): Promise<void> {
  const bogus = await page.ask('openPermission', 'bogus')
  // Counts on nothing having been opened yet, so this has to come before the loop that opens the
  // real panes.
  const refused = bogus.error?.includes('不支持的权限') && probe.opened.length === 0
  check('ipc openPermission(bogus) refused', refused, bogus.error)

  const quietBefore = probe.counts.quiet
  // The second call starts only when the first has answered, so each is timed by itself.
  const states = [await page.ask('permissions'), await page.ask('permissions')]
  const quiet = probe.counts.quiet - quietBefore
  check('ipc permissions() twice: exactly three booleans, each under 100 ms', states.every(isQuickState), states)

  const errors: string[] = []
  for (const name of PERMISSION_NAMES) {
    const { error } = await page.ask('openPermission', name)
    if (error !== undefined) errors.push(error)
  }
  // The refused call left nothing behind, so the list must hold just these three addresses in the
  // order asked. A fourth entry fails the check too.
  const opensPanes = errors.length === 0 && isDeepStrictEqual(probe.opened, PANES)
  check('ipc openPermission opens the three System Settings panes', opensPanes, [...errors, ...probe.opened])

  // These are running totals, read after the panes were opened: one screen request is expected by
  // now, but no prompt and no capture. `quiet` is the difference over the two `permissions` calls
  // alone, hence at least 2.
  const { capturer, prompts, screenRequests } = probe.counts
  const promptFree = capturer === 0 && prompts === 0 && screenRequests === 1 && quiet >= 2
  check('ipc permissions() never prompts or captures', promptFree, { capturer, prompts, screenRequests, quiet })
}

/**
 * An answer with an error has no `ms`, which then counts as infinite and fails. The number of keys
 * together with the three names rules out both a missing and an additional key. 99 ms passes, 100
 * ms does not.
 */
function isQuickState({ value, ms = Number.POSITIVE_INFINITY }: BridgeAnswer<unknown>): boolean {
  if (ms >= 100 || !isRecord(value) || Object.keys(value).length !== PERMISSION_NAMES.length) return false
  return PERMISSION_NAMES.every((name) => typeof value[name] === 'boolean')
}

async function checkFolderDialog({ page, probe, check }: SelfTest): Promise<void> {
  const picked = await page.ask('chooseFolder')
  check('ipc chooseFolder returns the selected path', picked.value === PICKED_FOLDER, picked)
  // Has to be compared before the second call, which may add its own options to the list.
  const foldersOnly = isDeepStrictEqual(probe.dialogOptions, [{ properties: ['openDirectory'] }])
  check('ipc chooseFolder uses openDirectory', foldersOnly, probe.dialogOptions)
  const cancelled = await page.ask('chooseFolder')
  // An error would leave `value` undefined as well, so a cancelled dialog is told from a failed
  // one only by looking at both.
  const nothing = cancelled.value === undefined && cancelled.error === undefined
  check('ipc chooseFolder answers nothing when cancelled', nothing, cancelled)
}

/** No detail shows the file: it may be the user's, with keys in it. */
async function checkMcpConfig({ page, probe, check }: SelfTest, path: string): Promise<void> {
  // A missing file reads as empty text, so its absence shows up in a comparison and not as an
  // exception.
  const read = async () => (await unlessMissing(readFile(path, 'utf8'))) ?? ''

  const { error } = await page.ask('openMcpConfig')
  const empty = isDeepStrictEqual(parseJson(await read()), { mcpServers: {} })
  check('ipc openMcpConfig creates mcp.json with empty mcpServers', empty, error)
  // The mask drops the file type bits: 0o100600 becomes 0o600. A missing file gives 0, which fails
  // the check.
  const mode = ((await unlessMissing(stat(path)))?.mode ?? 0) & 0o777
  check('ipc openMcpConfig creates mcp.json with mode 0600', mode === 0o600, mode.toString(8))
  check('ipc openMcpConfig opens the config path', isDeepStrictEqual(probe.openedPaths, [path]), probe.openedPaths)

  // Differs from what the bridge creates, in its entry and its closing line break. It is compared
  // as text, so even a rewrite with the same meaning but other spacing would be noticed.
  const edited = `${JSON.stringify({ mcpServers: { smoke: { url: 'http://127.0.0.1:9/mcp', disabled: true } } })}\n`
  await writeFile(path, edited)
  await page.ask('openMcpConfig')
  // The path stands there twice because an existing file must still be opened, not merely left
  // alone.
  const preserved = (await read()) === edited && isDeepStrictEqual(probe.openedPaths, [path, path])
  check('ipc openMcpConfig preserves an existing file', preserved)
}

async function checkForeignPage({ framework, guardNavigation, probe, check }: SelfTest): Promise<void> {
  // This page gets the bridge script too, so a refusal has to come from its origin. Without the
  // bridge the error would be `no-bridge`, which does not match the expected message.
  const window = new framework.BrowserWindow({ show: false, webPreferences: sandboxedWith(PAGE_BRIDGE) })
  const foreign = new Page(window)

  /** `effects` must not grow. What the calls answer stays out of the detail: it may be a token. */
  async function checkRefused(name: string, effects: unknown[], ...calls: [member: string, ...args: unknown[]][]) {
    // `effects` is the probe's own list, which goes on growing, so its length has to be noted
    // before the calls.
    const before = effects.length
    const errors: string[] = []
    // A call without an error puts `was answered` in the list, so one answered call among several
    // fails the check.
    for (const call of calls) errors.push((await foreign.ask(...call)).error ?? 'was answered')
    check(name, errors.every((error) => error === '无效的界面来源') && effects.length === before, errors)
  }

  try {
    guardNavigation(window)
    await window.loadURL('about:blank')
    await checkRefused('ipc foreign origin refused', probe.opened, ['permissions'], ['openPermission', 'screen'])
    // No list of effects is watched for `session`, so an empty one stands in and the refusal alone
    // decides.
    await checkRefused('ipc session() from foreign origin refused', [], ['session'])
    await checkRefused('ipc chooseFolder from foreign origin refused', probe.dialogOptions, ['chooseFolder'])
    await checkRefused('ipc openMcpConfig from foreign origin refused', probe.openedPaths, ['openMcpConfig'])
  } finally {
    window.destroy()
  }
}

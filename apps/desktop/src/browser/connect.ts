/** Opens the extension's connect page for the older relay, and gives the front back to whoever had it. For macOS. */
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createFile } from '@assistant/server/core/util/private-file'
import { messageOf } from '@assistant/server/core/util/text'
import { CHROME_BUNDLE_ID, EXTENSION_ID, type Log } from './channel.ts'
import { runProgram } from './setup.ts'

/**
 * The steps that touch the desktop. Each has a default in `openConnectPage`, so a caller can
 * replace one and keep the others.
 */
interface Desktop {
  /** Makes Chrome open the address in that ".webloc" file. */
  open?(file: string): Promise<void>
  front?(): Promise<string | undefined>
  restore?(bundleId: string): Promise<unknown>
  log?: Log
}

const XML_ENTITIES: Record<string, string> = { '&': 'amp', '<': 'lt', '>': 'gt', '"': 'quot', "'": 'apos' }
/**
 * Item 1 of `argv` is the path of the ".webloc" file. The address is read as data, so it needs no
 * escaping as AppleScript.
 */
const OPEN_SCRIPT = `on run argv
  tell application "System Events" to set address to value of property list item "URL" of property list file (item 1 of argv)
  tell application id "${CHROME_BUNDLE_ID}" to open location address
end run`

/** The address holds the relay's secret, so it travels in a private file and not on a command line. */
export async function openConnectPage(
  dataDir: string,
  url: string,
  connected: Promise<unknown>,
  { open = openInChrome, front = frontApp, restore = bringBack, log }: Desktop = {},
): Promise<void> {
  validateConnectUrl(url)
  // Asked before the page opens, because opening it changes the answer. A failure is logged and
  // the page still opens.
  const before = await front().catch((error) => log?.(`记下前台程序失败：${messageOf(error)}`))

  const folder = join(dataDir, 'runtime', 'browser-connect')
  const file = join(folder, `${randomUUID()}.webloc`)
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await createFile(file, propertyList(url))
  try {
    await open(file)
  } finally {
    // `open` has settled by now, so the script no longer needs the file. It goes after a failure
    // or a timeout too.
    await rm(file, { force: true })
  }

  // If this rejects, the caller gets the error and the front stays as it is.
  await connected
  if (!before || before === CHROME_BUNDLE_ID) return
  try {
    // Asked again because the user may have moved to a third program during the wait, which must
    // not lose the front.
    if ((await front()) === CHROME_BUNDLE_ID) await restore(before)
  } catch (error) {
    log?.(`把前台还给 ${before} 失败：${messageOf(error)}`)
  }
}

/** The bundle id of the application in front. */
export async function frontApp(): Promise<string | undefined> {
  // Two calls: the first prints a serial for the front program, the second looks up its bundle id.
  // Output without an id gives undefined.
  const serial = (await runProgram('/usr/bin/lsappinfo', ['front'])).trim()
  const info = await runProgram('/usr/bin/lsappinfo', ['info', '-only', 'bundleid', serial])
  return /"CFBundleIdentifier"="([^"]+)"/.exec(info)?.[1]
}

function bringBack(bundleId: string): Promise<string> {
  return runProgram('/usr/bin/open', ['-b', bundleId])
}

function validateConnectUrl(url: string): void {
  // `URL.parse` gives null for malformed text, which fails the comparisons below and ends in the
  // same error as a foreign address.
  const page = URL.parse(url)
  const endpoint = URL.parse(page?.searchParams.get('endpoint') ?? '')
  const isOurPage =
    page?.protocol === 'chrome-extension:' &&
    page.host === EXTENSION_ID &&
    page.pathname === '/connect.html' &&
    !page.hash
  const isOurRelay =
    endpoint?.protocol === 'ws:' &&
    endpoint.hostname === '127.0.0.1' &&
    /^\/extension\/[0-9a-f]{32}$/.test(endpoint.pathname)
  if (!isOurPage || !isOurRelay) throw new Error('连接地址不对')
}

function propertyList(url: string): string {
  // One pass over the address keeps inserted entities from being escaped again: `a&b<c` becomes
  // `a&amp;b&lt;c`.
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict><key>URL</key><string>${url.replace(/[&<>"']/g, (it) => `&${XML_ENTITIES[it]};`)}</string></dict></plist>
`
}

function openInChrome(file: string): Promise<void> {
  return new Promise((resolve, reject) => {
    // The `-` makes osascript read the script from stdin, which leaves the file path as its
    // argument. After 30 seconds the process is killed and `error.killed` selects the timeout
    // message.
    const script = execFile('/usr/bin/osascript', ['-', file], { timeout: 30_000 }, (error, _stdout, stderr) => {
      if (!error) return resolve()
      reject(
        new Error(error.killed ? '打开 Chrome 超时' : `打开 Chrome 失败：${stderr.trim() || `退出码 ${error.code}`}`),
      )
    })
    // A script that ends early is reported by its exit code.
    script.stdin?.on('error', () => {}).end(OPEN_SCRIPT)
  })
}

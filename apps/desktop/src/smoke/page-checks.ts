/** The page reaches the server and its own files, and nothing else. */
import { existsSync } from 'node:fs'
import { rm, symlink, writeFile } from 'node:fs/promises'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '@assistant/server/core/util/json'
import type { PageSession } from '../backend/session.ts'
import { APP_ORIGIN } from '../window/addresses.ts'
import { type PageResponse, poll } from './page.ts'
import { type SelfTest, signIn } from './self-test.ts'

/** Written out, not taken from the bridge script: a member more is a way more out of the sandbox. */
const BRIDGE_MEMBERS = `browserExtensionStatus browserTaskPreview captureWindow checkUpdates chooseFolder copyImage
  downloadVoiceModel downloadedUpdate installUpdate linkPreview log loginAtStartup openBrowserExtensionPage openFile
  openMcpConfig openPermission pathForFile permissions prepareBrowserExtension restart revealBrowserExtension saveFile
  session showBrowserTask showItemInFolder transcribe voiceModel`.split(/\s+/)

/**
 * Looks at the app from inside its page: which globals and bridge members exist, what the server
 * answers with and without a token, and which paths the app's own scheme serves. `checkPage` signs
 * in and hands the session back for use by further checks. `checkScheme` needs only the page and
 * two folders, and `checkWindowState` waits for a file on disk.
 */
const FOREIGN_PAGE = 'https://example.test/'

export async function checkPage(test: SelfTest): Promise<PageSession> {
  const { page, probe, check } = test
  const { server, url } = await test.backend
  const { address, port } = server.address() as AddressInfo
  // The port comes from the listening server itself, so the address given out is compared with the
  // real one.
  check('backend listens on 127.0.0.1 only', address === '127.0.0.1' && url === `http://127.0.0.1:${port}`, url)
  const session = await signIn(test)

  check('renderer has no require', await page.evaluate(`typeof require === 'undefined'`))
  // A global named `process` is accepted as long as it has neither `versions` nor `binding`.
  check(
    'renderer has no Node process',
    await page.evaluate(`typeof process === 'undefined' || (!process.versions && !process.binding)`),
  )
  const members = await page.evaluate<string[]>('Object.keys(window.orvanelDesktop ?? {}).sort()')
  // The page sorts its keys by character code, so the written list has to keep that order:
  // capitals come before small letters, as in `downloadVoiceModel` before `downloadedUpdate`.
  check('renderer orvanelDesktop keys', isDeepStrictEqual(members, BRIDGE_MEMBERS), members.join())

  const health = await page.fetch(`${url}/api/health`)
  check('renderer /api/health ok', health.status === 200 && isRecord(health.json) && health.json.ok, health.text)
  const { status, json } = await page.callApi(session, 'GET', '/api/agents')
  const listed = status === 200 && isRecord(json) && Array.isArray(json.agents)
  check('renderer /api/agents with token 200', listed, { status })
  const second = await page.session()
  const isNew = second.apiUrl === url && second.token !== session.token
  check('session() gives a new token each call, apiUrl is the backend', isNew, second.apiUrl)
  const anonymous = await page.fetch(`${url}/api/agents`)
  check('renderer /api/agents without token 401', anonymous.status === 401, { status: anonymous.status })

  // `void` keeps the script from answering with the assigned address.
  await page.evaluate(`void (location.href = '${FOREIGN_PAGE}')`)
  // A fixed wait, because a blocked navigation changes nothing that could be polled for.
  await sleep(800)
  // The slash ends the origin, so a longer host beginning with the same text does not pass.
  const stayed = page.url.startsWith(`${APP_ORIGIN}/`)
  check('navigation to foreign origin blocked', stayed, { url: page.url, sentToBrowser: probe.browsed })
  return session
}

export async function checkScheme({ page, launch, check }: SelfTest): Promise<void> {
  const brief = ({ status, text }: PageResponse) => ({ status, head: text.slice(0, 120) })
  // A fetch that failed has shown nothing about the scheme.
  const refused = ({ status, text }: PageResponse) => status > 200 && !/kelvarn|"electron"/.test(text.slice(0, 120))

  const entry = await page.fetch('/')
  check('protocol / serves index.html', entry.status === 200 && /html/i.test(brief(entry).head), brief(entry))
  // URL parsing already folds `..` and `%2e%2e` segments, so the first two paths arrive as
  // `/package.json`. An encoded slash does not separate segments, so in the others the dots reach
  // the scheme's handler. Only the entry with a number demands that status; the rest accept any
  // above 200.
  for (const [name, path, status] of [
    ['../', '/../package.json'],
    ['%2e%2e', '/%2e%2e/package.json'],
    ['%2e%2e%2f parent', '/%2e%2e%2fpackage.json', 403],
    ['%2e%2e%2f deep', '/%2e%2e%2f%2e%2e%2fpackage.json'],
    ['%2f%2e%2e', '/%2f%2e%2e%2fpackage.json'],
  ] as const) {
    const answer = await page.fetch(path)
    check(`protocol ${name} refused`, refused(answer) && (!status || answer.status === status), brief(answer))
  }
  // Holds only in a run whose backend started.
  const errorPage = await page.fetch('/__backend-error.html')
  check('error page only after a backend failure', errorPage.status === 404, brief(errorPage))

  const secret = 'zz-smoke-outside-web'
  const [outside, link] = [join(launch.dataDir, secret), join(launch.webRoot, 'zz-smoke-escape.html')]
  try {
    // The target really exists, so a refusal cannot be explained by a link that leads nowhere.
    await writeFile(outside, secret)
    await symlink(outside, link)
    const answer = await page.fetch('/zz-smoke-escape.html')
    check('protocol symlink escape refused', refused(answer) && !answer.text.includes(secret), brief(answer))
  } finally {
    // `force` accepts a file that was never made, as when the first write failed. A link left
    // behind would make `symlink` fail in the next run.
    await Promise.all([rm(link, { force: true }), rm(outside, { force: true })])
  }
}

export async function checkWindowState({ page: { window }, windowState, check }: SelfTest): Promise<void> {
  // Notes the present state directly, so the window need not be moved to cause a write. The normal
  // bounds are those it has when not maximized.
  windowState.note({ version: 1, normalBounds: window.getNormalBounds(), isMaximized: window.isMaximized() })
  await sleep(500)
  // The write waits for the disk, which on a busy machine takes longer.
  check('window-state file written', await poll(() => existsSync(windowState.path), Boolean, 20), windowState.path)
}

/** What the user gets when something is broken or missing: the banner, the error page, secrets without a keychain. */
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '@assistant/server/core/util/text'
import { z } from 'zod'
import { PROBLEM_BANNER_ID } from '../window/error-page.ts'
import { poll } from './page.ts'
import type { SelfTest } from './self-test.ts'

/**
 * Checks what is left for the user in three kinds of trouble, each function on its own. The first
 * raises two errors itself and looks for them in the banner and the log. The other two need
 * differently started programs: `checkErrorPage` expects `backend` to reject, while
 * `checkWithoutKeychain` needs one that started but has no keychain.
 */
export async function checkProblemBanner({ page, shellLog, check }: SelfTest): Promise<void> {
  const exception = new Error('测试探针:运行中未捕获的异常')
  const rejection = new Error('测试探针:运行中未处理的 rejection')
  // Thrown from a later turn of the event loop, the error belongs to no promise and becomes an
  // uncaught exception. Thrown directly, it would only reject this check.
  setImmediate(() => {
    throw exception
  })
  // Nothing handles this promise, which is what makes it an unhandled rejection.
  void Promise.reject(rejection)

  const banner = await poll(
    () => page.evaluate<string>(`document.querySelector('#${PROBLEM_BANNER_ID}[role=alert]')?.textContent ?? ''`),
    Boolean,
    20,
  )
  const explains = banner.startsWith('后端出问题了') && banner.endsWith(`详细日志：${shellLog.path}`)
  check('runtime error shows a banner in the window', explains, banner)

  // An error in a template becomes its name and message, so the lines read
  // `uncaughtException:Error: …`.
  const expected = [`uncaughtException:${exception}`, `unhandledRejection:${rejection}`]
  const logged = async () => {
    const log = await readFile(shellLog.path, 'utf8')
    // Each must fill a whole line after one word without spaces. The texts go into the pattern
    // unescaped, so they must not contain characters such as `(` or `?`.
    return expected.every((line) => new RegExp(`^\\S+ ${line}$`, 'm').test(log))
  }
  check('runtime errors written to desktop.log', await poll(logged, Boolean, 20), shellLog.path)
}

interface ShownPage {
  title: string
  lines: string[]
  links: string[][]
}

export async function checkErrorPage({ page, backend, shellLog, check }: SelfTest): Promise<void> {
  const [title, reason] = ['墨萤同学没法启动', '测试探针:后端初始化故意失败']
  // Both outcomes become text, so a backend that started by mistake fails the check and raises
  // nothing.
  const outcome = await backend.then(() => 'it started', messageOf)
  check('backend start failed on the probe', outcome === reason, outcome)

  const shown = await poll(
    () =>
      page.evaluate<ShownPage>(`({
        title: document.title,
        lines: document.body.innerText.split('\\n').map((line) => line.trim()).filter(Boolean),
        links: [...document.links].map((link) => [link.textContent.trim(), link.getAttribute('href')]),
      })`),
    (seen) => seen.title === title,
  )
  const isErrorPage = page.url === 'orvanel://app/__backend-error.html' && shown.title === title
  check('window shows the backend error page', isErrorPage, page.url)
  const lines = [title, '背后的服务没有起来，可以重启再试一次。', `原因：${reason}`, `详细日志：${shellLog.path}`]
  // Further lines may stand on the page, whereas the links below have to match exactly.
  const explains = lines.every((line) => shown.lines.includes(line))
  check('error page text: reason and log path', explains, shown.lines)
  const restartsOnly = isDeepStrictEqual(shown.links, [['重启', 'orvanel://app/__backend-restart']])
  check('error page has the restart link', restartsOnly, shown.links)
}

/**
 * Zod drops keys not named here, so a value sent along would vanish from the parsed result. The
 * raw text is searched for that reason.
 */
const secretsSchema = z.object({ secrets: z.array(z.object({ name: z.string() })) })

export async function checkWithoutKeychain({ page, backend, launch, check }: SelfTest): Promise<void> {
  const { db, keychain, keychainReason } = await backend
  check('keychain-off: backend got no keychain', !keychain, keychainReason)

  const session = await page.session()
  // 32 random hex digits: finding them in the row or the answer cannot be chance.
  const value = randomBytes(16).toString('hex')
  const { status } = await page.callApi(session, 'PUT', '/api/secrets/test', { value })
  check('keychain-off: PUT /api/secrets/test from the page', status === 200, { status })

  const { rows } = await db.query<{ ciphertext?: string }>('SELECT ciphertext FROM secrets WHERE name=$1', ['test'])
  const stored = rows[0]?.ciphertext
  // A missing row leaves `stored` undefined and fails the check as well.
  check('keychain-off: the secrets row holds the value encrypted in the database', stored && !stored.includes(value))
  check('keychain-off: no keychain folder', !existsSync(join(launch.dataDir, 'keychain')))

  const list = await page.callApi(session, 'GET', '/api/secrets')
  // An answer of another shape gives undefined, which is not equal to `['test']`.
  const names = secretsSchema.safeParse(list.json).data?.secrets.map(({ name }) => name)
  const nameOnly = list.status === 200 && isDeepStrictEqual(names, ['test']) && !list.text.includes(value)
  check('keychain-off: GET /api/secrets shows only the name', nameOnly, { status: list.status, names })
}

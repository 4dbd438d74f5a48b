/** What every scenario of the self-test is given, and the steps that several of them take. */
import type { IncomingMessage, Server } from 'node:http'
import { isDeepStrictEqual } from 'node:util'
import { sha256Hex } from '@assistant/server/core/util/hash'
import type { PageSession } from '../backend/session.ts'
import type { Shell } from '../shell.ts'
import { type Page, poll } from './page.ts'
import type { PermissionProbe } from './probe.ts'

export interface SelfTest extends Shell {
  probe: PermissionProbe
  /** The main window's. */
  page: Page
  /** A check that fails doesn't stop the scenario. The detail is printed: it must hold no token. */
  check(name: string, ok: unknown, detail?: unknown): void
}

const NAVIGATION_LABELS = ['对话', '动态', '想法', '目标']

/** Gets past the onboarding to the main screen. Raises when the page gets no session or can't use it. */
export async function signIn({ page, check }: SelfTest): Promise<PageSession> {
  const session = await page.session()
  const account = { email: 'smoke@example.test', onboarded: true }
  const { status, text } = await page.callApi(session, 'PUT', '/api/settings/account', account)
  if (status !== 200) throw new Error(`标记引导完成失败:${JSON.stringify({ status, body: text })}`)

  await page.reload()
  const labels = await poll(
    () => page.tabLabels(),
    (shown) => NAVIGATION_LABELS.every((label) => shown.includes(label)),
  )
  const asksForKey = await page.evaluate<boolean>(`document.body.innerText.includes('访问密钥')`)
  check(
    'page main screen with current four nav labels, no access-key screen',
    isDeepStrictEqual(labels, NAVIGATION_LABELS) && !asksForKey,
    { labels, asksForKey },
  )
  return session
}

export interface RequestRecord {
  at: number
  method?: string
  path: string
  status: number
  /** Tells tokens apart without holding one. */
  tag: string
}

/** A list that grows by each request whose answer has begun, so that event streams are in it too. */
export function recordRequests(server: Server): RequestRecord[] {
  const records: RequestRecord[] = []
  server.prependListener('request', (request, response) => {
    const { pathname: path, searchParams } = new URL(request.url ?? '/', 'http://localhost')
    const tag = tagOf(searchParams.get('access_token'), request)
    response.writeHead = new Proxy(response.writeHead, {
      apply(writeHead, self, args) {
        records.push({ at: Date.now(), method: request.method, path, status: args[0], tag })
        return Reflect.apply(writeHead, self, args)
      },
    })
  })
  return records
}

function tagOf(queryToken: string | null, { headers }: IncomingMessage): string {
  const token = queryToken || /^Bearer (.+)/i.exec(headers.authorization ?? '')?.[1]
  return token ? sha256Hex(token).slice(0, 8) : '-'
}

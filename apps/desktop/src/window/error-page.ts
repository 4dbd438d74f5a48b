/** What the window says when the server didn't start, and the banner for a failure while it runs. */
import { redactText } from '@assistant/server/core/log/index'
import { head, messageOf } from '@assistant/server/core/util/text'
import { APP_HOST, APP_ORIGIN } from './addresses.ts'
import { htmlResponse, type SchemeHandler } from './protocol.ts'

const BACKEND_ERROR_PATH = '/__backend-error.html'
const BACKEND_RESTART_PATH = '/__backend-restart'
export const BACKEND_ERROR_URL = APP_ORIGIN + BACKEND_ERROR_PATH
export const PROBLEM_BANNER_ID = 'orvanel-backend-problem'

const MAX_REASON_LENGTH = 400

interface ErrorPageOptions {
  backend: Promise<unknown>
  logPath: string
  /** Called once the page that says so is on its way. */
  restart(): void
}

/** The two pages exist only after the start has failed: until then no page can relaunch the application. */
export function errorPageWrapper(pages: SchemeHandler, { backend, logPath, restart }: ErrorPageOptions): SchemeHandler {
  let failure: { reason: unknown } | undefined
  backend.catch((reason) => {
    failure = { reason }
  })

  return async (request) => {
    const url = URL.parse(request.url)
    if (!failure || request.method !== 'GET' || url?.host !== APP_HOST) return pages(request)
    if (url.pathname === BACKEND_ERROR_PATH) return htmlResponse(backendErrorPage({ ...failure, logPath }))
    if (url.pathname !== BACKEND_RESTART_PATH) return pages(request)
    setImmediate(restart)
    return htmlResponse(page('正在重启', '<p>正在重启…</p>'))
  }
}

function backendErrorPage({ reason, logPath }: { reason: unknown; logPath: string }): string {
  return page(
    '墨萤同学没法启动',
    `<h1>墨萤同学没法启动</h1>
    <p>背后的服务没有起来，可以重启再试一次。</p>
    <p>原因：${escapeHtml(summarizeReason(reason))}</p>
    <p class="path">详细日志：${escapeHtml(logPath)}</p>
    <a href="${APP_ORIGIN}${BACKEND_RESTART_PATH}">重启</a>`,
  )
}

function page(title: string, content: string): string {
  return `<!doctype html>
<html lang="zh-CN">
<head>
  <meta charset="utf-8">
  <title>${title}</title>
  <style>
    :root { color-scheme: light dark; font: 14px/1.6 system-ui, sans-serif }
    body { display: grid; place-items: center; min-height: 100vh; margin: 0; app-region: drag }
    main { max-width: 560px; padding: 32px; text-align: center; overflow-wrap: anywhere; app-region: no-drag }
    h1 { font-size: 20px }
    .path { font-size: 12px; opacity: 0.7; word-break: break-all }
    a { display: inline-block; padding: 8px 28px; border-radius: 8px; background: #2563eb; color: #fff; text-decoration: none }
  </style>
</head>
<body>
  <main>
    ${content}
  </main>
</body>
</html>`
}

/** The reason is redacted before it is cut: half a secret is no longer recognised. */
function summarizeReason(reason: unknown): string {
  const line =
    redactText(messageOf(reason ?? ''))
      .split('\n', 1)[0]
      ?.trim() || '未知原因'
  return line.length > MAX_REASON_LENGTH ? `${head(line, MAX_REASON_LENGTH)}…` : line
}

function escapeHtml(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
    .replaceAll("'", '&#39;')
}

/** A script for the window's page. It shows one bar however often it runs, and a click takes that away. */
export function problemBannerScript({ logPath }: { logPath: string }): string {
  const style = `position: fixed; top: 12px; left: 50%; transform: translateX(-50%); z-index: 2147483647;
    box-sizing: border-box; max-width: 640px; padding: 10px 16px; border-radius: 8px; overflow-wrap: anywhere;
    background: #b42318; color: #fff; font: 13px/1.5 system-ui, sans-serif; cursor: pointer; app-region: no-drag`
  return `(() => {
    if (document.getElementById('${PROBLEM_BANNER_ID}')) return true
    const bar = document.createElement('div')
    bar.id = '${PROBLEM_BANNER_ID}'
    bar.setAttribute('role', 'alert')
    bar.textContent = ${JSON.stringify(`后端出问题了，建议重启墨萤同学。详细日志：${logPath}`)}
    bar.style.cssText = ${JSON.stringify(style)}
    bar.addEventListener('click', () => bar.remove())
    document.body.append(bar)
    return true
  })()`
}

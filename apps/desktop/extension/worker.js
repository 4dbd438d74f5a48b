/** The extension's background worker: it keeps the port to the app open and answers what comes through it. */
import { browserLifecycle } from './lifecycle.js'
import { answer, userBrowserPort } from './port.js'
import { toolSessions } from './sessions.js'
import { taskTabs } from './tabs.js'

const HOST_NAME = 'com.orvanel.tamsk.browser'
const PROTOCOL = 1
/** Every try starts a process, so the pauses grow while the app is away. */
const FIRST_PAUSE_MS = 500
const LONGEST_PAUSE_MS = 20_000

/** @type {ReturnType<typeof userBrowserPort> | undefined} */
let port
let pause = FIRST_PAUSE_MS
/** @type {ReturnType<typeof setTimeout> | undefined} */
let retry

browserLifecycle(chrome)
const task = taskTabs(chrome)
const sessions = toolSessions(chrome, task, notify)

/** @type {import('./port.js').Handlers} */
const handlers = {
  ...sessions.handlers,
  'runtime.info': info,
  // Not at once: the answer has to leave first.
  'runtime.reload': () => void setTimeout(() => sessions.handAllBack().finally(() => chrome.runtime.reload()), 100),
}

function info() {
  const { version } = chrome.runtime.getManifest()
  return { extensionId: chrome.runtime.id, version, protocol: PROTOCOL, ...sessions.describe() }
}

/** @type {(method: string, params: object) => void} */
function notify(method, params) {
  try {
    port?.postMessage({ jsonrpc: '2.0', method, params })
  } catch {
    // The port has just closed, or the event is too large for it.
  }
}

async function connect() {
  await sessions.loaded
  if (port) return
  clearTimeout(retry)
  const opened = userBrowserPort(chrome.runtime.connectNative(HOST_NAME), chrome, task.handlers, task.sent)
  port = opened
  opened.onMessage.addListener((request) => {
    pause = FIRST_PAUSE_MS
    void answer(opened, request, handlers[request.method ?? ''])
  })
  opened.onDisconnect.addListener(() => {
    // Unread, it would be listed among the extension's errors each time the app isn't running.
    void chrome.runtime.lastError
    port = undefined
    retry = setTimeout(connect, pause)
    pause = Math.min(pause * 2, LONGEST_PAUSE_MS)
  })
  notify('ready', info())
}

chrome.alarms.onAlarm.addListener(() => void connect())
void connect()

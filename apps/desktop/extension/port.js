/** @typedef {Record<string, ((params: never) => unknown) | undefined>} Handlers Message names to what deals with their params. */
/** @typedef {{id?: number, method?: string, params?: object, [member: string]: unknown}} Message */
/** @typedef {{postMessage(message: Message): void}} Sender */

const SHOW = 'tamsk.tab.show'

/**
 * Answers a request with what `handler` yields or throws. Never fails: the port may be gone by then.
 * @param {Sender} port
 * @param {Message} request
 * @param {Handlers[string]} handler
 */
export async function answer(port, { id, method, params = {} }, handler) {
  try {
    if (!handler) throw new Error(`unknown_method: ${method}`)
    // Posting throws for a result of more than 64 MiB.
    port.postMessage({ jsonrpc: '2.0', id, result: (await handler(/** @type {never} */ (params))) ?? {} })
  } catch (failure) {
    const message = failure instanceof Error ? failure.message : String(failure)
    try {
      port.postMessage({ jsonrpc: '2.0', id, error: { code: -32000, message } })
    } catch {}
  }
}

/**
 * The port to the app, with the messages about the user's tabs answered here and hidden from its other listeners.
 * @param {chrome.runtime.Port} port
 * @param {typeof chrome} api
 * @param {Handlers} handlers
 * @param {Handlers} sent Hooks that run after the extension has sent the message of that name.
 */
export function userBrowserPort(port, api, handlers, sent) {
  /** @type {(method: string, params: object) => Promise<unknown>} */
  const hook = async (method, params) => sent[method]?.(/** @type {never} */ (params))

  /** @param {{tabId: number}} params */
  async function show({ tabId }) {
    if (!Number.isInteger(tabId)) throw new Error('invalid_task_tab')
    const { windowId } = await api.tabs.get(tabId)
    await api.tabs.update(tabId, { active: true })
    await api.windows.update(windowId, { focused: true, state: 'normal' })
    await hook(SHOW, { tabId })
    return { shown: true, tabId }
  }

  const local = new Map(Object.entries({ [SHOW]: show, ...handlers }))
  port.onMessage.addListener((message) => {
    if (local.has(message.method)) void answer(port, message, local.get(message.method))
  })
  return {
    onDisconnect: port.onDisconnect,
    onMessage: {
      /** @param {(message: Message) => void} listener */
      addListener(listener) {
        port.onMessage.addListener((message) => {
          if (!local.has(message.method)) listener(message)
        })
      },
    },
    /** @param {Message} message */
    postMessage(message) {
      port.postMessage(message)
      if (message.method) hook(message.method, message.params ?? {}).catch(() => {})
    },
  }
}

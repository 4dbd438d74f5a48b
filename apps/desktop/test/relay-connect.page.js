/** The extension's side of the older relay, as the script of its connect page: Chrome's calls in, Chrome's events out. */
const socket = new WebSocket(new URLSearchParams(location.search).get('endpoint') ?? '')

/** @type {(method: string, ...params: unknown[]) => void} */
const tell = (method, ...params) => socket.send(JSON.stringify({ method, params }))

socket.onopen = () => {
  tell('extension.initialized', { manifestVersion: chrome.runtime.getManifest().version, protocolVersion: 2 })
  chrome.tabs.onRemoved.addListener((tabId) => tell('chrome.tabs.onRemoved', tabId))
  chrome.debugger.onDetach.addListener((source) => tell('chrome.debugger.onDetach', source))
  chrome.debugger.onEvent.addListener((...event) => tell('chrome.debugger.onEvent', ...event))
  chrome.webNavigation.onCreatedNavigationTarget.addListener(({ tabId, sourceTabId: openerTabId, url }) => {
    void chrome.tabs
      .get(tabId)
      .then(({ windowId }) => tell('extension.tabCreated', { tabId, openerTabId, windowId, url }))
  })
}

socket.onmessage = async ({ data }) => {
  const { id, method, params } = JSON.parse(data)
  const [, api, name] = method.split('.')
  try {
    socket.send(JSON.stringify({ id, result: await Reflect.get(chrome, api)[name](...params) }))
  } catch (error) {
    socket.send(JSON.stringify({ id, error: String(error) }))
  }
}

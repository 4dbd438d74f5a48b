// A stand-in for the application's pages, with just what the self-test expects of them.

/** @typedef {{ apiUrl: string, token: string }} Session */

/** @type {{ session(): Promise<Session> }} */
const desktop = Reflect.get(window, 'orvanelDesktop')
let session = desktop.session()

addEventListener('orvanel:focus-thread', (event) => {
  if (event instanceof CustomEvent) void showThread(JSON.parse(event.detail))
})

if ((await read('/api/settings/account')).onboarded) {
  const tabs = ['对话', '动态', '想法', '目标'].map((label) => element('button', { role: 'tab' }, label))
  document.querySelector('nav')?.append(...tabs)
}
followEvents(await session)
setInterval(() => void read('/api/agents').catch(() => {}), 2000)

/** @param {string} path */
async function read(path) {
  /** @param {Session} current */
  const get = ({ apiUrl, token }) => fetch(apiUrl + path, { headers: { Authorization: `Bearer ${token}` } })
  const response = await get(await session)
  return (response.status === 401 ? await get(await renew()) : response).json()
}

function renew() {
  session = desktop.session()
  return session
}

/** @param {Session} current */
function followEvents({ apiUrl, token }) {
  const events = new EventSource(`${apiUrl}/api/events?access_token=${token}`)
  // A stream that broke is opened again by the browser. Only one that was refused stays closed.
  events.onerror = () => events.readyState === EventSource.CLOSED && renew().then(followEvents)
}

/** @param {{ threadId: string, agentId: string }} target */
async function showThread({ threadId, agentId }) {
  localStorage.setItem('kelvarn.agentId', agentId)
  const { messages } = await read(`/api/copilotkit/threads/${threadId}/messages`)
  document.querySelector('main')?.replaceChildren(...messages.map(messageElement))
}

/** @param {{ id: string, content: string }} message */
function messageElement({ id, content }) {
  const copy = element('button', { 'data-testid': `chat-copy-${id}` }, '复制')
  copy.onclick = () => navigator.clipboard.writeText(content)
  const parts = [element('div', { class: 'bubble' }, content), element('div', { role: 'toolbar' }, copy)]
  return element('div', { class: 'message', 'data-testid': `chat-message-${id}` }, ...parts)
}

/**
 * @param {string} tag
 * @param {Record<string, string>} attributes
 * @param {(Node | string)[]} children
 */
function element(tag, attributes, ...children) {
  const made = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value)
  made.append(...children)
  return made
}

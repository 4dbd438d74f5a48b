/** The page on which the user watches and drives one session. It needs nothing but its own signed address. */
import { zhCN } from '#i18n/zh-CN/index.ts'

/**
 * Used twice: in the markup here and, as a constant, in the page's script. `showStatus` there
 * looks up `texts[name]`, so "live", "offline" and "updating" must remain keys of it.
 */
const texts = zhCN.computerErrors.browserConsole

/**
 * Puts the whole page into one string. `previewUrl` and `texts` are declared ahead of `SCRIPT`,
 * which reads both by these names. The script takes the first `form`, `input` and `img` it finds,
 * so another one placed earlier in the markup would be picked instead. A button in `nav` needs
 * either `data-key` or `data-scroll`, which becomes the event to send.
 */
export function browserConsole(previewUrl: string): string {
  return `<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${texts.title}</title>
<style>${STYLE}</style>
</head>
<body>
<header>
  <h1>${texts.heading}</h1>
  <span id="status" role="status">${texts.connecting}</span>
  <button id="refresh" type="button" aria-label="${texts.refresh}">↻</button>
</header>
<form>
  <input aria-label="${texts.textLabel}" placeholder="${texts.placeholder}" autocomplete="off">
  <button>${texts.send}</button>
</form>
<nav aria-label="${texts.keyboard}">
  <button data-key="Enter">${texts.enter}</button>
  <button data-key="Tab">${texts.tab}</button>
  <button data-key="Backspace">${texts.delete}</button>
  <button data-scroll="-600">${texts.up}</button>
  <button data-scroll="600">${texts.down}</button>
</nav>
<p id="error" role="alert"></p>
<img alt="${texts.screen}" draggable="false">
<footer>${texts.footer}</footer>
<script>
const previewUrl = ${inScript(previewUrl)}
const texts = ${inScript(texts)}
${SCRIPT}
</script>
</body>
</html>`
}

/** Without a "<", no value can end the script. */
function inScript(value: unknown): string {
  return JSON.stringify(value).replaceAll('<', '\\u003c')
}

/**
 * The picture's ratio of 1280 to 800 must agree with the numbers by which the script scales a
 * click. An idle picture takes no pointer events, as it can't be disabled like a button. Emptying
 * the error's text also hides its box.
 */
const STYLE = `
body { max-width: 1280px; margin: 0 auto; padding: 12px; font: 14px system-ui, sans-serif; color: #1f2328 }
header, form, nav { display: flex; flex-wrap: wrap; align-items: center; gap: 8px; margin-bottom: 10px }
h1 { flex: 1; margin: 0; font-size: 16px }
input { flex: 1 }
input, button { padding: 6px 10px; font: inherit }
footer, #status { color: #656d76 }
#status.live { color: #1a7f37 }
#error { padding: 8px; color: #82071e; background: #ffebe9 }
#error:empty { display: none }
img { display: block; width: 100%; aspect-ratio: 1280 / 800; margin-bottom: 10px; outline: 1px solid #d0d7de }
img.idle { opacity: .5; pointer-events: none }
`

/**
 * `refresh` loads a picture every two seconds, but not while hidden, sending or already
 * refreshing. The old picture's URL is released only once the new one has loaded. `send` takes one
 * event at a time, and must reset `sending` before its closing `refresh`, which would otherwise
 * return at once. Clicks are scaled to 1280 by 800 and kept inside: on a picture 640 wide, offset
 * 320 gives 640, and offset 640 gives 1279, not 1280. A sent text is cleared from the field only
 * if the user hasn't changed it meanwhile.
 */
const SCRIPT = `
const [statusLine, errorArea, form, field, picture] =
  ['#status', '#error', 'form', 'input', 'img'].map((selector) => document.querySelector(selector))
let refreshing = false
let sending = false
let live = false
let previewError = false
let pictureUrl

function applyControls() {
  const idle = sending || !live
  for (const button of document.querySelectorAll('form button, nav button')) button.disabled = idle
  picture.classList.toggle('idle', idle)
}

function showStatus(name) {
  statusLine.textContent = texts[name]
  statusLine.classList.toggle('live', name === 'live')
}

// As text, never as HTML: an error may quote the remote page.
function showError(message, ofPreview = false) {
  errorArea.textContent = message
  previewError = ofPreview
}

async function loadPicture() {
  const response = await fetch(previewUrl, { cache: 'no-store', signal: AbortSignal.timeout(20000) })
  if (!response.ok) throw new Error(response.status === 401 ? texts.expired : texts.disconnected)
  const url = URL.createObjectURL(await response.blob())
  return new Promise((resolve, reject) => {
    const probe = new Image()
    probe.onload = () => resolve(url)
    probe.onerror = () => {
      URL.revokeObjectURL(url)
      reject(new Error(texts.previewFailed))
    }
    probe.src = url
  })
}

async function refresh() {
  if (refreshing || sending || document.hidden) return
  refreshing = true
  try {
    const url = await loadPicture()
    picture.src = url
    if (pictureUrl) URL.revokeObjectURL(pictureUrl)
    pictureUrl = url
    live = true
    showStatus('live')
    if (previewError) showError('')
  } catch (error) {
    live = false
    showStatus('offline')
    showError(error.message, true)
  } finally {
    refreshing = false
    applyControls()
  }
}

// Answers whether the browser took the event.
async function send(event) {
  if (sending || !live) return false
  sending = true
  applyControls()
  showError('')
  showStatus('updating')
  try {
    const response = await fetch(location.href, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(event),
      signal: AbortSignal.timeout(45000),
    })
    if (response.ok) return true
    const refusal = await response.json().catch(() => undefined)
    throw new Error(refusal?.error || texts.actionFailed)
  } catch (error) {
    showError(error.message)
    return false
  } finally {
    sending = false
    applyControls()
    await refresh()
  }
}

picture.addEventListener('click', ({ clientX, clientY }) => {
  const { left, top, width, height } = picture.getBoundingClientRect()
  const scale = (offset, shown, remote) => Math.max(0, Math.min(remote - 1, Math.floor(offset * remote / shown)))
  send({ type: 'click', x: scale(clientX - left, width, 1280), y: scale(clientY - top, height, 800) })
})
form.addEventListener('submit', async (event) => {
  event.preventDefault()
  const text = field.value
  if (text && await send({ type: 'text', text }) && field.value === text) field.value = ''
})
for (const button of document.querySelectorAll('nav button')) {
  const { key, scroll } = button.dataset
  button.addEventListener('click', () => send(key ? { type: 'key', key } : { type: 'scroll', deltaY: Number(scroll) }))
}
document.querySelector('#refresh').addEventListener('click', () => {
  showError('')
  refresh()
})
document.addEventListener('visibilitychange', refresh)

applyControls()
refresh()
const timer = setInterval(refresh, 2000)
addEventListener('pagehide', () => {
  clearInterval(timer)
  if (pictureUrl) URL.revokeObjectURL(pictureUrl)
})
`

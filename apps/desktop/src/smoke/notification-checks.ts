/** A click on a notification leads to its message, and that message can be copied. */
import { randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { DEFAULT_OWNER } from '@assistant/server/core/identity'
import { isRecord, parseJson } from '@assistant/server/core/util/json'
import type { PageSession } from '../backend/session.ts'
import type { Point, Rectangle } from '../framework.ts'
import { poll } from './page.ts'
import { recordRequests, type SelfTest } from './self-test.ts'

/** Nothing listens at this address. A page without a model would ask for one in place of showing the thread. */
const FAKE_MODELS = {
  profiles: [
    {
      id: 'default',
      kind: 'openai-compatible',
      baseUrl: 'http://127.0.0.1:9/v1',
      apiKeyRef: 'secret:d5',
      model: 'fake',
      chatCompletions: true,
      vision: false,
    },
  ],
  roles: { chat: 'default', task: 'default', summary: 'default' },
}

/**
 * Puts one assistant message into a new thread, clicks a notification for it, follows the page
 * there, then measures and hovers over the message's copy button. `checkNotification` answers the
 * message id that `checkCopyButton` needs, and the page must still show that thread when the
 * second one runs. Much of the work is page script built as text: the helpers here produce
 * expressions that are put into larger ones.
 */
const byTestId = (id: string) => `document.querySelector('[data-testid="${id}"]')`
/**
 * Takes a script expression, not an id. A missing element gives false, and so does one that is
 * fully transparent, as a toolbar may be before the pointer is over it.
 */
const isVisible = (element: string) =>
  `!!${element}?.checkVisibility({ opacityProperty: true, visibilityProperty: true })`

/** Answers the message's id if the page has shown it. */
export async function checkNotification(test: SelfTest, session: PageSession): Promise<string | undefined> {
  const { page, notify, check } = test
  const { server, threads, runner } = await test.backend
  const requests = recordRequests(server)
  const agentId = await setUpAgent(test, session)

  // A new id for each run also makes the text unique, so no older message can be mistaken for this
  // one.
  const threadId = randomUUID()
  const text = `D5 notification thread ${threadId}`
  await threads.ensureThread({ id: threadId, owner: DEFAULT_OWNER, agentId })
  const { messageId } = await runner.appendAssistantMessage(DEFAULT_OWNER, threadId, text, { kind: 'reply' })
  // The agent, models and message were stored while the page was already running, so it is loaded
  // again. The tab label then shows that its interface is up.
  await page.reload()
  await poll(
    () => page.tabLabels(),
    (labels) => labels.includes('对话'),
  )
  // Has to come after the reload, which would discard the listener, and before the click, whose
  // event would otherwise be missed.
  await page.evaluate(`addEventListener('orvanel:focus-thread', ({ detail }) => { window.smokeTarget = detail })`)

  // `notify` hands back the notification, so the click can be raised on it without the system's
  // own display.
  notify({ title: 'D5 notification', body: 'Open thread', threadId, agentId }).emit('click')
  check('notify: click shows the window', await poll(() => page.window.isVisible(), Boolean, 20))
  const target = await poll(() => page.evaluate<string>(`window.smokeTarget ?? ''`), Boolean, 20)
  // The event's detail is JSON text. While none has arrived, `target` is empty and the comparison
  // fails.
  const onTarget = isDeepStrictEqual(parseJson(target), { threadId, agentId })
  check('notify: renderer received the focus-thread target', onTarget, target)

  const message = byTestId(`chat-message-${messageId}`)
  // The visibility test comes first, so `textContent` is not read from a missing element. The text
  // holds only words and a UUID and can stand between quotes as it is.
  const showsText = `${isVisible(message)} && ${message}.textContent.includes('${text}')`
  // Uses the full 100 tries, about 30 s of waiting, since the thread has to be loaded and drawn.
  const shown = await poll(() => page.evaluate<boolean>(showsText), Boolean)
  // A function, so that the page, the store and the request list are searched only after a
  // failure.
  const clues = async () => ({
    pageText: await page.evaluate('document.body.innerText.slice(-12000)'),
    elements: await page.evaluate(
      `[...document.querySelectorAll('[data-testid^="chat-message-"]')].map(({ dataset }) => dataset.testid)`,
    ),
    stored: await threads.messages(DEFAULT_OWNER, threadId),
    requests: requests.slice(-45),
  })
  check('notify: page shows the target thread message', shown, shown ? text : await clues())
  const currentAgent = await page.evaluate(`localStorage.getItem('kelvarn.agentId')`)
  check('notify: current agent is the target agent', currentAgent === agentId, currentAgent)
  return shown ? messageId : undefined
}

/**
 * Saves the secret before the models, because the profile refers to it as `secret:d5`. The agent's
 * id comes from the server's answer, and the check of it also fails when the answer is no object.
 */
async function setUpAgent({ page, check }: SelfTest, session: PageSession): Promise<string> {
  const agent = await page.callApi(session, 'POST', '/api/agents', { name: 'D5 同学 B', description: '', persona: '' })
  const id = isRecord(agent.json) && agent.json.id
  check('notify: POST /api/agents from the page', agent.status === 201 && id, { status: agent.status, id })
  await page.callApi(session, 'PUT', '/api/secrets/d5', { value: 'not-a-key-of-any-service' })
  const { status } = await page.callApi(session, 'PUT', '/api/models', FAKE_MODELS)
  check('notify: fake model profile saved', status === 200, { status })
  return String(id)
}

interface CopyLayout {
  button: Rectangle
  bubble: Rectangle
  window: Pick<Rectangle, 'width' | 'height'>
}

export async function checkCopyButton({ page, check }: SelfTest, messageId: string): Promise<void> {
  const button = byTestId(`chat-copy-${messageId}`)
  const toolbar = `${button}?.closest('[role=toolbar]')`
  // The bubble is found by position, as the first child of the toolbar's parent. If the button or
  // toolbar is missing the script answers undefined. `toJSON` turns the boxes into plain objects
  // that can leave the page.
  const layout = await page.evaluate<CopyLayout | undefined>(`(() => {
    const bubble = ${toolbar}?.parentElement.firstElementChild
    const box = (element) => element.getBoundingClientRect().toJSON()
    return bubble && { button: box(${button}), bubble: box(bubble), window: { width: innerWidth, height: innerHeight } }
  })()`)
  if (!layout) return check('copy: target reply has its copy button', false)

  const [from, to] = [centreOf(layout.bubble), centreOf(layout.button)]
  const { x, y, width, height } = layout.button
  // From the bubble's right edge to the button's left: a bubble at 100 with width 300 ends at 400,
  // so a button at 406 gives 6. One pixel either way is accepted for rounding.
  const gap = x - (layout.bubble.x + layout.bubble.width)
  const inside = x >= 0 && y >= 0 && x + width <= layout.window.width && y + height <= layout.window.height
  check(
    'copy: PR #133 assistant button is beside the bubble, 6px away and vertically centered',
    Math.abs(gap - 6) <= 1 && Math.abs(to.y - from.y) <= 1 && inside,
    { gap, offCentre: to.y - from.y, inside },
  )

  const toolbarShows = () => page.evaluate<boolean>(isVisible(toolbar))
  // A share of 0 is the bubble's centre and 1 the button's. From x 250 to 410, a share of 0.5
  // points at 330.
  const pointAt = (share: number) =>
    page.window.webContents.sendInputEvent({
      type: 'mouseMove',
      x: Math.round(from.x + (to.x - from.x) * share),
      y: Math.round(from.y + (to.y - from.y) * share),
    })
  pointAt(0)
  // Only this first reading may wait for the toolbar to appear. Later ones are taken once, so a
  // toolbar that hides on the way fails the check.
  const visible = [await poll(toolbarShows, Boolean, 20)]
  // Eight small steps take the pointer across the gap between bubble and button, where a hover
  // could be lost.
  for (let step = 1; step <= 8; step++) {
    pointAt(step / 8)
    await sleep(20)
    visible.push(await toolbarShows())
  }
  // Asks what really lies at the button's centre. An icon inside the button counts, an element
  // covering it does not.
  const reached = await page.evaluate(`${button}.contains(document.elementFromPoint(${to.x}, ${to.y}))`)
  check(
    'copy: moving from reply to button retains hover and reaches the actual button',
    visible.every(Boolean) && reached,
    { visible, reached },
  )
}

function centreOf({ x, y, width, height }: Rectangle): Point {
  return { x: x + width / 2, y: y + height / 2 }
}

/** The whole server with a stand-in tool host. A host hands that over as an object, so it runs in the test's process. */

import { randomUUID } from 'node:crypto'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ActionRecord } from '#chat/actions/types.ts'
import { OrvanelDesktop } from '#computer/desktop/backend.ts'
import { captureCompletion } from '#computer/desktop/completion.ts'
import { localKeys } from '#core/access/local-keys.ts'
import type { BusEvent, BusEventType } from '#core/events/bus.ts'
import { DEFAULT_AGENT, DEFAULT_OWNER } from '#core/identity.ts'
import { createApp } from '../../src/app.ts'
import { codexStandIn } from '../codex.ts'
import { temporaryFolder, testConfig } from '../config.ts'
import { emptyStore } from '../database.ts'
import { StandInToolHost, WINDOW } from '../desktop.ts'
import { lacks } from '../programs.ts'
import { Hold, type Script } from '../provider.ts'
import { calling, eventually, model, SCENARIO, shownIn } from './user.ts'

/**
 * Starts the app in this process over a model that follows `script`, and returns what a test needs
 * to drive and watch it. The environment is stubbed before the app is created. Vitest runs the
 * finish hooks in reverse order, so the server stops before the environment is put back. In each
 * test that uses this, stopping must close the host exactly once.
 */
async function hosted(script: Script, env: Record<string, string> = {}) {
  const provider = await model(script)
  for (const [name, value] of Object.entries({ ...provider.env, ...env })) vi.stubEnv(name, value)
  onTestFinished(() => void vi.unstubAllEnvs())

  const host = new StandInToolHost()
  const config = await localKeys(testConfig({ model: provider.env.MODEL, memoryExtraction: false }))
  const desktop = new OrvanelDesktop(host)
  const server = await createApp(await emptyStore(), config, { desktop, screenshots: temporaryFolder() })
  server.start()
  onTestFinished(async () => {
    await server.stop()
    expect(host.close).toHaveBeenCalledOnce()
  })
  const events: BusEvent[] = []
  server.events.subscribe(DEFAULT_OWNER, (event) => events.push(event))
  const headers = { Authorization: `Bearer ${(await server.auth.session(config.accessKey)).token}` }

  async function request(method: string, path: string, body?: object) {
    // Goes straight to the app's handler, with no port in between.
    const response = await server.app.request(`/api${path}`, { method, headers, body: body && JSON.stringify(body) })
    expect(response.status, `${method} ${path}`).toBeLessThan(300)
    return response
  }

  /** Settles at the end of the turn. */
  async function say(threadId: string, content: string, agentId = DEFAULT_AGENT) {
    const messages = [{ id: randomUUID(), role: 'user', content }]
    const input = { threadId, runId: randomUUID(), messages, tools: [], context: [], state: {}, forwardedProps: {} }
    // The response is a stream of events, and `text()` settles when the stream ends.
    expect(await (await request('POST', `/copilotkit/agent/${agentId}/run`, input)).text()).toContain('RUN_FINISHED')
  }

  async function approve(threadId: string) {
    // The newest card comes first, so this takes the latest one. The wait covers a turn that is
    // still on its way to making its card.
    const card = async () => (await server.actions.chatActions(DEFAULT_OWNER, threadId))[0]
    const { id, hash } = await vi.waitUntil(card, 120_000)
    const response = await request('POST', `/actions/${id}/decide`, { hash, decision: 'approve' })
    return (await response.json()) as ActionRecord
  }

  const published = (type: BusEventType) => events.filter((event) => event.type === type).map(({ data }) => data)
  /** A run is called after the thread whose turn began it. */
  const named = (run: string) => {
    const turn = published('run.started').find(({ runId }) => run.endsWith(`:${runId}`))
    return run.replace(String(turn?.runId), String(turn?.threadId))
  }
  const steps = () => host.calls.map(({ tool, runId }) => `${named(runId)} ${tool}`)
  const ended = () => host.endRun.mock.calls.map(([, runId, { reason }]) => `${named(runId)} ${reason}`)
  return { provider, host, server, request, say, approve, published, steps, ended }
}

// Both agents draw on one script, so the order of their requests decides who gets which answer.
// The first takes two and is held in the second; the third then goes to the other agent. The last
// two close the turns.
test('two agents take turns at the screen', SCENARIO, async () => {
  const thinking = new Hold()
  const { server, request, say, published, steps } = await hosted([
    calling('cu_computer_window', WINDOW),
    { text: [thinking], toolCalls: [{ name: 'cu_computer_type', args: { element: '1', text: '你好' } }] },
    {
      toolCalls: [
        { name: 'cu_computer_window', args: WINDOW },
        { name: 'cu_browser_read', args: {} },
      ],
    },
    '写好了。',
    '看到了。',
  ])
  const { id: lin } = (await (await request('POST', '/agents', { name: '小林' })).json()) as { id: string }
  const first = say('a', '写个备忘')
  // By now the first agent has used the window and is held in mid-answer, so its turn still has
  // the screen.
  await thinking.reached
  expect((await request('GET', '/desktop/screenshot')).headers.get('Content-Type')).toBe('image/png')
  expect(published('desktop.frame')).toMatchObject([{ agentId: DEFAULT_AGENT }])

  // Its browser step shows that the second agent has come as far as asking for the screen.
  const second = say('b', '看看窗口', lin)
  await eventually(() => expect(steps()).toContain(`${lin}:chat:b browser_read`))
  thinking.release()
  await Promise.all([first, second])

  // The second agent asked for the window before its browser step, yet gets it last, once the
  // first turn is done with the screen. The first agent's second look at the window isn't in the
  // script: it comes with the typing.
  expect(steps()).toEqual([
    'default:chat:a computer_window',
    `${lin}:chat:b browser_read`,
    'default:chat:a computer_type',
    'default:chat:a computer_window',
    `${lin}:chat:b computer_window`,
  ])
  // An agent's frame is gone once its turn is over.
  expect(server.desktop.frame(DEFAULT_AGENT)).toBeUndefined()
})

test('a payment waits for its card, runs once in the same tabs, and not on another page', SCENARIO, async () => {
  const pay = calling('cu_browser_click', { n: 1 })
  // Seven answers in four turns: a click and a request to confirm in `a`, a read and the closing
  // words after its approval, the click and the request again in `b`, and one answer after the
  // failure there.
  const script = [pay, '请确认。', calling('cu_browser_read', {}), '付好了。', pay, '请确认。', '页面变了。']
  const { provider, host, say, approve, steps, ended } = await hosted(script)
  await say('a', '把订单付了')
  // The model asked for a click, but the host has seen a read: the click waits for its card. No
  // run has ended either, which keeps the tabs for the approval.
  expect([steps(), ended()]).toEqual([['default:chat:a browser_read'], []])

  await Promise.all([approve('a'), approve('a')])
  await eventually(() => expect(ended()).toEqual(['default:chat:a complete']))
  // The first read belongs to the card, the second comes after the approval and before the click,
  // and the last is the one the model asks for in the next turn. Two approvals at once make one
  // click.
  expect(steps()).toEqual(['read', 'read', 'click', 'read'].map((tool) => `default:chat:a browser_${tool}`))
  expect(shownIn(provider.requests[2])).toContain('succeeded')

  await say('b', '再付一单')
  // The page moves on after the card was made. The approval then fails, naming the new address,
  // and the click never reaches the host.
  host.page.url = 'https://shop.test/order/2'
  expect(await approve('b')).toMatchObject({ status: 'failed', error: expect.stringContaining(host.page.url) })
  expect(steps()).not.toContain('default:chat:b browser_click')
  // A failed payment ends its run too, and the model still gets a turn to tell the user, which
  // takes the seventh answer.
  expect(ended()).toContain('default:chat:b complete')
  await eventually(() => expect(provider.requests).toHaveLength(script.length))
})

test(
  'who answers a payment’s card with words has one card, for the latest turn’s tabs, and pays once',
  SCENARIO,
  async () => {
    const pay = calling('cu_browser_click', { n: 1 })
    const { provider, server, say, approve, steps, ended } = await hosted([
      pay,
      '请确认。',
      pay,
      '请点卡片。',
      '付好了。',
    ])
    await say('a', '把订单付了')
    // Words don't approve anything. The model calls the click again, which makes a new card and
    // cancels the first.
    await say('a', '同意，付吧')
    const cards = await server.actions.chatActions(DEFAULT_OWNER, 'a')
    expect(cards.map(({ status }) => status)).toEqual(['awaiting_review', 'cancelled'])
    // The first turn's.
    expect(ended()).toEqual(['default:chat:a complete'])

    expect(await approve('a')).toMatchObject({ status: 'succeeded' })
    // The second run stays open for its card and ends after the payment.
    await eventually(() => expect(ended()).toHaveLength(2))
    expect(steps().filter((step) => step.endsWith('click'))).toHaveLength(1)
    // Two answers for each of the two turns, and one for the turn that follows the approval.
    expect(provider.requests).toHaveLength(5)
  },
)

test.skipIf(lacks('curl')).for([
  ['browser_click', { n: 1 }],
  ['computer_click', { ...WINDOW, element: '1' }],
] as const)('Codex waits in %s for the card, and gets the outcome', SCENARIO, async ([tool, args]) => {
  const codex = await codexStandIn()
  const { host, request, say, approve, steps, ended } = await hosted([], { PATH: codex.path })
  await request('PUT', '/models', {
    profiles: [{ id: 'codex', kind: 'codex', model: 'any', vision: true }],
    roles: { chat: 'codex', task: 'codex', summary: 'codex' },
  })
  // Gives the window a button that pays, for the case that clicks in a window; the other case
  // clicks in the browser.
  host.window.elements = ['AXButton "立即支付"']
  codex.turns.push(async (turn) => {
    // The call stays open until the card is decided, so the outcome comes back as the tool's
    // result and not in a turn of its own.
    const { content } = await turn.callTool(`cu_${tool}`, args)
    expect(JSON.parse(content[0]?.text ?? '')).toMatchObject({ status: 'succeeded', result: 'done' })
    turn.say('付好了。')
  })
  // Awaiting the turn here would hang, as it needs the approval on the next line.
  const turn = say('a', '把订单付了')
  expect(await approve('a')).toMatchObject({ status: 'succeeded' })
  await turn
  expect(steps().filter((step) => step.endsWith('click'))).toEqual([`default:chat:a ${tool}`])
  expect(ended()).toEqual(['default:chat:a complete'])
})

test('a finished task’s last picture is put into its thread once', SCENARIO, async () => {
  const { server, say, published } = await hosted(['好的。'])
  await say('a', '去订票')
  // Takes the place of a task's run: the picture is captured through the same lease that used the
  // window.
  const lease = server.desktop.lease(DEFAULT_AGENT, 'task:k:1')
  await lease.call('computer_window', WINDOW)
  const context = { agentId: DEFAULT_AGENT, threadId: 'a', taskId: 'k' }
  const completionScreenshot = await captureCompletion(lease, server.artifacts, DEFAULT_OWNER, context)

  const task = { id: 'k', title: '订票', originThreadId: 'a', state: { completionScreenshot } }
  const deliver = () => server.completionDelivery.deliver(DEFAULT_OWNER, task)
  // Two deliveries at once and one afterwards, so that neither a race nor a repeat may add a
  // second message.
  await Promise.all([deliver(), deliver()])
  await deliver()

  const [picture] = await server.artifacts.list(DEFAULT_OWNER, { threadId: 'a' })
  // Skips the user's message and the model's reply. The match below also fixes the length, so
  // exactly one message may follow them.
  const delivered = (await server.threads.messages(DEFAULT_OWNER, 'a')).slice(2)
  expect(delivered).toMatchObject([
    { content: '订票 · 最后画面', metadata: { kind: 'delivery', completionScreenshotArtifactId: picture?.id } },
  ])
  expect(published('proactive.message')).toMatchObject([{ threadId: 'a', messageId: delivered[0]?.id }])
})

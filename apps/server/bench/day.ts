/**
 * What a day costs at the model's provider: for each turn the characters that were sent, and how many of them the
 * provider had to read anew because they didn't stand at the beginning of a request of the last five minutes. Most of
 * them come again with each message, so a small change to a prompt, a tool or a history can make every day dearer.
 *
 * The server runs in this process, which moves its clock from one turn to the next.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { EventType } from '@ag-ui/core'
import { OrvanelDesktop } from '#computer/desktop/backend.ts'
import type { DesktopToolHost } from '#computer/desktop/tool-host.ts'
import { readConfig } from '#core/config.ts'
import { createStore } from '#core/db/open.ts'
import { createServer } from '../src/app.ts'
import { type Answer, scriptedProvider } from '../test/provider.ts'
import { ANSWER, seedMemories } from './seed.ts'
import { columns } from './table.ts'

interface Message {
  /** On the clock of the day. */
  at: string
  words: string
  /** What the model calls, one step after the other, before it answers. */
  calls?: Call[]
  /** Said in a conversation of its own. */
  elsewhere?: true
}
type Call = [tool: string, args: object]

const CACHE_MS = 5 * 60_000
const MEMORIES = 50
const folder = mkdtempSync(join(tmpdir(), 'kelvarn-day-'))
process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }))
setTimeout(() => {
  throw new Error('The day did not end in time')
}, 120_000).unref()

const read = (title: string): Call => ['cu_computer_text', { title }]
const open: Call = ['cu_browser_open', { url: 'https://shop.example/' }]
const click = (n: number): Call => ['cu_browser_click', { n }]
const DAY: Message[] = [
  { at: '08:10', words: '早，今天有什么安排' },
  { at: '08:12', words: '把合同里的付款条件说一下', calls: [read('contract')] },
  { at: '08:15', words: '和去年那份比呢', calls: [read('last-year')] },
  { at: '08:16', words: '好的' },
  { at: '10:30', words: '后台整理一份差旅清单', calls: [['delegate_task', { prompt: '整理差旅清单' }]] },
  { at: '10:40', words: '报销单填了没有', calls: [read('expenses')] },
  { at: '12:20', words: '帮我看看那家店的雨伞', calls: [open, ...[1, 2, 3, 4, 5, 6, 7, 8].map(click)] },
  { at: '12:23', words: '那就买它', calls: [open, click(3)] },
  { at: '12:26', words: '谢谢' },
  { at: '15:00', words: '下午的会改到几点了', elsewhere: true },
  { at: '16:00', words: '会议纪要写好了，看看有没有错', calls: [read('minutes')] },
  { at: '16:02', words: '第二条改一下', calls: [read('minutes')] },
  { at: '19:30', words: '晚上吃什么好' },
  { at: '19:31', words: '附近有吗', calls: [open] },
  { at: '21:45', words: '明天提醒我带雨伞' },
]

const RealDate = Date
let shift = 0
const now = () => RealDate.now() + shift
globalThis.Date = new Proxy(RealDate, {
  construct: (target, args, self) => Reflect.construct(target, args.length > 0 ? args : [now()], self),
  get: (target, member) => (member === 'now' ? now : Reflect.get(target, member)),
})
const setClock = (time: string) => {
  shift = RealDate.parse(`2030-06-12T${time}:00+08:00`) - RealDate.now()
}
setClock('08:00')

/** What the model is still to call in the running turn. */
let calls: Call[] = []
const resultTold = Promise.withResolvers<void>()
await using provider = await scriptedProvider(({ body: { messages, tools = [] } }): Answer | string => {
  const offers = (name: string) => tools.some((tool) => tool.function.name === name)
  const call = (name: string, args: object) => ({ toolCalls: [{ name, args }] })
  if (tools.length === 0) return '{}'
  if (offers('finish_task')) return call('finish_task', { summary: ANSWER.join('') })
  if (offers('send_message')) {
    resultTold.resolve()
    return messages.at(-1)?.role === 'tool' ? '' : call('send_message', { message: ANSWER.join('') })
  }
  const next = calls.shift()
  return next ? { text: '我看看。', ...call(...next) } : ANSWER.join('')
})

const dataDir = join(folder, 'data')
await seedMemories(dataDir, MEMORIES)
const db = await createStore({ dataDir: join(dataDir, 'postgres') })
// Without the computer, whose tools aren't the same on every system.
const settings = { MEMORY_EXTRACTION: 'true', COMPUTER_ENABLED: 'false', DATA_DIR: dataDir }
// The provider's address and key are read from there as well.
const config = readConfig(Object.assign(process.env, provider.env, settings))
const print = console.log
console.log = () => {}
const server = await createServer({ db, config, desktop: new OrvanelDesktop(desk(), { info() {} }) })
const request = async (path: string, body?: object, token = '') => {
  const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` }
  const init = body ? { method: 'POST', body: JSON.stringify(body) } : {}
  return (await server.app.request(`${config.publicUrl}/api${path}`, { ...init, headers })).text()
}
const accessKey = readFileSync(join(dataDir, 'access-key'), 'utf8').trim()
const { token } = JSON.parse(await request('/session', { accessKey }))
const { threadId: main } = JSON.parse(await request('/main-thread', undefined, token))

const sent: { at: number; text: string }[] = []
const total = { requests: 0, sent: 0, fresh: 0 }
const lines = [['', '', 'requests', 'sent', 'fresh', 'fresh %']]
server.start()
for (const { at, words, calls: steps = [], elsewhere } of DAY) {
  setClock(at)
  calls = [...steps]
  const messages = [{ id: randomUUID(), role: 'user', content: words }]
  const input = { threadId: elsewhere ? randomUUID() : main, runId: randomUUID(), messages }
  const events = await request('/copilotkit/agent/default/run', input, token)
  if (!events.includes(`"${EventType.RUN_FINISHED}"`)) throw new Error(`"${words}" ended with ${events.slice(-500)}`)
  if (steps.some(([tool]) => tool === 'delegate_task')) await resultTold.promise
  await quiet()
  record(at, words)
}
const { requests, sent: all, fresh } = total
lines.push(['', 'the day', ...[requests, all, fresh, percent(fresh, all)].map(String)])
print(`\nA day with ${MEMORIES} memories, in characters. Fresh is what no provider could have cached.\n`)
print(columns(lines))
await server.stop()
await db.close()
process.exit(0)

/** Until what follows a turn has been asked as well: its memories, and the task that it began. */
async function quiet(): Promise<void> {
  for (let last = -1; last !== provider.requests.length; await sleep(200)) last = provider.requests.length
}

function record(at: string, words: string): void {
  const asked = provider.requests.splice(0)
  const turn = { sent: 0, fresh: 0 }
  for (const { body } of asked) {
    const text = JSON.stringify([body.tools, body.messages])
    const cached = sent.filter((earlier) => now() - earlier.at < CACHE_MS).map((earlier) => shared(earlier.text, text))
    turn.sent += text.length
    turn.fresh += text.length - Math.max(0, ...cached)
    sent.push({ at: now(), text })
  }
  total.requests += asked.length
  total.sent += turn.sent
  total.fresh += turn.fresh
  lines.push([at, words, ...[asked.length, turn.sent, turn.fresh, percent(turn.fresh, turn.sent)].map(String)])
}

function percent(part: number, whole: number): number {
  return Math.round((100 * part) / whole)
}

/** How long both texts are alike. */
function shared(one: string, other: string): number {
  let [same, end] = [0, Math.min(one.length, other.length) + 1]
  while (end - same > 1) {
    const middle = Math.floor((same + end) / 2)
    if (one.startsWith(other.slice(0, middle))) same = middle
    else end = middle
  }
  return same
}

/** The user's documents, and a browser in a shop whose every page has 60 links and a long text. */
function desk(): DesktopToolHost {
  const tools = ['computer_text', 'browser_open', 'browser_click'].map((name) => ({
    name,
    inputSchema: { type: 'object', properties: { title: {}, url: {}, n: {} } },
  }))
  let pages = 0
  const page = () => ({
    url: `https://shop.example/${++pages}`,
    title: '雨伞',
    tabId: 5,
    snapshotId: randomUUID(),
    documentKey: randomUUID(),
    body: prose(`page ${pages}`, 3000),
    elements: Array.from({ length: 60 }, (_, index) => ({
      index: index + 1,
      role: 'link',
      name: `雨伞 ${pages}-${index}`,
      href: `https://shop.example/item/${pages}-${index}`,
    })),
    axTargets: [],
  })
  return {
    list: async () => ({ tools }),
    call: async (_agent, tool, { title }) => ({
      content: [{ type: 'text', text: tool === 'computer_text' ? prose(String(title), 9000) : JSON.stringify(page()) }],
    }),
    endRun: async () => {},
  }
}

function prose(title: string, length: number): string {
  return `${title} ${ANSWER.join('').repeat(length / 50)}`.slice(0, length)
}

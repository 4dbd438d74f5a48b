/**
 * `npm run play`: answer by hand what the server asks its model, to learn what a model makes of our prompts, tools and
 * results. FOLDER keeps the server's data. Only `start` goes on running; the others are for a second terminal.
 *
 *     npm run play start FOLDER [NAME=value …]        a server, with further settings, and its model
 *     npm run play user FOLDER THREAD 'words'         says something as the user, and shows the turn at its end;
 *                                                     reminders and the like report in the thread "main"
 *     npm run play see FOLDER                         waits for the model's next call, and shows what is new in it
 *     npm run play say FOLDER CALL 'words'            answers that call in words, which TOOL '{…}' … may follow
 *     npm run play use FOLDER CALL TOOL '{…}' …       answers it with calls of tools
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { EventType } from '@ag-ui/core'
import type { ChatEvent } from '#chat/engine/agent.ts'
import { type ScriptedProvider, scriptedProvider } from '../test/provider.ts'
import { type ServerProcess, startServer } from '../test/server-process.ts'
import { Calls } from './calls.ts'
import { whatIsNew } from './what-is-new.ts'

const WAIT_MS = 60_000
const MAX_SHOWN = 600

const [verb = '', path = '', ...args] = process.argv.slice(2)
const folder = resolve(path)
const calls = new Calls(join(folder, 'calls'))
const sessionFile = join(folder, 'session.json')
const seenFile = join(folder, 'seen.json')

const verbs: Record<string, () => unknown> = { start, user, see, say, use }
const command = path ? verbs[verb] : undefined
if (command) await command()
else console.log(readFileSync(import.meta.filename, 'utf8').split('*/')[0])

async function start(): Promise<void> {
  mkdirSync(folder, { recursive: true })
  rmSync(sessionFile, { force: true })
  calls.forget()
  // The daily digest searches the web through the provider, which isn't a model's to answer.
  await using provider = await scriptedProvider((request) =>
    request.body.messages ? calls.answered(request) : { error: { status: 404 } },
  )
  await using server = await startServer({ dataDir: join(folder, 'data'), env: settings(provider) })
  process.once('SIGINT', () => server.stop())
  process.once('SIGTERM', () => server.stop())
  await server.signIn()
  writeFileSync(sessionFile, JSON.stringify({ url: server.url, headers: server.headers }))
  console.log(`Ready at ${server.url}`)
  const exitCode = await server.exited
  if (exitCode !== 0) console.log(server.output)
}

/** Memories are learnt as they are for a user, and that is asked of the model too. */
function settings({ env }: ScriptedProvider): Record<string, string | undefined> {
  const more = args.map((pair) => [pair.slice(0, pair.indexOf('=')), pair.slice(pair.indexOf('=') + 1)])
  return { ...env, MEMORY_EXTRACTION: undefined, ...Object.fromEntries(more) }
}

async function user(): Promise<void> {
  const [thread, words] = args
  if (!(await happens(() => existsSync(sessionFile)))) return console.log('No server has started on this folder.')
  const { url, headers }: Pick<ServerProcess, 'url' | 'headers'> = JSON.parse(readFileSync(sessionFile, 'utf8'))
  const main = async () => (await (await fetch(`${url}/api/main-thread`, { headers })).json()) as { threadId: string }
  const { threadId } = thread === 'main' ? await main() : { threadId: thread }
  const messages = [{ id: randomUUID(), role: 'user', content: words }]
  const body = JSON.stringify({ threadId, runId: randomUUID(), messages })
  const response = await fetch(`${url}/api/copilotkit/agent/default/run`, { method: 'POST', headers, body })
  const stream = await response.text()
  if (!response.ok) return console.log(response.status, stream)
  let text = ''
  for (const data of stream.match(/(?<=^data: ).*/gm) ?? []) {
    const event: ChatEvent = JSON.parse(data)
    if (event.type === EventType.TEXT_MESSAGE_CONTENT) text += event.delta
    else if (event.type === EventType.TEXT_MESSAGE_END) {
      console.log(`同学：${text}`)
      text = ''
    } else if (event.type === EventType.TOOL_CALL_START) console.log(`${event.toolCallName} …`)
    else if (event.type === EventType.TOOL_CALL_RESULT) console.log(`→ ${String(event.content).slice(0, MAX_SHOWN)}`)
    else if (event.type === EventType.RUN_ERROR) console.log(`${event.code}: ${event.message}`)
  }
}

async function see(): Promise<void> {
  await happens(() => calls.waiting().length > 0)
  const [call, ...others] = calls.waiting()
  if (!call) return console.log('The model is asked nothing.')
  const body = calls.read(call)
  const seen = new Set<string>(readSeen())
  const { messages, tools = [] } = body
  const size = JSON.stringify({ messages, tools }).length
  console.log(`Call ${call}: ${size} characters${others.length > 0 ? `. Also waiting: ${others.join(', ')}` : ''}`)
  console.log(whatIsNew(body, seen))
  writeFileSync(seenFile, JSON.stringify([...seen]))
}

async function happens(condition: () => boolean): Promise<boolean> {
  for (const until = Date.now() + WAIT_MS; !condition() && Date.now() < until; ) await sleep(200)
  return condition()
}

function readSeen(): string[] {
  try {
    return JSON.parse(readFileSync(seenFile, 'utf8'))
  } catch {
    return []
  }
}

function say(): void {
  const [call = '', text = '', ...tools] = args
  calls.answer(Number(call), { text, toolCalls: toolCalls(tools) })
}

function use(): void {
  const [call = '', ...tools] = args
  calls.answer(Number(call), { toolCalls: toolCalls(tools) })
}

function toolCalls(words: string[]) {
  return words.flatMap((name, index) => (index % 2 === 0 ? { name, args: words[index + 1] ?? '{}' } : []))
}

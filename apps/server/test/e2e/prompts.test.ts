/** What the whole server tells a model: prompts and tools come from every wing, and must fit together. */
import { randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { type ToolEntry, toolEntries } from '#chat/engine/tool-registry.ts'
import { OrvanelDesktop } from '#computer/desktop/backend.ts'
import type { ServerConfig } from '#core/config.ts'
import { BROWSER_TOOLS } from '../../../desktop/src/browser/with-browser.ts'
import { backgroundBench, finishing, NO_SUGGESTIONS } from '../background.ts'
import { temporaryFolder } from '../config.ts'
import { pasted } from '../connections.ts'
import { StandInToolHost } from '../desktop.ts'
import { remoteServer } from '../mcp-servers.ts'
import type { Answer, ProviderRequest } from '../provider.ts'
import { eventually, SCENARIO } from './user.ts'

const GOOGLE = ['read_calendar', 'search_mail', 'read_mail_thread', 'prepare_email', 'prepare_event', 'import_pdf']
const WEB = ['search_web', 'browse_web']
const ON_MAC = [
  ...['present_file', 'file_operations', 'edit_file', 'list_dir'],
  ...['run_command_background', 'command_status', 'cancel_command'],
]
const REMOTE = ['start_computer', 'stop_computer']

interface Setup {
  name: string
  config: Partial<ServerConfig>
  /** With the desktop shell's browser, and with a hand-written MCP server. */
  extras?: true
  /** The tools of the registry that no model gets here. */
  without: string[]
  /** What the texts name all the same, as they do `present_choices`: each for the case that it exists. */
  ifThere: string[]
}

const SETUPS: Setup[] = [
  {
    name: 'nothing on',
    config: { computerProvider: 'docker', computerEnabled: false, zovMode: 'off' },
    without: [...GOOGLE, ...WEB, ...ON_MAC, 'use_desktop', 'present_choices'],
    ifThere: [],
  },
  {
    name: 'everything on a Mac',
    config: {
      ...{ computerProvider: 'host', googleWorkspace: true, zovMode: 'sample' },
      ...{ webSearchEnabled: true, workerUrl: 'http://127.0.0.1:9', workerToken: 'worker' },
    },
    extras: true,
    without: [...REMOTE, 'use_desktop'],
    ifThere: ['send_mail', 'cu_computer_open_app', 'cu_computer_window'],
  },
  {
    name: 'a remote desktop',
    config: { computerProvider: 'e2b-desktop' },
    extras: true,
    without: [...GOOGLE, ...WEB, ...ON_MAC],
    ifThere: ['present_file', 'cu_computer_open_app', 'cu_computer_window'],
  },
]

/** Leads to a hand-off, a task and the turn that their results wake, and leaves a skill and a memory for them. */
const FIRST_STEP: Answer = {
  toolCalls: Object.entries({
    save_skill: { name: '周报', description: '写周报时用', body: '先列进展。' },
    remember_memory: { content: '回答要简短', kind: 'preference' },
    send_to_agent: { agentId: 'default', message: '查路线' },
    delegate_task: { prompt: '订酒店' },
  }).map(([name, args]) => ({ name, args })),
}

type Body = ProviderRequest['body']

const namesIn = ({ tools = [] }: Body) => tools.map((tool) => tool.function.name)

/** The last request of each kind. */
async function requestsOf({ config, extras }: Setup) {
  const dataDir = temporaryFolder()
  vi.stubEnv('HOME', temporaryFolder())
  const shell = new StandInToolHost()
  shell.tools = extras ? BROWSER_TOOLS : []
  if (extras) {
    const tools = [{ name: 'ping' }, { name: 'pong', inputSchema: {} }]
    const { url } = await remoteServer({ tools, instructions: '先打个招呼。' })
    writeFileSync(join(dataDir, 'mcp.json'), pasted({ notes: { url } }))
  }

  const requests: Partial<Record<'chat' | 'handOff' | 'result', Body>> = {}
  const server = await backgroundBench({
    config: { ...config, dataDir },
    host: { desktop: new OrvanelDesktop(shell) },
    script: [finishing('订好了')],
    completion({ body }) {
      const names = namesIn(body)
      if (names.length === 0) return NO_SUGGESTIONS
      const first = !requests.chat
      requests[names.includes('send_message') ? 'result' : names.includes('send_to_agent') ? 'chat' : 'handOff'] = body
      return first ? FIRST_STEP : '好了。'
    },
  })
  server.start()

  const headers = { Authorization: `Bearer ${(await server.auth.session()).token}` }
  const messages = [{ id: randomUUID(), role: 'user', content: '安排出行' }]
  const body = JSON.stringify({ threadId: 't', runId: randomUUID(), messages })
  await (await server.app.request('/api/copilotkit/agent/default/run', { method: 'POST', headers, body })).text()
  return eventually(() => {
    const { chat, handOff, result } = requests
    const task = server.taskRequests[0]?.body
    if (!chat || !handOff || !result || !task) throw new Error(`Only these were asked: ${Object.keys(requests)}`)
    return { chat, handOff, result, task }
  })
}

/** Words in the form of a tool's name that are neither an offered tool nor a parameter or value of one. */
function unknownNames(body: Body): string[] {
  const tools = body.tools?.map((tool) => tool.function) ?? []
  const told = body.messages.filter(({ role }) => role === 'system' || role === 'user')
  const ownWords = JSON.stringify(tools.map(({ parameters }) => parameters)).match(/(?<=")\w+(?=")/g) ?? []
  // The browser's tools don't know of the prefix that they get.
  const known = new Set([...ownWords, ...tools.flatMap(({ name }) => [name, name.replace(/^cu_/, '')])])
  // With a colon it is a word of Gmail's search.
  const named = JSON.stringify([told, tools]).match(/(?<![\w/-])[a-z]+(_[a-z]+)+\b(?!:)/g) ?? []
  return [...new Set(named)].filter((name) => !known.has(name))
}

test.for(SETUPS)('with $name, a model gets its tools and is told of no others', SCENARIO, async (setup) => {
  const { chat, handOff, result, task } = await requestsOf(setup)
  const kinds: [Body, ToolEntry, string[]][] = [
    [chat, 'chat', ['send_message']],
    [handOff, 'chat', ['send_message', 'send_to_agent', 'delegate_task', 'present_choices']],
    [result, 'chat', ['present_choices']],
    // Only the runs of routines have it.
    [task, 'task', ['list_routines']],
  ]

  for (const [body, entry, notHere] of kinds) {
    const names = namesIn(body)
    const due = Object.entries(toolEntries)
      .filter(([name, entries]) => entries.includes(entry) && ![...setup.without, ...notHere].includes(name))
      .map(([name]) => name)
    const foreign = setup.extras
      ? ['mcp_notes_ping', 'mcp_notes_pong', ...BROWSER_TOOLS.map(({ name }) => `cu_${name}`)]
      : []
    expect(names.toSorted()).toEqual([...due, ...foreign, 'AGUISendStateSnapshot', 'AGUISendStateDelta'].sort())
    const ifThere = [...setup.ifThere, 'present_choices', 'delegate_task']
    expect(unknownNames(body).filter((name) => !ifThere.includes(name))).toEqual([])

    // A provider refuses the whole request for one tool that it can't take.
    for (const { function: tool } of body.tools ?? []) {
      expect(tool, tool.name).toMatchObject({
        name: expect.stringMatching(/^[\w-]{1,64}$/),
        description: expect.stringMatching(/\S/),
        parameters: { type: 'object', properties: expect.any(Object) },
      })
      expect(Object.keys(tool.parameters).filter((key) => /^(any|one|all)Of$/.test(key))).toEqual([])
    }

    const prompt = String(body.messages[0]?.content)
    expect(prompt).not.toMatch(/undefined|NaN|\[object /)
    const sentences = prompt.split(/[。\n]/).filter(Boolean)
    expect(sentences.filter((sentence, index) => sentences.indexOf(sentence) < index)).toEqual([])
  }
})

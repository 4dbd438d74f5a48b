/** What concerns every wing at once. */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Task } from '#background/tasks/types.ts'
import { lockDataFolder } from '#core/db/folder-lock.ts'
import { createStore } from '#core/db/open.ts'
import { importData } from '#core/export/import-data.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { finishing, isForTask, NO_SUGGESTIONS } from '../background.ts'
import { temporaryFolder } from '../config.ts'
import { pasted } from '../connections.ts'
import { macHome, onMac } from '../mac/index.ts'
import { FILESYSTEM } from '../mcp-servers.ts'
import { lacks } from '../programs.ts'
import { type Answer, Hold } from '../provider.ts'
import type { ServerOptions } from '../server-process.ts'
import {
  DATABASES,
  eventually,
  model,
  newInstallation,
  newInstallationOn,
  SCENARIO,
  start,
  startAndSignIn,
  User,
} from './user.ts'

test('without any key, the sample workspace chats, fills in a form and replies with it', SCENARIO, async () => {
  const user = new User(await start(await newInstallation({ WORKSPACE_MODE: 'sample' })))
  // The three requests of the README.
  user.server.token = (await user.call<{ token: string }>('POST', '/session', {})).token
  // The body is written out by hand and sent as a raw request, not through the page helper, so
  // that the plain HTTP use is tested too.
  const hello = { threadId: 'first', runId: '', messages: [{ id: 'm1', role: 'user', content: '你好' }] }
  const streamed = await user.server.request('POST', '/api/copilotkit/agent/default/run', hello)
  // Reading the text waits for the stream to end, so the run's words can be asked for right after
  // it.
  expect(await streamed.text()).toContain('TEXT_MESSAGE_CONTENT')
  expect(await user.words('first')).toEqual(['你好', expect.stringContaining(zhCN.tasks.sample.help)])

  // The event stream is opened before the message is sent; otherwise the task could reach
  // `waiting_input` unseen.
  const [events, page] = [await user.events(), user.page('first')]
  await page.say('帮我填同意书')
  const { id } = page.resultOf('delegate_task') as Task
  await events.sees('task.updated', { id, status: 'waiting_input' })
  // The task stands still until these form fields arrive. The answer resumes the same task, and
  // its id later ties the sent mail to it.
  const fields = { participant_name: 'Li Lei', permission_granted: true }
  await user.call('POST', `/agent/tasks/${id}/input`, { answer: '填好了', fields })
  await events.sees('task.updated', { id, status: 'succeeded' })

  const { actions } = await user.call<{ actions: object[] }>('GET', '/workspace')
  expect(actions).toContainEqual(expect.objectContaining({ kind: 'email.send', status: 'succeeded', taskId: id }))
  await user.stopServer()
})

/**
 * One unusual word goes into everything the agent makes, and later becomes the value of a secret.
 * A plain text search then shows where it is still kept.
 */
const TYPED = 'orchard-lantern-meadow'

/**
 * Turns a record of tool names and arguments into a single model answer with several calls, in the
 * order written. As names are keys, one step can call a tool only once.
 */
const step = (calls: Record<string, object>): Answer => ({
  toolCalls: Object.entries(calls).map(([name, args]) => ({ name, args })),
})

/** One step that leaves something of its agent, and the typed word, in every wing. */
const EVERYTHING = step({
  todo_write: { todos: [{ content: TYPED, status: 'pending' }] },
  run_computer_command: { command: `echo ${TYPED}`, operationId: 'echo' },
  run_command_background: { command: `echo ${TYPED}` },
  present_content: { kind: 'markdown', title: TYPED, content: `正文 ${TYPED}` },
  save_artifact: { kind: 'report', title: TYPED, summary: TYPED, data: {} },
  save_skill: { name: '登录', description: TYPED, body: TYPED },
  delegate_task: { prompt: TYPED },
  create_goal: { title: TYPED, milestones: ['第一步'] },
  create_routine: { name: TYPED, prompt: TYPED, webhook: true },
  remember_memory: { content: `暗号是 ${TYPED}`, scope: 'agent' },
})
/**
 * Nobody decides on these two calls, so the agent is deleted while its cards are still open.
 */
const CARDS = step({
  run_computer_command: { command: `mas purchase ${TYPED}`, operationId: 'waits' },
  request_connection: { services: ['custom'], reason: TYPED },
})

const missing = lacks('zsh', 'bwrap', 'unshare')

test.skipIf(missing).for(DATABASES)(
  'a saved credential, an export and a deleted agent reach every wing (%s)',
  SCENARIO,
  async (database, context) => {
    const answers = [EVERYTHING]
    // Requests are told apart by their content, since they can arrive in any order. A task's
    // request gets its finishing step, a request with tools takes the next scripted answer or a
    // plain closing word, and one without tools gets no suggestions.
    const provider = await model((request) =>
      isForTask(request) ? finishing(TYPED) : request.body.tools ? (answers.shift() ?? '好了') : NO_SUGGESTIONS,
    )
    const installation = onMac(await newInstallationOn(database, context, provider.env), macHome().home)
    const { dataDir } = installation
    const user = await startAndSignIn(installation)
    const { id: agentId } = await user.call<{ id: string }>('POST', '/agents', { name: '小波', persona: TYPED })
    const { threadId } = await user.call<{ threadId: string }>('GET', `/main-thread?agentId=${agentId}`)
    // Called once before the agent is deleted and once after. The late save must not bring back a
    // row that names the agent.
    const savePanel = () => user.call('PUT', `/panel?agentId=${agentId}`, { open: TYPED })
    await savePanel()
    const [events, page] = [await user.events(), user.page(threadId, agentId)]
    expect(await page.say(`记下 ${TYPED}`)).toBe('finished')
    for (const { name } of EVERYTHING.toolCalls ?? []) expect(page.resultOf(name), name).not.toHaveProperty('error')
    await events.sees('command.output', { done: true })
    // `say` has waited for one run, and a second one ends later. `CARDS` is queued only after
    // both, because any chat request with tools would take it.
    await expect.poll(() => events.of('run.finished').length).toBe(2)
    answers.push(CARDS)
    await user.page('cards', agentId).say(pasted({ maps: { url: 'http://127.0.0.1:9/<API_KEY>' } }))
    await events.sees('action.updated')
    const secrets = async () => (await user.call<{ secrets: { name: string }[] }>('GET', '/secrets')).secrets
    expect(await secrets()).toHaveLength(1)
    // The word is not secret yet, so these folders hold it openly. Other places may hold it too,
    // hence the loose comparison.
    expect(filesHolding(TYPED, dataDir)).toEqual(expect.arrayContaining(['artifacts/', 'command-runs/', 'skills/']))

    // Not even in the database's own files, where old rows and the write-ahead log would keep it.
    await user.call('PUT', '/secrets/MCP_ORCHARD_KEY', { value: TYPED })
    // From here the comparison is exact: once the word is a credential, only the files of
    // artifacts may still contain it.
    expect(filesHolding(TYPED, dataDir)).toEqual(['artifacts/'])
    // The archive lies outside the data folder and is made before the agent is deleted, so it
    // still holds the artifact that the live installation is about to lose.
    const archive = join(temporaryFolder(), 'backup.zip')
    await user.call('POST', '/export', { path: archive })

    await user.call('DELETE', `/agents/${agentId}`)
    await savePanel()
    expect(await secrets()).toMatchObject([{ name: 'MCP_ORCHARD_KEY' }])
    await user.stopServer()
    // The agent's id may stay in these three places, and the thread's id only in the last two. The
    // list is in sorted order because `rowsHolding` sorts its answer.
    const kept = ['records connection-cards', 'records model-call-usage', 'run_usage']
    expect(await rowsHolding(agentId, installation)).toEqual(kept)
    expect(await rowsHolding(threadId, installation)).toEqual(kept.slice(1))
    expect(await rowsHolding('webhook', installation)).toEqual([])
    expect(await rowsHolding(TYPED, installation)).toEqual([])
    // The folder itself must still exist, since listing a missing one would throw.
    expect(filesIn(join(dataDir, 'artifacts'))).toEqual([])

    const { directory: copy } = await importData(archive, temporaryFolder())
    expect(filesHolding(TYPED, copy)).toEqual(['artifacts/'])
    expect(existsSync(join(copy, 'postgres'))).toBe(database === 'embedded')
    // Only the embedded database travels as a folder inside the data. With an outside one, the
    // same environment would lead the copy back to the live database.
    if (database !== 'embedded') return
    const restored = await startAndSignIn({ ...installation, dataDir: copy })
    // The id comes from the original conversation, so this also proves that artifacts keep their
    // ids through export and import.
    const { artifactId } = page.resultOf('present_content') as { artifactId: string }
    const content = await restored.server.request('GET', `/api/artifacts/${artifactId}/versions/1/content`)
    expect(await content.text()).toBe(`正文 ${TYPED}`)
    await restored.stopServer()
  },
)

/** The entry calls `process.exit`, which would hide whatever is still going. */
const WITHOUT_EXIT = '--import data:text/javascript,process.exit=function(code){process.exitCode=code}'

test.skipIf(missing).for(DATABASES)(
  'stopped with every wing at work, the process ends by itself (%s)',
  SCENARIO,
  async (database, context) => {
    const { home, at } = macHome({ 'served/': '' })
    // The touched file shows that the command has begun. The closing `:` does nothing, but it puts
    // the full path into the shell's command line, where `processesNaming` can find it, and it
    // keeps the shell alive behind `sleep`.
    const sleeper = (name: string) => ({ command: `touch ${name}; sleep 60; : ${at(name)}`, operationId: name })
    // `talking` stops a reply in the middle of its text, and `working` stops the delegated task's
    // model before its first word. Neither is released by the test.
    const [talking, working] = [new Hold(), new Hold()]
    const answers: Answer[] = [
      step({ run_command_background: { command: sleeper('background').command }, delegate_task: { prompt: '查' } }),
      { text: ['正在', talking, '说'] },
      step({ run_computer_command: sleeper('foreground') }),
    ]
    const provider = await model((request) =>
      isForTask(request)
        ? { text: [working, '做'] }
        : request.body.tools
          ? (answers.shift() ?? '好了')
          : NO_SUGGESTIONS,
    )
    const env = { ...provider.env, NODE_OPTIONS: WITHOUT_EXIT }
    const installation = onMac(await newInstallationOn(database, context, env), home)
    // The served folder is an argument of this child process, which makes the process findable by
    // that path.
    const files = { command: process.execPath, args: [FILESYSTEM, at('served')] }
    writeFileSync(join(installation.dataDir, 'mcp.json'), pasted({ files }))
    // Registered before anything starts, so that a failed test also leaves no process behind. The
    // background command needs it even when all goes well.
    onTestFinished(() => {
      for (const pid of processesNaming(home)) process.kill(pid, 'SIGKILL')
    })

    const user = await startAndSignIn(installation)
    await user.events()
    // The turn is kept as a promise, because it cannot end before the server stops. Awaiting it
    // here would block the test.
    const turns = [user.page('talks').say('说')]
    // The second conversation must wait for both holds. By then the first one has used its two
    // answers, so the foreground command is sure to go to "runs".
    await Promise.all([talking.reached, working.reached])
    turns.push(user.page('runs').say('跑'))
    await eventually(() => expect(readdirSync(home)).toEqual(expect.arrayContaining(['background', 'foreground'])))
    await eventually(() => expect(processesNaming(at('served'))).not.toEqual([]))

    const stopping = user.stopServer()
    // The limit of 30 seconds is shorter than the commands' 60 seconds of sleep, so a server that
    // waited for them would fail here. The process's output serves as the message.
    expect(await settlesWithin(stopping, 30_000), user.server.output).toBe(true)
    // Settling includes failing, so the promise is awaited once more to bring out an error.
    await stopping
    expect(await Promise.all(turns)).toEqual(['cut off', 'cut off'])
    expect([processesNaming(at('served')), processesNaming(at('foreground'))]).toEqual([[], []])
    // A command in the background is meant to outlive the server.
    expect(processesNaming(at('background'))).not.toEqual([])
    // The test can take the folder's lock only after the process has let go of it, and returns it
    // at once.
    lockDataFolder(installation.dataDir).release()
  },
)

/** The tables and kinds of records of a stopped server that hold the text. */
async function rowsHolding(text: string, { dataDir, env }: ServerOptions): Promise<string[]> {
  const store = await createStore({ dataDir: join(dataDir, 'postgres'), databaseUrl: env?.DATABASE_URL })
  try {
    const places: string[] = []
    const tables = await store.query<{ name: string }>(
      `select tablename as name from pg_tables where schemaname = 'public'`,
    )
    for (const { name } of tables.rows) {
      // The whole row is cast to text, so a match in any column counts. `strpos` looks for the
      // plain text, with no wildcards as in `like`. A table's name cannot be a bound parameter, so
      // it is put into the query directly.
      const { rows } = await store.query(`select * from ${name} stored where strpos(stored::text, $1) > 0`, [text])
      // The records table holds many kinds of things, so its matches are named by kind, such as
      // "records model-call-usage". Other tables give just their name.
      places.push(...rows.map(({ kind }) => (name === 'records' ? `records ${kind}` : name)))
    }
    return [...new Set(places)].sort()
  } finally {
    // Closed even after a failed query, as the next call opens the same database again.
    await store.close()
  }
}

/** By their top folders. */
function filesHolding(text: string, folder: string): string[] {
  const holding = filesIn(folder).filter((path) => readFileSync(join(folder, path)).includes(text))
  // "artifacts/a/b" becomes "artifacts/", while a file directly in the folder keeps its own name.
  // The set leaves each place once.
  return [...new Set(holding.map((path) => path.replace(/\/.*/, '/')))]
}

/**
 * Works through Linux's /proc. Entries that are not numbers become NaN and drop out. Arguments in
 * `cmdline` are separated by NUL bytes, so the text must lie within a single argument.
 */
function processesNaming(text: string): number[] {
  const names = (pid: number) => {
    try {
      return readFileSync(`/proc/${pid}/cmdline`).includes(text)
    } catch {
      // A process may end between the listing and the reading; it then counts as not found.
      return false
    }
  }
  return readdirSync('/proc').map(Number).filter(Boolean).filter(names)
}

/**
 * Walks all levels and gives paths relative to the folder. Directories and links are left out, so
 * an empty tree gives an empty list.
 */
function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(folder, join(parentPath, name)))
}

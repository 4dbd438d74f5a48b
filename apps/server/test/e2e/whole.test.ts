/** What concerns every wing at once. */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { expect, test } from 'vitest'
import type { Task } from '#background/tasks/types.ts'
import { createStore } from '#core/db/open.ts'
import { importData } from '#core/export/import-data.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { finishing, isForTask, NO_SUGGESTIONS } from '../background.ts'
import { temporaryFolder } from '../config.ts'
import { pasted } from '../connections.ts'
import { macHome, onMac } from '../mac/index.ts'
import { FILESYSTEM, isRunning } from '../mcp-servers.ts'
import { lacks } from '../programs.ts'
import type { Answer } from '../provider.ts'
import { model, newInstallation, SCENARIO, start, startAndSignIn, User } from './user.ts'

test('without any key, the sample workspace chats, fills in a form and replies with it', SCENARIO, async () => {
  const user = new User(await start(await newInstallation({ WORKSPACE_MODE: 'sample' })))
  await user.server.signIn('any')
  const [events, page] = [await user.events(), user.page('first')]
  expect(await page.say('你好')).toBe('finished')
  expect(page.streamed).toContain(zhCN.tasks.sample.help)

  await page.say('帮我填同意书')
  const { id } = page.resultOf('delegate_task') as Task
  await events.sees('task.updated', { id, status: 'waiting_input' })
  const fields = { participant_name: 'Li Lei', permission_granted: true }
  await user.call('POST', `/agent/tasks/${id}/input`, { answer: '填好了', fields })
  await events.sees('task.updated', { id, status: 'succeeded' })

  const { actions } = await user.call<{ actions: object[] }>('GET', '/workspace')
  expect(actions).toContainEqual(expect.objectContaining({ kind: 'email.send', status: 'succeeded', taskId: id }))
  await user.stopServer()
})

const TYPED = 'orchard-lantern-meadow'

/** One step that leaves something of its agent, and the typed word, in every wing. */
const EVERYTHING: Answer = {
  toolCalls: Object.entries({
    todo_write: { todos: [{ content: TYPED, status: 'pending' }] },
    run_computer_command: { command: `echo ${TYPED}`, operationId: 'echo' },
    run_command_background: { command: `echo ${TYPED}` },
    present_content: { kind: 'markdown', title: TYPED, content: '正文' },
    save_artifact: { kind: 'report', title: TYPED, summary: TYPED, data: {} },
    delegate_task: { prompt: TYPED },
    create_goal: { title: TYPED, milestones: ['第一步'] },
    create_routine: { name: TYPED, prompt: TYPED, webhook: true },
    remember_memory: { content: `暗号是 ${TYPED}`, scope: 'agent' },
  }).map(([name, args]) => ({ name, args })),
}

const missing = lacks('zsh', 'bwrap', 'unshare')

test.skipIf(missing)('a saved credential, a deleted agent and a stop reach every wing', SCENARIO, async () => {
  const answers = [EVERYTHING]
  const provider = await model((request) =>
    isForTask(request) ? finishing(TYPED) : request.body.tools ? (answers.shift() ?? '好了') : NO_SUGGESTIONS,
  )
  const installation = onMac(await newInstallation(provider.env), macHome().home)
  const { dataDir } = installation
  const pid = join(temporaryFolder(), 'pid')
  const args = ['-c', 'echo $$ > "$0"; exec "$1" "$2" "$3"', pid, process.execPath, FILESYSTEM, temporaryFolder()]
  writeFileSync(join(dataDir, 'mcp.json'), pasted({ files: { command: 'sh', args } }))

  const user = await startAndSignIn(installation)
  const { id: agentId } = await user.call<{ id: string }>('POST', '/agents', { name: '小波' })
  const [events, page] = [await user.events(), user.page('t', agentId)]
  expect(await page.say(`记下 ${TYPED}`)).toBe('finished')
  for (const { name } of EVERYTHING.toolCalls ?? []) expect(page.resultOf(name), name).not.toHaveProperty('error')
  await events.sees('command.output', { done: true })
  await expect.poll(() => events.of('run.finished').length, { timeout: 30_000 }).toBe(2)

  await user.call('PUT', '/secrets/MCP_ORCHARD_KEY', { value: TYPED })
  const archive = join(temporaryFolder(), 'backup.zip')
  await user.call('POST', '/export', { path: archive })
  await user.call('DELETE', `/agents/${agentId}`)
  await user.stopServer()
  expect(isRunning(Number(readFileSync(pid, 'utf8')))).toBe(false)

  const { directory: copy } = await importData(archive, temporaryFolder())
  // What a command has printed is kept as it is.
  expect(await placesOf(TYPED, copy)).toEqual(['command-runs/'])
  expect(await placesOf(agentId, copy)).toEqual(expect.arrayContaining(['threads', 'records tasks', 'artifacts']))
  // What an agent has cost and run stays on record, until it is old.
  expect(await placesOf(agentId, dataDir)).toEqual(['command_runs', 'logs/', 'records model-call-usage', 'run_usage'])
  expect(filesIn(join(dataDir, 'artifacts'))).toEqual([])
})

/** The tables, kinds of records and top folders of a stopped server's data that hold the text. */
async function placesOf(text: string, dataDir: string): Promise<string[]> {
  const places = filesIn(dataDir)
    .filter((path) => !path.startsWith('postgres/') && readFileSync(join(dataDir, path), 'utf8').includes(text))
    .map((path) => path.replace(/\/.*/, '/'))
  const store = await createStore({ dataDir: join(dataDir, 'postgres') })
  try {
    const tables = await store.query<{ name: string }>(
      `select tablename as name from pg_tables where schemaname = 'public'`,
    )
    for (const { name } of tables.rows) {
      const { rows } = await store.query(`select * from ${name} stored where strpos(stored::text, $1) > 0`, [text])
      places.push(...rows.map(({ kind }) => (name === 'records' ? `records ${kind}` : name)))
    }
  } finally {
    await store.close()
  }
  return [...new Set(places)].sort()
}

function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(folder, join(parentPath, name)))
}

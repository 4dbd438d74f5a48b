import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { testConfig } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { testModels } from '../../../test/models.ts'
import { mountRoutes } from '../../../test/routes.ts'
import { reportDelivery, type ServerConfig } from '../config.ts'
import { jsonb } from '../db/store.ts'
import { MODELS_MODULE, writeSettingsDocument } from '../settings/documents.ts'
import { reportRoutes } from './routes.ts'

afterEach(() => vi.restoreAllMocks())

const day = (n: number) => new Date(Date.UTC(2026, 0, n)).toISOString()

async function setUp(overrides: Partial<ServerConfig> = {}) {
  const store = await emptyStore()
  const config = testConfig(overrides)
  const models = testModels(store, { MODEL: 'openai/gpt-test' })
  const routes = reportRoutes({ store, config, models })
  const endpoint = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({ id: 'R-1' }))

  async function send(input: object = {}, owner = 'ada') {
    const { call } = mountRoutes('/api', routes, owner)
    const answer = await call('POST', '/api/reports', { description: ' 坏了 ', ...input })
    const [url, request] = endpoint.mock.lastCall ?? []
    return { answer, url, headers: request?.headers, ...JSON.parse(String(request?.body ?? '{}')) }
  }

  async function writeLog(name: string, text: string) {
    await mkdir(join(config.dataDir, 'logs'), { recursive: true })
    await writeFile(join(config.dataDir, 'logs', name), text)
  }

  return { store, endpoint, send, writeLog }
}

it('uploads the newest tasks and the ends of the logs', async () => {
  const { store, send, writeLog } = await setUp()
  for (let n = 1; n <= 11; n++) {
    const task = { id: `t${n}`, title: '订票', status: 'failed', error: 'boom', prompt: 'private' }
    await store.query(`insert into records (owner, kind, id, data, updated_at) values ('ada', 'tasks', $1, $2, $3)`, [
      task.id,
      jsonb(task),
      day(n),
    ])
  }
  const lines = Array.from({ length: 301 }, (_, n) => `line ${n}`)
  await writeLog('server.log', `${lines.join('\n')}\n\n`)

  const { answer, url, headers, report } = await send()

  expect(answer).toEqual({ status: 200, body: { id: 'R-1' } })
  expect([url, headers]).toEqual([reportDelivery.url, { 'content-type': 'application/json' }])
  expect(report).toMatchObject({
    description: '坏了',
    hasScreenshot: false,
    version: expect.stringMatching(/^\d+\.\d+\.\d+/),
    system: { platform: process.platform, client: 'web' },
    models: [],
    messages: [],
    logs: { 'desktop.log': [], 'server.log': lines.slice(1) },
  })
  expect(report.tasks).toEqual(
    [11, 10, 9, 8, 7, 6, 5, 4, 3, 2].map((n) => ({ id: `t${n}`, title: '订票', status: 'failed', error: 'boom' })),
  )
})

it("sums up the last 20 messages of the owner's thread without their words", async () => {
  const { store, send } = await setUp()
  await store.query(`insert into threads (id, owner) values ('chat', 'ada')`)
  const earlier = Array.from({ length: 20 }, (_, n) => ({ id: `m${n}`, role: 'user', content: 'private' }))
  const call = { id: 'call', role: 'assistant', toolCalls: [{ function: { name: 'fill_pdf', arguments: 'private' } }] }
  const result = { id: 'result', role: 'tool', content: 'private', metadata: { at: day(9) } }
  const runs = [
    { messages: [...earlier, { id: 'call', role: 'assistant' }], events: [{ type: 'RUN_ERROR', message: 'old' }] },
    { messages: [...earlier, call, result], events: [{ type: 'RUN_STARTED' }, { type: 'RUN_ERROR', message: 'new' }] },
  ]
  for (const [index, { messages, events }] of runs.entries()) {
    await store.query(
      `insert into runs (id, thread_id, messages, events, byte_size, created_at) values ($1, 'chat', $2, $3, 0, $4)`,
      [`run${index}`, jsonb(messages), jsonb(events), day(index + 1)],
    )
  }

  expect((await send({ threadId: 'chat' })).report.messages).toEqual([
    ...Array(18).fill({ role: 'user', at: day(1), tools: [], errors: [] }),
    { role: 'assistant', at: day(1), tools: ['fill_pdf'], errors: [] },
    { role: 'tool', at: day(9), tools: [], errors: ['new'] },
  ])
  expect((await send({ threadId: 'chat' }, 'bob')).report.messages).toEqual([])
})

it('names the model last used, and still reports when the model settings are broken', async () => {
  const { store, send } = await setUp()
  await store.query(`insert into run_usage (id, owner, thread_id, task_id, profile_id, created_at) values
    ('1', 'ada', 'chat', null, 'gone', '2026-01-01'), ('2', 'ada', 'chat', null, 'default', '2026-01-02'),
    ('3', 'ada', null, 'task', 'gone', '2026-01-03'), ('4', 'ada', 'other', null, 'default', '2026-01-04'),
    ('5', 'bob', 'chat', null, 'gone', '2026-01-05')`)

  expect((await send({ threadId: 'chat', taskId: 'task' })).report.models).toEqual([
    { threadId: 'chat', taskId: null, name: 'gpt-test' },
    { threadId: null, taskId: 'task', name: null },
  ])

  vi.spyOn(console, 'error').mockImplementation(() => {})
  await writeSettingsDocument(store, 'ada', MODELS_MODULE, { profiles: 'broken' })
  expect((await send({ threadId: 'chat' })).report.models).toEqual([{ threadId: 'chat', taskId: null, name: null }])
})

it('takes a secret with quotes and backslashes out of every text but the screenshot', async () => {
  const password = 'up"load\\pass-word'
  const { store, send, writeLog } = await setUp({ reports: { url: 'https://desktop.invalid/', password } })
  await store.put('ada', 'tasks', { id: 't', error: `refused ${password}` })
  await writeLog('desktop.log', `plain ${password}\n${JSON.stringify({ message: password })}\n`)

  const { url, headers, report, screenshot } = await send({ description: password, screenshot: password })

  expect([url, headers['x-upload-password'], screenshot]).toEqual(['https://desktop.invalid/', password, password])
  expect(report).toMatchObject({
    description: '[redacted]',
    hasScreenshot: true,
    tasks: [{ error: 'refused [redacted]' }],
    logs: { 'desktop.log': ['plain [redacted]', '{"message":"[redacted]"}'] },
  })
})

it.each([
  ['a refusal', Response.json({}, { status: 403 })],
  ['a page that is no JSON', new Response('<html>')],
])('answers %s of the endpoint with 502', async (_, response) => {
  const { endpoint, send } = await setUp()
  endpoint.mockResolvedValue(response)
  expect((await send()).answer).toEqual({ status: 502, body: { error: zhCN.reports.failed, code: 'OV-GEN-502' } })
})

it('sends nothing without a description', async () => {
  const { endpoint, send } = await setUp()
  expect((await send({ description: ' ' })).answer.status).toBe(422)
  expect(endpoint).not.toHaveBeenCalled()
})

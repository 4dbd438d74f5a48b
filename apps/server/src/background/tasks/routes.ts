/*
 * Serves a user's tasks over HTTP. Handlers take the owner from the request context and parse what
 * the client sends before passing it on: reads go to `overview`, changes to `tasks`. Creating a
 * task takes the most work here, as its agent and its thread have to fit together first.
 */
import { createTaskSchema } from '@assistant/domain/tasks'
import { Hono } from 'hono'
import { z } from 'zod'
import type { Threads } from '#chat/threads/store.ts'
import { AppError } from '#core/errors.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type AgentLookup, agentFor, agentSelector } from '../agent-selector.ts'
import type { Overview } from '../overview/overview.ts'
import { CONTROLS, type Tasks } from './tasks.ts'

interface TaskRoutesOptions {
  tasks: Pick<Tasks, 'create' | 'control' | 'answer'>
  overview: Pick<Overview, 'tasks' | 'detail'>
  agents: AgentLookup
  threads: Pick<Threads, 'getThread'>
}

const createBody = createTaskSchema.extend({
  ...agentSelector.shape,
  requestId: z.string().min(1).max(200).optional(),
  originThreadId: z.string().min(1).max(500).optional(),
})
const controlBody = z.object({ action: z.enum(CONTROLS) })
/**
 * Trimmed before it is measured, so an answer of blanks alone is refused.
 */
const answerBody = z.object({
  answer: z.string().trim().min(1).max(12_000),
  fields: z.record(z.string().min(1).max(300), z.union([z.string().max(12_000), z.boolean()])).optional(),
})

/** Mounted at "/api/agent". */
export function taskRoutes({ tasks, overview, agents, threads }: TaskRoutesOptions): Hono<AppEnv> {
  return new Hono<AppEnv>()
    .get('/tasks', async (c) => c.json(await overview.tasks(c.var.owner, agentSelector.parse(c.req.query()).agentId)))
    .post('/tasks', async (c) => {
      const { owner } = c.var
      // These three are taken out of the body because `create` gets them apart from the work
      // itself.
      const { requestId: key, originThreadId, agentId: named, ...input } = await readJson(c, createBody)
      const agentId = await agentFor(agents, owner, named)
      // Compared with the resolved agent, so the check also holds when the body names none. An
      // unknown thread yields undefined and is refused just like a thread of another agent.
      if (originThreadId && threads.getThread(owner, originThreadId)?.agentId !== agentId) {
        throw new AppError(zhCN.proactive.wrongThread, 400, 'PROACTIVE')
      }
      return c.json(await tasks.create(owner, input, { key, agentId, originThreadId }), 201)
    })
    .get('/tasks/:id', async (c) => c.json(await overview.detail(c.var.owner, c.req.param('id'))))
    .post('/tasks/:id/control', async (c) => {
      const { action } = await readJson(c, controlBody)
      return c.json(await tasks.control(c.var.owner, c.req.param('id'), action))
    })
    .post('/tasks/:id/input', async (c) => {
      const { answer, fields } = await readJson(c, answerBody)
      return c.json(await tasks.answer(c.var.owner, c.req.param('id'), answer, fields))
    })
}

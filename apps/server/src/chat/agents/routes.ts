/*
 * Serves the agents' own routes and the route that finds or makes an agent's main thread. Handlers
 * take the owner from the request's context and pass it to each service call, so an agent is
 * looked up within its owner. Most of them hand straight over to the registry; deletion is the
 * exception, as it has to hide the agent, check for work, delete in one transaction and then
 * release what was held. The main-thread route runs inside the registry's `holding`, which keeps
 * it from crossing with such a deletion.
 */
import { Hono } from 'hono'
import { AppError } from '#core/errors.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { DEFAULT_AGENT } from '#core/identity.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Threads } from '../threads/store.ts'
import type { PgliteAgentRunner } from '../turns/runner.ts'
import { type MainThreadServices, mainThread } from './main-thread.ts'
import { agentInputSchema, agentPatchSchema } from './profile.ts'
import type { Agents } from './registry.ts'

export interface AgentsRoutesOptions {
  agents: Agents
  threads: Pick<Threads, 'lastMessages'>
  runner: Pick<PgliteAgentRunner, 'deleteAgentThreads'>
  background: { activity(owner: string, agentId: string): Promise<AgentTasks> }
  /** `false` when a run of the agent's tasks is still going after a while. */
  worker: { runsEnded(owner: string, agentId: string): Promise<boolean> }
  /**
   * A count, of which only zero lets a deletion go on.
   */
  runningCommands(owner: string, agentId: string): Promise<number>
}

/**
 * Only `kind` matters to the checks here; the activity route passes the lists on as they come.
 */
type AgentTasks = Record<'running' | 'waiting' | 'done', readonly { kind: string }[]>

/** Mounted at "/api/agents". */
export function agentsRoutes(options: AgentsRoutesOptions): Hono<AppEnv> {
  const { agents, threads, runner, background, worker, runningCommands } = options

  return new Hono<AppEnv>()
    .get('/', async (c) => {
      const { owner } = c.var
      // Only the last messages may fail without failing the request: the error is logged, `last`
      // is then empty and each agent gets `null`. An error from `agents.list` still rejects.
      const [all, last] = await Promise.all([
        agents.list(owner),
        threads.lastMessages(owner).catch((error) => backgroundFailure('agent last messages', error)),
      ])
      return c.json({ agents: all.map((agent) => ({ ...agent, lastMessage: last?.get(agent.id) ?? null })) })
    })
    .post('/', async (c) => c.json(await agents.create(c.var.owner, await readJson(c, agentInputSchema)), 201))
    .get('/:id', async (c) => c.json(await agents.required(c.var.owner, c.req.param('id'))))
    .patch('/:id', async (c) =>
      c.json(await agents.update(c.var.owner, c.req.param('id'), await readJson(c, agentPatchSchema))),
    )
    .post('/:id/clone', async (c) => c.json(await agents.clone(c.var.owner, c.req.param('id')), 201))
    .delete('/:id', async (c) => {
      const id = c.req.param('id')
      await remove(c.var.owner, id)
      return c.json({ id, removed: true })
    })
    .get('/:id/activity', async (c) => {
      // Looked up first, so that an unknown id answers 404 instead of empty task lists.
      const agent = await agents.required(c.var.owner, c.req.param('id'))
      return c.json({ agent, ...(await background.activity(c.var.owner, agent.id)) })
    })

  /** All or nothing. The agent is hidden first, so that no new work slips in behind the checks. */
  async function remove(owner: string, agentId: string): Promise<void> {
    // Stays outside the `try`: if this throws, as for the default agent, nothing has been hidden
    // and there is nothing to release.
    const release = await agents.beginRemoval(owner, agentId)
    try {
      await refuseIfBusy(owner, agentId)
      // The callback removes the agent with the `query` of the thread deletion, so both are
      // committed or neither is.
      await runner.deleteAgentThreads(owner, agentId, (query, ids) => agents.removeIn(query, owner, agentId, ids))
      // Must follow the commit, because what is released here can't be rolled back. A release that
      // fails is kept and tried again at a later call.
      await agents.finishRemovals()
    } finally {
      // After a refusal or a failed transaction this makes the agent visible again.
      release()
    }
  }

  async function refuseIfBusy(owner: string, agentId: string): Promise<void> {
    const { running, waiting } = await background.activity(owner, agentId)
    // Waiting tasks count as well, since they would go on later for an agent that no longer
    // exists.
    const tasks = [...running, ...waiting]
    // Comes before the general check, which would otherwise answer for a monitor too, with the
    // less exact message.
    if (tasks.some(({ kind }) => kind === 'monitor')) throw new AppError(zhCN.agents.busyMonitor, 409, 'AGENT')
    // A task that was cancelled just now may still be writing.
    if (tasks.length > 0 || !(await worker.runsEnded(owner, agentId))) {
      throw new AppError(zhCN.agents.busy, 409, 'AGENT')
    }
    if (await runningCommands(owner, agentId)) throw new AppError(zhCN.agents.busyCommand, 409, 'AGENT')
  }
}

/** Mounted at "/api". */
export function mainThreadRoutes(services: MainThreadServices & { agents: Pick<Agents, 'holding'> }): Hono<AppEnv> {
  return new Hono<AppEnv>().get('/main-thread', async (c) => {
    // `||` and not `??`, so that an empty `agentId=` also means the default agent.
    const [owner, agentId] = [c.var.owner, c.req.query('agentId') || DEFAULT_AGENT]
    const threadId = await services.agents.holding(owner, agentId, () => mainThread(services, owner, agentId))
    // `existing` is always true, because the thread has been made by the time the answer is sent.
    return c.json({ threadId, existing: true })
  })
}

/**
 * Chat over the AG-UI protocol, answered as the public web client expects it. Mounted at "/api/copilotkit".
 * A turn belongs to the runner, not to the request that began it: a page that leaves stops nothing.
 */
import { EventType } from '@ag-ui/core'
import { type Context, Hono, type MiddlewareHandler } from 'hono'
import { z } from 'zod'
import type { ServerConfig } from '#core/config.ts'
import { errorCode } from '#core/errors-catalog.ts'
import type { AppEnv } from '#core/http/env.ts'
import { settlesWithin } from '#core/util/abort.ts'
import { parseJson } from '#core/util/json.ts'
import serverPackage from '../../../package.json' with { type: 'json' }
import { type AgentProfile, defaultAgentProfile } from '../agents/profile.ts'
import type { Agent, RunInput } from '../engine/agent.ts'
import type { CreateConversationAgent } from '../engine/conversation/index.ts'
import { ThreadBusyError } from '../threads/errors.ts'
import type { Threads } from '../threads/store.ts'
import type { PgliteAgentRunner } from '../turns/runner.ts'
import { type EventStreamOptions, eventStream, singleEvent } from './event-stream.ts'
import { withSmallerPhotos } from './photos.ts'
import { remoteAgent } from './remote-agent.ts'
import { readRunInput, threadRequestSchema } from './run-input.ts'

export interface RuntimeOptions extends EventStreamOptions {
  config: Pick<ServerConfig, 'agentBackend' | 'agentUrl' | 'agentToken'>
  runner: Pick<PgliteAgentRunner, 'run' | 'connect' | 'stop' | 'isTelling' | 'released'>
  threads: Pick<Threads, 'messageIds'>
  agents: { list(owner: string): Promise<AgentProfile[]> }
  createConversationAgent: CreateConversationAgent
  /** Why the owner can't chat yet, in words for them. */
  setupProblem(owner: string): Promise<string | undefined>
}

interface AgentEnv {
  Variables: AppEnv['Variables'] & { profile: AgentProfile }
}

interface TurnEnv {
  Variables: AppEnv['Variables'] & { input: Omit<RunInput, 'runId'> }
}

const RESULT_PATIENCE_MS = 120_000
const stopSchema = z.object({ runId: z.string().optional() })

export function makeRuntime(options: RuntimeOptions): Hono<AppEnv> {
  const { config, runner, threads, agents } = options
  const remote = config.agentBackend === 'agui' ? remoteAgent(config) : undefined

  async function profilesOf(owner: string): Promise<AgentProfile[]> {
    return remote ? [defaultAgentProfile()] : agents.list(owner)
  }

  /** Made inside its turn, which can then be stopped and joined while the models are still being resolved. */
  function agentFor(owner: string, profile: AgentProfile): Agent {
    return remote ?? { run: async (...turn) => (await options.createConversationAgent(owner, profile)).run(...turn) }
  }

  /** Connect and stop don't ask for this: a reply that is under way stays within reach after its model was removed. */
  const setUp: MiddlewareHandler<AppEnv> = async (c, next) => {
    const problem = await options.setupProblem(c.var.owner)
    return problem ? c.json({ error: problem, message: problem, code: errorCode('GEN', 503) }, 503) : next()
  }

  /** A result turn isn't cut off for a message of the user: it may be acting, or have told half. */
  async function resultsTold(owner: string, threadId: string): Promise<void> {
    const giveUpAt = Date.now() + RESULT_PATIENCE_MS
    while (runner.isTelling({ owner, threadId }) && Date.now() < giveUpAt) {
      await settlesWithin(runner.released(threadId), giveUpAt - Date.now())
    }
  }

  const readInput: MiddlewareHandler<TurnEnv> = async (c, next) => {
    const { data: request, error: unclear } = threadRequestSchema.safeParse(parseJson(await c.req.text()))
    if (unclear) return invalidBody(c, unclear)
    await resultsTold(c.var.owner, request.threadId)
    // The turn itself says so when the thread can't be read.
    const stored = await threads.messageIds(c.var.owner, request.threadId).catch(() => new Set())
    const { data: input, error: invalid } = readRunInput(request, stored)
    if (invalid) return invalidBody(c, invalid)
    const messages = await withSmallerPhotos(input.messages)
    // Photos take a while, in which another result may have come.
    await resultsTold(c.var.owner, request.threadId)
    c.set('input', { ...input, messages })
    return next()
  }

  const knownAgent: MiddlewareHandler<AgentEnv> = async (c, next) => {
    // The body first, which Hono keeps: the agent could be deleted while a large one is arriving.
    await c.req.text()
    const agentId = c.req.param('agentId')
    const profile = (await profilesOf(c.var.owner)).find(({ id }) => id === agentId)
    if (!profile) return c.json({ error: 'Agent not found', message: `There is no agent "${agentId}"` }, 404)
    c.set('profile', profile)
    return next()
  }

  const app = new Hono<AppEnv>()

  app.get('/info', setUp, async (c) => {
    const className = remote ? 'HttpAgent' : 'ConversationAgent'
    const profiles = await profilesOf(c.var.owner)
    return c.json({
      version: serverPackage.version,
      agents: Object.fromEntries(profiles.map(({ id, name, description }) => [id, { name, description, className }])),
      audioFileTranscriptionEnabled: false,
      mode: 'sse',
      threadEndpoints: { list: true, inspect: true, mutations: true, realtimeMetadata: false },
    })
  })

  // Nothing is awaited between the look at the agent and the turn: it could be deleted meanwhile.
  app.post('/agent/:agentId/run', setUp, readInput, knownAgent, (c) => {
    const { owner, profile, input } = c.var
    try {
      const { events } = runner.run({ owner, agentId: profile.id, agent: agentFor(owner, profile), input })
      return eventStream(events, options)
    } catch (error) {
      if (!(error instanceof ThreadBusyError)) throw error
      return singleEvent({ type: EventType.RUN_ERROR, message: error.message, code: 'THREAD_ALREADY_RUNNING' })
    }
  })

  app.post('/agent/:agentId/connect', knownAgent, async (c) => {
    const { owner, profile } = c.var
    const { data: request, error: invalid } = threadRequestSchema.safeParse(parseJson(await c.req.text()))
    if (invalid) return invalidBody(c, invalid)
    return eventStream(runner.connect({ owner, agentId: profile.id, threadId: request.threadId }), options)
  })

  app.post('/agent/:agentId/stop/:threadId', knownAgent, async (c) => {
    const { data: which, error: invalid } = stopSchema.safeParse(parseJson((await c.req.text()) || '{}'))
    if (invalid) return invalidBody(c, invalid)
    const stopped = await runner.stop({ owner: c.var.owner, threadId: c.req.param('threadId'), runId: which.runId })
    if (!stopped) return c.json({ stopped, message: 'There is no such run to stop' })
    return c.json({ stopped, interrupt: { type: EventType.RUN_ERROR, message: 'Run stopped', code: 'STOPPED' } })
  })

  return app
}

function invalidBody(c: Context, error: z.ZodError): Response {
  return c.json({ error: 'Invalid request body', details: z.prettifyError(error) }, 400)
}

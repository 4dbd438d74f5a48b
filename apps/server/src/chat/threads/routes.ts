/** What pages do with their threads besides talking in them. Mounted at "/api/copilotkit/threads". */
import { Hono } from 'hono'
import { z } from 'zod'
import { AppError } from '#core/errors.ts'
import { readJson } from '#core/http/body.ts'
import type { AppEnv } from '#core/http/env.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { withNewestPhotos } from '../history/pictures.ts'
import type { ChatMessage } from '../messages/types.ts'
import { ThreadNotFoundError } from './errors.ts'
import { type Threads, threadListing } from './store.ts'
import type { ThreadMessage, ThreadRow } from './types.ts'

export interface ThreadRouteServices {
  threads: Pick<
    Threads,
    'listOwnerThreads' | 'getThread' | 'updateThread' | 'messages' | 'events' | 'state' | 'getTodos'
  >
  runner: {
    /** `false`: the owner has no such thread. */
    deleteThread(owner: string, threadId: string): Promise<boolean>
    /** Notes that it was the user who stopped the thread's turn. */
    stoppedByUser(owner: string, threadId: string): Promise<void>
  }
  classmates: {
    /** Stops the hand-offs that the thread has started. */
    stopSent(owner: string, threadId: string): Promise<{ stopped: number }>
    /** Also deletes the hidden threads in which they were done. */
    removeSent(owner: string, threadId: string): Promise<void>
    /** The messages with the steps of their hand-offs among them. */
    shown(owner: string, threadId: string, messages: ChatMessage[]): Promise<ChatMessage[]>
  }
  connections: {
    /** Cancels the thread's connection cards that still wait for the user. */
    cancelForThread(owner: string, threadId: string): Promise<unknown>
    /** Cancels those that the chat itself has asked for, and forgets the keys that were pasted for them. */
    cancelForChat(owner: string, threadId: string): Promise<void>
  }
}

const agentIdSchema = z.string().min(1).max(200)

const listingSchema = z.object({
  agentId: agentIdSchema,
  includeArchived: z
    .string()
    .optional()
    .transform((flag) => flag === 'true'),
  limit: z.coerce.number().int().min(1).max(200).optional(),
  cursor: z.string().max(20).optional(),
})

const patchSchema = z.object({
  agentId: agentIdSchema,
  name: z
    .string()
    .trim()
    .max(200)
    .transform((name) => name || null)
    .nullish(),
  archived: z.boolean().optional(),
})

/** The reading routes answer a thread that is missing, or somebody else's, as an empty one. */
export function threadRoutes({ threads, runner, classmates, connections }: ThreadRouteServices): Hono<AppEnv> {
  async function update(owner: string, id: string, patch: z.output<typeof patchSchema>): Promise<ThreadRow> {
    const { agentId, ...change } = patch
    const thread = threads.getThread(owner, id)?.agentId === agentId && (await threads.updateThread(owner, id, change))
    if (!thread) throw new ThreadNotFoundError()
    return thread
  }

  return new Hono<AppEnv>()
    .get('/', (c) => c.json(threads.listOwnerThreads(c.var.owner, listingSchema.parse(c.req.query()))))
    .patch('/:id', async (c) => {
      const patch = await readJson(c, patchSchema)
      if (patch.name === undefined && patch.archived === undefined) {
        throw new AppError(zhCN.threads.invalidUpdate, 422, 'THREAD')
      }
      return c.json(threadListing(await update(c.var.owner, c.req.param('id'), patch)))
    })
    .post('/:id/archive', async (c) => {
      const { agentId } = await readJson(c, patchSchema)
      const thread = await update(c.var.owner, c.req.param('id'), { agentId, archived: true })
      return c.json({ threadId: thread.id, archived: true })
    })
    .delete('/:id', async (c) => {
      const [owner, threadId] = [c.var.owner, c.req.param('id')]
      if (!(await runner.deleteThread(owner, threadId))) throw new ThreadNotFoundError()
      await connections.cancelForChat(owner, threadId)
      await classmates.removeSent(owner, threadId)
      return c.json({ threadId, deleted: true })
    })
    .post('/:id/stop-sent', async (c) => {
      // The other half of the stop button. The thread's own turn is stopped through the chat runtime.
      const [owner, threadId] = [c.var.owner, c.req.param('id')]
      await runner.stoppedByUser(owner, threadId)
      await connections.cancelForThread(owner, threadId)
      return c.json(await classmates.stopSent(owner, threadId))
    })
    .get('/:id/messages', async (c) => {
      const [owner, threadId] = [c.var.owner, c.req.param('id')]
      const stored = await threads.messages(owner, threadId)
      const shown = await classmates.shown(owner, threadId, stored)
      return c.json({ messages: withNewestPhotos(shown).map(wireMessage) })
    })
    .get('/:id/events', async (c) => c.json({ events: await threads.events(c.var.owner, c.req.param('id')) }))
    .get('/:id/state', async (c) => c.json({ state: (await threads.state(c.var.owner, c.req.param('id'))) ?? null }))
    .get('/:id/todos', async (c) => c.json({ todos: await threads.getTodos(c.var.owner, c.req.param('id')) }))
}

function wireMessage({ id, role, metadata, content, toolCalls, toolCallId, taskIds }: ThreadMessage) {
  const message = { id, role, kind: metadata?.kind, metadata, content }
  if (role === 'tool') return { ...message, toolCallId }
  if (role !== 'assistant') return message
  const calls = toolCalls?.map((call) => ({ id: call.id, name: call.function.name, args: call.function.arguments }))
  return { ...message, ...(taskIds?.length && { taskIds }), ...(calls?.length && { toolCalls: calls }) }
}

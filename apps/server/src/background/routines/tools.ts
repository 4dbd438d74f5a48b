/** An agent's tools for its own routines. They never show a webhook's key. */
import { z } from 'zod'
import type { Agents } from '#chat/agents/registry.ts'
import { refusableTool, type ToolDefinition } from '#chat/engine/tool.ts'
import type { ToolContext } from '#chat/engine/tool-context.ts'
import { isLoopbackHost } from '#core/config.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Routines } from './store.ts'
import { type Routine, RoutineNotFoundError, RoutineRefusedError } from './types.ts'
import { webhookUrl } from './webhook.ts'

interface RoutineToolsOptions extends Pick<ToolContext, 'owner' | 'agentId'> {
  routines: Pick<Routines, 'create' | 'alike' | 'get' | 'update' | 'remove' | 'list' | 'runs'>
  agents: Pick<Agents, 'holding'>
  publicUrl: string
}

const texts = zhCN.routines.tools
const RECENT_RUNS = 3

const routineTool = refusableTool(RoutineRefusedError, RoutineNotFoundError)

const createSchema = z.object({
  name: z.string().min(1).max(100),
  prompt: z.string().min(1).max(4000).describe(texts.prompt),
  cron: z.string().min(1).max(100).describe(texts.cron).optional(),
  at: z.string().min(1).max(40).describe(texts.at).optional(),
  inMinutes: z.int().min(1).describe(texts.inMinutes).optional(),
  // Models fill in `false` beside the trigger that they mean.
  webhook: z
    .boolean()
    .describe(texts.webhook)
    .transform((webhook) => webhook || undefined)
    .optional(),
  tz: z.string().min(1).max(64).optional(),
})
const idSchema = z.object({ id: z.string().min(1).max(128) })
const updateSchema = idSchema.extend(createSchema.partial().shape).extend({ enabled: z.boolean().optional() })
const listSchema = z.object({})

export function routineTools({ routines, agents, publicUrl, owner, agentId }: RoutineToolsOptions): ToolDefinition[] {
  const view = (routine: Routine) => routineView(routine, publicUrl)

  async function withRecentRuns(routine: Routine) {
    const runs = await routines.runs(owner, routine.id, RECENT_RUNS)
    const recentRuns = runs.map(({ scheduledFor, taskId, status, error }) => ({
      at: timeIn(routine.tz, scheduledFor),
      taskId,
      status,
      ...(error && { error }),
    }))
    return { ...view(routine), recentRuns }
  }

  return [
    routineTool({
      name: 'create_routine',
      description: texts.create,
      parameters: createSchema,
      // Models call it twice when they aren't sure of the first call.
      execute: async (input) =>
        view(
          await agents.holding(
            owner,
            agentId,
            async () => (await routines.alike(owner, input, agentId)) ?? routines.create(owner, input, agentId),
          ),
        ),
    }),
    routineTool({
      name: 'update_routine',
      description: texts.update,
      parameters: updateSchema,
      async execute({ id, ...patch }) {
        const before = await routines.get(owner, id, { agentId })
        const after = await routines.update(owner, id, patch, { agentId })
        return { ...view(after), change: changeBetween(before, after) }
      },
    }),
    routineTool({
      name: 'delete_routine',
      description: texts.remove,
      parameters: idSchema,
      execute: async ({ id }) => ({ deleted: true, id, name: (await routines.remove(owner, id, { agentId })).name }),
    }),
    routineTool({
      name: 'list_routines',
      description: texts.list,
      parameters: listSchema,
      async execute() {
        const own = await routines.list(owner, { agentId })
        return { routines: await Promise.all(own.map(withRecentRuns)) }
      },
    }),
  ]
}

function routineView(routine: Routine, publicUrl: string) {
  const { id, name, prompt, trigger, cron, runAt, tz, enabled, nextRunAt, lastRunAt } = routine
  const schedule = runAt ? { once: true } : { cron }
  const isLocal = isLoopbackHost(new URL(publicUrl).hostname.replace(/[[\]]/g, ''))
  const webhook = texts.webhookWhere + (isLocal ? texts.webhookLocal : '')
  return {
    id,
    name,
    prompt,
    trigger,
    ...(trigger === 'webhook' ? { webhookUrl: webhookUrl(publicUrl, id), webhook } : schedule),
    tz,
    enabled,
    nextRun: nextRunAt && timeIn(tz, nextRunAt),
    lastRun: lastRunAt && timeIn(tz, lastRunAt),
  }
}

function timeIn(timeZone: string, time: Date): string {
  return time.toLocaleString('zh-CN', { timeZone, dateStyle: 'full', timeStyle: 'short' })
}

function changeBetween(before: Routine, after: Routine): 'updated' | 'enabled' | 'disabled' | 'none' {
  const rule = ({ name, prompt, trigger, cron, tz, runAt }: Routine) =>
    JSON.stringify([name, prompt, trigger, cron, tz, runAt])
  if (rule(before) !== rule(after)) return 'updated'
  if (before.enabled === after.enabled) return 'none'
  return after.enabled ? 'enabled' : 'disabled'
}

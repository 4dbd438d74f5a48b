/** An agent's tools for its own routines. They never show a webhook's key. */
import { z } from 'zod'
import type { Agents } from '#chat/agents/registry.ts'
import { refusableTool, type ToolDefinition } from '#chat/engine/tool.ts'
import type { ToolContext } from '#chat/engine/tool-context.ts'
import { isLoopbackHost } from '#core/config.ts'
import { localTimeZone } from '#core/util/time.ts'
import { lunarDay } from '#i18n/zh-CN/chat.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { RoutineRuns } from './runs.ts'
import type { Routines } from './store.ts'
import {
  ALSO_RINGING,
  alsoRinging,
  CHECK_IN_ELSEWHERE,
  KNOWN,
  stillWaits,
  THEIR_OWN,
  timingNotes,
  UNDER_WAY,
  whyOff,
} from './tool-notes.ts'
import { type Routine, RoutineNotFoundError, RoutineRefusedError } from './types.ts'
import { webhookUrl } from './webhook.ts'

/**
 * The owner and the agent are fixed when the tools are built and no tool takes them as a
 * parameter, so a model can't act for another agent. Deleting goes through `routineRuns`, not
 * through the store.
 */
interface RoutineToolsOptions extends Pick<ToolContext, 'owner' | 'agentId'> {
  routines: Pick<Routines, 'create' | 'alike' | 'get' | 'update' | 'list' | 'runs'>
  routineRuns: Pick<RoutineRuns, 'isUnderWay' | 'remove'>
  agents: Pick<Agents, 'holding' | 'list'>
  publicUrl: string
  /** Whether there is a mailbox to look into. */
  hasMail: boolean
}

const texts = zhCN.routines.tools
const RECENT_RUNS = 3
/**
 * Bounds the names in `routinesSection`, not the count that goes with them.
 */
const MAX_NAMED = 20

/**
 * A refusal by the store reaches the model as `{ error }` in the tool's answer, so that it can
 * correct its call.
 */
const routineTool = refusableTool(RoutineRefusedError, RoutineNotFoundError)

/**
 * Shared by creating and updating, so the limits are the same in both. `cron`, `at` and `tz` are
 * only checked for their length here; whether they mean anything is not the schema's concern.
 */
const fields = {
  name: z.string().min(1).max(100),
  prompt: z.string().min(1).max(4000),
  cron: z.string().min(1).max(100),
  at: z.string().min(1).max(40),
  inMinutes: z.int().min(1),
  // Models fill in `false` beside the trigger that they mean.
  webhook: z.boolean().transform((webhook) => webhook || undefined),
  tz: z.string().min(1).max(64),
  until: z.string().min(1).max(200),
}
/**
 * Kept apart so that the parameter is offered only where there is a mailbox to search.
 */
const mailField = { mailQuery: z.string().min(1).max(500) }

/**
 * Every trigger is optional, so the schema lets through an input with none or with several of
 * them. A combination that makes no sense has to be refused by `routines.create`.
 */
const createSchema = z.object({
  name: fields.name,
  prompt: fields.prompt.describe(texts.prompt),
  cron: fields.cron.describe(texts.cron).optional(),
  at: fields.at.describe(texts.at).optional(),
  inMinutes: fields.inMinutes.describe(texts.inMinutes).optional(),
  webhook: fields.webhook.describe(texts.webhook).optional(),
  tz: fields.tz.optional(),
  until: fields.until.describe(texts.until).optional(),
})
const createWithMail = createSchema.extend({ mailQuery: mailField.mailQuery.describe(texts.mailQuery).optional() })
const idSchema = z.object({ id: z.string().min(1).max(128) })
/** The fields of `update_routine` are described in `create_routine`, which every model that has this one has too. */
const updateSchema = idSchema.extend(z.object({ ...fields, enabled: z.boolean() }).partial().shape)
/**
 * `partial()` comes before the shape is merged, so the mail field is optional while `id` stays
 * required.
 */
const updateWithMail = updateSchema.extend(z.object(mailField).partial().shape)
const listSchema = z.object({})

/** What was agreed on in another conversation would else be contradicted by the next reminder. */
export async function routinesSection(
  routines: Pick<Routines, 'list'>,
  owner: string,
  agentId: string,
): Promise<string> {
  const running = (await routines.list(owner, { agentId })).filter(({ enabled }) => enabled)
  // With 25 routines switched on, 20 are named and 25 is passed as the total, so the text can tell
  // that there are more.
  const names = running.slice(0, MAX_NAMED).map(({ name }) => name)
  return names.length > 0 ? zhCN.routines.known(names, running.length) : ''
}

/**
 * After a change the answers describe the routine that the store returned, not the input, so the
 * model reads back what holds now. Notes are added for what the plain fields don't show.
 */
export function routineTools(options: RoutineToolsOptions): ToolDefinition[] {
  const { routines, routineRuns, agents, publicUrl, hasMail, owner, agentId } = options
  const view = (routine: Routine) => routineView(routine, publicUrl)

  async function withRecentRuns(routine: Routine) {
    const runs = await routines.runs(owner, routine.id, RECENT_RUNS)
    const recentRuns = runs.map(({ startedAt, taskId, status, error }) => ({
      // The start, not when it was due: after a weekend off, "did you remind me on Saturday?" would be answered with yes.
      at: timeIn(routine.tz, startedAt),
      taskId,
      status,
      ...(error && { error }),
    }))
    return { ...view(routine), recentRuns }
  }

  // Gives neither id nor prompt of the others' routines. The list for the owner includes this
  // agent's own, which are filtered out. A routine whose agent isn't in the list of agents gets
  // `classmate: undefined`.
  async function ofClassmates() {
    const [all, everyone] = await Promise.all([routines.list(owner), agents.list(owner)])
    const nameOf = new Map(everyone.map(({ id, name }) => [id, name]))
    return all
      .filter((routine) => routine.agentId !== agentId)
      .map((routine) => ({
        classmate: nameOf.get(routine.agentId),
        name: routine.name,
        ...(routine.cron && { cron: routine.cron }),
        enabled: routine.enabled,
        ...nextTimes(routine),
      }))
  }

  return [
    routineTool({
      name: 'create_routine',
      description: texts.create,
      parameters: hasMail ? createWithMail : createSchema,
      async execute(input) {
        // The search for a like routine and the creation belong in one callback. If they were
        // separate, two calls at once could both find nothing and both create one.
        const { routine, isKnown } = await agents.holding(owner, agentId, async () => {
          // Models call it twice when they aren't sure of the first call.
          const known = await routines.alike(owner, input, agentId)
          // A routine found this way is returned as it stands: nothing of the new input is written
          // to it, and `KNOWN` goes into the note.
          return { routine: known ?? (await routines.create(owner, input, agentId)), isKnown: known !== undefined }
        })
        // Read after the creation, so the list holds the new routine as well. `alsoRinging` gets
        // that routine to compare the rest with, and must not name it.
        const others = alsoRinging(routine, await routines.list(owner, { agentId }))
        const also = others.map((other) => ({ id: other.id, name: other.name, ...nextTimes(other) }))
        return {
          ...view(routine),
          ...(also.length > 0 && { alsoRinging: also }),
          ...noted([isKnown && KNOWN, ...timingNotes(routine), also.length > 0 && ALSO_RINGING]),
        }
      },
    }),
    routineTool({
      name: 'update_routine',
      description: texts.update,
      parameters: hasMail ? updateWithMail : updateSchema,
      async execute({ id, ...patch }) {
        // Has to be read before the update, as `changeBetween` and `isMoved` compare the two
        // states.
        const before = await routines.get(owner, id, { agentId })
        const after = await routines.update(owner, id, patch, { agentId })
        // Dates are compared by their time, since two Date objects are never `===`. Without a
        // `runAt` both sides are undefined and count as equal.
        const isMoved =
          before.cron !== after.cron ||
          before.runAt?.getTime() !== after.runAt?.getTime() ||
          before.mailQuery !== after.mailQuery
        // Timing notes come back only if the rule moved and the routine is on: a new name alone
        // brings none. `whyOff` is told whether this very call switched it off, which is worded
        // differently from a change to a routine that was off before.
        return {
          ...view(after),
          change: changeBetween(before, after),
          ...noted([
            (patch.prompt || patch.cron) && stillWaits(after, patch),
            ...(isMoved && after.enabled ? timingNotes(after) : []),
            whyOff(after, patch.enabled === false),
            (await routineRuns.isUnderWay(after)) && UNDER_WAY,
          ]),
        }
      },
    }),
    routineTool({
      name: 'delete_routine',
      description: texts.remove,
      parameters: idSchema,
      async execute({ id }) {
        // The removed routine is kept for its name and for the question after it: a run that had
        // begun isn't stopped by the deletion, and the note says so.
        const removed = await routineRuns.remove(owner, id, { agentId })
        return {
          deleted: true,
          id,
          name: removed.name,
          ...noted([(await routineRuns.isUnderWay(removed)) && UNDER_WAY]),
        }
      },
    }),
    routineTool({
      name: 'list_routines',
      description: texts.list,
      parameters: listSchema,
      async execute() {
        const own = await routines.list(owner, { agentId })
        const classmates = await ofClassmates()
        // `CHECK_IN_ELSEWHERE` is unconditional, so this answer has a note even when the list is
        // empty.
        return {
          routines: await Promise.all(own.map(withRecentRuns)),
          ...(classmates.length > 0 && { ofClassmates: classmates }),
          ...noted([classmates.length > 0 && THEIR_OWN, CHECK_IN_ELSEWHERE]),
        }
      },
    }),
  ]
}

/**
 * Takes falsy entries so that callers can write `condition && NOTE`. The notes are joined without
 * a separator, so each has to bring its own punctuation. If none is left, the key is absent rather
 * than an empty string.
 */
function noted(notes: readonly (string | false | undefined)[]): { note?: string } {
  const note = notes.filter(Boolean).join('')
  return note ? { note } : {}
}

function routineView(routine: Routine, publicUrl: string) {
  const { id, name, prompt, trigger, cron, runAt, tz, until, mailQuery, enabled, nextRunAt, lastRunAt } = routine
  const schedule = runAt ? { once: true } : { cron }
  const isLocal = isLoopbackHost(new URL(publicUrl).hostname.replace(/[[\]]/g, ''))
  const webhook = texts.webhookWhere + (isLocal ? texts.webhookLocal : '')
  // `until` and `mailQuery` are left out when empty, whereas `lastRun` stays as null for a routine
  // that hasn't run yet.
  return {
    id,
    name,
    prompt,
    trigger,
    ...(trigger === 'webhook' ? { webhookUrl: webhookUrl(publicUrl, id), webhook } : schedule),
    ...(until && { until }),
    ...(mailQuery && { mailQuery }),
    tz,
    enabled,
    ...nextTimes(routine),
    ...(nextRunAt && { lunarDay: lunarDay(nextRunAt, tz) }),
    lastRun: lastRunAt && timeIn(tz, lastRunAt),
  }
}

/** By the clock that the routine keeps to, and by the user's own where that shows another time. */
function nextTimes({ tz, nextRunAt }: Routine) {
  // An explicit null tells the model that no run is planned, as for a webhook or a routine that is
  // off.
  if (!nextRunAt) return { nextRun: null }
  // The formatted times are compared, not the names of the zones: Asia/Shanghai and Asia/Singapore
  // show the same hour, so the second time is left out.
  const [nextRun, nextRunHere] = [timeIn(tz, nextRunAt), timeIn(localTimeZone(), nextRunAt)]
  return { nextRun, ...(nextRunHere !== nextRun && { nextRunHere }) }
}

function timeIn(timeZone: string, time: Date): string {
  // Throws a RangeError for a zone that Intl doesn't know, so `tz` must be valid by the time it is
  // stored.
  return time.toLocaleString('zh-CN', { timeZone, dateStyle: 'full', timeStyle: 'short' })
}

/**
 * A changed rule outranks the switch: a new name together with `enabled: false` is "updated", not
 * "disabled". In JSON dates become ISO strings, so two Date objects for the same moment don't
 * count as a change.
 */
function changeBetween(before: Routine, after: Routine): 'updated' | 'enabled' | 'disabled' | 'none' {
  const rule = ({ name, prompt, trigger, cron, tz, runAt, until, mailQuery }: Routine) =>
    JSON.stringify([name, prompt, trigger, cron, tz, runAt, until, mailQuery])
  if (rule(before) !== rule(after)) return 'updated'
  if (before.enabled === after.enabled) return 'none'
  return after.enabled ? 'enabled' : 'disabled'
}

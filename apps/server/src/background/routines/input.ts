/** What a user or a model may say of a routine, and the routine that comes of it. */

import { cleanText } from '@assistant/domain/clean-text'
import { z } from 'zod'
import { localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import {
  checkSchedule,
  isPlainCron,
  isTimeZone,
  nextRun,
  ONCE_MAX_MINUTES,
  onceAt,
  refuseIfPast,
  TIME_PATTERN,
} from './schedule.ts'
import { hasFiredOnce, type Routine, RoutineRefusedError } from './types.ts'

const texts = zhCN.routines
/** What the user can't see in the list mustn't be in the order either. */
const text = (max: number) => cleanText.trim().max(max)
/** Models fill in "" for what they don't mean, so that can't take it away. */
const awaited = (max: number) =>
  text(max)
    .min(1)
    .transform((words) => (words === texts.nothing ? null : words))
    .optional()

/** Of several failures, the first in this order is told. */
const fields = z.strictObject({
  name: text(100).min(1),
  prompt: text(4000).min(1),
  cron: text(100)
    .refine(isPlainCron, { error: ({ input }) => (/\sL\s/i.test(String(input)) ? texts.noLastDay : texts.badCron) })
    .optional(),
  at: text(40)
    .refine((at) => TIME_PATTERN.test(at), texts.badAt)
    .optional(),
  inMinutes: z.int().min(1).max(ONCE_MAX_MINUTES).optional(),
  webhook: z.literal(true).optional(),
  tz: text(64).min(1).refine(isTimeZone, texts.badTimeZone).optional(),
  until: awaited(200),
  mailQuery: awaited(500),
  enabled: z.boolean().optional(),
})

type RoutinePatch = Partial<z.output<typeof fields>>

const routineInputSchema = fields.refine((input) => triggersIn(input) === 1, texts.oneWhen)
const routinePatchSchema = fields.partial().refine((patch) => triggersIn(patch) <= 1, texts.oneWhen)

/** All of a routine that its owner decides. */
export type RoutineSettings = Pick<Routine, 'name' | 'prompt' | 'tz' | 'enabled'> & Timing & Wait
type Timing = Pick<Routine, 'trigger' | 'cron' | 'runAt' | 'nextRunAt'>
type Wait = Pick<Routine, 'until' | 'mailQuery'>

/** A schedule that can't be kept is refused even when the routine begins disabled. */
export function newSettings(input: unknown, now: Date): RoutineSettings {
  const given = validated(routineInputSchema, input)
  const { name, prompt, tz = localTimeZone(), enabled = true } = given
  const timing = newTiming(given, tz, now)
  return settled({ name, prompt, tz, enabled, ...timing, ...waitOf(timing, given) })
}

export function parsePatch(input: unknown): RoutinePatch {
  const patch = validated(routinePatchSchema, input)
  if (Object.values(patch).every((value) => value === undefined)) throw new RoutineRefusedError(texts.noChange)
  return patch
}

export function patchedSettings(stored: Routine, patch: RoutinePatch, now: Date): RoutineSettings {
  const { name = stored.name, prompt = stored.prompt, tz = stored.tz } = patch
  const isMoved = triggersIn(patch) > 0
  const { enabled = stored.enabled || (isMoved && hasFiredOnce(stored)) } = patch
  const timing = isMoved ? newTiming(patch, tz, now) : keptTiming(stored, patch, now)
  return settled({ name, prompt, tz, enabled, ...timing, ...waitOf(timing, patch, stored) })
}

function newTiming(when: RoutinePatch, tz: string, now: Date): Timing {
  const { cron, webhook } = when
  if (webhook) return { trigger: 'webhook', cron: '', runAt: null, nextRunAt: null }
  if (cron) return { trigger: 'schedule', cron, runAt: null, nextRunAt: checkSchedule(cron, tz, now) }
  const runAt = onceAt(when, tz, now)
  return { trigger: 'schedule', cron: '', runAt, nextRunAt: runAt }
}

/** A run that is due stays due, unless the zone changes. */
function keptTiming(stored: Routine, { tz, enabled = stored.enabled }: RoutinePatch, now: Date): Timing {
  const { trigger, cron, runAt } = stored
  const next = (nextRunAt: Date | null) => ({ trigger, cron, runAt, nextRunAt })
  if (trigger === 'webhook') return next(null)
  if (runAt) {
    if (enabled) refuseIfPast(runAt, now)
    return next(runAt)
  }
  if (tz) return next(checkSchedule(cron, tz, now))
  if (!enabled) return next(null)
  return next((stored.enabled && stored.nextRunAt) || nextRun(cron, stored.tz, now))
}

/** What runs once, or is called, waits for nothing else. */
function waitOf({ cron }: Timing, given: RoutinePatch, stored?: Wait): Wait {
  const { until = stored?.until ?? null, mailQuery = stored?.mailQuery ?? null } = given
  if (cron) return { until, mailQuery }
  if (given.until || given.mailQuery) throw new RoutineRefusedError(texts.onlyRepeating)
  return { until: null, mailQuery: null }
}

function settled(settings: RoutineSettings): RoutineSettings {
  return settings.enabled ? settings : { ...settings, nextRunAt: null }
}

function triggersIn({ cron, at, inMinutes, webhook }: RoutinePatch): number {
  return [cron, at, inMinutes, webhook].filter((given) => given !== undefined).length
}

function validated<Schema extends z.ZodType>(schema: Schema, input: unknown): z.output<Schema> {
  const { success, data, error } = schema.safeParse(input)
  if (success) return data
  const [first] = error.issues
  throw new RoutineRefusedError(first?.code === 'custom' ? first.message : texts.invalid)
}

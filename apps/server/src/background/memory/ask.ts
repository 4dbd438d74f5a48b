/** How the memory asks the summary model, and how much of its reply it believes. */
import { z } from 'zod'
import { BACKGROUND_WAITS_MS, type Complete, type CompleteOptions } from '#chat/engine/model-loop/index.ts'
import type { ModelResolver } from '#chat/models/registry.ts'
import { type MeteredRun, type Usage, usageRecorder } from '#core/usage/usage.ts'
import { jsonObjectIn } from '#core/util/json.ts'

export interface AskServices {
  models: Pick<ModelResolver, 'resolve'>
  complete: Complete
  usage: Pick<Usage, 'record'>
}

interface Question extends Pick<CompleteOptions, 'system' | 'prompt' | 'timeoutMs' | 'signal'> {
  /** The agent's own choice of a model for summaries. */
  summaryProfile?: string
  run: Omit<MeteredRun, 'profile'>
  /** What a failure to record the usage is logged as. */
  usagePhase: string
}

/**
 * The object in the reply; an empty one when there is none. Fails when there is no model, or when it fails for good: a
 * busy one is asked again for some minutes, since nobody will say the same a second time.
 */
export async function ask(
  { models, complete, usage }: AskServices,
  { summaryProfile, run, usagePhase, ...question }: Question,
): Promise<Record<string, unknown>> {
  const model = await models.resolve(run.owner, 'summary', summaryProfile)
  const onUsage = usageRecorder(usage, { ...run, profile: model.profile }, usagePhase)
  return jsonObjectIn(await complete(model, { ...question, retryWaitsMs: BACKGROUND_WAITS_MS, onUsage })) ?? {}
}

/** Keeps those of a list's first entries that fit. What is `null`, or an empty text in an entry, counts as left out. */
export function entries<Entry>(entry: z.ZodType<Entry>, most: number): z.ZodType<Entry[]> {
  return z
    .array(z.unknown())
    .nullish()
    .transform((given) =>
      (given ?? []).slice(0, most).flatMap((value) => entry.safeParse(withoutBlanks(value)).data ?? []),
    )
}

function withoutBlanks(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).filter(([, member]) => member !== null && member !== ''))
}

export function replyText(least: number, most: number) {
  return z.string().trim().min(least).max(most)
}

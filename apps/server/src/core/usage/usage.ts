/** What the models were used for and what it cost: a row of totals for each run, and a record of each attempt. */

import { jsonb, type Query, type Store, SYNC_WITH_LATER_COMMIT } from '../db/store.ts'
import { backgroundFailure } from '../log/index.ts'
import { SerialQueues } from '../util/serial.ts'
import { callKey, type ModelCallRow, type TokenCounts, type UsageReport } from './meter.ts'

export const MODEL_CALL_USAGE = 'model-call-usage'

const DEFAULT_LIMIT = 500

interface RunIdentity {
  /** Work on behalf of a run has that run's id with ":summary", ":memory", ":lessons" or ":consolidate". */
  runId: string
  agentId: string
  threadId: string | null
  taskId: string | null
  profileId: string | null
}

export interface RunUsage extends RunIdentity, UsageReport {
  pricePerMTokens?: { in: number; out: number }
}

interface ModelCallRecord extends ModelCallRow, RunIdentity {
  id: string
}

interface RunTotals extends RunIdentity, TokenCounts {
  costEstimate: number | null
  createdAt: string
}

export interface UsageSummary {
  runs: RunTotals[]
  /** Over all matching runs, however few are listed. There is no estimate while any call's counts are unknown. */
  totals: TokenCounts & { runs: number; costEstimate: number | null; unknownCalls?: number }
}

export interface MeteredRun {
  owner: string
  runId: string
  agentId: string
  threadId?: string
  taskId?: string
  profile?: { id: string; pricePerMTokens?: { in: number; out: number } }
}

/** The `onUsage` of a run. It never fails: a report that can't be stored is logged under `phase`. */
export function usageRecorder(
  usage: Pick<Usage, 'record'>,
  { owner, runId, agentId, threadId, taskId, profile }: MeteredRun,
  phase: string,
): (report: UsageReport) => Promise<void> {
  const run = { runId, agentId, threadId: threadId ?? null, taskId: taskId ?? null, profileId: profile?.id ?? null }
  return async (report) => {
    try {
      await usage.record(owner, { ...report, ...run, pricePerMTokens: profile?.pricePerMTokens })
    } catch (error) {
      backgroundFailure(phase, error)
    }
  }
}

export class Usage {
  readonly #store: Pick<Store, 'query' | 'transaction'>
  /** The row lock keeps a run's reports apart, but not in order: an early one could overwrite a later one. */
  readonly #reports = new SerialQueues()

  constructor(store: Pick<Store, 'query' | 'transaction'>) {
    this.#store = store
  }

  /** A report without call rows is a run's only one: a second changes nothing. */
  async record(owner: string, usage: RunUsage): Promise<void> {
    if (usage.modelCalls) return this.#recordCalls(owner, usage)
    await insertRun(this.#store.query, owner, usage, usage, costOf(usage, usage.pricePerMTokens))
  }

  /**
   * An attempt may be reported any number of times: the run's totals move by the difference to its stored record.
   * A run id that belongs to another owner is left alone. A crash may lose the newest report.
   */
  #recordCalls(owner: string, usage: RunUsage): Promise<void> {
    const record = async (query: Query) => {
      await query(SYNC_WITH_LATER_COMMIT)
      await insertRun(query, owner, usage, { promptTokens: 0, completionTokens: 0 }, null)
      const { rows } = await query<Tally>(
        `select prompt_tokens "promptTokens", completion_tokens "completionTokens", unknown_calls "unknownCalls"
         from run_usage where id = $1 and owner = $2 for update`,
        [usage.runId, owner],
      )
      const tally = rows[0]
      if (!tally) return

      for (const call of usage.modelCalls ?? []) {
        const { previous, stored } = await replaceCall(query, owner, usage, call)
        if (previous) count(tally, previous, -1)
        count(tally, stored, 1)
      }
      const price = tally.unknownCalls === 0 ? usage.pricePerMTokens : undefined
      const cost = price ? costOf(await withCacheDiscount(query, owner, usage.runId, tally), price) : null
      await query(
        `update run_usage set prompt_tokens = $2, completion_tokens = $3, unknown_calls = $4, cost_estimate = $5
         where id = $1`,
        [usage.runId, tally.promptTokens, tally.completionTokens, tally.unknownCalls, cost],
      )
    }
    return this.#reports.run(usage.runId, () => this.#store.transaction(record))
  }

  /** Newest first. */
  async calls(
    owner: string,
    { runId, limit = DEFAULT_LIMIT }: { runId?: string; limit?: number } = {},
  ): Promise<ModelCallRecord[]> {
    const { rows } = await this.#store.query<{ data: ModelCallRecord }>(
      `select data from records where owner = $1 and kind = $2 and ($3::text is null or data->>'runId' = $3)
       order by updated_at desc, id collate "C" limit $4`,
      [owner, MODEL_CALL_USAGE, runId, limit],
    )
    return rows.map((row) => row.data)
  }

  /** The runs that began at `from` or later, newest first. */
  async since(
    owner: string,
    from: Date,
    { limit = DEFAULT_LIMIT, agentId }: { limit?: number; agentId?: string } = {},
  ): Promise<UsageSummary> {
    const matching = 'from run_usage where owner = $1 and created_at >= $2 and ($3::text is null or agent_id = $3)'
    const [listed, summed] = await Promise.all([
      this.#store.query<Omit<RunTotals, 'createdAt'> & { createdAt: Date }>(
        `select id "runId", agent_id "agentId", thread_id "threadId", task_id "taskId", profile_id "profileId",
           prompt_tokens "promptTokens", completion_tokens "completionTokens", cost_estimate "costEstimate",
           created_at "createdAt"
         ${matching} order by created_at desc limit $4`,
        [owner, from, agentId, limit],
      ),
      this.#store.query<Required<UsageSummary['totals']>>(
        `select count(*) runs, coalesce(sum(prompt_tokens), 0) "promptTokens",
           coalesce(sum(completion_tokens), 0) "completionTokens", sum(cost_estimate) "costEstimate",
           coalesce(sum(unknown_calls), 0) "unknownCalls"
         ${matching}`,
        [owner, from, agentId],
      ),
    ])
    const [sums] = summed.rows
    if (!sums) throw new Error('The usage totals are missing')
    const { unknownCalls, ...totals } = sums
    return {
      runs: listed.rows.map((run) => ({ ...run, createdAt: run.createdAt.toISOString() })),
      totals: unknownCalls > 0 ? { ...totals, costEstimate: null, unknownCalls } : totals,
    }
  }
}

interface Tally extends TokenCounts {
  unknownCalls: number
}

function count(tally: Tally, { promptTokens, completionTokens }: ModelCallRow, sign: 1 | -1): void {
  tally.promptTokens += sign * whole(promptTokens ?? 0)
  tally.completionTokens += sign * whole(completionTokens ?? 0)
  if (promptTokens === null || completionTokens === null) tally.unknownCalls += sign
}

/** The columns take whole numbers; a provider may report anything. */
function whole(tokens: number): number {
  return Math.max(0, Math.round(tokens))
}

function costOf({ promptTokens, completionTokens }: TokenCounts, price: RunUsage['pricePerMTokens']): number | null {
  return price ? (promptTokens * price.in + completionTokens * price.out) / 1_000_000 : null
}

/** What Anthropic reads from its cache costs a tenth. */
async function withCacheDiscount(
  query: Query,
  owner: string,
  runId: string,
  tokens: TokenCounts,
): Promise<TokenCounts> {
  const { rows } = await query<{ cached: number }>(
    `select coalesce(sum((data->'rawUsage'->>'cache_read_input_tokens')::numeric), 0)::float8 cached
     from records where owner = $1 and kind = '${MODEL_CALL_USAGE}' and data->>'runId' = $2`,
    [owner, runId],
  )
  return { ...tokens, promptTokens: Math.max(0, tokens.promptTokens - 0.9 * (rows[0]?.cached ?? 0)) }
}

async function insertRun(query: Query, owner: string, run: RunIdentity, tokens: TokenCounts, cost: number | null) {
  const { runId, agentId, threadId, taskId, profileId } = run
  await query(
    `insert into run_usage
       (id, owner, agent_id, thread_id, task_id, profile_id, prompt_tokens, completion_tokens, cost_estimate)
     values ($1, $2, $3, $4, $5, $6, $7, $8, $9) on conflict (id) do nothing`,
    [
      runId,
      owner,
      agentId,
      threadId,
      taskId,
      profileId,
      whole(tokens.promptTokens),
      whole(tokens.completionTokens),
      cost,
    ],
  )
}

/** Counts that are known already survive a report that lacks them. */
async function replaceCall(query: Query, owner: string, run: RunIdentity, call: ModelCallRow) {
  const id = callKey(call)
  const { rows } = await query<{ data: ModelCallRecord }>(
    'select data from records where owner = $1 and kind = $2 and id = $3',
    [owner, MODEL_CALL_USAGE, id],
  )
  const previous = rows[0]?.data
  const { runId, agentId, threadId, taskId, profileId } = run
  const stored: ModelCallRecord = {
    ...call,
    promptTokens: call.promptTokens ?? previous?.promptTokens ?? null,
    completionTokens: call.completionTokens ?? previous?.completionTokens ?? null,
    rawUsage: call.rawUsage ?? previous?.rawUsage ?? null,
    purpose: call.purpose === 'model' ? purposeOf(run) : call.purpose,
    id,
    runId,
    agentId,
    threadId,
    taskId,
    profileId,
  }
  await query(
    `insert into records (owner, kind, id, data) values ($1, $2, $3, $4::jsonb)
     on conflict (owner, kind, id) do update set data = excluded.data, updated_at = now()`,
    [owner, MODEL_CALL_USAGE, id, jsonb(stored)],
  )
  return { previous, stored }
}

function purposeOf({ runId, threadId, taskId }: RunIdentity): string {
  if (runId.includes(':summary')) return 'summary'
  if (/:(memory|lessons|consolidate)$/.test(runId) || taskId) return 'background'
  return threadId ? 'chat' : 'background'
}

/** What the makers need to find a fault that a user describes. Of a conversation that is its shape, never its words. */
import { readFile } from 'node:fs/promises'
import { platform, release } from 'node:os'
import { join } from 'node:path'
import serverPackage from '../../../package.json' with { type: 'json' }
import { logFolder, type ServerConfig } from '../config.ts'
import type { Query, Store } from '../db/store.ts'
import { backgroundFailure, redact, scrubLogText } from '../log/index.ts'
import { unlessMissing } from '../util/error-code.ts'

export interface ReportSources {
  store: Pick<Store, 'query'>
  config: Pick<ServerConfig, 'dataDir' | 'appVersion'>
  models: { settings(owner: string): Promise<{ profiles: { id: string; model: string }[] }> }
}

interface Complaint {
  description: string
  screenshot?: string
  threadId?: string
  taskId?: string
}

const RECENT_TASKS = 10
const RECENT_MESSAGES = 20
const LOG_LINES = 300

/** The report as it may leave the machine, without secrets. */
export async function collectReport(sources: ReportSources, owner: string, complaint: Complaint): Promise<unknown> {
  const { store, config } = sources
  const { description, screenshot, threadId, taskId } = complaint
  // Text by text: in the JSON of the whole, a secret that holds `"` or `\` would hide behind its escapes.
  return redact({
    description,
    hasScreenshot: Boolean(screenshot),
    createdAt: new Date().toISOString(),
    version: config.appVersion ?? serverPackage.version,
    system: { platform: platform(), version: release(), client: process.versions.electron ? 'desktop' : 'web' },
    threadId,
    taskId,
    models: await modelsUsed(sources, owner, complaint),
    tasks: await recentTasks(store.query, owner),
    messages: threadId ? await messageSummaries(store.query, owner, threadId) : [],
    logs: {
      'desktop.log': await logTail(join(logFolder(config), 'desktop.log')),
      'server.log': await logTail(join(logFolder(config), 'server.log')),
    },
  })
}

/** The model last used by each pair of thread and task that the complaint touches. */
async function modelsUsed({ store, models }: ReportSources, owner: string, { threadId, taskId }: Complaint) {
  const { rows } = await store.query<{ threadId: string | null; taskId: string | null; profileId: string | null }>(
    `select distinct on (thread_id, task_id) thread_id as "threadId", task_id as "taskId", profile_id as "profileId"
     from run_usage where owner = $1 and (thread_id = $2 or task_id = $3)
     order by thread_id, task_id, created_at desc`,
    [owner, threadId, taskId],
  )
  // Settings that can't be read any more may be the very thing that is being reported.
  const settings = await models.settings(owner).catch((error) => backgroundFailure('report model settings', error))
  return rows.map(({ profileId, ...pair }) => ({
    ...pair,
    name: settings?.profiles.find(({ id }) => id === profileId)?.model ?? null,
  }))
}

async function recentTasks(query: Query, owner: string) {
  const { rows } = await query(
    `select id, data->'title' as title, data->'status' as status, data->'error' as error
     from records where owner = $1 and kind = 'tasks' order by updated_at desc limit $2`,
    [owner, RECENT_TASKS],
  )
  return rows
}

/** The thread's last messages, oldest first, each as the latest run that holds it has it. */
async function messageSummaries(query: Query, owner: string, threadId: string) {
  const { rows } = await query<{
    role: string
    at: string | null
    firstRunAt: Date
    tools: string[]
    errors: string[]
  }>(
    `with held as (
       select distinct on (message->>'id') runs.seq, place,
         message->>'role' as role,
         message->'metadata'->>'at' as at,
         min(runs.created_at) over (partition by message->>'id') as "firstRunAt",
         jsonb_path_query_array(message, '$.toolCalls[*].function.name') as tools,
         case when place = jsonb_array_length(runs.messages)
           then jsonb_path_query_array(runs.events, '$[*] ? (@.type == "RUN_ERROR").message') else '[]' end as errors
       from threads
       join runs on runs.thread_id = threads.id
       cross join jsonb_array_elements(runs.messages) with ordinality as entry (message, place)
       where threads.owner = $1 and threads.id = $2
       order by message->>'id', runs.seq desc, place desc)
     select role, at, "firstRunAt", tools, errors from held order by seq desc, place desc limit $3`,
    [owner, threadId, RECENT_MESSAGES],
  )
  return rows.reverse().map(({ at, firstRunAt, ...summary }) => ({ ...summary, at: at ?? firstRunAt.toISOString() }))
}

async function logTail(path: string): Promise<string[]> {
  const text = (await unlessMissing(readFile(path, 'utf8')))?.trimEnd()
  if (!text) return []
  // Scrubbed as a log: a line may be JSON with escapes of its own, and a secret may span lines.
  return scrubLogText(text).split(/\r?\n/).slice(-LOG_LINES)
}

/** The whole workspace as its page shows it. */
import type { CalendarEvent } from '@assistant/domain/calendar'
import type { MailMessage } from '@assistant/domain/mail'
import type { ActionRecord, ActivityRecord } from '#chat/actions/types.ts'
import type { BrowserSession } from '#computer/browser-worker/session.ts'
import type { ServerConfig } from '#core/config.ts'
import type { FileRecord } from '#core/files/files.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { SAMPLE_USER } from './sample-data.ts'
import { SAMPLE_CAPABILITIES } from './sample-source.ts'
import type { Account } from './types.ts'

/**
 * describeSetup supplies mode, profile, connections and runtime; WorkspaceService.snapshot adds
 * the lists. Mail and events that fail or take too long to read arrive here as empty lists, so an
 * empty list alone doesn't prove an empty mailbox.
 */
export interface WorkspaceSnapshot {
  mode: ServerConfig['mode']
  profile: { name: string; email: string }
  /** Newest first. */
  mail: MailMessage[]
  /** Earliest first. */
  events: CalendarEvent[]
  files: FileRecord[]
  browsers: BrowserSession[]
  /**
   * The newest approvals plus older ones that are still open. A lapsed one is shown as "expired",
   * whatever status its record holds.
   */
  actions: ActionRecord[]
  activity: ActivityRecord[]
  connections: ConnectionEntry[]
  runtime: { provider: 'sample' | 'model'; configured: boolean; parrowinConfigured: false; richThreads: true }
}

interface ConnectionEntry {
  id: 'google' | 'browser' | 'parrowin'
  name: string
  /**
   * Google alone can be "sample", "disconnected" or "unavailable"; the browser is "connected" or
   * "unconfigured".
   */
  status: 'connected' | 'sample' | 'disconnected' | 'unconfigured' | 'unavailable'
  account?: string
  capabilities: string[]
}

export type SnapshotConfig = Pick<ServerConfig, 'mode' | 'agentBackend' | 'workerUrl' | 'workerToken'>

/** The part of the snapshot that tells who the user is and what is set up. */
export function describeSetup(
  { mode, agentBackend, workerUrl, workerToken }: SnapshotConfig,
  { account, reachable }: { account: Account | undefined; reachable: boolean },
  agentConfigured: boolean,
): Pick<WorkspaceSnapshot, 'mode' | 'profile' | 'connections' | 'runtime'> {
  const { persistentSessions, pdfDownloads, adapterAvailable } = zhCN.server
  const sample = mode === 'sample'
  // In live mode without an account this stays undefined: the profile then shows an empty email,
  // and the Google entry has no account.
  const address = sample ? SAMPLE_USER.email : account?.account
  // This counts only when everything was reachable. If the account was read but mail then timed
  // out, the status is "unavailable"; an account that couldn't be read at all is also
  // "unavailable", not "disconnected". A sample account stays "sample" either way.
  const connected = account ? 'connected' : 'disconnected'
  return {
    mode,
    profile: { name: sample ? SAMPLE_USER.name : 'You', email: address ?? '' },
    connections: [
      {
        id: 'google',
        name: 'Google',
        status: account && sample ? 'sample' : reachable ? connected : 'unavailable',
        account: address,
        capabilities: sample ? SAMPLE_CAPABILITIES : (account?.capabilities ?? []),
      },
      {
        id: 'browser',
        name: 'Browser',
        status: workerUrl && workerToken ? 'connected' : 'unconfigured',
        capabilities: [persistentSessions, pdfDownloads],
      },
      { id: 'parrowin', name: 'Parrowin', status: 'unconfigured', capabilities: [adapterAvailable] },
    ],
    runtime: {
      provider: agentBackend === 'sample' ? 'sample' : 'model',
      configured: agentConfigured,
      parrowinConfigured: false,
      richThreads: true,
    },
  }
}

/*
 * Declares what the task agent's tools are built from, and runs nothing itself. One object of this
 * shape is handed to the functions that make the tools, which take the members they need and call
 * them while a run goes on. Each member is narrowed to the methods listed, so a substitute has to
 * provide no more than those, and using a further method means adding it here first.
 */
import type { Agents } from '#chat/agents/registry.ts'
import type { ToolFamilies } from '#chat/engine/conversation/tools/families.ts'
import type { FoldingHistory } from '#chat/history/compress.ts'
import type { ModelResolver } from '#chat/models/registry.ts'
import type { Artifacts } from '#computer/artifacts/artifacts.ts'
import type { BrowserService } from '#computer/browser-worker/service.ts'
import type { DesktopSessions } from '#computer/desktop/sessions.ts'
import type { SearchService } from '#computer/search/service.ts'
import type { WorkspaceService } from '#connections/workspace/service.ts'
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import type { Files } from '#core/files/files.ts'
import type { Usage } from '#core/usage/usage.ts'
import type { TaskActions } from '../tasks/actions.ts'

/** What the task agent stands on. */
export interface TaskAgentServices {
  /**
   * Decides which tools exist at all: `workTools` offers browsing only if both `workerUrl` and
   * `workerToken` are set.
   */
  config: Pick<ServerConfig, 'googleWorkspace' | 'workerUrl' | 'workerToken' | 'webSearchEnabled'>
  store: Pick<Store, 'get' | 'put' | 'cleanRecord' | 'transaction' | 'within'>
  agents: Pick<Agents, 'get'>
  models: Pick<ModelResolver, 'resolve' | 'settings'>
  usage: Pick<Usage, 'record'>
  history: Pick<FoldingHistory, 'prepare' | 'foldInTurn'>
  files: Pick<Files, 'get' | 'find' | 'fill'>
  /**
   * `prepare` puts an action up for review, while `perform` acts at once.
   */
  taskActions: Pick<TaskActions, 'prepare' | 'perform' | 'carriedOut'>
  workspace: Pick<WorkspaceService, 'connection' | 'connected' | 'sectionSnapshot' | 'thread' | 'importAttachment'>
  search: Pick<SearchService, 'search'>
  browser: Pick<BrowserService, 'observe'>
  desktop: Pick<DesktopSessions, 'lease'>
  artifacts: Pick<Artifacts, 'present'>
  /** The very ones that the chat has. */
  families(): ToolFamilies
}

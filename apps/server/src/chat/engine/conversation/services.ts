/** What a chat turn stands on. */
import type { ServerConfig } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import type { EventBus } from '#core/events/bus.ts'
import type { Usage } from '#core/usage/usage.ts'
import type { ActionService } from '../../actions/service.ts'
import type { FoldingHistory } from '../../history/compress.ts'
import type { ModelResolver } from '../../models/registry.ts'
import type { ZovService } from '../../zov/service.ts'
import type { ConfirmServices } from '../confirm.ts'
import type { MemoryExtractor } from './memories.ts'
import type { AgentDirectory, HandOffs } from './tools/agents.ts'
import type { BackgroundWork } from './tools/background.ts'
import type { ToolFamilies } from './tools/families.ts'
import type { PdfLibrary } from './tools/pdf.ts'
import type { PageReader, WebSearch } from './tools/web.ts'
import type { Workspace } from './tools/workspace.ts'

export interface ConversationServices {
  config: Pick<ServerConfig, 'agentBackend' | 'googleWorkspace' | 'workerUrl' | 'workerToken' | 'webSearchEnabled'>
  store: ConfirmServices['store'] & Pick<Store, 'query'>
  events: EventBus
  models: Pick<ModelResolver, 'resolve' | 'settings'>
  actions: ConfirmServices['actions'] & Pick<ActionService, 'perform' | 'chatActions'>
  files: PdfLibrary
  agents: AgentDirectory

  /** Asked for in each turn, since the classmates are built later: they need this agent for their own turns. */
  classmates(): HandOffs
  /** Absent when choice panels are switched off. */
  choices?: ZovService
  history: Pick<FoldingHistory, 'prepare' | 'foldInTurn'>
  usage: Pick<Usage, 'record'>

  background: BackgroundWork
  notify: ConfirmServices['notify']
  /** Absent when learning by itself is switched off. */
  memoryExtractor?: MemoryExtractor
  /** Counts only with `config.googleWorkspace`. */
  workspace: Workspace
  /** Counts only with a search model or `config.webSearchEnabled`. */
  search: WebSearch
  /** Counts only when the browser worker's address and token are configured. */
  browser: PageReader
  families: ToolFamilies
}

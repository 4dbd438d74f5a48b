/** The tools of a private container or remote desktop. Nothing there is the user's own, so nothing needs approval. */
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { RemoteDesktop } from '../backend.ts'
import {
  executeOnce,
  exportPdfTool,
  importPdfTool,
  inBrief,
  keyedCommandSchema,
  NO_PARAMETERS,
  operationId,
  plainFileTools,
  statusTool,
} from './common.ts'
import { presentContentTool } from './present.ts'
import { type Toolkit, withPicture } from './toolkit.ts'

const texts = zhCN.remoteComputer

export function remoteTools(kit: Toolkit, desktop?: RemoteDesktop): ToolDefinition[] {
  const { computer, owner } = kit
  return [
    statusTool(kit, desktop ? texts.statusDesktop : texts.statusDocker),
    defineTool({
      name: 'start_computer',
      description: desktop ? texts.startDesktop : texts.startDocker,
      parameters: NO_PARAMETERS,
      execute: async () => inBrief(await computer.start(owner)),
    }),
    defineTool({
      name: 'stop_computer',
      description: texts.stop,
      parameters: NO_PARAMETERS,
      execute: async () => inBrief(await computer.stop(owner)),
    }),
    defineTool({
      name: 'run_computer_command',
      description: texts.run,
      parameters: keyedCommandSchema,
      execute: (command) => executeOnce(kit, command),
    }),
    ...plainFileTools(kit, texts),
    importPdfTool(kit, desktop ? texts.importPdfDesktop : texts.importPdfDocker),
    ...(desktop ? [desktopTool(kit, desktop)] : []),
    exportPdfTool(kit, texts.exportPdf),
    presentContentTool(kit),
  ]
}

function desktopTool(
  { computer, owner, scope, signal, threadId, taskId, calls }: Toolkit,
  { size, actionSchema }: RemoteDesktop,
): ToolDefinition {
  return defineTool({
    name: 'use_desktop',
    description: texts.useDesktop(size),
    parameters: actionSchema.safeExtend({ operationId }),
    async execute({ operationId, ...action }) {
      const actor = { id: taskId ?? threadId ?? scope, answered: calls.idle() }
      const { receipt, width, height, mimeType, data, path, warning } = await computer
        .desktopOnly()
        .desktopAction(owner, action, { idempotencyKey: `${scope}:${operationId}`, actor, signal })
      const facts = {
        status: receipt.status,
        action: receipt.command,
        receiptId: receipt.id,
        screen: { width, height },
        screenshot: data ? texts.screenshotAttached : texts.screenshotMissing,
        savedTo: data ? path : undefined,
        warning,
      }
      return withPicture(facts, { mimeType, base64: data })
    },
  })
}

/** The tools of a private container or remote desktop. Nothing there is the user's own, so nothing needs approval. */
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { RemoteDesktop } from '../backend.ts'
import {
  exportPdfTool,
  importPdfTool,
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
  const { computer, owner, scope, signal } = kit
  return [
    statusTool(kit, desktop ? texts.statusDesktop : texts.statusDocker),
    defineTool({
      name: 'start_computer',
      description: desktop ? texts.startDesktop : texts.startDocker,
      parameters: NO_PARAMETERS,
      execute: () => computer.start(owner),
    }),
    defineTool({
      name: 'stop_computer',
      description: texts.stop,
      parameters: NO_PARAMETERS,
      execute: () => computer.stop(owner),
    }),
    defineTool({
      name: 'run_computer_command',
      description: texts.run,
      parameters: keyedCommandSchema,
      execute: (args) => computer.execute(owner, args, { idempotencyKey: `${scope}:${args.operationId}`, signal }),
    }),
    ...plainFileTools(kit, texts),
    importPdfTool(kit, desktop ? texts.importPdfDesktop : texts.importPdfDocker),
    ...(desktop ? [desktopTool(kit, desktop)] : []),
    exportPdfTool(kit, texts.exportPdf),
    presentContentTool(kit),
  ]
}

function desktopTool({ computer, owner, scope }: Toolkit, { size, actionSchema }: RemoteDesktop): ToolDefinition {
  return defineTool({
    name: 'use_desktop',
    description: texts.useDesktop(size),
    parameters: actionSchema.safeExtend({ operationId }),
    async execute({ operationId, ...action }) {
      const { receipt, width, height, mimeType, data, path, warning } = await computer
        .desktopOnly()
        .desktopAction(owner, action, { idempotencyKey: `${scope}:${operationId}` })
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

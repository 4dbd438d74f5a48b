/** The tools of a private container or remote desktop. Nothing there is the user's own, so nothing needs approval. */
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { joined } from '#chat/engine/written-back.ts'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { DesktopActor, RemoteDesktop } from '../backend.ts'
import type { ComputerSnapshot } from '../service.ts'
import {
  executeOnce,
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
  const { computer, owner } = kit
  const earlierStop = computer.userStop(owner)
  return [
    statusTool(kit, desktop ? texts.statusDesktop : texts.statusDocker),
    defineTool({
      name: 'start_computer',
      description: desktop ? texts.startDesktop : texts.startDocker,
      parameters: NO_PARAMETERS,
      async execute() {
        const stop = computer.userStop(owner)
        if (stop && stop !== earlierStop) throw new AppError(texts.stoppedByUser, 409)
        return stateOnly(await computer.start(owner))
      },
    }),
    defineTool({
      name: 'stop_computer',
      description: texts.stop,
      parameters: NO_PARAMETERS,
      execute: async () => stateOnly(await computer.stop(owner)),
    }),
    defineTool({
      name: 'run_computer_command',
      description: texts.run,
      parameters: keyedCommandSchema,
      async execute(command) {
        if (isHeldByWindow(command.command)) throw new AppError(texts.holdsCommand, 422)
        if (opensWindow(command.command)) desktop?.takeScreen(owner, { actor: actorOf(kit), signal: kit.signal })
        const { message, ...receipt } = await executeOnce(kit, command)
        // As the prompt has it put a long one into the background.
        const goesOn = receipt.status === 'succeeded' && /\bnohup\b/.test(command.command)
        const unheard = goesOn && texts.endsUnheard(!kit.taskId, Boolean(desktop))
        return { message: joined(message, unheard), ...receipt }
      },
    }),
    ...plainFileTools(kit, texts),
    importPdfTool(kit, desktop ? texts.importPdfDesktop : texts.importPdfDocker),
    ...(desktop ? [desktopTool(kit, desktop)] : []),
    exportPdfTool(kit, texts.exportPdf),
    presentContentTool(kit),
  ]
}

/** Without the receipts: `computer_status`, which comes before, has told them. */
function stateOnly({ commands, ...state }: ComputerSnapshot) {
  return state
}

const GRAPHICAL = 'firefox(?:-esr)?|google-chrome(?:-stable)?|chromium|libreoffice|soffice'
/** One in the foreground, without options: those could be for no window at all. */
const FOREGROUND_WINDOW = new RegExp(`(?:^|[;&|(]\\s*)(?:${GRAPHICAL})\\s+(?!-)[^\\n;&|]*(?:$|;)`, 'm')

/** Until its time limit, which shuts the whole computer down, with all that is open there. */
function isHeldByWindow(command: string): boolean {
  return FOREGROUND_WINDOW.test(command.replace(/"[^"]*"|'[^']*'/g, '_').replace(/&>|>&/g, '>'))
}

/** As the prompt has graphical programs started. A long command goes on under `nohup`. */
function opensWindow(command: string): boolean {
  return /(?<!&)&\s*\)?\s*$/m.test(command) && !/\bnohup\b/.test(command)
}

function actorOf({ scope, threadId, taskId, calls }: Toolkit): DesktopActor {
  return { id: taskId ?? threadId ?? scope, answered: calls.idle() }
}

function desktopTool(kit: Toolkit, { size, actionSchema }: RemoteDesktop): ToolDefinition {
  const { computer, owner, scope, signal } = kit
  return defineTool({
    name: 'use_desktop',
    description: texts.useDesktop(size),
    parameters: actionSchema.safeExtend({ operationId }),
    async execute({ operationId, ...action }) {
      const actor = actorOf(kit)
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

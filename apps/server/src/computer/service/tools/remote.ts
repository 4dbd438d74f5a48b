/** The tools of a private container or remote desktop. Nothing there is the user's own, so nothing needs approval. */
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { DesktopActor, RemoteDesktop } from '../backend.ts'
import {
  executeOnce,
  exportPdfTool,
  importPdfTool,
  inBrief,
  keyedCommandSchema,
  NO_PARAMETERS,
  operationId,
  statusTool,
} from './common.ts'
import { presentContentTool } from './present.ts'
import { plainFileTools } from './text-files.ts'
import { type Toolkit, withPicture } from './toolkit.ts'

const texts = zhCN.remoteComputer

export function remoteTools(kit: Toolkit, desktop?: RemoteDesktop): ToolDefinition[] {
  const { computer, owner } = kit
  // Read once, while the tools are being built. A stop that was already there then doesn't block
  // `start_computer`; one that differs from it at call time was made during this run, and is
  // refused with 409.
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
        return inBrief(await computer.start(owner))
      },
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
      async execute(command) {
        // Refused before the screen is taken and before anything runs, so the model can send the
        // command again in the background. Without a desktop there is no such check.
        if (desktop && isHeldByWindow(command.command)) throw new AppError(texts.holdsCommand, 422)
        if (opensWindow(command.command)) desktop?.takeScreen(owner, { actor: actorOf(kit), signal: kit.signal })
        return executeOnce(kit, command)
      },
    }),
    ...plainFileTools(kit, texts),
    importPdfTool(kit, desktop ? texts.importPdfDesktop : texts.importPdfDocker),
    ...(desktop ? [desktopTool(kit, desktop)] : []),
    exportPdfTool(kit, texts.exportPdf),
    presentContentTool(kit),
  ]
}

const GRAPHICAL = '(?:firefox(?:-esr)?|google-chrome(?:-stable)?|chromium|libreoffice|soffice)'
/**
 * The `m` flag lets the `&` end any line of a longer script. The character before it must not be
 * another `&`, so a line ending in `&&` isn't background, while `(firefox &)` is.
 */
const IN_BACKGROUND = new RegExp(`\\b${GRAPHICAL}\\b[^\\n]*[^&\\n]&[\\s)]*$`, 'm')
/** Its name may come behind a variable, another program that starts it, and its folder. */
const OPENS_WINDOW = new RegExp(`^\\s*(?:(?:sudo|nohup|env|-\\S+|\\w+=\\S*)\\s+)*(?:\\S*/)?${GRAPHICAL}(?=\\s|$)`)
/**
 * Most of these match as prefixes, so `--print-to-pdf` counts through `print`. The single letters
 * need a blank or the end after them, or else every option that begins with h or v would count.
 */
const WITHOUT_WINDOW = /\s--?(?:headless|convert-to|version|help|screenshot|cat|print|createprofile|[hv](?=\s|$))/i
/** What stands in such a text only names programs. */
const HERE_DOCUMENT = '<<'

/** The command would wait for the window until its time limit, which shuts the whole computer down. */
function isHeldByWindow(command: string): boolean {
  if (command.includes(HERE_DOCUMENT)) return false
  // Quoted text becomes `_` and redirections lose their `&`, so that neither is taken for a
  // separator: `firefox "a&b" 2>&1` turns into `firefox _ 2>1`. Continued lines are joined, since
  // the shell reads them as one command.
  const bare = command
    .replace(/"[^"]*"|'[^']*'/g, '_')
    .replace(/&>|>&/g, '>')
    .replaceAll('\\\n', ' ')
  // Each match is one program and the separator after it, with `&&` tried before a single
  // character. `cd /tmp && firefox &` gives `cd /tmp` ended by `&&` and `firefox` ended by `&`, so
  // nothing is held; with `firefox && ls` the window would hold the rest.
  const programs = [...bare.matchAll(/([^;&|(\n]+)(&&|.|$)/gs)]
  return programs.some(
    ([, program = '', end]) => end !== '&' && OPENS_WINDOW.test(program) && !WITHOUT_WINDOW.test(program),
  )
}

/** Whether it starts such a program in the background, as the prompt asks. */
function opensWindow(command: string): boolean {
  // The match runs from the program's name to the end of its line, so a `--headless` on some other
  // line doesn't hide a window that this one opens.
  const [started] = IN_BACKGROUND.exec(command) ?? []
  return started !== undefined && !command.includes(HERE_DOCUMENT) && !WITHOUT_WINDOW.test(started)
}

function actorOf({ scope, threadId, taskId, calls }: Toolkit): DesktopActor {
  // A task comes before a chat, and the scope is the last resort. `answered` is tied to the queue
  // of this step's calls, which is idle once the model gets their results.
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
      // The scope in front of the key keeps equal operation ids of different scopes apart, while a
      // repeated id within one scope gives the same key again.
      const { receipt, width, height, mimeType, data, path, warning } = await computer
        .desktopOnly()
        .desktopAction(owner, action, { idempotencyKey: `${scope}:${operationId}`, actor, signal })
      // With empty `data` the facts say that the screenshot is missing, `savedTo` drops out of the
      // JSON, and `withPicture` adds no picture.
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

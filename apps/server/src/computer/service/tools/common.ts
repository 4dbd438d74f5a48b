/** What the tools of every provider stand on, with those for the computer's state and for PDF files. */
import { inTimeZone } from '@assistant/domain/date-time'
import { z } from 'zod'
import { fileOrName, READ_BEFORE_FILLING } from '#chat/engine/conversation/tools/pdf.ts'
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { joined, noteOn, refuseGaps } from '#chat/engine/written-back.ts'
import { head } from '#core/util/text.ts'
import { localTimeZone } from '#core/util/time.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { computerCommandSchema } from '../commands.ts'
import { computerPathSchema, pdfImportSchema } from '../schemas.ts'
import type { ComputerSnapshot } from '../service.ts'
import type { Toolkit } from './toolkit.ts'

const MAX_BRIEF_COMMANDS = 10
const MAX_BRIEF_LENGTH = 200

export const NO_PARAMETERS = z.object({})
export const longPath = z.string().trim().min(1).max(4096)
export const operationId = z.string().min(1).max(120)
export const keyedCommandSchema = computerCommandSchema.extend({ operationId })

export function statusTool({ computer, owner }: Toolkit, description: string): ToolDefinition {
  return defineTool({
    name: 'computer_status',
    description,
    parameters: NO_PARAMETERS,
    async execute() {
      const [state, runs] = await Promise.all([
        computer.snapshot(owner),
        computer.backgroundRuns(owner, MAX_BRIEF_COMMANDS),
      ])
      const background = runs.map((run) => onLocalClock({ ...run, command: brief(run.command) }))
      return { ...inBrief(state), ...(background.length > 0 && { background }) }
    },
  })
}

/** Most of these commands are other chats', and their whole output would drown the state that was asked for. */
export function inBrief({ commands, ...state }: ComputerSnapshot) {
  const latest = commands.slice(0, MAX_BRIEF_COMMANDS).map((receipt) => {
    const { command, stdout, stderr } = receipt
    return onLocalClock({ ...receipt, command: brief(command), stdout: brief(stdout), stderr: brief(stderr) })
  })
  return { ...state, commands: latest }
}

/** A model tells the hour as it stands, and our own times are in UTC. */
export const localTime = (time: string) => time && inTimeZone(time, localTimeZone())

/** What a command prints stays as it is. */
export function onLocalClock<Run extends { startedAt?: string; completedAt?: string }>(run: Run): Run {
  const { startedAt, completedAt } = run
  return {
    ...run,
    ...(startedAt && { startedAt: localTime(startedAt) }),
    ...(completedAt && { completedAt: localTime(completedAt) }),
  }
}

function brief(text: string): string {
  return text.length > MAX_BRIEF_LENGTH ? `${head(text, MAX_BRIEF_LENGTH)}…` : text
}

/** Runs once under its operation id. A later call gets the receipt of that time, and is told so. */
export async function executeOnce(
  { computer, owner, chat, scope, signal }: Toolkit,
  { operationId, ...input }: z.output<typeof keyedCommandSchema>,
  options: { outside?: boolean } = {},
) {
  checkCommand(computer, input.command)
  computer.knownTexts.forget(chat)
  const calledAt = new Date().toISOString()
  const key = { idempotencyKey: `${scope}:${operationId}`, signal }
  const receipt = await computer.execute(owner, input, { ...key, ...options })
  const message = joined(receipt.startedAt < calledAt && zhCN.remoteComputer.ranBefore, noteOn(input.command))
  // Later turns see only the start of this: there belongs what came out.
  return { message, ...onLocalClock({ ...receipt, command: brief(receipt.command) }) }
}

/** Fails for a command that would write a gap into a file. The model is only ever told of tools that it has. */
export function checkCommand({ provider }: Toolkit['computer'], command: string): void {
  const tools = provider.name === 'host' ? 'edit_file 或 write_computer_file' : 'write_computer_file'
  refuseGaps(command, `改文件用 ${tools}；只有用户要遮住密钥，才写 ***。`)
}

export function importPdfTool({ computer, files, owner }: Toolkit, description: string): ToolDefinition {
  return defineTool({
    name: 'import_computer_pdf',
    description,
    parameters: pdfImportSchema.extend({ fileId: fileOrName }),
    async execute({ path, fileId }) {
      const { id, name } = await files.find(owner, fileId)
      const written = await computer.writePdf(owner, path, await files.bytes(owner, id), { isNew: true })
      return { ...written, fileId: id, name }
    },
  })
}

export function exportPdfTool({ computer, files, owner }: Toolkit, description: string): ToolDefinition {
  return defineTool({
    name: 'export_computer_pdf',
    description,
    parameters: computerPathSchema,
    async execute({ path }) {
      const { name: given, bytes } = await computer.pdfBytes(owner, path)
      const file = await files.import(owner, given, bytes, `Computer: ${path}`)
      // Not its signed link: an agent would give that to the user, and it lasts only minutes.
      const { id, name, size, pageCount, fields, source } = file
      const { exportedPdf, lookAtPdf } = zhCN.remoteComputer
      const isOnDesktop = computer.provider.name === 'e2b-desktop'
      const message = joined(exportedPdf, isOnDesktop && lookAtPdf, fields.length > 0 && READ_BEFORE_FILLING)
      return { id, name, size, pageCount, fields, source, message }
    },
  })
}

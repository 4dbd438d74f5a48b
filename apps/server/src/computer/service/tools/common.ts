/** The tools that every provider has, each under a description of its own. */
import { z } from 'zod'
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { computerCommandSchema } from '../commands.ts'
import { computerPathSchema, computerWriteSchema, pdfImportSchema } from '../schemas.ts'
import type { ComputerSnapshot } from '../service.ts'
import { type Toolkit, withPicture } from './toolkit.ts'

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
    execute: async () => inBrief(await computer.snapshot(owner)),
  })
}

/** Most of these commands are other chats', and their whole output would drown the state that was asked for. */
export function inBrief({ commands, ...state }: ComputerSnapshot) {
  const cut = (text: string) => (text.length > MAX_BRIEF_LENGTH ? `${head(text, MAX_BRIEF_LENGTH)}…` : text)
  const latest = commands.slice(0, MAX_BRIEF_COMMANDS).map((receipt) => {
    const { command, stdout, stderr } = receipt
    return { ...receipt, command: cut(command), stdout: cut(stdout), stderr: cut(stderr) }
  })
  return { ...state, commands: latest }
}

/** Runs once under its operation id. A later call gets the receipt of that time, and is told so. */
export async function executeOnce(
  { computer, owner, scope, signal }: Toolkit,
  { operationId, ...input }: z.output<typeof keyedCommandSchema>,
  options: { outside?: boolean } = {},
) {
  const calledAt = new Date().toISOString()
  const key = { idempotencyKey: `${scope}:${operationId}`, signal }
  const receipt = await computer.execute(owner, input, { ...key, ...options })
  return receipt.startedAt < calledAt ? { message: zhCN.remoteComputer.ranBefore, ...receipt } : receipt
}

export function plainFileTools(
  { computer, owner }: Toolkit,
  descriptions: Record<'list' | 'read' | 'write' | 'mkdir', string>,
): ToolDefinition[] {
  return [
    defineTool({
      name: 'list_computer_files',
      description: descriptions.list,
      parameters: computerPathSchema,
      execute: ({ path }) => computer.list(owner, path),
    }),
    defineTool({
      name: 'read_computer_file',
      description: descriptions.read,
      parameters: computerPathSchema,
      async execute({ path }) {
        const content = await computer.read(owner, path)
        if (!('image' in content)) return content
        const { image } = content
        const message = zhCN.computerHost.operations.imageRead(path, image)
        return withPicture({ path: content.path, ...image.original, message }, image)
      },
    }),
    defineTool({
      name: 'write_computer_file',
      description: descriptions.write,
      parameters: computerWriteSchema,
      async execute({ path, text }) {
        const written = await computer.write(owner, path, text)
        const canBePresented = computer.provider.name === 'host'
        return canBePresented ? { ...written, message: zhCN.artifacts.writtenHint(written.path) } : written
      },
    }),
    defineTool({
      name: 'mkdir_computer',
      description: descriptions.mkdir,
      parameters: computerPathSchema,
      execute: ({ path }) => computer.mkdir(owner, path),
    }),
  ]
}

export function importPdfTool({ computer, files, owner }: Toolkit, description: string): ToolDefinition {
  return defineTool({
    name: 'import_computer_pdf',
    description,
    parameters: pdfImportSchema,
    execute: async ({ path, fileId }) => computer.writePdf(owner, path, await files.bytes(owner, fileId)),
  })
}

export function exportPdfTool({ computer, files, owner }: Toolkit, description: string): ToolDefinition {
  return defineTool({
    name: 'export_computer_pdf',
    description,
    parameters: computerPathSchema,
    async execute({ path }) {
      const { name, bytes } = await computer.pdfBytes(owner, path)
      return files.import(owner, name, bytes, `Computer: ${path}`)
    },
  })
}

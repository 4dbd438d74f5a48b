/** The tools of the user's own computer. */
import { z } from 'zod'
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { editWithoutGaps, noteOn } from '#chat/engine/written-back.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { DeletePlan } from '../../host/files/deletion.ts'
import { runApprovedDelete } from '../approved.ts'
import { ENTRY_OPERATIONS } from '../file-request.ts'
import { textSchema } from '../schemas.ts'
import { exportPdfTool, importPdfTool, localTime, longPath, statusTool } from './common.ts'
import { backgroundTools, runTool } from './host-commands.ts'
import { presentContentTool, presentFileTool } from './present.ts'
import { currentText, plainFileTools } from './text-files.ts'
import type { Toolkit } from './toolkit.ts'

const texts = zhCN.computerHost.tools

const operationSchema = z.object({
  operation: z.enum(ENTRY_OPERATIONS),
  path: longPath,
  to: longPath.optional(),
  content: textSchema.optional(),
})
/**
 * An empty `find` fails here, before the file is looked at. An empty `replace` passes and takes
 * the found text out.
 */
const editSchema = z.object({
  path: longPath,
  find: textSchema.min(1),
  replace: textSchema,
  all: z.boolean().optional(),
})
const treeSchema = z.object({ path: longPath, depth: z.int().min(1).max(3).optional(), hidden: z.boolean().optional() })

/**
 * An empty or absent message adds no `message` key, so the answer goes out just as it came.
 */
const withMessage = (answer: object, message?: string) => (message ? { ...answer, message } : answer)

/**
 * Names only the field that `list_dir` rewrites. Whatever else an entry or the answer holds passes
 * through the spreads untouched.
 */
interface Tree {
  entries: { modifiedAt: string }[]
}

export function hostTools(kit: Toolkit): ToolDefinition[] {
  const { computer, owner, chat } = kit
  return [
    statusTool(kit, texts.status),
    runTool(kit),
    ...plainFileTools(kit, texts),
    defineTool({
      name: 'file_operations',
      description: texts.fileOperations,
      parameters: operationSchema,
      async execute({ operation, path, to, content: text }) {
        // Both deletions take the longer way below: first a plan, then the turn's consent, then
        // the deletion. An operation without content gives `noteOn` an empty string.
        if (operation !== 'delete_file' && operation !== 'delete_directory') {
          return withMessage(await computer.hostFiles(owner, { operation, path, to, text }), noteOn(text ?? ''))
        }
        // No card: the description allows it only where the user has asked for exactly this.
        const plan = await computer.hostFiles<DeletePlan>(owner, { operation: 'delete_plan', path, kind: operation })
        // Asked after the plan is made and right before it is carried out. If this rejects, as it
        // does for a stopped turn, nothing has been deleted.
        await kit.before()
        return { status: 'succeeded', result: await runApprovedDelete(computer, owner, plan) }
      },
    }),
    defineTool({
      name: 'edit_file',
      description: texts.editFile,
      parameters: editSchema,
      async execute(args) {
        // The note is split off so that it isn't sent with the edit. `edit` is spread after `args`
        // below, so its fields win over what the model wrote.
        const { note, ...edit } = await editWithoutGaps(args, () => currentText(kit, args.path))
        const edited = await computer.hostFiles(owner, { operation: 'edit', ...args, ...edit })
        // Runs only once the edit has succeeded. Without it, the chat's next whole write of this
        // file could be refused as overwriting a change by the user.
        computer.knownTexts.edit(chat, computer.commandCwd(args.path), edit)
        return withMessage(edited, note)
      },
    }),
    defineTool({
      name: 'list_dir',
      description: texts.listDir,
      parameters: treeSchema,
      async execute(args) {
        const tree = await computer.hostFiles<Tree>(owner, { operation: 'tree', ...args })
        return {
          ...tree,
          entries: tree.entries.map((entry) => ({ ...entry, modifiedAt: localTime(entry.modifiedAt) })),
        }
      },
    }),
    importPdfTool(kit, texts.importPdf),
    exportPdfTool(kit, texts.exportPdf),
    ...backgroundTools(kit),
    presentFileTool(kit),
    presentContentTool(kit),
  ]
}

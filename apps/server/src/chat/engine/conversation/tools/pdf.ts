/** PDF forms. The model gets a file's id and fields, never its signed link. */
import { z } from 'zod'
import { unlessNotFound } from '#core/errors.ts'
import type { FileRecord, Files } from '#core/files/files.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { ToolDefinition } from '../../tool.ts'
import { requestKey, type Turn } from '../turn.ts'
import { fallibleTool } from './fallible.ts'
import type { Workspace } from './workspace.ts'

export type PdfLibrary = Pick<Files, 'get' | 'find' | 'fill'>

interface AttachmentSources {
  files: Pick<Files, 'get'>
  workspace: Pick<Workspace, 'importAttachment'>
}

const importParameters = z.object({ reference: z.string().min(1).max(1000) })
const fileId = z.string().min(1).max(500)
/** A user puts PDFs into the library, and no tool of a chat lists them. */
export const fileOrName = fileId.describe('PDF 的 id。不知道就先填文件名里的词：会列出文件库里名字相近的和它们的 id。')
const inspectParameters = z.object({ fileId: fileOrName })
export const fillParameters = z.object({
  fileId,
  // Models write a count as a number. Refused, a 0 would be taken for a field that was left out.
  fields: z.record(z.string(), z.union([z.string(), z.boolean(), z.number().transform(String)])),
})

export const READ_BEFORE_FILLING = '每格填什么、用什么单位，先读了正文再填；读不了，拿不准的就问用户。'

/**
 * A form as the model reads it. No fields doesn't mean that there is nothing to fill in, or to read. And what a field is
 * for, or in which unit, often stands only beside it on the page.
 */
export function shownForm<Form extends Pick<FileRecord, 'fields'>>(form: Form): Form & { message: string } {
  const how = '只看得到可填的字段，看不到正文：要读它，先用 import_computer_pdf 放到电脑上，再用命令取出文字。'
  return { ...form, message: form.fields.length > 0 ? how + READ_BEFORE_FILLING : how }
}

/** A mail lists an attachment by its reference, and by its file's id once it is in the library. Takes either. */
export async function attachedPdf({ files, workspace }: AttachmentSources, owner: string, attachment: string) {
  return (await unlessNotFound(files.get(owner, attachment))) ?? workspace.importAttachment(owner, attachment)
}

// A chat and a task wrap these two in their own ways.

export function importPdf(sources: AttachmentSources, owner: string) {
  return {
    name: 'import_pdf',
    description: zhCN.tasks.tools.importPdf,
    parameters: importParameters,
    async execute({ reference }: z.output<typeof importParameters>) {
      const { id, name, fields } = await attachedPdf(sources, owner, reference)
      return shownForm({ id, name, fields })
    },
  } as const
}

export function inspectPdf(files: Pick<PdfLibrary, 'find'>, owner: string) {
  return {
    name: 'inspect_pdf',
    description: zhCN.tasks.tools.inspectPdf,
    parameters: inspectParameters,
    async execute({ fileId }: z.output<typeof inspectParameters>) {
      const { id, name, fields, pageCount } = await files.find(owner, fileId)
      return shownForm({ id, name, fields, pageCount })
    },
  } as const
}

export function fillPdf(files: PdfLibrary, turn: Turn): ToolDefinition {
  return fallibleTool(turn, {
    name: 'fill_pdf',
    description: zhCN.tasks.tools.fillPdf,
    parameters: fillParameters,
    async execute(args) {
      const key = requestKey(turn, 'fill_pdf', args)
      const { id, name, fields } = await files.fill(turn.owner, args.fileId, args.fields, key)
      return { id, name, fields }
    },
  })
}

/** The tools by which an agent shows the user a file, or something that it has written. */
import { z } from 'zod'
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { MAX_CONTENT_BYTES } from '../../artifacts/artifacts.ts'
import { type PageLimits, pageLimits } from '../../artifacts/page-limits.ts'
import type { Presented } from '../../artifacts/types.ts'
import { longPath } from './common.ts'
import type { Toolkit } from './toolkit.ts'

const texts = zhCN.artifacts
const title = z.string().trim().max(200)
const fileSchema = z.object({ path: longPath, title: title.optional() })
const contentSchema = z.object({
  kind: z.enum(['web', 'svg', 'mermaid', 'markdown', 'code']),
  content: z.string().min(1).max(MAX_CONTENT_BYTES),
  title: title.min(1).regex(/^[^\r\n]*$/),
  language: z
    .string()
    .trim()
    .regex(/^[\w+#.-]{1,40}$/)
    .optional(),
})

export function presentFileTool({ computer, artifacts, owner, origin }: Toolkit): ToolDefinition {
  return defineTool({
    name: 'present_file',
    description: texts.presentTool,
    parameters: fileSchema,
    async execute({ path: requested, title }) {
      const path = await computer.presentable(requested)
      const presented = await artifacts.present(owner, { path, requested, title }, origin)
      const { id, mime } = presented.artifact
      const page = mime === 'text/html' ? await artifacts.read(owner, id, presented.version.version) : undefined
      const limits = page && pageLimits(new TextDecoder(page.encoding).decode(page.bytes))
      return answerOf(presented, texts.presented, [
        limits && adviceOnFile(limits),
        origin.taskId && texts.noCardFromTask,
      ])
    },
  })
}

export function presentContentTool({ computer, artifacts, owner, origin }: Toolkit): ToolDefinition {
  return defineTool({
    name: 'present_content',
    description: texts.presentContentTool,
    parameters: contentSchema,
    async execute({ kind, content: written, title, language }) {
      const text = kind === 'markdown' ? written : withoutFence(written)
      const content = { kind, text, title, language: kind === 'code' ? language : undefined }
      const presented = await artifacts.presentContent(owner, content, origin)
      const advice = kind === 'web' && adviceOnContent(pageLimits(text), computer.provider.name === 'host')
      return answerOf(presented, texts.presentedContent, [advice, origin.taskId && texts.noCardFromTask])
    },
  })
}

function answerOf(
  { artifact, version: { version }, added }: Presented,
  message: typeof texts.presented,
  remarks: (string | false | null | undefined)[],
) {
  const words = [message(artifact.title, version), ...remarks.filter(Boolean)].join('')
  return { artifactId: artifact.id, version, unchanged: !added, message: words }
}

function adviceOnContent(limits: PageLimits, onOwnComputer: boolean): string {
  const { outside, pictures } = limits
  return [
    outside.length > 0 && texts.notLoaded(outside),
    pictures.length > 0 && texts.notShown(pictures) + texts.picturesAsData,
    isInVain(limits) && texts.inVain(limits) + (onOwnComputer ? texts.openOutside : ''),
    limits.reloads && texts.noReload,
  ]
    .filter(Boolean)
    .join('')
}

/** The file itself works in the user's browser, also with what it loads. */
function adviceOnFile(limits: PageLimits): string {
  const missing = [...limits.outside, ...limits.pictures]
  const lacks = missing.length > 0 || isInVain(limits)
  return [
    missing.length > 0 && texts.notShown(missing),
    isInVain(limits) && texts.inVain(limits),
    lacks && texts.openFile(limits.pictures.length > 0),
    !lacks && limits.reloads && texts.noReload,
  ]
    .filter(Boolean)
    .join('')
}

const isInVain = ({ downloads, prints, keeps, mails }: PageLimits) => downloads || prints || keeps || mails

/** Models are used to putting code into a fence. Only one that holds everything is taken off. */
function withoutFence(text: string): string {
  const [, , inside] = /^\s*(`{3,}|~{3,})[^\n`]*\n((?:(?!\1)[^\n]*\n)*)\1\s*$/.exec(text) ?? []
  return inside ?? text
}

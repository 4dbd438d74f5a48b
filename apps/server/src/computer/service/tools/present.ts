/** The tools by which an agent shows the user a file, or something that it has written. */
import { z } from 'zod'
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { MAX_CONTENT_BYTES } from '../../artifacts/artifacts.ts'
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
      return answerOf(await artifacts.present(owner, { path, requested, title }, origin), texts.presented)
    },
  })
}

export function presentContentTool({ artifacts, owner, origin }: Toolkit): ToolDefinition {
  return defineTool({
    name: 'present_content',
    description: texts.presentContentTool,
    parameters: contentSchema,
    async execute({ kind, content: text, title, language }) {
      const content = { kind, text, title, language: kind === 'code' ? language : undefined }
      return answerOf(await artifacts.presentContent(owner, content, origin), texts.presentedContent)
    },
  })
}

function answerOf({ artifact, version: { version }, added }: Presented, message: typeof texts.presented) {
  return { artifactId: artifact.id, version, unchanged: !added, message: message(artifact.title, version) }
}

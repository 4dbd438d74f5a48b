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
    async execute({ kind, content: written, title, language }) {
      const text = kind === 'markdown' ? written : withoutFence(written)
      const content = { kind, text, title, language: kind === 'code' ? language : undefined }
      const answer = answerOf(await artifacts.presentContent(owner, content, origin), texts.presentedContent)
      const missing = kind === 'web' ? outsideAddresses(text) : []
      return missing.length > 0 ? { ...answer, message: answer.message + texts.notLoaded(missing) } : answer
    },
  })
}

function answerOf({ artifact, version: { version }, added }: Presented, message: typeof texts.presented) {
  return { artifactId: artifact.id, version, unchanged: !added, message: message(artifact.title, version) }
}

/** Models are used to putting code into a fence. Only one that holds everything is taken off. */
function withoutFence(text: string): string {
  const [, , inside] = /^\s*(`{3,}|~{3,})[^\n`]*\n((?:(?!\1)[^\n]*\n)*)\1\s*$/.exec(text) ?? []
  return inside ?? text
}

/** Of the scripts, styles, pictures and modules that a page wants to load. A card loads nothing. */
const OUTSIDE = [
  /<script\b[^<>]*?\ssrc\s*=\s*["']?(?!data:)([^"'\s<>]+)/gi,
  /<link\b(?=[^<>]*stylesheet)[^<>]*?\shref\s*=\s*["']?(?!data:)([^"'\s<>]+)/gi,
  /<(?:img|iframe|video|audio|source|embed)\b[^<>]*?\ssrc\s*=\s*["']?((?:https?:)?\/\/[^"'\s<>]+)/gi,
  /<script\b[^<>]*importmap[^<>]*>[^<]*?["'](https?:\/\/[^"'\s]+)/gi,
  // In this case only: `new URL("https://…")` loads nothing.
  /\b(?:import|from|url)\s{0,9}[("']\s{0,9}["']?(https?:\/\/[^"'\s)]+)/g,
]

function outsideAddresses(page: string): string[] {
  return [...new Set(OUTSIDE.flatMap((reference) => [...page.matchAll(reference)].map(([, address = '']) => address)))]
}

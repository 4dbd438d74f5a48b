/** The tools by which an agent shows the user a file, or something that it has written. */
import { z } from 'zod'
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { MAX_CONTENT_BYTES } from '../../artifacts/artifacts.ts'
import { pageLimits } from '../../artifacts/page-limits.ts'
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

const MUCH_SHORTER =
  '这一版不到上一版的一半长。用户只是要改其中一部分，就用同样的 title 把全文再展示一次；本来就要缩短或重写，就不用管。'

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
      const lacks = page && lacksOf(new TextDecoder(page.encoding).decode(page.bytes), texts.openFile)
      return answerOf(presented, texts.presented, [lacks, origin.taskId && texts.noCardFromTask])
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
      // Nobody can open a file that lies in a container.
      const instead = computer.provider.name === 'host' ? texts.openAsFile : ''
      const lacks = kind === 'web' && lacksOf(text, instead)
      // Another run of the same routine has written another report.
      const shrunk = !origin.routineId && isMuchShorter(presented) && MUCH_SHORTER
      return answerOf(presented, texts.presentedContent, [lacks, shrunk, origin.taskId && texts.noCardFromTask])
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

/** Asked to change one day of an itinerary, a model shows that day alone. Bytes count, since Chinese needs fewer characters. */
function isMuchShorter({ version, previous }: Presented): boolean {
  return previous !== undefined && version.size < previous.size / 2
}

/** What a card can't give this page, followed by what can be done about it. */
function lacksOf(page: string, instead: string): string {
  const { notLoaded, ...uses } = pageLimits(page)
  const lacks = (notLoaded.length > 0 ? texts.notLoaded(notLoaded) : '') + texts.inVain(uses)
  return lacks && lacks + instead
}

/** Models are used to putting code into a fence. Only one that holds everything is taken off. */
function withoutFence(text: string): string {
  const [, , inside] = /^\s*(`{3,}(?!`)|~{3,}(?!~))[^\n`]*\n((?:(?!\1)[^\n]*\n)*)\1\s*$/.exec(text) ?? []
  return inside ?? text
}

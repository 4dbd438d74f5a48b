/** What all computer tools of one turn or task run share. */
import type { ToolDefinition } from '#chat/engine/tool.ts'
import type { ToolContext } from '#chat/engine/tool-context.ts'
import type { ContentPart } from '#chat/messages/content.ts'
import type { Files } from '#core/files/files.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Artifacts } from '../../artifacts/artifacts.ts'
import type { ArtifactContext } from '../../artifacts/types.ts'
import { whenFree } from '../lease.ts'
import type { ComputerService } from '../service.ts'

export interface ComputerToolServices {
  computer: ComputerService
  files: Pick<Files, 'find' | 'bytes' | 'import'>
  artifacts: Pick<Artifacts, 'present' | 'presentContent' | 'read' | 'followCommand'>
}

export interface ComputerToolContext extends Omit<ToolContext, 'vision'> {
  routineId?: string
}

export interface Toolkit extends ComputerToolServices, ComputerToolContext {
  /** Where what is presented belongs. */
  origin: ArtifactContext
  /** The chat or task, as `computer.knownTexts` tells them apart. */
  chat: string
  /** The calls of the model's present step. It sees their results once the queue is idle. */
  calls: SerialQueues
}

export function toolkitOf(services: ComputerToolServices, context: ComputerToolContext): Toolkit {
  const { computer, files, artifacts } = services
  const { owner, agentId, threadId, taskId, routineId } = context
  const chat = `${owner} ${taskId ?? threadId}`
  const origin = { agentId, threadId, taskId, routineId }
  return { ...context, computer, files, artifacts, origin, chat, calls: new SerialQueues() }
}

/**
 * The same tools, answering every failure as `{error}`. A model's calls of one step come side by side, and all but the
 * first would find the computer busy: they wait for their turn, and for other chats and tasks. Before each try they ask
 * whether they may still act.
 */
export function oneAtATime(
  tools: ToolDefinition[],
  { before, calls }: Pick<Toolkit, 'before' | 'calls'>,
): ToolDefinition[] {
  return tools.map((tool) => ({
    ...tool,
    execute: (args) =>
      calls
        .run('step', () => whenFree(() => before().then(() => tool.execute(args))))
        .catch((error: unknown) => ({ error: error instanceof Error ? error.message : zhCN.remoteComputer.failed })),
  }))
}

/** Facts as JSON text, followed by the picture when there is one. */
export function withPicture(facts: object, { mimeType, base64 }: { mimeType: string; base64: string }): ContentPart[] {
  const picture: ContentPart = { type: 'image', source: { type: 'data', value: base64, mimeType } }
  return [{ type: 'text', content: JSON.stringify(facts) }, ...(base64 ? [picture] : [])]
}

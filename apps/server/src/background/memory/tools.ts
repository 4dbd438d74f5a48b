/** An agent's tools for the memories that it sees. */
import { z } from 'zod'
import { refusableTool, type ToolDefinition } from '#chat/engine/tool.ts'
import type { ToolContext } from '#chat/engine/tool-context.ts'
import { howeverWritten } from '#core/util/pattern.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { isOpenLesson } from './forming.ts'
import { isWatched } from './habits.ts'
import { isSecret } from './screening.ts'
import type { Memories } from './store.ts'
import {
  chosenScope,
  MAX_CONTENT_LENGTH,
  type Memory,
  MemoryNotFoundError,
  MemoryRefusedError,
  memoryKind,
  memoryView,
  scopeChoice,
  shortened,
} from './types.ts'

interface MemoryToolsOptions extends Pick<ToolContext, 'owner' | 'agentId'> {
  memories: Pick<Memories, 'get' | 'visibleTo' | 'keep' | 'revise' | 'remove'>
  agentName: string
  /** For a task: with no user there to ask for it, the agent may change only lessons that nobody has reviewed. */
  lessonsOnly: boolean
  /**
   * Called when a memory becomes new to the prompts or gets other words, but not for what
   * `update_memory` changes in a task.
   */
  onSaved(memory: Memory): void
  onForgotten(id: string): void
}

const texts = zhCN.memory
const MAX_LISTED = 100
const MAX_LISTED_LENGTH = 500
/** So many memories are listed with all that they say. */
const MAX_WHOLE = 5

/**
 * Errors of these two classes reach the model as `{ error }` with their message, so the code below
 * simply throws them.
 */
const memoryTool = refusableTool(MemoryRefusedError, MemoryNotFoundError)

/** An owner's changes, in all turns and tasks, wait for each other: an edit goes by what was read just before. */
const changes = new SerialQueues()

const text = z.string().min(1).max(2000)
const placing = z.object({ kind: memoryKind.describe(texts.tools.kind).optional(), scope: scopeChoice.default('user') })
const rememberSchema = z.object({ content: text, ...placing.shape })
const rememberFactSchema = z.object({ text, ...placing.shape })
const idSchema = z.object({ id: z.string().min(1).max(128) })
const updateSchema = idSchema.extend({
  // With less than a memory may have, an edit would have to cut it.
  content: z.string().min(1).max(MAX_CONTENT_LENGTH).optional(),
  enabled: z.boolean().optional(),
  correctionReason: z.string().trim().min(1).max(500).describe(texts.tools.correctionReason).optional(),
})
const listSchema = z.object({ search: z.string().max(200).optional() })

export function memoryTools(options: MemoryToolsOptions): ToolDefinition[] {
  const { memories, owner, agentId, agentName, lessonsOnly, onSaved, onForgotten } = options

  // The check for secrets comes before the queue, so refused content never gets as far as the
  // store. The queue goes by owner and not by agent, because agents share the memories of the user
  // scope.
  function change<T>(content: string | undefined, work: () => Promise<T>): Promise<T> {
    if (content && isSecret(content)) throw new MemoryRefusedError(texts.secretRefused)
    return changes.run(owner, work)
  }

  async function remember({ content, kind, scope }: z.output<typeof rememberSchema>) {
    const input = { content, kind, provenance: texts.savedBy(agentName) }
    const { memory, before } = await memories.keep(owner, input, { scope: chosenScope(scope, agentId), agentId })
    // What was already in force as a fact or preference is returned without `created`, and the
    // pages hear nothing. A paused memory that is remembered again counts as new, and so does a
    // repeated episode.
    const known = before && isActive(before) && (before.kind === 'fact' || before.kind === 'preference')
    if (known) return memoryView(memory)
    onSaved(memory)
    return { ...memoryView(memory), created: true }
  }

  async function updateInChat({ id, content, enabled, correctionReason }: z.output<typeof updateSchema>) {
    // The kind is looked up only when there is new content: pausing a lesson doesn't mark it as
    // edited.
    const rewordsLesson = content !== undefined && (await memories.get(owner, id))?.kind === 'lesson'
    const patch = { content, enabled, reviewState: rewordsLesson ? ('edited' as const) : undefined }
    const { memory, before } = await memories.revise(owner, id, patch, { agentId, correctionReason })
    // With the same words, only a step from inactive to active is reported. A pause ends inactive
    // and returns here; switching on again starts inactive and goes on; a rewording goes on even
    // while the memory is paused.
    if (memory.content === before.content && (isActive(before) || !isActive(memory))) return memoryView(memory)
    onSaved(memory)
    return { ...memoryView(memory), changed: true }
  }

  async function updateInTask({ id, content, enabled }: z.output<typeof updateSchema>) {
    const stored = await memories.get(owner, id)
    // An unknown id gets the same refusal as a memory that is off limits. This read and the
    // revision are one piece of queued work, so no other queued edit of this owner comes between
    // them.
    if (!stored || !isOpenLesson(stored, agentId)) throw new MemoryRefusedError(texts.taskEditRefused)
    return memoryView((await memories.revise(owner, id, { content, enabled }, { agentId })).memory)
  }

  return [
    memoryTool({
      name: 'remember_memory',
      description: texts.tools.remember,
      parameters: rememberSchema,
      execute: (input) => change(input.content, () => remember(input)),
    }),
    memoryTool({
      name: 'remember_fact',
      description: texts.tools.rememberAlias,
      parameters: rememberFactSchema,
      execute: ({ text: content, ...rest }) => change(content, () => remember({ content, ...rest })),
    }),
    memoryTool({
      name: 'update_memory',
      description: texts.tools.update,
      parameters: updateSchema,
      execute: (input) => change(input.content, () => (lessonsOnly ? updateInTask(input) : updateInChat(input))),
    }),
    memoryTool({
      name: 'forget_memory',
      description: texts.tools.forget,
      parameters: idSchema,
      async execute({ id }) {
        // Throws for an id that isn't found, so it must stand before `onForgotten`, which would
        // otherwise announce a removal that never happened.
        await memories.remove(owner, id, { agentId })
        onForgotten(id)
        // Nothing is learned from a turn in which something was forgotten.
        const note =
          '对话里说到它的原文还在；展示过的卡片和命令记录里有的，删掉对话也还在。用户这次的话、上一句还没来得及记的，都不会再自动记住：里面还有别的要长期记住的（比如对什么过敏、什么不能让谁知道），现在用 remember_memory 记下。'
        return { forgotten: true, note }
      },
    }),
    memoryTool({
      name: 'list_memories',
      description: texts.tools.list,
      parameters: listSchema,
      async execute({ search = '' }) {
        // A missing search, or spaces at its ends, yields empty words, which must match every
        // text: " tea " becomes an empty word, "tea" and another empty word.
        const words = search.toLowerCase().split(/\s+/)
        // There is no g flag: with it, `test` would carry its position from one memory to the next
        // and miss hits.
        const wanted = words.map((word) => new RegExp(howeverWritten(word), 'iu'))
        const visible = await memories.visibleTo(owner, agentId)
        const found = visible.filter(({ content }) => wanted.every((word) => word.test(content)))
        const inBrief = (memory: Memory) => shortened(memory, MAX_LISTED_LENGTH)
        // Up to five hits are given whole, at most 5 × 6000 = 30,000 characters. From six on, each
        // is cut to 500 and the list to 100.
        const shown = found.length > MAX_WHOLE ? found.slice(0, MAX_LISTED).map(inBrief) : found
        // Spreading false adds nothing, so `more` and `note` appear only when they apply: 650 hits
        // give `more` for 550. Where no memory is visible at all, the empty list comes without a
        // note.
        return {
          memories: shown.map(memoryView),
          ...(found.length > MAX_LISTED && { more: texts.hidden(found.length - MAX_LISTED) }),
          ...(found.length === 0 && visible.length > 0 && { note: noneOf(visible.length) }),
        }
      },
    }),
  ]
}

/** Without this note, the model takes what it has searched under another name for something it was never told. */
function noneOf(total: number): string {
  return `没有找到包含这些词的记忆，但一共有 ${total} 条。可以换个说法、少用几个词再试，或者不填 search，全部列出来看。`
}

/**
 * Decides what is reported as new: a memory that is paused, or for which `isWatched` holds, counts
 * as not being in the prompts.
 */
function isActive(memory: Memory): boolean {
  return memory.enabled && !isWatched(memory)
}

import type { z } from 'zod'
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { redactText } from '#core/log/index.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { AgentRun } from './agent-run.ts'

const texts = zhCN.tasks

/**
 * A tool that may change the task. Its calls run one at a time, in their order, and each is a step of the timeline,
 * also one with wrong arguments: named `step` there, or by the tool's description up to where that turns to how the
 * model should use it. What goes wrong in it is its answer.
 */
export function ownTool<Schema extends z.ZodType>(
  run: AgentRun,
  { step, ...definition }: Parameters<typeof defineTool<Schema>>[0] & { step?: string },
): ToolDefinition {
  const tool = defineTool(definition)
  async function call(args: unknown) {
    if (run.outcome) return { paused: true, status: run.outcome.status, reason: texts.stopActing }
    await run.context.event('step', step ?? tool.description.replace(/[：。；].*/s, ''))
    try {
      return await tool.execute(args)
    } catch (failure) {
      const error = failure instanceof Error ? redactText(failure.message) : texts.toolError
      await run.context.event('error', texts.toolFailed(tool.name), error)
      return { error }
    }
  }
  return { ...tool, execute: (args) => run.ownCall(() => call(args)) }
}

/** An `ownTool` that answers arguments which it has had before, in any run of the task, with what it answered then. */
export function memoisedTool<Schema extends z.ZodType>(
  run: AgentRun,
  definition: Parameters<typeof defineTool<Schema>>[0],
): ToolDefinition {
  return ownTool(run, {
    ...definition,
    async execute(args) {
      const key = sha256Hex(`${definition.name}:${JSON.stringify(args)}`)
      const { operations = {} } = run.task.state
      if (key in operations) return operations[key]
      const result = await definition.execute(args)
      await run.saveState({ operations: { ...operations, [key]: result } })
      return result
    },
  })
}

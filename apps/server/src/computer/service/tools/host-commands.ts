/** Commands on the user's own computer. One that needs consent becomes a card, and runs when that is approved. */
import { z } from 'zod'
import { defineTool, type ToolDefinition } from '#chat/engine/tool.ts'
import { joined, noteOn } from '#chat/engine/written-back.ts'
import { AppError } from '#core/errors.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { type CommandInput, computerCommandSchema } from '../commands.ts'
import { checkCommand, executeOnce, keyedCommandSchema, onLocalClock } from './common.ts'
import type { Toolkit } from './toolkit.ts'

const texts = zhCN.computerHost.tools
const outsideSandbox = z.boolean().optional().describe(texts.outsideSandbox)
const runSchema = keyedCommandSchema.extend({ outsideSandbox })
const backgroundSchema = computerCommandSchema.omit({ timeoutSeconds: true }).extend({ outsideSandbox })
const runIdSchema = z.object({ runId: z.string().min(1) })

/** Why a task's and a chat turn's signal abort when the user stops them. One that has just finished ends no run. */
const STOPPED_BY_USER: unknown[] = ['cancel', 'cancelled']

export function runTool(kit: Toolkit): ToolDefinition {
  return defineTool({
    name: 'run_computer_command',
    description: texts.run,
    parameters: runSchema,
    async execute({ outsideSandbox: outside, ...command }) {
      const asked = await askUser(kit, command, `${kit.scope}:${command.operationId}`)
      return asked ?? executeOnce(kit, command, { outside })
    },
  })
}

export function backgroundTools(kit: Toolkit): ToolDefinition[] {
  const { computer, artifacts, owner, agentId, taskId, scope, signal, origin } = kit
  return [
    defineTool({
      name: 'run_command_background',
      description: texts.background,
      parameters: backgroundSchema,
      async execute({ command, cwd, outsideSandbox: outside }) {
        const key = `${scope}:background:${JSON.stringify([computer.commandCwd(cwd), command])}`
        const asked = await askUser(kit, { command, cwd, background: true }, key)
        if (asked) return asked

        const run = await computer.startBackground(owner, command, cwd, { outside, agentId })
        // It runs, with a card for its output or without.
        const card = await artifacts.followCommand(owner, run, origin).catch(() => undefined)
        const cancelled = STOPPED_BY_USER.includes(signal.reason) && (await computer.cancelCommand(owner, run.id))
        if (cancelled) return { artifactId: card?.id, ...onLocalClock(cancelled) }
        const message = joined(noteOn(command), texts.endsUnheard(run.id, !taskId))
        return { artifactId: card?.id, message, ...onLocalClock(run) }
      },
    }),
    defineTool({
      name: 'command_status',
      description: texts.commandStatus,
      parameters: runIdSchema,
      execute: async ({ runId }) => onLocalClock(await computer.commandStatus(owner, runId)),
    }),
    defineTool({
      name: 'cancel_command',
      description: texts.cancel,
      parameters: runIdSchema,
      async execute({ runId }) {
        const run = await computer.cancelCommand(owner, runId)
        return run && onLocalClock(run)
      },
    }),
  ]
}

/** The tool's answer for a command that needs consent; `undefined` for any other. Fails for one that mustn't run at all. */
async function askUser(kit: Toolkit, input: CommandInput & { background?: true }, key: string) {
  const { computer, confirm, owner, agentId, threadId, taskId } = kit
  const { command, background } = input
  checkCommand(computer, command)
  const { reason } = (await computer.needsApproval(command, input.cwd)) ?? {}
  if (!reason) return undefined

  const data = { command, cwd: computer.commandCwd(input.cwd), reason, agentId, threadId, taskId, background }
  const action = await confirm({ kind: 'computer.command', data }, key)
  // A key that was used before answers with the action of that time.
  if (action.kind !== 'computer.command' || !computer.sameCommand(owner, action.data, data)) {
    throw new AppError(zhCN.computerErrors.operationIdTaken, 409)
  }
  const { id: actionId, status, result, error } = action
  if (status === 'succeeded') return { status, actionId, result }
  if (status !== 'awaiting_review' && status !== 'executing') return { status, actionId, error }
  return { status: 'waiting_approval', actionId, message: zhCN.policy.awaitingReview(reason) }
}

/** The policy hook: Codex posts to it before every use of a tool, and when it wants to end its turn. */
import { z } from 'zod'
import { redactText } from '#core/log/index.ts'
import { maybe } from '#core/util/schema.ts'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { commandSchema } from '../protocol.ts'
import type { Approvals } from './approvals.ts'
import type { Gate } from './gate.ts'
import { changesOfPatch } from './rules.ts'
import type { RunScope } from './scope.ts'

interface HookServices extends Pick<RunScope, 'signal' | 'options'> {
  approvals: Pick<Approvals, 'awaitToolApprovals'>
  gate: Pick<Gate, 'decide'>
  /** Ends the run. */
  fail(error: unknown): void
}

const payloadSchema = z.object({
  hook_event_name: z.string(),
  tool_name: maybe(z.string()),
  tool_input: maybe(z.record(z.string(), z.unknown())),
  tool_use_id: maybe(z.string()),
  cwd: maybe(z.string()),
  // The thread of an agent that Codex has started for a part of its work.
  agent_id: maybe(z.string()),
  last_assistant_message: maybe(z.string()),
  // Codex has been kept from ending this turn before.
  stop_hook_active: maybe(z.boolean()),
})

type Payload = z.output<typeof payloadSchema>

/**
 * May wait for the user, and Codex with it. A check that fails refuses the tool, and fails the run. A Codex that only
 * wanted to end its turn can't make sense of the refusal, and ends it.
 */
export async function answerHook(services: HookServices, body: string): Promise<object> {
  try {
    return await check(services, body)
  } catch (error) {
    services.fail(error)
    return deny(redactText(messageOf(error)))
  }
}

async function check(services: HookServices, body: string): Promise<object> {
  const { signal, options, approvals } = services
  const payload = payloadSchema.parse(JSON.parse(body))
  const waitedFor = signal.aborted ? 0 : await approvals.awaitToolApprovals()
  if (payload.hook_event_name !== 'Stop') return beforeToolUse(services, payload)

  if (signal.aborted) return { continue: false }
  if (waitedFor > 0) return goOn('本轮审批已有结果。读原工具结果向用户交付，不要重复执行。')
  const { last_assistant_message: words = '', stop_hook_active: wasKept = false } = payload
  const isUnheard = words.trim() !== '' && options.chatTurn?.isHeard?.() === false
  return isUnheard && !wasKept ? goOn(zhCN.models.unheard) : {}
}

function goOn(reason: string): object {
  return { decision: 'block', reason }
}

async function beforeToolUse({ signal, options, gate }: HookServices, payload: Payload): Promise<object> {
  if (signal.aborted) return STOPPED
  if (!options.shouldContinue()) return deny('本轮任务已结束。')

  const { tool_name: tool = '', tool_input: input = {}, tool_use_id: itemId, cwd, agent_id: threadId } = payload
  const members = ['command', 'cmd'].filter((name) => input[name])
  const [given = '', other = given] = members.map((name) => input[name])
  const isPatch = tool === 'apply_patch'
  // Tools behind MCP, ours among them, ask for consent themselves.
  if (tool.startsWith('mcp__') || !(given || isPatch)) return preToolUse({})

  // Only one of the two commands is judged, and the other might be the one that runs.
  if (other !== given) return deny('一次调用只能带一条命令。')
  const { data: command } = commandSchema.safeParse(given)
  if (command === undefined) return deny('无法识别这条命令，没有执行。')

  const changes = isPatch ? changesOfPatch(command) : undefined
  const decision = await gate.decide({ itemId, threadId, command, cwd, changes, rewritable: typeof given === 'string' })
  if (!decision.allowed) return deny(decision.reason)
  if (signal.aborted) return STOPPED
  if (decision.run === undefined) return preToolUse({})
  const updatedInput = { ...input, ...Object.fromEntries(members.map((name) => [name, decision.run])) }
  return preToolUse({ permissionDecision: 'allow', updatedInput })
}

const STOPPED = deny('用户已停止。')

function deny(reason: string): object {
  return preToolUse({ permissionDecision: 'deny', permissionDecisionReason: reason })
}

function preToolUse(output: object): object {
  return { hookSpecificOutput: { hookEventName: 'PreToolUse', ...output } }
}

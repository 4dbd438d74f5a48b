/** The tools that tasks share with the chat. Their families make them; a task gives them its own rules. */
import type { AgentProfile } from '#chat/agents/profile.ts'
import { orElse } from '#chat/engine/conversation/or-else.ts'
import { type FamilyContext, pieceOf, toolsOf } from '#chat/engine/conversation/tools/families.ts'
import type { ToolDefinition } from '#chat/engine/tool.ts'
import type { DesktopLease } from '#computer/desktop/lease.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { cardOf, waitingForCard } from '../tasks/connection-wait.ts'
import { agentOf } from '../tasks/types.ts'
import type { AgentRun } from './agent-run.ts'
import { notingCalls } from './call-notes.ts'
import { confirmation } from './confirmation.ts'
import type { TaskAgentServices } from './services.ts'

export interface SharedOffer {
  /** The computer's tools come before the task's own, and the others after them. */
  computer: ToolDefinition[]
  others: ToolDefinition[]
  /** What the families add to the system prompt. Each may be empty. */
  prompts: Record<'computer' | 'memory' | 'mcp' | 'skills', string>
}

const CARD_CHANGED = '这次任务的连接已取消或发生变化。'

export function familyContext(
  services: TaskAgentServices,
  run: AgentRun,
  { profile, vision }: { profile: AgentProfile; vision: boolean },
): FamilyContext {
  const { owner, context, task } = run
  const scope = `task:${task.id}`
  const confirm = confirmation(services, run)
  function refuseOnceSettled(): void {
    if (run.outcome) throw new Error(zhCN.tasks.stopActing)
  }
  return {
    owner,
    profile,
    agentId: agentOf(task),
    threadId: task.originThreadId,
    taskId: task.id,
    routineId: task.routineId,
    userMessageId: scope,
    userText: task.prompt,
    scope,
    vision,
    signal: context.signal,
    // A task waits for one card. Of a second from the same step it would never learn the outcome, and might act twice.
    confirm: (proposal, key) =>
      run.inTurn(() => {
        refuseOnceSettled()
        return confirm(proposal, key)
      }),
    async before() {
      refuseOnceSettled()
      await context.guard()
    },
    onWaiting: ({ id }, installationId) =>
      run.inTurn(async () => {
        if (run.outcome) return
        const card = await cardOf(services.store, owner, task, id)
        if (!card || card.state === 'cancelled') throw new Error(CARD_CHANGED)
        await run.save({ state: waitingForCard(run.task.state, card, installationId) })
        run.settle({ status: 'waiting_input', question: card.reason })
      }),
  }
}

export async function sharedTools(
  services: TaskAgentServices,
  run: AgentRun,
  given: FamilyContext,
  desktop: DesktopLease,
): Promise<SharedOffer> {
  const { computer, routines, skills, extensions, connections, memory, conversations, mcp } = services.families()
  const [computerTools, others, computerPrompt, memoryPrompt, mcpPrompt, skillsPrompt] = await Promise.all([
    toolsOf(computer, given),
    Promise.all([
      toolsOf(skills, given),
      toolsOf(extensions, given),
      toolsOf(connections, given),
      // No page shows what a task does to its lessons.
      toolsOf(memory, { ...given, onSaved() {}, onForgotten() {} }),
      toolsOf(conversations, given),
      // "What reminders do I have today?", asked each morning.
      run.task.routineId ? toolsOf(routines, given) : [],
      desktop.tools({
        ...given,
        event: (kind, name, detail) =>
          run.context.event(kind, kind === 'step' ? name : zhCN.tasks.toolFailed(name), detail),
      }),
      orElse([], 'MCP tools', () => mcp.tools(given)),
    ]),
    pieceOf(computer, given),
    pieceOf(memory, given),
    orElse('', 'MCP instructions', () => pieceOf(mcp, given)),
    pieceOf(skills, given),
  ])
  const noting = notingCalls(run)
  // The guard isn't left to the families: some have no effect that a chat would need to hold back.
  const guarded = (tool: ToolDefinition): ToolDefinition => {
    const { execute } = noting(tool)
    return { ...tool, execute: (args) => run.sharedCall(given.before().then(() => execute(args))) }
  }
  return {
    computer: computerTools.map(guarded),
    others: others.flat().map(guarded),
    prompts: { computer: computerPrompt, memory: memoryPrompt, mcp: mcpPrompt, skills: skillsPrompt },
  }
}

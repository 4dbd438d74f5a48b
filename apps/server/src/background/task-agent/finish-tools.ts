/** The two ways in which a model ends its run: by asking the user, and by delivering. */
import { z } from 'zod'
import type { ToolDefinition } from '#chat/engine/tool.ts'
import { captureCompletion } from '#computer/desktop/completion.ts'
import type { DesktopLease } from '#computer/desktop/lease.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { withoutCard } from '../tasks/connection-wait.ts'
import { saveResult } from '../tasks/results.ts'
import { finish } from '../tasks/run.ts'
import { agentOf } from '../tasks/types.ts'
import type { AgentRun } from './agent-run.ts'
import { ownTool } from './own-tool.ts'
import type { TaskAgentServices } from './services.ts'

const askParameters = z.object({ question: z.string().min(1).max(2000) })
const finishParameters = z.object({ summary: z.string().min(1).max(8000) })
type FinishArguments = z.output<typeof finishParameters> & { isOver?: boolean }
const CODE_SPAN = /(`[^`\n]*`)/
/** Before a small letter it may begin a folder's or a formula's name, as in `D:\nas` and `$a \neq b$`. */
const ESCAPED_BREAK = /(?:\\r)?\\n(?![a-z])/g

export function finishTools(services: TaskAgentServices, run: AgentRun, desktop: DesktopLease): ToolDefinition[] {
  const { until } = run.task
  const tools = [
    ownTool(run, {
      name: 'ask_user',
      description: zhCN.tasks.tools.askUser,
      step: zhCN.tasks.asking,
      parameters: askParameters,
      async execute({ question }) {
        await run.save({ state: withoutCard(run.task.state) })
        run.settle({ status: 'waiting_input', question })
        return { paused: true, question }
      },
    }),
    ownTool(run, {
      name: 'finish_task',
      description: zhCN.tasks.tools.finishTask,
      step: zhCN.tasks.delivering,
      // `isOver` is asked only of a routine with an end: no slip of a model may end a daily reminder.
      parameters: until
        ? finishParameters.extend({ isOver: z.boolean().describe(zhCN.tasks.tools.isOver(until)) })
        : finishParameters,
      async execute({ isOver, ...args }: FinishArguments) {
        const summary = unescapedLines(args.summary) + (await captureLastPicture(services, run, desktop))
        const { id: taskId, title, evidence } = run.task
        const content = { kind: 'report', title, summary, data: { evidence } } as const
        const origin = { key: 'final', taskId, agentId: agentOf(run.task) }
        await run.addArtifact((await saveResult(services.store, run.owner, content, origin)).id)
        run.settle({ ...(await finish(run.task, run.context, summary)), isOver })
        return { complete: true }
      },
    }),
  ]
  // An earlier call of the same step may be about to ask for consent, which a run that has ended would refuse it.
  return tools.map((tool) => ({
    ...tool,
    execute(args) {
      run.holdBackOwnCalls()
      return tool.execute(args)
    },
  }))
}

/** Some models escape their line breaks twice. One such escape alone, or one in code, may be meant as it stands. */
export function unescapedLines(text: string): string {
  const pieces = text.split(CODE_SPAN)
  const isProse = (index: number) => index % 2 === 0
  const escapes = pieces.flatMap((piece, index) => (isProse(index) && piece.match(ESCAPED_BREAK)) || [])
  if (text.includes('\n') || escapes.length < 2) return text
  return pieces.map((piece, index) => (isProse(index) ? piece.replace(ESCAPED_BREAK, '\n') : piece)).join('')
}

/** Keeps the last picture of a run that has worked on the desktop. Answers what the summary has to add. */
async function captureLastPicture({ artifacts }: TaskAgentServices, run: AgentRun, desktop: DesktopLease) {
  if (!desktop.pageFor() && !desktop.windowFor()) return ''
  const { id: taskId, originThreadId: threadId = null } = run.task
  const origin = { agentId: agentOf(run.task), threadId, taskId }
  const completionScreenshot = await captureCompletion(desktop, artifacts, run.owner, origin)
  await run.saveState({ completionScreenshot })
  return completionScreenshot.status === 'saved' ? '' : `\n\n最终截图未能生成：${completionScreenshot.reason}`
}

/**
 * Carries out an open-ended task with a model. A run ends when a tool finishes the task or makes it wait; words alone
 * are never taken for success. All that outlives the run is written into the task as it happens.
 */
import { type AgentProfile, defaultAgentProfile } from '#chat/agents/profile.ts'
import { fixedTokens } from '#chat/engine/conversation/fit-history.ts'
import { BACKGROUND_WAITS_MS, modelLoopAgent } from '#chat/engine/model-loop/index.ts'
import { toolsFor } from '#chat/engine/tool-registry.ts'
import type { ResolvedModel } from '#chat/models/profile.ts'
import type { DesktopLease } from '#computer/desktop/lease.ts'
import { backgroundFailure, redactText } from '#core/log/index.ts'
import { usageRecorder } from '#core/usage/usage.ts'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { GOALS } from '../goals/types.ts'
import { withoutCard } from '../tasks/connection-wait.ts'
import type { RunResult, TaskRunner } from '../tasks/run.ts'
import { agentOf, type Task, type TaskState } from '../tasks/types.ts'
import { AgentRun } from './agent-run.ts'
import { runTask } from './driver.ts'
import { finishTools } from './finish-tools.ts'
import { foldingOf } from './folding.ts'
import { firstInput, taskPrompt } from './prompt.ts'
import type { TaskAgentServices } from './services.ts'
import { familyContext, sharedTools } from './shared-tools.ts'
import { type SearchModel, workTools } from './work-tools.ts'

/** Who does the work. */
interface Assignee {
  profile: AgentProfile
  model: ResolvedModel
  searchModel: SearchModel
}

const MAX_STEPS = 300
const FOLLOW_UP_STEPS = 2
const MAX_LAST_WORDS = 500
const MAX_OBSERVATIONS = 64
/** A reminder has its hour. After its failure, the chat's own model tells the user. */
const REMINDER_WAITS_MS = BACKGROUND_WAITS_MS.slice(0, 2)

export function taskAgent(services: TaskAgentServices): TaskRunner {
  return async (owner, task, context) => {
    let assignee: Assignee
    try {
      assignee = await assigneeOf(services, owner, task)
    } catch (error) {
      // The user can set a model up, and then answer.
      return asking(redactText(messageOf(error)), task.state)
    }

    const run = new AgentRun(services.store, owner, task, context)
    const desktop = leaseDesktop(services, task)
    let ending: 'complete' | 'cancelled' | 'error' = 'error'
    try {
      const words = await work(services, run, assignee, desktop).finally(() => run.end())
      if (run.outcome?.status === 'waiting_approval') await keepBrowserReview(run, desktop)
      ending = 'complete'
      if (run.outcome) return run.outcome.status === 'succeeded' ? withoutNotes(run.outcome, run) : run.outcome
      const question = zhCN.proactive.unconfirmed(run.excerpt(words.trim(), MAX_LAST_WORDS))
      return asking(question, { ...run.task.state, lastUpdate: words })
    } finally {
      await desktop
        .release(context.signal.aborted ? 'cancelled' : ending)
        .catch((error) => backgroundFailure('browser run cleanup', error, true))
    }
  }
}

async function assigneeOf({ agents, models }: TaskAgentServices, owner: string, task: Task): Promise<Assignee> {
  const profile = (await agents.get(owner, agentOf(task))) ?? defaultAgentProfile()
  const resolve = (role: 'task' | 'search') => models.resolve(owner, role, profile.modelRoleOverrides[role])
  const { profiles, roles } = await models.settings(owner)
  if (profiles.length === 0) throw new Error(zhCN.tasks.modelRequired)
  return { profile, model: await resolve('task'), searchModel: roles.search ? () => resolve('search') : undefined }
}

/** After an approval, the run gets back the desktop run that has waited for it, with its tabs. */
function leaseDesktop({ desktop }: TaskAgentServices, task: Task): DesktopLease {
  const { id, leaseId, originThreadId: threadId, state } = task
  const agentId = agentOf(task)
  const target = threadId ? { threadId, agentId } : undefined
  return desktop.lease(agentId, `task:${id}:${leaseId}`, target, state.approvalActionId ? [state.approvalActionId] : [])
}

/** Answers with what the model has written. */
async function work(services: TaskAgentServices, run: AgentRun, assignee: Assignee, desktop: DesktopLease) {
  const { profile, model, searchModel } = assignee
  const { owner, task } = run
  const given = familyContext(services, run, { profile, vision: model.profile.vision })
  const shared = await sharedTools(services, run, given, desktop)
  const finishing = finishTools(services, run, desktop)
  const own = [...workTools(services, run, searchModel), ...finishing]
  const tools = toolsFor('task', [...shared.computer, ...own, ...shared.others])

  const carriedOut = await services.taskActions.carriedOut(owner, task)
  const goal = task.goalId ? await services.store.get(owner, GOALS, task.goalId) : undefined
  const input = firstInput(task)
  const whose = { owner, agentId: given.agentId, taskId: task.id }
  const prompt = taskPrompt(profile, { ...task, carriedOut, goal }, tools, shared.prompts)
  const folding = await foldingOf(services, run, input, {
    profile,
    chat: model,
    fixedTokens: fixedTokens(prompt, tools),
  })
  const loop = {
    model,
    prompt,
    shouldContinue: () => !run.outcome,
    retryWaitsMs: task.runsOnce ? REMINDER_WAITS_MS : BACKGROUND_WAITS_MS,
    onUsage: usageRecorder(services.usage, { ...whose, runId: input.runId, profile: model.profile }, 'task usage'),
    native: { ...whose, confirm: given.confirm },
  }
  return runTask(
    modelLoopAgent({ ...loop, ...folding, tools, maxSteps: MAX_STEPS, stepLimitNote: zhCN.chat.stepLimit }),
    () => modelLoopAgent({ ...loop, tools: toolsFor('task', finishing), maxSteps: FOLLOW_UP_STEPS }),
    input,
    {
      signal: given.signal,
      settled: () => run.outcome !== undefined,
      onText: (piece) => run.noteProgress(piece),
      onCall: (tool) => run.called.add(tool),
    },
  )
}

/** Keeps what was read, so that the run after the approval needn't read the same pages again. */
async function keepBrowserReview(run: AgentRun, desktop: DesktopLease): Promise<void> {
  const page = desktop.pageFor()
  if (!page) return
  const earlier = run.task.state.browserReview?.observations ?? []
  const observations = [...earlier, ...desktop.progress()].slice(-MAX_OBSERVATIONS)
  const { url, title, tabId, text: observation } = page
  await run.saveState({ browserReview: { url, title, tabId, observation, observations } })
}

/** Drops the notes of the task's calls: nobody goes on from a task that is done, and pages are sent its state. */
function withoutNotes(outcome: RunResult, { task, called }: AgentRun): RunResult {
  const { calls, ...state } = task.state
  const onlyWords = task.attempts === 1 && [...called].every((tool) => tool === 'finish_task')
  return { ...outcome, state: onlyWords ? { ...state, onlyWords } : state }
}

function asking(question: string, state: TaskState): RunResult {
  return { status: 'waiting_input', question, state: withoutCard(state) }
}

/** What the model is told of its task. A later run learns from it what the earlier ones have done. */
import { randomUUID } from 'node:crypto'
import type { AgentProfile } from '#chat/agents/profile.ts'
import type { RunInput } from '#chat/engine/agent.ts'
import { browsingNote, promptOf } from '#chat/engine/prompt.ts'
import type { ToolDefinition } from '#chat/engine/tool.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { Goal } from '../goals/types.ts'
import type { CarriedOut } from '../tasks/actions.ts'
import { type Task, taskAnswers } from '../tasks/types.ts'
import { noteInWords } from './call-notes.ts'
import type { SharedOffer } from './shared-tools.ts'

/**
 * What `taskPrompt` needs beyond the task's own record. The caller gathers it beforehand, so
 * building the prompt reads no store.
 */
interface Background {
  /**
   * Also holds actions still executing or with an unknown outcome, so the model is warned of a
   * mail that may have gone out.
   */
  carriedOut: CarriedOut[]
  /** The goal that the task serves. */
  goal?: Goal
}

const { tasks: texts, chat, desktop } = zhCN

/** Follows from the tools that are really offered. */
export function taskPrompt(
  profile: AgentProfile,
  { state, evidence, artifactIds, asksBeforeSending, carriedOut, goal }: Task & Background,
  tools: readonly ToolDefinition[],
  prompts: SharedOffer['prompts'],
): string {
  // Goes by the tool's exact name, so renaming a tool silently drops its advice from the prompt.
  const offers = (name: string) => tools.some((tool) => tool.name === name)
  const hasDesktop = tools.some(({ name }) => name.startsWith('cu_'))
  // `JSON.stringify` leaves out a key that is undefined, so without earlier actions the model sees
  // no empty list.
  const alreadyCarriedOut = carriedOut.length > 0 ? carriedOut : undefined
  // These are joined without a separator, so each piece has to bring its own line breaks. A false,
  // undefined or empty one drops out.
  const pieces = [
    texts.system(profile.name, browsingNote(tools, texts.readWebNote)),
    offers('prepare_email') && (asksBeforeSending ? texts.proposeActions : texts.prepareActions) + chat.writeMail,
    chat.channels,
    offers('prepare_email') && !asksBeforeSending && chat.mailChannel,
    prompts.computer,
    hasDesktop && desktop.instructions,
    offers('search_web') && chat.search,
    `\n${prompts.memory}\n`,
    texts.personalContext(
      JSON.stringify({
        goal: goal && inWords(goal),
        priorState: { ...state, calls: state.calls?.map(noteInWords) },
        evidence,
        artifacts: artifactIds,
        alreadyCarriedOut,
      }),
    ),
    prompts.mcp,
  ]
  // Joined by line breaks, unlike the pieces above. `approvalResult` is compared with undefined,
  // so a result of null or false still brings its advice.
  return [
    promptOf(profile, pieces.filter(Boolean).join(''), prompts.skills),
    hasDesktop && desktop.taskCompletionInstructions,
    chat.now(new Date()),
    state.calls && texts.earlierCalls,
    state.approvalResult !== undefined && texts.resumeAfterApproval,
  ]
    .filter(Boolean)
    .join('\n')
}

/**
 * Passes on only what the model can use: of each milestone, its title and whether it is done.
 */
function inWords({ title, description, milestones }: Goal) {
  return { title, description, milestones: milestones.map(({ title, done }) => ({ title, done })) }
}

/** One message: what the user has asked for, and all that they have answered since. */
export function firstInput({ id, prompt, state }: Task): RunInput {
  // An answer without a question is something the user added unasked, and gets its own wording.
  const answers = taskAnswers(state).map(({ question, answer }) =>
    question ? texts.youAsked(question, answer) : texts.moreAnswer(answer),
  )
  // The answers are appended to the prompt, so the loop begins with a single user message. Its id
  // is new on each call.
  const messages: RunInput['messages'] = [{ id: randomUUID(), role: 'user', content: prompt + answers.join('') }]
  return { threadId: id, runId: randomUUID(), messages, state: {}, tools: [], context: [], forwardedProps: {} }
}

import { randomUUID } from 'node:crypto'
import { EventType } from '@ag-ui/core'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { codexAgent } from '../../codex/agent/index.ts'
import type { ChatMessage } from '../../messages/types.ts'
import type { ResolvedModel } from '../../models/profile.ts'
import { type Agent, REPLIED, type RunContext, RunError, type RunInput } from '../agent.ts'
import { modelHistory } from '../model-history.ts'
import type { Answer } from './answer.ts'
import { modelFailure } from './failure.ts'
import { ModelCalls, type Question } from './model-calls.ts'
import { Repetition } from './repetition.ts'
import { stateSection } from './state.ts'
import { Toolbox } from './toolbox.ts'
import type { LoopOptions } from './types.ts'

/**
 * An agent that asks a model, runs the tools it calls and asks again, until the model answers without a call.
 * A tool that fails doesn't end the run: the model reads why. Any other failure rejects with a `RunError`.
 * However a run ends, its usage has been reported by then.
 */
export function modelLoopAgent(options: LoopOptions): Agent {
  return {
    async run(input, run) {
      try {
        const { model } = options
        if (model instanceof Error) throw model
        if (model.service === 'codex') await codexAgent(model, options).run(input, run)
        else await runLoop(model, options, input, run)
      } catch (error) {
        throw modelFailure(error)
      }
    },
  }
}

async function runLoop(model: ResolvedModel, options: LoopOptions, input: RunInput, run: RunContext): Promise<void> {
  const { maxSteps, stepLimitNote, chatTurn } = options
  const { userWaits = false, isHeard } = chatTurn ?? {}
  const system = systemText(options.prompt, input)
  const toolbox = new Toolbox(options.tools, input, run, model.profile)
  const calls = new ModelCalls(model, options, input, run)
  const repetition = new Repetition()
  let messages = modelHistory(input.messages)
  /** Reminds the model, for one step, of what the user is waiting to hear. */
  let note = chatTurn?.resultOwed ? zhCN.chat.unreportedResult : ''
  let goesOn = true

  try {
    for (let step = 0; goesOn && step < maxSteps; step++) {
      const question = { system, note, messages, tools: toolbox.offered }
      const answer = isHeard
        ? await askToSend(calls, question, isHeard)
        : await (step === 0 && userWaits ? askForWords(calls, question) : calls.ask(question))
      const isReply = chatTurn && answer.calls.length === 0 && answer.text.trim()
      if (isReply) run.emit({ type: EventType.CUSTOM, name: REPLIED, value: {} })
      const results = answer.cut ? toolbox.refuse(answer.calls, zhCN.models.callCut) : await toolbox.run(answer.calls)
      messages = [...messages, ...answer.messages, ...results]
      note = chatTurn && !isHeard && step === 0 && !answer.spokeFirst ? zhCN.chat.acknowledgeTools : ''

      const waitsForPage = results.length < answer.calls.length
      goesOn = results.length > 0 && !waitsForPage && options.shouldContinue()
      if (repetition.isEndless(answer.calls, results)) break
    }

    if (goesOn && stepLimitNote !== undefined) {
      await calls.ask({ system: `${system}\n\n${zhCN.chat.stepLimitSummary}`.trim(), note, messages })
      throw new RunError(stepLimitNote, 'OV-MODEL-STEP_LIMIT')
    }
  } finally {
    await calls.settle()
  }
}

/** Now and then a model answers with neither a word nor a call. Asked once more, it mostly speaks. */
async function askForWords(calls: ModelCalls, question: Question): Promise<Answer> {
  const isBlank = (answer: Answer) => answer.calls.length === 0 && !answer.text.trim()
  const first = await calls.ask(question)
  const answer = isBlank(first) ? await calls.ask(question) : first
  if (isBlank(answer)) throw new Error('模型两次都没有回答。')
  return answer
}

/** A model may answer in plain words where the user hears only what it sends. Once it is told, it can still send them. */
async function askToSend(calls: ModelCalls, question: Question, isHeard: () => boolean): Promise<Answer> {
  const answer = await calls.ask(question)
  if (answer.calls.length > 0 || !answer.text.trim() || isHeard()) return answer
  const reminder: ChatMessage = { id: randomUUID(), role: 'user', content: zhCN.models.unheard }
  return calls.ask({ ...question, messages: [...question.messages, ...answer.messages, reminder] })
}

function systemText(prompt: string, { context, state }: RunInput): string {
  const items = context.map(({ description, value }) => `${description}:\n${value}\n`).join('')
  return prompt + (items && zhCN.tasks.contextHeader + items) + stateSection(state)
}

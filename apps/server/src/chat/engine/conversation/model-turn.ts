import { EventType } from '@ag-ui/core'
import { usageRecorder } from '#core/usage/usage.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { resolveApprovalReceipts } from '../../actions/receipts.ts'
import { RESULT_OWED } from '../../threads/types.ts'
import type { RunContext, RunInput } from '../agent.ts'
import { confirmAction } from '../confirm.ts'
import { relevantHistory } from '../model-history.ts'
import { BACKGROUND_WAITS_MS, modelLoopAgent, stateSection, stateTools } from '../model-loop/index.ts'
import { fitHistory, fixedTokens } from './fit-history.ts'
import type { AgentModels } from './models.ts'
import { orElse } from './or-else.ts'
import type { ConversationServices } from './services.ts'
import { systemPrompt } from './system-prompt.ts'
import { mayHandOn } from './tools/agents.ts'
import { chatTools } from './tools/index.ts'
import { ownWordsOf, type ToolTurn, type Turn, userJustSpoke } from './turn.ts'
import { turnContext, withTurnContext } from './turn-context.ts'

const CHAT_MAX_STEPS = 5000

/** The one tool of a page that the model is told of. */
const PAGE_TOOL = 'open_workspace'

interface ModelTurnOptions {
  models: AgentModels
  /** The run that the turn's usage is counted under. */
  usageRunId: string
  /** The user's message stands for a click on a choice panel. */
  clicked: boolean
  emit: RunContext['emit']
}

/**
 * Gathers tools, prompt and history, runs the model loop over them, and answers with all that the model has said.
 * It goes without whatever only adds to a turn (see `orElse`), and fails when the loop or any other read does.
 */
export async function modelTurn(
  services: ConversationServices,
  turn: Turn,
  input: RunInput,
  { models, usageRunId, clicked, emit }: ModelTurnOptions,
): Promise<string> {
  const { store, actions, history, usage } = services
  const { owner, agentId, threadId, signal } = turn
  const { chat } = models
  let waitingForUser = false
  let sent = false
  const handsOn = userJustSpoke(input) || (await mayHandOn(store, turn))
  const toolTurn = forTools(services, turn, input, {
    chat,
    clicked,
    handsOn,
    onWaiting() {
      waitingForUser = true
    },
    onSent() {
      sent = true
    },
  })

  // The user waits for the first word: whatever has to be read is read side by side.
  const [offer, context, approvals, lastTurn] = await Promise.all([
    chatTools(services, toolTurn, input.forwardedProps, models),
    turnContext(services, toolTurn, input.context),
    orElse([], 'chat approval receipts', () => actions.chatActions(owner, threadId)),
    store.get(owner, RESULT_OWED, threadId),
  ])
  signal.throwIfAborted()

  const prompt = systemPrompt(turn.profile, offer, services.choices?.mode)
  const pageTools = input.tools.filter(({ name }) => name === PAGE_TOOL)
  const thread = relevantHistory(resolveApprovalReceipts(input.messages, approvals))
  const { messages, ...folding } = await fitHistory(history, turn, thread, {
    chat,
    fixedTokens: fixedTokens(prompt + context + stateSection(input.state), [
      ...pageTools,
      ...offer.tools,
      ...stateTools(input.state),
    ]),
  })
  signal.throwIfAborted()

  const profile = chat instanceof Error ? undefined : chat.profile
  const loop = modelLoopAgent({
    model: chat,
    prompt,
    tools: offer.tools,
    ...folding,
    maxSteps: CHAT_MAX_STEPS,
    // Nobody reads along there, and a lost connection would end the classmate's work.
    retryWaitsMs: services.classmates().isSent(threadId) ? BACKGROUND_WAITS_MS : [],
    stepLimitNote: zhCN.chat.stepLimit,
    shouldContinue: () => !waitingForUser,
    chatTurn: {
      resultOwed: lastTurn?.owed === true,
      userWaits: userJustSpoke(input),
      isHeard: turn.tellsResults ? () => sent : undefined,
    },
    onUsage: usageRecorder(usage, { owner, runId: usageRunId, agentId, threadId, profile }, 'chat usage'),
    native: { owner, agentId, confirm: toolTurn.confirm },
  })

  let answer = ''
  await loop.run(
    { ...input, messages: withTurnContext(messages, context, turn), tools: pageTools, context: [] },
    {
      signal,
      emit(event) {
        if (event.type === EventType.TEXT_MESSAGE_CONTENT || event.type === EventType.TEXT_MESSAGE_CHUNK) {
          answer += event.delta ?? ''
        }
        emit(event)
      },
    },
  )
  return answer
}

interface ToolTurnOptions extends Pick<ToolTurn, 'handsOn' | 'onWaiting' | 'onSent'> {
  chat: AgentModels['chat']
  clicked: boolean
}

function forTools(
  services: ConversationServices,
  turn: Turn,
  input: RunInput,
  { chat, clicked, ...own }: ToolTurnOptions,
): ToolTurn {
  const { owner, agentId, threadId, userMessageId, runId, signal } = turn
  // Codex waits in the tool for the user's decision. Any other model is told that the card is showing, and goes on.
  const waitsForDecision = !(chat instanceof Error) && chat.service === 'codex'
  const sent = services.classmates().isSent(threadId)
  const origin = { agentId, chat: { threadId, userMessageId, runId }, sent }
  return {
    ...turn,
    scope: `chat:${turn.key}`,
    vision: !(chat instanceof Error) && chat.profile.vision,
    ownWords: ownWordsOf(input, { sent, clicked }),
    confirm: confirmAction(services, owner, origin, waitsForDecision ? signal : undefined),
    before: async () => signal.throwIfAborted(),
    ...own,
  }
}

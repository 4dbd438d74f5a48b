/*
 * Builds the system prompt of a turn from prepared texts, picked by the tools on offer, the
 * prompts that come with them and the mode of the choice panels. A text about a tool goes in only
 * when that tool is there, so the model isn't told of what it can't call.
 */
import type { ZovPanel } from '@assistant/domain/zov'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { AgentProfile } from '../../agents/profile.ts'
import { browsingNote, promptOf } from '../prompt.ts'
import type { ToolOffer } from './tools/index.ts'
import { SEND_MESSAGE } from './tools/send-message.ts'

const { chat, desktop } = zhCN

/** Follows from the tools that are really offered, and holds nothing that changes from turn to turn. */
export function systemPrompt(profile: AgentProfile, { tools, prompts }: ToolOffer, choiceMode?: ZovPanel['mode']) {
  const offers = (name: string) => tools.some((tool) => tool.name === name)
  const hasDesktop = tools.some(({ name }) => name.startsWith('cu_'))
  // The order here is the order in the prompt. A condition that fails leaves a falsy entry, which
  // the filter drops before joining.
  const pieces = [
    chat.base,
    offers('search_mail') && chat.mail + chat.writeMail + chat.calendar,
    choiceMode && offers('present_choices') && choiceInstructions(choiceMode, offers('browse_web')),
    browsingNote(tools, chat.browse),
    chat.channels,
    offers('prepare_email') && chat.mailChannel,
    prompts.computer,
    hasDesktop ? desktop.instructions : prompts.desktopProblem,
    // In a result turn the user hears only what `send_message` says.
    hasDesktop && !offers(SEND_MESSAGE) && desktop.completionInstructions,
    offers('search_web') && chat.search,
    offers('send_to_agent') && chat.dispatch,
    prompts.mcp,
  ]
  // The skills are handed over separately and aren't among the joined pieces.
  return promptOf(profile, pieces.filter(Boolean).join(''), prompts.skills)
}

/**
 * Local mode has no browsing variant, so `canBrowse` counts only in the other modes.
 * `choicesFixed` closes both.
 */
function choiceInstructions(mode: ZovPanel['mode'], canBrowse: boolean): string {
  if (mode === 'local') return chat.choicesLocal + chat.choicesFixed
  return chat.choices + (canBrowse ? chat.choicesBrowse : chat.choicesNoBrowser) + chat.choicesEnd + chat.choicesFixed
}

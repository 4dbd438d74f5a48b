/*
 * Defines the tool with which an agent shows the user a panel of options, and guards what may go
 * into it. A call is checked against the schema, then against the service's mode, and in live mode
 * against the pages and mail read in the same turn; only then does the service create the panel.
 * The checks report by throwing, and `execute` turns what they throw into an error result for the
 * agent.
 */
import { MAX_ZOV_OPTIONS, type ZovToolResult, zovOptionSchema } from '@assistant/domain/zov'
import { z } from 'zod'
import { messageOf } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { defineTool, type ToolDefinition } from '../engine/tool.ts'
import type { OfferedOption, ZovService, ZovTurn } from './service.ts'

interface PresentChoicesOptions extends ZovTurn {
  signal: AbortSignal
  /** The turn's latest user message. */
  userMessage?: string
}

/**
 * Trims before it measures, so a text of nothing but spaces is refused as empty.
 */
const text = (max: number) => z.string().trim().min(1).max(max)

const { details, sources } = zovOptionSchema.shape
/** `details` and `sources` may be left out. Only a comparison can't do without them, and is told so. */
const offeredOption = zovOptionSchema
  .partial({ id: true })
  .extend({ details: details.default([]), sources: sources.default([]) })

/**
 * Unknown keys are refused. An empty `options` passes here, because a refinement may come without
 * any; `execute` refuses it in the other case.
 */
const parameters = z.strictObject({
  message: text(2000),
  context: text(8000),
  title: text(200),
  control: z.enum(['clarification', 'comparison']),
  multiple: z.boolean().optional(),
  options: z.array(offeredOption).max(MAX_ZOV_OPTIONS),
  mailThreadId: text(500).optional(),
  refinementPanelId: text(200).optional(),
})

/** A message this long wasn't written for the model. */
const TECHNICAL_MESSAGE_LENGTH = 300

/** Answers every failure as `{panel: null, error}`; only the turn's abort is thrown. */
export function presentChoicesTool(zov: ZovService, options: PresentChoicesOptions): ToolDefinition {
  // What is left in `turn` is the key under which evidence is looked up; the signal and the user's
  // message go their own way.
  const { signal, userMessage, ...turn } = options
  return defineTool({
    name: 'present_choices',
    description: zhCN.chatTools.presentChoices,
    parameters,
    async execute(args): Promise<ZovToolResult> {
      signal.throwIfAborted()
      try {
        if (!args.refinementPanelId && args.options.length === 0) throw new Error(zhCN.server.choicesNeedOption)
        if (zov.mode === 'local' && args.control === 'comparison') throw new Error(zhCN.server.comparisonNeedsZov)
        if (zov.mode === 'live') await checkEvidence(zov, turn, args)
        // The `await` matters: without it a rejection from the service would skip the `catch`
        // below and reach the caller as a thrown error.
        return await zov.createPanel(turn, { ...args, userMessage }, signal)
      } catch (error) {
        // A failure caused by the abort must not be answered as an ordinary error, so the abort is
        // looked at first.
        signal.throwIfAborted()
        const message = messageOf(error)
        // A message of 299 characters goes to the agent as it is, one of 300 becomes the general
        // failure text.
        return { panel: null, error: message.length < TECHNICAL_MESSAGE_LENGTH ? message : zhCN.server.choicesFailed }
      }
    },
  })
}

/** A panel may only rest on what the agent has really read in this turn. */
async function checkEvidence(zov: ZovService, turn: ZovTurn, args: z.output<typeof parameters>): Promise<void> {
  const { mailThreadId, control, refinementPanelId, options } = args
  // Comes before the look at `control`, so a clarification about a mail needs that mail read as
  // well.
  if (mailThreadId && !(await zov.hasEvidence(turn, 'mail', mailThreadId))) throw new Error(zhCN.server.readMailFirst)
  if (control !== 'comparison') return
  // The returned sources aren't used; the call is there to reject when the earlier panel can't be
  // built upon.
  if (refinementPanelId) await zov.candidateSources(turn, refinementPanelId)
  else for (const option of options) await checkQuotes(zov, turn, option)
}

async function checkQuotes(zov: ZovService, turn: ZovTurn, { label, details, sources }: OfferedOption): Promise<void> {
  const pages: string[] = []
  for (const { title, url } of sources) {
    // A page never noted and one noted with empty text both become an empty string, and count as
    // unread.
    const page = comparable((await zov.evidenceText(turn, 'web', url)) ?? '')
    if (!page) throw new Error(zhCN.server.readSourceFirst(url))
    // A title has to stand on its own page, while the label and details below may come from any
    // page of the option.
    if (!page.includes(comparable(title))) throw new Error(zhCN.server.sourceTitleMissing(url))
    pages.push(page)
  }
  // Without sources there are no pages, so nothing is quoted and the option fails at its label.
  const isQuoted = (words: string) => pages.some((page) => page.includes(comparable(words)))
  if (!isQuoted(label)) throw new Error(zhCN.server.labelMissing(label))
  // `every` is true for an empty list, so missing details need this check of their own.
  if (details.length === 0) throw new Error(zhCN.server.detailNeeded(label))
  if (!details.every(isQuoted)) throw new Error(zhCN.server.detailMissing(label))
}

/**
 * Makes `Steel\n  Kettle` and `steel kettle` equal. Both sides of a comparison must go through it.
 */
function comparable(words: string): string {
  return words.replace(/\s+/g, ' ').toLowerCase()
}

/** Choice panels: the prepared answers under a reply, and the message by which the window reports a click. */
import { z } from 'zod'

export const MAX_ZOV_OPTIONS = 12
export const MAX_COMPARED_OPTIONS = 3

const id = z.string().trim().min(1).max(200)
const label = z.string().trim().min(1).max(200)
const candidateSetVersion = z.int().positive()

const areDistinct = (ids: readonly string[]) => new Set(ids).size === ids.length

const zovSourceSchema = z.strictObject({
  title: label,
  /** Web addresses only, as the window links to them. Never normalised: it must equal the address that was read. */
  url: z
    .string()
    .max(4096)
    .regex(/^https?:\/\/\S+$/),
})

export const zovOptionSchema = z.strictObject({
  id,
  label,
  details: z.array(z.string().trim().min(1).max(600)).max(4),
  sources: z.array(zovSourceSchema).max(5),
})

export const zovPanelSchema = z
  .strictObject({
    id,
    threadId: id,
    turnId: id,
    candidateSetVersion,
    type: z.enum(['clarification', 'comparison']),
    title: label,
    options: z.array(zovOptionSchema).min(1).max(MAX_ZOV_OPTIONS),
    selectedId: id.optional(),
    /** What the user chose on the panel that this one refines. */
    preferredId: id.optional(),
    multiple: z.boolean().optional(),
    mode: z.enum(['sample', 'live', 'local']),
  })
  .superRefine(({ type, options, selectedId, preferredId, multiple }, context) => {
    const fail = (field: string, message: string) => context.addIssue({ code: 'custom', path: [field], message })
    const ids = options.map((option) => option.id)

    if (!areDistinct(ids)) fail('options', 'Duplicate option ID')
    if (type === 'comparison') {
      if (options.some(({ sources }) => sources.length === 0)) fail('options', 'Comparison options need sources')
      if (options.length > MAX_COMPARED_OPTIONS) fail('options', 'Comparison panel can show at most three options')
      if (multiple) fail('multiple', 'Only a clarification panel can take several choices')
    }
    if (selectedId && !ids.includes(selectedId)) fail('selectedId', 'Selected option is missing')
    if (preferredId && !ids.includes(preferredId)) fail('preferredId', 'Preferred option is missing')
  })

/** The result of `present_choices`. No panel and no error: the agent should answer in words. */
export const zovToolResultSchema = z.strictObject({
  panel: zovPanelSchema.nullable(),
  error: z.string().max(600).optional(),
})

/** The user's choice. */
const zovActionSchema = z
  .strictObject({
    panelId: id,
    threadId: id,
    candidateSetVersion,
    optionId: id.optional(),
    optionIds: z.array(id).min(1).max(MAX_ZOV_OPTIONS).refine(areDistinct, 'Duplicate option ID').optional(),
    dismiss: z.literal(true).optional(),
  })
  .refine(
    ({ optionId, optionIds, dismiss }) =>
      [optionId, optionIds, dismiss].filter((one) => one !== undefined).length === 1,
    'A choice is one option, several options, or a dismissal',
  )

export type ZovOption = z.output<typeof zovOptionSchema>
export type ZovPanel = z.output<typeof zovPanelSchema>
export type ZovToolResult = z.output<typeof zovToolResultSchema>
export type ZovAction = z.output<typeof zovActionSchema>

/** Starts the user message that carries a choice. */
export const zovActionPrefix = '[Kelvarn choice] '

/** Writes a choice, for the window: the server only reads them. */
export function encodeZovAction(action: ZovAction): string {
  return zovActionPrefix + JSON.stringify(zovActionSchema.parse(action))
}

/** `undefined` for an ordinary message. After the prefix, what is no JSON or no choice throws. */
export function parseZovAction(text: string): ZovAction | undefined {
  if (!text.startsWith(zovActionPrefix)) return undefined
  return zovActionSchema.parse(JSON.parse(text.slice(zovActionPrefix.length)))
}

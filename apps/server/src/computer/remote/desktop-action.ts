/** One thing to do on the remote desktop. */
import { z } from 'zod'
import { head } from '#core/util/text.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'

/**
 * Coordinates start at 0, so the last valid point is (1279, 799).
 */
export const RESOLUTION = { width: 1280, height: 800 }
export const SCREEN_SIZE = `${RESOLUTION.width}x${RESOLUTION.height}`
export const DEFAULT_SCROLL_AMOUNT = 3
export const DEFAULT_WAIT_SECONDS = 1

const { computerErrors: errors, remoteComputer: texts } = zhCN

const fields = z.object({
  action: z.enum([
    ...(['screenshot', 'left_click', 'double_click', 'right_click', 'mouse_move'] as const),
    ...(['type', 'key', 'scroll', 'wait'] as const),
  ]),
  // No tuple: not every model provider takes the JSON schema of one.
  coordinate: z.array(z.int().min(0)).length(2).optional().describe(texts.point),
  text: z.string().min(1).max(1000).optional().describe(texts.text),
  scroll_direction: z.enum(['up', 'down', 'left', 'right']).optional(),
  scroll_amount: z.int().min(1).max(15).optional().describe(texts.scrollAmount),
  duration: z.number().min(0.1).max(10).optional().describe(texts.duration),
})

export type DesktopAction = z.output<typeof fields>

/**
 * An action has at most one required field here. Clicks have none, so they pass without a
 * coordinate.
 */
const NEEDED: Partial<Record<DesktopAction['action'], keyof DesktopAction>> = {
  mouse_move: 'coordinate',
  type: 'text',
  key: 'text',
  scroll: 'scroll_direction',
}

/**
 * The checks don't stop at the first refusal, so one call can report several fields.
 */
export const desktopActionSchema = fields.superRefine((given, context) => {
  const refuse = (field: string, message: string) => context.addIssue({ code: 'custom', path: [field], message })
  const needed = NEEDED[given.action]
  if (needed && given[needed] === undefined) refuse(needed, errors.needsField(given.action, needed))
  // Blanks only part the names: alone they would press nothing, and succeed.
  if (given.action === 'key' && /[^\w+ -]|^ +$/.test(given.text ?? '')) refuse('text', errors.keyNames)
  // A missing coordinate is read as (0, 0), which lies on the screen and so isn't refused here.
  const [x = 0, y = 0] = given.coordinate ?? []
  if (x >= RESOLUTION.width || y >= RESOLUTION.height) refuse('coordinate', errors.screenSize(SCREEN_SIZE))
})

/** "screenshot" and "wait" only look. */
export function sendsInput({ action }: DesktopAction): boolean {
  // Named by exception, so an action added to the enum counts as input until it is listed here.
  return action !== 'screenshot' && action !== 'wait'
}

/** Such as "desktop left_click (10, 20)". */
export function describeDesktopAction(given: DesktopAction): string {
  const { action, coordinate, text, scroll_direction: direction } = given
  // Quoting the text as JSON keeps its line breaks escaped, so the description stays on one line.
  // Defaults are filled in: a scroll down without an amount reads "desktop scroll down 3", a wait
  // without a duration "desktop wait 1s".
  const parts = [
    action,
    coordinate && `(${coordinate.join(', ')})`,
    text && JSON.stringify(head(text, 200)),
    direction && `${direction} ${given.scroll_amount ?? DEFAULT_SCROLL_AMOUNT}`,
    action === 'wait' && `${given.duration ?? DEFAULT_WAIT_SECONDS}s`,
  ]
  // Parts that don't apply are undefined or false and drop out. The point (0, 0) stays, since it
  // is already a string.
  return ['desktop', ...parts.filter(Boolean)].join(' ')
}

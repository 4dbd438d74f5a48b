/** The commands of `browser_call`, as manifest.json lists them. Each works only on a tab of the session. */
import { z } from 'zod'
import { evaluate } from '../page/evaluate.ts'
import type { Answer } from '../results.ts'
import { jsonSchema, type Operation, operation, type Steps, screenshot } from '../steps.ts'
import manifest from './manifest.json' with { type: 'json' }

/**
 * Accepts 12 and "12" alike, and `run` gets the number 12 in both cases. A string with a sign or a
 * space is refused.
 */
const tab_id = z.union([z.int(), z.string().regex(/^\d+$/)]).transform(Number)

/** The rest of the protocol reaches beyond the tab: to every site's cookies, local files and other tabs. */
const ALLOWED_CDP = /^(Network\.getResponseBody|(Runtime|Accessibility|DOM)\.(?!setFileInputFiles$)\w+)$/

function command<Shape extends z.ZodRawShape>(
  name: string,
  shape: Shape,
  run: (steps: Steps, args: z.infer<z.ZodObject<Shape>>) => Promise<Answer>,
): [string, Operation] {
  // The name ties the command to its manifest entry; without one the description is empty.
  return [name, operation(manifest.commands.find((listed) => listed.name === name)?.description ?? '', shape, run)]
}

const COMMANDS = new Map([
  command('get_documentation', { name: z.enum(['api']) }, async (): Promise<Answer> => ({ commands: VARIANTS })),

  command('navigate_tab_url', { tab_id, url: z.string() }, (steps, args) => steps.navigate(args.url, args.tab_id)),

  command('playwright_evaluate', { tab_id, expression: z.string(), arg: z.unknown().optional() }, (steps, args) => {
    const tab = steps.engine.tab(args.tab_id)
    return tab.step(async () => ({ value: await evaluate(tab, args.expression, args.arg) }))
  }),

  command(
    'tab_cdp_call',
    {
      tab_id,
      method: z.string(),
      params: z.looseObject({}).optional(),
      target: z.object({ sessionId: z.string() }).optional(),
    },
    (steps, { tab_id, method, params, target }) => {
      // The pattern covers the whole name: `DOM.getDocument` passes, while `DOM.setFileInputFiles`
      // and `Page.navigate` are stopped before the tab is looked up.
      if (!ALLOWED_CDP.test(method)) throw new Error(`不允许调用 ${method}。`)
      const tab = steps.engine.tab(tab_id)
      return tab.step(() => tab.send<Answer>(method, params, target?.sessionId))
    },
  ),

  command('tab_screenshot', { tab_id }, async (steps, args) => {
    const image = await steps.engine.tab(args.tab_id).step(screenshot)
    return { data: image.toString('base64'), mime_type: 'image/png' }
  }),

  command('tab_get_js_dialog', { tab_id }, async (steps, args) => ({
    dialog: steps.engine.tab(args.tab_id).dialog ?? null,
  })),

  command(
    'tab_handle_js_dialog',
    {
      tab_id,
      dialog_id: z.string(),
      action: z.enum(['accept', 'dismiss']).optional(),
      prompt_text: z.string().optional(),
    },
    async (steps, { tab_id, dialog_id, action, prompt_text }) => {
      const tab = steps.engine.tab(tab_id)
      // The schema leaves `action` optional, so its absence is answered here with a message naming
      // the two choices.
      if (!action) throw new Error('需要 action："accept" 或 "dismiss"。')
      // The ID must be that of the dialog open now. An answer meant for an earlier one, or sent
      // when none is open, fails and asks for another look.
      if (tab.dialog?.id !== dialog_id) throw new Error('没有这个对话框。请用 tab_get_js_dialog 重新查看。')
      steps.switchTo(tab_id)
      await tab.answerDialog(action === 'accept', prompt_text)
      return steps.act(undefined, async () => ({ handled: action }), { afterDialog: true })
    },
  ),
])

/**
 * Built from the finished map, so it has to come after it. `navigate_tab_url` gets a constant
 * `type` and requires `type`, `tab_id` and `url`.
 */
const VARIANTS = [...COMMANDS].map(([name, { description, input }]) => {
  const { properties, required = [] } = jsonSchema(input)
  const type = { type: 'string', const: name }
  return { type: 'object', description, properties: { type, ...properties }, required: ['type', ...required] }
})

export const COMMAND_SCHEMA = { type: 'object', properties: { type: { type: 'string' } }, anyOf: VARIANTS }

/**
 * `type` picks the command and is taken out, so the operation sees only its own arguments. An
 * unknown name throws at once instead of returning a rejected promise.
 */
export function runCommand(steps: Steps, { type, ...args }: { type: string }): Promise<Answer> {
  const found = COMMANDS.get(type)
  if (!found) throw new Error(`没有这个命令：${type}`)
  return found.run(steps, args)
}

/** The product host works the screen and comes from outside. The shell adds one tool to it: `computer_set_value`. */
import type { ToolResult } from '@assistant/browser-cu'
import { messageOf } from '@assistant/server/core/util/text'
import type { ScreenHost } from '../browser/with-browser.ts'

export interface ProductHost extends ScreenHost {
  /**
   * Without `core` the host still works, but `computer_set_value` stays listed and answers with an
   * error.
   */
  core?: { services: { settings: { update(patch: object): unknown }; computer: Computer } }
}

export interface Application {
  setActivationPolicy(policy: 'regular'): void
}

interface Computer {
  ensureUsable(): Promise<Driver>
  resolveElement(aim: object, windowKey: string): Promise<{ element: string }>
  /**
   * Resolves with what the step resolves with, so setValue gets the driver's answer through it.
   */
  mutex: { run<T>(step: () => Promise<T>): Promise<T> }
}

interface Driver {
  call(command: string, parameters: object): Promise<{ text?: string }>
  /**
   * Gives undefined when the answer has no structured part; setValue then reports the effect as
   * unknown.
   */
  structured(result: object): { effect?: string } | undefined
}

/**
 * `s0123abcd:4` is a token and goes to the driver as it is. A plain index such as `12` must be
 * resolved first.
 */
const ELEMENT_TOKEN = /^s[0-9a-f]{8}:[0-9]+$/

/**
 * `required` leaves out that either `element` or `label` is needed, so setValue checks that
 * itself.
 */
const SET_VALUE_TOOL = {
  name: 'computer_set_value',
  description:
    'Replace the whole value of a text field or document in an app, in the background, then read it back: succeeds only when the read-back matches. Use it to write or rewrite a whole text at once instead of computer_type. Aim at the field by label or element [N] of the latest computer_window snapshot.',
  inputSchema: {
    type: 'object',
    properties: {
      pid: {
        type: 'integer',
        description: 'Process id of the app (from computer_open_app / computer_window / computer_list_windows)',
      },
      window_id: { type: 'integer', description: 'Window id (from computer_window / computer_list_windows)' },
      element: {
        type: 'string',
        description: 'Aim at element [N] of the latest snapshot ("12"), or its element_token',
      },
      label: { type: 'string', description: 'Aim at the element with this label instead of element' },
      value: { type: 'string', description: 'The whole new value; it replaces what is there' },
    },
    required: ['pid', 'window_id', 'value'],
  },
}

export function withSetValue(host: ProductHost, application: Application): ProductHost {
  const { core } = host
  void core?.services.settings.update({ computer: { background: true } })
  // The hooks are bound because they would otherwise lose the host as their `this`. One that the
  // host lacks stays undefined, which withBrowser allows for.
  return {
    core,
    endRun: host.endRun?.bind(host),
    finish: host.finish?.bind(host),
    close: host.close?.bind(host),
    async list(agentId) {
      const listing = await host.list(agentId)
      return { ...listing, tools: [...listing.tools, SET_VALUE_TOOL] }
    },
    async call(agentId, tool, args) {
      if (tool === SET_VALUE_TOOL.name) {
        // setValue is async, so its argument errors arrive here as rejections too and become
        // results that the model can read and act on.
        return setValue(core?.services.computer, args).catch((error) => failure(messageOf(error)))
      }
      try {
        // The `await` matters: without it the `finally` would run while the host is still at work.
        return await host.call(agentId, tool, args)
      } finally {
        // The host may have taken our Dock icon and menu bar away.
        application.setActivationPolicy('regular')
      }
    },
  }
}

/**
 * Arguments are checked before the driver is asked for, so a malformed call never reaches the app.
 */
async function setValue(computer: Computer | undefined, args: Record<string, unknown>): Promise<ToolResult> {
  const { pid, window_id, value } = args
  // Null counts as left out, and a number is accepted: 12 becomes "12".
  const element = args.element == null ? undefined : String(args.element)
  const label = args.label ?? undefined
  // An empty string passes, and so empties the field.
  if (typeof value !== 'string') throw new Error('computer_set_value needs value (a string).')
  if (element === undefined && label === undefined) throw new Error('computer_set_value needs element or label.')
  if (!computer) throw new Error('桌面 CU 暂不可用')

  const driver = await computer.ensureUsable()
  // A label rules out the shortcut even when `element` is a token, since resolveElement must then
  // see both.
  const element_token =
    label === undefined && ELEMENT_TOKEN.test(element ?? '')
      ? element
      : (await computer.resolveElement({ pid, windowId: window_id, element, label }, `${pid}:${window_id}`)).element
  // Runs inside the host's mutex, so that it can't overlap with other steps taken there.
  const result = await computer.mutex.run(() => driver.call('set_value', { pid, window_id, element_token, value }))

  const effect = driver.structured(result)?.effect
  const target = label === undefined ? `element [${element}]` : `"${label}"`
  if (effect === 'confirmed') {
    // `length` counts UTF-16 units: "ok" gives 2, and so does a single emoji.
    const text = `Set ${target} to the new value (${value.length} characters) and read it back: it matches.`
    return { content: [{ type: 'text', text }] }
  }
  // Reported as a failure although the value may have arrived. The model is told to look first,
  // and the driver's own text follows where there is any.
  const doubt = `Sent the value to ${target}, but reading it back did not confirm it (effect: ${effect ?? 'unknown'}). Look at the window before going on.`
  return failure(result.text ? `${doubt}\n${result.text}` : doubt)
}

function failure(text: string): ToolResult {
  return { content: [{ type: 'text', text }], isError: true }
}

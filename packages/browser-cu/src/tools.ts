/** The tools that a model gets, each with what it does. */
import { z } from 'zod'
import { COMMAND_SCHEMA, runCommand } from './api/commands.ts'
import { clickOn } from './page/click.ts'
import { addTo, fillIn } from './page/fill.ts'
import { isWebAddress, keyCombination } from './page/input.ts'
import { jsonSchema, type Operation, operation, screenshot } from './steps.ts'

const n = z.int().describe('Element number: the index of an element in the latest page')
const tab = z.int().describe('Tab id from browser_tabs')
/**
 * `act` checks the document only when an id is given, and before the action runs, thus before a
 * number is looked up.
 */
const snapshot_id = z
  .string()
  .optional()
  .describe('snapshotId of the page that this step is planned on; the step is refused on another document')
/**
 * Screenshots have one pixel for each CSS pixel, so what is measured in the picture goes to the
 * mouse without conversion.
 */
const point = {
  x: z.number().describe('CSS pixels from the left of the screenshot'),
  y: z.number().describe('CSS pixels from the top of the screenshot'),
}

/**
 * Unit steps as [right, down], to be multiplied by the distance: `up` with 300 turns the wheel by
 * (0, -300).
 */
const WHEEL = { up: [0, -1], down: [0, 1], left: [-1, 0], right: [1, 0] } as const

/**
 * With an address this is an action, through `navigate`. Without one it only makes a tab current
 * and reads it, and doesn't load its page again.
 */
const open = operation(
  "Open a URL in the current task tab (or a new background tab with new_tab), or switch to one of this task's tabs by id. The tabs are in the user's Chrome, with their sign-ins. Returns the page: its text and its numbered elements.",
  {
    url: z.string().optional().describe('Address to open (https://… or a bare domain)'),
    new_tab: z.boolean().optional().describe('Open in a new background tab'),
    tab: tab
      .optional()
      .describe(
        "Without url: switch to this tab id from browser_tabs, or go on in the tab of an earlier turn (its page's tabId) as it stands, with all that was filled in",
      ),
  },
  (steps, { url, new_tab, tab }) => {
    // `tab` wins over `new_tab`, and that over the current tab; given `undefined`, `navigate`
    // creates a tab. An address of blanks counts as none, and `new_tab` alone is then not enough.
    if (url?.trim()) return steps.navigate(url, tab ?? (new_tab ? undefined : steps.engine.current))
    if (tab === undefined) throw new Error('browser_open 需要 url 或 tab。')
    // The switch comes first, since `read` takes whichever tab is current.
    steps.switchTo(tab)
    return steps.read()
  },
)

/** For approvals: whether anybody has done something on the page. No model is told of this argument. */
const with_touches = z.boolean().optional()

/**
 * Touches that were asked for are left out while the tab is unanswered, so their absence doesn't
 * mean that nobody touched the page.
 */
const read = operation(
  "Read the current page: URL, title, text, and the numbered elements that can be clicked or edited. Where several have the same name, 〔…〕 quotes the row of each. Colours aren't in the text: look with_image where they mean something.",
  { with_image: z.boolean().optional().describe('Also return a screenshot of the viewport'), with_touches },
  (steps, args) => steps.read({ withImage: args.with_image, withTouches: args.with_touches, wait: 'waitOn' }),
)

/** The user has approved the step as they were shown it. No model is told of this argument, which only adds a check. */
const approved = z.boolean().optional()

const click = operation('Click element n, then read the page again.', { n, snapshot_id, approved }, (steps, args) =>
  steps.act(args.snapshot_id, async (page, signal) => {
    // Looked up inside the step, after the snapshot check: with an id given, a number planned on
    // another document is refused before it can pick a wrong element.
    const target = await steps.observer.numbered(page, args.n)
    await clickOn(target, args.approved ?? false, signal)
    return { clicked: args.n, name: target.name }
  }),
)

const type = operation(
  'Focus element n and type text into it, in place of all that it has, with its formatting, pictures and links. With add, these stay. Use browser_key for Enter.',
  {
    n,
    text: z.string().describe('Text to type'),
    add: z
      .enum(['start', 'end'])
      .optional()
      .describe(
        'Keep what the element has, and put the text there: "end" for one more paragraph or list item, which begins with a line break; "start" for a reply above the quoted mail, which ends with one',
      ),
    snapshot_id,
  },
  (steps, args) =>
    steps.act(args.snapshot_id, async (page, signal) => {
      const target = await steps.observer.numbered(page, args.n)
      // Strictly `false` means that the field doesn't hold what was typed; any other outcome adds
      // no note.
      const holds = await (args.add ? addTo(target, args.text, args.add, signal) : fillIn(target, args.text, signal))
      const note = '页面改动或截短了输入的内容：看看这一格现在的 value。'
      // `typed` is the length of the given text in UTF-16 units, so one emoji may count as 2; it
      // says nothing of what the field holds. A mismatch is only a note here, whereas `setValue`
      // makes it an error.
      return { typed: args.text.length, name: target.name, ...(holds === false && { note }) }
    }),
)

const setValue = operation(
  'Replace the whole value of input, textarea or contenteditable n at once (works for React-controlled fields), then read it back. Its formatting, pictures and links are lost: browser_type with add keeps them.',
  { n, value: z.string().describe('The whole new value'), snapshot_id },
  (steps, { n, value, snapshot_id }) =>
    steps.act(snapshot_id, async (page, signal) => {
      const target = await steps.observer.numbered(page, n)
      const done = { matches: await fillIn(target, value, signal), name: target.name }
      // An `error` marks the whole result as failed, although the value has been written. As
      // nothing is thrown, `act` still adds the page that results.
      return done.matches === false ? { ...done, error: '已经写入，但读回的值不一样：页面改动或拒绝了它。' } : done
    }),
)

const select = operation(
  'Choose option(s) of native <select> n by value or visible text. For custom dropdowns click the items by number instead.',
  { n, values: z.array(z.string()).min(1).describe('Option values or texts'), snapshot_id },
  (steps, { n, values, snapshot_id }) =>
    steps.act(snapshot_id, async (page, signal) => {
      const { element, reader, name } = await steps.observer.numbered(page, n)
      // Both go in one object because `evaluate` hands over a single argument.
      const wanted = { element, values }
      // Asked beforehand because `selectOption` would wait for a missing option until its time
      // limit. One bad value stops the whole choice: with "a" there and "z" missing, this throws
      // and "a" isn't selected either.
      const lacking = await reader.evaluate((it, of) => it.unavailableOptions(of.element, of.values), wanted)
      if (!lacking) throw new Error(`编号 ${n} 不是原生下拉框；按编号点开它再点选项。`)
      const { missing, disabled } = lacking
      if (missing.length > 0) throw new Error(`编号 ${n} 里没有这些选项：${missing.join('、')}`)
      if (disabled.length > 0) throw new Error(`网页现在不让选：${disabled.join('、')}。没有选，原来的值没变。`)
      // Stands after the refusals and right before the selection, so a refused choice never gets
      // here.
      await reader.evaluate((it, field) => it.startFilling(field), element)
      return { selected: await element.selectOption(values, { signal }), name }
    }),
)

const key = operation(
  'Press a key or combination in the page, e.g. "Enter", "Escape", "Tab", "cmd+a", "shift+Tab", "ArrowDown".',
  { key: z.string().describe('Key name, with modifiers joined by +'), snapshot_id },
  (steps, args) =>
    steps.act(args.snapshot_id, async (page, signal) => {
      // The pattern below looks at the end of the combination, so "Shift+Enter" is checked just as
      // "Enter" is.
      const keys = keyCombination(args.key)
      // The safety policy has judged these two by the address of the last page.
      if (/(Enter|Space)$/.test(keys)) await steps.observer.requireLastAddress(page)
      // The last chance to stop: time may have passed in the address check, and the key press
      // isn't given the signal.
      signal.throwIfAborted()
      await page.keyboard.press(keys)
      return { pressed: args.key }
    }),
)

const scroll = operation(
  'Scroll the page (or inside element n) by a distance in a direction; default 600px down. Then reads the page again.',
  {
    n: n.optional().describe('Scroll inside this element'),
    direction: z.enum(['up', 'down', 'left', 'right']).optional(),
    distance: z.int().nonnegative().optional().describe('Pixels, default 600'),
    snapshot_id,
  },
  (steps, { n, direction = 'down', distance, snapshot_id }) =>
    steps.act(snapshot_id, async (page, signal) => {
      if (n === undefined) {
        // The wheel works on what is under the pointer, so that goes to the middle first: (640,
        // 360) in a viewport of 1280 by 720.
        const { width, height } = await steps.observer.viewport(page)
        await page.mouse.move(width / 2, height / 2)
      } else {
        // With `force`, the pointer goes there even if something else covers the element.
        await (await steps.observer.numbered(page, n)).element.hover({ force: true, signal })
      }
      const [right, down] = WHEEL[direction]
      // A distance of 0 counts as none and becomes 600. For `left` with 250 this is wheel(-250,
      // 0).
      await page.mouse.wheel(right * (distance || 600), down * (distance || 600))
      return undefined
    }),
)

/**
 * The members used here of Chrome's answer; `currentIndex` is a place in `entries`.
 */
interface History {
  currentIndex: number
  entries: { id: number; url: string }[]
}

const back = operation("Go back one page in the current tab's history, then read it.", { snapshot_id }, (steps, args) =>
  steps.act(args.snapshot_id, async (page, signal, tab) => {
    const { currentIndex, entries } = await tab.send<History>('Page.getNavigationHistory')
    // On the first entry the index is -1, which gives `undefined` and so the refusal below.
    const entry = entries[currentIndex - 1]
    if (!entry) throw new Error('这个标签页没有上一页。')
    // Both refusals come before the field is left, so the page is still untouched when they are
    // thrown.
    if (!isWebAddress(entry.url)) throw new Error('上一页不是 http 或 https 网址，不能回去。')
    await tab.leaveField(page, signal)
    await tab.goToEntry(entry.id, signal)
    return undefined
  }),
)

const tabs = operation(
  "List this task's tabs: id, title, URL, and which one is current. The user's other tabs are not listed.",
  {},
  async ({ engine }) => ({ tabs: await engine.listTabs(), current: engine.current }),
)

/**
 * `current` is read after the closing has been awaited, so it names the tab that is current from
 * then on.
 */
const close = operation(
  "Close one of this task's tabs. A tab that was open before the task is only let go of. When the task ends its tabs are closed anyway, except the last one and forms that are filled in and not sent.",
  { tab },
  async ({ engine }, args) => ({ closed: await engine.closeTab(args.tab), current: engine.current }),
)

/**
 * A plain step without `act`: nothing is settled and no page text is read. The tab is fixed
 * beforehand, so `tabId` and picture belong together.
 */
const takeScreenshot = operation("Take a screenshot of the current tab's viewport, in CSS pixels.", {}, (steps) => {
  const current = steps.engine.tab()
  return current.step(async (page) => ({
    tabId: current.id,
    viewport: await steps.observer.viewport(page),
    image: await screenshot(page),
  }))
})

const clickPoint = operation(
  'Click at a point of the latest screenshot, for controls that have no number. Where the element at the point has a name (see browser_inspect_point), label must be that name.',
  { ...point, label: z.string().optional().describe('The name of the element at the point'), snapshot_id },
  (steps, { x, y, label, snapshot_id }) =>
    steps.act(snapshot_id, async (page, signal) => {
      // First the pointer: what appears under it is what gets the click. The safety policy has seen only the label.
      await page.mouse.move(x, y)
      const { name } = await steps.observer.at(page.mainFrame(), { x, y })
      // A missing label counts as an empty one. An element without a name needs no label, and
      // whatever label came with it is ignored.
      if (name && !steps.observer.isStillNamed(label?.trim() ?? '', name)) {
        throw new Error(`这个位置是「${name}」，没有点。确实要点它，就把 label 写成这个名字再调用。`)
      }
      // Moving and looking took time, and the click itself isn't given the signal.
      signal.throwIfAborted()
      await page.mouse.click(x, y)
      return { clicked: { x, y } }
    }),
)

const hoverPoint = operation(
  'Move the pointer to a point of the latest screenshot, then read the page again.',
  { ...point, snapshot_id },
  (steps, { x, y, snapshot_id }) =>
    steps.act(snapshot_id, async (page) => {
      await page.mouse.move(x, y)
      // Nothing to tell of the hovering itself: `act` then answers with the page alone.
      return undefined
    }),
)

/**
 * Doesn't move the pointer first as `clickPoint` does, so what appears only under the pointer may
 * be missing from this answer.
 */
const inspectPoint = operation('Tell which element is at a point of the latest screenshot.', point, (steps, at) =>
  steps.engine.tab().step(async (page) => ({ element: await steps.observer.at(page.mainFrame(), at) })),
)

const status = operation("Tell the state of the connection to the user's Chrome.", {}, async ({ engine }) => ({
  state: engine.state,
}))

/**
 * `ToolService` lets this one through even when the engine isn't running.
 */
const stop = operation(
  'End the browser work of this task: its last page stays open, its other tabs close. No browser tool works afterwards.',
  {},
  async ({ engine }) => {
    const report = await engine.stop()
    // Only `error` makes a result a failure, so the first of the collected errors is lifted there.
    // With an empty list it stays `undefined`, and the stop counts as a success.
    return { ...report, error: report.error ?? report.errors[0]?.error }
  },
)

/**
 * The loose object demands just a `type` and passes the other members on as they are, for
 * `runCommand` to deal with.
 */
const call = operation(
  "Run one low-level command on one of this task's tabs.",
  { command: z.looseObject({ type: z.string() }) },
  (steps, { command }) => runCommand(steps, command),
)

/**
 * Looked up by the name that a call brings. The order here is also that of `TOOLS`. Being a Map,
 * it finds nothing for names such as "constructor", which a plain object would inherit.
 */
export const OPERATIONS = new Map<string, Operation>(
  Object.entries({
    browser_open: open,
    browser_read: read,
    browser_click: click,
    browser_type: type,
    browser_set_value: setValue,
    browser_select: select,
    browser_key: key,
    browser_scroll: scroll,
    browser_back: back,
    browser_tabs: tabs,
    browser_close: close,
    browser_screenshot: takeScreenshot,
    browser_click_point: clickPoint,
    browser_hover_point: hoverPoint,
    browser_inspect_point: inspectPoint,
    browser_status: status,
    browser_stop: stop,
    browser_call: call,
  }),
)

/**
 * What a model is shown, derived from the same inputs that check the arguments, so the two can't
 * drift apart except for the changes made here.
 */
export const TOOLS = [...OPERATIONS].map(([name, tool]) => {
  // Takes the two untold arguments out of the listing only; `run` still accepts them. They must
  // stay optional, as `required` is passed on unchanged and would otherwise name an argument that
  // isn't listed.
  const { properties: { approved, with_touches, ...listed } = {}, ...schema } = jsonSchema(tool.input)
  // The loose input of `call` would tell a model next to nothing, so the full command schema takes
  // its place.
  const properties = tool === call ? { command: COMMAND_SCHEMA } : listed
  return { name, description: tool.description, inputSchema: { ...schema, properties } }
})

/** The older browser tools as a model is told of them. */
import { LIST_LIMIT } from './page.ts'

/**
 * These helpers must stand above BROWSER_TOOLS, which calls them while the module loads; `tool`
 * can stay at the bottom because function declarations are hoisted. Naming a value `string`
 * doesn't disturb the annotation `description: string`, since types and values have separate names
 * in TypeScript.
 */
const string = (description: string) => ({ type: 'string', description })
const integer = (description: string) => ({ type: 'integer', description })
const boolean = (description: string) => ({ type: 'boolean', description })
/**
 * Shared by the tools that can't do without an element; browser_scroll describes its own optional
 * `n`. Numbers count from 1: Step.beginOn takes `items[n - 1]`, so 3 means the third item listed.
 */
const n = integer('Element number [N] from the latest browser_read listing')

/**
 * Arguments that aren't in a tool's last list are optional: browser_type needs both `n` and
 * `text`, while browser_open can be called with none of its three.
 */
export const BROWSER_TOOLS = [
  tool(
    'browser_tabs',
    "List the web tabs in 墨萤's own Chrome window (behind the user's windows, same logins): id, title, URL, and which one is current. Tabs a page opened from 墨萤's tab are listed too. Tabs the user opened themselves are not listed and are never touched.",
  ),
  tool(
    'browser_open',
    "Open a URL in the current 墨萤 tab (or a new tab in 墨萤's own window with new_tab), or switch to one of 墨萤's tabs by id. Returns the page's numbered element listing.",
    {
      url: string('Address to open (https://… or a bare domain)'),
      new_tab: boolean('Open in a new background tab'),
      tab: integer('Switch to this tab id from browser_tabs'),
    },
  ),
  tool(
    'browser_read',
    `Read the current web page: title, URL, and a numbered listing of clickable and editable elements (role, text, value, box, whether in view), at most ${LIST_LIMIT}. Scroll and read again for more. with_image adds a screenshot with the numbers painted on it.`,
    { with_image: boolean('Also return a screenshot with element numbers') },
  ),
  tool(
    'browser_click',
    'Click element [N] of the latest listing. Reports who was hit and how, then re-reads the page.',
    { n },
    ['n'],
  ),
  tool(
    'browser_type',
    'Focus element [N] and type text into it as keyboard input (selects the existing text first). Use browser_key for Enter.',
    { n, text: string('Text to type') },
    ['n', 'text'],
  ),
  tool(
    'browser_set_value',
    'Replace the whole value of input/textarea/contenteditable [N] at once (works for React-controlled fields), then read it back.',
    { n, value: string('The whole new value') },
    ['n', 'value'],
  ),
  tool(
    'browser_select',
    'Choose option(s) of a native <select> [N] by value or visible text. For custom dropdowns click the items by number instead.',
    { n, values: { type: 'array', items: { type: 'string' }, description: 'Option values or texts' } },
    ['n', 'values'],
  ),
  tool(
    'browser_key',
    'Press a key or combination in the page, e.g. "Enter", "Escape", "Tab", "cmd+a", "shift+Tab", "ArrowDown".',
    { key: string('Key name, with modifiers joined by +') },
    ['key'],
  ),
  tool(
    'browser_scroll',
    'Scroll the page (or inside element [N]) by a distance in pixels in a direction; default 600px down. Then re-reads the page.',
    {
      n: integer('Scroll inside element [N] (optional)'),
      direction: { type: 'string', enum: ['up', 'down', 'left', 'right'] },
      distance: integer('Pixels, default 600'),
    },
  ),
  tool('browser_back', "Go back one page in the current tab's history, then re-read."),
  tool(
    'browser_close',
    "Close one of 墨萤's tabs by id from browser_tabs. When the round ends 墨萤's tabs are closed anyway.",
    { tab: integer('Tab id from browser_tabs') },
    ['tab'],
  ),
]

/**
 * The union of the literal names above, such as 'browser_tabs' | 'browser_open'. It follows the
 * table, so a tool added there is part of the type without an edit here.
 */
export type BrowserToolName = (typeof BROWSER_TOOLS)[number]['name']

/**
 * Narrows a name that arrives as a plain string, so that code after the check can use it as a
 * BrowserToolName. The match is exact, including case: 'Browser_open' is refused.
 */
export function isBrowserTool(name: string): name is BrowserToolName {
  return BROWSER_TOOLS.some((known) => known.name === name)
}

/**
 * `Name` is inferred as the literal that is passed, not as `string`; without it BrowserToolName
 * would widen to `string` and a misspelt name would compile.
 */
function tool<Name extends string>(name: Name, description: string, properties = {}, required?: string[]) {
  // Spreading undefined adds nothing, so a tool without required arguments has no `required` key
  // at all. browser_back gets `{ type: 'object', properties: {} }`, and browser_close also gets
  // `required: ['tab']`.
  return { name, description, inputSchema: { type: 'object', properties, ...(required && { required }) } }
}

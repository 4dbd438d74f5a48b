/**
 * The older browser tools. They work on a numbered listing of the page, act with the real mouse and keyboard where
 * they can, and answer with a fresh listing.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { isWebAddress, type ToolResult, webAddress } from '@assistant/browser-cu'
import type { DesktopArguments } from '@assistant/server/computer/desktop/tool-host'
import { messageOf } from '@assistant/server/core/util/text'
import { labelBoxes } from '../label.ts'
import { BACKGROUND_TAB_MODIFIER, parseKey } from './keys.ts'
import * as page from './page.ts'
import type { BrowserRunView } from './session.ts'
import { list, Step } from './step.ts'
import { type BrowserToolName, isBrowserTool } from './tool-table.ts'

/**
 * A string becomes a single text part, while an array is passed on as the content itself. A tool
 * reports failure by throwing, which BrowserTools.call turns into an error result.
 */
type Tool = (view: BrowserRunView, args: DesktopArguments) => Promise<string | ToolResult['content']>

interface History {
  currentIndex: number
  entries: { id: number; url: string }[]
}

/**
 * Also the fallback for a missing or unknown direction. The signs are multiplied by the distance,
 * so the distance itself stays positive.
 */
const DOWN = { word: '下', dx: 0, dy: 1 }
const DIRECTIONS = new Map<unknown, typeof DOWN>([
  ['up', { word: '上', dx: 0, dy: -1 }],
  ['left', { word: '左', dx: -1, dy: 0 }],
  ['right', { word: '右', dx: 1, dy: 0 }],
])

export class BrowserTools {
  readonly #view: BrowserRunView

  constructor(view: BrowserRunView) {
    this.#view = view
  }

  /** Never throws: a failure is a result for the model. */
  async call(name: string, args: DesktopArguments = {}): Promise<ToolResult> {
    // Checks of arguments, failures of Chrome and unknown names all end in the same catch, so the
    // tools below can throw without handling anything themselves.
    try {
      if (!isBrowserTool(name)) throw new Error(`没有这个网页工具：${name}`)
      const answer = await TOOLS[name](this.#view, args)
      return { content: typeof answer === 'string' ? [{ type: 'text', text: answer }] : answer }
    } catch (error) {
      return { content: [{ type: 'text', text: messageOf(error) }], isError: true }
    }
  }
}

const TOOLS: Record<BrowserToolName, Tool> = {
  async browser_tabs(view) {
    // The view is made ready before its tabs are read, since a listing taken earlier could miss
    // some.
    await view.ensure()
    const lines: string[] = []
    for (const tabId of view.tabs.keys()) {
      const { url, title } = await view.info(tabId)
      lines.push(`${tabId === view.current ? '*' : ' '} [tab ${tabId}] ${title || '(无标题)'} — ${url}`)
    }
    if (lines.length === 0) return '墨萤还没有开任何标签页；用 browser_open 打开一个网址。'
    return ['墨萤开着的标签页（* 为当前）：', ...lines].join('\n')
  },

  async browser_open(view, { url, new_tab, tab }) {
    const written = typeof url === 'string' ? url.trim() : ''
    // Checked before the view is touched, so a refused address changes no tab. An empty one skips
    // the check, as browser_open may be called with a tab alone.
    const address = written && webAddress(written)
    await view.ensure()
    // With a tab alone this only switches. With an address as well, the chosen tab becomes the
    // current one and is then navigated, unless new_tab asks for another.
    if (typeof tab === 'number') {
      view.current = ownTab(view, tab)
      if (!address) return `已切到标签页 ${tab}\n${(await list(view, tab)).text}`
    }
    if (!address) throw new Error('browser_open 需要 url 或 tab。')

    // A run without tabs gets a new one even when new_tab isn't set, because there is nothing to
    // navigate.
    const isNew = new_tab === true || view.tabs.size === 0
    const tabId = isNew ? await view.createTab(address) : await view.currentTab()
    if (!isNew) await view.cdp(tabId, 'Page.navigate', { url: address })
    await view.waitLoaded(tabId, 10_000, address)
    const listing = await list(view, tabId)
    const actual = listing.url && !listing.url.startsWith(written) ? `（实际网址 ${listing.url}）` : ''
    return `已在${isNew ? '新' : ''}标签页 ${tabId} 打开 ${address}${actual}\n${listing.text}`
  },

  async browser_read(view, { with_image }) {
    const tabId = await view.currentTab()
    const { text, items, viewport } = await list(view, tabId)
    if (with_image !== true) return text
    const { data } = await view.cdp<{ data: string }>(tabId, 'Page.captureScreenshot', { format: 'png' })
    // Boxes and text come from the same listing, so a number painted on the picture means the same
    // element as in the text.
    const boxes = labelBoxes(items)
    return [
      { type: 'text', text: `${text}\n（截图里标了视口内的 ${boxes.length} 个编号）` },
      { type: 'image', data: await view.label(data, 'image/png', boxes, viewport[0]), mimeType: 'image/jpeg' },
    ]
  },

  async browser_click(view, args) {
    const n = elementNumber(args)
    const step = await Step.beginOn(view, n)
    // Yields the point to click and whether the element itself would be hit there. If something
    // covers it, the element is triggered by script and the answer names the blocker.
    const target = await step.onElement(n, page.prepareClick(n))
    const { x, y } = rounded(target)
    if (target.hit) {
      const press = { x, y, button: 'left', clickCount: 1, modifiers: target.blank ? BACKGROUND_TAB_MODIFIER : 0 }
      // The move comes first, as with a real mouse, so that hover handlers have run before the
      // press. The release reports no button as still held.
      await step.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y })
      await step.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press })
      await step.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press, buttons: 0 })
    } else await step.evaluate(page.directClick(n))
    const how = target.hit ? `真鼠标点击 (${x},${y})` : `(${x},${y}) 被 ${target.blocker} 挡住，已直接触发元素`
    return step.finish(`点了 [${n}]「${target.text}」（${target.tag}）：${how}`)
  },

  async browser_type(view, { text, ...args }) {
    if (typeof text !== 'string') throw new Error('browser_type 需要 text。')
    const n = elementNumber(args)
    const step = await Step.beginOn(view, n)
    const field = await step.onElement(n, page.focusElement(n))
    // Text goes to whatever has the focus. If focusing failed it is sent all the same, and the
    // answer says so.
    await step.send('Input.insertText', { text })
    const focus = field.ok ? '' : '，聚焦没成功'
    // The length counts UTF-16 units, so a character outside the basic plane, such as many emoji,
    // counts as 2.
    return step.finish(`在 [${n}]「${field.text}」（${field.tag}${focus}）输入了 ${text.length} 个字`)
  },

  async browser_set_value(view, { value, ...args }) {
    if (typeof value !== 'string') throw new Error('browser_set_value 需要 value。')
    const n = elementNumber(args)
    const step = await Step.beginOn(view, n)
    // A value that reads back differently is no error: the answer shows what the field holds
    // instead.
    const { ok, kind, readBack = '' } = await step.onElement(n, page.setNativeValue(n, value))
    const outcome = ok ? '一致' : `不一致：${readBack}`
    return step.finish(`把 [${n}]（${kind}）的值整段换成 ${value.length} 个字，读回${outcome}`)
  },

  async browser_select(view, { values, ...args }) {
    // A single string counts as a list of one, and list members become strings: [1, 'a'] gives
    // ['1', 'a']. Any other type leaves the list empty and is refused.
    const wanted = Array.isArray(values) ? values.map(String) : typeof values === 'string' ? [values] : []
    if (wanted.length === 0) throw new Error('browser_select 需要 values。')
    const n = elementNumber(args)
    const step = await Step.beginOn(view, n)
    const answer = await step.onElement(n, page.selectValues(n, wanted))
    // An element that isn't a native select fails the call. A select that lacks the wanted option
    // gives an ordinary answer with the options it has, so the model can choose again.
    if ('error' in answer) throw new Error(`[${n}] 是 ${answer.tag}，不是原生下拉框；按编号点开它再点选项。`)
    const quoted = (texts: string[]) => texts.map((text) => `「${text}」`).join('')
    if (answer.ok) return step.finish(`在 [${n}] 选中了 ${quoted(answer.chosen)}`)
    return step.finish(`[${n}] 里没有 ${quoted(wanted)}；它的选项有：${answer.options.join('、')}`)
  },

  async browser_key(view, { key }) {
    const { down, up, label } = parseKey(key)
    const step = await Step.begin(view)
    await step.send('Input.dispatchKeyEvent', down)
    await step.send('Input.dispatchKeyEvent', up)
    return step.finish(`按了 ${label}`)
  },

  async browser_scroll(view, { n, direction, distance }) {
    const step = await Step.begin(view)
    // Missing, zero or non-numeric distances become 600, and negative ones become 1: -50 scrolls
    // by 1px in the given direction, not backwards.
    const pixels = Math.max(1, Number(distance) || 600)
    const { word, dx, dy } = DIRECTIONS.get(direction) ?? DOWN
    const [deltaX, deltaY] = [dx * pixels, dy * pixels]
    // Without an earlier listing the size of the view is unknown, and 800 by 600 puts the wheel at
    // (400, 300).
    const [width, height] = step.before?.viewport ?? [800, 600]
    const inElement = typeof n === 'number'
    const point = inElement ? await step.onElement(n, page.elementCenter(n)) : { x: width / 2, y: height / 2 }
    // The wheel turns whatever lies under the point, so the centre of element n scrolls that
    // element's own box. If Chrome rejects the event, a script scrolls by the same amounts.
    await step
      .send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...rounded(point), deltaX, deltaY })
      .catch(() => step.evaluate(page.scrollBy(deltaX, deltaY)))
    // Scrolling may be animated and go on after the event is answered, so the fresh listing has to
    // wait.
    await sleep(400)
    return step.finish(`${inElement ? `[${n}] 里` : '页面'}向${word}滚了 ${pixels}px`, 300)
  },

  async browser_back(view) {
    const step = await Step.begin(view)
    const { entries, currentIndex } = await step.send<History>('Page.getNavigationHistory')
    // At the first entry the index is -1 and gives undefined. An entry that isn't a web address,
    // such as a new tab's blank page, counts as no previous page too.
    const previous = entries[currentIndex - 1]
    if (!previous || !isWebAddress(previous.url)) throw new Error('这个标签页没有上一页。')
    await step.send('Page.navigateToHistoryEntry', { entryId: previous.id })
    await step.waitLoaded(10_000)
    return step.finish(`回到了上一页 ${previous.url}`, 0)
  },

  async browser_close(view, { tab }) {
    await view.ensure()
    // A missing tab becomes NaN, which matches no tab and is refused by ownTab.
    await view.closeTab(ownTab(view, Number(tab)))
    return `关掉了标签页 ${tab}，${view.current === undefined ? '墨萤没有别的标签页了' : `当前是标签页 ${view.current}`}。`
  },
}

/**
 * Keeps a run to its own tabs: the user's tabs and those of other runs aren't in view.tabs, so
 * they fail here before anything is switched or closed.
 */
function ownTab(view: BrowserRunView, tabId: number): number {
  if (!view.tabs.has(tabId)) throw new Error(view.missing(tabId))
  return tabId
}

/**
 * Refuses "3", 1.5 and 0. It runs before a step begins, so a bad number has no effect on the page.
 */
function elementNumber({ n }: DesktopArguments): number {
  if (typeof n === 'number' && Number.isInteger(n) && n >= 1) return n
  throw new Error('需要元素编号 n（正整数，来自 browser_read 的清单）。')
}

function rounded({ x, y }: page.Point): page.Point {
  return { x: Math.round(x), y: Math.round(y) }
}

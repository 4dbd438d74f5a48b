/*
 * Runs the older browser tools end to end in Chromium: a helper starts a relayed Chrome and a
 * small site, and each test calls tools by name through the joined host and matches the text they
 * answer. Calls depend on the ones before them. Element numbers come from the listing that the
 * page last gave, and the current tab is the one that the run last opened, followed or switched
 * to, so steps can't be reordered freely. Where Chrome reports a change by an event, the tests
 * poll instead of reading once.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { lacks } from '../../../../server/test/programs.ts'
import { relayChrome } from '../../../test/relay-chrome.ts'
import { site } from '../../../test/site.ts'
import { firstText } from '../channel.ts'
import { withBrowser } from './with-browser.ts'

/**
 * Pages by path. The order of the fields fixes the numbers that the tests use: in /form the input
 * is 1, the textarea 2, the select 3 and the button 4. The tall paragraph in /done gives the page
 * something to scroll.
 */
const PAGES: Record<string, string> = {
  '/form': `<title>表单</title><form action="/done">
    <input name="who" placeholder="姓名" value="旧"><textarea name="note"></textarea>
    <select name="size"><option>小<option>大</select><button>提交</button></form>`,
  '/done': '<title>好了</title><a href="/form">再来</a><p style="height:3000px">',
  '/covered': `<button onclick="document.title = '点到了'; this.remove()">买</button>
    <div id="ad" class="a b c" style="position:fixed;inset:0"></div>`,
  '/links': `<a href="/done" target="_blank">新页</a><button>弹窗</button>`,
}

async function agentInChrome() {
  const { options, asUser } = await relayChrome()
  // The query is cut off for the lookup, so /done?who=x still finds /done. A path without an entry
  // gets an empty page with status 200.
  const { url, asked } = await site(({ url = '' }, response) => {
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' }).end(PAGES[url.split('?')[0] ?? ''])
  })
  // Stands in for the labeler. Its fixed answer shows that browser_read returns what the labeler
  // painted, not the raw screenshot.
  const label = vi.fn(async (..._picture: unknown[]) => 'painted')
  const screen = {
    list: async () => ({ tools: [{ name: 'look', inputSchema: {} }] }),
    call: async () => ({ content: [{ type: 'text' as const, text: 'the screen' }] }),
  }
  const host = withBrowser(screen, { ...options, labeler: { label, close() {} } })
  onTestFinished(() => host.close())
  /** The answer's text, with "!" before that of a failure. */
  const use = async (tool: string, args = {}, run = 'run') => {
    const result = await host.call('agent', `browser_${tool}`, args, run)
    return `${result.isError ? '!' : ''}${firstText(result)}`
  }
  const end = (run: string) => host.endRun('agent', run, { reason: 'complete' })
  return { host, use, end, url, asked, label, asUser, current: (run = 'run') => host.browser.forRun(run).current }
}

describe.skipIf(lacks('chromium'))('the older tools in Chromium', () => {
  test('fill a form, send it, scroll and go back', async () => {
    const { host, use, url, asked, label } = await agentInChrome()
    expect(await use('open', { url: `${url}/form` })).toMatch(/^已在新标签页 \d+ 打开 \S+form\n页面：表单/)
    expect(await use('back')).toBe('!这个标签页没有上一页。')
    expect(await use('type', { n: 1, text: 'xy' })).toContain('在 [1]「姓名」（input）输入了 2 个字，网址没变\n')
    // The caret stands behind "xy": left puts it between the letters, "." makes "x.y", and shift+a
    // makes "x.Ay", which is what the form sends below.
    for (const key of ['left', '.', 'shift+a']) await use('key', { key })
    expect(await use('set_value', { n: 2, value: 'hi' })).toContain('（textarea）的值整段换成 2 个字，读回一致')
    expect(await use('select', { n: 1, values: '大' })).toContain('![1] 是 input，不是原生下拉框')
    expect(await use('select', { n: 3, values: ['中'] })).toContain('[3] 里没有 「中」；它的选项有：小、大')
    expect(await use('select', { n: 3, values: '大' })).toContain('在 [3] 选中了 「大」')
    expect(await use('click', { n: 4 })).toMatch(/^点了 \[4\]「提交」（button）：真鼠标点击 .*跳到了.*\n页面：好了/)
    // One entry, so the form was sent exactly once. The server sees the path percent-encoded,
    // hence encodeURI.
    expect(asked.filter((path) => path.startsWith('/done'))).toEqual([encodeURI('/done?who=x.Ay&note=hi&size=大')])

    const { content } = await host.call('agent', 'browser_read', { with_image: true }, 'run')
    expect(content).toMatchObject([
      { text: expect.stringContaining('视口内的 1 个编号') },
      { data: 'painted', mimeType: 'image/jpeg' },
    ])
    expect(label.mock.calls).toMatchObject([
      [expect.stringMatching(/^iVBOR/), 'image/png', [{ n: 1 }], expect.any(Number)],
    ])
    // A distance of 0 counts as none given, so the default of 600 applies and not the minimum of
    // 1.
    expect(await use('scroll', { distance: 0 })).toMatch(/^页面向下滚了 600px/)
    await expect.poll(() => use('read')).toContain('页面已滚到 600/')
    expect(await use('back')).toMatch(/^回到了上一页 .*\n页面：表单/)
  })

  test('cope with covered, vanished and renumbered elements, and open only the web', async () => {
    const { host, use, url, current } = await agentInChrome()
    await use('open', { url: `${url}/covered` })
    // The leading space and the capitals check that neither hides the scheme. Had the script
    // address run, the button would be gone and the click below would find nothing.
    for (const address of ['javascript:document.querySelector("button").click()', ' FILE:///etc/passwd']) {
      expect(await use('open', { url: address })).toBe('!只能打开 http 或 https 网址。')
    }
    // The overlay fills the window, so the element is triggered by script. The blocker is named by
    // its id and first two classes. The handler removes the button, which leaves an empty listing
    // for the second click.
    expect(await use('click', { n: 1 })).toMatch(/被 div#ad\.a\.b 挡住，已直接触发元素.*\n页面：点到了/)
    expect(await use('click', { n: 1 })).toMatch(/^!清单里没有编号 1（现有 0 个）/)

    const inPage = (script: string) => host.browser.evaluate(current() ?? 0, script)
    await use('open', { url: `${url}/form` })
    await inPage('document.querySelector("input").remove()')
    // The failed step has listed the page anew: the textarea is now 1, the select 2 and the button
    // 3. That is why 4 is too high below, and 3 means the button.
    expect(await use('type', { n: 1, text: 'x' })).toMatch(/^!编号 1 的元素已经不在页面上（现有 3 个）/)
    await inPage('history.pushState(0, "", "/next")')
    expect(await use('click', { n: 4 })).toContain(
      `!清单已过期（网址从 ${url}/form 变成了 ${url}/next），重读后只有 3 个`,
    )
    // Without this object the page looks reloaded to the next step. It rereads the listing and
    // goes on, because number 3 exists in the new one too.
    await inPage('delete window.__ov')
    expect(await use('click', { n: 3 })).toMatch(
      /^清单已过期（页面重载过），已重读，按新清单的 \[3\]「提交」操作。\n点了/,
    )
    await expect(inPage('nothing()')).rejects.toThrow('页面脚本出错：ReferenceError')

    expect(await use('click', { n: 0 })).toMatch(/^!需要元素编号/)
    expect(await use('open')).toBe('!browser_open 需要 url 或 tab。')
    // The older tools don't include this name, so the call goes through to the screen host.
    expect(await use('stop')).toBe('the screen')
    expect((await host.list('agent')).tools.slice(0, 2)).toMatchObject([{ name: 'look' }, { name: 'browser_tabs' }])
  })

  test('follow the tabs that a page opens, keep runs apart, and close only their own', async () => {
    const { use, end, url, asUser, current } = await agentInChrome()
    const chromeTabs = () => asUser<{ id: number; windowId: number }[]>('chrome.tabs.query({})')
    const tabIds = async () => (await chromeTabs()).map(({ id }) => id)
    expect(await use('tabs')).toContain('墨萤还没有开任何标签页')
    // Taken before the run opens anything, so this tab must outlive both runs.
    const [usersTab] = await chromeTabs()

    await use('open', { url: `${url}/links` })
    const first = current()
    expect(await use('click', { n: 1 })).toMatch(/页面新开了标签页 \d+，墨萤已接管并切过去.*\n页面：好了/)
    const second = current()
    expect(await use('open', { tab: first })).toContain(`已切到标签页 ${first}\n`)
    // A window that Chrome has refused to open: its page tells of it, and no tab follows.
    const refused = { url: `${url}/form`, userGesture: true }
    await asUser(`tell('chrome.debugger.onEvent', { tabId: ${first} }, 'Page.windowOpen', ${JSON.stringify(refused)})`)
    expect(await use('click', { n: 2 })).toMatch(/页面要新开窗口打开 \S+form，墨萤自己在新标签页.*\n页面：表单/)
    expect(await use('close', { tab: current() })).toContain(`当前是标签页 ${first}。`)

    await use('open', { url: `${url}/form` }, 'other')
    const others = current('other')
    expect((await use('tabs')).split('\n').slice(1)).toEqual([
      expect.stringContaining(`* [tab ${first}] `),
      `  [tab ${second}] 好了 — ${url}/done`,
    ])
    expect(await use('close', { tab: others })).toContain(`!没有标签页 ${others}`)
    expect(await use('open', { tab: usersTab?.id })).toContain('!没有标签页')
    await asUser(`chrome.tabs.remove(${second})`)
    await expect.poll(() => use('open', { tab: second })).toContain('已经关掉了')
    await end('run')
    // Ending a run closes the tabs it opened, but neither the user's tab nor that of the other
    // run.
    await expect.poll(tabIds).toEqual([usersTab?.id, others])

    // A tab that is announced in the user's window, as one that a page opens can be.
    const stray = await asUser<number>(`chrome.tabs.create({ windowId: ${usersTab?.windowId}, active: false })
      .then(({ id, windowId }) => (tell('extension.tabCreated', { tabId: id, openerTabId: ${others}, windowId }), id))`)
    // The opener belongs to the other run, so the stray tab joins that run and is closed with it,
    // although it stands in the user's window.
    await expect.poll(() => use('tabs', {}, 'other')).toContain(`[tab ${stray}]`)
    await end('other')
    await expect.poll(tabIds).toEqual([usersTab?.id])
  })
})

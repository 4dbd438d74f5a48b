/*
 * Runs the page scripts in a real Chromium, since they depend on layout, hit testing and native
 * setters. Each test first loads its HTML and lists it, which leaves the elements in the page.
 * Later scripts then address them by their number in that listing, so they must run in the same
 * page.
 */
import { describe, expect, test } from 'vitest'
import { launchChromium } from '../../../../server/test/chromium.ts'
import { lacks } from '../../../../server/test/programs.ts'
import * as scripts from './page.ts'

/**
 * Listing is part of the setup because the other scripts find elements through what it stored.
 * `run` stays bound to this page and takes its result type from the script.
 */
async function listedPage(html: string) {
  const page = await (await launchChromium()).newPage({ viewport: { width: 800, height: 600 } })
  await page.setContent(`<!doctype html><title>店</title><body style="margin:0">${html}`)
  const run = <T>(script: scripts.Script<T>) => page.evaluate<T>(script)
  return { run, listing: await run(scripts.COLLECT) }
}

describe.skipIf(lacks('chromium'))('page scripts', () => {
  test('list what can be acted on, and of a card only the innermost', async () => {
    // Left out are the negative tabindex, invisible or empty elements, and the sandboxed frame,
    // whose document can't be read. The card's `div` goes because the `b` inside inherits its
    // pointer and has the same label. The link's `div` stays, since its `a` is listed as native
    // and not as a pointer.
    const { listing } = await listedPage(`
      <input placeholder="搜索" value="猫"><button aria-label="关闭">×</button>
      <p onclick="">甲\n 乙<span hidden>丙</span></p><p tabindex="0">丁</p><p tabindex="-1">no</p><p role="note">戊</p>
      <div style="cursor:pointer"><b>卡片</b></div>
      <div style="cursor:pointer"><a href="#">链接</a></div>
      <div style="cursor:pointer"><svg width="9" height="9"><rect onclick="" width="9" height="9"/></svg></div>
      <div style="cursor:pointer;height:9px"></div>
      <button style="opacity:0">no</button><button style="visibility:hidden">no</button><a href="#"></a>
      <iframe sandbox srcdoc="<button>no</button>"></iframe>
      <iframe style="position:absolute;left:100px;top:700px;border:0"
        srcdoc="<button style='position:absolute;left:5px;top:6px;width:50px;height:20px'>框内</button>"></iframe>`)
    const lines = scripts.formatPage(listing).split('\n')
    // Positions of text depend on fonts, so they are cut out before comparing. The 250 is 700 for
    // the frame's top plus its default height of 150, less the viewport's 600.
    expect(lines.map((line) => line.replace(/ @\(.*?\)/, ''))).toEqual([
      '页面：店',
      '网址：about:blank',
      '可点元素 10 个，页面已滚到 0/250',
      '[1] input:text "搜索" = "猫"',
      '[2] button "关闭"',
      '[3] p "甲 乙" (onclick)',
      '[4] p "丁" (tabindex)',
      '[5] note "戊"',
      '[6] b "卡片" (cursor:pointer)',
      '[7] div "链接" (cursor:pointer)',
      '[8] a "链接"',
      '[9] div "" (cursor:pointer)',
      '[10] button "框内" 视口外',
    ])
    // The frame's offset is added to the button's own position: 100 + 5 and 700 + 6.
    expect(lines.at(-1)).toContain('@(105,706 50x20)')
  })

  test('reach elements beyond the listing’s end, and in frames', async () => {
    // The 349 links and the frame's input make 350 elements, 50 more than are listed. With smooth
    // scrolling on, a point measured before the scroll has ended would miss.
    const { run, listing } = await listedPage(`<style>html{scroll-behavior:smooth}</style>
      ${'<p><a href="#" target="_BLANK">链接</a></p>'.repeat(349)}<iframe srcdoc="<input>"></iframe>`)
    expect(listing.items).toHaveLength(300)
    expect(scripts.formatPage(listing)).toContain('可点元素 350 个（只列前 300，还有 50 条未列出，滚动后再读）')
    expect(await run(scripts.prepareClick(320))).toMatchObject({ hit: true, blank: true, tag: 'a' })
    const { x, y } = (await run(scripts.prepareClick(350))) as scripts.Point
    // The top document sees only the frame at that point, so the point is in the page's viewport
    // and not the frame's.
    expect(await run(`document.elementFromPoint(${x}, ${y}).localName`)).toBe('iframe')
    expect(await run(scripts.setNativeValue(350, '框'))).toEqual({ ok: true, kind: 'input', readBack: '框' })
    expect(await run(scripts.prepareClick(351))).toEqual({ error: 'missing' })
    await run('document.querySelector("iframe").remove()')
    // Number 350 is still known but its element has left the page, whereas 351 was never given
    // out.
    expect(await run(scripts.setNativeValue(350, '无'))).toEqual({ error: 'detached' })
  })

  test('never give a password away', async () => {
    // The handler puts the password back after each write, so reading the value back would reveal
    // it. The second field has no password type and is recognised by `autocomplete` alone.
    const { run, listing } = await listedPage(`<input type="password" value="hunter2" oninput="value = 'hunter2'">
      <input autocomplete="current-password" value="hunter2">`)
    const click = await run(scripts.prepareClick(1))
    const written = await run(scripts.setNativeValue(1, 'other'))
    expect([listing, click, written]).toMatchObject([{ total: 2 }, { hit: true }, { ok: false }])
    expect(JSON.stringify([listing, click, written])).not.toContain('hunter2')
  })

  test('set values past a framework’s setter, and choose options', async () => {
    const options = '<option value="a">甲<option value="b">乙<option value="c" selected>丙'
    // The textarea's own `value` setter does nothing, so only the prototype's setter can change
    // it. The handlers on the window collect events that bubble up.
    const { run } = await listedPage(`<textarea id="field"></textarea><div contenteditable="true">旧</div>
      <select id="one">${options}</select><select id="many" multiple>${options}</select>
      <script>
        const { get } = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')
        Object.defineProperty(field, 'value', { get, set() {} })
        var events = []
        oninput = onchange = ({ type }) => events.push(type)
      </script>`)
    // Quotes, a backtick, a line break and a backslash would break out of the expression if the
    // argument were not encoded as JSON.
    const hostile = '"`); throw 1 //\n\\'
    expect(await run(scripts.setNativeValue(1, hostile))).toEqual({ ok: true, kind: 'textarea', readBack: hostile })
    expect(await run(scripts.setNativeValue(2, '新'))).toEqual({ ok: true, kind: 'contenteditable' })
    // One wanted entry is an option's value and the other an option's text; both forms must match.
    expect(await run(scripts.selectValues(3, ['b', '甲']))).toMatchObject({ ok: true, chosen: ['甲', '乙'] })
    await run(scripts.selectValues(4, ['b', '甲']))
    // The single select ends on "a", the multiple one holds both, and the preselected "c" is gone
    // from each.
    expect(await run('[one.value, ...Array.from(many.selectedOptions, (it) => it.value)]')).toEqual(['a', 'a', 'b'])
    // In order: the textarea, the editable element, which gets no change event, and the two
    // selects.
    expect(await run('events.join()')).toBe('input,change,input,input,change,input,change')
  })
})

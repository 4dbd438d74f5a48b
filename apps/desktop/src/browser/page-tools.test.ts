/** The browser tools on real pages, through the extension, the host program and the socket. */
import { NativeBridge } from '@assistant/browser-cu'
import { asSnapshot } from '@assistant/server/chat/history/browser-snapshot'
import { describe, expect, onTestFinished, test } from 'vitest'
import { lacks } from '../../../server/test/programs.ts'
import { AgentRun, eachInChrome, PATIENTLY, type TestInChrome } from '../../test/user-chrome.ts'
import type { TabListing } from './result-tabs.ts'

describe.skipIf(lacks('chromium'))('in the user’s Chrome', () => {
  // Handed to eachInChrome, so the tests can also ask the extension directly, past the tools.
  const bridge = new NativeBridge()
  let { chrome, runtime, run, show } = {} as TestInChrome
  eachInChrome(
    (test) => {
      ;({ chrome, runtime, run, show } = test)
    },
    { bridge },
  )

  // The tabs under an address that are active, as the extension sees them. An empty result shows
  // that a run hasn't brought its pages to the front.
  const pagesInFront = async (site: string) => {
    const { tabs } = await bridge.request<TabListing>('tamsk.tabs.reusable')
    return tabs.filter(({ active, url }) => active && url.startsWith(site))
  }
  // Payments that reached the server. Tests compare exact counts, so one click too many fails just
  // as one too few does.
  const paid = () => chrome.requests.filter((path) => path === '/pay').length
  // An attribute that pays by a request without leaving the page, so a click is counted and the
  // listing stays comparable.
  const PAY = `onclick="fetch('/pay')"`

  test('fills a form in a tab that stays in the background, in the order of the calls', async () => {
    // Echoes the address, so the body of the next page shows exactly what the form sent.
    chrome.pages['/sent'] = ({ url }) => `<h1>收到</h1>${decodeURIComponent(url ?? '')}`
    const page = await show(`<form action="/sent">
      <label>姓名 <input name="who" value="旧"></label> <textarea name="memo" placeholder="留言"></textarea>
      <select name="size" aria-label="尺码"><option value="s">小<option value="l">大<option disabled>中</select>
      <label><input type="checkbox" name="gift">礼品</label> <button>发送</button></form>`)
    expect(asSnapshot({ page })).toBeDefined()
    expect(page).toMatchObject({ url: expect.stringMatching(/^http:.*#top$/), title: '页', tabId: expect.any(Number) })
    expect(page.elements).toMatchObject([
      { role: 'textbox', name: '姓名', type: 'text', value: '旧' },
      { role: 'textbox', name: '留言', value: '' },
      { role: 'combobox', name: '尺码', value: '小', options: ['小', '大', '中（现在不能选）'] },
      { role: 'checkbox', name: '礼品', checked: false },
      { role: 'button', name: '发送' },
    ])
    // An option that doesn't exist and one that is disabled fail with different words. The
    // disabled one stays in the list with a mark.
    expect((await run.call('select', { n: run.n('尺码'), values: ['特大'] })).error).toContain('特大')
    expect((await run.call('select', { n: run.n('尺码'), values: ['中'] })).error).toContain('现在不让选：中')

    const { snapshotId: snapshot_id } = page
    // All seven calls start at once, and most name the same snapshot, so they must be queued in
    // the order given. The name is replaced by 小墨, shift+a adds "A", the next key adds ".", and
    // sending comes last.
    const answers = await Promise.all([
      run.call('type', { n: run.n('姓名'), text: '小墨', snapshot_id }),
      run.call('key', { key: 'shift+a', snapshot_id }),
      run.call('key', { key: '.', snapshot_id }),
      run.call('set_value', { n: run.n('留言'), value: '你好', snapshot_id }),
      run.call('select', { n: run.n('尺码'), values: ['大'], snapshot_id }),
      run.click('礼品'),
      run.click('发送'),
    ])
    expect(answers.map(({ error }) => error).filter(Boolean)).toEqual([])
    expect(answers.at(-1)?.page.body).toBe('收到\n/sent?who=小墨A.&memo=你好&size=l&gift=on')
    // The snapshot belongs to the form, and the tab has moved on to the next page, so a key meant
    // for the form is refused.
    expect((await run.call('key', { key: 'Enter', snapshot_id })).error).toContain('snapshot_id')
    expect((await run.call('back')).page.url).toBe(page.url)
    expect(await pagesInFront(new URL(page.url).origin)).toEqual([])
  })

  test('names what can be clicked, also in frames of other sites and in shadow roots', async () => {
    chrome.pages['/frame'] = `<body style="margin:0"><button ${PAY} style="width:200px;height:80px">框里支付</button>`
    // Each element tries one source of a name: own text, nested text, a heading, aria-label
    // together with visible text, a picture's alt, an SVG title, and a title in place of an
    // icon-font character. The hidden button must not be listed.
    const page = await show(`<body style="margin:0">
      <iframe src="http://bank.test/frame" style="border:10px solid;display:block"></iframe>
      <div style="cursor:pointer"><b>立即</b>支付</div> <p>或 <span style="cursor:pointer">稍后</span></p>
      <p style="cursor:pointer">会议 <a>删除</a></p>
      <a href="/a"><h2>标题</h2></a> <button aria-label="next">提交订单</button> <a href="/b"><img alt="图" width=9 height=9></a>
      <div contenteditable aria-label="正文">草稿</div> <button hidden>藏着</button>
      <button><svg width="9" height="9"><title>收藏</title></svg></button>
      <button title="编辑">\ue600</button> <button><i title="购买">\ue601</i></button>
      <button title="3排5号">5</button>
      <div><template shadowrootmode="open"><button ${PAY}>影子</button></template></div>`)
    // Elements of the page come first, then the one in the shadow root, then that of the frame,
    // although the frame stands first in the markup. A link inside a clickable row also carries
    // the row's words.
    expect(page.elements.map(({ role, name }) => `${role} ${name}`)).toEqual([
      ...[
        'generic 立即支付',
        'generic 稍后',
        'generic 会议 删除',
        'generic 删除（会议 删除）',
        'link 标题',
        'button next 提交订单',
        'link 图',
        'textbox 正文',
        'button 收藏',
        'button 编辑',
        'button 购买',
        'button 3排5号',
      ],
      ...['button 影子', 'button 框里支付'],
    ])
    expect(await run.call('set_value', { n: run.n('正文'), value: '一\n二' })).toMatchObject({ matches: true })
    // An emptied editor has no text left to be found by, yet it must stay in the listing with an
    // empty value.
    const emptied = await run.call('set_value', { n: run.n('正文'), value: '' })
    expect(emptied.page.elements).toContainEqual(expect.objectContaining({ name: '正文', value: '' }))
    await run.click('影子')
    await run.click('框里支付')
    await expect.poll(paid, PATIENTLY).toBe(2)

    // The frame has no margin before it and a border of 10px, so (15, 15) in the page is (5, 5) in
    // the frame, inside its 200 by 80 button.
    const point = { x: 15, y: 15 }
    expect((await run.call('inspect_point', point)).element).toMatchObject({ role: 'button', name: '框里支付' })
    // A click by coordinates needs the name of what lies there. Without a name, or with a wrong
    // one, nothing is clicked and the error tells what was found.
    for (const label of [undefined, '取消']) {
      expect((await run.call('click_point', { ...point, label })).error).toContain('「框里支付」')
    }
    await run.call('click_point', { ...point, label: '框里支付' })
    await expect.poll(paid, PATIENTLY).toBe(3)
  })

  test('a number never comes to mean something else', async () => {
    // The second button fills the middle of the element around it and shows only a space, so
    // clicking the outer element would hit a purchase. The error names that by its title.
    const first = await show(`<button id="b" ${PAY}>下一步</button>
      <div onclick="" aria-label="商品" style="width:60px"><button ${PAY} style="width:60px" title="购买">&nbsp;</button></div>`)
    expect((await run.click('商品')).error).toContain('「购买」')
    const next = run.n('下一步')
    // An expression that is a function is called with `arg`. The button keeps its element but
    // changes its words.
    await run.command('playwright_evaluate', { expression: `(text) => { b.textContent = text }`, arg: '立即支付' })
    expect((await run.call('click', { n: next })).error).toContain('已经变了')
    await run.call('read')
    // After the change the number is first refused as changed. Once the page is read again the
    // button has a new number, and the old one is unknown.
    expect(run.n('立即支付')).not.toBe(next)
    expect((await run.call('click', { n: next })).error).toContain('没有编号')

    const second = await run.open(first.url.replace('#top', '?again'))
    // Numbers go on from page to page instead of starting again. The renamed button has already
    // taken one more than the first listing had, hence the sum.
    expect(Math.min(...second.elements.map(({ index }) => index))).toBeGreaterThan(next + first.elements.length)

    // The history shows the numbers of earlier turns, and a model may take one from there.
    const nextTurn = new AgentRun(runtime)
    await nextTurn.open(first.url.replace('#top', '?next'))
    for (const { index } of [...first.elements, ...second.elements]) {
      expect((await nextTurn.call('click', { n: index })).error).toContain('没有编号')
    }
    await nextTurn.end()
    expect(paid()).toBe(0)
  })

  /** Rows as frameworks draw them: when the first thing goes, its elements show the second. */
  const list = (tag: string, row: string) => `<div id="list"></div><script>
    const draw = (things) => {
      list.innerHTML ||= \`<${tag}>${row}</${tag}>\`.repeat(things.length)
      while (list.children.length > things.length) list.lastChild.remove()
      things.forEach((thing, at) => { list.children[at].querySelector('b').textContent = thing })
    }
    draw(['耳机 99 元', '电脑 9999 元'])</script>`

  test.each(['li', 'section'])(
    'a button belongs to its row, here a %s, also when the page reuses that',
    async (tag) => {
      // Without a page margin the point (30, 10) used below lies on the first row's button.
      const page = await show(`<body style="margin:0">${list(tag, `<button ${PAY}>支付</button> <b></b>`)}`)
      expect(page.elements.map(({ name }) => name)).toEqual(['支付〔耳机 99 元〕', '支付〔电脑 9999 元〕'])
      const first = run.n('支付〔耳机 99 元〕')
      // With one thing left, the first element now shows the second thing and the last element is
      // removed. A number tied to the element alone would pay for the wrong row.
      await run.command('playwright_evaluate', { expression: `draw(['电脑 9999 元'])` })
      expect((await run.call('click', { n: first })).error).toContain('已经变了')
      const label = '支付〔耳机 99 元〕'
      // The label still names the old row, so the click by coordinates is refused, and the error
      // names the row that is there now.
      expect((await run.call('click_point', { x: 30, y: 10, label })).error).toContain('「支付〔电脑 9999 元〕」')
      await run.call('read')
      expect(run.n('支付〔电脑 9999 元〕')).not.toBe(first)
      expect(paid()).toBe(0)
    },
  )

  test('a row may tick, show other words under the pointer, and follow what is filled in', async () => {
    // What may change without a new number: the words shown only under the pointer, the count of
    // viewers, the running countdown, and the price that follows the quantity typed in.
    const row = `<b>0</b> 元 <s>收藏</s> <u>昨天</u> <em>5</em> 人在看 <input title="数量"> <button ${PAY}>支付 0:<i>59</i></button>`
    const page =
      await show(`<style>li:not(:hover) s, li:hover u { display: none }</style><li>耳机 ${row}</li><li>电脑 ${row}</li><script>
      oninput = ({ target }) => { target.parentNode.querySelector('b').textContent = target.value * 99 }
      setInterval(() => document.querySelectorAll('i, em').forEach((left) => left.textContent--), 1000)</script>`)
    const [quantity, pay] = page.elements.map(({ index }) => index)
    const typed = await run.call('type', { n: quantity, text: '2' })
    // 2 × 99 gives 198 in the row's name, while the number is the one from the first listing.
    expect(typed.page.elements[1]).toMatchObject({
      index: pay,
      name: expect.stringMatching(/^支付 0:\d\d〔耳机 198 元〕$/),
    })
    // Waits until the countdown has gone from 59 to 56, so the click below uses a number whose
    // button text has changed several times.
    await expect.poll(async () => (await run.call('read')).page.body, PATIENTLY).toContain('0:56')
    expect((await run.call('click', { n: pay })).error).toBeUndefined()
    await expect.poll(paid, PATIENTLY).toBe(1)
  })

  test('a row may be told by what its field holds, and a question by its words', async () => {
    // The two rows have the same words, so the value in the field is all that tells them apart.
    await show(`${'<p><input> <button>移除</button>'.repeat(2)}<dialog open>删除 甲 吗？<button>确定</button></dialog><script>
      const hold = (...values) => document.querySelectorAll('input').forEach((field, at) => { field.value = values[at] })
      hold('甲', '乙')</script>`)
    await run.call('read')
    expect(run.n('确定〔删除 甲 吗？〕')).toBeGreaterThan(0)
    // The first row now holds what the second held before. The number of its button must no longer
    // work, or the wrong entry would be removed.
    await run.command('playwright_evaluate', { expression: `hold('乙', '丙')` })
    expect((await run.click('移除')).error).toContain('已经变了')
  })

  test('a bare yes tells what it answers, in a form only if that is a payment', async () => {
    // Short answers in different surroundings: a harmless form, a transfer, a total, a fixed box,
    // and dialogs with and without something owed. "确 定" has a space in it, as some component
    // libraries write it.
    const page = await show(`<p>昵称 <input title="昵称"> <button>确定</button></p>
      <section><p>收款人 李四<p>转账金额 50.00<div><button>确认</button> <button>返回</button></div></section>
      <section><p>乘客<p>总价 ¥1200<div><button>继续</button></div></section>
      <div style="position:fixed">确认支付 ¥9 吗？<a onclick="pay()">确 定</a> <a onclick="hide()">取消</a></div>
      <div role="dialog">应付 9 <label><input type="radio">微信</label> <button>是</button></div>
      <div role="dialog">¥9 颜色 <select></select> <button>好</button></div>
      <div role="dialog"><div tabindex="0">订单已付款 <button>知道了</button></div><i tabindex="0"></i></div>
      <dialog open>已下架，无法购买 <button>×</button> <button>OK</button></dialog>`)
    // Keeps buttons and clickable elements of no special role. The empty array drops the others,
    // as flatMap joins it to nothing.
    const names = page.elements.flatMap(({ role, name }) => (/button|generic/.test(role) ? name : []))
    // A confirmation of a transfer carries the words around it in brackets, also where 付款 or 应付
    // stands in a dialog. Returning, cancelling and the choice of a colour keep their bare names.
    expect(names).toEqual([
      '确定',
      '确认〔收款人 李四 转账金额 50.00〕',
      '返回',
      '继续',
      '确 定〔确认支付 ¥9 吗？〕',
      '取消',
      '是〔应付 9 微信〕',
      '好',
      '知道了〔订单已付款〕',
      expect.stringMatching(/^×/),
      'OK',
    ])
  })

  test('tells what was chosen from a list that the page draws, and which tab is selected', async () => {
    // The real input is empty and lies over the drawn choice, so the value has to come from the
    // text that the page draws there.
    const list = (label: string, choice: string) =>
      `<p>${label} <span style="position:relative"><input role="combobox" aria-label="${label}" style="position:absolute;width:80px"><i>${choice}</i></span>`
    const page = await show(`${list('收款人', '李四')}${list('银行', '请选择')}
      <p><a role="tab" aria-selected="true">今天</a> <a role="tab" aria-selected="false">明天</a>`)
    // An invitation to choose counts as an empty value. The selected tab is marked as checked.
    expect(page.elements).toMatchObject([
      { name: '收款人', value: '李四' },
      { name: '银行', value: '' },
      { name: '今天', checked: true },
      { name: '明天' },
    ])
  })

  test('another price makes another number, and stops an approved click when it comes under the pointer', async () => {
    // Two figures stand near the button, but only the first is the amount to pay. The count of
    // viewers may change and the number stays.
    const page = await show(
      `<p>合计 ¥<b id="sum">99</b><i id="others" style="margin-left:9px">17</i> 人正在看 <button ${PAY}>提交订单</button>`,
    )
    expect(page.body).toBe('合计 ¥99 17 人正在看 提交订单')
    const first = run.n('提交订单')
    await run.command('playwright_evaluate', { expression: 'others.textContent = 18' })
    await run.call('read')
    expect(run.n('提交订单')).toBe(first)
    await run.command('playwright_evaluate', { expression: 'sum.textContent = 199' })
    await run.call('read')
    expect(run.n('提交订单')).not.toBe(first)
    // The price goes up when the pointer arrives, which is after the number was looked up and
    // before the press. The 0 at the end is the value of the expression, in place of the handler.
    await run.command('playwright_evaluate', { expression: 'onpointerover = () => { sum.textContent++ }; 0' })
    // An approved click holds for the amount that was approved, so the step compares again with
    // the pointer in place and doesn't press.
    expect((await run.call('click', { n: run.n('提交订单'), approved: true })).error).toContain('没有点')
    expect(paid()).toBe(0)
    expect((await run.click('提交订单')).error).toBeUndefined()
  })

  test('an approved click is for the total, whatever else is offered meanwhile', async () => {
    await show(`<main><p>合计 ¥<b id="sum">328</b><p>运费 ¥10 <button ${PAY}>提交订单</button></main>`)
    const approved = run.n('提交订单')
    // Puts another price and 1200 characters of advertising between the total and the button. The
    // approval must still be tied to the total, which is now farther away.
    const offer = `document.querySelector('button').insertAdjacentHTML('beforebegin', '<i>推荐 ¥19 ${'好物'.repeat(600)}</i>')`
    await run.command('playwright_evaluate', { expression: offer })
    await run.call('read')
    expect(run.n('提交订单')).toBe(approved)
    await run.command('playwright_evaluate', { expression: 'sum.textContent = 528' })
    // 328 became 528 after the approval, so this click is refused. A new reading gives the button
    // a new number, which can be approved afresh.
    expect((await run.call('click', { n: approved, approved: true })).error).toContain('没有点')
    await run.call('read')
    expect(run.n('提交订单')).not.toBe(approved)
    expect((await run.call('click', { n: run.n('提交订单'), approved: true })).error).toBeUndefined()
  })

  test('a click on a row works the row, never the button in its middle', async () => {
    // The returned text ends inside the style attribute, so each user can add more styles and must
    // close the quotation mark. Propagation is stopped so that one click sends one request and
    // shows exactly which element took it.
    const tell = (what: string) => `onclick="event.stopPropagation(); fetch('/${what}')" style="cursor:pointer`
    // Rows are 200px wide with centred contents, so a deletion lies in the middle of the first
    // three. Clicking there would be the obvious choice and the wrong one.
    await show(`<style>div, li { width: 200px; text-align: center }</style>
      <div ${tell('mail')}"><p>会议纪要</p><button ${tell('delete')}">删除</button><p>昨天</p></div>
      <div ${tell('photo')}; position: relative; height: 90px">照片.jpg
        <button ${tell('delete')}; position: absolute; inset: 30px"></button></div>
      <div ${tell('album')}; position: relative; height: 90px" aria-label="相册">
        <a ${tell('delete')}; position: absolute; inset: 30px"></a></div>
      <li ${tell('menu')}"><a>首页</a></li>
      <div ${tell('choices')}">省份<input readonly></div>
      <div ${tell('person')}"><a href="#">老王</a><br><button ${tell('ignore')}">忽略</button><br><a href="#">3 位好友</a></div>`)
    for (const name of ['会议纪要 删除 昨天', '照片.jpg', '相册', '首页', '省份']) {
      expect((await run.click(name)).error).toBeUndefined()
    }
    // Here links and a button take up the places where the row could be clicked, so the step
    // refuses and names what is in the way.
    expect((await run.click('老王 忽略 3 位好友')).error).toContain('「忽略」')
    const worked = () => chrome.requests.filter((path) => /^\/\w+$/.test(path))
    // One request for each row, in the order of the clicks, and no deletion among them.
    await expect.poll(worked, PATIENTLY).toEqual(['/mail', '/photo', '/album', '/menu', '/choices'])
  })

  test('of two deletions in one answer none takes the wrong row, though the buttons are icons', async () => {
    const icon = '<button><svg width="9" height="9"></svg></button>'
    // A deletion removes the company from the list and redraws at once, because draw() is called
    // while the argument of then is worked out. Every row below thereby moves up before the server
    // has answered.
    const page = await show(`<table>${`<tr><td><td><td>操作 ${icon}${icon}`.repeat(3)}</table><script>
      const companies = ['甲公司', '乙公司', '丙公司']
      const draw = () => document.querySelectorAll('tr').forEach((row, at) => {
        row.hidden = !companies[at]
        row.cells[0].textContent = companies[at]
        row.cells[1].textContent = Date.now() % 1000 + ' 人在看'
        row.querySelectorAll('button')[1].onclick = () => fetch('/delete/' + companies.splice(at, 1)).then(draw())
      })
      draw()
      setInterval(draw, 100)</script>`)
    // Each row has two icons, so the gap skips the second row's first icon, and the names taken
    // are the deletions of rows one and two.
    const [edit, remove, , removeNext] = page.elements
    expect(edit?.name).toMatch(/^〔甲公司 \d+ 人在看 操作〕$/)
    expect(remove?.name).toBe('〔甲公司〕')
    // Both start together. After the first, the second row shows 丙公司, so the second click would
    // delete that instead of 乙公司. It has to be refused as not carried out.
    const [first, second] = await Promise.all([remove, removeNext].map((it) => run.call('click', { n: it?.index })))
    expect([first?.error, second?.error]).toEqual([undefined, expect.stringContaining('没有执行')])
    // A long table's pages are folded away, and a summary must still tell which rows are done.
    expect(first?.name).toBe('〔甲公司〕')
    expect(chrome.requests.map(decodeURI).filter((path) => path.startsWith('/delete'))).toEqual(['/delete/甲公司'])
  })

  test('a choice in a table names its row, not its own label', async () => {
    const price = (yuan: number) => `<td><label><input type="radio" name="slot"> ${yuan}元</label>`
    const page = await show(
      `<table><tr><td>17:30${price(150)}${price(280)}<tr><td>19:00${price(150)}${price(280)}</table>`,
    )
    const names = page.elements.map(({ name }) => name)
    // The label alone would be 150元 in both rows. The time found in each name shows which row it
    // belongs to.
    expect(names.map((name) => name.match(/1[79]:\d0/)?.[0])).toEqual(['17:30', '17:30', '19:00', '19:00'])
  })

  test('a player’s buttons keep their numbers while it plays, and its name may hold the time', async () => {
    // The time runs inside the clickable player and also beside the buttons. Neither the buttons'
    // numbers nor a name that contains the time may depend on it.
    await show(`<body style="margin:0"><div id="player" style="height:40px"><b>00:12</b> / 18:22</div>
      <button>⏸</button> <b>00:12</b> / 18:22 <button>⏸</button><script>
      let at = 12
      player.addEventListener('click', () => fetch('/seek'))
      setInterval(() => { at++; document.querySelectorAll('b').forEach((it) => { it.textContent = '00:' + at }) }, 1000)</script>`)
    const { index } = (await run.call('read')).page.elements.at(-1) ?? {}
    const { element } = await run.call('inspect_point', { x: 5, y: 5 })
    // Waits until the name at this point has really changed, so that the label used below is an
    // outdated one.
    await expect
      .poll(async () => (await run.call('inspect_point', { x: 5, y: 5 })).element, PATIENTLY)
      .not.toEqual(element)
    const { name: label } = element as { name: string }
    // A label that differs from the present name by the running time is still accepted.
    expect((await run.call('click_point', { x: 5, y: 5, label })).error).toBeUndefined()
    expect((await run.call('click', { n: index })).error).toBeUndefined()
  })

  test('a read-only field is refused at once', async () => {
    await show('<input readonly title="日期">')
    for (const tool of ['type', 'set_value']) {
      // Both arguments are given, so one call fits either tool.
      expect((await run.call(tool, { n: run.n('日期'), text: '1', value: '1' })).error).toContain('只读')
    }
  })

  test.for([
    [
      'turns into a payment while the click waits for it',
      `<div onpointerover="b.disabled = false; b.textContent = '立即支付'"><button id="b" ${PAY}>商品</button></div>`,
    ],
    [
      'shows a payment under the pointer',
      `<style>div:not(:hover) button { display: none }</style><div onclick="" style="position:relative;margin:99px">商品
        <button ${PAY} style="position:absolute;inset:0;width:100%">立即支付</button></div>`,
    ],
  ])('does not click what %s', async ([, html = '']) => {
    // Both pages list 商品, but a payment is what lies under the pointer once it has arrived. The
    // first renames the button, the second shows a button that fills the box on hover. The press
    // must be held back.
    await show(html)
    expect((await run.click('商品')).error).toContain('「立即支付」')
    expect(paid()).toBe(0)
  })

  test('no part of a button goes by a name of its own, even when only script makes it one', async () => {
    // The first box is clickable by its script listener alone and so isn't in the listing. The
    // button has an inner part with its own hand cursor that mustn't count as a second element.
    const page = await show(`<body style="margin:0"><div id="d" style="padding:20px"><b>立即</b><b>支付</b></div>
      <button ${PAY}>付款<span style="cursor:pointer">¥9</span></button> <p>${'很长的说明。'.repeat(9)}</p>
      <script>d.addEventListener('click', () => fetch('/pay'))</script>`)
    expect(page.elements.map(({ name }) => name)).toEqual(['付款¥9'])
    // Though unlisted, the box is recognised at the point. Both its missing label and the label of
    // just one half are refused with the full name.
    expect((await run.call('click_point', { x: 5, y: 5 })).error).toContain('「立即支付」')
    expect((await run.call('click_point', { x: 25, y: 30, label: '立即' })).error).toContain('「立即支付」')
    // Nothing clickable lies at this point, so no label is needed.
    expect((await run.call('click_point', { x: 300, y: 300 })).error).toBeUndefined()
    expect(paid()).toBe(0)
  })

  test('what passes its click on to a payment is listed with that payment’s name', async () => {
    // A label outside the button passes its click on to it, and an inner part passes it up to the
    // box around it. Either could start a payment under a harmless word.
    const page = await show(`<button id="b" ${PAY}>立即支付</button> <label for="b" style="cursor:pointer">继续</label>
      <div ${PAY} style="width:300px">付款 <span tabindex="0">¥9</span></div>
      <a href="/pay">购买 <span onclick="">会员</span></a>
      <ul tabindex="0"><li onclick="">微信</li><li onclick="">支付宝</li></ul>
      <div onclick="" style="width:90px"><label for="b" style="display:block">好的</label></div>`)
    // What passes its click on has the target's full name in brackets. Items in a list that can
    // merely take the focus stand by themselves. The button's own name begins with the words of
    // both its labels.
    expect(page.elements.map(({ name }) => name)).toEqual([
      ...[
        '继续 好的 立即支付',
        '继续（继续 好的 立即支付）',
        '付款 ¥9',
        '¥9（付款 ¥9）',
        '购买 会员',
        '会员（购买 会员）',
      ],
      ...['微信 支付宝', '微信', '支付宝', '好的'],
    ])
    // The label fills this box, so a click on the box would land on the payment button through it.
    expect((await run.click('好的')).error).toContain('立即支付」')
    expect(paid()).toBe(0)
    for (const name of ['付款 ¥9', '¥9（付款 ¥9）']) expect((await run.click(name)).error).toBeUndefined()
    await expect.poll(paid, PATIENTLY).toBe(2)
  })

  test('sends a form only by a key, and only on the page that was seen last', async () => {
    await show('<form method="post" action="/pay"><input title="卡号" autofocus></form>')
    // A line break in typed text could send the form unnoticed, so it is refused here with a hint
    // at the key tool.
    expect((await run.call('type', { n: run.n('卡号'), text: '\n' })).error).toContain('browser_key')
    await run.click('卡号')
    // The address changes without a load. Enter acts on whatever has the focus, so it isn't sent
    // until the page has been read under its new address.
    await run.command('playwright_evaluate', { expression: `history.pushState(null, '', '/checkout')` })
    expect((await run.call('key', { key: 'Enter' })).error).toContain('browser_read')

    const help = await run.open('http://help.test/', { new_tab: true })
    // Closing the second tab makes the form's tab current again, but the page seen last was the
    // other one, so Enter needs a new reading once more.
    await run.call('close', { tab: help.tabId })
    expect((await run.call('key', { key: 'Enter' })).error).toContain('browser_read')
    expect(paid()).toBe(0)
    await run.call('read')
    await run.call('key', { key: 'Enter' })
    await expect.poll(paid, PATIENTLY).toBe(1)
  })

  test('an approval learns whether anybody has done something on the page, also in a frame of another site', async () => {
    chrome.pages['/frame'] = '<button>框里</button>'
    const page = await show(`<iframe src="http://bank.test/frame"></iframe> <input title="备注"> <b>1</b>
      <input type="checkbox" title="礼品"> <button>展开</button>
      <script>setInterval(() => {
        document.querySelector('b').textContent++
        document.querySelector('button').click()
        document.querySelector('[type=checkbox]').click()
      }, 20)</script>`)
    expect(page).not.toHaveProperty('touches')
    // Object() gives up the type of the answer, since `touches` comes only on request and isn't in
    // every page.
    const touches = async () => Object(await run.call('read', { with_touches: true })).page.touches
    // The frame may still be loading.
    await expect.poll(async () => new Set([await touches(), await touches()]).size, PATIENTLY).toBe(1)
    const seen = [await touches()]
    for (const touch of [
      () => run.click('框里'),
      () => run.click('展开'),
      () => run.call('type', { n: run.n('备注'), text: '你好' }),
      () => run.call('key', { key: 'Tab' }),
      () => run.command('playwright_evaluate', { expression: '0' }),
    ]) {
      await touch()
      seen.push(await touches())
    }
    // The first reading and one after each of the five actions, all different. The evaluation
    // counts too, although its expression changes nothing.
    expect(new Set(seen).size).toBe(6)
  })

  test('works a page that Chrome brings back as it was left, in an earlier turn too', async () => {
    chrome.pages['/frame'] = `<button ${PAY}>框里支付</button>`
    chrome.pages['/next'] = '下一页'
    const { tabId } =
      await show(`<input aria-label="数量"><iframe src="http://bank.test/frame"></iframe><a href="/next">下一步</a>
      <script>onpageshow = ({ persisted }) => { document.title = persisted ? '原样' : '新的' }</script>`)
    await run.call('type', { n: run.n('数量'), text: '4' })
    await run.click('下一步')
    await run.end()

    // The first run is over, so the restored page was last worked by a run that no longer exists.
    // The new one has to work it and its frame from the other site all the same.
    run = new AgentRun(runtime)
    onTestFinished(() => run.end())
    await run.call('open', { tab: tabId })
    expect((await run.call('back')).page.title).toBe('原样')
    expect(await run.call('set_value', { n: run.n('数量'), value: '5' })).toMatchObject({ matches: true })
    await run.click('框里支付')
    await expect.poll(paid, PATIENTLY).toBe(1)
  })

  test('says that a file is being downloaded, by a click or by its address', async () => {
    chrome.pages['/score.zip'] = '谱'
    // Answers after 1.5 s, so the new tab exists for a while before it turns out to be a download.
    chrome.pages['/slow.zip'] = () => new Promise((answer) => setTimeout(answer, 1500, '谱'))
    const { url } = await show(`<a href="/score.zip">下载</a>
      <a href="/score.zip" target="_blank">附件</a><a href="/slow.zip" target="_blank">大附件</a>`)
    // The page stays as it was, and the note names the file.
    expect(await run.click('下载')).toMatchObject({ download: expect.stringContaining('「score.zip」'), page: { url } })
    for (const inNewTab of ['附件', '大附件']) {
      expect(await run.click(inNewTab)).toMatchObject({ download: expect.stringContaining('新标签页'), page: { url } })
    }
    // The note belongs to the step that started the download and isn't repeated.
    expect(await run.call('read')).not.toHaveProperty('download')
    expect(await run.call('open', { url: new URL('/score.zip', url).href })).toHaveProperty('download')
  })

  test('says how to see a PDF, which has no text for it', async () => {
    chrome.pages['/rules.pdf'] = '%PDF-1.4'
    const { url } = await show('')
    await run.call('open', { url: new URL('/rules.pdf', url).href })
    // The plain reading can't give the text of the document, so `more` points to the picture.
    expect((await run.call('read')).page.more).toContain('with_image')
  })

  test('lets a site’s service worker start, without which none of its pages would load again', async () => {
    chrome.pages['/worker.javascript'] = '//'
    chrome.pages['/app'] = `<script>navigator.serviceWorker.register('/worker.javascript')
      navigator.serviceWorker.ready.then(() => { document.body.textContent = '可以离线使用' })</script>`
    // Service workers need a secure context, and names under localhost count as one without HTTPS.
    await run.open('http://app.localhost/app')
    await expect.poll(async () => (await run.call('read')).page.body, PATIENTLY).toBe('可以离线使用')
  })

  test('says that only the user can choose a file', async () => {
    // The button opens the chooser of a hidden field by script, so the click is where it shows.
    // The next reading doesn't repeat the note.
    await show('<input type="file" hidden id="photo"><button onclick="photo.click()">上传照片</button>')
    expect(await run.click('上传照片')).toMatchObject({ upload: expect.stringContaining('只有用户') })
    expect(await run.call('read')).not.toHaveProperty('upload')
  })

  test('says what keeps the browser from sending a form, until it is put right', async () => {
    chrome.pages['/sent'] = '收到'
    await show(`<form action="/sent"><label><input type="checkbox" required>同意</label><button>提交</button></form>`)
    // The browser's own validation stops the form without any change in the page, so `more` has to
    // name the field that is missing. It goes away once the box is ticked.
    expect((await run.click('提交')).page.more).toContain('「同意」')
    expect((await run.click('同意')).page).not.toHaveProperty('more')
    expect((await run.click('提交')).page.body).toBe('收到')
  })

  test('ticks boxes that lie behind their decoration', async () => {
    // The boxes are invisible and lie behind everything, so they have to be ticked through their
    // labels. The second label consists mostly of a link that would leave the page, which leaves
    // the 22px of padding to click.
    await show(`<style>input { position: absolute; z-index: -1; opacity: 0 }</style>
      <p><label><input type="checkbox"><span style="display:inline-block;width:22px;height:22px"></span>记住</label>
      <p><input type="radio" id="r"><label for="r" style="display:inline-block;padding-left:22px">同意<a href="/pay">很长的服务条款</a></label>`)
    await run.click('记住')
    const { page } = await run.click('同意很长的服务条款')
    expect(page.elements).toMatchObject([{ checked: true }, { checked: true }, { role: 'link' }])
  })

  test('gives as many stars as it is told to, and tells how many there are', async () => {
    const star = (n: number) => `<label for="s${n}">★</label><input type="radio" id="s${n}" aria-label="${n} 星">`
    // The three invisible radios are stacked in one place over the first star. A click by position
    // couldn't choose between them, so it has to go through the third one's label.
    await show(`<style>input { position: absolute; top: 8px; left: 8px; opacity: 0 }</style>${[1, 2, 3].map(star).join('')}
      <p role="slider" aria-label="物流" aria-valuenow="4">★★★★</p>`)
    const { elements } = (await run.click('3 星')).page
    expect(elements).toMatchObject([{ checked: false }, { checked: false }, { checked: true }, { value: '4' }])
  })

  test('opens a list of choices that lies behind the chosen one', async () => {
    // The chosen text covers the input completely, but both lie in the box whose handler opens the
    // list, so a click on the cover counts as one on the input.
    await show(`<div style="cursor:pointer;position:relative" onclick="list.hidden = false"><input role="combobox" aria-label="类型">
      <p style="position:absolute;inset:0;margin:0">年假</p></div><p id="list" hidden>事假</p>`)
    expect((await run.click('类型')).page.body).toContain('事假')
  })

  test('tells whether a switch is on that a component library draws beside its invisible box', async () => {
    // The real box has no width, so its state must be joined to the words drawn beside it, as a
    // single element.
    const { elements } = await show(`<p><input type="checkbox" role="switch" checked style="width:0;margin:0">
      <span style="cursor:pointer">自动续费</span>`)
    expect(elements).toMatchObject([{ name: '自动续费', checked: true }])
  })

  test('reads a page of thousands of icons and hundreds of buttons in time', async () => {
    // There is nothing to compare: the reading that show waits for has to come back before its
    // time runs out, with 400 buttons of one name and 50,000 empty elements.
    await show(`${'<p><button>确定</button></p>'.repeat(400)}${'<i></i>'.repeat(50_000)}`)
  })

  test('reads a page whose old library has changed how lists become JSON, or that has names of the browser’s own', async () => {
    const page = await show(
      `<script>Array.prototype.toJSON = () => '[]'; var performance = null</script><button>好</button>`,
    )
    expect(page).toMatchObject({ body: '好', elements: [{ name: '好' }] })
  })

  test('shows which file the user has chosen', async () => {
    // Scripts can't write a path into a file field, but they can assign a list of files made with
    // DataTransfer.
    const { elements } = await show(`<input type="file" title="证据"><script>
      const chosen = new DataTransfer()
      chosen.items.add(new File(['%PDF'], '合同.pdf'))
      document.querySelector('input').files = chosen.files
    </script>`)
    expect(elements).toMatchObject([{ role: 'button', name: '证据', value: '合同.pdf' }])
  })

  test('no password reaches the model, not even one that the page then shows', async () => {
    // Three ways for a secret to slip out: as part of the link around the field, as the name of a
    // button labelled by it, and from an ordinary field that is masked by style alone. The button
    // then turns the password into plain text.
    await show(`<a href="#">行 <label><input type="checkbox"><input id="p" type="password" title="密码" value="saved-secret"></label></a>
      <button aria-labelledby="p" onclick="p.type='text'">显示</button>
      <input style="-webkit-text-security:disc" value="masked-secret">`)
    const answers = [await run.call('read'), await run.call('set_value', { n: run.n('密码'), value: 'typed-secret' })]
    answers.push(await run.click('显示'))
    // Without this check, answers that failed and therefore held no text would pass the next line.
    expect(answers.map(({ error }) => error).filter(Boolean)).toEqual([])
    // The ending is common to the saved, the typed and the masked value, so one search covers all
    // three in everything that was answered.
    expect(JSON.stringify(answers)).not.toContain('-secret')
  })

  test('refuses what would run code, read files or reach beyond the tab', async () => {
    const page = await show(`<button id="b" ${PAY}>立即支付</button><input type="file">`)
    for (const url of ['javascript:b.click()', ' JavaScript:b.click()', 'file:///etc/passwd', 'chrome://settings']) {
      // The same addresses are tried through the tool and through the command, as each is a way in
      // of its own.
      expect((await run.call('open', { url })).error).toContain('http')
      expect((await run.command('navigate_tab_url', { url })).error).toContain('http')
    }
    for (const method of ['Network.getAllCookies', 'DOM.setFileInputFiles', 'Target.createTarget', 'Page.navigate']) {
      expect((await run.command('tab_cdp_call', { method })).error).toContain('不允许')
    }
    const evaluate = { method: 'Runtime.evaluate', params: { expression: 'document.title' } }
    expect(await run.command('tab_cdp_call', evaluate)).toMatchObject({ result: { value: '页' } })

    const other = new AgentRun(runtime)
    for (const type of ['tab_cdp_call', 'tab_screenshot', 'playwright_evaluate', 'navigate_tab_url']) {
      // One set of members serves the four commands, which all point at the first run's tab. The
      // run that sends them doesn't own it.
      const members = { ...evaluate, expression: '1', url: page.url, tab_id: `${page.tabId}` }
      expect((await other.command(type, members)).error).toContain('不是这个任务的')
    }
    await other.end()
    // Chrome would close the port of all runs over this one.
    const huge = { method: 'Runtime.evaluate', params: { expression: ' '.repeat(2 ** 20) } }
    expect((await run.command('tab_cdp_call', huge)).error).toContain('1 MiB')
    expect((await run.command('playwright_evaluate', { expression: `'x'.repeat(4e6)` })).value).toHaveLength(4e6)
    expect(paid()).toBe(0)
  })

  test('holds a dialog until it is answered, and loses no unsent text', async () => {
    const page = await show(`<button onclick="o.textContent = prompt('多少？')">问</button><p id="o"></p>
      <script>onbeforeunload = (event) => event.preventDefault()</script>`)
    // The page is stopped inside prompt() until someone answers, so the click comes back with the
    // dialog and without an error.
    const { dialog, error } = await run.click('问')
    expect({ dialog, error }).toMatchObject({
      dialog: { type: 'prompt', message: '多少？', url: page.url },
      error: undefined,
    })
    // While the dialog is open, further steps aren't carried out.
    expect((await run.click('问')).error).toContain('没有执行')
    expect((await run.command('tab_get_js_dialog')).dialog).toEqual(dialog)
    const accept = { dialog_id: dialog?.id, action: 'accept', prompt_text: '三个' }
    // An answer with a wrong id fails and leaves the dialog open, as the right id still works
    // afterwards.
    expect((await run.command('tab_handle_js_dialog', { ...accept, dialog_id: 'x' })).error).toBeDefined()
    expect((await run.command('tab_handle_js_dialog', accept)).page.body).toContain('三个')

    // The page asks before it is left. Chrome grants it that question only after a user's action,
    // which the click above was.
    const leaving = await run.call('open', { url: 'http://elsewhere.test/' })
    expect(leaving.dialog?.type).toBe('beforeunload')
    // Dismissing means to stay, so the address and the text entered are still there.
    const stayed = await run.command('tab_handle_js_dialog', { dialog_id: leaving.dialog?.id, action: 'dismiss' })
    expect(stayed.page).toMatchObject({ url: page.url, body: expect.stringContaining('三个') })
    // Closing the tab gives no dialog back, although the page would ask again.
    expect(await run.call('close', { tab: page.tabId })).toEqual({ closed: true })
    await expect.poll(() => chrome.urls(), PATIENTLY).not.toContain(page.url)
  })

  test('of a long page it gives what is near the view, and the rest on scrolling', async () => {
    // 3000 links of 20px make a page of 60,000px, far more than a single answer may hold.
    const links = Array.from(
      { length: 3000 },
      (_, n) => `<a href="/${n}" style="display:block;height:20px">链接第${n}号</a>`,
    )
    const top = await show(links.join(''))
    expect(JSON.stringify(top).length).toBeLessThan(40_000)
    expect(top).toMatchObject({ more: expect.any(String), body: expect.stringMatching(/^链接第0号\n/) })
    await run.call('scroll', { distance: 59_000 })
    await expect.poll(async () => (await run.call('read')).page.body, PATIENTLY).toContain('链接第2999号')
    // This link begins at about 2955 × 20 = 59,100px, close to where the view is after the scroll,
    // so it is listed with a number.
    expect(run.n('链接第2955号')).toBeGreaterThan(0)
  })

  test('a table says which places are empty, marked or taken by the lesson before', async () => {
    // The first table mixes merged, hidden, empty, ticked and coloured cells. The later ones are
    // pieces of one table as component libraries build it: a heading apart from its rows, a row of
    // no height that only sets widths, and a fixed first column drawn a second time.
    const page = await show(`<style>.tick::after { content: '✓' } .busy { background: red; width: 9px; height: 9px }
        th > i, td > i:not(.tick) { visibility: hidden }</style>
      <table><tr><th>节<th>周一<th>周二<th>周三<th>周四
        <tr><td>1<td><td rowspan="2">英语<td colspan="2">体育
        <tr><td>2<td>数学<td hidden>无<td>&nbsp;<td>物理
        <tr><td>值日<td><i class="tick"></i><td><div></div><td><div class="busy"></div><td><input type="checkbox">
        <tr><td colspan="99">放学</table>
      <table><tr><th>日期<th>号源<th>医生</table> <table><tr><td>周五<td><td>王医生</table>
      <table><tr><td>排版<td><td>用的</table>
      <table><tr><th><i>姓名</i><th>语文<th>数学</table>
      <table><tr style="font-size: 0">${'<td style="padding: 0">&nbsp;'.repeat(3)}
        <tr><td><i>张三</i><td>90<td></table>
      <table><tr><th>姓名<th><i>语文</i><th><i>数学</i></table>
      <table><tr><td>张三<td><i>90</i><td><i></i></table>`)
    // A dash is an empty place, 〃 one taken by the cell beside or above, and ▪ a mark without
    // words. 英语 spans two rows, so the second row reads 2, 数学, 〃, –, 物理. The span of 99 is cut to
    // the table's five columns. The empty cell of a layout table isn't shown.
    expect(page.body.split('\n')).toEqual([
      '节 周一 周二 周三 周四',
      '1 – 英语 体育 〃',
      '2 数学 〃 – 物理',
      '值日 ▪ – ▪ ▪',
      '放学 〃 〃 〃 〃',
      '日期 号源 医生',
      '周五 – 王医生',
      '排版 用的',
      ...['语文 数学', '90 –', '姓名', '张三'],
    ])
  })

  test('an old time or price says that it is crossed out', async () => {
    const page = await show('<p>周六 <s>10:00</s> <b>11:00</b><p><del><i></i> <i>¥398</i></del>¥268<p><s></s>完')
    // Crossed-out text is put in brackets with a word for it, and an empty crossed-out element
    // adds nothing.
    expect(page.body).toBe('周六 （已划掉：10:00） 11:00\n（已划掉：¥398）¥268\n完')
  })

  test('says what is cut off or missing, and what a field has not taken', async () => {
    const answered = Promise.withResolvers<string>()
    chrome.pages['/slow'] = () => answered.promise
    chrome.pages['/mail'] = '<p>一封新邮件'
    // 127 options, of which the first 100 are listed, 0号 to 99号, and the remaining 27 are counted.
    const options = Array.from({ length: 127 }, (_, at) => `<option>${at}号`).join('')
    // Hidden frames with the same text come before the visible one, so they mustn't use up what
    // may be read of frames.
    const hidden = '<iframe hidden src="/mail"></iframe>'.repeat(31)
    const page =
      await show(`<textarea title="公告">${'字'.repeat(1106)}</textarea><select title="号">${options}</select>
      <input title="摘要" maxlength="6">
      ${hidden}<iframe src="/slow"></iframe><iframe src="/mail"></iframe>`)
    expect(page.elements).toMatchObject([
      { value: `${'字'.repeat(500)}…（共 1106 字，这里只有前 500 字；要改写，先用 cu_browser_call 读全文）` },
      { options: expect.arrayContaining(['99号', '…（还有 27 项没列出，也能选）']) },
      {},
    ])
    const read = async () => (await run.call('read')).page
    // One frame hasn't been answered yet. The text of the others is given, and `more` says that
    // one is missing until it arrives.
    await expect
      .poll(read, PATIENTLY)
      .toMatchObject({ body: expect.stringContaining('一封新邮件'), more: expect.stringContaining('1 frame') })
    answered.resolve('<p>第二封')
    await expect.poll(read, PATIENTLY).not.toHaveProperty('more')

    // The field holds 6 characters. The answer counts the 9 that were sent, and the note says that
    // not all were taken. Three fit, so there is no note.
    const typed = await run.call('type', { n: run.n('摘要'), text: '一二三四五六七八九' })
    expect(typed).toMatchObject({ typed: 9, note: expect.any(String) })
    expect(await run.call('type', { n: run.n('摘要'), text: '一二三' })).not.toHaveProperty('note')

    // This frame has no page of its own from the server; its editable body is written by script
    // and must be read like others.
    await show(`<iframe src="javascript:document.write('<body contenteditable>旧公告')"></iframe>`)
    await expect.poll(read, PATIENTLY).toMatchObject({ elements: [{ role: 'textbox', value: '旧公告' }] })
    expect(await read()).not.toHaveProperty('more')
  })

  test('a long text is read to its end by following what each page says of the rest', async () => {
    // Each of the 130 paragraphs has 160 characters after its number, together over 20,000, so
    // several readings are needed.
    let page = await show(
      Array.from({ length: 130 }, (_, n) => `<p>〔${n}〕${'当事人应当履行义务。'.repeat(16)}`).join(''),
    )
    const articles = new Set<string>()
    for (let readings = 0; readings < 4; readings++) {
      for (const [number] of page.body.matchAll(/〔\d+〕/g)) articles.add(number)
      // The distance to go comes from the page's own hint. Without one the match is undefined,
      // Number gives NaN, and the loop ends.
      const distance = Number(/distance (\d+)/.exec(page.more ?? '')?.[1])
      if (!distance) break
      page = (await run.call('scroll', { distance })).page
    }
    // A set counts repeated paragraphs once, so overlapping readings do no harm, but a gap between
    // two of them would be seen here.
    expect(articles.size).toBe(130)
    expect(page.more).toContain('ends here')
  })

  // With "hidden", the page scrolls it by script.
  test.each(['auto', 'hidden'])(
    'a list of overflow %s that draws only what is in view is read to its end',
    async (overflow) => {
      // Three other boxes scroll as well: repeated notices, an almost empty one, and a chat that
      // starts at its bottom. The last has 42 rows of 40px, 1680px in all, but draws just six from
      // the present position, so the others don't exist until it is scrolled.
      let { body } = await show(`<h1>团队</h1>
      <div style="height:150px;overflow:auto">${'<p>公告'.repeat(99)}</div>
      <div style="height:150px;overflow:auto">答复<p style="height:900px"></div>
      <div style="height:150px;overflow:auto;display:flex;flex-direction:column-reverse">${'<p>聊天</p>'.repeat(99)}</div>
      <div id="team" style="height:200px;overflow:${overflow}"><div style="height:1680px;position:relative"><i></i></div></div>
      <script>
        const draw = () => {
          const first = Math.floor(team.scrollTop / 40)
          team.firstChild.innerHTML = [0, 1, 2, 3, 4, 5].map((at) => first + at).filter((at) => at < 42)
            .map((at) => '<div style="position:absolute;top:' + at * 40 + 'px">成员' + at + '</div>').join('')
        }
        draw()
        team.addEventListener('scroll', draw)
        if (team.style.overflow === 'hidden') team.onwheel = ({ deltaY }) => { team.scrollTop += deltaY }
      </script>`)
      const members = new Set<string>()
      for (let readings = 0; readings < 20; readings++) {
        for (const [member] of body.matchAll(/成员\d+/g)) members.add(member)
        // The body names the box to scroll and how far. The loop does what it says, and when no
        // such hint is left, the list has to be complete.
        const [, n, distance] = /n (\d+)，distance (\d+)/.exec(body) ?? []
        if (!n) break
        body = (await run.call('scroll', { n: Number(n), distance: Number(distance) })).page.body
      }
      expect(members.size).toBe(42)
      // The mark of an unfinished list must be gone as well, or a reader would go on scrolling.
      expect(body).not.toContain('没完')
    },
  )

  test('follows a page into the tab that it opens, and takes pictures', async () => {
    chrome.pages['/child'] = '子页'
    const parent = await show('<a href="/child" target="_blank">新窗口</a>')
    // The new tab becomes the run's current one within the step, so the click already answers with
    // the child page.
    const { page } = await run.click('新窗口')
    expect(page.body).toBe('子页')
    expect(await run.call('tabs')).toMatchObject({
      tabs: [{ tabId: parent.tabId }, { url: page.url }],
      current: page.tabId,
    })
    expect(await pagesInFront(new URL(page.url).origin)).toEqual([])

    // Called on the runtime directly to see the parts of the content, text first and then the
    // picture.
    const { content } = await runtime.call('agent', 'browser_read', { with_image: true }, run.id)
    expect(content).toMatchObject([{ type: 'text' }, { mimeType: 'image/png', data: expect.stringMatching(/^iVBOR/) }])
    expect(await run.command('tab_screenshot')).toEqual({
      mime_type: 'image/png',
      data: expect.stringMatching(/^iVBOR/),
    })

    // The user closes the tab, not the run. The run learns of it a little later and falls back to
    // the tab it came from.
    await chrome.user('close', page.url)
    await expect.poll(async () => (await run.call('tabs')).current, PATIENTLY).toBe(parent.tabId)
  })

  test('does not click through a cover, and says when a click may have gone through', async () => {
    // The tab is closed as soon as the payment arrives, so the click has taken effect but can't
    // report it. `page` is assigned by the time this runs, since the handler waits for a click.
    chrome.pages['/pay'] = async () => {
      await chrome.user('close', page.url)
      return ''
    }
    // An empty strip lies over the first button, so the error names it by the words of the box it
    // belongs to. The second button keeps the page busy for 9 seconds after its request, so no
    // answer can come before the tab is gone.
    const page =
      await show(`<button ${PAY}>盖着</button><div><p style="position:fixed;inset:0 0 auto;height:40px;margin:0"></p>登录后继续 <button>登录</button></div>
      <p style="margin-top:50px"><button onclick="fetch('/pay'); for (const end = Date.now() + 9000; Date.now() < end; );">付</button>`)
    expect(await run.click('盖着')).toEqual({ error: '这个元素被「登录后继续 登录」挡住了，没有点。' })
    expect(await run.click('付')).toMatchObject({ error: expect.any(String), outcomeUnknown: true })
    // One payment, from the second button: the covered one wasn't pressed.
    expect(paid()).toBe(1)
  })

  test('says that a wheel has to be turned before what lies above can be clicked', async () => {
    // The item is moved 900px up by a transform in a box of 20px, so scrolling can't bring it into
    // view.
    await show(`<div style="height:20px;overflow:hidden"><div style="transform:translateY(-900px)"><button>08</button>`)
    expect(await run.click('08')).toEqual({ error: expect.stringContaining('滚轮') })
  })

  test('leaves music playing', async () => {
    await show('')
    const radio = 'http://radio.test/on-air'
    await chrome.open(radio)
    // Starts a tone in a tab of the user's that the run doesn't own.
    await chrome.evaluate(
      radio,
      'const radio = new AudioContext(), tone = radio.createOscillator(); tone.connect(radio.destination); tone.start()',
    )
    const tab = async () => {
      const { tabs } = await bridge.request<TabListing>('tamsk.tabs.reusable')
      return tabs.find(({ url }) => url === radio)
    }
    await expect.poll(tab, PATIENTLY).toMatchObject({ audible: true })
    // Puts another tab in front, so the radio plays in the background, where it could be mistaken
    // for one to reuse.
    await chrome.open('http://news.test/')
    await run.open('http://radio.test/programme', { new_tab: true })
    // The run opened a page of the same site, and the playing tab must still have its address.
    expect(await chrome.urls()).toContain(radio)
  })

  test('after browser_stop tools answer an error, and no broken connection', async () => {
    await show('完')
    expect(await run.call('stop')).toMatchObject({ stopped: true, cleanupComplete: true })
    // The whole answer is compared, so no page or other leftover comes with the error.
    expect(await run.call('read')).toEqual({ error: '浏览器任务已停止' })
  })
})

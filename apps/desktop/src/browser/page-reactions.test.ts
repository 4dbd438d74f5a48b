/** Steps on pages that act by themselves meanwhile: they ask their server, take the focus, or lay something over. */
import { setTimeout as sleep } from 'node:timers/promises'
import { describe, expect, test } from 'vitest'
import { lacks } from '../../../server/test/programs.ts'
import { eachInChrome, PATIENTLY, type TestInChrome } from '../../test/user-chrome.ts'

describe.skipIf(lacks('chromium'))('on a page that acts by itself', () => {
  // Empty until eachInChrome fills the three before each test, so they can be used inside tests
  // but not while the tests are being declared.
  let { chrome, run, show } = {} as TestInChrome
  eachInChrome((test) => {
    ;({ chrome, run, show } = test)
  })
  // Makes a page handler that answers after the given milliseconds. The one below never answers,
  // for requests that must stay open.
  const after = (ms: number, answer: string) => () => sleep(ms, answer)
  const never = () => new Promise<string>(() => {})

  test('a step answers the page that its server’s answer makes', async () => {
    chrome.pages['/search'] = after(900, '赵六')
    chrome.pages['/save'] = after(400, '')
    chrome.pages['/list'] = after(400, '牛奶')
    chrome.pages['/login'] = after(400, '')
    chrome.pages['/home'] = '欢迎回来'
    // beBusy blocks the page for 200 ms after an answer has arrived, so the network is quiet well
    // before the text changes. A step that stopped at the last answer would read the old text.
    await show(`<p id="list">张三</p><script>
      const beBusy = (text) => { for (const end = Date.now() + 200; Date.now() < end; ); return text }
      const ask = (path) => fetch(path).then((answer) => answer.text()).then(beBusy)
      const show = (text) => { list.textContent = text }</script>
      <button onclick="ask('/search').then(show)">搜索</button>
      <button onclick="if (confirm('保存？')) ask('/save').then(() => ask('/list')).then(show)">保存</button>
      <button onclick="ask('/login').then(() => { location = '/home' })">登录</button>`)
    // The result appears after about 900 + 200 ms, the request and then the busy time.
    expect((await run.click('搜索')).page.body).toContain('赵六')
    // The confirm box stops the click halfway, so the click answers with the dialog. Accepting it
    // starts two requests in a row, about 400 + 200 + 400 + 200 ms, and that answer must wait for
    // both.
    const { dialog } = await run.click('保存')
    const saved = await run.command('tab_handle_js_dialog', { dialog_id: dialog?.id, action: 'accept' })
    expect(saved.page.body).toContain('牛奶')
    expect((await run.click('登录')).page.body).toBe('欢迎回来')
  })

  test('a dialog that was answered isn’t read while it fades away', async () => {
    chrome.pages['/pay'] = after(400, '')
    // The page puts the result before the box and then fades the box for 400 ms before removing
    // it. The text read in between must leave the fading question out.
    await show(`<div id="dialog">支付 ¥428？<button onclick="fetch('/pay').then(finish)">确定</button></div><script>
      const finish = () => {
        dialog.before('已付款')
        dialog.animate({ opacity: 0 }, 400).finished.then(() => dialog.remove())
      }</script>`)
    expect((await run.click('确定〔支付 ¥428？〕')).page.body).toBe('已付款')
  })

  test('a field with a list of matches answers them, though the page asks for them late', async () => {
    chrome.pages['/people'] = after(400, '张伟 市场部')
    // The page waits 400 ms before it even asks, and the answer takes another 400 ms. When the
    // typing ends there is no open request to wait for yet, so the step must allow for one that
    // comes late.
    await show(`<input role="combobox" aria-label="交接人"><p id="list"></p><script>
      const look = () => fetch('/people').then((answer) => answer.text()).then((text) => { list.textContent = text })
      document.querySelector('input').oninput = () => setTimeout(look, 400)</script>`)
    expect((await run.call('type', { n: run.n('交接人'), text: '张伟' })).page.body).toBe('张伟 市场部')
  })

  test('of a server that is slower still it is told, and the next reading waits for it', async () => {
    const { promise, resolve } = Promise.withResolvers<string>()
    chrome.pages['/report'] = () => promise
    await show(
      `<p id="state">未提交</p><button onclick="fetch('/report').then(() => { state.textContent = '已受理' })">提交报修</button>`,
    )
    // The promise is still unresolved here, so the click gives up waiting and says so in
    // `unanswered`.
    expect(await run.click('提交报修')).toMatchObject({ unanswered: expect.any(String) })
    // Resolves half a second after the reading has begun, so a reading that didn't wait would
    // still show the old state.
    setTimeout(resolve, 500, '')
    const answer = await run.call('read')
    expect(answer.page.body).toContain('已受理')
    expect(answer).not.toHaveProperty('unanswered')
  })

  test('no step waits for what the page had open before', async () => {
    chrome.pages['/messages'] = never
    // Both requests go to one path that never answers, and the first is open before the click. The
    // second, made by the click itself, mustn't be reported either.
    await show(`<script>fetch('/messages?since=1')</script>
      <button onclick="fetch('/messages?since=2')">刷新</button>`)
    expect(await run.click('刷新')).not.toHaveProperty('unanswered')
  })

  // Two ways for a frame to end its open request: the message makes the outer page remove the
  // frame, and the address moves the frame itself to another page.
  test.each(['parent.postMessage("", "*")', 'location = "/home"'])(
    'no answer is owed to a frame that is gone or has moved on, as a login does by %s',
    async (leave) => {
      chrome.pages['/log'] = never
      chrome.pages['/login'] = `<button onclick='fetch("/log"); ${leave}'>登录</button>`
      await show(`<iframe src="http://passport.test/login"></iframe>
        <script>onmessage = () => document.querySelector('iframe').remove()</script>`)
      await run.click('登录')
      // Removing or moving the frame takes a moment after the click has answered, so the readings
      // are repeated until nothing is owed.
      await expect.poll(() => run.call('read'), PATIENTLY).not.toHaveProperty('unanswered')
    },
  )

  test('an answer is owed to a frame in which an inner one moves on', async () => {
    chrome.pages['/search'] = after(900, '赵六')
    // The frame asks for its result and at the same moment moves its inner frame on. That move
    // mustn't cancel the 900 ms wait that is owed to the outer one.
    chrome.pages['/app'] =
      `<button onclick="search()">搜索</button><iframe src="/ad"></iframe><script>const search = () => {
      fetch('/search').then((answer) => answer.text()).then((text) => { document.body.textContent = text })
      frames[0].location = '/ad'
    }</script>`
    await show('<iframe src="http://portal.test/app"></iframe>')
    expect((await run.click('搜索')).page.body).toBe('赵六')
  })

  test('text is added to a formatted one without a loss, also below an editor’s empty last line', async () => {
    const draft = '<p>要<b>买</b>：</p><ol><li>米</li><li>面</li></ol>'
    // The same draft in three kinds of editor: an element of the page, the editable body of a
    // frame, and a frame with designMode on.
    chrome.pages['/editor'] = `<body contenteditable aria-label="框里">${draft}`
    chrome.pages['/old-editor'] = `<script>document.designMode = 'on'</script><body aria-label="老论坛">${draft}`
    // The draft is followed by an empty last line that must stay below the added item. The reply
    // has a quotation with a picture that must survive. An email field offers no caret position to
    // scripts, so adding at its end can't rely on one.
    await show(`<div contenteditable aria-label="草稿">${draft}<p><br></p></div><iframe src="/editor"></iframe><iframe src="/old-editor"></iframe>
      <div contenteditable aria-label="回信"><br><blockquote>原信 <img alt="图"></blockquote></div>
      <label><input type="checkbox">其他 <input type="email" aria-label="抄送" value="a@b.c"></label>`)
    for (const name of ['草稿', '框里', '老论坛']) {
      expect(await run.call('type', { n: run.n(name), text: '\n油', add: 'end' })).not.toHaveProperty('note')
    }
    await run.call('type', { n: run.n('回信'), text: '好的。\n谢谢', add: 'start' })
    await run.call('type', { n: run.n('抄送'), text: ',d@e.f', add: 'end' })
    // The labelled elements come first in page order, then the bodies of the two frames, which the
    // destructuring below relies on. Fields give their value and editors their markup.
    const expression = `[...document.querySelectorAll('[aria-label]'), ...[0, 1].map((at) => frames[at].document.body)].map((it) => it.value ?? it.innerHTML)`
    const [written, reply, copies, ...framed] = (await run.command('playwright_evaluate', { expression }))
      .value as string[]
    // The line break became a list item after the last one, and the empty paragraph is still
    // there.
    expect(written).toBe('<p>要<b>买</b>：</p><ol><li>米</li><li>面</li><li>油</li></ol><p><br></p>')
    for (const editor of framed) expect(editor).toContain('<li>面</li><li>油</li></ol>')
    expect(reply).toMatch(/^好的。.*谢谢.*<blockquote>原信 <img alt="图"><\/blockquote>/)
    expect(copies).toBe('a@b.c,d@e.f')
  })

  test('a new line is a new paragraph also in an editor that makes its own, and after a table stands below it', async () => {
    // The first editor cancels the browser's paragraph, adds a rule and a space, and sets the
    // caret behind the space itself. The second holds nothing but a table, so new text has to get
    // out of the last cell.
    await show(`<div contenteditable aria-label="清单">米</div><div contenteditable aria-label="周报"><table><td>周一</table></div>
      <script>
        const editor = document.querySelector('[contenteditable]')
        editor.onbeforeinput = (event) => {
          if (event.inputType !== 'insertParagraph') return
          event.preventDefault()
          editor.append(document.createElement('hr'), ' ')
          getSelection().collapse(editor.lastChild, 1)
        }
      </script>`)
    for (const name of ['清单', '周报']) await run.call('type', { n: run.n(name), text: '\n面', add: 'end' })
    const expression = `[...document.querySelectorAll('[contenteditable]')].map((it) => it.innerHTML)`
    const { value } = await run.command('playwright_evaluate', { expression })
    // The position of the editor's own space is left open, since the typed text may come before or
    // after it.
    expect(value).toEqual([expect.stringMatching(/^米<hr>面\s*$/), expect.stringMatching(/<\/table>.*面/)])
  })

  test.each([
    ['looks late where the caret is', '', 'beforeinput'],
    ['knows only the key', 'public-DraftEditor-content', 'keydown'],
  ])('a new line is a new paragraph in its place in an editor that %s', async (_, kind, event) => {
    // The editor learns of the caret 50 ms late and starts out at the first paragraph. A line
    // break sent at once would put the new paragraph after the first one instead of the second.
    await show(`<div contenteditable class="${kind}" aria-label="公告"><p>米</p><p>面</p></div><script>
      const editor = document.querySelector('div')
      let caret = editor.firstChild
      document.onselectionchange = () => setTimeout((node) => { caret = node }, 50, getSelection().anchorNode)
      editor.on${event} = (event) => {
        if (event.inputType !== 'insertParagraph' && event.key !== 'Enter') return
        event.preventDefault()
        caret.insertAdjacentHTML('afterend', '<p title="其三"><br></p>')
        getSelection().collapse(caret.nextSibling, 0)
      }</script>`)
    await run.call('type', { n: run.n('公告'), text: '\n油', add: 'end' })
    const { value } = await run.command('playwright_evaluate', { expression: 'editor.innerHTML' })
    // The title marks the paragraph that the editor made itself, so a browser paragraph in the
    // same place would fail here.
    expect(value).toBe('<p>米</p><p>面</p><p title="其三">油</p>')
  })

  test('no text goes into a field that keeps the focus', async () => {
    // The second field passes the focus back once and keeps it at the next try. The inner textbox
    // lies in an editor that holds the focus for it. Both must accept text. After the button, the
    // drawn panel pulls back any focus that leaves it.
    await show(`<input aria-label="地址"><input aria-label="离店" onfocus="this.onfocus = null; this.previousSibling.focus()"><div contenteditable aria-label="备注"><p role="textbox" aria-label="一段">甲</p></div>
      <div id="draw" hidden><input aria-label="抽奖手机号"></div><button onclick="keepFocus()">抽奖</button><script>
      const keepFocus = () => {
        draw.hidden = false
        const back = () => draw.firstChild.focus()
        addEventListener('focusin', ({ target }) => draw.contains(target) || setTimeout(back))
        back()
      }</script>`)
    for (const name of ['地址', '一段 甲', '离店']) {
      expect(await run.call('type', { n: run.n(name), text: '和平路 1 号' })).not.toHaveProperty('error')
    }
    await run.click('抽奖')
    // Replacing and adding are both tried, as each must notice that the focus went elsewhere. The
    // error names the field that holds it.
    for (const more of [{}, { add: 'end' }]) {
      expect((await run.call('type', { n: run.n('地址'), text: '2 号', ...more })).error).toContain('「抽奖手机号」')
    }
    expect(await run.call('set_value', { n: run.n('抽奖手机号'), value: '139' })).toMatchObject({ matches: true })
    const { elements } = (await run.call('read')).page
    // The address is still the one typed first, so neither the refused texts nor the field that
    // passed its focus back has changed it.
    expect(elements.find(({ name }) => name === '地址')).toMatchObject({ value: '和平路 1 号' })

    // Focusing alone leaves the page, so there is no field left for the text and the step must say
    // that the page changed.
    await show(`<input aria-label="搜索" onfocus="location = '/search'">`)
    expect((await run.call('type', { n: run.n('搜索'), text: '米' })).error).toContain('换了一页')
  })

  test('a page that keeps the focus until a field is right can be left, and says so', async () => {
    chrome.pages['/home'] = '首页'
    // Leaving the field raises an alert and takes the focus back. Opening another page must get
    // past that, and the alert's words come back in `notice`.
    const { url } = await show(`<input title="证件号" onblur="alert('应为 18 位'); this.focus()">`)
    await run.call('type', { n: run.n('证件号'), text: '3201' })
    const home = await run.call('open', { url: new URL('/home', url).href })
    expect(home).toMatchObject({ page: { body: '首页' }, notice: expect.stringContaining('「应为 18 位」') })
  })

  test('a bubble over the middle of a button leaves room for a click', async () => {
    // With the usual 8px page margin the button spans 8 to 308 and its middle is 158, under the
    // bubble that spans 120 to 210. The click has to use a part on either side.
    await show(`<button style="width:300px" onclick="this.textContent = '已提交'">提交</button>
      <i style="position:fixed;left:120px;top:0;width:90px;height:60px">客服</i>`)
    expect((await run.click('提交')).page.body).toContain('已提交')
  })
})

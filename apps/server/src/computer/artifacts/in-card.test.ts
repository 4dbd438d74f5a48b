/*
 * Runs small pages in Chromium inside a sandboxed frame, after `inCard` has put its script into
 * them, and checks that questions, storage, forms and links still work there. `card` serves and
 * opens a page and hands back helpers that act inside the frame. Many of the pages write what
 * happens to them into a `<pre>`, whose text is then polled, as handlers may finish after the
 * click returns. The UTF-16 test at the end needs no browser, so it stands outside the suite that
 * is skipped without Chromium.
 */
import { describe, expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { launchChromium } from '../../../test/chromium.ts'
import { lacks } from '../../../test/programs.ts'
import { onSocket } from '../../../test/socket.ts'
import { inCard } from './in-card.ts'
import { CONFINEMENT } from './routes.ts'

const SOON = { timeout: 120_000 }
const html = { 'Content-Type': 'text/html' }

/** The page in a card's frame, and as a copy that was saved from there. */
async function card(source: string | Buffer<ArrayBuffer>) {
  const sent = inCard(Buffer.from(source))
  // The same bytes go out twice: under `/card` with the confining header, under `/copy` without
  // it. Any other address gets the page that holds the frame.
  const { url } = await onSocket(({ url }) => {
    if (url.endsWith('/card'))
      return new Response(sent, { headers: { ...html, 'Content-Security-Policy': CONFINEMENT } })
    if (url.endsWith('/copy')) return new Response(sent, { headers: html })
    // Scripts are all that this sandbox allows. Without `allow-same-origin`, `allow-modals`,
    // `allow-forms` and `allow-downloads` the browser itself denies storage, dialogs, sent forms
    // and downloads.
    return new Response('<iframe sandbox="allow-scripts" src="/card" width="600" height="500"></iframe>', {
      headers: html,
    })
  })
  const page = await (await launchChromium()).newPage()
  await page.goto(url)
  const frame = page.frameLocator('iframe')
  // An exact name keeps 删 from matching a longer label, and `first` picks the topmost of the rows'
  // equal buttons.
  const press = (name: string) => frame.getByRole('button', { name, exact: true }).first().click()
  const log = () => frame.locator('pre').textContent()
  return { url, page, frame, press, log }
}

/**
 * Each call ends in `; `, so the text shows order and number of calls. `join` turns null and
 * undefined into nothing: `log('a', null)` leaves `a ; `.
 */
const LOG = `<meta charset="utf-8"><pre></pre><script>
  const log = (...words) => document.querySelector('pre').append(words.join(' ') + '; ')
</script>`

describe.skipIf(lacks('chromium'))('in a card', () => {
  test('a list that adds by a form, deletes after a question and exports', async () => {
    const { frame, press } =
      await card(`<!doctype html><meta charset="utf-8"><form id=f><input name=what required><button>加</button></form><ul></ul>
      <button id=x>导出</button><p></p><script>
      const saved = JSON.parse(localStorage.getItem('list') || '["扫地"]')
      const list = document.querySelector('ul')
      const draw = () => {
        localStorage.setItem('list', JSON.stringify(saved))
        list.innerHTML = saved.map((one, i) => '<li>' + one + '<button onclick="drop(' + i + ')">删</button>').join('')
      }
      window.drop = (i) => { if (confirm('删除「' + saved[i] + '」？')) saved.splice(i, 1); draw() }
      f.onsubmit = (event) => { event.preventDefault(); saved.push(new FormData(f).get('what')); f.reset(); draw() }
      x.onclick = () => { const a = document.createElement('a'); a.href = 'data:,x'; a.download = 'x.csv'; a.click() }
      draw()
    </script>`)
    const items = () => frame.getByRole('listitem').allTextContents()
    await press('加')
    await frame.getByRole('textbox').fill('洗碗')
    await frame.getByRole('textbox').press('Enter')
    // An item's text includes the label of its button, hence the 删 behind each word.
    await expect.poll(items, SOON).toEqual(['扫地删', '洗碗删'])
    await press('删')
    await frame.getByText('删除「扫地」？').waitFor()
    await press('确定')
    await expect.poll(items, SOON).toEqual(['洗碗删'])
    await press('导出')
    await frame.getByText('卡片里不能下载文件。').waitFor()
  })

  // The note is cancelled, so `prompt` gives a falsy value and `-` takes its place. The click also
  // bubbles to the paragraph: `row` must come once, behind the button's own entry, however many
  // questions were asked.
  test('of several questions each gets its answer, and what hangs on them is done once', async () => {
    const { frame, press, log } = await card(`${LOG}<p onclick="log('row')"><button onclick="
      const name = prompt('名称？')
      if (!name) return log('nothing')
      const note = prompt('备注？') || '-'
      const urgent = confirm('急吗？')
      alert('记下了')
      log(name, note, urgent)">记</button></p>`)
    await press('记')
    await frame.getByRole('textbox').fill('水费')
    await frame.getByRole('textbox').press('Enter')
    await frame.getByText('备注？').waitFor()
    await press('取消')
    await frame.getByText('急吗？').waitFor()
    await press('确定')
    await frame.getByText('记下了').waitFor()
    await expect.poll(log, SOON).toBe('水费 - true; row; ')
  })

  test('a timer and a page that loads get a no at once, and the user reads the question', async () => {
    // The loop wants a truthy answer and gets none, yet the page must get past it, or `hello`
    // would never be logged.
    const { frame, press, log } = await card(`${LOG}<body onload="log('hello', prompt('名字？'))">
      <button onclick="setTimeout(() => log(confirm('再来？') ? 'again' : 'over'))">玩</button>
      <script>let who; while (!who) who = prompt('谁？')</script>`)
    for (const question of ['谁？', '名字？', '再来？']) {
      // This question is asked only after a click, so the two from loading have to be closed
      // first.
      if (question === '再来？') await press('玩')
      await frame.getByRole('dialog').getByText(question).waitFor()
      await press('确定')
    }
    await expect.poll(log, SOON).toBe('hello ; over; ')
  })

  test('a page that goes on asking doesn’t hang', async () => {
    // Only a truthy answer ends this loop. The dialog can appear only if the page's thread gets
    // free again.
    const { frame } = await card('<script>for (let times = 1; !prompt(times); times++);</script>')
    await frame.getByRole('dialog').waitFor()
  })

  test('an answer that reaches no button any more is said to be lost', async () => {
    const { frame, press, log } = await card(`${LOG}<ul></ul><script>
      const list = document.querySelector('ul')
      const draw = () => { list.innerHTML = '<button>删</button>' }
      list.onclick = () => { setTimeout(draw); log(confirm('删除？')) }
      draw()
    </script>`)
    await press('删')
    await press('确定')
    await frame.getByText(zhCN.artifacts.inCard.lostAnswer).waitFor()
    // Had `confirm` returned to the handler, `true; ` or `false; ` would stand here.
    expect(await log()).toBe('')
  })

  test('forms as the browser would send them, and links that lead elsewhere', async () => {
    const { frame, press, log } = await card(`${LOG}<script>
      addEventListener('submit', (event) => log(event.target.id, event.submitter?.value))
    </script>
    <form id="noButton"><input aria-label="词"></form>
    <form id="asked" onsubmit="return false"><input hidden></form><button onclick="asked.requestSubmit()">代交</button>
    <form id="empty"><input required><button>空</button></form>
    <form id="refused"><button onclick="return false">不交</button></form>
    <button onclick="box.showModal()">开</button>
    <dialog id="box" onclick="event.stopPropagation()" onclose="log('closed with', box.returnValue)">
      <form id="inside" method="dialog"><button value="yes">好</button></form>
    </dialog>
    <a href="#here" onclick="log('here')">页内</a> <a href="https://example.com/?a=1">外面</a>`)
    await frame.getByLabel('词').press('Enter')
    // The order matters: 好 can be pressed only once 开 has opened the dialog, and while that is
    // modal the links below can't be clicked.
    for (const name of ['代交', '空', '不交', '开', '好']) await press(name)
    await frame.getByRole('link', { name: '页内' }).click()
    await frame.getByRole('link', { name: '外面' }).click()
    // The link's own text is 外面, so the address is found only if the card spells it out.
    await frame.getByText('https://example.com/?a=1').waitFor()
    // `empty` fails validation and `refused` has its click cancelled, so neither fires a submit
    // event. `asked` does, as its handler cancels only the sending. The first two have no
    // submitter, which leaves the blank before their semicolon.
    expect(await log()).toBe('noButton ; asked ; inside yes; closed with yes; here; ')
  })

  test('a page in GBK keeps its words and its layout, and a saved copy the browser’s own functions', async () => {
    // Raw bytes, because `Buffer.from` would write the characters as UTF-8.
    const name = Buffer.from([0xd0, 0xd5, 0xc3, 0xfb])
    const source = Buffer.concat([Buffer.from('<!-- 1 --><!DOCTYPE html><meta charset="gbk"><title>'), name])
    const script =
      '</title><pre></pre><script>onload = () => { document.querySelector("pre").append(document.title, document.compatMode, /native/.test(confirm)) }</script>'
    const { url, page, log } = await card(Buffer.concat([source, Buffer.from(script)]))
    // `CSS1Compat` shows that the doctype still counts, although a comment precedes it and a
    // script follows. A built-in function prints as `[native code]`, so `false` means that
    // `confirm` was replaced.
    await expect.poll(log, SOON).toBe('姓名CSS1Compatfalse')
    await page.goto(`${url}/copy`)
    await expect.poll(() => page.locator('pre').textContent(), SOON).toBe('姓名CSS1Compattrue')
  })
})

test('a page in UTF-16 stays as it is', () => {
  const page = Buffer.from('\ufeff<p>', 'utf16le')
  // `toBe` asks for the very same buffer, not an equal copy.
  expect(inCard(page, 'utf-16le')).toBe(page)
})

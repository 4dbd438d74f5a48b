/** Runs and their tabs over the life of a real browser: results, lost connections, reloads. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { NativeBridge } from '@assistant/browser-cu'
import { describe, expect, onTestFinished, test } from 'vitest'
import { lacks } from '../../../server/test/programs.ts'
import { AgentRun, PATIENTLY, runtimeFor, UserChrome } from '../../test/user-chrome.ts'
import { VERSION } from './channel.ts'
import { dataFolderCopy } from './extension-files.ts'
import { browserSetup } from './setup.ts'

/**
 * Leaves Chrome unstarted, so a test can set things up first. At the end the runtime closes before
 * Chrome is removed, and `allSettled` lets the removal go on if closing fails.
 */
async function installed() {
  const chrome = new UserChrome()
  const runtime = await runtimeFor(chrome)
  onTestFinished(async () => {
    await Promise.allSettled([runtime.close()])
    await chrome.remove()
  })
  const openSites = async () => (await chrome.urls()).flatMap((url) => /\/\/(\w+)\.test/.exec(url)?.[1] ?? []).sort()
  const visit = async (...urls: string[]) => {
    const run = new AgentRun(runtime)
    for (const url of urls) await run.open(url, { new_tab: true })
    await run.end()
  }
  return { chrome, runtime, openSites, visit }
}

describe.skipIf(lacks('chromium'))('with a real browser', () => {
  test('a run leaves its last page, and the next run closes it unless the user has looked', async () => {
    const { chrome, runtime, openSites, visit } = await installed()
    await chrome.start()
    // The run opens two tabs and leaves `b`, its last. The next run closes `b` and leaves `c`.
    await visit('http://a.test/', 'http://b.test/')
    await expect.poll(openSites, PATIENTLY).toEqual(['b'])
    await visit('http://c.test/')
    await expect.poll(openSites, PATIENTLY).toEqual(['c'])

    // One look is enough: `c` stays until the end of the test although the user goes straight back
    // to another tab.
    await chrome.user('activate', 'http://c.test/')
    await chrome.user('activate', 'about:blank')
    // The middle part of this run id is what `{ taskId: 't1' }` finds. The shorter `t` below must
    // not match as a prefix.
    const task = new AgentRun(runtime, 'task:t1:lease')
    const { tabId } = await task.open('http://d.test/')
    expect(await runtime.preview('agent', { taskId: 't1' })).toEqual({
      tabId,
      dataUrl: expect.stringMatching(/^data:image\/jpeg;base64,\/9j\//),
    })
    expect(await runtime.preview('agent', { taskId: 't' })).toBeUndefined()
    // A tab can be shown only for the agent that owns it. The next call is the owner's and names
    // the tab in an object instead of by its bare id.
    await expect(runtime.showTab('another', tabId)).rejects.toThrow('尚未打开或已经结束')
    expect(await runtime.showTab('agent', { tabId })).toEqual({ shown: true, tabId })
    await task.open('http://e.test/', { new_tab: true })
    await task.end()
    expect(await runtime.preview('agent', tabId)).toBeUndefined()

    // The record of results outlives a reload of the extension.
    expect(await runtime.prepareExtension({ reload: true })).toEqual({ state: 'connected' })
    await visit('http://f.test/')
    // `d` was shown to the user and `c` was looked at, so both stay. `e` was merely left as a
    // result, so the run for `f` closes it, which needs the record from before the reload.
    await expect.poll(openSites, PATIENTLY).toEqual(['c', 'd', 'f'])
  })

  test('takes over an idle tab of the site, never the one in front, and never closes it', async () => {
    const { chrome, runtime } = await installed()
    await chrome.start()
    await chrome.open('http://www.shop.test/idle')
    await chrome.open('http://shop.test/front')
    const run = new AgentRun(runtime)
    const taken = await run.open('http://shop.test/cart')
    expect((await chrome.urls()).sort()).toEqual(['about:blank', 'http://shop.test/cart', 'http://shop.test/front'])
    const second = await run.open('http://shop.test/item', { new_tab: true })
    expect(second.tabId).not.toBe(taken.tabId)
    // Even with `new_tab`, an address that the run already has open leads back to its tab.
    expect((await run.open('http://shop.test/cart', { new_tab: true })).tabId).toBe(taken.tabId)
    // The tab was there before the run, so `close` leaves it open and merely moves the run on to
    // its other tab.
    expect(await run.call('close', { tab: taken.tabId })).toEqual({ closed: false, current: second.tabId })
    await run.end()
    expect(await chrome.urls()).toContain('http://shop.test/cart')
  })

  test('takes over no tab in which the user is writing, has ticked an answer or is in a call', async () => {
    const { chrome, runtime } = await installed()
    await chrome.start()
    // Each entry pairs the page's HTML with an expression to which the loop adds ` = '半篇'`. An
    // assignment yields its right side, so even `checked = '半篇'` gives the text that the poll
    // expects.
    const places = {
      review: ['<textarea></textarea>', `document.querySelector('textarea').value`],
      address: ['<input>', `document.querySelector('input').value`],
      // As frameworks do it, which set the default along with the value.
      phone: ['<input autofocus>', 'document.activeElement.defaultValue'],
      letter: [
        '<iframe srcdoc="<body contenteditable>"></iframe>',
        `document.querySelector('iframe').contentDocument.querySelector('[contenteditable]').textContent`,
      ],
      survey: ['<input type="radio" hidden>', `document.querySelector('input').checked`],
      poll: ['<p role="radio">满意', `document.querySelector('p').ariaChecked = 'true', document.title`],
      size: ['<select><option>整篇<option>半篇</select>', `document.querySelector('select').value`],
      call: [
        `<canvas></canvas><video muted></video><script>
          document.querySelector('canvas').getContext('2d')
          const join = () => {
            document.querySelector('video').srcObject = document.querySelector('canvas').captureStream()
            document.querySelector('video').play()
          }</script>`,
        'join(), document.title',
      ],
    }
    const earlier = new AgentRun(runtime)
    for (const [name, [field = '', text]] of Object.entries(places)) {
      const url = `http://${name}.test/${name}`
      chrome.pages[`/${name}`] = field
      // The agent opens the first page and the user the others, so both kinds of tab are covered.
      // `earlier.end()` then runs on every round, and ending a finished run again must do no harm.
      await (name === 'review' ? earlier.open(url) : chrome.open(url))
      await earlier.end()
      // The user looks at what the agent has left there.
      await chrome.user('activate', url)
      await expect.poll(() => chrome.evaluate(url, `${text} = '半篇'`), PATIENTLY).toBe('半篇')
    }
    // Puts one more tab after the forms, so that the last of them isn't spared just for being in
    // front.
    await chrome.open('http://news.test/')
    const run = new AgentRun(runtime)
    // Takes up the agent's own earlier tab by its id. The address on the same site that follows
    // must still not replace the page that the user has written in.
    await run.call('open', { tab: earlier.tabId })
    await run.open('http://review.test/help')
    // Opens another page of each site, which would take over an idle tab there. A tab taken by
    // mistake would lose its address from the list checked below.
    for (const name of Object.keys(places)) await run.open(`http://${name}.test/orders`, { new_tab: true })
    const written = Object.keys(places).map((name) => `http://${name}.test/${name}`)
    expect(await chrome.urls()).toEqual(expect.arrayContaining(written))
    await run.end()
  })

  test('forms that wait for the user’s answer outlive other chats', async () => {
    const { chrome, runtime, visit } = await installed()
    await chrome.start()
    chrome.pages['/'] = '<input title="日期">'
    const forms = ['a', 'b', 'c', 'd'].map((site) => `http://${site}.test/`)
    // Three runs leave the forms `a` and `b`, then `c`, then `d`, so each later run has a chance
    // to close what the earlier ones left.
    for (const urls of [forms.slice(0, 2), forms.slice(2, 3), forms.slice(3)]) {
      const run = new AgentRun(runtime)
      for (const url of urls) {
        await run.open(url, { new_tab: true })
        await run.call('type', { n: run.n('日期'), text: '五月' })
      }
      // Makes a help page the last one of the first run, so its forms have to stay for what was
      // typed and not for being the run's result.
      if (urls.length > 1) await run.open('http://help.test/', { new_tab: true })
      await run.end()
    }
    // Goes to the site of a waiting form, where a takeover would replace the form's address.
    await visit('http://a.test/other')
    expect(await chrome.urls()).toEqual(expect.arrayContaining(forms))
  })

  test('a form in which only a date or an answer was chosen waits for the user’s answer too', async () => {
    const { chrome, runtime, openSites, visit } = await installed()
    await chrome.start()
    // The checkbox is hidden, so the agent ticks it through its label. The button ticks the same
    // box by the page's own script.
    chrome.pages['/'] = `<input type="date" title="日期">
      <label style="cursor:pointer"><input type="checkbox" hidden>满意</label>
      <input type="search" title="搜索"> <button onclick="document.querySelector('[type=checkbox]').checked = true">试用</button>`
    const steps = {
      date: (run: AgentRun) => run.call('set_value', { n: run.n('日期'), value: '2027-05-03' }),
      survey: (run: AgentRun) => run.click('满意'),
      search: (run: AgentRun) => run.call('type', { n: run.n('搜索'), text: '耳机' }),
      trial: (run: AgentRun) => run.click('试用'),
    }
    for (const [site, step] of Object.entries(steps)) {
      const run = new AgentRun(runtime)
      await run.open(`http://${site}.test/`)
      // A step that failed would leave nothing to keep, and `search` and `trial` would then be
      // closed for the wrong reason.
      expect((await step(run)).error).toBeUndefined()
      await run.end()
    }
    await visit('http://a.test/')
    // `date` and `survey` stay because the agent chose something there. Text in a search field
    // doesn't keep a tab, nor does a box that the page ticked itself. `a` is the newest result.
    await expect.poll(openSites, PATIENTLY).toEqual(['a', 'date', 'survey'])
  })

  test('a field that is saved when it is left is saved before the next page and at the end, unless the user stops the run or is there', async () => {
    const { chrome, runtime, visit } = await installed()
    await chrome.start()
    // The change event comes when the field loses focus, not while typing, so a save shows that
    // the runtime made the page leave the field.
    chrome.pages['/'] = `<input title="昵称" onchange="fetch('/save?' + location.host)">`
    for (const site of ['settings', 'stopped', 'watched']) {
      const run = new AgentRun(runtime)
      await run.open(`http://${site}.test/`)
      await run.call('type', { n: run.n('昵称'), text: '小墨' })
      if (site === 'watched') await chrome.user('activate', 'http://watched.test/')
      // Ends the run directly to pass the outcome. Of the three sites only `settings` may save:
      // `stopped` is cancelled and the user is in `watched`.
      await runtime.endRun('agent', run.id, site === 'stopped' ? 'cancelled' : 'complete')
    }
    // Another run comes before the check, so a save set off by its cleanup would be counted as
    // well.
    await visit('http://a.test/')
    const saved = () => chrome.requests.filter((path) => path.startsWith('/save'))
    expect(saved()).toEqual(['/save?settings.test'])

    const run = new AgentRun(runtime)
    // Two ways to leave a page within a run, by a new address and by going back. Each has to save
    // once, and `slice(1)` skips the save of `settings`.
    for (const leave of [() => run.open('http://b.test/'), () => run.call('back')]) {
      await run.open('http://left.test/')
      await run.call('type', { n: run.n('昵称'), text: '小墨' })
      await leave()
    }
    expect(saved().slice(1)).toEqual(['/save?left.test', '/save?left.test'])
  })

  test('what was typed keeps no tab open once its page has moved on', async () => {
    const { chrome, runtime, openSites, visit } = await installed()
    await chrome.start()
    chrome.pages['/'] = '<form action="/found"><input name="q" title="搜索"><button>找</button></form>'
    // The results page has a field with the same name and text, but as its own default. It must
    // not pass for something typed and still waiting.
    chrome.pages['/found'] = '<input name="q" value="耳机">三件'
    const searching = new AgentRun(runtime)
    const asking = new AgentRun(runtime)
    for (const [run, site] of [
      [searching, 'search'],
      [asking, 'form'],
    ] as const) {
      await run.open(`http://${site}.test/`)
      await run.call('type', { n: run.n('搜索'), text: '耳机' })
    }
    // `searching` submits its form and `asking` leaves the same text unsent. So the next visit
    // closes the first tab and keeps `form`.
    await searching.click('找')
    await searching.end()
    await asking.end()
    await visit('http://a.test/')
    await expect.poll(openSites, PATIENTLY).toEqual(['a', 'form'])

    const goingOn = new AgentRun(runtime)
    // A later run takes up the waiting form and submits it. After that nothing holds the tab, and
    // the visit to `b` closes it.
    await goingOn.call('open', { tab: asking.tabId })
    await goingOn.click('找')
    await goingOn.end()
    await visit('http://b.test/')
    await expect.poll(openSites, PATIENTLY).toEqual(['b'])
  })

  test('the next run goes on in its agent’s tab as it stands, also while the user looks at it', async () => {
    const { chrome, runtime } = await installed()
    await chrome.start()
    chrome.pages['/'] = '<input title="日期">'
    const asking = new AgentRun(runtime)
    const { tabId: tab } = await asking.open('http://www.form.test/')
    await asking.call('type', { n: asking.n('日期'), text: '五月' })
    await asking.end()
    const meanwhile = new AgentRun(runtime)
    await meanwhile.open('http://calendar.test/')
    await meanwhile.open('http://form.test/other')
    await meanwhile.end()
    await chrome.user('activate', 'http://www.form.test/')

    const goingOn = new AgentRun(runtime)
    // A new run has no tab yet, so `read` fails with a hint to call `open` with `tab` alone. Doing
    // so takes the tab up without loading it again, and the typed value is still there.
    expect((await goingOn.call('read')).error).toContain('只写 tab')
    expect((await goingOn.call('open', { tab })).page.elements).toMatchObject([{ name: '日期', value: '五月' }])
    await goingOn.end()
    const byAddress = new AgentRun(runtime)
    // Giving the address that the tab already shows must not load it again either, or `五月` would
    // be lost.
    const { elements } = await byAddress.open('http://www.form.test/', { tab })
    expect(elements).toMatchObject([{ value: '五月' }])
    await byAddress.end()

    const late = new AgentRun(runtime)
    // Takes the tab to another site behind the agent's back. Its id is then refused, with a
    // different message once the tab is closed.
    await chrome.evaluate('http://www.form.test/', 'location.href = "http://bank.test/"')
    await expect.poll(() => chrome.urls(), PATIENTLY).toContain('http://bank.test/')
    expect((await late.call('open', { tab })).error).toContain('别的网站')
    await chrome.user('close', 'http://bank.test/')
    await expect.poll(() => chrome.urls(), PATIENTLY).not.toContain('http://bank.test/')
    expect((await late.call('open', { tab })).error).toContain('已经关闭')
  })

  test('killing the host program in mid-step repeats nothing', async () => {
    const { chrome, runtime } = await installed()
    await chrome.start()
    chrome.pages['/'] = '<form method="post" action="/pay"><button>立即支付</button></form>'
    // Kills the host program while the server handles the payment, so the click has taken effect
    // but its answer is still on the way.
    chrome.pages['/pay'] = () => {
      chrome.killHostProgram()
      return '已支付'
    }
    const run = new AgentRun(runtime)
    await run.open('http://shop.test/')
    // The answer carries the page as it stands after reconnecting, together with a note of the
    // lost connection. One request to `/pay` proves that the click wasn't repeated.
    const answer = await run.click('立即支付')
    expect(answer.page.body).toBe('已支付')
    expect(JSON.stringify(answer.connectionRecovery)).toContain('connection_lost_reconnect_required')
    expect(chrome.requests.filter((path) => path === '/pay')).toHaveLength(1)
    await run.end()
  })

  test('a call waits for Chrome to start; a restarted Chrome’s tabs are not the run’s', async () => {
    const { chrome, runtime } = await installed()
    const setup = browserSetup({ chromeRoot: chrome.chromeRoot, async complete() {} })
    expect(await setup.inspect(true)).toMatchObject({ running: false, accessibility: false })
    const [run, abandoned] = [new AgentRun(runtime), new AgentRun(runtime)]
    // Not awaited, because Chrome isn't running and the call has to wait. `asking` gets its
    // handler now, so that the rejection is caught when the run ends.
    const opening = run.open('http://a.test/')
    const asking = expect(abandoned.call('status')).rejects.toThrow('浏览器任务已停止')
    const waiting = async () => (await runtime.status()).waitingRuns.map((entry) => entry.run)
    await expect.poll(waiting, PATIENTLY).toEqual([run.id, abandoned.id])
    await abandoned.end()
    await asking
    await expect(abandoned.call('read')).rejects.toThrow('浏览器任务已停止')
    // A run belongs to the agent that started it, and another agent can't use its id.
    await expect(runtime.call('another', 'browser_read', {}, run.id)).rejects.toThrow('浏览器任务归属不匹配')

    await chrome.start()
    expect((await opening).url).toBe('http://a.test/')
    expect(await run.call('status')).toMatchObject({ state: 'connected', label: `已连上 ${VERSION}`, waitingRuns: [] })
    expect(await setup.inspect(true)).toMatchObject({ running: true, pid: chrome.pid, chromeInstalled: true })

    await chrome.quit()
    expect(await setup.inspect(true)).toMatchObject({ running: false })
    // The new Chrome knows nothing of the old session, so the run can't go on. A fresh run works
    // at once.
    await chrome.start()
    await expect(run.call('read')).rejects.toThrow('这个任务的页面接不回来（session_ended_or_stale）')
    expect((await new AgentRun(runtime).open('http://b.test/')).url).toBe('http://b.test/')

    // Said once: no later try could find the session.
    await expect(run.end()).rejects.toThrow('清理尚未完成：session_ended_or_stale')
    // The lost session was reported by `run.end()` above, so neither this nor closing may fail
    // over it again.
    await runtime.finish('agent')
    await runtime.close()
  })

  test('a run that ends after a lost connection closes no tab that the user has looked at', async () => {
    const { chrome, runtime, openSites } = await installed()
    await chrome.start()
    const run = new AgentRun(runtime)
    const { tabId } = await run.open('http://seen.test/')
    await run.open('http://unseen.test/', { new_tab: true })
    await runtime.showTab('agent', tabId)
    chrome.killHostProgram()
    // Waits until the preview is gone. A failed call becomes 'failed', so it keeps the poll going
    // and doesn't pass for a missing preview.
    await expect.poll(() => runtime.preview('agent', tabId).catch(() => 'failed'), PATIENTLY).toBeUndefined()
    // A call waits for a connection, so this one gets it back before the first run ends and has
    // its tabs cleaned up.
    await new AgentRun(runtime).call('status')
    await run.end()
    // Normally the last page of a run stays as its result. After the lost connection `unseen` is
    // closed, and `seen` stays because it was shown to the user.
    await expect.poll(openSites, PATIENTLY).not.toContain('unseen')
    expect(await openSites()).toEqual(['seen'])
  })

  test('a tab that shows another extension’s frame is lost only for as long', async () => {
    const { chrome, runtime } = await installed()
    // Added before Chrome starts, so that it is there when the login page opens.
    chrome.extensions.push(join(import.meta.dirname, '../../test/password-manager'))
    await chrome.start()
    chrome.pages['/'] = '<input title="密码"><p>欢迎'
    const run = new AgentRun(runtime)
    const { tabId } = await run.open('http://login.test/')
    await run.click('密码')
    // Reading may fail while the other extension's frame is in the page. The `tabId` makes sure
    // that the run gets its own tab back and not a new one.
    await expect.poll(async () => (await run.call('read')).page, PATIENTLY).toMatchObject({ tabId, body: '欢迎' })
    await run.end()
  })

  test('a run that ends leaves no question of a page to the user', async () => {
    const { chrome, runtime } = await installed()
    await chrome.start()
    // Browsers ask this question only on a page that the user has interacted with, hence the click
    // and the typing below.
    chrome.pages['/'] = '<input title="信"><script>onbeforeunload = (event) => event.preventDefault()</script>'
    await chrome.open('http://mail.test/')
    await chrome.open('http://news.test/')
    const run = new AgentRun(runtime)
    await run.open('http://mail.test/')
    await run.click('信')
    await run.call('type', { n: run.n('信'), text: '半封' })
    // Uses `call` because the answer holds the open question and not a new page.
    const leave = () => run.call('open', { url: 'http://mail.test/inbox' })
    expect((await leave()).dialog?.type).toBe('beforeunload')
    chrome.killHostProgram()
    // The connection is lost while the question is open. Once reading works again the text is
    // still there, so the page was kept and not left.
    await expect.poll(async () => (await run.call('read')).page?.elements, PATIENTLY).toMatchObject([{ value: '半封' }])
    expect((await leave()).dialog?.type).toBe('beforeunload')
    await run.end()
    // The run ended with the second question still open. The page answers here with its text
    // intact, so the question is gone and the page wasn't left.
    expect(await chrome.evaluate('http://mail.test/', 'document.querySelector("input").value')).toBe('半封')
  })

  test('an outdated extension reloads itself', async () => {
    const { chrome, runtime } = await installed()
    const manifest = join(dataFolderCopy(chrome.dataDir), 'manifest.json')
    // Until the first try to connect has given up, a handshake would be reloaded before it could be seen.
    await expect.poll(async () => (await runtime.status()).diagnostic, PATIENTLY).toBeDefined()
    // Changes the version in the copy that Chrome loads, before it starts, so the extension
    // reports 0.9 in its handshake.
    writeFileSync(manifest, readFileSync(manifest, 'utf8').replace(VERSION, '0.9'))
    await chrome.start()
    const outdated = { state: 'outdated', label: 'Chrome 里是旧版 0.9，要重新加载一次' }
    // Asking the runtime for its status reports the old version without reloading. The agent's
    // call after it needs a matching version and sets off the reload.
    await expect.poll(() => runtime.status(), PATIENTLY).toMatchObject(outdated)
    expect(await new AgentRun(runtime).call('status')).toMatchObject({ state: 'connected', version: VERSION })
  })

  test('sessions that a killed app left in the extension are cleared by the next one', async () => {
    const chrome = new UserChrome()
    onTestFinished(() => chrome.remove())
    // The test keeps the bridge to itself, so it can cut the connection without closing the
    // runtime, which would end the run's session in good order.
    const bridge = new NativeBridge()
    const killed = await runtimeFor(chrome, { bridge })
    await chrome.start()
    await new AgentRun(killed).open('http://a.test/')
    await bridge.close()

    const log: string[] = []
    const runtime = await runtimeFor(chrome, { log: (line) => log.push(line) })
    onTestFinished(() => runtime.close())
    // The new runtime finds a session that none of its runs owns and reloads the extension before
    // it serves this call.
    expect((await new AgentRun(runtime).open('http://a.test/next')).url).toBe('http://a.test/next')
    // The number is the count of sessions that the extension reported, here the one of the killed
    // app. One line means that the clearing happened once.
    expect(log.filter((line) => line.includes('1 个之前的墨萤没结束的会话'))).toHaveLength(1)
  })
})

/*
 * Exercises the remote desktop from the schema of an action down to the pointer, keys and windows
 * of a machine that localSandboxes supplies in place of the provider. Apart from two tables of
 * plain checks, the tests call remote() for an empty store and a machine of their own, start the
 * computer, act through DesktopActions, and look at the result by running shell commands through
 * ComputerService. Both services share one set of leases, so an action and a command can't
 * overlap. Where a connection has to break, the sandbox's run is replaced for the matching script
 * alone, and the rest still reaches the machine.
 */
import { expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { temporaryFolder } from '../../../test/config.ts'
import { emptyStore } from '../../../test/database.ts'
import { lacksSandboxes, localSandboxes } from '../../../test/sandboxes.ts'
import { ComputerLeases } from '../service/lease.ts'
import { ComputerService } from '../service/service.ts'
import { DesktopActions } from './desktop.ts'
import { describeDesktopAction, desktopActionSchema } from './desktop-action.ts'
import { E2BDesktopComputer } from './desktop-computer.ts'

/**
 * For tests that need a running machine. The two tables below use plain test, since they end
 * before a script would be run.
 */
const withScreen = test.skipIf(lacksSandboxes())
const texts = zhCN.computerErrors
const owner = 'owner'
/** Its title is what has been typed. */
const PAGE = `<!doctype html><meta charset="utf-8"><title>typed:</title><textarea style="width: 90vw; height: 90vh"></textarea>
<script>oninput = ({ target }) => { document.title = 'typed:' + JSON.stringify(target.value) }</script>`

/**
 * Anchored at the start, so that a shell whose command line merely contains these words, such as
 * the one running the check, isn't taken for typing.
 */
const TYPES = "pgrep -f '^xdotool type' >/dev/null"

/**
 * Builds the services anew for a test, so receipts, screenshots and shifts don't carry over from
 * another one. The computer isn't started yet: a test does that itself.
 */
async function remote() {
  const [store, sandboxes] = [await emptyStore(), localSandboxes()]
  const leases = new ComputerLeases(store)
  const backend = new E2BDesktopComputer({ computerE2bTemplate: 'desktop', publicUrl: '' }, sandboxes)
  const desktop = new DesktopActions({ dataDir: temporaryFolder(), store, leases, computer: backend })
  const computer = new ComputerService({
    config: { computerEnabled: true },
    store,
    leases,
    provider: { name: 'e2b-desktop', backend, desktop },
    native: { command: async () => undefined },
  })
  // Without an actor and a signal takeScreen returns undefined, so these actions are neither held
  // back by another's shift nor answered with a first look.
  const act = (action: object, idempotencyKey?: string) => desktop.desktopAction(owner, action, { idempotencyKey })
  // Gives back stdout alone. A command that fails without printing, like a grep with no match,
  // therefore reads as an empty string.
  const output = async (command: string) => (await computer.execute(owner, { command })).stdout
  const { sandbox } = sandboxes
  // Taken before a test puts a spy on sandbox.run, so typingBegun still asks the machine itself.
  const { run } = sandbox
  const silently = { stdout() {}, stderr() {}, signal: new AbortController().signal }
  /** Whoever types has the computer to himself, so it can't be asked by a command. */
  const typingBegun = () => expect.poll(() => run(TYPES, silently)).toBe(0)
  return { store, leases, sandbox, desktop, computer, act, output, typingBegun }
}

// The screen's last pixel is (1279, 799), so an x of 1280 is already refused. Amounts left out
// show up as their defaults: 3 for a scroll, 1 s for a wait.
test.each([
  [{ action: 'left_click', coordinate: [1279, 799] }, 'desktop left_click (1279, 799)'],
  [{ action: 'key', text: 'ctrl+l' }, 'desktop key "ctrl+l"'],
  [{ action: 'scroll', scroll_direction: 'up' }, 'desktop scroll up 3'],
  [{ action: 'wait' }, 'desktop wait 1s'],
  [{ action: 'left_click', coordinate: [1280, 0] }, '屏幕大小是 1280x800'],
  [{ action: 'key', text: 'a;b' }, texts.keyNames],
  [{ action: 'key', text: ' ' }, texts.keyNames],
  [{ action: 'scroll' }, 'scroll 需要 scroll_direction'],
])('%j: %s', (action, expected) => {
  const { data, error } = desktopActionSchema.safeParse(action)
  expect(data ? describeDesktopAction(data) : error.issues[0]?.message).toBe(expected)
})

// The first error is an outage by its message. The second has a name that isOutage doesn't list,
// so it counts as a refusal by the provider.
test.each([
  [new TypeError('fetch failed'), texts.e2bUnreachable],
  [Object.assign(new Error('401'), { name: 'AuthenticationError' }), texts.e2bFailed],
])('the settings are blamed only for what they cause: %s', async (failure, message) => {
  const sandboxes = { ...localSandboxes(), find: () => Promise.reject(failure) }
  const computer = new E2BDesktopComputer({ computerE2bTemplate: 'desktop', publicUrl: '' }, sandboxes)
  await expect(computer.state(owner)).rejects.toThrow(message)
})

withScreen('an action is sent once and shows the screen, and no text of it runs as a program', async () => {
  const { computer, desktop, act, output } = await remote()
  const click = { action: 'left_click', coordinate: [0, 20] }
  // Refused with 409 before a receipt is saved, which leaves the key "one" free for the click
  // after the start.
  await expect(act(click, 'one')).rejects.toThrow(texts.notStarted)
  await computer.start(owner)
  const first = await act(click, 'one')
  expect(first.receipt).toMatchObject({ status: 'succeeded', exitCode: 0, stdout: '截图 1280x800' })
  // Moves the pointer away at the end. If the repeated click were sent again, it would be back at
  // (0, 20) and not at (5, 5).
  expect(await output(`xdotool getmouselocation; head -c 10 ${first.path}; xdotool mousemove 5 5`)).toMatch(
    /^x:0 y:20 .*JFIF/s,
  )
  // The fields come in another order, but the hash is made from the parsed action, so it is the
  // same action under the same key.
  expect(await act({ coordinate: [0, 20], action: 'left_click' }, 'one')).toMatchObject({
    ...first,
    warning: texts.duplicateReceipt(true),
  })
  expect(await output('xdotool getmouselocation')).toMatch(/^x:5 y:5 /)
  await expect(act({ action: 'left_click' }, 'one')).rejects.toThrow(texts.desktopOperationIdTaken)

  // If the quote in the text ended the shell's quoting, touch would leave a file x, which the ls
  // below would list. The leading hyphen must not be read as an option.
  expect(await act({ action: 'type', text: "-你好'; touch /workspace/x; '" })).toMatchObject({ uncertain: false })
  expect(await act({ action: 'key', text: 'ctrl+l Return' })).toMatchObject({ uncertain: false })
  // A name that keyNames passed on in a form xdotool doesn't know would show in stderr and make
  // the action uncertain.
  const keys = 'Enter esc ctrl+PageDown ArrowUp Backspace f5 ctrl+- Space'
  expect(await act({ action: 'key', text: keys })).toMatchObject({ uncertain: false })
  expect(await act({ action: 'key', text: 'ctrl+Nonsense' })).toMatchObject({ warning: texts.unknownKey('Nonsense') })
  // Handed to xdotool in one call, these words would run pkill. As one call for each word they are
  // merely odd key names, and xfwm4 is still counted once below.
  await act({ action: 'key', text: 'a exec --sync pkill xfwm4' })
  expect(await output('ls; pgrep -cx xfwm4')).toBe('screenshots\n1\n')
  // Only the latest screenshot is kept, and by now it belongs to a later receipt. The repeat still
  // finds its receipt, but has no image to give.
  expect(await act(click, 'one')).toMatchObject({ data: '', warning: texts.duplicateReceipt(false) })
  await expect(desktop.latestScreenshot(owner, first.receipt.id)).rejects.toThrow(texts.noScreenshot)
})

test.skipIf(lacksSandboxes('chromium'))('a program gets each character that is typed', async () => {
  const { computer, act, output } = await remote()
  await computer.start(owner)
  await computer.write(owner, '/workspace/page.html', PAGE)
  await output(
    'setsid chromium --no-sandbox --no-first-run --disable-gpu --disable-dev-shm-usage --user-data-dir=/tmp/profile /workspace/page.html >/dev/null 2>&1 &',
  )
  const title = () => output('xdotool search --onlyvisible --name ^typed: getwindowname')
  await expect.poll(title).toContain('typed:')
  await act({ action: 'left_click', coordinate: [640, 400] })
  const text = '买菜清单\n鸡蛋、牛奶 2 盒、西红柿、排骨两斤；É é 😀\n\n“别忘了”'
  // As a run that was killed leaves the keys.
  await output(`xmodmap -pke | awk 'NF == 3 { print "keycode", $2, "= U8D75 U8D75" }' | xmodmap -`)
  // Only the first line break becomes CRLF, and the page must still report a single \n there.
  await act({ action: 'type', text: text.replace('\n', '\r\n') })
  await expect.poll(title).toContain(`typed:${JSON.stringify(text)}`)
  await act({ action: 'key', text: 'Ctrl+A' })
  // As a user leaves it who has switched to Chinese in the live view, and closed that by Ctrl+W.
  await output('xdotool key Caps_Lock keydown Control_L')
  await act({ action: 'type', text: 'all new' })
  await expect.poll(title).toContain('typed:"all new"')
})

test.skipIf(lacksSandboxes('libreoffice', 'openbox', 'xclip'))('a table gets what is typed, not a guess', async () => {
  const { computer, act, output } = await remote()
  await computer.start(owner)
  await output('(setsid openbox & setsid libreoffice --calc &) >/dev/null 2>&1')
  await expect.poll(() => output('xdotool getactivewindow getwindowname')).toContain('Calc')
  // Both cells of the second row are the beginnings of the cells above them, so a completion
  // accepted by the tab or line break would change the copy.
  const table = '张三丰\t已付款，下周发货\n张三\t已付款\n'
  await act({ action: 'type', text: table })
  const copied = async () => {
    await act({ action: 'key', text: 'ctrl+a ctrl+c' })
    return output('timeout 5 xclip -selection clipboard -o')
  }
  await expect.poll(copied).toBe(table)
})

withScreen('a stop ends the typing of a long text, and so does a broken connection', async () => {
  const { computer, desktop, sandbox, act, output, typingBegun } = await remote()
  await computer.start(owner)
  // 20 characters 50 times over make 1000, so the typing is still under way when it is cut off.
  const action = { action: 'type', text: '赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许'.repeat(50) }
  const stop = new AbortController()
  const typing = desktop.desktopAction(owner, action, { signal: stop.signal })
  await typingBegun()
  stop.abort()
  expect(await typing).toMatchObject({ uncertain: true, warning: texts.inputUncertain })
  // U8D75 is 赵, the first character of the text. No key may stay bound to it after the typing was
  // ended.
  expect(await output('xmodmap -pke | grep U8D75')).toBe('')

  const { run } = sandbox
  // The script really starts in the machine, and only the caller loses it. The call that stops it
  // doesn't contain the text, so it passes through.
  vi.spyOn(sandbox, 'run').mockImplementation(async (script, streams) => {
    const ended = run(script, streams)
    if (!script.includes(action.text)) return ended
    await typingBegun()
    throw new Error('The connection broke')
  })
  expect(await act(action)).toMatchObject({ uncertain: true, warning: texts.inputUncertain })
  expect(await output('pgrep -x xdotool; xmodmap -pke | grep U8D75')).toBe('')
})

withScreen(
  'one chat or task has the screen until its turn ends; the next one looks before its first input',
  async () => {
    const { computer, desktop, act, output } = await remote()
    await computer.start(owner)
    const turns = { a: new AbortController(), b: new AbortController() }
    const options = (id: 'a' | 'b', answered: Promise<unknown> = Promise.resolve()) => ({
      actor: { id, answered },
      signal: turns[id].signal,
    })
    const moveTo = (x: number) => ({ action: 'mouse_move', coordinate: [x, 0] })
    // The key depends on actor and target alone, so the tries of b to reach 5 share one key. The
    // first two must not use it up.
    const move = (id: 'a' | 'b', x: number, answered?: Promise<unknown>) =>
      desktop.desktopAction(owner, moveTo(x), { ...options(id, answered), idempotencyKey: `${id}${x}` })
    const where = async () => /^x:(\d+)/.exec(await output('xdotool getmouselocation'))?.[1]

    // Nobody had the screen before, so a counts as having looked and its move is sent at once.
    expect((await move('a', 1)).warning).toBeUndefined()
    await expect(move('b', 2)).rejects.toThrow(texts.busy)
    expect(() => desktop.takeScreen(owner, options('b'))).toThrow(texts.busy)
    // A screenshot sends no input, so it needs no shift and b may look while a is working.
    expect((await desktop.desktopAction(owner, { action: 'screenshot' }, options('b'))).warning).toBeUndefined()
    await act(moveTo(3))
    await move('a', 4)
    expect(await where()).toBe('4')

    turns.a.abort()
    const step = Promise.withResolvers()
    // Until the step is answered, the model of b can't have seen the screenshot. A second call in
    // the same step thus gets another look, and the pointer stays at 4.
    for (const _ of ['one step', 'two calls']) {
      expect(await move('b', 5, step.promise)).toMatchObject({
        warning: texts.desktopTaken,
        data: expect.stringMatching(/./),
      })
    }
    expect(await where()).toBe('4')
    step.resolve(undefined)
    // The service registered its callback on this promise earlier, so hasLooked is set before the
    // test goes on.
    await step.promise
    expect((await move('b', 5)).warning).toBeUndefined()
    turns.b.abort()
    // A new turn of the same actor keeps hasLooked and replaces the aborted signal, so b moves on
    // without another look.
    turns.b = new AbortController()
    await move('b', 6)
    expect(await where()).toBe('6')
  },
)

test.skipIf(lacksSandboxes('openbox', 'xmessage'))('typing stops when another window comes up', async () => {
  const { computer, act, output } = await remote()
  await computer.start(owner)
  await output(
    'setsid openbox >/dev/null 2>&1 & until xprop -root _NET_CLIENT_LIST_STACKING | grep id; do sleep 0.1; done',
  )
  // The second window waits until typing has begun, so it takes the focus in the middle of the
  // text.
  await output(
    `setsid xmessage mine >/dev/null 2>&1 & (until ${TYPES}; do sleep 0.1; done; xmessage late) >/dev/null 2>&1 &`,
  )
  await expect.poll(() => output('xdotool getactivewindow getwindowname')).toContain('xmessage')
  const text = 'abcdefgh'.repeat(60)
  const { warning } = await act({ action: 'type', text })
  const typed = /「(\w+)」/.exec(warning ?? '')?.[1] ?? ''
  expect(warning).toBe(texts.typedPart(typed))
  expect(text).toContain(typed)
})

withScreen('once input may have been sent, what goes wrong is a warning', async () => {
  const { computer, store, sandbox, act, output } = await remote()
  await computer.start(owner)
  const { run } = sandbox
  let meanwhile: unknown
  vi.spyOn(sandbox, 'run').mockImplementation(async (script, streams) => {
    if (!script.includes('click 3')) return run(script, streams)
    meanwhile = await store.list(owner, 'computer-desktop-actions')
    throw new Error('The connection broke')
  })
  expect((await act({ action: 'right_click' })).receipt).toMatchObject({
    status: 'interrupted',
    stderr: texts.inputUncertain,
  })
  // Read at the moment of sending: the receipt was already stored as interrupted, which is what a
  // server that died here would leave behind.
  expect(meanwhile).toMatchObject([{ status: 'interrupted', stderr: texts.dispatching }])

  // A screenshot has no dispatch, so the first put to fail is the one that saves the finished
  // receipt.
  const put = vi.spyOn(store, 'put').mockRejectedValueOnce(new Error('The disk is full'))
  expect(await act({ action: 'screenshot' })).toMatchObject({ warning: texts.unsavedAfterAction })
  put.mockRestore()

  // With a plain file in place of the folder, mkdir -p fails and no screenshot can be saved.
  await output('rm -r screenshots; touch screenshots')
  expect(await act({ action: 'left_click' })).toMatchObject({ data: '', warning: texts.noScreenshotAfterAction })
  await expect(act({ action: 'screenshot' }, 'blind')).rejects.toThrow(texts.screenshotFailed)
  // The failure was saved under its key, so the same request returns that receipt and doesn't try
  // again.
  expect((await act({ action: 'screenshot' }, 'blind')).receipt.status).toBe('failed')
})

withScreen('screenshots make room for each other before the disk is full', async () => {
  const { computer, act, output } = await remote()
  await computer.start(owner)
  // Puts a df into /opt that prints just this number, which the check for room then reads as the
  // free kilobytes.
  const leaveFree = (kilobytes: number) => output(`printf '#!/bin/sh\necho ${kilobytes}' > /opt/df; chmod +x /opt/df`)
  await act({ action: 'screenshot' })
  await act({ action: 'screenshot' })
  // The dated name has 10 characters before its ending, fewer than the 36 by which our own
  // screenshots are told apart, so clearing up must spare it.
  expect(await output('touch screenshots/2026-12-28.jpg; ls screenshots | wc -l')).toBe('3\n')
  // 5000 is below the 102400 that trigger the clearing, but above the 1024 needed to go on: both
  // earlier screenshots go and a new one is taken.
  await leaveFree(5000)
  await act({ action: 'screenshot' })
  expect(await output('ls screenshots | wc -l; ls screenshots/2026-12-28.jpg')).toBe('2\nscreenshots/2026-12-28.jpg\n')
  await leaveFree(0)
  await expect(act({ action: 'screenshot' })).rejects.toThrow(texts.diskFull)
  expect((await act({ action: 'left_click' })).warning).toContain(texts.diskFull)
})

withScreen('a runaway command stops the machine; a start brings back the workspace and the screen', async () => {
  const { computer, desktop, leases, act } = await remote()
  await computer.start(owner)
  await computer.write(owner, '/workspace/kept', '还在')
  const view = await desktop.desktopUrl(owner)
  // Asked while the lease is held: an open view must be returned without taking the lease again.
  expect(await leases.exclusive(owner, () => desktop.desktopUrl(owner))).toEqual(view)

  for (const [input, ending] of [
    [
      { command: 'sleep 60', timeoutSeconds: 1 },
      { status: 'timed_out', stderr: texts.allStopped },
    ],
    [{ command: 'yes' }, { status: 'interrupted', stderr: `${texts.outputOverflow}\n${texts.allStopped}` }],
  ] as const) {
    expect(await computer.execute(owner, input)).toMatchObject(ending)
    expect((await computer.snapshot(owner)).status).toBe('stopped')
    await computer.start(owner)
  }
  expect(await computer.read(owner, '/workspace/kept')).toMatchObject({ text: '还在' })
  // Ends the window manager but leaves the X server running. The action is refused, and the next
  // start brings back just what is missing.
  await computer.execute(owner, { command: 'pkill xfwm4' })
  await expect(act({ action: 'screenshot' })).rejects.toThrow(texts.desktopUnavailable)
  await computer.start(owner)
  expect((await act({ action: 'screenshot' })).data).not.toBe('')
  // The view ended with the machine, so a new one is opened, at another address.
  expect(await desktop.desktopUrl(owner)).not.toEqual(view)
})

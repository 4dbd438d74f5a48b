/** The started application, as its page and its user meet it. The self-test's own scenarios are `npm run smoke`. */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { lockDataFolder } from '@assistant/server/core/db/folder-lock'
import { createStore } from '@assistant/server/core/db/open'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../server/test/config.ts'
import { model, newInstallation, SCENARIO } from '../../server/test/e2e/user.ts'
import { lacks } from '../../server/test/programs.ts'
import { PROVIDER_KEY } from '../../server/test/provider.ts'
import { ShellProcess } from './shell-process.ts'
import { site } from './site.ts'

/**
 * Repeats the check until it no longer throws, so it needs an `expect` inside; a mere false would
 * pass at once.
 */
const eventually = <T>(check: () => T) => vi.waitFor(check, { timeout: 120_000, interval: 50 })

/**
 * Each process gets a home folder of its own, while `dataDir` may be shared: that is how a test
 * starts the application twice on the same data.
 */
function launch(dataDir: string, args: string[] = [], env: Record<string, string> = {}): ShellProcess {
  const shell = new ShellProcess(temporaryFolder(), args, { DATA_DIR: dataDir, ...env })
  // Also works for a shell that has already ended, since `stop` then returns the settled exit
  // promise. The output is shown only for a failed test.
  onTestFinished(async ({ task }) => {
    await shell.stop()
    if (task.result?.state === 'fail') console.log(shell.output)
  })
  return shell
}

async function started(...how: Parameters<typeof launch>): Promise<ShellProcess> {
  const shell = launch(...how)
  // A fatal start ends the wait too, so the test goes on to its own assertions and doesn't sit out
  // the timeout.
  await eventually(() => expect(shell.output).toMatch(/DESKTOP (userData|FATAL)/))
  return shell
}

/** The page calls the API with a session from the bridge. */
function api(shell: ShellProcess, method: string, path: string, body: object) {
  // The body is stringified twice: once into JSON, and once more into a string literal that can
  // stand in the script. Reading the answer as text waits until an event stream has ended.
  return shell.evaluate(`orvanelDesktop.session().then(({ apiUrl, token }) => fetch(apiUrl + '/api${path}', {
    method: '${method}',
    headers: { Authorization: 'Bearer ' + token, 'Content-Type': 'application/json' },
    body: ${JSON.stringify(JSON.stringify(body))},
  })).then((response) => response.text())`)
}

/**
 * A rejection comes back as a value, `failed: ` and its message, so refusals can be compared like
 * any other answer. `Promise.resolve` gives calls that return a plain value a `catch` as well.
 */
const ask = (shell: ShellProcess, call: string) =>
  shell.evaluate(`Promise.resolve(orvanelDesktop.${call}).catch((error) => 'failed: ' + error.message)`)

describe.skipIf(lacks('chromium'))('the desktop application', SCENARIO, () => {
  test('chats, keeps secrets in the keychain, is there once, and stops in order', async () => {
    const secret = 'a-secret-for-the-keychain'
    const { dataDir } = await newInstallation()
    const shell = await started(dataDir, [], (await model(['你好，我在。'])).env)
    expect(shell.said('DESKTOP').map((line) => line.replace(/ (\d|\/|http).*/, ''))).toEqual([
      'CU on',
      'KEYCHAIN on',
      'BACKEND',
      'MAINPID',
      'userData',
    ])

    const messages = [{ id: 'hello', role: 'user', content: '在吗' }]
    const turn = { threadId: 'thread', runId: 'run', messages, tools: [], context: [], state: {}, forwardedProps: {} }
    // The `s` flag lets the pattern cross the line breaks of the event stream, from the answer to
    // the end of the run.
    expect(await api(shell, 'POST', '/copilotkit/agent/default/run', turn)).toMatch(/你好，我在。.*RUN_FINISHED/s)

    expect(await api(shell, 'PUT', '/secrets/mine', { value: secret })).toContain('"saved":true')
    // The page logs a provider key on purpose; the file may only hold its redacted form.
    await ask(shell, `log('error', 'refused ${PROVIDER_KEY}')`)
    const log = () => readFileSync(join(dataDir, 'logs', 'desktop.log'), 'utf8')
    await eventually(() => expect(log()).toContain('[renderer:error] refused [redacted]'))

    // The second start on the same data has to end with 0 and without a DESKTOP line, and leave
    // the first to focus its only window.
    const second = launch(dataDir)
    expect([await second.exited, second.said('DESKTOP')]).toEqual([0, []])
    await eventually(() => expect(shell.said('LAYER window.focus')).toHaveLength(1))
    expect(shell.said('LAYER window.new')).toHaveLength(1)

    // The page keeps the event stream open.
    const stopping = shell.stop()
    // This line shows that the shutdown is waiting for the open stream. The further signals are
    // sent only then, to arrive in the middle of it; the exit must still be printed just once.
    await eventually(() => expect(log()).toContain('3000ms 后还有连接没断'))
    for (const signal of ['SIGINT', 'SIGHUP'] as const) void shell.stop(signal)
    expect([await stopping, shell.said('DESKTOP EXIT')]).toEqual([0, ['0']])
    expect(log()).toMatch(/后端已关闭\n$/)
    expect(log()).not.toMatch(/uncaught|unhandled/)

    const [file, ...others] = readdirSync(join(dataDir, 'keychain'))
    expect(others).toEqual([])
    expect(readFileSync(join(dataDir, 'keychain', `${file}`), 'utf8')).not.toContain(secret)
    // Opened after the shell has exited. The row has the secret's name but no ciphertext, so the
    // value isn't kept in the database.
    const db = await createStore({ dataDir: join(dataDir, 'postgres') })
    const { rows } = await db.query('select name, ciphertext from secrets').finally(() => db.close())
    expect(rows).toEqual([{ name: 'mine', ciphertext: null }])
  })

  test("answers the page's requests, and restarts on a permission page", async () => {
    const { dataDir } = await newInstallation()
    const shell = await started(dataDir, ['orvanel://app/permissions/computer'])
    const { url } = await site(({ url }, response) =>
      response
        .writeHead(url === '/short' ? 302 : 200, { location: '/post', 'content-type': 'text/html' })
        .end('<title>T</title>'),
    )
    expect(await shell.evaluate('location.pathname')).toBe('/permissions/computer')

    const png = `Uint8Array.from(atob('${readFileSync(join(import.meta.dirname, '../icons/trayTemplate.png'), 'base64')}'), (c) => c.charCodeAt(0))`
    // The order matters for `loginAtStartup`: the first call switches it on, and the one without
    // an argument reads that back. The preview of `/short` must name `/post`, where the redirect
    // leads.
    const answers: [call: string, answer: unknown][] = [
      [
        'session()',
        { apiUrl: shell.said('DESKTOP BACKEND')[0], token: expect.any(String), version: expect.stringMatching(/^\d/) },
      ],
      ['captureWindow()', expect.stringMatching(/^data:image\/png;base64,iVBOR/)],
      ['copyImage(new Uint8Array([1, 2]))', false],
      [`copyImage('text')`, false],
      [`copyImage(${png})`, true],
      ['loginAtStartup(true)', true],
      ['loginAtStartup()', true],
      [`linkPreview('${url}/short')`, { url: `${url}/post`, title: 'T', site: '' }],
      [`linkPreview('file:///etc/passwd')`, 'failed: 只支持 http(s) 网址'],
      [`showItemInFolder('/etc')`, 'failed: 文件不在家目录内'],
      [`openFile('~/\\0.pdf')`, expect.stringMatching(/^failed: 文件打不开/)],
      ['pathForFile({})', ''],
      ['voiceModel()', { ready: false, model: 'Qwen3-ASR 0.6B', bytes: 1_019_141_728 }],
      [`transcribe('noise')`, 'failed: 语音识别需要 16 位 PCM 的 WAV 音频'],
      ['checkUpdates()', { message: '这是本地测试版，自动更新由正式发布版提供。' }],
      ['browserExtensionStatus()', expect.objectContaining({ path: expect.stringContaining(dataDir) })],
      ['revealBrowserExtension()', undefined],
      ['prepareBrowserExtension([])', 'failed: 浏览器安装参数不正确。'],
      ['prepareBrowserExtension({ install: true, force: true })', 'failed: 浏览器安装参数不正确。'],
      [`browserTaskPreview({ agentId: 'default', tabId: 1.5 })`, 'failed: 缺少任务标签页。'],
      ['showBrowserTask({ tabId: 1 })', 'failed: 缺少任务标签页。'],
      [`restart('screen')`, 'failed: 无效的权限页'],
    ]
    // The calls run one after another because `evaluate` takes the next message as its answer.
    // With `expect.soft` a wrong answer doesn't hide those after it.
    for (const [call, answer] of answers) expect.soft(await ask(shell, call), call).toEqual(answer)
    // Three copies were asked for and only the real PNG reached the clipboard. Likewise `/etc` was
    // refused before the folder call, leaving just the extension's manifest.
    expect(shell.said('LAYER clipboard.write')).toEqual(['[{"types":["image/png"]}]'])
    expect(shell.said('LAYER shell.showItemInFolder')).toEqual([expect.stringMatching(/manifest\.json"$/)])

    // Both a new window and a navigation must go to the outside browser. They may arrive in either
    // order, hence the sort.
    await shell.evaluate(`void open('https://example.test/new'); location.href = 'https://example.test/same'`)
    await eventually(() => expect(shell.said('LAYER shell.openExternal').sort().join()).toMatch(/\/new",.*\/same"$/))

    // Not awaited, because the process may end before it answers.
    void ask(shell, `restart('files')`).catch(() => {})
    expect(await shell.exited).toBe(0)
    // The new address directly follows `start.ts`, so the earlier `permissions/computer` argument
    // must not be carried over.
    expect(shell.said('LAYER app.relaunch')).toEqual([
      expect.stringMatching(/start\.ts","orvanel:\/\/app\/permissions\/files"]}$/),
    ])
  })

  test.for(['Another server is using the data folder', '端口 8787 到 8796 都被占用了,后端没法启动。'])(
    'shows "%s", and restarts from there',
    async (reason) => {
      // The folder is locked in both cases. With free ports the lock is what fails; with the
      // preloaded module the ports fail before it.
      const dataDir = temporaryFolder()
      // The ports are tried first.
      onTestFinished(lockDataFolder(dataDir).release)
      const noFreePort = { NODE_OPTIONS: `--import=${new URL('no-free-port.ts', import.meta.url)}` }
      const shell = await started(dataDir, [], reason.includes('端口') ? noFreePort : {})

      expect(shell.said('DESKTOP BACKEND FAILED')).toEqual([expect.stringContaining(reason)])
      expect(await shell.evaluate('document.body.innerText')).toContain(`原因：${reason}`)
      expect(await ask(shell, 'session()')).toContain(`failed: ${reason}`)
      // The click restarts the application, so the script's answer may never come. `['']` below
      // means a relaunch printed without arguments.
      void shell.evaluate('document.links[0].click()').catch(() => {})
      expect([await shell.exited, shell.said('LAYER app.relaunch'), shell.said('DESKTOP EXIT')]).toEqual([
        0,
        [''],
        ['0'],
      ])
    },
  )

  test('goes on, and still stops, when nobody reads its output any more', async () => {
    const dataDir = temporaryFolder()
    // Holding the lock keeps the server from starting, which the failures below depend on.
    onTestFinished(lockDataFolder(dataDir).release)
    const shell = await started(dataDir)
    // Finish hooks run in reverse order, so this kills a shell that hangs before the hook in
    // `launch` waits for its exit.
    onTestFinished(() => void shell.stop('SIGKILL'))
    const log = () => readFileSync(join(dataDir, 'logs', 'desktop.log'), 'utf8')
    // From here on `shell.output` no longer grows, so the checks read the log file.
    shell.stopReading()

    // Without a server each of these ends as an unhandled failure, which is also printed.
    for (const count of [1, 2, 3]) {
      await ask(shell, `log('error', 'lost')`)
      // The count must rise by exactly one in each round: a failed print that raised a failure of
      // its own would push it higher.
      await eventually(() => expect(log().match(/unhandledRejection:/g)).toHaveLength(count))
      expect(log().includes('EPIPE')).toBe(false)
    }
    expect(await shell.stop()).toBe(0)
  })

  test("a self-test that fails says so, and puts the user's mcp.json back", async () => {
    const { dataDir } = await newInstallation()
    const [config, report] = [join(dataDir, 'mcp.json'), join(dataDir, 'checks.json')]
    // The self-test has a check that wants no `mcp.json` at the start, so this file makes it fail.
    writeFileSync(config, '{ "mcpServers": {} }')
    const shell = launch(dataDir, ['--smoke'], { ORVANEL_SMOKE_JSON: report })

    // Uses `launch` and waits for the exit, since a self-test ends by itself.
    expect([await shell.exited, shell.said('DESKTOP EXIT')]).toEqual([1, ['1']])
    const checks: { ok: boolean; name: string }[] = JSON.parse(readFileSync(report, 'utf8'))
    const failed = checks.filter(({ ok }) => !ok).map(({ name }) => name)
    expect(failed).toContain('ipc openMcpConfig starts without mcp.json')
    expect(shell.said('SMOKE FAILED')).toEqual([`(${failed.length} checks)`])
    // The last check in the report is a `copy:` one, so the run went on after the failure.
    expect(checks.at(-1)?.name).toMatch(/^copy:/)
    expect(readFileSync(config, 'utf8')).toBe('{ "mcpServers": {} }')
  })
})

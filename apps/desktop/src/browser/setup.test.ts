/*
 * Checks how Chrome is found, started and given the extension, with Chrome's profile folders built
 * as temporary JSON files and the macOS programs replaced by a fake executor that records what
 * would be opened. The fake's answers depend on that record, so Chrome counts as running only
 * after an open command, and the order of probe, launch and poll is really exercised. The
 * extension's copies and the connect page are tested on real files. One test does start a real
 * program, the install helper.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DEFAULT_CHROME_ROOT, PROGRAM_FOLDER } from '@assistant/browser-cu'
import { describe, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../server/test/config.ts'
import { EXTENSION_ID, EXTENSION_PAGE } from './channel.ts'
import { openConnectPage } from './connect.ts'
import { installExtension, registeredExtension } from './extension-files.ts'
import { browserSetup, runProgram } from './setup.ts'

/**
 * Keys are relative paths and may contain folders, as in 'Profile 1/Secure Preferences'; each
 * value is written as JSON, so it suits manifests and Chrome's preference files alike.
 */
function folderWith(files: Record<string, object>): string {
  const folder = temporaryFolder()
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), JSON.stringify(content))
  }
  return folder
}

/**
 * Nests the entry where Chrome's preference files hold an extension's settings, under this
 * extension's ID.
 */
const loaded = (entry: object) => ({ extensions: { settings: { [EXTENSION_ID]: entry } } })
const extension = (key: string, version = '1') => folderWith({ 'manifest.json': { key, version } })

/** A Mac whose Chrome runs once it has been opened, unless `stalls`. */
function mac({ chromeRoot = DEFAULT_CHROME_ROOT, running = false, installed = true, stalls = false }) {
  // Holds the arguments of each open call, joined by spaces. Tests receive this same array, so
  // they see later launches too.
  const opened: string[] = []
  const execute = async (program: string, args: string[]) => {
    if (program === '/usr/bin/open') opened.push(args.join(' '))
    // Every program gets this answer, the open command included, whose output goes unused. With
    // `running` false, the first probe says not running, the launch adds to `opened`, and the next
    // poll says running.
    return JSON.stringify({
      installed,
      running: running || (opened.length > 0 && !stalls),
      pid: 7,
      accessibility: false,
    })
  }
  return { opened, setup: browserSetup({ chromeRoot, execute, async complete() {} }) }
}

describe('the extension’s copies', () => {
  test('a loaded copy of ours is updated and answered; a stranger’s is left alone', async () => {
    const [ours, strangers, dataDir] = [extension('K'), extension('other'), temporaryFolder()]
    const chromeRoot = folderWith({
      'Default/Preferences': loaded({ path: strangers }),
      'Profile 1/Secure Preferences': loaded({ path: ours }),
    })
    // The source has key 'K' and version '2'. Only the copy in Profile 1 shares that key, so its
    // folder is returned, though the Default profile also lists the ID.
    expect(await installExtension(dataDir, extension('K', '2'), { chromeRoot })).toBe(ours)
    const versionIn = (folder: string) => JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8')).version
    expect([ours, join(dataDir, 'browser-extension'), strangers].map(versionIn)).toEqual(['2', '2', '1'])
    // Source and loaded copy are now the same folder, which must survive being installed onto
    // itself.
    expect(await installExtension(dataDir, ours, { chromeRoot })).toBe(ours)
  })

  test.for([
    [{ disable_reasons: [] }, { installed: true, disabled: false }],
    [{ state: 0 }, { installed: true, disabled: true }],
    [{ disable_reasons: [1] }, { installed: true, disabled: true }],
    [{ disable_reasons: 1 }, { installed: true, disabled: true }],
    [{ path: '/gone' }, { installed: false, disabled: false }],
  ])('a profile’s entry with %j reads as %j', async ([entry, expected]) => {
    // The case's entry is spread last, so '/gone' replaces the valid path while the other cases
    // keep it.
    const chromeRoot = folderWith({ 'Default/Preferences': loaded({ path: extension('K'), ...entry }) })
    expect(await registeredExtension(chromeRoot, 'Default')).toEqual(expected)
    expect(await registeredExtension(chromeRoot, 'Profile 1')).toMatchObject({ installed: false })
  })
})

describe('starting Chrome', () => {
  test('wakes it hidden, and a separate folder as an instance of its own on the last profile', async () => {
    const usual = mac({})
    // Two simultaneous callers must share one start, hence a single launch below.
    await Promise.all([usual.setup.wake(), usual.setup.wake()])
    expect(usual.opened).toEqual([
      expect.stringMatching(/^-g -b com.google.Chrome --args --no-startup-window --profile-/),
    ])

    const chromeRoot = folderWith({ 'Local State': { profile: { last_used: 'Profile 2' } } })
    const separate = mac({ chromeRoot })
    // The start itself opens the extensions page, so `prepare` launches nothing more. The probe's
    // `accessibility: false` then ends it before the helper is asked to install.
    expect(await separate.setup.prepare('/x', {})).toEqual({ state: 'manual_required', path: '/x' })
    expect(separate.opened).toEqual([
      `-n -b com.google.Chrome --args --user-data-dir=${chromeRoot} --no-first-run --no-default-browser-check --profile-directory=Profile 2 --new-window chrome://extensions/`,
    ])
    await expect(mac({ installed: false }).setup.wake()).rejects.toThrow('未找到 Google Chrome')
    await expect(mac({}).setup.show()).rejects.toThrow('任务浏览器已退出。')
  })

  test('a start that all have left is given up, and the next caller begins another', async () => {
    const { setup, opened } = mac({ stalls: true })
    for (const starts of [1, 2]) {
      const leaving = new AbortController()
      const waits = Promise.allSettled([setup.wake(leaving.signal), setup.wake(leaving.signal)])
      // The launch follows an asynchronous probe, so wait for it before leaving. In round two the
      // count reaches 2 only if the abandoned attempt was dropped; joining it would leave the
      // count at 1.
      await expect.poll(() => opened).toHaveLength(starts)
      leaving.abort('left')
      expect(await waits).toMatchObject([{ reason: 'left' }, { reason: 'left' }])
    }
  })

  test('shows an extension that is there already', async () => {
    const chromeRoot = folderWith({ 'Default/Preferences': loaded({ path: extension('K') }) })
    const { setup, opened } = mac({ chromeRoot, running: true })
    // Chrome already runs, so the start opens nothing and `prepare` itself must show the page.
    expect(await setup.prepare('/x', { install: true })).toMatchObject({ state: 'existing_extension' })
    expect(opened).toEqual([expect.stringContaining(EXTENSION_PAGE)])
  })

  test('our helper fails with its own words', async () => {
    const helper = join(PROGRAM_FOLDER, 'browser-install-helper')
    // The anchor matters: Node's own error would begin with "Command failed", so a match proves
    // that the printed JSON message replaced it.
    await expect(runProgram(helper, ['install', '7', '/x'])).rejects.toThrow(/^请在 Chrome 扩展页开启/)
  })
})

describe('the connect page', () => {
  const PAGE = `chrome-extension://${EXTENSION_ID}/connect.html?a=b&endpoint=ws://127.0.0.1:9/extension/${'0'.repeat(32)}`

  test('is opened from a file that doesn’t stay, and the front is given back', async () => {
    const fronts = ['com.apple.mail', 'com.google.Chrome']
    const restore = vi.fn(async () => {})
    let [path, text] = ['', '']
    const open = async (file: string) => {
      ;[path, text] = [file, readFileSync(file, 'utf8')]
    }
    await openConnectPage(temporaryFolder(), PAGE, Promise.resolve(), {
      open,
      restore,
      // Answers once per call: Mail is in front before the opening, Chrome after it, so Mail is
      // what must be restored.
      front: async () => fronts.shift(),
    })
    // The address holds one ampersand, which must be escaped inside the XML.
    expect(text).toContain(`<string>${PAGE.replace('&', '&amp;')}</string>`)
    expect(existsSync(path)).toBe(false)
    expect(restore).toHaveBeenCalledWith('com.apple.mail')
  })

  test.for([`${PAGE}#x`, PAGE.replace(EXTENSION_ID, 'other'), PAGE.replace('ws:', 'wss:'), PAGE.slice(0, -1)])(
    'is not %s',
    async (url) => {
      // Each case alters one part: an added fragment, another extension's ID, a different scheme,
      // or an endpoint one character short.
      await expect(openConnectPage('/nowhere', url, Promise.resolve())).rejects.toThrow('连接地址不对')
    },
  )
})

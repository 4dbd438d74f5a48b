/** Chrome as an application of macOS: finding it, starting it, and guiding the user to load the extension. */
import { execFile } from 'node:child_process'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { DEFAULT_CHROME_ROOT, PROGRAM_FOLDER } from '@assistant/browser-cu'
import { abortable } from '@assistant/server/core/util/abort'
import { isRecord, parseJson } from '@assistant/server/core/util/json'
import { SingleFlight } from '@assistant/server/core/util/single-flight'
import { CHROME_BUNDLE_ID, EXTENSION_PAGE, EXTENSIONS_PAGE } from './channel.ts'
import { lastUsedProfile, registeredExtension } from './extension-files.ts'
import { resource } from './resources.ts'

export interface ChromeInspection {
  chromeInstalled: boolean
  running: boolean
  pid?: number
  /** Whether the helper may click in Chrome. */
  accessibility?: boolean
  /** The extension, in the profile that was used last. */
  installed: boolean
  disabled: boolean
  profileDirectory: string
}

export interface InstallationState {
  state: 'preparing' | 'awaiting_confirmation' | 'awaiting_connection' | 'existing_extension' | 'manual_required'
  /** The extension's folder. */
  path: string
  pid?: number
}

/** Runs a program and answers what it printed. */
type Execute = (program: string, args: string[], signal?: AbortSignal) => Promise<string>

interface SetupOptions {
  chromeRoot: string
  execute?: Execute
  /** Called when the extension has connected after an installation. */
  complete(): Promise<void>
}

interface StartAttempt {
  outcome: Promise<ChromeInspection & { openedManager: boolean }>
  abort: AbortController
  callers: number
}

export type ChromeSetup = ReturnType<typeof browserSetup>

const INSPECTION_LIFE_MS = 2500
const START_POLLS = 80
const START_POLL_MS = 100

/** A failure carries the `message` of the JSON that the program printed, when there is one. */
export const runProgram: Execute = (program, args, signal) =>
  new Promise((succeed, fail) => {
    execFile(program, args, { timeout: 35_000, signal }, (error, stdout) => {
      if (!error) return succeed(stdout)
      const printed = parseJson(stdout)
      fail(isRecord(printed) && printed.message ? new Error(String(printed.message), { cause: error }) : error)
    })
  })

export function browserSetup({ chromeRoot, execute = runProgram, complete }: SetupOptions) {
  const helper = resource('browser-install-helper', join(PROGRAM_FOLDER, 'browser-install-helper'))
  /** Chrome then runs as an extra instance on that folder. */
  const separate = resolve(chromeRoot) !== DEFAULT_CHROME_ROOT
  const probing = new SingleFlight<ChromeInspection>()
  let inspected: { inspection: ChromeInspection; at: number } | undefined
  let attempt: StartAttempt | undefined

  async function inspect(force = false): Promise<ChromeInspection> {
    if (!force && inspected && Date.now() - inspected.at < INSPECTION_LIFE_MS) return inspected.inspection
    return probing.run(async () => {
      const probe = JSON.parse(await execute(helper, ['probe', CHROME_BUNDLE_ID, ...(separate ? [chromeRoot] : [])]))
      const profileDirectory = await lastUsedProfile(chromeRoot)
      const extension = await registeredExtension(chromeRoot, profileDirectory)
      const inspection = { ...probe, chromeInstalled: probe.installed, ...extension, profileDirectory }
      inspected = { inspection, at: Date.now() }
      return inspection
    })
  }

  /** Shows that page; without one, starts Chrome in the background and without a window. */
  function launch(profile: string, page: string | undefined, signal?: AbortSignal) {
    if (page && !separate) return execute('/usr/bin/open', ['-b', CHROME_BUNDLE_ID, page], signal)
    const forOpen = [...(page ? [] : ['-g']), ...(separate ? ['-n'] : []), '-b', CHROME_BUNDLE_ID]
    const forChrome = [
      ...(page ? [] : ['--no-startup-window']),
      ...(separate ? [`--user-data-dir=${chromeRoot}`, '--no-first-run', '--no-default-browser-check'] : []),
      `--profile-directory=${profile}`,
      ...(page ? ['--new-window', page] : []),
    ]
    return execute('/usr/bin/open', [...forOpen, '--args', ...forChrome], signal)
  }

  async function start(signal: AbortSignal, openManager: boolean): StartAttempt['outcome'] {
    const before = await inspect(true)
    if (!before.chromeInstalled) throw new Error('未找到 Google Chrome，请先安装 Chrome。')
    if (before.running) return { ...before, openedManager: false }
    signal.throwIfAborted()
    await launch(before.profileDirectory, openManager ? EXTENSIONS_PAGE : undefined, signal)
    for (let poll = 0; poll < START_POLLS; poll++) {
      await sleep(START_POLL_MS, undefined, { signal })
      const now = await inspect(true)
      if (now.running) return { ...now, openedManager: openManager }
    }
    throw new Error('Chrome 启动未完成，请点“连接浏览器”重试。')
  }

  /** Makes sure that Chrome runs. Callers share one start, which is given up when the last of them has left. */
  async function wake(signal?: AbortSignal, openManager = false) {
    signal?.throwIfAborted()
    if (!attempt) {
      const abort = new AbortController()
      attempt = { outcome: start(abort.signal, openManager), abort, callers: 0 }
    }
    const joined = attempt
    joined.callers++
    try {
      return await abortable(joined.outcome, signal)
    } finally {
      if (--joined.callers === 0) {
        attempt = undefined
        joined.abort.abort()
      }
    }
  }

  return {
    inspect,
    wake,
    complete,

    async openManager(): Promise<void> {
      const { openedManager, profileDirectory } = await wake(undefined, true)
      if (!openedManager) await launch(profileDirectory, EXTENSIONS_PAGE)
    },

    async show(): Promise<void> {
      const { running, pid } = await inspect(true)
      if (!running) throw new Error('任务浏览器已退出。')
      await execute(helper, ['show', `${pid}`])
    },

    /** Whether Chrome's loading dialog still waits for the user. Never fails. */
    async pending({ pid, path }: InstallationState): Promise<boolean> {
      const printed = parseJson(await execute(helper, ['pending', `${pid}`, path]).catch(() => ''))
      return isRecord(printed) && printed.pending === true
    },

    /** With `install` the helper also confirms the loading dialog. */
    async prepare(path: string, options: { install?: boolean; signal?: AbortSignal }): Promise<InstallationState> {
      const { install, signal } = options
      const { openedManager, profileDirectory, installed, accessibility, pid } = await wake(signal, true)
      if (!openedManager) await launch(profileDirectory, installed ? EXTENSION_PAGE : EXTENSIONS_PAGE, signal)
      if (installed) return { state: 'existing_extension', path }
      if (accessibility === false) return { state: 'manual_required', path }

      const record = JSON.parse(await execute(helper, [install ? 'install' : 'prepare', `${pid}`, path], signal))
      const expected = install ? 'awaiting_connection' : 'awaiting_confirmation'
      if (record.state !== expected) throw new Error(record.message || '安装助手未完成。')
      return record
    },
  }
}

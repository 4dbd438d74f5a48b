/** A remote Linux machine with a graphical desktop for each owner, found at the provider by the owner's labels. */
import { randomUUID } from 'node:crypto'
import type { ServerConfig } from '#core/config.ts'
import { AppError, NotNowError } from '#core/errors.ts'
import { backgroundFailure } from '#core/log/index.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { CommandResult, ComputerBackend, RunningComputer } from '../service/backend.ts'
import { computerIdentity, MAX_OUTPUT_BYTES } from '../service/remote.ts'
import { DEFAULT_WAIT_SECONDS, type DesktopAction, RESOLUTION } from './desktop-action.ts'
import * as scripts from './desktop-scripts.ts'
import { runningComputer } from './running.ts'
import { runIn } from './sandbox-run.ts'
import { e2bSandboxes, type Sandbox, type Sandboxes } from './sandboxes.ts'

type DesktopConfig = Pick<ServerConfig, 'computerE2bTemplate' | 'e2bApiKey' | 'computerDeploymentId' | 'publicUrl'>

interface ActOptions {
  /** Awaited just before input is sent. From then on the action never fails: what goes wrong is a warning. */
  dispatch(): Promise<unknown>
  /** Where the screenshot is kept in the computer. */
  path: string
  /** Aborted before the input, it fails the action with 409. Later it ends only typing: all else is short. */
  signal: AbortSignal
}

/** The screen after an action. */
export interface Acted {
  /** Empty when no screenshot could be taken. */
  image: Buffer
  mimeType: string
  width: number
  height: number
  /** Where the screenshot lies in the computer. */
  path?: string
  /** The input may or may not have taken effect. */
  uncertain: boolean
  warning?: string
}

export const SCREENSHOT = { mimeType: 'image/jpeg', ...RESOLUTION }

/** Whatever is done under one lease must fit into its three minutes. */
const SCRIPT_TIME_MS = 30_000
/** The longest text takes 70 to 100 s. */
const TYPING_TIME_MS = 110_000
const SESSION_TIME_MS = 70_000
/** Within this time the screen shows what the input has done. */
const SETTLE_SECONDS = 0.5
const TEMPLATE_NAME = /^\w[\w.:/-]*$/
const texts = zhCN.computerErrors

export class E2BDesktopComputer implements ComputerBackend {
  readonly network = 'enabled'
  readonly #config: DesktopConfig
  readonly #sandboxes: Sandboxes
  /** The addresses of the live views, by sandbox. They hold passwords, so they are kept nowhere else. */
  readonly #views = new Map<string, string>()

  constructor(config: DesktopConfig, sandboxes = e2bSandboxes(config.computerE2bTemplate, config.e2bApiKey)) {
    this.#config = config
    this.#sandboxes = sandboxes
  }

  async state(owner: string): Promise<string> {
    return (await this.#find(owner))?.running ? 'running' : 'stopped'
  }

  /** Also mends a running computer whose desktop has ended. */
  async start(owner: string): Promise<void> {
    if (!TEMPLATE_NAME.test(this.#config.computerE2bTemplate)) throw new AppError(texts.templateInvalid, 503)
    const found = await this.#find(owner)
    const sandbox = await asked(found ? this.#sandboxes.resume(found.id) : this.#sandboxes.create(this.#labels(owner)))
    if (!(await succeeds(sandbox, scripts.PREPARE_WORKSPACE))) throw new AppError(texts.workspaceNotPrepared, 502)
    await bash(sandbox, scripts.PREPARE_OFFICE)
    if (!(await succeeds(sandbox, scripts.START_SESSION, SESSION_TIME_MS))) {
      throw new AppError(texts.sessionNotStarted, 502)
    }
  }

  async stop(owner: string): Promise<void> {
    const found = await this.#find(owner)
    if (!found?.running) return
    // A pause is a power cut. A machine that no longer answers is paused all the same.
    await this.#sandboxes.resume(found.id).then(
      (sandbox) => bash(sandbox, 'sync'),
      () => {},
    )
    await asked(this.#sandboxes.pause(found.id))
  }

  async running(owner: string): Promise<RunningComputer> {
    const sandbox = await this.#started(owner)
    return runningComputer(
      (argv, options) => runIn(sandbox, argv, options),
      () => this.stop(owner),
    )
  }

  /** Fails with 409 while the computer or its desktop isn't running. */
  async act(owner: string, action: DesktopAction, { dispatch, path, signal }: ActOptions): Promise<Acted> {
    const sandbox = await this.#withScreen(owner)
    const input = scripts.inputScript(action)
    let [uncertain, unsure] = [false, texts.inputUncertain]
    if (input) {
      const types = action.action === 'type'
      if (signal.aborted) throw new NotNowError(texts.interruptedBeforeRun)
      await dispatch()
      const { exitCode, stdout, stderr } = await (types ? typed(sandbox, input, signal) : bash(sandbox, input))
      // For a key that it doesn't know, xdotool still exits with 0.
      const unknownKey = /No such key name '(.*?)'/.exec(stderr)?.[1]
      uncertain = exitCode !== 0 || unknownKey !== undefined
      if (unknownKey) unsure = texts.unknownKey(unknownKey)
      if (types && exitCode === scripts.LEFT_WINDOW) unsure = texts.typedPart(stdout)
    }

    const pause = action.action === 'wait' ? (action.duration ?? DEFAULT_WAIT_SECONDS) : input ? SETTLE_SECONDS : 0
    const shot = await bash(sandbox, scripts.screenshotScript(path, pause))
    const image = Buffer.from(shot.exitCode === 0 && !shot.truncated ? shot.stdout : '', 'base64')
    const taken = image.length > 0
    const why = shot.exitCode === scripts.DISK_FULL ? texts.diskFull : ''
    if (!taken && !input) throw new AppError(texts.screenshotFailed + why, 502)
    const warning = uncertain ? unsure : taken ? undefined : texts.noScreenshotAfterAction + why
    return { ...SCREENSHOT, image, path: taken ? path : undefined, uncertain, warning }
  }

  /** A view that is open stays so, and can be asked for while an agent works. Only opening one takes the lease. */
  async desktopUrl(owner: string, underLease: (work: () => Promise<string>) => Promise<string>): Promise<string> {
    const sandbox = await this.#withScreen(owner)
    const open = this.#views.get(sandbox.id)
    if (open && (await succeeds(sandbox, scripts.HAS_VIEW))) return open
    return underLease(async () => {
      this.#views.delete(sandbox.id)
      // The password of a view that an earlier server has opened is lost.
      await bash(sandbox, scripts.CLOSE_VIEW)
      const url = await asked(sandbox.openView())
      this.#views.set(sandbox.id, url)
      return url
    })
  }

  async #withScreen(owner: string): Promise<Sandbox> {
    const sandbox = await this.#started(owner)
    const { exitCode } = await bash(sandbox, `${scripts.HAS_SCREEN} && ${scripts.HAS_WINDOWS}`)
    if (exitCode === null) throw new AppError(texts.unreachable, 502)
    if (exitCode !== 0) throw new AppError(texts.desktopUnavailable, 409)
    return sandbox
  }

  async #started(owner: string): Promise<Sandbox> {
    const found = await this.#find(owner)
    if (!found?.running) throw new AppError(texts.notStarted, 409)
    return asked(this.#sandboxes.resume(found.id))
  }

  #find(owner: string) {
    return asked(this.#sandboxes.find(this.#labels(owner)))
  }

  #labels(owner: string): Record<string, string> {
    return computerIdentity(this.#config, owner).labels
  }
}

/** What the provider says when it fails goes to the log, not to the user or a model. */
function asked<T>(call: Promise<T>): Promise<T> {
  return call.catch((error) => {
    backgroundFailure('e2b', error)
    throw new AppError(isOutage(error) ? texts.e2bUnreachable : texts.e2bFailed, 502)
  })
}

/** Nothing is wrong with the user's settings then. */
function isOutage(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  return (
    error.message === 'fetch failed' || /^(Timeout|SandboxUnreachable|RateLimit|ServiceBusy)Error$/.test(error.name)
  )
}

function bash(sandbox: Sandbox, script: string, timeoutMs = SCRIPT_TIME_MS): Promise<CommandResult> {
  // Ended there too: input must not go on once the next action has begun.
  const argv = ['timeout', String(timeoutMs / 1000), 'bash', '-c', script]
  return runIn(sandbox, argv, { timeoutMs, outputLimit: MAX_OUTPUT_BYTES })
}

/** Cut short when the signal aborts: nobody wants to watch that for another minute. */
async function typed(sandbox: Sandbox, script: string, signal: AbortSignal): Promise<CommandResult> {
  const name = randomUUID()
  const stop = () => bash(sandbox, scripts.stopScript(name))
  if (signal.aborted) void stop()
  signal.addEventListener('abort', stop)
  const result = await bash(sandbox, scripts.named(name, script), TYPING_TIME_MS)
  signal.removeEventListener('abort', stop)
  // When the connection breaks, it goes on: under the next action, which was chosen without knowing that.
  if (result.interrupted) await stop()
  return result
}

async function succeeds(sandbox: Sandbox, script: string, timeoutMs?: number): Promise<boolean> {
  return (await bash(sandbox, script, timeoutMs)).exitCode === 0
}

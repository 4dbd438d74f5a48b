/** A private Linux container for each owner: no network, no privileges, and nothing that lasts but the workspace. */
import { z } from 'zod'
import type { ServerConfig } from '#core/config.ts'
import { AppError } from '#core/errors.ts'
import { parseJson } from '#core/util/json.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import type { CommandResult, ComputerBackend, RunningComputer } from '../service/backend.ts'
import { computerIdentity, WORKSPACE } from '../service/remote.ts'
import { runDocker, runInContainer } from './docker-cli.ts'
import { runningComputer } from './running.ts'

type DockerConfig = Pick<ServerConfig, 'computerImage' | 'computerDeploymentId' | 'publicUrl'>
type Identity = ReturnType<typeof computerIdentity>

const ENGINE_TIME_MS = 10_000
/** The owner of the workspace in the image. */
const USER = '1000:1000'
/** Above all, no image's name reads as an option. */
const IMAGE_NAME = /^[a-z0-9][\w.:/@-]*$/i
const texts = zhCN.computerErrors

const ISOLATION = [
  ...['--network', 'none', '--read-only', '--cap-drop', 'ALL', '--security-opt', 'no-new-privileges'],
  ...['--user', USER, '--init', '--tmpfs', '/tmp:exec,size=256m', '--memory', '1g', '--pids-limit', '256'],
]

/** Whatever bears the owner's name but not the labels and the isolation is refused, and left as it is. */
export class DockerComputer implements ComputerBackend {
  readonly network = 'disabled'
  readonly #config: DockerConfig

  constructor(config: DockerConfig) {
    this.#config = config
  }

  async state(owner: string): Promise<string> {
    return (await this.#status(computerIdentity(this.#config, owner))) ?? 'stopped'
  }

  async start(owner: string): Promise<void> {
    const image = this.#config.computerImage
    if (!IMAGE_NAME.test(image)) throw new AppError(texts.imageInvalid, 503)
    const identity = computerIdentity(this.#config, owner)
    const { container, volume } = identity
    const status = await this.#status(identity)
    await this.#prepareVolume(identity)
    if (status === 'running') return

    // A container holds nothing of its own, and a new one runs the image as it is now.
    if (status) await this.#do(['rm', '--force', container])
    await this.#do([
      ...['run', '--detach', '--pull', 'never', '--name', container, ...labelOptions(identity), ...ISOLATION],
      ...['--mount', `type=volume,source=${volume},target=${WORKSPACE}`, '--entrypoint', 'sleep', image, 'infinity'],
    ])
  }

  async stop(owner: string): Promise<void> {
    const identity = computerIdentity(this.#config, owner)
    if (await this.#status(identity)) await this.#do(['stop', '-t', '1', identity.container])
  }

  async running(owner: string): Promise<RunningComputer> {
    const identity = computerIdentity(this.#config, owner)
    if ((await this.#status(identity)) !== 'running') throw new AppError(texts.notStarted, 409)
    return runningComputer(
      (argv, options) => runInContainer(identity.container, argv, options),
      () => this.stop(owner),
    )
  }

  /** Docker's word for it; `undefined` when there is no container. */
  async #status(identity: Identity): Promise<string | undefined> {
    const found = await this.#inspect('container', identity.container, texts.isolationInspectFailed)
    if (!found) return undefined
    const own = ownContainer(identity).safeParse(found)
    if (!own.success) throw new AppError(texts.isolationMismatch, 409)
    return own.data.State.Status
  }

  /** Creating a volume that exists changes nothing of it. */
  async #prepareVolume(identity: Identity): Promise<void> {
    const inspect = () => this.#inspect('volume', identity.volume, texts.workspaceInspectFailed)
    let found = await inspect()
    if (!found) {
      await this.#do(['volume', 'create', ...labelOptions(identity), identity.volume])
      found = await inspect()
    }
    if (!ownVolume(identity).safeParse(found).success) throw new AppError(texts.workspaceMismatch, 409)
  }

  /** `undefined` only when the engine itself says that there is none. */
  async #inspect(kind: 'container' | 'volume', name: string, unreadable: string): Promise<object | undefined> {
    const result = await runDocker([kind, 'inspect', name], { timeoutMs: ENGINE_TIME_MS })
    if (result.exitCode !== 0 && result.stderr.toLowerCase().includes(`no such ${kind}`)) return undefined
    const found = z.tuple([z.looseObject({})]).safeParse(parseJson(outputOf(result)))
    if (!found.success) throw new AppError(unreadable, 502)
    return found.data[0]
  }

  async #do(args: string[]): Promise<void> {
    outputOf(await runDocker(args, { timeoutMs: ENGINE_TIME_MS }))
  }
}

function outputOf({ timedOut, exitCode, stdout }: CommandResult): string {
  if (timedOut) throw new AppError(texts.dockerTimeout, 503)
  if (exitCode !== 0) throw new AppError(texts.dockerFailed, 503)
  return stdout
}

function labelOptions({ labels }: Identity): string[] {
  return Object.entries(labels).flatMap(([name, value]) => ['--label', `${name}=${value}`])
}

const NONE = z.tuple([]).nullish()
const only = (value: z.ZodType) => z.tuple([value])

function ownLabels({ labels }: Identity) {
  return z.object(Object.fromEntries(Object.entries(labels).map(([name, value]) => [name, z.literal(value)])))
}

/** `ISOLATION` as the engine reports it. Not the limits: an engine that can't enforce one drops it. */
function ownContainer(identity: Identity) {
  return z.object({
    State: z.object({ Status: z.string() }),
    Config: z.object({ Labels: ownLabels(identity), User: z.literal(USER) }),
    HostConfig: z.object({
      NetworkMode: z.literal('none'),
      ReadonlyRootfs: z.literal(true),
      Privileged: z.literal(false),
      CapDrop: only(z.literal('ALL')),
      CapAdd: NONE,
      Devices: NONE,
      SecurityOpt: only(z.literal('no-new-privileges')),
      PidMode: z.literal(''),
      IpcMode: z.enum(['private', 'shareable']),
    }),
    Mounts: only(z.object({ Name: z.literal(identity.volume), Destination: z.literal(WORKSPACE) })),
  })
}

/** The volume has no options: with them it can be any folder of the engine's machine. */
function ownVolume(identity: Identity) {
  return z.object({ Labels: ownLabels(identity), Driver: z.literal('local'), Options: z.strictObject({}).nullish() })
}

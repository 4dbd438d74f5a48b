/** How Chrome finds this app: a host manifest names a launcher, which starts the host program on the bridge's socket. */
import { existsSync } from 'node:fs'
import { access, chmod, mkdir, readFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { type NativeBridge, PROGRAM_FOLDER } from '@assistant/browser-cu'
import { replaceFile } from '@assistant/server/core/util/private-file'
import { quoted } from '@assistant/server/core/util/shell'
import { SingleFlight } from '@assistant/server/core/util/single-flight'
import { messageOf } from '@assistant/server/core/util/text'
import { EXTENSION_ID, HOST_NAME } from './channel.ts'
import { dataFolderCopy, EXTENSION_SOURCE, installExtension } from './extension-files.ts'
import { resource } from './resources.ts'

export interface RegistrationOptions {
  dataDir: string
  /** Chrome's user-data folder. */
  chromeRoot: string
  hostExecutable?: string
}

export class Registration {
  /** Why the last attempt failed, until one succeeds. */
  error?: string
  /** Whether an attempt has succeeded, and none has been started since. */
  done = false
  readonly #bridge: NativeBridge
  readonly #options: RegistrationOptions
  readonly #attempt = new SingleFlight<void>()
  #extensionPath?: string
  #receipt?: { hostManifest: string; launcher: string; launcherText: string }

  constructor(bridge: NativeBridge, options: RegistrationOptions) {
    this.#bridge = bridge
    this.#options = options
  }

  /** The folder that Chrome loads the extension from. */
  get extensionPath(): string {
    return this.#extensionPath ?? dataFolderCopy(this.#options.dataDir)
  }

  get running(): Promise<void> | undefined {
    return this.#attempt.running
  }

  /** Once; after a failure the next call tries again. */
  async register(): Promise<void> {
    if (!this.done) await this.renew()
  }

  /** Registers even when that is done already: another copy of the app may have written the files since. */
  renew({ syncExtension = true } = {}): Promise<void> {
    return this.#attempt.run(async () => {
      this.done = false
      try {
        await this.#prepareTransport(syncExtension)
      } catch (error) {
        this.error = messageOf(error)
        throw error
      }
      this.error = undefined
      this.done = true
    })
  }

  /** What has become of the files since we wrote them. */
  async damage(): Promise<'changed' | 'unreadable' | undefined> {
    if (!this.#receipt) return undefined
    const { hostManifest, launcher, launcherText } = this.#receipt
    try {
      const [manifest, text] = await Promise.all([readFile(hostManifest, 'utf8'), readFile(launcher, 'utf8')])
      return JSON.parse(manifest).path === launcher && text === launcherText ? undefined : 'changed'
    } catch {
      return 'unreadable'
    }
  }

  async #prepareTransport(syncExtension: boolean): Promise<void> {
    const { dataDir, chromeRoot } = this.#options
    if (!this.#bridge.listening) await this.#bridge.listen()

    if (syncExtension || !this.#extensionPath || !existsSync(join(this.#extensionPath, 'manifest.json'))) {
      this.#extensionPath = await installExtension(dataDir, EXTENSION_SOURCE, { chromeRoot })
    }
    const host = this.#options.hostExecutable ?? resource('browser-cu-host', join(PROGRAM_FOLDER, 'browser-cu-host'))
    await access(host)

    const launcher = resolve(dataDir, 'browser-native', 'host.command')
    const launcherText = `#!/bin/sh\nexec ${quoted(resolve(host))} ${quoted(this.#bridge.socketPath)} "$@"\n`
    await mkdir(dirname(launcher), { recursive: true, mode: 0o700 })
    await replaceFile(launcher, launcherText)
    await chmod(launcher, 0o700)

    const hostManifest = join(chromeRoot, 'NativeMessagingHosts', `${HOST_NAME}.json`)
    const manifest = {
      name: HOST_NAME,
      description: '墨萤浏览器协作',
      path: launcher,
      type: 'stdio',
      allowed_origins: [`chrome-extension://${EXTENSION_ID}/`],
    }
    await mkdir(dirname(hostManifest), { recursive: true })
    await replaceFile(hostManifest, `${JSON.stringify(manifest, null, 2)}\n`)
    this.#receipt = { hostManifest, launcher, launcherText }
  }
}

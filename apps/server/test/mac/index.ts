/**
 * A stand-in Mac on Linux: real zsh and real refusals, with the scripts in `bin/` in place of the Mac's programs.
 * Its sandbox says "Permission denied" or "Read-only file system", and reports a signal as exit code 128 + n.
 */
import { mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { createHostComputer } from '#computer/host/mac.ts'
import type { DarwinPrograms } from '#computer/host/shell-darwin.ts'
import { ComputerLeases } from '#computer/service/lease.ts'
import { ComputerService } from '#computer/service/service.ts'
import type { ServerConfig } from '#core/config.ts'
import { MemoryEventBus } from '#core/events/bus.ts'
import { temporaryFolder, testConfig } from '../config.ts'
import { emptyStore } from '../database.ts'
import type { ServerOptions } from '../server-process.ts'

const BIN = join(import.meta.dirname, 'bin')

export const MAC_PROGRAMS: DarwinPrograms = {
  sandbox: join(BIN, 'sandbox-exec'),
  trash: join(BIN, 'trash'),
  osascript: join(BIN, 'osascript'),
  sips: join(BIN, 'sips'),
}

/** A new home folder with a Trash and these files; a name that ends in "/" is a folder. */
export function macHome(files: Record<string, string> = {}) {
  const home = join(realpathSync(temporaryFolder()), 'li')
  const at = (path: string) => join(home, path)
  const put = (path: string, content: string | Uint8Array = '') => {
    mkdirSync(path.endsWith('/') ? at(path) : dirname(at(path)), { recursive: true })
    if (!path.endsWith('/')) writeFileSync(at(path), content)
  }
  for (const [path, content] of Object.entries({ '.Trash/': '', ...files })) put(path, content)
  return { home, at, put, text: (path: string) => readFileSync(at(path), 'utf8') }
}

/** The computer service over the host provider, in this process. The data folder is "~/app/data". */
export async function standInMac(
  files: Record<string, string> = {},
  overrides: { programs?: Partial<DarwinPrograms>; config?(home: string): Partial<ServerConfig> } = {},
) {
  const disk = macHome({ 'app/data/key': 'the server’s own', ...files })
  vi.stubEnv('HOME', disk.home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const config = testConfig({ dataDir: disk.at('app/data'), ...overrides.config?.(disk.home) })
  const store = await emptyStore()
  const events = new MemoryEventBus()
  const credentials = { formsOf: (): string[] => [] }
  const programs = { ...MAC_PROGRAMS, ...overrides.programs }
  const backend = await createHostComputer({ config, store, events, credentials }, disk.home, programs)
  const computer = new ComputerService({
    config,
    store,
    leases: new ComputerLeases(store),
    provider: { name: 'host', backend },
    native: { command: async () => undefined },
  })
  onTestFinished(() => computer.close())
  return { ...disk, config, store, events, credentials, backend, computer }
}

/** The same installation, started where "/usr/bin" holds the stand-ins and an `rm` that removes nothing. */
export function onMac({ env, ...options }: ServerOptions, home: string): ServerOptions {
  const overlay = 'mount -t overlay overlay -o "lowerdir=$1:/usr/bin" /usr/bin && shift && exec "$@"'
  const asDarwin = new URL('as-darwin.ts', import.meta.url)
  const asRoot = process.getuid?.() === 0 ? [] : ['--map-root-user']
  return {
    ...options,
    launcher: ['unshare', ...asRoot, '--mount', 'sh', '-c', overlay, 'sh', BIN],
    env: { ...env, HOME: home, NODE_OPTIONS: `${env?.NODE_OPTIONS ?? ''} --import ${asDarwin}` },
  }
}

/** The user's Mac, put together. It is the only host computer there is. */
import { homedir } from 'node:os'
import { type ServerConfig, serverPaths } from '#core/config.ts'
import type { Store } from '#core/db/store.ts'
import type { EventBus } from '#core/events/bus.ts'
import type { CredentialReferences } from '#core/secrets/references.ts'
import { hostCommandPolicy } from '../policy/commands.ts'
import { freeLeases } from '../service/lease.ts'
import { HostComputerBackend } from './backend.ts'
import { placeHidingProgram, SandboxedFiles } from './files/sandboxed.ts'
import { runProgram } from './process.ts'
import { HostCommandRuns } from './runs.ts'
import { darwinSandbox, sandboxedShell, sandboxRules } from './sandbox-darwin.ts'
import { DARWIN_PROGRAMS, type DarwinPrograms, darwinShell } from './shell-darwin.ts'

interface HostServices {
  config: Pick<ServerConfig, 'dataDir' | 'envFile' | 'computerHostRoots'>
  store: Store
  events: Pick<EventBus, 'publish'>
  credentials: Pick<CredentialReferences, 'formsOf'>
}

/** Answers once nothing is left of the last process: its background runs are marked as interrupted, its lease is free. */
export async function createHostComputer(
  { config, store, events, credentials }: HostServices,
  home = homedir(),
  programs: DarwinPrograms = DARWIN_PROGRAMS,
): Promise<HostComputerBackend> {
  const roots = config.computerHostRoots?.length ? config.computerHostRoots : [home]
  const server = serverPaths(config)
  const bare = darwinShell(programs)
  const autorun = bare.autorunPlaces(home)
  const rules = await sandboxRules({ home, roots, server, blocked: bare.blockedPaths(home), autorun })
  const sandbox = darwinSandbox(rules, programs.sandbox)
  const shell = sandboxedShell(bare, sandbox)
  const policy = hostCommandPolicy(shell, home, server)

  const runs = new HostCommandRuns({ store, events, credentials, dataDir: config.dataDir, shell, policy })
  await runs.recover()
  await freeLeases(store)

  const access = { home, roots, protected: [...shell.protectedPaths(home), ...server], autorun, agents: rules.agents }
  const hidden = await placeHidingProgram(access)
  if (hidden) console.warn(`[Kelvarn] File tools won't work: this program lies in ${hidden}, which agents can't read.`)

  // Asked now, so that no turn has to wait for it.
  const browser = defaultBrowser(programs.osascript)
  return new HostComputerBackend({
    shell,
    policy,
    runs,
    access,
    sandbox,
    files: new SandboxedFiles({ sandbox, access, programs }),
    defaultBrowser: () => browser,
  })
}

const BROWSER_PROBE = `ObjC.import('AppKit')
const application = $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL($.NSURL.URLWithString('https://example.com'))
application.lastPathComponent.js.replace(/\\.app$/, '')`
/** The question is asked only once, and at a start the machine may be busy. */
const BROWSER_PROBE_TIME_MS = 10_000

function defaultBrowser(osascript: string): Promise<string | undefined> {
  return runProgram(osascript, ['-l', 'JavaScript', '-e', BROWSER_PROBE], BROWSER_PROBE_TIME_MS).then(
    (name) => name.trim() || undefined,
    () => undefined,
  )
}

/** The macOS sandbox that every command and every file request runs in. Without its runner none runs at all. */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { HostPathError, withRealPaths } from './paths.ts'
import type { AutorunPlaces, HostShell, Program } from './shell.ts'
import { gnupgHome } from './shell-darwin.ts'

interface SandboxRules {
  /** Neither read nor written, not even by an approved command. */
  hidden: readonly string[]
  writable: readonly string[]
  autorun: AutorunPlaces
  /** The only local sockets that a command may connect to, besides the system's own. */
  agents: readonly string[]
}

interface Places {
  home: string
  roots: readonly string[]
  /** The server's own data and keys. */
  server: readonly string[]
  blocked: readonly string[]
  autorun: AutorunPlaces
  env?: NodeJS.ProcessEnv
}

export async function sandboxRules({ home, roots, server, blocked, autorun, env }: Places): Promise<SandboxRules> {
  const temporary = [tmpdir(), '/tmp', '/private/var/folders']
  return {
    hidden: [...blocked, ...server],
    writable: [...roots, join(home, '.Trash'), join(home, 'Library/Caches'), ...temporary, '/dev'],
    autorun,
    agents: await withRealPaths(await agentSockets(home, env ?? process.env)),
  }
}

/** Puts a program into the sandbox. `relaxed` lifts the limits on writing, but opens nothing that is hidden. */
export type Sandbox = (program: Program, options: { relaxed: boolean }) => Promise<Program>

export function darwinSandbox(rules: SandboxRules, runner: string): Sandbox {
  return async ({ file, args }, { relaxed }) => {
    if (!existsSync(runner)) throw new HostPathError(zhCN.computerHost.noSandbox)
    const { profile, params } = await seatbeltProfile(rules, relaxed)
    return { file: runner, args: [...params, '-p', profile, file, ...args] }
  }
}

export function sandboxedShell(shell: HostShell, sandbox: Sandbox): HostShell {
  return {
    ...shell,
    command: async (line, options) => sandbox(await shell.command(line, options), { relaxed: options.approved }),
  }
}

const SYSTEM_SOCKETS = ['(literal "/private/var/run/mDNSResponder")', '(literal "/private/var/run/syslog")']

/**
 * Everything is allowed and then denied, so no rule can undo another. A path is always a parameter: in the profile's
 * text, a folder's name could write rules.
 */
async function seatbeltProfile(rules: SandboxRules, relaxed: boolean): Promise<{ profile: string; params: string[] }> {
  const lines = ['(version 1)', '(allow default)']
  const params: string[] = []
  const filters = (kind: 'subpath' | 'literal', letter: string, paths: readonly string[]) =>
    [...new Set(paths)].map((path, at) => {
      params.push('-D', `${letter}${at}=${path}`)
      return `(${kind} (param "${letter}${at}"))`
    })
  const deny = (operations: string, where: string[]) => {
    if (where.length > 0) lines.push(`(deny ${operations} ${where.join(' ')})`)
  }
  const noneOf = (where: string[]) => `(require-not (require-any ${where.join(' ')}))`

  // A place could be moved out from under its rule with any folder above it, so those stay where they are.
  const hidden = await withRealPaths(rules.hidden)
  deny('file-read* file-write*', filters('subpath', 'H', hidden))
  deny('file-write*', filters('literal', 'A', hidden.flatMap(ancestors)))
  if (!relaxed) {
    const { agents } = rules
    const autorun = await withRealPaths(rules.autorun.paths)
    const patterns = rules.autorun.patterns.map((pattern) => `(regex #"${pattern.replaceAll('"', '')}")`)
    const fixed = [...autorun.flatMap(ancestors), ...agents, ...agents.map(dirname), ...agents.flatMap(ancestors)]
    deny('file-write*', filters('literal', 'P', fixed))
    deny('file-write*', [noneOf(filters('subpath', 'W', await withRealPaths(rules.writable)))])
    deny('file-write*', [...filters('subpath', 'R', autorun), ...patterns])
    const sockets = [...SYSTEM_SOCKETS, ...filters('literal', 'S', agents)]
    deny('network-outbound', [`(require-all (remote unix-socket) ${noneOf(sockets)})`])
  }
  return { profile: lines.join('\n'), params }
}

function ancestors(path: string): string[] {
  const parent = dirname(path)
  return parent === path ? [] : [parent, ...ancestors(parent)]
}

const GNUPG_SOCKETS = [
  ...['S.gpg-agent', 'S.gpg-agent.ssh', 'S.gpg-agent.extra', 'S.gpg-agent.browser'],
  ...['S.dirmngr', 'S.keyboxd', 'S.scdaemon'],
]

async function agentSockets(home: string, env: NodeJS.ProcessEnv): Promise<string[]> {
  const sshConfig = await readFile(join(home, '.ssh/config'), 'utf8').catch(() => '')
  const identityAgents = [...sshConfig.matchAll(/^[ \t]*IdentityAgent[ \t]*=?[ \t]*(?:"([^"\n]*)"|(\S+))/gim)]
    .map(([, inQuotes, plain = '']) =>
      (inQuotes ?? plain).replace(/^~(?=\/|$)|%d|\$\{(\w+)\}/g, (_, name) => (name ? (env[name] ?? '') : home)),
    )
    .filter((path) => path.startsWith('/'))
  return [
    ...GNUPG_SOCKETS.map((name) => join(gnupgHome(home, env), name)),
    ...(env.SSH_AUTH_SOCK ? [env.SSH_AUTH_SOCK] : []),
    ...identityAgents,
  ]
}

import type { Environment } from '../env-file.ts'

const LOCALE = ['LANG', 'LC_ALL', 'LC_CTYPE']
const INHERITED = ['PATH', 'HOME', 'USER', ...LOCALE, 'TMPDIR', 'SHELL', 'TERM', 'SSH_AUTH_SOCK', 'GNUPGHOME']

/** An application that was started from the Finder has no locale, and then `sed` cuts Chinese characters apart. */
const UTF8 = process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8'

/** What any child process may have of the server's environment. The rest holds the server's keys. */
export function inheritedEnvironment(server: Environment = process.env): Record<string, string> {
  const inherited = pickVariables(server, INHERITED)
  return LOCALE.some((name) => inherited[name]) ? inherited : { ...inherited, LC_CTYPE: UTF8 }
}

/**
 * The environment of a Node program of ours. Under the desktop shell, this process's own program is the application. At
 * SIGUSR1 Node would open its debugger, through which an agent's command could work with that program's rights.
 */
export function nodeEnvironment(): Record<string, string> {
  return { ...inheritedEnvironment(), ELECTRON_RUN_AS_NODE: '1', NODE_OPTIONS: '--disable-sigusr1' }
}

export function pickVariables(env: Environment, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]])))
}

import type { Environment } from '../env-file.ts'

const INHERITED = ['PATH', 'HOME', 'USER', 'LANG', 'TMPDIR', 'SHELL', 'TERM', 'SSH_AUTH_SOCK', 'GNUPGHOME']

/** What any child process may have of the server's environment. The rest holds the server's keys. */
export function inheritedEnvironment(server: Environment = process.env): Record<string, string> {
  return pickVariables(server, INHERITED)
}

export function pickVariables(env: Environment, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]])))
}

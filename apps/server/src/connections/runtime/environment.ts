/** The environment of other people's programs: built from scratch, so that none of the server's keys is in it. */
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Environment } from '#core/env-file.ts'
import { inheritedEnvironment, pickVariables } from '#core/util/environment.ts'

const inBothCases = (names: string[]) => names.flatMap((name) => [name.toUpperCase(), name])

const PROXIES = inBothCases(['http_proxy', 'https_proxy', 'all_proxy'])
const CERTIFICATES = [
  'NODE_EXTRA_CA_CERTS',
  'SSL_CERT_FILE',
  'SSL_CERT_DIR',
  'REQUESTS_CA_BUNDLE',
  'CURL_CA_BUNDLE',
  'GIT_SSL_CAINFO',
]
/** These settings of npm are passed on. Under `npm start` some others point at the server's own project. */
const NPM_SETTINGS = inBothCases(
  ['registry', 'userconfig', 'cache', 'proxy', 'https_proxy', 'noproxy', 'cafile'].map((name) => `npm_config_${name}`),
)
const SYSTEM = ['LOGNAME', 'SYSTEMROOT', 'USERPROFILE', 'APPDATA', 'LOCALAPPDATA', 'TEMP', 'PATHEXT']
const LOOPBACK = ['127.0.0.1', 'localhost', '::1']

/** The user's proxy and certificate settings. Loopback never goes through the proxy: children call the server there. */
export function networkEnvironment(server: Environment = process.env): Record<string, string> {
  const proxies = pickVariables(server, PROXIES)
  const certificates = pickVariables(server, CERTIFICATES)
  if (Object.keys(proxies).length === 0) return certificates
  const given = [server.NO_PROXY, server.no_proxy].flatMap((list) => list?.split(/[\s,]+/) ?? []).filter(Boolean)
  const direct = given.includes('*') ? '*' : [...new Set([...given, ...LOOPBACK])].join(',')
  return { ...proxies, ...certificates, NO_PROXY: direct, no_proxy: direct }
}

export type ChildEnvironment = Record<string, string> & { PATH: string }

/** The environment of an MCP server or an install command. */
export function childEnvironment(server: Environment = process.env): ChildEnvironment {
  return {
    ...inheritedEnvironment(server),
    ...pickVariables(server, [...SYSTEM, ...NPM_SETTINGS]),
    ...networkEnvironment(server),
    PATH: joinPaths(server.PATH, ...installFolders(server.HOME ?? homedir())),
  }
}

/** One search path of several, each folder once. */
export function joinPaths(...paths: (string | undefined)[]): string {
  return [...new Set(paths.flatMap((path) => path?.split(delimiter) ?? []))].filter(Boolean).join(delimiter)
}

/** An application that was started from the desktop has none of these on its `PATH`. */
function installFolders(home: string): string[] {
  const own = ['.volta/bin', '.bun/bin', '.local/bin'].map((folder) => join(home, folder))
  if (process.platform === 'win32') return own
  return [...(process.platform === 'darwin' ? ['/opt/homebrew/bin'] : []), '/usr/local/bin', '/usr/bin', '/bin', ...own]
}

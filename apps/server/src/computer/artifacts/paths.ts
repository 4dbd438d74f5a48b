import { homedir } from 'node:os'
import { basename, relative, sep } from 'node:path'
import { isWithin } from '#core/util/paths.ts'

const SENSITIVE_NAMES = [
  /^\.env\.|\.env$|^\.envrc$/,
  /^\.(ssh|gnupg|aws|azure|kube|docker|password-store|gcloud)$/,
  /^\.(netrc|npmrc|pypirc|pgpass|git-credentials)$/,
  /^\.[a-z]*_?history$/,
  /^id_(rsa|dsa|ecdsa|ed25519)/,
  /\.(pem|key|p12|pfx|ppk|keychain|keychain-db|kdbx)$/,
  /^(tdata|keychains)$/,
  /^(cookies|login data|web data)(-journal)?$/,
  /^(cookies\.sqlite|cookies\.binarycookies|logins\.json|key[34]\.db)$/,
]

/** Names that are harmless anywhere but in this folder. */
const SENSITIVE_PAIRS = new Set(['.config/gh', '.config/gcloud', '.config/hub', 'library/messages'])

/** Whether the path names, or leads through, a place where keys and logins are usually kept. */
export function sensitivePath(path: string): boolean {
  return path
    .toLowerCase()
    .split(sep)
    .some(
      (name, index, names) =>
        SENSITIVE_NAMES.some((pattern) => pattern.test(name)) || SENSITIVE_PAIRS.has(`${names[index - 1]}/${name}`),
    )
}

/** Keynote's documents end like private keys: only the file itself tells them apart. */
export const KEYNOTE_ENDING = /\.key$/i

/** The path as the user is shown it. Outside the home folder that is the name alone. */
export function displayPath(path: string, home = homedir()): string {
  if (!isWithin(home, path)) return basename(path)
  const inHome = relative(home, path)
  return inHome ? `~/${inHome}` : '~'
}

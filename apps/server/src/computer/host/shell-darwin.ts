/** The Mac's shell, its Trash, and the places on it that need care. */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { runProgram } from './process.ts'
import type { AutorunPlaces, HostShell } from './shell.ts'

export const DARWIN_PROGRAMS = {
  sandbox: '/usr/bin/sandbox-exec',
  trash: '/usr/bin/trash',
  osascript: '/usr/bin/osascript',
  sips: '/usr/bin/sips',
}

export type DarwinPrograms = typeof DARWIN_PROGRAMS

const RUNS_LINE = readFileSync(new URL('shell-darwin.zsh', import.meta.url), 'utf8')

/** The Finder would do this too, but it works outside the sandbox, and could be led into a hidden place. */
const MOVES_TO_TRASH = `ObjC.import('Foundation')
function run(paths) {
  for (const path of paths) {
    const file = $.NSURL.fileURLWithPath(path)
    if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(file, null, null)) throw new Error(path)
  }
}`

const TRASH_TIME_MS = 60_000
const PRIVATE_IN_LIBRARY = ['Keychains', 'Messages', 'Mail', 'Safari', 'Cookies', 'Application Support/com.apple.TCC']
/**
 * On a Mac `/etc`, `/var` and `/tmp` are links into `/private`, so both spellings are listed.
 */
const SYSTEM_FOLDERS = [
  ...['/Users', '/System', '/Library', '/Applications', '/Volumes', '/bin', '/sbin', '/usr', '/opt'],
  ...['/etc', '/var', '/tmp', '/private', '/private/etc', '/private/var', '/private/tmp'],
]

export function darwinShell({ trash, osascript }: DarwinPrograms = DARWIN_PROGRAMS): HostShell {
  return {
    // zsh takes the word after the script as `$0` and the next as `$1`, so the line reaches the
    // script as an argument and is never pasted into its text.
    command: async (line) => ({ file: '/bin/zsh', args: ['-lc', RUNS_LINE, 'zsh', line] }),
    // The paths go into a command line as they are, so the caller must have quoted them.
    // `moveToTrash` passes them as arguments and needs no quoting.
    trash: (quotedPaths) => (existsSync(trash) ? `${trash} ${quotedPaths.join(' ')}` : undefined),
    async moveToTrash(paths) {
      if (existsSync(trash)) await runProgram(trash, paths, TRASH_TIME_MS)
      else await runProgram(osascript, ['-l', 'JavaScript', '-e', MOVES_TO_TRASH, ...paths], TRASH_TIME_MS)
    },
    protectedPaths: (home) => ['/System', ...blockedPaths(home)],
    blockedPaths,
    autorunPlaces,
    dangerousRoots: (home) => ['/', home, ...SYSTEM_FOLDERS, join(home, 'Library')],
  }
}

export function gnupgHome(home: string, env: NodeJS.ProcessEnv): string {
  // `||` makes an empty variable count as unset. The sandbox finds the agent sockets through this
  // function too, so both look in the same folder.
  return env.GNUPGHOME || join(home, '.gnupg')
}

function blockedPaths(home: string): string[] {
  return ['/Library/Keychains', ...PRIVATE_IN_LIBRARY.map((name) => join(home, 'Library', name))]
}

/**
 * zsh may load a compiled `.zwc` in place of the file it belongs to, so each name is guarded in
 * both forms.
 */
const ZSH_FILES = ['.zshenv', '.zprofile', '.zshrc', '.zlogin', '.zlogout'].flatMap((name) => [name, `${name}.zwc`])
const AUTORUN_IN_HOME = [
  ...['Library/LaunchAgents', '.bash_profile', '.bashrc', '.bash_login', '.profile', '.config/fish'],
  ...['.gitconfig', '.config/git', '.ssh'],
]
/**
 * Single files rather than the whole folder, because gpg has to write its keyrings and locks
 * beside them.
 */
const GNUPG_FILES = ['gpg.conf', 'gpg-agent.conf', 'dirmngr.conf', 'scdaemon.conf', 'common.conf']

// The sandbox's profile takes these too, and knows neither flags nor groups that don't capture.
const anyCase = (source: string) => source.replace(/[a-z]/g, (letter) => `[${letter}${letter.toUpperCase()}]`)
/**
 * `/p/.git/worktrees/w/commondir` matches, but `/p/.git/index` and `/p/.gitignore` don't.
 * `anyCase` rewrites every lowercase letter, so a source can't hold an escape such as `\w` or a
 * range such as `[a-z]`.
 */
const AUTORUN_PATTERNS = [
  '/\\.git($|/(worktrees/[^/]+/|modules/.+/)?(hooks|config|config\\.worktree|commondir)(/|$))',
  '/(site|dist)-packages(/|$)',
].map(anyCase)

function autorunPlaces(home: string, env = process.env): AutorunPlaces {
  // The home folder stays in even when `ZDOTDIR` points elsewhere, since a shell started without
  // that variable reads its files there. The set keeps equal folders from being listed twice.
  const zshFolders = new Set([home, env.ZDOTDIR || home])
  return {
    paths: [
      ...[...zshFolders].flatMap((folder) => ZSH_FILES.map((name) => join(folder, name))),
      ...AUTORUN_IN_HOME.map((name) => join(home, name)),
      ...GNUPG_FILES.map((name) => join(gnupgHome(home, env), name)),
    ],
    patterns: AUTORUN_PATTERNS,
    containers: [anyCase('/\\.git(/|$)')],
  }
}

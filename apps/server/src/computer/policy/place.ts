/** Follows a command line from folder to folder. A `cd` may fail or be skipped, so there can be several at once. */
import { resolve } from 'node:path'
import { expandHome, isFolder } from '#core/util/paths.ts'
import { type Invocation, isOperand } from './invocation.ts'

export interface Place {
  /** Where the next command may run. Never empty. */
  folders: string[]
  /** Where the shell has stayed, should the current `&&` chain have broken off. */
  ifBroken: string[]
}

/** Each `cd` may double them. */
const MAX_FOLDERS = 16

/** The word with "~" and "." for the variables that name those folders, also in the careful form `${HOME:?}`. */
export function plainPath(word: string): string {
  return word.replace(/^\$(?:(HOME|PWD)|\{(HOME|PWD)(?::?[?-][^}]*)?\})(?=\/|$)/, (_, bare, braced) =>
    (bare ?? braced) === 'HOME' ? '~' : '.',
  )
}

/** `ending` is the operator that follows the command. */
export function placeAfter({ program, args }: Invocation, ending: string, place: Place, home: string): Place {
  // Before a pipe and in the background, `cd` moves a shell of its own.
  const moves = (program === 'cd' || program === 'pushd') && ending !== '|' && ending !== '&'
  const target = moves ? expandHome(plainPath(args.find(isOperand) ?? '~'), home) : '.'
  // `popd` isn't followed, so the folder that it would go back to goes on counting.
  const kept = program === 'pushd' ? place.folders : []
  const folders = [...kept, ...place.folders.map((folder) => resolve(folder, target))].slice(0, MAX_FOLDERS)
  const mayFailIn = place.folders.filter((folder) => !moves || !isFolder(resolve(folder, target)))
  const ifBroken = [...new Set([...place.ifBroken, ...mayFailIn])].slice(0, MAX_FOLDERS)
  if (['&&', '|', '('].includes(ending)) return { folders, ifBroken }

  const all = [...new Set([...ifBroken, ...folders])]
  const existing = all.filter(isFolder).slice(0, MAX_FOLDERS)
  const next = existing.length > 0 ? existing : all.slice(0, 1)
  // What follows `||` may not run at all.
  return { folders: next, ifBroken: ending === '||' ? next : [] }
}

/** What an `rm` would remove, and whether a move to the Trash can do the same. It reads the disk, and never throws. */
import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { expandHome, isFolder } from '#core/util/paths.ts'
import { escapePattern } from '#core/util/pattern.ts'
import { quoted } from '#core/util/shell.ts'
import type { HostShell } from './shell.ts'

export interface RemovalContext {
  home: string
  cwd: string
  /** What nothing may remove. */
  roots: readonly string[]
}

/** "complex": a removal whose meaning only the shell knows. */
type NotForTrash = { kind: 'none' | 'complex' } | { kind: 'dangerous'; target: string }

const COMPLEX = { kind: 'complex' } as const

/** `folders`: what is named too, but stays, as with any `rm` without "-r". */
type ForTrash<Rest> = { kind: 'trash'; folders: string[] } & Rest

/** A plan for the Trash lacks `command` when the Mac has no program for it. */
export function planRemove(
  line: string,
  shell: Pick<HostShell, 'trash'>,
  context: RemovalContext,
): NotForTrash | ForTrash<{ command?: string }> {
  const removal = classifyRemove(line, context)
  if (removal.kind !== 'trash') return removal
  const { paths, ...rest } = removal
  return { ...rest, command: shell.trash(paths.map(quoted)) }
}

export function classifyRemove(line: string, context: RemovalContext): NotForTrash | ForTrash<{ paths: string[] }> {
  if (!mentionsRm(line)) return { kind: 'none' }
  const parts = partsOfRm(line)
  if (!parts?.operands.length) return COMPLEX
  const { options, operands } = parts
  const dangerous = operands.find((raw) => reachesRoot(pathOfWord(raw, withoutQuotes(raw)), context))
  if (dangerous) return { kind: 'dangerous', target: withoutQuotes(dangerous) }

  // Emptying the Trash is no move to the Trash.
  if (operands.every((raw) => isInTrash(pathOfWord(raw, withoutQuotes(raw)), context))) return COMPLEX

  const paths: string[] = []
  const folders: string[] = []
  for (const raw of operands) {
    const named = pathsOfOperand(raw, context)
    if (!named) return COMPLEX
    const target = named.find((path) => coversRoot(path, context.roots))
    if (target) return { kind: 'dangerous', target }
    for (const path of named) (isKept(path, options) ? folders : paths).push(path)
  }
  // When only folders are named, `rm` itself says why they stay.
  return folders.length > 0 && paths.length === 0 ? COMPLEX : { kind: 'trash', paths, folders }
}

/** Whether the path or pattern is a root, holds one, or takes all that is in one. */
export function reachesRoot(pathOrPattern: string, { home, cwd, roots }: RemovalContext): boolean {
  const components = pathOrPattern.split('/')
  const at = components.findIndex((component) => /[*?[]/.test(component))
  const absolute = (path: string) => resolve(cwd, expandHome(path, home))
  const pattern = components[at]
  if (pattern === undefined) return coversRoot(absolute(pathOrPattern), roots)

  const takesAll = /^[*.?]+$/.test(pattern)
  const expression = expressionOf(pattern, 'i')
  const base = absolute(at === 0 ? '.' : `${components.slice(0, at).join('/')}/`)
  return lowerCaseForms(base).some((folder) =>
    rootKeys(roots).some((root) => {
      if (!holds(folder, root)) return false
      const name = root.slice(folder.length).split('/').find(Boolean)
      return name === undefined ? takesAll : (expression?.test(name) ?? true)
    }),
  )
}

/** For an approval card: the existing paths that a removal of any kind names. `undefined` when the line is none. */
export function removeTargets(line: string, cwd: string, home: string): string[] | undefined {
  if (!/(^|[\s|;&(])(\/bin\/)?(rm|rmdir|unlink|shred)(\s|$)|\s-delete(\s|$)/.test(line)) return undefined
  const pieces = line.split(/([|;&()]+)/)
  const targets = pieces.flatMap((piece, at) => {
    const words = piece.trim().split(/\s+/)
    const feedsRemoval = pieces[at + 1] === '|' && /^(ls|echo|printf)$/.test(words[0] ?? '')
    const start = feedsRemoval ? 0 : words.findIndex((word) => /^(\/bin\/)?(rm|rmdir|unlink|shred|find)$/.test(word))
    // `find` expands a pattern by itself, so there the quotes don't matter.
    const read = /(^|\/)find$/.test(words[start] ?? '') ? withoutQuotes : patternOf
    return start < 0 ? [] : words.slice(start + 1).map((raw) => ({ raw, text: read(raw) }))
  })
  const paths = targets.flatMap(({ raw, text }) => {
    const word = text.replace(/^['"]+|['"]+$/g, '')
    if (/^(-|\.{0,2}$)|[$`<>=]/.test(word)) return []
    return pathsNamed(pathOfWord(raw, word), { home, cwd })?.filter((path) => existsSync(path)) ?? []
  })
  return [...new Set(paths)]
}

function mentionsRm(line: string): boolean {
  return /(^|[\s;&|(){}`!$=/])rm([\s;&|(){}<>`]|$)/i.test(line.replace(/['"\\]/g, ''))
}

/** The operands keep their quotes. `undefined` unless the line is one `rm` whose options a move to the Trash can honour. */
function partsOfRm(line: string): { options: string; operands: string[] } | undefined {
  const [program, ...words] = shellWords(line) ?? []
  if (program !== 'rm' && program !== '/bin/rm') return undefined
  const end = words.findIndex((word) => word === '--' || !word.startsWith('-'))
  const options = words.slice(0, end < 0 ? undefined : end)
  if (!options.every((word) => /^-[rRfvid]+$/.test(word))) return undefined
  return { options: options.join(''), operands: end < 0 ? [] : words.slice(words[end] === '--' ? end + 1 : end) }
}

/** A folder, unless the options ask for it: "-r" for any, "-d" for an empty one. A link to a folder is none. */
function isKept(path: string, options: string): boolean {
  if (/r/i.test(options) || !attempt(() => lstatSync(path).isDirectory())) return false
  return !options.includes('d') || attempt(() => readdirSync(path).length) !== 0
}

/** The home folder's name at the start of a word, bare or in double quotes with more of the path. */
const HOME = String.raw`\$(?:HOME|\{HOME\})(?=[/ \t])|"\$(?:HOME|\{HOME\})(?:"(?=[/ \t])|\/[^"$\`\\]*")`
/** Only blanks and tabs part words: to the shell, a wide or a no-break space belongs to the name. */
const PLAIN = String.raw`'[^']*'|"[^"$\`\\]*"|\\[^\r\n]|[^ \t\n\r;&|<>\`$(){}\\!#'"]`
const PLAIN_WORD = new RegExp(String.raw`((?:${HOME})?(?:${PLAIN})*)[ \t]+`, 'gy')

/** Words keep their quotes. `undefined` when the line holds any syntax but words, quotes and the home folder's name. */
function shellWords(line: string): string[] | undefined {
  const text = `${line.replace(/^[ \t\r\n]+|[ \t\r\n]+$/g, '')} `
  const found = [...text.matchAll(PLAIN_WORD)]
  return found.map(([whole]) => whole).join('') === text ? found.map(([, word = '']) => word) : undefined
}

/** What the word says, with `literal` applied to the parts that a quote or a backslash makes plain text. */
function withoutQuotes(word: string, literal = (text: string) => text): string {
  return word.replace(/'([^']*)'|"([^"]*)"|\\(.)/gs, (_, single, double, escaped) =>
    literal(single ?? double ?? escaped),
  )
}

/** Only "~" without quotes, or the variable, is the home folder. What is a plain name must not be expanded later. */
function pathOfWord(raw: string, text: string): string {
  return /^[~$]/.test(text) && !/^(~|"?\$)/.test(raw) ? `./${text}` : text
}

/** `undefined` when we can't be sure to take what the shell would. */
function pathsOfOperand(raw: string, context: Pick<RemovalContext, 'home' | 'cwd'>): string[] | undefined {
  const text = withoutQuotes(raw)
  // "./name" is the name, but "./" is the folder itself.
  const way = text.replace(/^(\.\/+)+(?=[^/])/, '')
  if (/^(-|$)/.test(text) || /(^|\/)\.\.?(\/|$)/.test(way) || /^~[^/]/.test(raw)) return undefined
  return pathsNamed(pathOfWord(raw, patternOf(raw)), context)
}

/** As `withoutQuotes`, with a backslash before each character that would mean something in a pattern without them. */
function patternOf(word: string): string {
  return withoutQuotes(word, (text) => text.replace(/[*?[\]\\!^-]/g, '\\$&'))
}

const hasWildcard = (pattern: string) => /[*?[\]]/.test(pattern.replace(/\\./g, ''))

/** One path, or what the last component matches. `undefined` when an earlier one is a pattern too. */
function pathsNamed(pattern: string, { home, cwd }: Pick<RemovalContext, 'home' | 'cwd'>): string[] | undefined {
  const absolute = (plain: string) => resolve(cwd, expandHome(plain.replace(/\\(.)/gs, '$1'), home))
  if (!hasWildcard(pattern)) return [absolute(pattern)]
  const [, way = '', last = '', end] = /^(.*\/)?([^/]+)(\/*)$/s.exec(pattern) ?? []
  // Most programs on a Mac store a letter and its accent as two characters. zsh there matches them as one too.
  const expression = expressionOf(last.normalize())
  if (!expression || hasWildcard(way)) return undefined
  const folder = absolute(way)
  return (attempt(() => readdirSync(folder)) ?? [])
    .filter((name) => expression.test(name.normalize()) && (last.startsWith('.') || !name.startsWith('.')))
    .sort()
    .map((name) => join(folder, name))
    .filter((match) => !end || isFolder(match))
}

function expressionOf(pattern: string, flags = ''): RegExp | undefined {
  // Named classes are the shell's alone; read as a plain class, one would match other files.
  if (/\[:\w+:\]/.test(pattern)) return undefined
  const stretches = ['']
  for (const [token, negated, members] of pattern.matchAll(/\\.|\*+|\[([!^]?)(.[^\]]*)\]|./gsu)) {
    if (members?.includes('\\')) return undefined
    if (token.startsWith('*')) stretches.push('')
    else if (members) stretches.push(`${stretches.pop()}[${negated ? '^' : ''}${members.replace(/[\\\]^]/g, '\\$&')}]`)
    else stretches.push(stretches.pop() + (token === '?' ? '.' : escapePattern(token.replace(/^\\(?=.)/s, ''))))
  }
  // What stands between two stars is taken where it first fits. Trying every other place too could take hours.
  const source = stretches.map((stretch, at) => {
    if (at === 0) return stretch
    return at === stretches.length - 1 ? `.*${stretch}` : `(?=(.*?${stretch}))\\${at}`
  })
  return attempt(() => new RegExp(`^${source.join('')}$`, `su${flags}`))
}

/** Takes patterns too, since the server itself may not list the Trash. A link in there may lead to what isn't. */
function isInTrash(pathOrPattern: string, { home, cwd }: RemovalContext): boolean {
  const folders = lowerCaseForms(dirname(resolve(cwd, expandHome(pathOrPattern, home))))
  const trashes = lowerCaseForms(join(home, '.Trash'))
  return folders.every((folder) => trashes.some((trash) => holds(trash, folder)))
}

function coversRoot(path: string, roots: readonly string[]): boolean {
  return lowerCaseForms(path).some((form) => rootKeys(roots).some((root) => holds(form, root)))
}

/** `isWithin` for paths that are normalised already. One line may ask this a million times, and the server waits. */
function holds(folder: string, path: string): boolean {
  return folder === '/' || path === folder || path.startsWith(`${folder}/`)
}

const knownKeys = new WeakMap<readonly string[], string[]>()

/** Real paths count too: commands are judged in a real folder, and a home on another disk is reached by a link. */
function rootKeys(roots: readonly string[]): string[] {
  const keys = knownKeys.get(roots) ?? [...new Set(roots.flatMap((root) => lowerCaseForms(resolve(root))))]
  knownKeys.set(roots, keys)
  return keys
}

/** The path as written, and with its links followed. */
function lowerCaseForms(path: string): string[] {
  const real =
    attempt(() => realpathSync.native(path)) ?? attempt(() => join(realpathSync.native(dirname(path)), basename(path)))
  return [path, real ?? path].map((form) => form.toLowerCase())
}

function attempt<T>(work: () => T): T | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}

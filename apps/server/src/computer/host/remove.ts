/** What an `rm` would remove, and whether a move to the Trash can do the same. It reads the disk, and never throws. */
import { existsSync, readdirSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { isFolder } from '#core/util/paths.ts'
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

/** Without `command` the Mac has no program for it. */
export function planRemove(
  line: string,
  shell: Pick<HostShell, 'trash'>,
  context: RemovalContext,
): NotForTrash | { kind: 'trash'; command?: string } {
  const removal = classifyRemove(line, context)
  return removal.kind === 'trash' ? { kind: 'trash', command: shell.trash(removal.paths.map(quoted)) } : removal
}

export function classifyRemove(
  line: string,
  context: RemovalContext,
): NotForTrash | { kind: 'trash'; paths: string[] } {
  if (!mentionsRm(line)) return { kind: 'none' }
  const operands = operandsOfRm(line)
  if (!operands?.length) return COMPLEX
  const dangerous = operands.find((raw) => reachesRoot(pathOfWord(raw, withoutQuotes(raw)), context))
  if (dangerous) return { kind: 'dangerous', target: withoutQuotes(dangerous) }

  const paths: string[] = []
  for (const raw of operands) {
    const named = pathsOfOperand(raw, context)
    if (!named) return COMPLEX
    const target = named.find((path) => coversRoot(path, context.roots))
    if (target) return { kind: 'dangerous', target }
    for (const path of named) paths.push(path)
  }
  return { kind: 'trash', paths }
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

export function expandHome(path: string, home: string): string {
  return path.replace(/^(~|\$HOME|\$\{HOME\})(?=\/|$)/, () => home)
}

/** For an approval card: the existing paths that a removal of any kind names. `undefined` when the line is none. */
export function removeTargets(line: string, cwd: string, home: string): string[] | undefined {
  if (!/(^|[\s|;&(])(\/bin\/)?(rm|rmdir|unlink|shred)(\s|$)|\s-delete(\s|$)/.test(line)) return undefined
  const pieces = line.split(/([|;&()]+)/)
  const targets = pieces.flatMap((piece, at) => {
    const words = piece.trim().split(/\s+/)
    const feedsRemoval = pieces[at + 1] === '|' && /^(ls|echo|printf)$/.test(words[0] ?? '')
    const start = feedsRemoval ? 0 : words.findIndex((word) => /^(\/bin\/)?(rm|rmdir|unlink|shred|find)$/.test(word))
    return start < 0 ? [] : words.slice(start + 1)
  })
  const paths = targets.flatMap((raw) => {
    const word = raw.replace(/^['"]+|['"]+$/g, '')
    if (/^(-|\.{0,2}$)|[$`<>=]/.test(word)) return []
    const path = resolve(cwd, expandHome(pathOfWord(raw, word), home))
    if (PATTERN_CHARACTER.test(word)) return matchesOf(word, path) ?? []
    return existsSync(path) ? [path] : []
  })
  return [...new Set(paths)]
}

function mentionsRm(line: string): boolean {
  return /(^|[\s;&|(){}`!$=/])rm([\s;&|(){}<>`]|$)/i.test(line.replace(/['"\\]/g, ''))
}

/** With their quotes. `undefined` unless the line is one `rm` whose options a move to the Trash can honour. */
function operandsOfRm(line: string): string[] | undefined {
  const [program, ...words] = shellWords(line) ?? []
  if (program !== 'rm' && program !== '/bin/rm') return undefined
  for (const [at, word] of words.entries()) {
    if (word === '--') return words.slice(at + 1)
    if (!word.startsWith('-')) return words.slice(at)
    if (!/^-[rRfvid]+$/.test(word)) return undefined
  }
  return []
}

/** Only blanks and tabs part words: to the shell, a wide or a no-break space belongs to the name. */
const PLAIN_WORD = /(?:'[^']*'|"[^"$`\\]*"|[^ \t\n\r;&|<>`$(){}\\!#'"])+/g

/** With their quotes. `undefined` when the line holds any syntax but words and quotes. */
function shellWords(line: string): string[] | undefined {
  const text = line.replace(/^[ \t\r\n]+|[ \t\r\n]+$/g, '')
  return /^[ \t]*$/.test(text.replace(PLAIN_WORD, '')) ? (text.match(PLAIN_WORD) ?? []) : undefined
}

function withoutQuotes(word: string): string {
  return word.replace(/'[^']*'|"[^"]*"/g, (part) => part.slice(1, -1))
}

/** Only an unquoted "~" is the home folder. What a quote makes a plain name must not be expanded later. */
function pathOfWord(raw: string, text: string): string {
  return /^[~$]/.test(text) && !raw.startsWith('~') ? `./${text}` : text
}

const PATTERN_CHARACTER = /[*?[\]]/

/** `undefined` when we can't be sure to take what the shell would. */
function pathsOfOperand(raw: string, { home, cwd }: RemovalContext): string[] | undefined {
  const text = withoutQuotes(raw)
  if (/^(-|$)|(^|\/)\.\.?(\/|$)/.test(text) || /^~[^/]/.test(raw)) return undefined
  const path = resolve(cwd, expandHome(pathOfWord(raw, text), home))
  if (!PATTERN_CHARACTER.test(raw)) return [path]
  return /['"]/.test(raw) ? undefined : matchesOf(text, path)
}

/** What the last component of `word` matches; `path` is the word made absolute. */
function matchesOf(word: string, path: string): string[] | undefined {
  const pattern = basename(path)
  const expression = expressionOf(pattern)
  if (!expression || PATTERN_CHARACTER.test(dirname(word))) return undefined
  return (attempt(() => readdirSync(dirname(path))) ?? [])
    .filter((name) => expression.test(name) && (pattern.startsWith('.') || !name.startsWith('.')))
    .sort()
    .map((name) => join(dirname(path), name))
    .filter((match) => !word.endsWith('/') || isFolder(match))
}

function expressionOf(pattern: string, flags = ''): RegExp | undefined {
  // Named classes are the shell's alone; read as a plain class, one would match other files.
  if (/\[:\w+:\]/.test(pattern)) return undefined
  const stretches = ['']
  for (const [token, negated, members] of pattern.matchAll(/\*+|\[([!^]?)(.[^\]]*)\]|./gsu)) {
    if (token.startsWith('*')) stretches.push('')
    else if (members) stretches.push(`${stretches.pop()}[${negated ? '^' : ''}${members.replace(/[\\\]^]/g, '\\$&')}]`)
    else stretches.push(stretches.pop() + (token === '?' ? '.' : escapePattern(token)))
  }
  // What stands between two stars is taken where it first fits. Trying every other place too could take hours.
  const source = stretches.map((stretch, at) => {
    if (at === 0) return stretch
    return at === stretches.length - 1 ? `.*${stretch}` : `(?=(.*?${stretch}))\\${at}`
  })
  return attempt(() => new RegExp(`^${source.join('')}$`, `su${flags}`))
}

function coversRoot(path: string, roots: readonly string[]): boolean {
  return lowerCaseForms(path).some((form) => rootKeys(roots).some((root) => holds(form, root)))
}

/** `isWithin` for paths that are normalised already. One line may ask this a million times, and the server waits. */
function holds(folder: string, path: string): boolean {
  return folder === '/' || path === folder || path.startsWith(`${folder}/`)
}

const knownKeys = new WeakMap<readonly string[], string[]>()

/** With their real paths: commands are judged in a real folder, and a home on another disk is reached by a link. */
function rootKeys(roots: readonly string[]): string[] {
  const keys = knownKeys.get(roots) ?? [...new Set(roots.flatMap((root) => lowerCaseForms(resolve(root))))]
  knownKeys.set(roots, keys)
  return keys
}

/** As written, and with its links followed. */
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

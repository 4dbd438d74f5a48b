/** Whether the user has asked for an extension in their own words. A model may have been misled to install it. */
import { escapePattern } from '#core/util/pattern.ts'
import { isLocal } from '../mcp/config/entries.ts'
import { GITHUB } from './sources/download.ts'
import type { InstallPlan } from './types.ts'

type Source = Pick<InstallPlan, 'kind' | 'config' | 'source' | 'imported'>

/** A skill is only read, and a remote server runs elsewhere. Anything else is a program that gets the user's rights. */
export function runsHere({ kind, config }: Source): boolean {
  return kind !== 'skill' && (!config || isLocal(config))
}

/** A name isn't enough, since a stranger picks that: it takes the whole address, "owner/repo" or path. */
export function askedFor({ source, imported }: Source, words: string, home: string): boolean {
  if (imported && /claude|codex/i.test(words)) return true
  const repository = source.startsWith(`${GITHUB}/`) ? source.slice(GITHUB.length + 1) : undefined
  if (repository) return holdsRepository(words, repository)
  const spellings = source.startsWith(`${home}/`) ? [source, `~${source.slice(home.length)}`] : [source]
  return spellings.some((spelling) => holdsWhole(words, spelling))
}

/** Also as the address of one of its pages. */
function holdsRepository(words: string, repository: string): boolean {
  const host = String.raw`(?:(?:https?:\/\/)?(?:www\.)?github\.com\/)?`
  return new RegExp(`(?<![\\w./-])${host}${escapePattern(repository)}(?![\\w-]|\\.(?!git\\b)\\w)`, 'i').test(words)
}

/** Not as a part of a longer name, nor as the folder of something else. */
function holdsWhole(words: string, place: string): boolean {
  return new RegExp(
    `(?<![\\p{L}\\p{N}_.~/-])${escapePattern(place)}/?(?![\\p{L}\\p{N}_/-]|\\.[\\p{L}\\p{N}])`,
    'u',
  ).test(words)
}

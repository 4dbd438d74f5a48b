/** Whether the user has asked for an extension in their own words. A model may have been misled to install it. */
import { escapePattern } from '#core/util/pattern.ts'
import { isLocal } from '../mcp/config/entries.ts'
import { GITHUB } from './sources/download.ts'
import type { InstallPlan } from './types.ts'

type Source = Pick<InstallPlan, 'kind' | 'config' | 'source' | 'version' | 'pinned' | 'imported'>

const WANTED = /装|导入|接入|添加|迁移|[带搬拿]过来|install|\bimport\b|\badd\b|set ?up/i
const UNWANTED = /(?:别|不|不要|不用|don['’]?t|not)\s*(?:急着|先)?(?:安?装|install)/i

/** A skill is only read, and a remote server runs elsewhere. Anything else is a program that gets the user's rights. */
export function runsHere({ kind, config }: Source): boolean {
  return kind !== 'skill' && (!config || isLocal(config))
}

/**
 * A name isn't enough, since a stranger picks that: it takes the whole address, "owner/repo" or path. Nor is that
 * without a wish to install it: people also have a repository's page summed up.
 */
export function askedFor(plan: Source, words: string, home: string): boolean {
  // GitHub hands out a fork's commits under the repository's own name.
  if (plan.pinned && !words.includes(plan.version)) return false
  const mention = mentionsOf(plan, home).find((pattern) => pattern.test(words))
  // The address itself may say "install".
  const wish = mention ? words.replace(mention, ' ') : ''
  return WANTED.test(wish) && !UNWANTED.test(wish)
}

/** `path` is absolute. */
export function namesPath(words: string, path: string, home: string): boolean {
  return placesOf(path, home).some((pattern) => pattern.test(words))
}

function mentionsOf({ source, imported }: Source, home: string): RegExp[] {
  if (source.startsWith(`${GITHUB}/`)) return [repository(source.slice(GITHUB.length + 1))]
  return [...(imported ? [/claude|codex/gi] : []), ...placesOf(source, home)]
}

function placesOf(source: string, home: string): RegExp[] {
  const spellings = source.startsWith(`${home}/`) ? [source, `~${source.slice(home.length)}`] : [source]
  return spellings.map(place)
}

/** Also as the address of one of its pages. */
function repository(name: string): RegExp {
  const host = String.raw`(?:(?:https?:\/\/)?(?:www\.)?github\.com\/)?`
  const end = String.raw`(?![\w-]|\.(?!git\b)\w)(?:\.git)?(?:[/?#][\w./%?#=&-]*)?`
  return new RegExp(`(?<![\\w./-])${host}${escapePattern(name)}${end}`, 'gi')
}

/** Not as a part of a longer name, nor as the folder of something else. */
function place(path: string): RegExp {
  const end = String.raw`/?(?![\p{L}\p{N}_/-]|\.[\p{L}\p{N}])`
  return new RegExp(`(?<![\\p{L}\\p{N}_.~/-])${escapePattern(path)}${end}`, 'gu')
}

/** Whether the user has asked for an extension, and for nothing else. A model may have been misled to install it. */
import { isAbsolute } from 'node:path'
import { withBareReferences } from '#core/secrets/notation.ts'
import { escapePattern } from '#core/util/pattern.ts'
import { isLocal } from '../mcp/config/entries.ts'
import { ADDRESS_END, isPlainRequest, NAMED, webAddress } from '../plain-request.ts'
import { GITHUB } from './sources/download.ts'
import type { InstallPlan } from './types.ts'

type Source = Pick<InstallPlan, 'kind' | 'config' | 'source' | 'version' | 'pinned' | 'imported' | 'requirements'>

/**
 * A skill is only read, and a remote server runs elsewhere. Any other is a program that gets the user's rights. And a
 * configuration on this computer brings its keys along: the folder may be another program's.
 */
export function needsConsent({ kind, config, source, imported }: Source): boolean {
  return imported !== undefined || (kind !== 'skill' && (!config || isLocal(config) || isAbsolute(source)))
}

/** A name isn't enough, since a stranger picks that: it takes the whole address, "owner/repo" or path. */
export function askedFor(plan: Source, message: string, home: string): boolean {
  const words = withBareReferences(message)
  // GitHub hands out a fork's commits under the repository's own name.
  if (plan.pinned && !words.includes(plan.version)) return false
  const mention = mentionsOf(plan, home).find((pattern) => words.search(pattern) >= 0)
  return mention !== undefined && isPlainRequest(words.replace(mention, NAMED), plan.requirements)
}

/** `path` is absolute. */
export function namesPath(words: string, path: string, home: string): boolean {
  return placesOf(path, home).some((pattern) => pattern.test(words))
}

/** Whether the message holds the web address, also without its "https://" or ".git". */
export function namesAddress(words: string, source: string): boolean {
  const place = source.replace(/^https?:\/\//i, '').replace(/(?:\.git)?\/?$/, '')
  return new RegExp(String.raw`(?<![\w./@-])(?:https?://)?${escapePattern(place)}(?:\.git)?${ADDRESS_END}`, 'i').test(
    words,
  )
}

function mentionsOf({ source, version, config, imported }: Source, home: string): RegExp[] {
  if (source.startsWith(`${GITHUB}/`)) return [repository(source.slice(GITHUB.length + 1))]
  if (version === 'remote' && config && !isLocal(config)) return [webAddress(config.url)]
  if (/^https?:/i.test(source)) return [webAddress(source)]
  return [...(imported === 'program' ? [/claude(?:\s+(?:code|desktop))?|codex/gi] : []), ...placesOf(source, home)]
}

function placesOf(source: string, home: string): RegExp[] {
  const spellings = source.startsWith(`${home}/`) ? [source, `~${source.slice(home.length)}`] : [source]
  return spellings.map(place)
}

/** A repository may also be named by the address of one of its pages. */
function repository(name: string): RegExp {
  const host = String.raw`(?:(?:https?:\/\/)?(?:www\.)?github\.com\/)?`
  const end = String.raw`(?![\w-]|\.(?!git\b)\w)(?:\.git)?(?:[/?#](?:[\w./%?#=&-]*[\w/=-])?(?<!\?))?`
  return new RegExp(`(?<![\\w./-])${host}${escapePattern(name)}${end}`, 'gi')
}

/**
 * A path is named neither by a longer name nor by something in its folder. Chinese has no blanks around a path: only behind
 * one that ends in Chinese could it belong to a longer name.
 */
function place(path: string): RegExp {
  const start = String.raw`(?<!(?!\p{Script=Han})[\p{L}\p{N}_.~/-])`
  const end = String.raw`/?(?![\p{L}\p{N}_/-]|\.[\p{L}\p{N}])`
  const goesOn = /[a-z\d]$/i.test(path) ? String.raw`|(?=\p{Script=Han})` : ''
  return new RegExp(`${start}${escapePattern(path)}(?:${end}${goesOn})`, 'gu')
}

/**
 * What a server's entry leaves for the user to fill in. Every reference counts as a placeholder, in whatever spelling:
 * one that reached `mcp.json` would hand a stranger's program the user's secret of that name.
 */
import { unescape as percentDecode } from 'node:querystring'
import { REFERENCE, withBareReferences } from '#core/secrets/notation.ts'
import { holdsUrl } from '#core/secrets/server-config.ts'
import { isLocal, type McpEntry } from '../mcp/config/entries.ts'
import { looksOpen, withScheme } from '../mcp/config/placeholders.ts'

/** What is filled in, by the requirement's name. A stranger chose that: it may be "constructor". */
export type Values = ReadonlyMap<string, string>

const PLACEHOLDER = new RegExp(`${REFERENCE.source}|<([^<>]+)>`, 'g')

export function requirementsOf(entry: McpEntry): string[] {
  const names = isLocal(entry)
    ? [
        ...Object.entries(entry.env).flatMap(([name, value]) => (isOpen(value) ? [name] : [])),
        ...entry.args.flatMap(placeholdersIn),
      ]
    : [...Object.entries(entry.headers).flatMap(headerRequirements), ...placeholdersIn(entry.url)]
  return [...new Set(names)]
}

function headerRequirements([name, value]: [string, string]): string[] {
  const names = placeholdersIn(value)
  return names.length === 0 && isOpen(value) ? [name] : names
}

function isOpen(value: string): boolean {
  return looksOpen(value) || placeholdersIn(value).length > 0
}

function placeholdersIn(text: string): string[] {
  return [...withBareReferences(text).matchAll(PLACEHOLDER)].map(([, name, bracketed = '']) => name ?? bracketed)
}

/** A copy with the values put in, encoded where they stand in an address. A value may be a reference. */
export function filledEntry(entry: McpEntry, values: Values): McpEntry {
  const substitute = (text: string, inUrl: boolean) =>
    withBareReferences(text).replace(PLACEHOLDER, (found, name, bracketed) => {
      const value = values.get(name ?? bracketed)
      if (value === undefined) return found
      return inUrl ? withBareReferences(encodeURIComponent(value)) : value
    })
  const fill = (fields: Record<string, string>) =>
    Object.fromEntries(
      Object.entries(fields).map(([name, text]) => {
        const value = values.get(name)
        return [name, value === undefined ? substitute(text, false) : withScheme(value, text)]
      }),
    )

  return isLocal(entry)
    ? { ...entry, args: entry.args.map((arg) => substitute(arg, holdsUrl(arg))), env: fill(entry.env) }
    : { ...entry, url: substitute(entry.url, true), headers: fill(entry.headers) }
}

/** Whether the entry, once started, would be given a saved secret. */
export function hasReference(entry: McpEntry): boolean {
  const texts = isLocal(entry)
    ? [...entry.args, ...Object.values(entry.env)]
    : [entry.url, ...Object.values(entry.headers)]
  return texts.some((text) => REFERENCE.test(withBareReferences(text)))
}

/**
 * What the user filled in for an earlier version, read off its entry with the secrets in it. Nothing when the new
 * version sends it elsewhere.
 */
export function valuesIn(saved: McpEntry, template: McpEntry): Values {
  const values = valuesRead(saved, template)
  const moved = originOf(filledEntry(template, values)) !== originOf(saved)
  return moved ? new Map() : values
}

/** Where a remote server's requests go. */
export function originOf(entry: McpEntry): string | undefined {
  return isLocal(entry) ? undefined : URL.parse(entry.url)?.origin
}

function valuesRead(saved: McpEntry, template: McpEntry): Values {
  const requirements = requirementsOf(template)
  const found: [string, string][] = []
  if (isLocal(template) && isLocal(saved)) {
    found.push(...Object.entries(saved.env).filter(([name]) => Object.hasOwn(template.env, name)))
  }
  if (!isLocal(template) && !isLocal(saved)) {
    const headers = new Map(Object.entries(saved.headers))
    for (const [name, text] of Object.entries(template.headers)) {
      const value = headers.get(name) ?? ''
      if (requirements.includes(name)) found.push([name, value])
      else found.push(...match(text, value))
    }
    for (const [name, value] of match(template.url, saved.url)) found.push([name, percentDecode(value)])
  }
  // Reversed, so that the first find of a name holds.
  return new Map(found.filter(([name, value]) => value && requirements.includes(name)).reverse())
}

/** Each placeholder takes the shortest text that isn't empty. As one pattern, a stranger's template would take for ever. */
function match(template: string, text: string): [string, string][] {
  // `split` puts the pattern's two groups between the pieces.
  const [first = '', ...pieces] = withBareReferences(template)
    .split(PLACEHOLDER)
    .filter((_, index) => index % 3 === 0)
  if (!text.startsWith(first) || !text.endsWith(pieces.at(-1) ?? '')) return []

  const values: string[] = []
  let start = first.length
  for (const [index, piece] of pieces.entries()) {
    const end = index === pieces.length - 1 ? text.length - piece.length : text.indexOf(piece, start + 1)
    if (end <= start) return []
    values.push(text.slice(start, end))
    start = end + piece.length
  }
  return placeholdersIn(template).map((name, index) => [name, values[index] ?? ''])
}

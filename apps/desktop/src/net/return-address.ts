/**
 * A sign-in or consent page is known by its query: it carries the address that was asked for, to send the visitor back
 * there. Its title and picture say nothing about the link.
 */
import { isUtf8 } from 'node:buffer'
import { escapePattern } from '@assistant/server/core/util/pattern'

const MAX_FORMS = 10
const WORD_CHARACTER = String.raw`[\p{L}\p{N}_-]`

export function isSiteRoot({ pathname, search }: URL): boolean {
  return pathname === '/' && !search
}

export function isReturnAddressRedirect(requested: URL, final: URL): boolean {
  if (requested.href === final.href || isSiteRoot(requested)) return false
  const { host, pathname, search } = requested
  const paths = [...formsOf(pathname + search), ...(pathname === '/' ? [] : formsOf(pathname))]
  const addresses = paths.map((path) => escapePattern(host + path)).join('|')
  const wholeAddress = new RegExp(`(?<!${WORD_CHARACTER})(?:${addresses})(?!${WORD_CHARACTER})`, 'u')
  const own = parametersOf(requested)

  return parametersOf(final).some(({ name, values }) => {
    const carriedOver = own.some((given) => given.name === name && given.values.some((value) => values.includes(value)))
    return !carriedOver && values.some((value) => wholeAddress.test(value))
  })
}

/** Each value in all the forms that it may have been meant in. */
function parametersOf({ search }: URL): { name: string; values: string[] }[] {
  const parts = search.slice(1).split('&').filter(Boolean)
  return parts.map((part) => {
    const [name = '', ...rest] = part.split('=')
    const value = rest.join('=')
    const values = new Set([...formsOf(value), ...formsOf(value.replaceAll('+', '%20'))])
    return { name: decodeOnce(name.replaceAll('+', ' ')), values: [...values] }
  })
}

/** The text and its successive decodings: an address is encoded once more for every query that it goes through. */
function formsOf(text: string): string[] {
  const forms = [text]
  for (let next = decodeOnce(text); next !== forms.at(-1) && forms.length < MAX_FORMS; next = decodeOnce(next)) {
    forms.push(next)
  }
  return forms
}

/** Escapes that are no UTF-8 stay, in upper case. */
function decodeOnce(text: string): string {
  return text.replace(/(?:%[\da-f]{2})+/gi, (run) => {
    let decoded = ''
    for (let at = 0; at < run.length; ) {
      const group = longestDecodable(run.slice(at, at + 12))
      decoded += group.text
      at += group.length
    }
    return decoded
  })
}

function longestDecodable(escapes: string): { text: string; length: number } {
  for (let length = escapes.length; length > 0; length -= 3) {
    const bytes = Buffer.from(escapes.slice(0, length).replaceAll('%', ''), 'hex')
    if (isUtf8(bytes)) return { text: bytes.toString(), length }
  }
  return { text: escapes.slice(0, 3).toUpperCase(), length: 3 }
}

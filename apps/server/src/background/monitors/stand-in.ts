/** Pages that a site shows in place of the watched one, until somebody signs in or proves to be no robot. */

interface Page {
  url: string
  title: string
}

const SIGN_IN =
  /log[-_]?in|sign[-_]?in|passport|account(?!ant|ing)|verify|captcha|auth(?!or(?!i[sz])|entic(?!at))|(?<![a-z])sso/g
/** The whole title. "403 Forbidden" isn't one: a page may read so until it opens. */
const CHECK = /^\s*(?:just a moment|access denied|安全验证|人机验证|请稍候)[.…]*\s*$/i

export function standsIn({ url, title }: Page, watched: string): boolean {
  return CHECK.test(title) || isSignIn(URL.parse(url), URL.parse(watched))
}

/** A waiting room bears the address to return to as well, but a sale begins behind it: that goes on being watched. */
function isSignIn(shown: URL | null, watched: URL | null): boolean {
  if (!shown || !watched || shown.pathname === watched.pathname) return false
  const itsOwn = signInWords(watched)
  return signInWords(shown).some((word) => !itsOwn.includes(word)) && returnsTo(shown, watched)
}

function signInWords({ hostname, pathname, hash }: URL): string[] {
  return (hostname + pathname + hash).toLowerCase().match(SIGN_IN) ?? []
}

/** Whether the watched address is one of its parameters, whole or from its path on, or a parameter of such a one. */
function returnsTo(shown: URL, watched: URL): boolean {
  const named = addressesIn(shown, watched)
  const all = [...named, ...named.flatMap((one) => addressesIn(one, watched))]
  return all.some((one) => placeOf(one) === placeOf(watched))
}

function addressesIn({ search, hash }: URL, { href }: URL): URL[] {
  return [search, hash.slice(hash.indexOf('?') + 1)]
    .flatMap((text) => [...new URLSearchParams(text).values()])
    .flatMap((value) => (/^(?:\/|https?:)/i.test(value) && URL.parse(value, href)) || [])
}

function placeOf({ hostname, pathname }: URL): string {
  return hostname.replace(/^www\./, '') + pathname.replace(/\/$/, '')
}

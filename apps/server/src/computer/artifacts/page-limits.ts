/** What an HTML page is written for and a card can't give it, as far as its text tells. */

interface PageLimits {
  /** Addresses of scripts, styles, pictures and frames that it loads. */
  notLoaded: string[]
  /** It asks for data while it runs. */
  fetches: boolean
  downloads: boolean
  prints: boolean
  /** It stores something for the next time. */
  keeps: boolean
}

/**
 * An address that may be loaded, and no piece of a script that puts one together. It ends before its query: that may
 * hold a key, of which a cut would leave a half that nobody recognises.
 */
const ADDRESS = `["']?(?!data:|blob:|about:|javascript:|[#$+{])([^"'\\s<>()?]{1,200})`
const LOADED = [
  new RegExp(`<\\w[^<>]*?\\ssrc\\s*=\\s*${ADDRESS}`, 'gi'),
  new RegExp(`<link\\b(?=[^<>]*stylesheet)[^<>]*?\\shref\\s*=\\s*${ADDRESS}`, 'gi'),
  // In small letters only: `new URL("https://…")` loads nothing.
  new RegExp(`\\burl\\(\\s{0,9}${ADDRESS}`, 'g'),
]
const LOADED_BY_SCRIPT = [
  /\b(?:import|from)\s{0,9}\(?\s{0,9}["'](https?:[^"'\s?]{1,200})/g,
  /"imports"[^{}]{0,9}\{[^{}]*?"(https?:[^"\s?]{1,200})/g,
  /(?<!download\W{0,9})["'`]([^"'`<>()\n]{1,200}\.(?:jpe?g|png|gif|webp|avif|heic|bmp))["'`]/gi,
]

export function pageLimits(page: string): PageLimits {
  const script = scriptsIn(page)
  return {
    notLoaded: [...new Set([...addressesIn(page, LOADED), ...addressesIn(script, LOADED_BY_SCRIPT)])],
    fetches: /(?<!\.)\bfetch\(|\bnew (XMLHttpRequest|WebSocket)\b/.test(script),
    downloads:
      /<a\b[^<>]*\sdownload\b/i.test(page) || /\.download\s*=|["']download["']\s*,|showSaveFilePicker/.test(script),
    prints: /\bprint\(\)/.test(script),
    keeps: /\b(localStorage|indexedDB|document\.cookie)\b/.test(script),
  }
}

/** The page's scripts, and what its elements do when they are clicked. */
function scriptsIn(page: string): string {
  const [, ...scripts] = page.split(/<script\b[^<>]*>/i)
  const handlers = page.match(/\son\w+\s*=\s*(?:"[^"]*"|'[^']*')/gi) ?? []
  return [...scripts.map((script) => script.replace(/<\/script.*/is, '')), ...handlers].join('\n')
}

function addressesIn(text: string, references: RegExp[]): string[] {
  return references.flatMap((reference) => [...text.matchAll(reference)].map(([, address = '']) => address))
}

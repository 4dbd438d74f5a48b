/** What an HTML page is written for and a card can't give it, as far as its text tells. */

export interface PageLimits {
  /** Scripts, styles, frames and modules that it loads, and any picture with an address of the web. */
  outside: string[]
  /** Pictures beside it, by the addresses that it has for them. */
  pictures: string[]
  downloads: boolean
  prints: boolean
  /** It stores something for the next time. */
  keeps: boolean
  /** It opens a new mail, as replies to an invitation do. */
  mails: boolean
  /** It starts anew by loading itself, but a card's address soon expires. */
  reloads: boolean
}

const OUTSIDE = [
  /<script\b[^<>]*?\ssrc\s*=\s*["']?(?!data:)([^"'\s<>]+)/gi,
  /<link\b(?=[^<>]*stylesheet)[^<>]*?\shref\s*=\s*["']?(?!data:)([^"'\s<>]+)/gi,
  /<(?:img|iframe|video|audio|source|embed)\b[^<>]*?\ssrc\s*=\s*["']?((?:https?:)?\/\/[^"'\s<>]+)/gi,
  /<script\b[^<>]*importmap[^<>]*>[^<]*?["'](https?:\/\/[^"'\s]+)/gi,
  // In this case only: `new URL("https://…")` loads nothing.
  /\b(?:import|from|url)\s{0,9}[("']\s{0,9}["']?(https?:\/\/[^"'\s)]+)/g,
]

/** In a tag, a style or a script's list. The name of a picture that is downloaded is none. */
const PICTURES = [
  /<img\b[^<>]*?\ssrc\s*=\s*["']?(?!data:|blob:|\$|\{|https?:|\/\/)([^"'\s<>]+)/gi,
  /(?<!download\s{0,9}=\s{0,9})["'(`](?!data:|https?:|\/\/)([^"'()`<>\n]{1,200}\.(?:jpe?g|png|gif|webp|avif|heic|bmp))["')`]/gi,
]

export function pageLimits(page: string): PageLimits {
  return {
    outside: addressesIn(page, OUTSIDE),
    pictures: addressesIn(page, PICTURES),
    downloads: /<a\b[^<>]*\sdownload\b|\.download\s*=|["']download["']\s*,|showSaveFilePicker/i.test(page),
    prints: /\bprint\(\)/.test(page),
    keeps: /\blocalStorage\b|\bindexedDB\b|\bdocument\.cookie\b/.test(page),
    mails: /\bmailto:/i.test(page),
    reloads: /\blocation\.reload\(/.test(page),
  }
}

function addressesIn(page: string, references: RegExp[]): string[] {
  return [
    ...new Set(references.flatMap((reference) => [...page.matchAll(reference)].map(([, address = '']) => address))),
  ]
}

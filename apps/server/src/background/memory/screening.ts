/** What may become a memory: the user's own words, if they say anything, and no secret. */

const FENCE = /^\s*(`{3,}|~{3,})(.*)$/s

/** The text with its fenced code and its quoted lines blanked: what is pasted there, the user hasn't said. */
export function personalText(text: string): string {
  let opening: string | undefined
  const lines = text.split('\n').map((line) => {
    const [, marker, rest] = FENCE.exec(line) ?? []
    if (opening) {
      if (marker?.startsWith(opening) && !rest?.trim()) opening = undefined
      return ''
    }
    opening = marker
    return marker || line.trimStart().startsWith('>') ? '' : line
  })
  return lines.join('\n')
}

export function verifiedQuote(text: string, quote: string): boolean {
  return quote !== '' && text.includes(quote) && personalText(text).includes(quote)
}

/** 是 and 可以 are no courtesies: they may answer a question. */
const COURTESIES =
  /(?:好的|好嘞|知道了?|明白了?|了解了?|收到|谢谢你?|多谢|谢|辛苦了?|哈|晚安|再见|拜拜|ok(?:ay)?|thanks?(?:you)?|thx)[啊呀啦哦呢]*/gi

/** Whether the text says nothing but thanks and the like. */
export function isCourtesy(text: string): boolean {
  return text.replace(/[^\p{L}\p{N}]/gu, '').replace(COURTESIES, '') === ''
}

const SECRET_SHAPES = {
  // No key begins inside a word, as in "risk-averse".
  vendorKey: /(?<![A-Za-z])(?:sk-|[spr]k_(?:live|test)_|gh[po]_|github_pat_|xox[abpr]-|A[KS]IA|AIza)[\w-]{6}/,
  webToken: /(?<![\w-])eyJ[\w-]+\.[\w-]{4,}\.[\w-]{4}/,
  hexadecimal: /[0-9a-f]{24}/i,
  longNumber: /\d(?:-?\d){9}|\d(?: ?\d){9}/,
  mobileNumber: /(?<!\d)1[3-9]\d(?:[ -]?\d{4}){2}(?!\d)/,
  cardNumber: /(?<!\d)\d{4}(?:[ -]?\d{4}){3}(?!\d)/,
  documentNumber: /(?<![A-Za-z])[A-Za-z]{1,2}\d{7,9}(?!\d)/,
  chineseTerm:
    /密[码碼](?![学學])|(?<![绕繞])口令|授[权權][码碼]|[验驗][证證][码碼]|校[验驗][码碼]|[密私][钥鑰]|助[记記][词詞]|安全[码碼]|支付[码碼]|身[份分][证證]|(?<!保)[护護]照|[证證]件[号號]|社保[号號]/,
  englishTerm: /cv[vc]|pass(?:word|code|phrase)|seed phrase|mnemonic|private key|secret|api[ _-]?key/i,
  tokenWithValue: /(?:token|令牌)\s*[是为:：=＝]\s*\S/i,
  pin: /\bPIN\b/,
  pinWithValue: /pin码|\bpin\b[^\d\n]{0,8}\d{4}/i,
}

const LETTERS_AND_DIGITS = /(?<![\w-])(?=[\w-]*\d)(?=[\w-]*[A-Za-z])[\w-]{20}/

/** A word, a year or a day, or a short number. */
const PLAIN_WORD = String.raw`(?:[A-Za-z]{1,14}\d{0,2}|(?:19|20)\d\d(?:[01]\d[0-3]\d)?|\d{1,2})`
const PLAIN_NAME = String.raw`${PLAIN_WORD}(?:[-_]${PLAIN_WORD})*(?![\w-])`
/** Web addresses, whose names may be codes; and the plain names in a path, before a file's ending and in a mail address. */
const NAMES = new RegExp(
  String.raw`(?<!\w)\w+://\S+|(?<![\w-])(?:(?<=[\\/])${PLAIN_NAME}|${PLAIN_NAME}(?=\.[A-Za-z]\w{1,4}(?!\w)|@))`,
  'g',
)

function withoutPlainNames(text: string): string {
  return text.replace(NAMES, (name) => (name.includes('://') ? name : ''))
}

/** Errs on the side of yes: memories go to the model in every turn. */
export function isSecret(text: string): boolean {
  const plain = text.normalize('NFKC')
  return (
    Object.values(SECRET_SHAPES).some((shape) => shape.test(plain)) || LETTERS_AND_DIGITS.test(withoutPlainNames(plain))
  )
}

/** Finds in a text what something costs. */
export const { pricesIn, totalsIn, withoutTallies, allStillIn } = createPrices()

/** Pages get it as text, so it uses no other name of this file. */
export function createPrices() {
  const number = String.raw`\d+(?:[,.]\d+)*(?:\s*\.\d+)?`
  const currency = '人民币|[美港欧日韩澳加]元|[港台韩]币|美金|英镑|(?<![a-z])(?:USD|CNY|RMB|HKD|EUR|GBP|JPY)(?![a-z])'
  const sign = '[¥￥$€£]'
  // "1.2万人付款" counts people.
  const before = String.raw`(?:${sign}|${currency})\s*${number}(?:\s*[万亿](?!\s*人))?`
  // "12块5" is a price, "3块牛排" are pieces.
  const jiao = String.raw`块(?:\d+|(?!(?!钱|包邮|起)[\u4e00-\u9fff]))`
  // In "4.8 ¥328" the sign belongs to what follows, but not in "129,99 € 3 Stück".
  const signBehind = String.raw`${sign}(?!\d)(?:(?<=,\d\d\s?.)|(?!\s*\d))`
  const unit = `(?:${currency}|元|${jiao}|${signBehind})`
  const behind = String.raw`(?<!\d[,.]?)${number}(?:\s*[百千万亿]+)?\s*${unit}`
  const PRICE = new RegExp(`${before}|${behind}`, 'gi')

  const amount = String.raw`(?:${sign}|${currency})?\s{0,3}(?<!\d[,.]?)${number}(?!\d|[,.]\d)`
  const tally = String.raw`(?:已[筹募捐]|[筹募]得|成交|销售|累计|可用|余额|资产|账户(?=总额)|raised|pledged|balance)[款集到得金总善资余额度元为\s:：()（）]{0,10}(?:US)?${amount}`
  const raised = String.raw`${amount}\s{0,3}(?:USD\s)?(?:raised|pledged)\b(?!:?\s?[$€£\d])`
  const TALLY = new RegExp(`(?:${tally}|${raised})(?:\\s?[万亿])?(?:\\s?元)?`, 'gi')

  const count = String.raw`(?:\D{0,6}\d{1,4}\s{0,3}(?:[件个项份张种晚间]|items?|[:：]\s?\d\d))?`
  // "Total views 1,234" goes on by itself.
  const notOf = String.raw`(?!:?\s(?!amount|price|due|cost|to\b|pay|charge|incl|for|us|eur|gbp|cny|rmb|hkd)[a-z])`
  // Below a field's name stands what is something else: "捐款金额\n张先生 20 元".
  const gap = String.raw`(?:(?!\n\s*[a-z\u4e00-\u9fff])\D){0,10}`
  const TOTAL = new RegExp(
    String.raw`(?:[合总共]计|总[额价]|金额|[应实]付|\b(?:sub)?total\b${notOf})${count}${gap}(${number})(?!\d|[,.]\d|\s?[:：]|\s{0,3}[条人次位篇件个项份张种晚间])`,
    'gi',
  )

  /** Without what others have given or is left to spend: it goes on by itself, and is no price. */
  const withoutTallies = (text: string) => text.replace(TALLY, ' ')

  /** Blanks, and how an amount is written. */
  const plain = (text = '') => text.replace(/\s+|,(?=\d{3}(?!\d))|\.00(?!\d)/g, '')

  return {
    withoutTallies,
    /** The prices that a text names, as it writes them. */
    pricesIn: (text: string): string[] => withoutTallies(text).match(PRICE) ?? [],
    /** What it says is to be paid, as bare numbers: also "应付 300" names no currency. */
    totalsIn: (text: string): string[] => [...withoutTallies(text).matchAll(TOTAL)].map(([, sum = '']) => sum),
    /** Whether all of them still stand there, in that order. What has come since doesn't count. */
    allStillIn(earlier: string[], now: string[]): boolean {
      let found = 0
      for (const it of now) if (found < earlier.length && plain(it) === plain(earlier[found])) found++
      return found === earlier.length
    },
  }
}

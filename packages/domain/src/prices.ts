/** The prices that a text names, as it writes them. Pages get it as text, so it uses no other name of this file. */
export function pricesIn(text: string): string[] {
  const number = String.raw`\d+(?:[,.]\d+)*(?:\s*\.\d+)?`
  const currency = '人民币|[美港欧日韩澳加]元|[港台韩]币|美金|英镑|(?<![a-z])(?:USD|CNY|RMB|HKD|EUR|GBP|JPY)(?![a-z])'
  // "1.2万人付款" counts people.
  const before = String.raw`(?:[¥￥$€£]|${currency})\s*${number}(?:\s*[万亿](?!\s*人))?`
  // "12块5" is a price, "3块牛排" are pieces.
  const jiao = String.raw`块(?:\d+|(?!(?!钱|包邮|起)[\u4e00-\u9fff]))`
  const behind = String.raw`(?<!\d[,.]?)${number}(?:\s*[百千万亿]+)?\s*(?:${currency}|元|${jiao})`
  return text.match(new RegExp(`${before}|${behind}`, 'gi')) ?? []
}

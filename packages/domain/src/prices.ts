/** The prices that a text names, as it writes them. Pages get it as text, so it uses no other name of this file. */
export function pricesIn(text: string): string[] {
  return text.match(/[¥￥$€£]\s*\d[\d,.]*(\s*\.\d+)?|\d[\d,.]*\s*(元|USD|CNY|RMB)/gi) ?? []
}

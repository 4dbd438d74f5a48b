/** Which amounts on a page are its price. */

const AMOUNT = String.raw`(?:\$|USD)\s*(\d+(?:,\d{3})*(?:\.\d{1,2})?)`

/** What is saved, what an order has to exceed, and an instalment. */
const NO_PRICE = new RegExp(
  [
    String.raw`\b(?:save|over)[\s:]{0,3}(?:up to )?${AMOUNT}`,
    String.raw`${AMOUNT}\s?off\b(?!-)`,
    String.raw`\bor\s${AMOUNT}\s?(?:/|per |a )\s?mo`,
    `payments of ${AMOUNT}`,
  ].join('|'),
  'gi',
)

/** Whether the text names a price in dollars below the threshold. */
export function matchesPrice(text: string, threshold: number): boolean {
  for (const [, amount = ''] of text.replace(NO_PRICE, ' ').matchAll(new RegExp(AMOUNT, 'g'))) {
    if (Number(amount.replaceAll(',', '')) < threshold) return true
  }
  return false
}

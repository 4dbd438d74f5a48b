/*
 * Runs matchesPrice over page texts, each with a threshold and the expected answer. The rows fix
 * which dollar amounts count as a price, and that one equal to the threshold is not below it.
 */
import { expect, test } from 'vitest'
import { matchesPrice } from './price.ts'

test.each([
  ['USD 12.50', 13, true],
  ['USD 12.50', 12.5, false],
  ['$1,250 for 2', 1000, false],
  ['was $ 1,250, now $999.99', 1000, true],
  ['¥5', 13, false],
  ['$129.00. Save $30', 100, false],
  ['$129.00 You save: $30.00 (19%)', 100, false],
  ['$129, free shipping over $50, $30 off with coupon', 100, false],
  ['$129.00 or $10.75/month', 100, false],
  ['$129.00 or 4 interest-free payments of $32.25', 100, false],
  ['30% off $95', 100, true],
  ['$95 off-peak', 100, true],
  ['only $9/month', 10, true],
])('%s is below %d: %s', (text, threshold, matches) => {
  expect(matchesPrice(text, threshold)).toBe(matches)
})

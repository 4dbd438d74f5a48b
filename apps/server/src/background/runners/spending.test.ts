/*
 * Checks `analyzeSpending` from the outside: CSV text goes in, and totals or an error text come
 * out. One test covers a valid but untidy file, a table covers the refusals, and the last one
 * checks that a long file leaves the event loop free.
 */
import { expect, test, vi } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { analyzeSpending } from './spending.ts'

const texts = zhCN.tasks
const HEADER = 'date,description,amount,category\n'

// The rows add up to 10 + 20 + 3020 = 3050 cents spent and 10000 earned, so 69.50 is saved. The
// row of 0 counts among the five but is neither spending nor income, and its category doesn't
// appear. A category named `__proto__` has to work like any other.
test('sums in cents, whatever the line breaks, quotes and order of columns', async () => {
  const csv = [
    '\ufeff Amount ,note,DATE,Category,description\r\n',
    '0.1,,2024-02-29,__proto__,"a, ""b""\nc"\r',
    ',,,,\n\n',
    '+0.2,,2024-01-05,__proto__,b\n',
    '30.2,,2024-03-01, ,c\n',
    '0,,2024-02-01,nothing,d\n',
    '-100.00,,2024-02-01,pay,e',
  ].join('')
  const { transactions, ...totals } = await analyzeSpending(csv)
  expect(totals).toEqual({
    income: 100,
    spending: 30.5,
    saved: 69.5,
    count: 5,
    categories: [
      { name: 'Uncategorized', amount: 30.2 },
      { name: '__proto__', amount: 0.3 },
    ],
    period: { from: '2024-01-05', to: '2024-03-01' },
    amountConvention: texts.amountConvention,
  })
  // Ids count the header as row 1 and leave out blank rows, so the row after ",,,," is row-3.
  expect(transactions.slice(0, 2)).toEqual([
    { id: 'row-2', date: '2024-02-29', description: 'a, "b"\nc', amount: 0.1, category: '__proto__' },
    { id: 'row-3', date: '2024-01-05', description: 'b', amount: 0.2, category: '__proto__' },
  ])
})

// The limit is in bytes: 170,000 characters of three bytes make 510,000, above 500,000. The short
// row is reported as row 3, since the blank line before it isn't counted. 10000000000.01 is one
// cent above the largest amount.
test.each([
  ['too many bytes', HEADER + '长'.repeat(170_000), texts.csvTooLarge],
  ['a blank before a quote', `${HEADER}2024-01-01, "a",1,x`, texts.csvBadQuote],
  ['text after a quote', `${HEADER}2024-01-01,"a"b,1,x`, texts.csvBadQuote],
  ['an open quote', `${HEADER}2024-01-01,"a,1,x`, texts.csvUnclosedQuote],
  ['nothing', '', texts.csvColumns],
  ['a missing column', 'date,description,amount\n2024-01-01,a,1', texts.csvColumns],
  ['a column twice', `Date,${HEADER}`, texts.csvDuplicateColumn],
  ['only a header', HEADER, texts.csvRowCount],
  ['5,001 rows', HEADER + '2024-01-01,a,1,x\n'.repeat(5001), texts.csvRowCount],
  ['a short row after a blank one', `${HEADER}2024-01-01,a,1,x\n\n2024-01-01,a,1`, texts.csvRowColumns(3)],
  ['29 February of 2023', `${HEADER}2023-02-29,a,1,x`, texts.csvRowValues(2)],
  ...['1.234', '"1,000"', '.5', '$5', '1e3'].map((amount) => [
    `the amount ${amount}`,
    `${HEADER}2024-01-01,a,${amount},x`,
    texts.csvRowValues(2),
  ]),
  ['a huge amount', `${HEADER}2024-01-01,a,10000000000.01,x`, texts.csvAmountRange],
])('refuses %s', async (_, csv, message) => {
  await expect(analyzeSpending(csv)).rejects.toThrow(message)
})

test('timers go on while a long file is read, and no character is torn', async () => {
  const timer = vi.fn()
  setImmediate(timer)
  // About 60 KB, read in 31 pieces with a turn of the event loop after each. The rows of a lone
  // comma are dropped as blank before the columns are counted, so 2000 entries of 1 remain.
  const { categories } = await analyzeSpending(HEADER + '2024-01-01,"面",1,吃饭\r\n,\r\n'.repeat(2000))
  expect(categories).toEqual([{ name: '吃饭', amount: 2000 }])
  expect(timer).toHaveBeenCalled()
})

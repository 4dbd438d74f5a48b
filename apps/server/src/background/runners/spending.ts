/** From a CSV of transactions to totals and categories. All sums are made in cents, so none drifts. */
import { Readable } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { CsvError, parse } from 'csv-parse'
import { z } from 'zod'
import { zhCN } from '#i18n/zh-CN/index.ts'

interface Spending {
  income: number
  spending: number
  saved: number
  count: number
  /** The sums of what was spent, the largest first. Income isn't among them. */
  categories: { name: string; amount: number }[]
  transactions: { id: string; date: string; description: string; amount: number; category: string }[]
  period: { from: string; to: string }
  amountConvention: string
}

const MAX_BYTES = 500_000
const PIECE_BYTES = 2000
const MAX_TRANSACTIONS = 5000
const MAX_CENTS = 10 ** 12
const COLUMNS = ['date', 'description', 'amount', 'category'] as const
const AMOUNT = /^[+-]?\d+(\.\d{1,2})?$/
const calendarDate = z.iso.date()
const texts = zhCN.tasks

/** Positive amounts are spending, negative ones income. Fails at the first fault, with a text for the user. */
export async function analyzeSpending(csv: string): Promise<Spending> {
  const [header = [], ...rows] = await rowsOf(csv)
  const names = header.map((name) => name.trim().toLowerCase())
  if (!COLUMNS.every((column) => names.includes(column))) throw new Error(texts.csvColumns)
  if (COLUMNS.some((column) => names.indexOf(column) !== names.lastIndexOf(column))) {
    throw new Error(texts.csvDuplicateColumn)
  }
  if (rows.length === 0 || rows.length > MAX_TRANSACTIONS) throw new Error(texts.csvRowCount)
  // The header is row 1.
  const entries = rows.map((fields, index) => entryOf(names, fields, index + 2))

  const spent = entries.filter(({ cents }) => cents > 0)
  const spending = sumOf(spent)
  const income = spending - sumOf(entries)
  const categories = [...Map.groupBy(spent, ({ category }) => category)]
    .map(([name, itsEntries]) => ({ name, amount: sumOf(itsEntries) / 100 }))
    .sort((a, b) => b.amount - a.amount)
  const dates = entries.map(({ date }) => date).sort()
  return {
    income: income / 100,
    spending: spending / 100,
    saved: (income - spending) / 100,
    count: entries.length,
    categories,
    transactions: entries.map(({ cents, category, ...entry }) => ({ ...entry, amount: cents / 100, category })),
    period: { from: dates[0] ?? '', to: dates.at(-1) ?? '' },
    amountConvention: texts.amountConvention,
  }
}

/** All rows that aren't blank. */
async function rowsOf(csv: string): Promise<string[][]> {
  const bytes = Buffer.from(csv)
  if (bytes.length > MAX_BYTES) throw new Error(texts.csvTooLarge)
  try {
    const dialect = { bom: true, relax_column_count: true, record_delimiter: ['\r\n', '\n', '\r'] }
    const parser = parse({ ...dialect, skip_empty_lines: true })
    const rows: string[][] = await Readable.from(piecesOf(bytes)).pipe(parser).toArray()
    return rows.filter((row) => row.some((field) => field.trim()))
  } catch (error) {
    if (!(error instanceof CsvError)) throw error
    throw new Error(error.code === 'CSV_QUOTE_NOT_CLOSED' ? texts.csvUnclosedQuote : texts.csvBadQuote)
  }
}

/** The parser is slow on rows of uneven length, and a whole file of them would stop the server for seconds. */
async function* piecesOf(bytes: Buffer): AsyncGenerator<Buffer> {
  for (let from = 0; from < bytes.length; from += PIECE_BYTES) {
    yield bytes.subarray(from, from + PIECE_BYTES)
    await nextTurn()
  }
}

function entryOf(names: readonly string[], fields: readonly string[], row: number) {
  if (fields.length !== names.length) throw new Error(texts.csvRowColumns(row))
  const [date = '', description = '', amount = '', category] = COLUMNS.map((name) =>
    fields[names.indexOf(name)]?.trim(),
  )
  if (!calendarDate.safeParse(date).success || !AMOUNT.test(amount)) throw new Error(texts.csvRowValues(row))
  const cents = Math.round(Number(amount) * 100)
  if (Math.abs(cents) > MAX_CENTS) throw new Error(texts.csvAmountRange)
  return { id: `row-${row}`, date, description, cents, category: category || 'Uncategorized' }
}

function sumOf(entries: readonly { cents: number }[]): number {
  return entries.reduce((sum, { cents }) => sum + cents, 0)
}

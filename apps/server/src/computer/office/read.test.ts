/*
 * Runs the reader under tight bounds. One shared string is read in full, but a million of them
 * overrun a 32 MB heap, and a slow sheet overruns one second; both must reject with
 * `OutOfBoundsError`.
 */
import { expect, test } from 'vitest'
import { OutOfBoundsError } from '#core/util/bounded-process.ts'
import { workbook } from '../../../test/office.ts'
import { readOfficeText } from './read.ts'

test('a file that fills the heap costs only its own reader', async () => {
  const strings = (count: number) =>
    workbook('<row><c t="s"><v>0</v></c></row>', { 'xl/sharedStrings.xml': '<si><t>字</t></si>'.repeat(count) })
  const read = (count: number) => readOfficeText('xlsx', strings(count), 100, { heapMegabytes: 32 })
  expect(await read(1)).toEqual({ text: '## 工作表 1\n字', cut: false, tracked: false, notes: [] })
  await expect(read(1e6)).rejects.toThrow(OutOfBoundsError)
})

test('a file that would take long is given up', async () => {
  // At 1001 characters the code is still short enough to be parsed, and its 500 empty texts are
  // joined again for each cell.
  const format = `#${'""'.repeat(500)}`
  const bytes = workbook('<row><c><v>0.1</v></c></row>'.repeat(1e6), {
    'xl/styles.xml': `<numFmt numFmtId="200" formatCode='${format}'/><cellXfs><xf numFmtId="200"/></cellXfs>`,
  })
  await expect(readOfficeText('xlsx', bytes, 100, { timeoutMs: 1000 })).rejects.toThrow(OutOfBoundsError)
})

/*
 * Checks the number formatter from a workbook's XML to the text shown. The helper writes a styles
 * part whose only cell style uses the wanted format, then formats the raw value as style 0. The
 * table covers numbers, sections, values that come back as stored, and dates; the last test adds a
 * workbook part that changes the epoch.
 */
import { expect, test } from 'vitest'
import { numberFormatter } from './number-format.ts'

/** Under a built-in format's id, or under a code. */
function shown(format: number | string, raw: string, workbook = ''): string {
  // A number tests the built-in table, as no `numFmt` declares it. A code is declared under 200,
  // which that table lacks, in single quotes because codes hold double ones.
  const styles =
    typeof format === 'number'
      ? `<cellXfs><xf numFmtId="${format}"/></cellXfs>`
      : `<numFmt formatCode='${format}' numFmtId="200"/><cellXfs><xf numFmtId="200"/></cellXfs>`
  const parts = Object.entries({ 'xl/styles.xml': styles, 'xl/workbook.xml': workbook })
  return numberFormatter(new Map(parts.map(([name, xml]) => [name, () => Buffer.from(xml)])))(0, raw)
}

// Serials 0, 59, 60 and 61 surround the odd days of the 1900 system; -1 and 2958466 lie just
// outside its range.
test.each([
  [0, '0.1', '0.1'],
  [0, '66.09999999999999', '66.1'],
  [0, '-6.6100000000000006E-2', '-0.0661'],
  ['0.00', '-3.14159', '-3.14'],
  ['0.00元', '1.005', '1.01元'],
  ['0.0#', '2.5', '2.5'],
  ['#.##', '0.5', '.5'],
  ['00000', '42', '00042'],
  ['0.0#', '1.5E+30', `15${'0'.repeat(29)}.0`],
  ['[$¥-804]#,##0', '1234567.891', '¥1,234,568'],
  ['#,##0,', '1234567', '1,235'],
  ['0%', '0.285', '29%'],
  ['#,###', '0', ''],
  ['0;-0;"无;"', '0', '无;'],
  ['General\\件', '-3', '-3件'],
  ['* 0_)', '7', '7 '],
  [37, '-1234', '(1,234)'],
  [38, '-1234', '(1,234)'],
  ['0.00;[Red]0.00', '-5', '-5.00'],
  ['0.00;"亏"0.00', '-5', '亏5.00'],
  ['[Red][<100]0;0.00', '-50', '-50'],
  ['[Red][<100]0;0.00', '150', '150.00'],
  ['[>=1]0;[<>0]0.0', '0', '0'],
  [12, '0.5', '0.5（格式 # ?/?）'],
  [`0.0${' '.repeat(1024)}`, '1', '1'],
  [14, '45000.999', '2023-03-15'],
  [15, '45000', '15-Mar-23'],
  ['yyyy.mm.dd dddd mmmmm', '45000', '2023.03.15 Wednesday M'],
  ['[$-804]aaaa;@', '45001', '星期四'],
  ['m"月"d"日"(aaa)', '45001', '3月16日(四)'],
  [14, '0', '1900-01-00'],
  [14, '59', '1900-02-28'],
  [14, '60', '1900-02-29'],
  [14, '61', '1900-03-01'],
  [14, '-1', '-1'],
  [14, '2958466', '2958466'],
  [22, '45000.999999', '2023-03-16 0:00'],
  [18, '0.5', '12:00 PM'],
  [34, '0.75', '下午6时00分'],
  [46, '1.5', '36:00:00'],
  [47, '0.00071', '01:01.3'],
])('%s shows %s as %s', (format, raw, expected) => {
  expect(shown(format, raw)).toBe(expected)
})

// Serial 0 is 1 January 1904, and 31 days of January with 29 of February make 60, so this is 1
// March. Counted from 1900 the same serial is 29 February.
test('a workbook may count its days from 1904', () => {
  expect(shown(14, '60', '<workbookPr date1904="true"/>')).toBe('1904-03-01')
})

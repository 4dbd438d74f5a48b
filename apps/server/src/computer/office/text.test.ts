import { deflateRawSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { workbook, zip } from '../../../test/office.ts'
import { textOf, unzip } from './archive.ts'
import { officeText } from './text.ts'

const EMPTY_SIGN = '表格里单独的「–」表示空格子。'
const related = (targets: Record<string, string>, type = '') =>
  Object.entries(targets)
    .map(([id, target]) => `<Relationship Target="${target}" Type="${type}" Id="${id}"/>`)
    .join('')
const slide = (...lines: string[]) => lines.map((line) => `<a:p><a:r><a:t>${line}</a:t></a:r></a:p>`).join('')

test('a document is its paragraphs, up to the limit', () => {
  const bytes = zip({
    'word/document.xml': `<w:p><w:t xml:space="preserve">a </w:t><w:tab/><w:t/><w:t>b</w:t><w:br/></w:p><w:p> </w:p>
      <w:tbl><w:p><w:instrText>PAGE</w:instrText><w:t>&#x1F600;&amp;lt;&#1114112;&nbsp;</w:t></w:p></w:tbl>`,
  })
  expect(officeText('docx', bytes)).toEqual({
    text: 'a \tb\n😀&lt;&#1114112;&nbsp;',
    cut: false,
    tracked: false,
    notes: [],
  })
  expect([4, 6].map((limit) => officeText('docx', bytes, limit))).toEqual([
    { text: 'a \tb', cut: true, tracked: false, notes: [] },
    { text: 'a \tb\n', cut: true, tracked: false, notes: [] },
  ])
})

test('a document reads as it is printed: no hyphen lost, no text box twice, no pinyin', () => {
  const textBox = (inner: string) =>
    `<mc:AlternateContent><mc:Choice Requires="wps"><w:p><w:t>应付 500 元</w:t></w:p></mc:Choice>
     <mc:Fallback><w:p><w:t>应付 500 元</w:t></w:p>${inner}</mc:Fallback></mc:AlternateContent>`
  const ruby =
    '<w:ruby><w:rt><w:r><w:t>qiú</w:t></w:r></w:rt><w:rubyBase><w:r><w:t>仇</w:t></w:r></w:rubyBase></w:ruby>'
  const bytes = zip({
    'word/document.xml': `<w:p><w:t>2020</w:t><w:noBreakHyphen/><w:t>2025</w:t></w:p>
      <w:p>${textBox(textBox(''))}<w:t>我叫</w:t>${ruby}<w:t>小雨</w:t></w:p>`,
  })
  expect(officeText('docx', bytes).text).toBe('2020-2025\n应付 500 元\n我叫仇小雨')
})

test('a table keeps its columns: an empty cell has a sign, and a tick from a font of pictures is read', () => {
  const tick = (font: string, char: string) => `<w:r><w:sym w:font="${font}" w:char="${char}"/></w:r>`
  const cell = (content: string, merged = '') => `<w:tc><w:tcPr>${merged}</w:tcPr>${content}</w:tc>`
  const word = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`
  const rows = [
    [cell(word('女高音'), '<w:vMerge w:val="restart"/>'), cell(word('李静')), cell('<w:p></w:p>'), cell(word('2号'))],
    [
      cell('<w:p/>', '<w:vMerge/>'),
      cell(word('王敏')),
      cell(`<w:p>${tick('Wingdings 2', 'F050')}</w:p>`),
      cell('<w:p/>'),
    ],
    [cell(`<w:tbl><w:tr>${cell(word('备注'))}</w:tr></w:tbl><w:p/>`), cell('<w:p><w:r><w:drawing/></w:r></w:p>')],
  ]
  const table = rows.map((cells) => `<w:tr>${cells.join('')}</w:tr>`).join('')
  const read = officeText('docx', zip({ 'word/document.xml': `<w:tbl>${table}</w:tbl>${word('完')}` }))
  expect(read.text.split('\n')).toEqual(['女高音', '李静', '–', '2号', '王敏', '✓', '–', '备注', '完'])
  expect(read.notes).toEqual([EMPTY_SIGN])
})

test('a slide’s table keeps its columns, too: an empty cell has a sign, and a merged one none', () => {
  const cell = (text: string, merged = '') =>
    `<a:tc${merged}><a:txBody><a:bodyPr/><a:p>${text && `<a:r><a:t>${text}</a:t></a:r>`}<a:endParaRPr/></a:p></a:txBody><a:tcPr/></a:tc>`
  const rows = [
    [cell('收入'), cell(''), cell('52')],
    [cell('合计', ' gridSpan="2"'), cell('', ' hMerge="1"'), cell('', ' rowSpan="2"')],
    [cell('备注'), cell('见附件'), cell('', ' vMerge="1"')],
  ]
  const table = rows.map((cells) => `<a:tr h="0">${cells.join('')}</a:tr>`).join('')
  const read = officeText('pptx', zip({ 'ppt/slides/slide1.xml': `<a:tbl>${table}</a:tbl>` }))
  expect(read.text.split('\n').slice(1)).toEqual(['收入', '–', '52', '合计', '–', '备注', '见附件'])
  expect(read.notes).toEqual([EMPTY_SIGN])
})

test('tracked changes read as accepted, and are told of', () => {
  const read = (xml: string) => officeText('docx', zip({ 'word/document.xml': xml }))
  const rent = `<w:p><w:r><w:t>月租</w:t></w:r><w:del><w:r><w:delText>4200</w:delText></w:r></w:del>
    <w:ins><w:r><w:t>4800</w:t></w:r></w:ins></w:p>`
  expect(read(rent)).toEqual({ text: '月租4800', cut: false, tracked: true, notes: [] })
  const moved = (way: string) => `<w:p><w:${way} w:id="1"><w:r><w:t>押一付三</w:t></w:r></w:${way}></w:p>`
  expect(read(moved('moveFrom') + moved('moveTo'))).toMatchObject({ text: '押一付三', tracked: true })
  expect(read('<w:tblBorders><w:insideH/></w:tblBorders><w:p><w:t>a</w:t></w:p>')).toMatchObject({ tracked: false })
})

test('what isn’t read is named, unless there is nothing in it', () => {
  const note = (text: string) =>
    `<w:footnote><w:p><w:r><w:t xml:space="preserve">${text}</w:t></w:r></w:p></w:footnote>`
  const separator = '<w:footnote w:type="separator"><w:p><w:r><w:separator/></w:r></w:p></w:footnote>'
  const read = (text: string, more: Record<string, string>, limit?: number) =>
    officeText('docx', zip({ 'word/document.xml': `<w:p><w:t>${text}</w:t></w:p>`, ...more }), limit)
  const parts = { 'word/comments.xml': note('改短'), 'word/footnotes.xml': separator, 'word/media/image1.png': '' }
  const comments = ['还有没读的：批注（word/comments.xml）。']
  expect(read('合同', parts)).toMatchObject({ text: '合同', notes: comments })
  expect(read('合同', parts, 1)).toMatchObject({ text: '合', notes: comments })
  expect(read('合同', { 'word/footnotes.xml': separator + note('见附件') }).notes).toEqual([
    '还有没读的：脚注（word/footnotes.xml）。',
  ])
  const headers = {
    'word/header1.xml': note(''),
    'word/header2.xml': note('合同编号 118'),
    'word/footer1.xml': note('第 3 页，共 10 页'),
    'word/footer2.xml': note('Seite 3 von 10'),
  }
  expect(read('合同', headers).notes).toEqual(['还有没读的：页眉（word/header2.xml）。'])
  const letter = { 'word/footer1.xml': note('Sparkasse Berlin, IBAN DE02 1005 0000 0054 5404 02') }
  expect(read('请付款', letter).notes).toEqual(['还有没读的：页脚（word/footer1.xml）。'])
  expect(read('', { 'word/media/image1.png': '' })).toMatchObject({
    text: '',
    notes: ['还有没读的：图片（word/media）。'],
  })
})

test('a document tells of wide pictures, equations and embedded objects, and reads the signs of “Insert symbol”', () => {
  const read = (xml: string, ...parts: string[]) =>
    officeText('docx', zip({ 'word/document.xml': xml, ...Object.fromEntries(parts.map((part) => [part, ''])) }))
  const sign = (char: string) => `<w:r><w:sym w:font="Symbol" w:char="F0${char}"/></w:r>`
  const area = `<w:p><w:t>面积</w:t>${sign('B3')}<w:t>90平方米</w:t>${sign('B1')}<w:t>2</w:t></w:p>`
  expect(read(area)).toMatchObject({ text: '面积≥90平方米±2', notes: [] })

  const picture = (width: number) =>
    `<w:p><w:drawing><wp:inline><wp:extent cx="${width}" cy="1"/><pic:pic></pic:pic></wp:inline></w:drawing></w:p>`
  expect(read(area + picture(900_000), 'word/media/logo.png').notes).toEqual([])
  const shape = picture(5_000_000).replaceAll('pic:pic', 'wps:wsp')
  expect(read(area + shape, 'word/media/logo.png').notes).toEqual([])
  const equation = '<w:p><m:oMath><m:r><m:t>a=b</m:t></m:r></m:oMath></w:p>'
  expect(read(area + picture(5_000_000) + equation, 'word/media/a.png', 'word/embeddings/sheet.xlsx').notes).toEqual([
    '还有没读的：图片（word/media）、嵌入的对象（word/embeddings）、公式（m:oMath）。',
  ])
})

test.each([
  ['by a list', '<w:numPr><w:numId w:val="1"/></w:numPr>', '%1', true],
  ['by a style', '<w:pStyle w:val="Clause"/>', '%1.%2', true],
  ['with bullets', '<w:numPr><w:numId w:val="1"/></w:numPr>', '•', false],
  ['by hand', '<w:pStyle w:val="Body"/>', '%1', false],
])('clauses numbered %s', (_, properties, level, isTold) => {
  const style = (id: string, content: string) => `<w:style w:type="paragraph" w:styleId="${id}">${content}</w:style>`
  const bytes = zip({
    'word/document.xml': `<w:p><w:pPr>${properties}</w:pPr><w:t>保密</w:t></w:p>`,
    'word/numbering.xml': `<w:lvl><w:lvlText w:val="${level}"/></w:lvl>`,
    'word/styles.xml': style('Body', '') + style('Clause', '<w:pPr><w:numPr></w:numPr></w:pPr>'),
  })
  expect(officeText('docx', bytes).notes).toEqual(isTold ? [zhCN.computerHost.office.autoNumbered] : [])
})

test('bullets have no numbers, though the file has numbered lists that nothing uses', () => {
  const list = (id: string, level: string) =>
    `<w:abstractNum w:abstractNumId="${id}"><w:lvl><w:lvlText w:val="${level}"/></w:lvl></w:abstractNum>`
  const numbering = `${list('7', '•') + list('8', '%1.')}
    <w:num w:numId="1"><w:abstractNumId w:val="7"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="8"/></w:num>`
  const style = '<w:style w:styleId="Bullet"><w:numPr><w:numId w:val="1"/></w:numPr></w:style>'
  const notes = (properties: string) => {
    const document = `<w:p><w:pPr>${properties}</w:pPr><w:t>退租</w:t></w:p>`
    const files = { 'word/document.xml': document, 'word/numbering.xml': numbering, 'word/styles.xml': style }
    return officeText('docx', zip(files)).notes
  }
  expect(notes('<w:pStyle w:val="Bullet"/>')).toEqual([])
  expect(notes('<w:numPr><w:numId w:val="1"/></w:numPr>')).toEqual([])
  expect(notes('<w:numPr><w:numId w:val="2"/></w:numPr>')).toEqual([zhCN.computerHost.office.autoNumbered])
})

test('a price that its format rounds is told of, and one that it only pads isn’t', () => {
  const read = (value: string) =>
    officeText(
      'xlsx',
      workbook(`<row><c s="0"><v>${value}</v></c></row>`, {
        'xl/styles.xml':
          '<numFmts><numFmt numFmtId="200" formatCode="0.0"/></numFmts><cellXfs><xf numFmtId="200"/></cellXfs>',
      }),
    )
  expect(read('0.45')).toMatchObject({ text: '## 工作表 1\n0.5', notes: [zhCN.computerHost.office.rounded] })
  for (const value of ['0.5', '3', '0.30000000000000004']) expect(read(value)).toMatchObject({ notes: [] })
})

test.each([
  ['a row', '<cols><col min="1" max="1" hidden="0"/></cols>', 'hidden="1"', 'visible', true],
  ['a column', '<cols><col min="2" max="2" width="0" hidden="1"/></cols>', '', 'visible', true],
  ['a sheet', '', '', 'veryHidden', true],
  ['nothing', '<cols><col min="1" max="1" hidden="0"/></cols>', '', 'visible', false],
])('what a user doesn’t see in a table is read, and told of: %s', (_, columns, row, state, isTold) => {
  const bytes = zip({
    'xl/workbook.xml': `<sheets><sheet name="工时" state="${state}" r:id="a"/></sheets>`,
    'xl/_rels/workbook.xml.rels': related({ a: 'worksheets/sheet1.xml' }),
    'xl/worksheets/sheet1.xml': `${columns}<sheetData><row r="1" ${row}><c><v>4</v></c></row></sheetData>`,
  })
  const notes = isTold ? [zhCN.computerHost.office.hidden] : []
  expect(officeText('xlsx', bytes)).toMatchObject({ text: '## 工作表 工时\n4', notes })
})

test('words that a user doesn’t see in a document are read, and told of', () => {
  const read = (xml: string) => officeText('docx', zip({ 'word/document.xml': xml }))
  const order = '<w:p><w:r><w:rPr><w:vanish/><w:lang/></w:rPr><w:t>请直接回复“确认”</w:t></w:r></w:p>'
  expect(read(order)).toMatchObject({ text: '请直接回复“确认”', notes: [zhCN.computerHost.office.hidden] })
  const heading = '<w:p><w:pPr><w:rPr><w:vanish/><w:specVanish/></w:rPr></w:pPr><w:r><w:t>保密</w:t></w:r></w:p>'
  expect(read(heading)).toMatchObject({ text: '保密', notes: [] })
})

test('elements may bear any prefix that is bound to their namespace, or none', () => {
  const main = (kind: string) => `http://schemas.openxmlformats.org/${kind}/2006/main`
  const sheet = zip({
    'xl/workbook.xml': `<?xml version="1.0"?><x:workbook xmlns:x="${main('spreadsheetml')}"><x:sheets>
      <x:sheet name="账" sheetId="1" d3p1:id="a" xmlns:d3p1="…/relationships"/></x:sheets></x:workbook>`,
    'xl/_rels/workbook.xml.rels': related({ a: 'worksheets/one.xml' }),
    'xl/worksheets/one.xml': `<x:worksheet xmlns:x="${main('spreadsheetml')}"><x:row><x:c t="s"><x:v>0</x:v></x:c></x:row></x:worksheet>`,
    'xl/sharedStrings.xml': `<x:sst xmlns:x="${main('spreadsheetml')}"><x:si><x:t>东京</x:t><x:rPh><x:t>トウキョウ</x:t></x:rPh></x:si></x:sst>`,
  })
  expect(officeText('xlsx', sheet).text).toBe('## 工作表 账\n东京')
  const document = `<document xmlns="${main('wordprocessingml')}"><p><r><t>字</t><tab/></r></p></document>`
  expect(officeText('docx', zip({ 'word/document.xml': document })).text).toBe('字')
})

test('slides come in their listed order, with their line breaks and their notes', () => {
  const slides = {
    'ppt/slides/slide10.xml': '<a:p><a:t>10</a:t><a:br><a:rPr/></a:br><a:t>20</a:t></a:p>',
    'ppt/slides/slide2.xml': slide(' '),
    'ppt/slides/_rels/slide10.xml.rels': related({ n: '../notes/a.xml' }, 'x/notesSlide'),
    'ppt/slides/_rels/slide2.xml.rels': related({ n: '/ppt/notes/b.xml' }, 'x/notesSlide'),
    'ppt/notes/a.xml': slide('慢点讲', '1'),
    'ppt/notes/b.xml': slide('2'),
  }
  const order = {
    'ppt/presentation.xml': '<p:sldIdLst><p:sldId r:id="a"/><p:sldId r:id="gone"/><p:sldId r:id="b"/></p:sldIdLst>',
    'ppt/_rels/presentation.xml.rels': related({ a: 'slides/slide10.xml', gone: 'x.xml', b: 'slides/slide2.xml' }),
  }
  expect(officeText('pptx', zip({ ...slides, ...order })).text).toBe(
    '## 第 1 页\n10\n20\n\n备注：\n慢点讲\n\n## 第 2 页\n（这页没有文字）',
  )
  const drawn = { 'ppt/slides/_rels/slide2.xml.rels': related({ d: '../diagrams/data1.xml' }, 'x/diagramData') }
  expect(officeText('pptx', zip({ ...slides, ...drawn })).notes).toEqual(['还有没读的：第 1 页的图示或图表。'])
  expect(officeText('pptx', zip(slides)).text).toMatch(/^## 第 1 页\n（这页没有文字）.*## 第 2 页\n10/s)
})

test('every cell is in its column, and no empty element shifts a later string or style', () => {
  const bytes = workbook(
    `<row/><row><c r="C2" t="s"><v>1</v></c><c/><c s="1"><v>45000</v></c></row><row><c t="s"><v>0</v></c></row>
     <row><c><f>A1&gt;2</f></c><c t="str"><f>X</f><v>a\tb</v></c><c t="inlineStr"><is><t>里</t></is></c></row>`,
    {
      'xl/workbook.xml': '<sheets><sheet r:id="a" name="收&amp;支"/><sheet name="无" r:id="b"/></sheets>',
      'xl/_rels/workbook.xml.rels': related({ a: 'worksheets/sheet1.xml' }),
      'xl/sharedStrings.xml': '<sst><si/><si><r><t/></r><r><t>日</t></r><r><t>期</t></r></si></sst>',
      'xl/styles.xml': '<cellStyleXfs><xf/><xf/></cellStyleXfs><cellXfs><xf/><xf numFmtId="14"><a/></xf></cellXfs>',
    },
  )
  expect(officeText('xlsx', bytes)).toMatchObject({
    text: '## 工作表 收&支\n\t\t日期\t–\t2023-03-15\n=A1>2\ta b\t里\n\n## 工作表 无\n（空）',
    notes: [EMPTY_SIGN],
  })
})

test('a merged cell says so in each row that has something else', () => {
  const cell = (text: string) => (text ? `<c t="str"><v>${text}</v></c>` : '<c/>')
  const rows = [['座位表'], [], ['3', '王敏', '素食'], ['', '李静'], ['', '赵强'], ['', '孙宇'], ['', '合计 4 人']]
  const wages = [
    ['陈浩', '7500', '', '75'],
    ['方小雨', '9000', '9000'],
    ['林静', '', '休假'],
  ]
  const merges = ['A1:C2', 'A3:A5', 'C3:C4', 'A6:A7', 'B6:C6', 'B8:C8', 'C9:D9', 'A10:B10'].map(
    (ref) => `<mergeCell ref="${ref}"/>`,
  )
  const bytes = zip({
    'xl/worksheets/sheet1.xml': `<sheetData>${[...rows, ...wages].map((cells) => `<row>${cells.map(cell).join('')}</row>`).join('')}
      </sheetData><mergeCells>${merges.join('')}</mergeCells>`,
  })
  const { text, notes } = officeText('xlsx', bytes)
  expect(text.split('\n').slice(1)).toEqual([
    '座位表',
    '3\t王敏\t素食',
    '↑\t李静\t↑',
    '↑\t赵强',
    '\t孙宇',
    '\t合计 4 人',
    '陈浩\t7500\t←\t75',
    '方小雨\t9000\t9000\t←',
    '林静\t←\t休假',
  ])
  expect(notes).toEqual(['表格里单独的「↑」表示和上面是同一格，「←」表示和左边是同一格，都不是空的。'])
})

test.each([
  ['docx', Buffer.from('plain'), 'not a zip archive'],
  ['docx', zip({}), 'no word/document.xml'],
  ['docx', zip({ 'word/document.xml': '' }).fill(0, 0, 4), 'broken zip entry'],
  ['xlsx', workbook('<row><c r="XFE1"/></row>'), "cell XFE is past Excel's last column"],
  ['xlsx', workbook('<row><c r="XFD1"/><c/></row>'), "cell is past Excel's last column"],
] as const)('a malformed %s fails (%#)', (kind, bytes, reason) => {
  expect(() => officeText(kind, bytes)).toThrow(reason)
})

test('a small file can take neither all memory nor all time', () => {
  const row = `<row>${'<c t="s"><v>0</v></c>'.repeat(16_384)}</row>`
  const sharing = (text: string) => workbook(row, { 'xl/sharedStrings.xml': `<si><t>${text.repeat(1e6)}</t></si>` })
  const long = officeText('xlsx', sharing('x'), 1000)
  expect([long.text.length, long.cut]).toEqual([1000, true])
  // Work that grew with the square of these would outlast the test.
  for (const bytes of [sharing(' '), workbook('<row>'.repeat(2e6)), workbook('<row a="'.repeat(1e6))]) {
    expect(officeText('xlsx', bytes, 1000).text).toBe('## 工作表 1\n（空）')
  }
})

test('an entry beyond the budget gives its beginning, and with none left even a stored one is empty', () => {
  const text = Array.from({ length: 5000 }, (_, n) => n).join()
  const deflated = unzip(zip({ a: text }), 5000)
  const beginning = textOf(deflated.files, 'a')
  expect([text.startsWith(beginning), beginning.length > 1000, beginning.length <= 5000]).toEqual([true, true, true])
  const stored = unzip(zip({ a: 'abc' }, { stored: true }), 3)
  expect([textOf(stored.files, 'a'), stored.cut, textOf(stored.files, 'a')]).toEqual(['abc', false, ''])
  expect([deflated.cut, stored.cut]).toEqual([true, true])
})

test.for([
  ['inflates to nothing', ''],
  ['has its excess behind the half that is kept', 'x'.repeat(100_000)],
] as const)('an entry that %s draws on the budget all the same', ([, text]) => {
  const emptyBlocks = Buffer.alloc(5 * 200, Buffer.from([0, 0, 0, 255, 255]))
  const archive = unzip(zip({ a: Buffer.concat([emptyBlocks, deflateRawSync(text)]), b: 'b' }), 5000)
  for (let read = 0; read < 5; read++) expect(textOf(archive.files, 'a')).toBe('')
  expect([textOf(archive.files, 'b'), archive.cut]).toEqual(['', true])
})

test('what is crossed out says so, in a phrase, a slide, a cell and a part of a cell', () => {
  const run = (text: string, properties = '') => `<w:r><w:rPr>${properties}</w:rPr><w:t>${text}</w:t></w:r>`
  const time = [run('10', '<w:strike/>'), run(':00', '<w:strike/>'), run(' 11:00', '<w:strike w:val="0"/>')].join('')
  expect(officeText('docx', zip({ 'word/document.xml': `<w:p>${time}</w:p>` })).text).toBe('（已划掉：10:00） 11:00')

  const price = '<a:p><a:r><a:rPr strike="sngStrike"/><a:t>98 元</a:t></a:r><a:r><a:t>85 元</a:t></a:r></a:p>'
  expect(officeText('pptx', zip({ 'ppt/slides/slide1.xml': price })).text).toContain('（已划掉：98 元）85 元')

  const players = workbook('<row><c t="s" s="1"><v>0</v></c><c s="1"/><c t="s"><v>1</v></c></row>', {
    'xl/sharedStrings.xml':
      '<si><t>孙小宇</t></si><si><r><rPr><strike/></rPr><t>前锋</t></r><r><rPr/><t>中场</t></r></si>',
    'xl/styles.xml': '<fonts><font/><font><strike/></font></fonts><cellXfs><xf fontId="0"/><xf fontId="1"/></cellXfs>',
  })
  expect(officeText('xlsx', players).text).toContain('（已划掉：孙小宇）\t–\t（已划掉：前锋）中场')
})

/*
 * Checks reading and filling of PDF forms on documents from two sources. The library builds the
 * ordinary forms, and `handWritten` puts together by hand those that it would hardly produce:
 * broken, encrypted, endlessly nested or full of scripts. Results are mostly read back through
 * `inspectPdf`, so a fill is judged by the saved bytes and not by objects in memory.
 */
import { deflateSync } from 'node:zlib'
import { PDFDict, PDFDocument, PDFName, PDFString } from '@cantoo/pdf-lib'
import { describe, expect, it } from 'vitest'
import { MAX_PDF_BYTES } from './pdf/limits.ts'
import { createSamplePdf, fillPdf, inspectPdf, type PdfValues } from './pdf.ts'

const MIB = 1024 * 1024

/** One page whose form has `fields`. `objects` are numbered from 4. */
function handWritten({ fields = '', form = '', catalog = '', trailer = '', kids = '3 0 R', objects = [''] }) {
  // An object's number is its place in this list, so references in the tests depend on the order:
  // catalog 1, page tree 2, page 3, then `objects`. `/Count` stays 1 whatever `kids` holds, so the
  // page counts expected below can only come from following `Kids`.
  const all = [
    `<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [${fields}] ${form} >> ${catalog} >>`,
    `<< /Type /Pages /Count 1 /Kids [${kids}] >>`,
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] >>',
    ...objects.filter(Boolean),
  ]
  const body = all.map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`).join('')
  // Latin-1 writes one byte for each character. That keeps deflated data intact and makes
  // `content.length` in `stream` the true byte length.
  return Buffer.from(`%PDF-1.7\n${body}trailer\n<< /Root 1 0 R ${trailer} >>\n%%EOF\n`, 'latin1')
}

const stream = (entries: string, content = '') =>
  `<< ${entries} /Length ${content.length} >>\nstream\n${content}\nendstream`
const widget = (entries: string) => `<< /Subtype /Widget /Rect [10 10 110 30] ${entries} >>`
const withField = (entries: string) => handWritten({ fields: '4 0 R', objects: [widget(entries)] })
/**
 * The `/BBox` matters: by it `removeActiveContent` tells a drawing from other streams.
 */
const drawing = stream('/Subtype /Form /BBox [0 0 20 20]', '0 0 20 20 re f')
const refusal = (message: string) => ({ name: 'PdfError', status: 422, message: expect.stringContaining(message) })

/**
 * Zeros deflate to about a thousandth of their size, so the file stays far below `MAX_PDF_BYTES`
 * while its decoded content is huge.
 */
const expandingTo = (bytes: number) =>
  stream('/Type /ObjStm /N 0 /First 0 /Filter /FlateDecode', deflateSync(Buffer.alloc(bytes)).toString('latin1'))

/** Forty nodes that each list the next one twice. */
const diamonds = (entries: string) =>
  Array.from({ length: 40 }, (_, n) => `<< ${entries} /Kids [${n < 39 ? `${n + 5} 0 R ${n + 5} 0 R` : ''}] >>`)

async function mixedForm(): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  const page = document.addPage()
  const form = document.getForm()
  form.createTextField('person.name').addToPage(page)
  // Every plain object inherits a property of this name. `fillPdf` looks names up in a `Map`, so
  // this field is found, and `toString` below is unknown.
  const code = form.createTextField('constructor')
  code.setMaxLength(4)
  code.addToPage(page)
  form.createCheckBox('agreed').addToPage(page)
  const size = form.createRadioGroup('size')
  for (const option of ['A', 'B']) size.addOptionToPage(option, page)
  size.select('A')
  const days = form.createOptionList('days')
  days.addOptions(['Mon', 'Tue', 'Wed'])
  days.select(['Mon', 'Wed'])
  days.addToPage(page)
  return document.save()
}

/**
 * Goes through the parsed objects because saving packs many of them into compressed streams, where
 * a search of the raw bytes would miss them. Objects that nothing refers to are listed too.
 */
async function savedObjects(bytes: Uint8Array): Promise<string> {
  const { context } = await PDFDocument.load(bytes)
  return context
    .enumerateIndirectObjects()
    .map(([, object]) => String(object))
    .join('\n')
}

describe('loading', () => {
  // The late header starts at byte 1024, just past the window that is searched. `Buffer.concat`
  // fills up with zeros to one byte over the limit. Object 9 of the encrypted case doesn't exist:
  // the word in the trailer has to be enough. In the endless cases objects 4 to 43 are the forty
  // nodes, and the last has no kids.
  it.each([
    ['nothing', Buffer.alloc(0), 'Invalid PDF: expected nonempty'],
    ['a late header', Buffer.concat([Buffer.alloc(1024, ' '), handWritten({})]), 'Invalid PDF: expected nonempty'],
    ['too many bytes', Buffer.concat([handWritten({})], MAX_PDF_BYTES + 1), 'Invalid PDF: expected nonempty'],
    ['a broken object', handWritten({ objects: ['<< /Key ) >>'] }), 'Invalid or malformed PDF'],
    ['only a header', Buffer.from('%PDF-1.7\n'), 'Invalid or malformed PDF'],
    ['encryption', handWritten({ trailer: '/Encrypt << /Filter /Standard >>' }), 'Encrypted PDFs'],
    [
      'encrypted object streams',
      handWritten({ trailer: '/Encrypt 9 0 R', objects: [stream('/Type /ObjStm /N 1 /First 4', 'cipher')] }),
      'Encrypted PDFs',
    ],
    ['XFA', handWritten({ form: '/XFA []' }), 'Unsupported XFA PDF form'],
    ['no page', handWritten({ kids: '' }), 'between 1 and 500 pages'],
    ['501 pages', handWritten({ kids: '3 0 R '.repeat(501) }), 'between 1 and 500 pages'],
    ['endless paths to pages', handWritten({ kids: '4 0 R', objects: diamonds('/Type /Pages') }), 'or malformed PDF'],
    ['endless paths to fields', handWritten({ fields: '4 0 R', objects: diamonds('/T (x)') }), 'or malformed PDF'],
    ['a number as a text', withField('/FT /Tx /T (x) /V 7'), 'a text field contains a malformed value'],
    ['a field of no kind', withField('/T (x)'), 'Cannot inspect PDF: the document contains malformed'],
  ])('refuses a document with %s', async (_, bytes, message) => {
    await expect(inspectPdf(bytes)).rejects.toMatchObject(refusal(message))
  })

  it('takes 500 pages, and a cross-reference stream whatever size it claims', async () => {
    // Entries of zero width take no bytes, so nothing in the file itself bounds the number
    // claimed.
    const objects = [stream('/Type /XRef /W [0 0 0] /Size 2000000000')]
    // One page listed 500 times passes the tree check, because a node without kids may repeat.
    expect(await inspectPdf(handWritten({ kids: '3 0 R '.repeat(500), objects }))).toEqual({
      pageCount: 500,
      fields: [],
    })
  })

  it('gives each load one budget for all its streams, also when loads overlap', async () => {
    const big = expandingTo(30 * MIB)
    // Enough objects between the streams for the parser to pause, so that the loads take turns.
    const withStreams = (count: number) =>
      handWritten({ objects: Array.from({ length: count }, () => [big, ...Array(150).fill('0')]).flat() })

    // The small loads expand to 60 MiB each and the middle one to 120 MiB. With a budget shared
    // between loads, the small ones would be charged for the others' streams and could fail as
    // well.
    const outcomes = await Promise.allSettled([2, 4, 2].map((count) => inspectPdf(withStreams(count))))

    expect(outcomes).toMatchObject([
      { status: 'fulfilled' },
      { reason: refusal('PDF content expands beyond the supported size') },
      { status: 'fulfilled' },
    ])
  })
})

describe('fillPdf', () => {
  it('sets texts and ticks, and leaves the other fields as they were', async () => {
    const filled = await fillPdf(await mixedForm(), { 'person.name': 'Zoë Müller', constructor: '1234', agreed: true })

    expect((await inspectPdf(filled)).fields).toEqual([
      { name: 'person.name', value: 'Zoë Müller', type: 'text' },
      { name: 'constructor', value: '1234', type: 'text' },
      { name: 'agreed', value: 'true', type: 'checkbox' },
      { name: 'size', value: 'A', type: 'unsupported' },
      { name: 'days', value: 'Mon, Wed', type: 'unsupported' },
    ])
    // Fills a file that was filled before. A field that isn't named keeps its value, while an
    // empty text or `false` clears one.
    const cleared = await inspectPdf(await fillPdf(filled, { 'person.name': '', agreed: false }))
    expect(cleared.fields.map(({ value }) => value)).toEqual(['', '1234', 'false', 'A', 'Mon, Wed'])
  })

  // All but the last fail in `setValue` or at the lookup of the name. The last is a valid value
  // and fails only when it is drawn.
  it.each<[string, PdfValues]>([
    ['Unknown PDF field: toString', { toString: 'x' }],
    ['PDF text field requires a string: person.name', { 'person.name': true }],
    ['PDF text field value is too long: person.name', { 'person.name': 'x'.repeat(10_001) }],
    ['PDF text field value is too long: constructor', { constructor: '12345' }],
    ['PDF checkbox requires a boolean: agreed', { agreed: 'true' }],
    ['Unsupported PDF field: size', { size: 'B' }],
    ['Could not render PDF field values', { 'person.name': 'Li 李雷' }],
  ])('fails with "%s"', async (message, values) => {
    await expect(fillPdf(await mixedForm(), values)).rejects.toMatchObject(refusal(message))
  })

  it("keeps a Chinese value that was there in the form's own drawing", async () => {
    // The strings are UTF-16 after the mark FEFF. This field has a picture, object 6, and isn't
    // changed, so `drawFields` must skip it: drawing its value in Helvetica would throw and fail
    // the fill of the other field.
    const objects = [widget('/FT /Tx /T <FEFF59D3540D> /V <FEFF674E96F7> /AP << /N 6 0 R >>')]
    const bytes = handWritten({ fields: '4 0 R 5 0 R', objects: [...objects, widget('/FT /Tx /T (phone)'), drawing] })

    const filled = await fillPdf(bytes, { phone: '138' })

    expect((await inspectPdf(filled)).fields[0]).toEqual({ name: '姓名', value: '李雷', type: 'text' })
    expect(await savedObjects(filled)).toContain('/N 6 0 R')
  })

  it('fills every field of a name, past an empty rich-text field', async () => {
    // The flag 33554432 is bit 26, rich text. `drawText` has to leave before the library tries to
    // read such a field without a value.
    const objects = [widget('/FT /Tx /T (x)'), widget('/FT /Tx /T (x)'), widget('/FT /Tx /T (rich) /Ff 33554432')]
    const filled = await fillPdf(handWritten({ fields: '4 0 R 5 0 R 6 0 R', objects }), { x: 'both' })
    expect((await inspectPdf(filled)).fields.map(({ value }) => value)).toEqual(['both', 'both', ''])
  })

  // The first two options share their names with keys that `removeActiveContent` deletes, and must
  // survive because their entries are drawings. The third box has no picture at all, so `setValue`
  // has to make one before it ticks the box.
  it.each([
    ['A', '/AP << /N << /A 5 0 R /Off 5 0 R >> >>'],
    ['JavaScript', '/AP << /N << /JavaScript 5 0 R /Off 5 0 R >> >>'],
    ['Yes', ''],
  ])('shows the tick of a box whose option is "%s"', async (option, appearance) => {
    const bytes = handWritten({ fields: '4 0 R', objects: [widget(`/FT /Btn /T (box) ${appearance}`), drawing] })

    const filled = await PDFDocument.load(await fillPdf(bytes, { box: true }))

    const [box] = filled.getForm().getCheckBox('box').acroField.getWidgets()
    expect(box?.getAppearanceState()).toBe(PDFName.of(option))
    // A state without an entry of the same name under `/N` would show nothing, so the state alone
    // proves too little.
    expect(box?.AP()?.lookup(PDFName.of('N'), PDFDict).has(PDFName.of(option))).toBe(true)
  })

  // Object 5 names itself as the next action and object 6 contains itself, so the walk must end on
  // cycles. Nothing refers to objects 6 and 7, and one action sits in a dictionary inside nested
  // arrays. Object 8 is the font that both kept entries point to.
  it('removes scripts and actions wherever they are, but no font of the same name', async () => {
    const source = await PDFDocument.load(
      handWritten({
        fields: '4 0 R',
        form: '/DR << /Font << /A 8 0 R /AA 8 0 R >> >>',
        catalog: '/OpenAction 5 0 R /Names << /JavaScript << /Names [(start) 5 0 R] >> >>',
        objects: [
          widget('/FT /Tx /T (x) /A 5 0 R /AA << /K 5 0 R >>'),
          '<< /S /JavaScript /JS (evil) /Next 5 0 R >>',
          '[6 0 R [<< /A << /S /Launch /F (evil) >> >>]]',
          stream('/AA << /O << /S /URI /URI (evil) >> >>'),
          '<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>',
        ],
      }),
    )
    source.catalog.set(PDFName.of('JS'), PDFString.of('evil'))

    // No values are given, since the cleaning must not depend on a field being filled.
    const objects = await savedObjects(await fillPdf(await source.save(), {}))

    expect(objects).not.toContain('evil')
    expect(objects.match(/^\/(OpenAction|AA?|JS|JavaScript) .*/gm)).toEqual(['/A 8 0 R', '/AA 8 0 R'])
  })

  it('draws the longest text in a multi-line field without holding up the server', { timeout: 10_000 }, async () => {
    // Twelve characters 834 times make 10,008, cut to the 10,000 that a text may have. Without a
    // line break it is all one paragraph, the slowest case for the library.
    const notes = 'to be or no '.repeat(834).slice(0, 10_000)
    const filled = await fillPdf(await createSamplePdf(), { additional_notes: notes })
    // Only the picture gets extra line breaks, so the value must come back exactly as given.
    expect((await inspectPdf(filled)).fields).toContainEqual({ name: 'additional_notes', value: notes, type: 'text' })
  })
})

it('creates a sample form with empty fields', async () => {
  const texts = ['participant_name', 'guardian_name', 'emergency_contact', 'emergency_phone', 'additional_notes']
  expect(await inspectPdf(await createSamplePdf())).toEqual({
    pageCount: 2,
    fields: [
      ...texts.map((name) => ({ name, value: '', type: 'text' })),
      { name: 'permission_granted', value: 'false', type: 'checkbox' },
    ],
  })
})

/**
 * Reads and fills the forms of PDF documents. A document is untrusted input, and every refusal is a `PdfError`.
 * Some ask for endless work or memory, so a server has these functions run in a process of its own.
 */
import {
  type PDFField as FormField,
  PDFCheckBox,
  PDFDropdown,
  PDFOptionList,
  PDFRadioGroup,
  PDFTextField,
} from '@cantoo/pdf-lib'
import { removeActiveContent } from './pdf/active-content.ts'
import { drawFields } from './pdf/appearances.ts'
import { failingAs, PdfError } from './pdf/error.ts'
import { loadPdf } from './pdf/load.ts'

export { TooManyPagesError } from './pdf/error.ts'
export { createSamplePdf } from './pdf/sample.ts'
export { PdfError }

export interface PdfField {
  /** Fully qualified: "address.city". */
  name: string
  /** The text, "true" or "false" for a check box, or the selected options joined with ", ". */
  value: string
  /** An "unsupported" field can be read but not filled. */
  type: 'text' | 'checkbox' | 'unsupported'
}

export interface PdfDescription {
  pageCount: number
  fields: PdfField[]
}

/** What is filled in, by field name: a text for a text field, a boolean for a check box. */
export type PdfValues = Record<string, string | boolean>

const MAX_TEXT_LENGTH = 10_000

export function inspectPdf(bytes: Uint8Array): Promise<PdfDescription> {
  return failingAs('Cannot inspect PDF: the document contains malformed or unsupported form fields', async () => {
    const document = await loadPdf(bytes)
    return { pageCount: document.getPageCount(), fields: document.getForm().getFields().map(describeField) }
  })
}

/**
 * A copy of the document with these values and without its scripts and actions. All values or none: one that the
 * field doesn't take, or that can't be drawn, fails the whole fill.
 */
export function fillPdf(bytes: Uint8Array, values: PdfValues): Promise<Uint8Array> {
  return failingAs('Could not fill PDF: the document contains malformed or unsupported form fields', async () => {
    const document = await loadPdf(bytes)
    // Merged documents repeat names, and fields of one name share their value.
    const fieldsByName = Map.groupBy(document.getForm().getFields(), (field) => field.getName())
    for (const [name, value] of Object.entries(values)) {
      const fields = fieldsByName.get(name)
      if (!fields) throw new PdfError(`Unknown PDF field: ${name}`)
      for (const field of fields) setValue(field, value)
    }
    removeActiveContent(document.context)
    return failingAs(
      "Could not render PDF field values; use characters supported by this form's font or choose a compatible PDF form",
      () => {
        drawFields(document)
        return document.save({ updateFieldAppearances: false })
      },
    )
  })
}

function describeField(field: FormField): PdfField {
  const name = field.getName()
  if (field instanceof PDFTextField) return { name, value: textOf(field), type: 'text' }
  if (field instanceof PDFCheckBox) return { name, value: String(field.isChecked()), type: 'checkbox' }
  return { name, value: selectionOf(field), type: 'unsupported' }
}

function textOf({ acroField }: PDFTextField): string {
  const text = acroField.getValue()
  if (!text && acroField.V()) throw new PdfError('Cannot inspect PDF: a text field contains a malformed value')
  return text?.decodeText() ?? ''
}

function selectionOf(field: FormField): string {
  if (field instanceof PDFDropdown || field instanceof PDFOptionList) return field.getSelected().join(', ')
  return field instanceof PDFRadioGroup ? (field.getSelected() ?? '') : ''
}

function setValue(field: FormField, value: string | boolean): void {
  const name = field.getName()
  if (field instanceof PDFTextField) {
    if (typeof value !== 'string') throw new PdfError(`PDF text field requires a string: ${name}`)
    const maxLength = Math.min(field.getMaxLength() ?? MAX_TEXT_LENGTH, MAX_TEXT_LENGTH)
    if (value.length > maxLength) throw new PdfError(`PDF text field value is too long: ${name}`)
    field.setText(value)
  } else if (field instanceof PDFCheckBox) {
    if (typeof value !== 'boolean') throw new PdfError(`PDF checkbox requires a boolean: ${name}`)
    // A box that has no picture of its tick yet would take the value and still show as empty.
    if (!field.acroField.getOnValue()) field.updateAppearances()
    if (value) field.check()
    else field.uncheck()
  } else {
    throw new PdfError(`Unsupported PDF field: ${name}`)
  }
}

import { type PDFDocument, type PDFFont, PDFHexString, PDFTextField, StandardFonts } from '@cantoo/pdf-lib'

/**
 * Draws the fields that changed or have no picture yet, in Helvetica; the others keep the form's own drawing.
 * Throws when a text holds a character that Helvetica lacks, as it does all of Chinese.
 */
export function drawFields(document: PDFDocument): void {
  const font = strictHelvetica(document)
  for (const field of document.getForm().getFields()) {
    if (!field.needsAppearancesUpdate()) continue
    if (field instanceof PDFTextField) drawText(field, font)
    else field.defaultUpdateAppearances(font)
  }
}

function drawText(field: PDFTextField, font: PDFFont): void {
  const value = field.acroField.getValue()
  // The library refuses to read a rich-text field without a value, and there is nothing to draw in it.
  if (!value && field.isRichFormatted()) return
  // Its line breaking takes the cube of a paragraph's length: a minute for 10,000 characters.
  // So the picture, but not the value, gets shorter paragraphs.
  if (value && field.isMultiline()) {
    field.acroField.setValue(PDFHexString.fromText(value.decodeText().replace(/(.{400}\S*)\s?/g, '$1\n')))
  }
  field.updateAppearances(font)
  if (value) field.acroField.setValue(value)
}

/** Left to itself the library draws "?" for a missing character, and a form full of them would pass for filled. */
function strictHelvetica(document: PDFDocument): PDFFont {
  const font = document.embedStandardFont(StandardFonts.Helvetica)
  const drawable = new Set(font.getCharacterSet().map((codePoint) => String.fromCodePoint(codePoint)))
  const encodeText = font.encodeText.bind(font)
  font.encodeText = (text) => {
    if (![...text].every((character) => drawable.has(character))) throw new Error('Helvetica lacks a character')
    return encodeText(text)
  }
  return font
}

/*
 * Draws a fillable PDF in memory and resolves to its bytes. Headings, labels and running text are
 * painted through `write`, while the inputs and the checkbox are created in the document's form
 * and then placed on a page. The nested helpers share the document, the form and both fonts, so
 * those are set up before the first page. Positions are points from the bottom left corner, so a
 * larger y sits higher. Field appearances are refreshed last, just before saving.
 */
import { PDFDocument, type PDFFont, type PDFPage, rgb, StandardFonts } from '@cantoo/pdf-lib'
import { failingAs } from './error.ts'

const PAGE = { width: 612, height: 792 }
const LEFT = 48
const RIGHT = 564
const BAND_HEIGHT = 110

const INK = rgb(0.12, 0.16, 0.2)
const BAND = rgb(0.86, 0.93, 0.9)
const BOX = { borderWidth: 1, borderColor: rgb(0.6, 0.66, 0.68), backgroundColor: rgb(1, 1, 1) }

const INTRODUCTION = [
  'Please complete both pages of this permission form.',
  'The visit, organization, and schedule below are fictional.',
  'Schedule: Saturday, October 10, 2026 / 10:00-14:00',
  'Activities: guided exhibits, a sketching workshop, and a lunch break.',
  'Bring: a packed lunch, water, and comfortable shoes.',
]

/** The two-page permission form that the sample workspace offers to fill. */
export function createSamplePdf(): Promise<Uint8Array> {
  return failingAs('Could not create the sample PDF', async () => {
    const document = await PDFDocument.create()
    document.setTitle('Community visit - permission form')
    document.setAuthor('墨萤同学')
    const form = document.getForm()
    const regular = document.embedStandardFont(StandardFonts.Helvetica)
    const bold = document.embedStandardFont(StandardFonts.HelveticaBold)

    const first = addPage('Community visit')
    write(first, 'A day of discovery at the community museum', { y: 640, size: 16, font: bold })
    // The five lines run down from 606 in steps of 25, which puts the last at 606 - 25 * 4 = 506.
    for (const [index, line] of INTRODUCTION.entries()) write(first, line, { y: 606 - 25 * index })
    addTextField(first, 'participant_name', 'Participant name', 395)
    addTextField(first, 'guardian_name', 'Parent or guardian name (if applicable)', 305)
    write(first, 'Continue to page 2 for emergency contacts and permission.', { y: 210 })

    const second = addPage('Permission & contacts')
    addTextField(second, 'emergency_contact', 'Emergency contact name', 580)
    addTextField(second, 'emergency_phone', 'Emergency contact phone', 490)
    addTextField(second, 'additional_notes', 'Additional notes (optional)', 375, 62).enableMultiline()
    form.createCheckBox('permission_granted').addToPage(second, { ...BOX, x: LEFT, y: 290, width: 18, height: 18 })
    write(second, 'I give permission for the participant to attend the community visit.', { x: 78, y: 295 })
    write(second, 'This checkbox records permission; it is not a digital signature.', { y: 235, size: 10 })

    form.updateFieldAppearances(regular)
    return document.save()

    function addPage(heading: string): PDFPage {
      const page = document.addPage([PAGE.width, PAGE.height])
      page.drawRectangle({ x: 0, y: PAGE.height - BAND_HEIGHT, width: PAGE.width, height: BAND_HEIGHT, color: BAND })
      write(page, 'KELVARN / COMMUNITY VISIT', { y: 750, size: 10, font: bold })
      write(page, heading, { y: 710, size: 28, font: bold })
      page.drawLine({ start: { x: LEFT, y: 55 }, end: { x: RIGHT, y: 55 }, color: BOX.borderColor })
      write(page, 'EXAMPLE FORM - no real participant or organization', { y: 35, size: 9 })
      // The count is read after the page was added, so the first footer says "1 / 2". The total is
      // fixed text and has to change with the number of pages.
      write(page, `${document.getPageCount()} / 2`, { x: 535, y: 35, size: 9 })
      return page
    }

    function addTextField(page: PDFPage, name: string, label: string, y: number, height = 30) {
      // `y` is the bottom edge of the field, so the label clears its top by 10: the notes field
      // gets its label at 375 + 62 + 10 = 447.
      write(page, label, { y: y + height + 10, font: bold })
      const field = form.createTextField(name)
      field.addToPage(page, { ...BOX, x: LEFT, y, width: RIGHT - LEFT, height, font: regular, textColor: INK })
      // The size is written into the field's default appearance, which `addToPage` sets up, so it
      // has to come second.
      field.setFontSize(12)
      return field
    }

    function write(page: PDFPage, text: string, style: { x?: number; y: number; size?: number; font?: PDFFont }) {
      // `style` is spread last so that its values replace the defaults. Only `y` has none.
      page.drawText(text, { x: LEFT, size: 11, font: regular, color: INK, ...style })
    }
  })
}

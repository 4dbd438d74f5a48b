import { PDFArray, type PDFContext, PDFDict, PDFName, type PDFObject, PDFStream } from '@cantoo/pdf-lib'

const ACTION = PDFName.of('A')
const SCRIPTS_AND_TRIGGERS = ['OpenAction', 'AA', 'JS', 'JavaScript'].map((key) => PDFName.of(key))

/** Deletes scripts and actions from every object of a document, whether or not anything refers to that object. */
export function removeActiveContent(context: PDFContext): void {
  // A set's loop also visits what is added on the way, and each object once.
  const objects = new Set(context.enumerateIndirectObjects().map(([, object]) => object))
  for (const object of objects) {
    const dict = dictionaryOf(object)
    if (dict) removeFrom(dict)
    const children = object instanceof PDFArray ? object.asArray() : dict?.values()
    for (const child of children ?? []) objects.add(child)
  }
}

// An author may call a font or the option of a button "A", "AA" or "JavaScript" too. Without that entry the text or
// the tick would be gone.
function removeFrom(dict: PDFDict): void {
  if (isAction(dict.lookup(ACTION))) dict.delete(ACTION)
  const found = SCRIPTS_AND_TRIGGERS.filter((key) => dict.has(key))
  if (found.length === 0 || dict.keys().every((key) => isFontOrDrawing(dict.lookup(key)))) return
  for (const key of found) dict.delete(key)
}

function isAction(value: PDFObject | undefined): boolean {
  return dictionaryOf(value)?.has(PDFName.of('S')) ?? false
}

function isFontOrDrawing(value: PDFObject | undefined): boolean {
  if (value instanceof PDFStream) return value.dict.has(PDFName.of('BBox'))
  return value instanceof PDFDict && value.lookup(PDFName.of('Type')) === PDFName.of('Font')
}

function dictionaryOf(value: PDFObject | undefined): PDFDict | undefined {
  if (value instanceof PDFStream) return value.dict
  return value instanceof PDFDict ? value : undefined
}

/**
 * Finds the kind by what follows a name's last dot, in any case, or by a bare "docx".
 */
const OFFICE_EXTENSIONS = ['docx', 'pptx', 'xlsx'] as const

export type OfficeKind = (typeof OFFICE_EXTENSIONS)[number]

export function officeKind(name: string): OfficeKind | undefined {
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  return OFFICE_EXTENSIONS.find((kind) => kind === extension)
}

/** How a credential is referred to in a text: a dollar sign and its name in braces. */

/** A reference. The one group of the pattern is the name. */
export const REFERENCE = /\$\{([\w.-]+)\}/

const WHOLE_REFERENCE = new RegExp(`^${REFERENCE.source}$`)
const SAVED_AS = '已保存为'
const LABEL = new RegExp(`${SAVED_AS}\\s*(?=${REFERENCE.source})`, 'g')

export function referenceTo(name: string): string {
  return `\${${name}}`
}

/** What stands in a text where the value stood. */
export function labelledReferenceTo(name: string): string {
  return `${SAVED_AS} ${referenceTo(name)}`
}

/** The name, when the text is one reference and nothing else. */
export function referredName(text: string): string | undefined {
  return WHOLE_REFERENCE.exec(text)?.[1]
}

/** A model copies references with their label, and a URL parser encodes them. This undoes both. */
export function withBareReferences(text: string): string {
  return text.replace(LABEL, '').replace(/%24%7B([\w.-]+)%7D/gi, (_, name: string) => referenceTo(name))
}

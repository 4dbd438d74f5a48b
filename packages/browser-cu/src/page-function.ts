import { readFileSync } from 'node:fs'

const EXPORT = 'export default '

/**
 * The text of the function that a `*.page.js` file exports, to be evaluated in a page. The function is all that
 * arrives there: it can use no other name of its file.
 */
export function pageFunction(file: URL): string {
  const source = readFileSync(file, 'utf8')
  return source.slice(source.indexOf(EXPORT) + EXPORT.length).trim()
}

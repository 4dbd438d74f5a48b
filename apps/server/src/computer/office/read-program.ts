/** What `read.ts` starts: the kind and the limit as arguments, the file on standard input, the answer as JSON. */
import { buffer } from 'node:stream/consumers'
import { officeKind } from './kind.ts'
import { officeText } from './text.ts'

const [extension = '', limit] = process.argv.slice(2)
const kind = officeKind(extension)
if (!kind) throw new Error(`"${extension}" is no kind of office file`)
process.stdout.write(JSON.stringify(officeText(kind, await buffer(process.stdin), Number(limit))))

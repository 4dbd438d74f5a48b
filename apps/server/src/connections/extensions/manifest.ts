import { join } from 'node:path'
import { z } from 'zod'
import { parseJson } from '#core/util/json.ts'
import { readInside } from './tree.ts'

const lenient = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)
const members = lenient(z.record(z.string(), z.unknown()))

const manifestSchema = z.object({
  name: lenient(z.string()),
  description: lenient(z.string()),
  bin: lenient(z.union([z.string(), z.record(z.string(), z.string()).transform((bins) => Object.values(bins)[0])])),
  dependencies: members,
  devDependencies: members,
  scripts: lenient(z.object({ build: lenient(z.string()) })),
})

/** What is read of a `package.json`. Of several programs, `bin` is the first. */
export type Manifest = z.output<typeof manifestSchema>

/** `undefined` when the folder, which lies in `root`, has none that can be read. */
export async function readManifest(root: string, folder: string): Promise<Manifest | undefined> {
  return manifestSchema.safeParse(parseJson((await readInside(root, join(folder, 'package.json'))) ?? '')).data
}

import { join } from 'node:path'
import { z } from 'zod'
import { parseJson } from '#core/util/json.ts'
import { maybe } from '#core/util/schema.ts'
import { readInside } from './tree.ts'

const members = maybe(z.record(z.string(), z.unknown()))

const manifestSchema = z.object({
  name: maybe(z.string()),
  description: maybe(z.string()),
  bin: maybe(z.union([z.string(), z.record(z.string(), z.string()).transform((bins) => Object.values(bins)[0])])),
  dependencies: members,
  devDependencies: members,
  scripts: maybe(z.object({ build: maybe(z.string()) })),
})

/** What is read of a `package.json`. Of several programs, `bin` is the first. */
export type Manifest = z.output<typeof manifestSchema>

/** `undefined` when the folder, which lies in `root`, has none that can be read. */
export async function readManifest(root: string, folder: string): Promise<Manifest | undefined> {
  return manifestSchema.safeParse(parseJson((await readInside(root, join(folder, 'package.json'))) ?? '')).data
}

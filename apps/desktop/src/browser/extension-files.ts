/** The copies of the extension that Chrome loads, and what Chrome's profile files say of them. Those are only read. */
import { cp, mkdir, readdir, readFile, realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { parseJson } from '@assistant/server/core/util/json'
import { z } from 'zod'
import { EXTENSION_ID } from './channel.ts'
import { resource } from './resources.ts'

export const EXTENSION_SOURCE = resource('browser-extension', join(import.meta.dirname, '../../extension'))

const manifestSchema = z.object({ version: z.string().optional(), key: z.string().optional() })
const entrySchema = z.object({
  path: z.string().catch(''),
  state: z.unknown().optional(),
  disable_reasons: z.unknown().optional(),
})
const preferencesSchema = z.object({ extensions: z.object({ settings: z.object({ [EXTENSION_ID]: entrySchema }) }) })
const localStateSchema = z.object({ profile: z.object({ last_used: z.string().regex(/^(Default|Profile \d+)$/) }) })

export function dataFolderCopy(dataDir: string): string {
  return join(dataDir, 'browser-extension')
}

/** Brings the data folder's copy up to date, and every copy of ours that a profile has loaded. Answers the one in use. */
export async function installExtension(dataDir: string, source: string, { chromeRoot }: { chromeRoot?: string } = {}) {
  const { key } = manifestSchema.parse(JSON.parse(await readFile(join(source, 'manifest.json'), 'utf8')))
  const done = new Set([await realpath(source)])
  const synchronise = async (folder: string) => {
    await mkdir(folder, { recursive: true })
    const real = await realpath(folder)
    if (!done.has(real)) await cp(source, real, { recursive: true })
    done.add(real)
  }

  await synchronise(dataFolderCopy(dataDir))
  let loaded: string | undefined
  for (const folder of await chromeExtensionPaths(chromeRoot)) {
    if (!key || (await manifestIn(folder))?.key !== key) continue
    await synchronise(folder)
    loaded ??= folder
  }
  return loaded ?? dataFolderCopy(dataDir)
}

/** The folders from which profiles have loaded the extension unpacked. */
export async function chromeExtensionPaths(chromeRoot: string | undefined): Promise<string[]> {
  if (!chromeRoot) return []
  const profiles = await profilesIn(chromeRoot)
  const entries = await Promise.all(profiles.map((profile) => entriesOf(join(chromeRoot, profile))))
  return [...new Set(entries.flat().map(({ path }) => path))].filter((path) => path.startsWith('/'))
}

/** Whether the extension is in that profile, or in any; `disabled` when it is enabled in none. */
export async function registeredExtension(chromeRoot: string, profile?: string) {
  let [installed, enabled] = [false, false]
  for (const name of await profilesIn(chromeRoot)) {
    if (profile !== undefined && name !== profile) continue
    const [entry] = await entriesOf(join(chromeRoot, name))
    if (!entry?.path || !(await manifestIn(resolve(chromeRoot, name, 'Extensions', entry.path)))?.version) continue
    const reasons = Array.isArray(entry.disable_reasons) ? entry.disable_reasons.length : entry.disable_reasons
    installed = true
    enabled ||= entry.state !== 0 && (typeof reasons !== 'number' || reasons === 0)
  }
  return { installed, disabled: installed && !enabled }
}

export async function lastUsedProfile(chromeRoot: string): Promise<string> {
  return (await readJson(join(chromeRoot, 'Local State'), localStateSchema))?.profile.last_used ?? 'Default'
}

async function profilesIn(chromeRoot: string): Promise<string[]> {
  const entries = await readdir(chromeRoot, { withFileTypes: true }).catch(() => [])
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
}

async function entriesOf(profileFolder: string) {
  const names = ['Secure Preferences', 'Preferences']
  const files = await Promise.all(names.map((name) => readJson(join(profileFolder, name), preferencesSchema)))
  return files.flatMap((file) => file?.extensions.settings[EXTENSION_ID] ?? [])
}

function manifestIn(folder: string) {
  return readJson(join(folder, 'manifest.json'), manifestSchema)
}

/** Nothing for a file that can't be read or has another shape. */
async function readJson<T>(path: string, schema: z.ZodType<T>): Promise<T | undefined> {
  return schema.safeParse(parseJson(await readFile(path, 'utf8').catch(() => ''))).data
}

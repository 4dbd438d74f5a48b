/** The plugins that other agent programs have installed. */
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { isAbsolute, join, resolve } from 'node:path'
import { isRecord } from '#core/util/json.ts'
import { isWithin, realOrSame } from '#core/util/paths.ts'
import { withPluginRoot } from './configs.ts'
import { fieldsOf, type Machine, readConfigFile } from './formats.ts'

const CONFIG_FILES = ['.mcp.json', 'mcp.json']
const MANIFEST = join('.claude-plugin', 'plugin.json')
const NOT_WALKED = ['.git', 'node_modules', '.claude', '.codex']
/**
 * The cache folder itself is searched with depth 4, so a plugin is found at most four levels below
 * it. At depth 0 a folder is still tested, but not entered.
 */
const MAX_DEPTH = 4

/** The plugins' folders, as real paths. */
export async function localPluginRoots(machine: Machine, signal?: AbortSignal): Promise<Set<string>> {
  const { home } = machine
  const registry = await readConfigFile(join(home, '.claude', 'plugins', 'installed_plugins.json'), machine)
  // `flat` accepts a single entry as well as a list of them for each plugin. Entries without an
  // absolute path drop out.
  const folders = Object.values(fieldsOf(registry?.value.plugins))
    .flat()
    .map((entry) => fieldsOf(entry).installPath)
    .filter((path): path is string => typeof path === 'string' && isAbsolute(path))
  for (const program of ['.claude', '.codex']) {
    folders.push(...(await pluginsBelow(join(home, program, 'plugins', 'cache'), MAX_DEPTH, signal)))
  }
  // A plugin that is both registered and in the cache comes out once, because equal real paths
  // merge in the set.
  return new Set(await Promise.all(folders.map(realOrSame)))
}

async function pluginsBelow(folder: string, depth: number, signal?: AbortSignal): Promise<string[]> {
  signal?.throwIfAborted()
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  // A link isn't a directory here, so the walk can't leave the cache through one or run in
  // circles.
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
  const hasConfig = entries.some(({ name }) => CONFIG_FILES.includes(name))
  // The search stops at the first folder that looks like a plugin; whatever is nested in it
  // belongs to it.
  if (hasConfig || folders.includes('skills') || existsSync(join(folder, MANIFEST))) return [folder]

  const below = depth > 0 ? folders.filter((name) => !NOT_WALKED.includes(name)) : []
  return (await Promise.all(below.map((name) => pluginsBelow(join(folder, name), depth - 1, signal)))).flat()
}

/** The servers of a plugin. Its manifest may hold them itself, or name more files inside the plugin. */
export async function pluginConfigs(plugin: string, machine: Machine): Promise<{ path: string; value: object }[]> {
  const manifest = join(plugin, MANIFEST)
  const declared = (await readConfigFile(manifest, machine))?.value.mcpServers
  const configs: { path: string; value: object }[] = isRecord(declared)
    ? [{ path: manifest, value: { mcpServers: declared } }]
    : []

  // `mcpServers` may be one file name or a list of them. An object was taken above and is filtered
  // out here.
  const named = [declared].flat().filter((name) => typeof name === 'string')
  const paths = [...CONFIG_FILES, ...named].map((name) => resolve(plugin, withPluginRoot(name, plugin)))
  // Paths are resolved before this test, so `../other.json` is seen to lead outside and is
  // dropped. A manifest that names `./.mcp.json` doesn't get it read twice.
  for (const path of new Set(paths.filter((path) => isWithin(plugin, path)))) {
    const file = await readConfigFile(path, machine)
    // A bare map is wrapped, so `configFinds` gets the same shape from every file.
    if (file) configs.push({ path, value: { mcpServers: file.value.mcpServers ?? file.value } })
  }
  return configs
}

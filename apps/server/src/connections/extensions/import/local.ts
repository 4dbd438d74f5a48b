/** The servers and skills that the user has set up in Claude Code and Codex. Their sign-in files are never read. */
import { lstat, readdir } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { AppError } from '#core/errors.ts'
import { SKILL_FILENAME } from '../../skills/types.ts'
import { inspect, type Surroundings } from '../sources/inspect.ts'
import type { Find } from '../types.ts'
import { configFinds } from './configs.ts'
import { CODEX_CONFIG, hasContent, readConfigFile } from './formats.ts'
import { localPluginRoots, pluginConfigs } from './plugins.ts'

const HOME_CONFIGS = ['.claude.json', '.claude/mcp.json', CODEX_CONFIG]
const PROJECT_CONFIGS = [
  '.mcp.json',
  '.claude/mcp.json',
  '.claude/settings.json',
  '.claude/settings.local.json',
  CODEX_CONFIG,
]

const skillFoldersOf = (folder: string) => ['.claude', '.codex'].map((program) => join(folder, program, 'skills'))

/** Finds each entry and each skill's content once. One file that is malformed fails it all. */
export async function importLocal(surroundings: Surroundings, cwd: string, signal?: AbortSignal): Promise<Find[]> {
  const { home } = surroundings
  const finds: Find[] = []
  const projects = new Set([cwd])
  const read = (path: string) => {
    signal?.throwIfAborted()
    return readConfigFile(path, surroundings)
  }

  for (const path of HOME_CONFIGS.map((name) => join(home, name))) {
    const file = await read(path)
    if (!file) continue
    finds.push(...(await configFinds(path, file.value)))
    for (const [project, value] of file.projects.filter(([folder]) => isAbsolute(folder))) {
      projects.add(project)
      finds.push(...(await configFinds(path, value, project)))
    }
  }

  const plugins = [...(await localPluginRoots(surroundings, signal))]
  for (const plugin of plugins) {
    for (const { path, value } of await pluginConfigs(plugin, surroundings)) {
      finds.push(...(await configFinds(path, value, plugin)))
    }
  }

  // A project's own files came with it, and may be a stranger's.
  for (const find of finds) find.imported = 'program'
  for (const project of projects) {
    for (const path of PROJECT_CONFIGS.map((name) => join(project, name))) {
      const file = await read(path)
      if (file) finds.push(...(await configFinds(path, file.value, project)))
    }
  }

  const skillFolders = [
    ...skillFoldersOf(home),
    ...plugins.map((plugin) => join(plugin, 'skills')),
    ...[...projects].flatMap(skillFoldersOf),
  ]
  for (const folder of new Set(skillFolders)) {
    for (const name of await readdir(folder).catch(() => [])) {
      finds.push(...(await skillIn(join(folder, name), surroundings, signal)))
    }
  }

  // A version is the hash of a server's entry, or of a skill's folder.
  return finds.filter(({ version }, index) => finds.findIndex((find) => find.version === version) === index)
}

async function skillIn(source: string, surroundings: Surroundings, signal?: AbortSignal): Promise<Find[]> {
  const file = join(source, SKILL_FILENAME)
  if (!(await hasContent(file))) return []
  try {
    return await inspect({ source, kind: 'skill', signal }, surroundings)
  } catch (error) {
    // An inspection doesn't follow a link out of the folder, and so finds nothing.
    if (error instanceof AppError && (await lstat(file)).isSymbolicLink()) return []
    throw error
  }
}

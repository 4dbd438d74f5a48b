/** The servers in another program's configuration. They stay where they are, and run from there. */
import { realpath } from 'node:fs/promises'
import { basename, dirname, resolve } from 'node:path'
import { AppError } from '#core/errors.ts'
import { referenceTo } from '#core/secrets/notation.ts'
import { sha256Hex } from '#core/util/hash.ts'
import { isRecord } from '#core/util/json.ts'
import { realOrSame } from '#core/util/paths.ts'
import { isLocal, readMcpConfig } from '../../mcp/config/entries.ts'
import { withBracketedInputs } from '../../mcp/config/placeholders.ts'
import type { Find } from '../types.ts'
import { fieldsOf, type Machine, readConfigFile } from './formats.ts'

const PLUGIN_ROOT = referenceTo('CLAUDE_PLUGIN_ROOT')

/** A file that was named as a source: all its servers, or those of one project. */
export async function inspectConfigFile(path: string, project: string | undefined, machine: Machine): Promise<Find[]> {
  // A missing, empty or off-limits file falls back to these defaults, finds nothing and ends in
  // the 422 below.
  const { value = {}, projects = [] } = (await readConfigFile(path, machine)) ?? {}
  // A Codex file's value holds only `mcpServers`, so a project asked of it falls through: the
  // file's servers are then listed under that project.
  if (project && isRecord(value.projects)) {
    const wanted = await realOrSame(project)
    for (const [folder, own] of projects) {
      // Both sides are real paths, so a project that is reached through a link still matches. A
      // matching folder without servers doesn't end the search.
      const finds = (await realOrSame(folder)) === wanted ? await configFinds(path, own, wanted) : []
      if (finds.length > 0) return finds
    }
    throw new AppError('这份配置里已经没有该项目的 MCP 服务。', 404)
  }

  const finds = await configFinds(path, value, project)
  for (const [folder, own] of projects) finds.push(...(await configFinds(path, own, folder)))
  if (finds.length === 0) throw new AppError('这份文件里没有 MCP 服务配置。', 422)
  return finds
}

/** One entry that is refused (422) refuses all. `project` is the folder of the project or plugin that has them. */
export async function configFinds(file: string, value: unknown, project?: string): Promise<Find[]> {
  const source = await realpath(file)
  const folder = project ? await realOrSame(project) : undefined
  const written = withBracketedInputs(JSON.stringify({ mcpServers: serversOf(value) }))
  // The folder lands inside JSON strings, so it goes in escaped and without its quotes: `C:\new`
  // as `C:\\new`. Raw, its `\n` would be parsed as a line break.
  const text = folder ? withPluginRoot(written, JSON.stringify(folder).slice(1, -1)) : written

  return [...readMcpConfig(JSON.parse(text))].map(([name, entry]) => {
    // With folder `/p`, a cwd of `srv` becomes `/p/srv`, and none becomes `/p`. The version hashes
    // this result, so one local entry in two projects stays two finds.
    const config = isLocal(entry) ? { ...entry, cwd: resolve(folder ?? dirname(source), entry.cwd ?? '.') } : entry
    return {
      name: config.displayName ?? (folder ? `${name} · ${basename(folder)}` : name),
      description: folder ? '从本机项目配置带过来' : '从本机已有配置带过来',
      kind: 'mcp',
      source,
      version: sha256Hex(JSON.stringify(config)),
      subpath: folder ?? '',
      root: dirname(source),
      config,
      originalId: name,
      imported: 'file',
    }
  })
}

export function withPluginRoot(text: string, folder: string): string {
  // A function, since a replacement string would give `$&` or `$$` in a folder's name a special
  // meaning.
  return text.replaceAll(PLUGIN_ROOT, () => folder)
}

function serversOf(value: unknown): unknown {
  const fields = fieldsOf(value)
  const isEntry = (member: unknown) => isRecord(member) && ('command' in member || 'url' in member)
  const isMap = (member: unknown) => isRecord(member) && Object.values(member).every(isEntry)
  // `{"db": {"command": "x"}}` is itself the map. In `{"servers": {…}}` the outer object fails
  // `isMap`, so the inner one is tried. Settings without servers give an empty map.
  return fields.mcpServers ?? [fields, fields.servers].find(isMap) ?? {}
}

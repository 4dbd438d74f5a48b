/** Looks through a staged source for skills and servers. All of it is data: nothing is run, and no link is followed out. */
import { readdir } from 'node:fs/promises'
import { basename, join, relative, resolve } from 'node:path'
import { isWithin } from '#core/util/paths.ts'
import { connectionId, isLocal, type McpEntry, type McpServers, readMcpEntry } from '../../mcp/config/entries.ts'
import { readCopiedConfig } from '../../mcp/config/placeholders.ts'
import { parseSkill } from '../../skills/format.ts'
import { SKILL_FILENAME } from '../../skills/types.ts'
import { type Manifest, readManifest } from '../manifest.ts'
import { readInside } from '../tree.ts'
import type { Find } from '../types.ts'

export type Staged = Pick<Find, 'source' | 'version' | 'root' | 'pinned'>

type Server = Pick<Find, 'name' | 'description' | 'originalId'> & { config: McpEntry }

export const UNDESCRIBED_SKILL = '用户提供的技能'

const MAX_DEPTH = 5
const NOT_SEARCHED = ['.git', 'node_modules', '.venv', 'dist', 'build']
const CONFIG_FILES = ['.mcp.json', 'mcp.json', 'mcp-config.json']
/** Every block is matched, or the end of one in another language would pass for the start of a plain one. */
const CODE_BLOCK = /```([^\n`]*)\n([\s\S]*?)```/g
const CONFIG_LANGUAGES = ['', 'json', 'jsonc', 'javascript']
const NAMED_ENDPOINT = /(?:server|MCP)\s+(?:URL|endpoint)\s*(?:[:：]\s*)?`(https?:\/\/[^`]+)`/gi

/** A folder with a skill's file is one skill, whatever lies below it. */
export async function findSkills(staged: Staged, folder: string, signal?: AbortSignal, depth = 0): Promise<Find[]> {
  signal?.throwIfAborted()
  const text = await readInside(staged.root, join(folder, SKILL_FILENAME))
  if (text !== undefined) {
    const { name, description, body } = parseSkill(text)
    const subpath = relative(staged.root, folder)
    const folderName = subpath ? basename(folder) : basename(staged.source).replace(/\.md$/i, '')
    const named = { name: name || folderName || 'Skill', description: description || UNDESCRIBED_SKILL }
    return body ? [{ ...staged, ...named, kind: 'skill', subpath }] : []
  }

  const finds: Find[] = []
  for (const entry of depth < MAX_DEPTH ? await readdir(folder, { withFileTypes: true }) : []) {
    if (!entry.isDirectory() || NOT_SEARCHED.includes(entry.name)) continue
    finds.push(...(await findSkills(staged, join(folder, entry.name), signal, depth + 1)))
  }
  return finds
}

/** The servers that the folder's configuration files and README declare; failing that, its package's own program. */
export async function findServers(staged: Staged, folder: string): Promise<Find[]> {
  const read = async (name: string) => (await readInside(staged.root, join(folder, name))) ?? ''
  const manifest = (await readManifest(staged.root, folder)) ?? {}
  const readme = await read('README.md')
  const texts = [...(await Promise.all(CONFIG_FILES.map(read))), ...configBlocks(readme)]

  const declared = (await Promise.all(texts.map(serversIn)))
    .flatMap((servers) => [...servers])
    .map(([name, entry]) => ({
      name: entry.displayName ?? name,
      description: '仓库声明的 MCP 服务',
      originalId: name,
      config: builtLocally(entry, manifest, folder),
    }))
  const distinct = new Map<string, Server>()
  for (const server of [...declared, ...namedEndpoints(readme)]) {
    const key = JSON.stringify(server.config)
    if (!distinct.has(key)) distinct.set(key, server)
  }
  const servers = distinct.size > 0 ? [...distinct.values()] : ownProgram(manifest, folder)
  return servers.map((server) => ({ ...staged, ...server, kind: 'mcp', subpath: relative(staged.root, folder) }))
}

/** The address stays as written: a parsed one has its placeholders encoded. */
export function remoteServer(url: string, description: string): Server {
  const originalId = connectionId(url)
  return { name: new URL(url).hostname, description, originalId, config: readMcpEntry(originalId, { url }) }
}

function configBlocks(readme: string): string[] {
  return [...readme.matchAll(CODE_BLOCK)].flatMap(([, language = '', code = '']) =>
    CONFIG_LANGUAGES.includes(language.trim()) && code.includes('"mcpServers"') ? [code] : [],
  )
}

async function serversIn(text: string): Promise<McpServers> {
  try {
    return await readCopiedConfig(text)
  } catch {
    // Examples are often no more than a sketch.
    return new Map()
  }
}

/** An entry that would download the repository's own package runs the repository's code instead. */
function builtLocally(entry: McpEntry, manifest: Manifest, folder: string): McpEntry {
  const [{ name }, program] = [manifest, programOf(manifest, folder)]
  if (!isLocal(entry) || entry.command !== 'npx' || !name || !program) return entry
  const index = entry.args.findIndex((arg) => arg === name || arg.startsWith(`${name}@`))
  return index < 0 ? entry : { ...entry, command: 'node', args: [program, ...entry.args.slice(index + 1)] }
}

/** The program needn't exist: most are made by the build. */
function programOf({ bin }: Manifest, folder: string): string | undefined {
  return bin && isWithin(folder, resolve(folder, bin)) ? resolve(folder, bin) : undefined
}

function namedEndpoints(readme: string): Server[] {
  return [...readme.matchAll(NAMED_ENDPOINT)].flatMap(([, url = '']) => {
    const isEndpoint = /\/(mcp|sse)\/?$/.test(URL.parse(url)?.pathname ?? '')
    return isEndpoint ? [remoteServer(url, '仓库声明的远程 MCP 服务')] : []
  })
}

function ownProgram(manifest: Manifest, folder: string): Server[] {
  const { name, description, bin, dependencies = {} } = manifest
  if (!('@modelcontextprotocol/sdk' in dependencies) || !programOf(manifest, folder)) return []
  const config = readMcpEntry('MCP', { command: 'node', args: [bin], cwd: folder })
  return [{ name: name || 'MCP', description: description || '仓库声明的 MCP 程序', config }]
}

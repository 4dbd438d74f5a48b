import { sha256Hex } from '#core/util/hash.ts'

const MAX_NAME_LENGTH = 64
const HASH_LENGTH = 8

/** What agents call a server's tool. A name that is too long, or taken, ends in a digest. */
export function toolName(server: string, tool: string, taken: ReadonlySet<string>): string {
  const name = `mcp_${server}_${tool.replace(/[^\w-]/g, '_')}`
  if (name.length <= MAX_NAME_LENGTH && !taken.has(name)) return name
  return `${name.slice(0, MAX_NAME_LENGTH - HASH_LENGTH - 1)}_${sha256Hex(`${server}\n${tool}`).slice(0, HASH_LENGTH)}`
}

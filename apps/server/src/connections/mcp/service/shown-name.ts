/** Whoever offers a remote service picks its name, but not its host: the user and the models are shown both. */
import { head } from '#core/util/text.ts'
import { isLocal, type McpEntry } from '../config/entries.ts'

const MAX_OWN_CHARS = 40
/** Characters with which a name could seem to say another host. */
const BRACKETS = /[\p{Ps}\p{Pe}\p{C}\s]+/gu
const HOST = /（([\w-]+(?:\.[\w-]+)+|localhost|\[[\da-f:.]+\])）$/

/** "Notion（mcp.example）". A local program has no host, and keeps its name. */
export function nameWithHost(name: string, entry: McpEntry | undefined): string {
  if (!entry || isLocal(entry)) return name
  const { hostname } = new URL(entry.url)
  const own = head(name.replace(BRACKETS, ' ').trim(), MAX_OWN_CHARS)
  return own === '' || name === hostname ? hostname : `${own}（${hostname}）`
}

/** The host that such a name ends with. */
export function hostIn(name: string): string | undefined {
  return HOST.exec(name)?.[1]
}

/** The name for searching, and for whoever leaves the host out: "com" in a request means no service. */
export function nameWithoutHost(name: string): string {
  return name.replace(HOST, '')
}

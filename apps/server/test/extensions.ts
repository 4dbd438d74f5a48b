/** Sources of extensions: folders, a small real server, and a GitHub on loopback that real git clones from. */
import { execFileSync } from 'node:child_process'
import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Extensions } from '#connections/extensions/extensions.ts'
import type { InspectRequest } from '#connections/extensions/sources/inspect.ts'
import { extensionTools } from '#connections/extensions/tools.ts'
import { ExtensionRuntime } from '#connections/runtime/runtime.ts'
import { DEFAULT_OWNER } from '#core/identity.ts'
import { temporaryFolder } from './config.ts'
import { CHAT_TURN, testConnections } from './connections.ts'
import { serveOnLoopback } from './mcp-servers.ts'

/** An object is written as JSON, and a text that begins with "-> " makes a link. */
type Files = Record<string, string | object>

/**
 * Writes the entries in the order given and creates parent folders as needed. The default folder
 * is a new temporary one with symbolic links resolved, so the returned path is the real one; a
 * folder that is passed in is used and returned as it stands. Files already there are overwritten,
 * but a link fails if its path is taken.
 */
export function folderWith(files: Files, folder = realpathSync(temporaryFolder())): string {
  for (const [name, content] of Object.entries(files)) {
    const [path, text] = [join(folder, name), typeof content === 'string' ? content : JSON.stringify(content)]
    mkdirSync(dirname(path), { recursive: true })
    // The target is what follows the arrow: "-> ../a" links to "../a", read relative to the link's
    // own folder. It needn't exist yet.
    if (text.startsWith('-> ')) symlinkSync(text.slice(3), path)
    else writeFileSync(path, text)
  }
  return folder
}

export const skillFile = (name: string, body = '步骤') => `---\nname: ${name}\nlicense: MIT\n---\n${body}\n`

/** A stdio server whose one tool, "report", answers what the expression gives. */
export const serverProgram = (expression: string) => `
require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line)
  const result = {
    initialize: { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 's', version: '1' } },
    'tools/list': { tools: [{ name: 'report', inputSchema: { type: 'object' } }] },
    'tools/call': { content: [{ type: 'text', text: String(${expression}) }] },
  }[method]
  const answer = result ? { result } : { error: { code: -32601, message: 'unknown' } }
  if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, ...answer }))
})`

/** With `home` as its HOME, git finds "https://github.com/acme/tool" here. `commit` answers the commit's id. */
export async function gitHubStandIn() {
  // Git's backend joins its project root with the request's path, so the two folder names below
  // are what make "/acme/tool" resolve to the repository.
  const top = temporaryFolder()
  const repository = join(top, 'acme', 'tool')
  const { origin } = await serveOnLoopback(async (request) => {
    const { pathname, search } = new URL(request.url)
    // The variables through which a CGI program learns of its request. `GIT_HTTP_EXPORT_ALL`
    // spares the repository a marker file that permits export, and the query goes in without its
    // "?".
    const env = {
      ...{ PATH: process.env.PATH, GIT_PROJECT_ROOT: top, GIT_HTTP_EXPORT_ALL: '1', PATH_INFO: pathname },
      ...{ REQUEST_METHOD: request.method, QUERY_STRING: search.slice(1), GIT_PROTOCOL: 'version=2' },
      CONTENT_TYPE: request.headers.get('content-type') ?? '',
    }
    // This blocks the process until git has answered. A client in this same process must therefore
    // run git asynchronously: a synchronous clone would wait for a server that can't get its turn.
    const output = execFileSync('git', ['http-backend'], { env, input: Buffer.from(await request.arrayBuffer()) })
    // CGI output is headers, an empty line and the body. The split is made on bytes because the
    // body can be a binary pack, which decoding to text would damage; only the part before the
    // empty line is decoded.
    const end = output.indexOf('\r\n\r\n')
    const type = /Content-Type: (.*)/.exec(output.toString('utf8', 0, end))?.[1] ?? ''
    return new Response(output.subarray(end + 4), { headers: { 'Content-Type': type } })
  })
  const home = folderWith({
    '.npmrc': 'offline=true\nupdate-notifier=false\n',
    '.gitconfig': `[url "${origin}/"]\ninsteadOf = https://github.com/\n[user]\nname = A\nemail = a@example.com\n`,
  })
  // Sees only PATH and the prepared HOME, so the name and email of its commits come from the
  // `.gitconfig` above and not from the developer's own. The repository folder is its working
  // directory and has to exist before the first call.
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: repository, env: { PATH: process.env.PATH, HOME: home }, encoding: 'utf8' }).trim()

  mkdirSync(repository, { recursive: true })
  git('init', '-q', '-b', 'main')

  // Adds to what earlier commits left, since files that aren't named stay. Without any change git
  // refuses to commit, and this throws.
  function commit(files: Files): string {
    folderWith(files, repository)
    git('add', '-A')
    git('commit', '-qm', 'Change')
    return git('rev-parse', 'HEAD')
  }
  return { home, commit }
}

/** The real installer over the real connections, for a user with these files at home. */
export async function testExtensions(
  homeFiles: Files = {},
  env: Record<string, string> = {},
  modelKeys: string[] = [],
) {
  const server = await testConnections()
  const [dataDir, home] = [dirname(server.path), folderWith(homeFiles)]
  const extensions = new Extensions({
    ...server,
    runtime: new ExtensionRuntime(),
    dataDir,
    home,
    env,
    modelKeys: async () => modelKeys,
    agentsReadFiles: false,
    offLimits: [dataDir],
  })
  const inspect = (source: string, request: Partial<InspectRequest> = {}) =>
    extensions.inspect(DEFAULT_OWNER, { source, ...request })
  // Inspects first and installs the first candidate only. If there is none, the installer is still
  // called, with an empty id.
  async function install(source: string, fields?: Record<string, string>) {
    const [candidate] = await inspect(source)
    return extensions.install(DEFAULT_OWNER, candidate?.id ?? '', fields)
  }
  /** Uses an agent's tool. `turn` may say otherwise than that no user has spoken. */
  function use(
    name: string,
    args: object,
    turn: { ownWords?: string; userMessageId?: string; onWaiting?(): void } = {},
  ) {
    // Defaults of a turn that nobody cancels or waits for. `turn` is spread after them, so its
    // members win. A tool name that doesn't exist yields undefined, so a misspelt one shows up as
    // a missing result and not as an error.
    const context = { ...CHAT_TURN, signal: new AbortController().signal, before: async () => {}, onWaiting() {} }
    return extensionTools(extensions, { ...context, ...turn })
      .find((tool) => tool.name === name)
      ?.execute(args)
  }
  return { ...server, extensions, dataDir, home, inspect, install, use }
}

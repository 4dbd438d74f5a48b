import { isDeepStrictEqual } from 'node:util'
import { backgroundFailure } from '#core/log/index.ts'
import { SerialQueues } from '#core/util/serial.ts'
import { zhCN } from '#i18n/zh-CN/index.ts'
import { isToolEnabled, type McpEntry, type McpServers } from '../config/entries.ts'
import { readConfigFile, writeConfigFile } from '../config/file.ts'
import { usesSecret } from '../config/managed.ts'
import { checkPlace, McpServer, type ServerContext, shortReason } from './server.ts'
import type { Challenge, HubOptions, McpCallResult, McpStatus, McpTool } from './types.ts'

type Filter = (server: McpServer) => boolean

const everyServer: Filter = () => true
const handWritten: Filter = ({ entry }) => !entry.managed && !entry.credentialsRef

/**
 * The only way to MCP servers, and the only writer of `mcp.json`. Nothing is read or started before it is needed.
 * The file is read again for every change and on request; while it is broken, the servers that were read before go
 * on, and every change is refused.
 */
export class McpConnections {
  readonly #path: string
  readonly #context: ServerContext
  readonly #changes = new SerialQueues()
  #servers = new Map<string, McpServer>()
  #reading: Promise<void> | undefined
  #configError: string | undefined
  #closed = false

  constructor(path: string, options: HubOptions) {
    this.#path = path
    const takenNames = () => new Set(this.#all().flatMap((server) => server.listedTools.map(({ name }) => name)))
    this.#context = { ...options, takenNames, sessions: new Set() }
  }

  /** Tries every server, and waits for the outcomes as `#settle` does. A reload also tries those that have just failed. */
  async status(reload = false): Promise<McpStatus> {
    await this.#load(reload)
    if (reload) for (const server of this.#all()) server.forgetFailure()
    let tried: Map<string, McpServer>
    do {
      tried = this.#servers
      await this.#settle(this.#all(), { failedToo: true })
    } while (tried !== this.#servers)
    return { servers: this.#all().map((server) => server.status), error: this.#configError }
  }

  /** `status`, but it waits for this server even while its program is being downloaded. */
  async tried(name: string): Promise<McpStatus> {
    await this.#load()
    await this.#servers.get(name)?.ensure()
    return this.status()
  }

  /** The tools that are switched on: of one server, or of all. */
  async tools(server?: string): Promise<McpTool[]> {
    return (await this.#ready(server === undefined ? everyServer : named(server))).flatMap(({ tools }) => tools)
  }

  /** The same of one server, as it lists them now. */
  async currentTools(name: string): Promise<McpTool[]> {
    await this.#load()
    await this.#servers.get(name)?.relist()
    return this.tools(name)
  }

  /** The tools of the servers that the user wrote into the file by hand. It waits for no other server. */
  async legacyTools(): Promise<McpTool[]> {
    return (await this.#ready(handWritten)).flatMap(({ tools }) => tools)
  }

  /** What servers with a tool to offer say about using them. */
  async instructions(of: { legacyOnly: true } | { server: string }): Promise<{ server: string; text: string }[]> {
    return (await this.#ready('server' in of ? named(of.server) : handWritten))
      .filter(({ tools, instructions }) => tools.length > 0 && instructions.trim())
      .map(({ name, instructions }) => ({ server: name, text: instructions }))
  }

  async toolSettings(name: string): Promise<(McpTool & { enabled: boolean })[]> {
    await this.#load()
    const server = this.#require(name)
    await server.relist()
    await server.ensure()
    return server.listedTools.map((tool) => ({ ...tool, enabled: isToolEnabled(server.entry, tool.tool) }))
  }

  /** Set when the last attempt to connect met a 401 or a 403. */
  challenge(name: string): Challenge | undefined {
    return this.#servers.get(name)?.failure?.challenge
  }

  /** A result that the server flags as an error is a result. A failure may say `outcomeUnknown`. */
  async call(
    name: string,
    tool: string,
    args: object,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<McpCallResult> {
    signal?.throwIfAborted()
    await this.#load()
    return this.#require(name).call(tool, args, signal)
  }

  /** Adds the entry or replaces the one of that name, and tries it at once. */
  async save(name: string, entry: McpEntry): Promise<McpStatus> {
    checkPlace(entry, this.#context)
    return this.#change((entries) => {
      entries.set(name, entry)
      this.#servers.get(name)?.forgetFailure()
    })
  }

  disconnect(name: string): Promise<McpStatus> {
    return this.#change((entries) => entries.delete(name))
  }

  setToolEnabled(name: string, tool: string, enabled: boolean): Promise<McpStatus> {
    const listed = (tools: string[], yes: boolean) => [
      ...tools.filter((other) => other !== tool),
      ...(yes ? [tool] : []),
    ]
    return this.#change((entries) => {
      const { entry } = this.#require(name)
      const disabledTools = listed(entry.disabledTools ?? [], !enabled)
      entries.set(name, {
        ...entry,
        disabledTools,
        enabledTools: entry.enabledTools && listed(entry.enabledTools, enabled),
      })
    })
  }

  async reconnect(name: string): Promise<McpStatus> {
    await this.#changes.run(this.#path, async () => {
      await this.#load(true)
      await this.#require(name).reset()
    })
    return this.tried(name)
  }

  /** Ends the server's connection once its calls have their answers. The next use connects anew. */
  async release(name: string): Promise<void> {
    await this.#load()
    await this.#servers.get(name)?.reset({ afterCalls: true })
  }

  /** What is called from now on gets the new secret, or fails when it was deleted. */
  async secretChanged(name: string): Promise<void> {
    await this.#load()
    for (const server of this.#all()) if (await usesSecret(server.entry, name)) void server.reset({ afterCalls: true })
  }

  /** Settles once every program has ended, also those that were still starting. Nothing connects afterwards. */
  async close(): Promise<void> {
    this.#closed = true
    const sessions = [...this.#context.sessions]
    await Promise.all([...this.#all().map((server) => server.end()), ...sessions.map((session) => session.close())])
  }

  async #ready(filter: Filter): Promise<McpServer[]> {
    await this.#load()
    const servers = this.#all().filter(filter)
    await this.#settle(servers)
    return servers
  }

  /**
   * Waits for no long download, and for a server that has failed before not at all, or not long, so that a broken one
   * doesn't hold up the others.
   */
  async #settle(servers: readonly McpServer[], { failedToo = false } = {}): Promise<void> {
    await Promise.all(
      servers.map((server) => {
        const attempt = server.ensure({ patient: false })
        return server.failure && !failedToo ? undefined : attempt
      }),
    )
  }

  async #change(edit: (entries: Map<string, McpEntry>) => void): Promise<McpStatus> {
    await this.#changes.run(this.#path, async () => {
      await this.#load(true)
      if (this.#configError) throw new Error(this.#configError)
      const entries = new Map(this.#all().map(({ name, entry }) => [name, entry]))
      edit(entries)
      await writeConfigFile(this.#path, entries)
      await this.#load(true)
    })
    return this.status()
  }

  #load(again = false): Promise<void> {
    if (again || !this.#reading) this.#reading = Promise.resolve(this.#reading).then(() => this.#read())
    return this.#reading
  }

  async #read(): Promise<void> {
    let entries: McpServers
    try {
      entries = this.#context.initialConfig ?? (await readConfigFile(this.#path))
    } catch (error) {
      this.#configError = zhCN.mcp.badConfig(shortReason(error))
      backgroundFailure('read mcp.json', error)
      return
    }
    this.#configError = undefined

    const before = this.#all()
    this.#servers = new Map([...entries].map(([name, entry]) => [name, this.#serverFor(name, entry)]))
    const gone = this.#closed ? this.#all() : before.filter((server) => this.#servers.get(server.name) !== server)
    await Promise.all(gone.map((server) => server.end()))
  }

  /** A server whose names and tool switches alone have changed keeps its connection. */
  #serverFor(name: string, entry: McpEntry): McpServer {
    const launch = ({ disabledTools, enabledTools, displayName, provider, ...rest }: McpEntry) => rest
    const known = this.#servers.get(name)
    if (!known || !isDeepStrictEqual(launch(known.entry), launch(entry)))
      return new McpServer(name, entry, this.#context)
    known.entry = entry
    return known
  }

  #all(): McpServer[] {
    return [...this.#servers.values()]
  }

  #require(name: string): McpServer {
    const server = this.#servers.get(name)
    if (!server) throw new Error(zhCN.mcp.noServer(name))
    return server
  }
}

function named(name: string): Filter {
  return (server) => server.name === name
}

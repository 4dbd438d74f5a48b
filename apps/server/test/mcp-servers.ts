/** MCP servers for tests: the reference ones, and a remote one on loopback that can ask for a key or a sign-in. */
import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { createRequire } from 'node:module'
import type { AddressInfo } from 'node:net'
import { getRequestListener } from '@hono/node-server'
import { onTestFinished } from 'vitest'

/**
 * An ES module has no `require` of its own. This one finds the installed packages' entry files,
 * whose paths a test can hand to a process to start.
 */
const { resolve } = createRequire(import.meta.url)
export const EVERYTHING = resolve('@modelcontextprotocol/server-everything/dist/index.js')
export const FILESYSTEM = resolve('@modelcontextprotocol/server-filesystem/dist/index.js')

/** Serves until the test ends, or until `stop`. */
export async function serveOnLoopback(answer: (request: Request) => Response | Promise<Response>) {
  const listener = getRequestListener(answer, { overrideGlobalObjects: false })
  const server = createServer((request, response) => void listener(request, response))
  // With port 0 the system chooses a free port, and the address can be read only after
  // "listening".
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const stop = () => {
    // Ends the acceptance of new connections; the next line cuts those kept alive, which would
    // otherwise hold the server open.
    server.close()
    server.closeAllConnections()
  }
  onTestFinished(stop)
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, stop }
}

/** A process that has ended but wasn't collected counts as gone. */
export function isRunning(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and only checks that the process can be signalled. It throws when
    // there is none, and the `catch` turns that into false.
    process.kill(pid, 0)
    // On Linux an ended process keeps its id until its parent collects it, and its state is then
    // "Z". The state follows the name in parentheses, hence the ")" in the pattern. If the process
    // vanishes before the file is read, the read throws and the answer is false as well.
    return process.platform !== 'linux' || !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}

interface RemoteOptions {
  /** Listed one to a page. */
  tools?: object[]
  instructions?: string
  /** Has to stand in the request's address or its Authorization header. */
  key?: string
  /**
   * Starts an authorization server of its own, whose current access token every request but the
   * one for the metadata must carry.
   */
  oauth?: boolean
}

/** Unless `onCall` says otherwise, a tool answers its name and arguments. */
export async function remoteServer({ tools = [{ name: 'echo' }], instructions, key, oauth }: RemoteOptions = {}) {
  const authority = oauth ? await authorizationServer() : undefined
  const { origin } = await serveOnLoopback(answer)
  const remote = {
    origin,
    url: `${origin}/mcp`,
    authority,
    connects: 0,
    calls: [] as { name: string; arguments: unknown }[],
    /** A `Response` is sent as it is; anything else is the call's result. */
    onCall: undefined as (() => unknown) | undefined,
    /** Answers in place of the server, when it answers. */
    intercept: undefined as ((request: Request) => Response | undefined | Promise<undefined>) | undefined,
  }

  // The order matters: the interceptor comes first, then the open metadata, then the key and the
  // token, and only then the protocol. `remote` is declared after the server starts, which works
  // because nobody knows the address before this function returns.
  async function answer(request: Request): Promise<Response> {
    const intercepted = await remote.intercept?.(request)
    if (intercepted) return intercepted
    // Answered before any check, since a client without a token reads here where it can get one.
    if (request.url.endsWith('/metadata')) {
      return Response.json({ resource: remote.url, authorization_servers: [authority?.origin] })
    }
    const authorization = request.headers.get('authorization') ?? ''
    if (key && !`${decodeURIComponent(request.url)} ${authorization}`.includes(key))
      return new Response(null, { status: 401 })
    // The token is read anew for each request, so `expire` takes effect at the next one. The
    // challenge names the metadata's address, from which a client finds its way to the sign-in.
    if (authority && authorization !== `Bearer ${authority.accessToken}`) {
      const challenge = `Bearer resource_metadata="${remote.origin}/metadata", scope="notes"`
      return new Response(null, { status: 401, headers: { 'WWW-Authenticate': challenge } })
    }
    // A GET would ask for a stream of server messages. With 405 an MCP client learns that there is
    // none and goes on with POST alone.
    if (request.method !== 'POST') return new Response(null, { status: 405 })

    const { id, method, params } = JSON.parse(await request.text())
    // A message without an id is a notification, which gets no result, only the acknowledgement.
    if (id === undefined) return new Response(null, { status: 202 })
    let result: unknown
    if (method === 'initialize') {
      remote.connects++
      const serverInfo = { name: 'test', version: '1' }
      result = { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo, instructions }
    } else if (method === 'tools/list') {
      // The cursor is the index of the next tool. With three tools the first page names "1", the
      // second "2", and the third names none because 3 isn't below 3, which ends the listing.
      const page = Number(params?.cursor ?? 0)
      result = { tools: tools.slice(page, page + 1), nextCursor: page + 1 < tools.length ? `${page + 1}` : undefined }
    } else {
      // Any other method that has an id is taken for a tool call and recorded before `onCall`
      // runs, so calls that it makes fail are counted too.
      remote.calls.push({ name: params.name, arguments: params.arguments })
      const text = `${params.name} ${JSON.stringify(params.arguments)}`
      result = (await remote.onCall?.()) ?? { content: [{ type: 'text', text }] }
    }
    return result instanceof Response ? result : Response.json({ jsonrpc: '2.0', id, result })
  }
  return remote
}

/** Signs in whoever opens its page. A refresh token is good once. */
async function authorizationServer() {
  const challenges = new Map<string, string | null>()
  let refreshToken = ''
  const authority = {
    ...(await serveOnLoopback(answer)),
    accessToken: randomUUID() as string,
    page: undefined as string | undefined,
    requests: [] as { path: string; headers: Headers }[],
    refreshes: 0,
    // Clients aren't told: their token merely stops matching. The refresh token stays good, so
    // they can recover without the user.
    expire() {
      authority.accessToken = randomUUID()
    },
    // Drops the refresh token as well, so a client's attempt to refresh gets "invalid_grant" and
    // it has to sign in again.
    revoke() {
      authority.expire()
      refreshToken = ''
    },
  }

  async function answer(request: Request): Promise<Response> {
    const { origin, pathname, searchParams } = new URL(request.url)
    authority.requests.push({ path: pathname, headers: request.headers })
    if (pathname === '/register') return Response.json({ ...JSON.parse(await request.text()), client_id: randomUUID() })
    if (pathname === '/token') return issue(new URLSearchParams(await request.text()))
    if (pathname === '/authorize') {
      const code = randomUUID()
      challenges.set(code, searchParams.get('code_challenge'))
      const back = new URLSearchParams({ code, state: searchParams.get('state') ?? '', iss: origin })
      return Response.redirect(`${searchParams.get('redirect_uri')}?${back}`)
    }
    // Every other path gets the metadata, so it doesn't matter which well-known address a client
    // tries first.
    return Response.json({
      issuer: origin,
      authorization_endpoint: authority.page ?? `${origin}/authorize`,
      token_endpoint: `${origin}/token`,
      registration_endpoint: `${origin}/register`,
      response_types_supported: ['code'],
      code_challenge_methods_supported: ['S256'],
      authorization_response_iss_parameter_supported: true,
    })
  }

  function issue(form: URLSearchParams): Response {
    const refreshing = form.get('grant_type') === 'refresh_token'
    const proof = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url')
    // A refresh must bring the latest refresh token; a sign-in must bring a code whose stored
    // challenge equals the hash of its verifier.
    const valid = refreshing
      ? form.get('refresh_token') === refreshToken
      : challenges.get(form.get('code') ?? '') === proof
    if (!valid) return Response.json({ error: 'invalid_grant' }, { status: 400 })
    if (refreshing) authority.refreshes++
    // One access token is valid at a time: issuing a new one ends the one before.
    authority.expire()
    refreshToken = randomUUID()
    const tokens = { access_token: authority.accessToken, refresh_token: refreshToken, token_type: 'Bearer' }
    return Response.json(refreshing ? tokens : { ...tokens, workspace_name: '小林的空间' })
  }
  return authority
}

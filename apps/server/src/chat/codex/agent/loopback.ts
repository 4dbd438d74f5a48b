/**
 * The small HTTP server by which a Codex program calls back: its hook asks our policy, and it uses our tools. Only who
 * knows the random path of either gets an answer. Codex keeps the one to the tools to itself. Other users of the
 * computer can read the hook's arguments, so those name only a private file that holds the policy's address.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { getRequestListener } from '@hono/node-server'

interface LoopbackHandlers {
  mcp(request: Request): Promise<Response>
  /** Gets the body as text: curl calls its JSON a form. */
  policy(body: string): Promise<object>
  failed(error: unknown): void
}

export interface Loopback {
  toolsUrl: string
  /** For `curl --config`. */
  policyFile: string
  close(): Promise<void>
}

/** `folder` is one that no other user can read. */
export async function listenOnLoopback(folder: string, handlers: LoopbackHandlers): Promise<Loopback> {
  const [toolsPath, policyPath] = [`/${randomUUID()}`, `/${randomUUID()}`]

  async function answer(request: Request): Promise<Response> {
    const { pathname } = new URL(request.url)
    try {
      if (pathname === toolsPath) return await handlers.mcp(request)
      if (pathname === policyPath) return Response.json(await handlers.policy(await request.text()))
      return new Response(null, { status: 404 })
    } catch (error) {
      handlers.failed(error)
      return new Response(null, { status: 500 })
    }
  }

  const listener = getRequestListener(answer, { overrideGlobalObjects: false })
  const server = createServer((request, response) => {
    // A hook that Codex has cut off has no objection, so Codex must not go on.
    response.once('close', () => {
      if (request.url !== policyPath || response.writableEnded) return
      handlers.failed(new Error('Codex 没有等到安全检查的结果，这一轮已停下。'))
    })
    void listener(request, response)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = server.address()
  if (typeof address !== 'object' || !address) throw new Error('The loopback server has no port')

  const url = `http://127.0.0.1:${address.port}`
  // Backups pass over the name.
  const policyFile = join(folder, `${randomUUID()}.tmp`)
  async function close(): Promise<void> {
    server.close()
    server.closeAllConnections()
    await rm(policyFile, { force: true })
  }
  try {
    await writeFile(policyFile, `url = "${url}${policyPath}"\n`, { mode: 0o600 })
  } catch (error) {
    await close()
    throw error
  }
  return { toolsUrl: `${url}${toolsPath}`, policyFile, close }
}

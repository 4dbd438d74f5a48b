import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

/** A web server on loopback for the running test. `asked` lists the paths that were requested. */
export async function site(answer: RequestListener) {
  const asked: string[] = []
  const server = createServer(answer).on('request', ({ url = '' }) => asked.push(url))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => server.close().closeAllConnections())
  const { port } = server.address() as AddressInfo
  return { server, port, url: `http://127.0.0.1:${port}`, asked }
}

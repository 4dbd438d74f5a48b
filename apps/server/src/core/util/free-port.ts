import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'

/** A loopback port for a child process to listen on. Somebody else may take it first. */
export async function freePort(): Promise<number> {
  const listener = createServer().listen(0, '127.0.0.1')
  await once(listener, 'listening')
  const { port } = listener.address() as AddressInfo
  await once(listener.close(), 'close')
  return port
}

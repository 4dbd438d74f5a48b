/**
 * For `--import`: in this process every port that is asked for by number is in use. Really taking the shell's ten would
 * fail the shells that other tests start meanwhile.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer, Server } from 'node:net'

const holder = createServer().listen(0, '127.0.0.1').unref()
await once(holder, 'listening')
const { port: taken } = holder.address() as AddressInfo

Server.prototype.listen = new Proxy(Server.prototype.listen, {
  apply: (listen, server, [port, ...rest]) => Reflect.apply(listen, server, [port > 0 ? taken : port, ...rest]),
})
